/*
 * Moves the values of a vertex attribute from one memory layout to another and changes their
 * number format where the two differ. CopyVertexChannel turns each channel into a run of pointer,
 * stride, format and dimension. Equal formats go to CopySameFormat, others to
 * ConvertVertexAttributes, which tries ConvertIntegers and then ConvertFloats. Both end in
 * ConvertAll, which converts the components that the two sides share and fills up the rest. The
 * rule for a single number is passed down as a lambda, so each pair of formats gets its own loops.
 * The only shared state is two constant tables.
 */
#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"

#include "Runtime/Graphics/Mesh/VertexData.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/HalfFloat.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace
{
using Source = VertexAttributeRun<const uint8_t>;
using Destination = VertexAttributeRun<uint8_t>;

/// Turns NaN into a number.
float Clean(float value)
{
    // NaN is the one value that differs from itself. It has to go before the encoders below, since
    // std::clamp lets it through and casting it to an integer is undefined. Infinity stays, and is
    // clamped there.
    return value == value ? value : 0;
}
float ReadHalf(uint16_t half)
{
    // Without the sign bit, halves above 0x7C00 are NaN and become 0. 0x7C00 itself is infinity
    // and passes.
    return (half & 0x7FFF) > 0x7C00 ? 0 : HalfToFloat(half);
}
uint16_t EncodeHalf(float value)
{
    // NaN becomes 0 as in the other encoders, but nothing is clamped to a range here.
    return value == value ? FloatToHalf(value) : 0;
}
uint8_t EncodeUNorm8(float value)
{
    // Adding a half before the cast rounds to the nearest step: 0.5 gives 127.5 + 0.5 = 128, and 1
    // gives 255.5, which is cut to 255.
    return uint8_t(std::clamp(Clean(value), 0.0F, 1.0F) * 255 + 0.5F);
}
int8_t EncodeSNorm8(float value)
{
    constexpr float kAlmostOne = 0x1.FFFFFEp-1F;
    // The cast cuts towards zero, which would round negative numbers the wrong way, so they are
    // moved down by nearly 1 first. For -1 this gives -126.5, then about -127.5, and the cast
    // makes it -127. So -128 never comes out.
    const float scaled = std::clamp(Clean(value), -1.0F, 1.0F) * 127 + 0.5F;
    return int8_t(scaled >= 0 ? scaled : scaled - kAlmostOne);
}
// The result is not clamped: the least numbers are a little below -1.
constexpr float DecodeSNorm8(int8_t value)
{
    // The factor is 1/127, the reverse of EncodeSNorm8. -128, which that never writes, becomes
    // about -1.008.
    return float(value) * 0.007874016F;
}
constexpr float DecodeSNorm16(int16_t value)
{
    // The factor is 1/32767, so that 32767 stands for 1.
    return float(value) * 0.000030518509F;
}

// Runs while compiling, which needs `decode` and FloatToHalf to be constexpr. Entry i belongs to
// the byte with the bits of i.
template <class Function>
constexpr std::array<uint16_t, 256> BuildHalfTable(Function decode)
{
    std::array<uint16_t, 256> table = {};
    for (uint32_t i = 0; i < table.size(); ++i)
        table[i] = FloatToHalf(decode(uint8_t(i)));
    return table;
}
constexpr std::array<uint16_t, 256> kHalfOfUNorm8 = BuildHalfTable([](uint8_t value) { return float(value) / 255; });
// The index is the unsigned byte, so entry 255 holds the half for -1/127.
constexpr std::array<uint16_t, 256> kHalfOfSNorm8 =
    BuildHalfTable([](uint8_t value) { return DecodeSNorm8(int8_t(value)); });

/// The number of components is known while compiling, for those that meshes have.
template <uint32_t kCommon, class From, class Convert>
void ConvertComponents(size_t vertexCount, const Source& source, const Destination& destination, uint32_t common,
                       Convert convert)
{
    using To = decltype(convert(From()));
    const uint8_t* from = source.data;
    uint8_t* to = destination.data;
    // With kCommon above 0 the inner loop has a fixed length that the compiler can unroll. 0 means
    // that `common` decides while running.
    for (size_t vertex = 0; vertex < vertexCount; ++vertex, from += source.stride, to += destination.stride)
        for (uint32_t i = 0; i < (kCommon ? kCommon : common); ++i)
        {
            From value;
            // Copied rather than read through a cast pointer, because the stride and offset may
            // leave a value unaligned for its type.
            memcpy(&value, from + i * sizeof(From), sizeof(From));
            const To converted = convert(value);
            memcpy(to + i * sizeof(To), &converted, sizeof(To));
        }
}

// `fill` is already in the destination's format; the caller encodes it. Components that only the
// source has are dropped.
template <class From, class Convert>
void ConvertAll(size_t vertexCount, const Source& source, const Destination& destination,
                decltype(std::declval<Convert>()(From())) fill, Convert convert)
{
    using To = decltype(convert(From()));
    const uint32_t common = std::min(source.dimension, destination.dimension);
    if (common == 2)
        ConvertComponents<2, From>(vertexCount, source, destination, common, convert);
    else if (common == 3)
        ConvertComponents<3, From>(vertexCount, source, destination, common, convert);
    else if (common == 4)
        ConvertComponents<4, From>(vertexCount, source, destination, common, convert);
    else
        ConvertComponents<0, From>(vertexCount, source, destination, common, convert);
    if (destination.dimension <= common)
        return;
    // Laid out like a whole vertex, so that `rest + common` begins at the first missing component.
    // From two components to four this writes 0 and `fill`; from two to three only 0, as the
    // fourth place isn't reached.
    To rest[16] = {};
    rest[3] = fill;
    const size_t size = (destination.dimension - common) * sizeof(To);
    for (size_t vertex = 0; vertex < vertexCount; ++vertex)
        memcpy(destination.data + vertex * destination.stride + common * sizeof(To), rest + common, size);
}

/// Calls the function with a number of the format's type. False when it holds no integers.
template <class Function>
bool WithInteger(VertexAttributeFormat format, Function function)
{
    // The number passed is always 0 and serves only for its type, which turns a format known at
    // run time into one the compiler knows.
    switch (format)
    {
    case kVertexUInt8:
        return function(uint8_t());
    case kVertexSInt8:
        return function(int8_t());
    case kVertexUInt16:
        return function(uint16_t());
    case kVertexSInt16:
        return function(int16_t());
    case kVertexUInt32:
        return function(uint32_t());
    case kVertexSInt32:
        return function(int32_t());
    default:
        return false;
    }
}

bool ConvertIntegers(size_t count, const Source& source, const Destination& destination)
{
    // The outer call finds the source type and the inner one the destination type, so each pair
    // gets its own loop. If either side holds no integers, the result is false and nothing has
    // been written.
    return WithInteger(source.format,
                       [&](auto from)
                       {
                           return WithInteger(destination.format,
                                              [&]<class To>(To)
                                              {
                                                  using From = decltype(from);
                                                  // Equal types are left to CopySameFormat, which
                                                  // CopyVertexChannel picks before it would get here.
                                                  if constexpr (std::is_same_v<From, To>)
                                                      return false;
                                                  // Integers take 0 for the fourth component too,
                                                  // whatever fill value the caller gave. Numbers that
                                                  // don't fit wrap around: 300 becomes 44 in uint8_t.
                                                  ConvertAll<From>(count, source, destination, To(0),
                                                                   [](From value) { return To(value); });
                                                  return true;
                                              });
                       });
}

constexpr uint32_t Pair(uint32_t from, uint32_t to)
{
    // Makes one number of two formats, so that a single switch can cover both; constexpr lets it
    // stand in case labels. The destination has to stay below 256, or pairs would overlap.
    return from << 8 | to;
}

// False for a pair not listed, with nothing written. The fill value goes through the same encoder
// as the data, so 1 becomes 255 in kVertexUNorm8.
bool ConvertFloats(size_t count, const Source& source, const Destination& destination, float fill)
{
    // As functions of their own kind, so that loops can have them inside.
    const auto toHalf = [](float value) { return EncodeHalf(value); };
    const auto toUNorm8 = [](float value) { return EncodeUNorm8(value); };
    const auto toSNorm8 = [](float value) { return EncodeSNorm8(value); };
    switch (Pair(source.format, destination.format))
    {
    case Pair(kVertexFloat, kVertexFloat16):
        ConvertAll<float>(count, source, destination, EncodeHalf(fill), toHalf);
        return true;
    case Pair(kVertexFloat, kVertexUNorm8):
        ConvertAll<float>(count, source, destination, EncodeUNorm8(fill), toUNorm8);
        return true;
    case Pair(kVertexFloat, kVertexSNorm8):
        ConvertAll<float>(count, source, destination, EncodeSNorm8(fill), toSNorm8);
        return true;
    case Pair(kVertexFloat16, kVertexFloat):
        ConvertAll<uint16_t>(count, source, destination, fill, [](uint16_t half) { return ReadHalf(half); });
        return true;
    // Goes by way of float, so the clamping and rounding are the same as for float sources.
    case Pair(kVertexFloat16, kVertexUNorm8):
        ConvertAll<uint16_t>(count, source, destination, EncodeUNorm8(fill),
                             [](uint16_t half) { return EncodeUNorm8(ReadHalf(half)); });
        return true;
    case Pair(kVertexFloat16, kVertexSNorm8):
        ConvertAll<uint16_t>(count, source, destination, EncodeSNorm8(fill),
                             [](uint16_t half) { return EncodeSNorm8(ReadHalf(half)); });
        return true;
    case Pair(kVertexUNorm8, kVertexFloat):
        ConvertAll<uint8_t>(count, source, destination, fill, [](uint8_t value) { return float(value) / 255; });
        return true;
    case Pair(kVertexUNorm8, kVertexFloat16):
        ConvertAll<uint8_t>(count, source, destination, EncodeHalf(fill),
                            [](uint8_t value) { return kHalfOfUNorm8[value]; });
        return true;
    case Pair(kVertexSNorm8, kVertexFloat):
        ConvertAll<int8_t>(count, source, destination, fill, [](int8_t value) { return DecodeSNorm8(value); });
        return true;
    // Read as uint8_t although the format is signed, because the byte serves as an index into the
    // table.
    case Pair(kVertexSNorm8, kVertexFloat16):
        ConvertAll<uint8_t>(count, source, destination, EncodeHalf(fill),
                            [](uint8_t value) { return kHalfOfSNorm8[value]; });
        return true;
    case Pair(kVertexUNorm16, kVertexFloat):
        ConvertAll<uint16_t>(count, source, destination, fill, [](uint16_t value) { return float(value) / 65535; });
        return true;
    case Pair(kVertexSNorm16, kVertexFloat):
        ConvertAll<int16_t>(count, source, destination, fill, [](int16_t value) { return DecodeSNorm16(value); });
        return true;
    default:
        return false;
    }
}

// A size known while compiling lets memcpy become a few plain moves instead of a call for each
// vertex.
template <size_t kSize>
void CopyFixed(size_t count, const Source& source, const Destination& destination)
{
    for (size_t i = 0; i < count; ++i)
        memcpy(destination.data + i * destination.stride, source.data + i * source.stride, kSize);
}

void CopySameFormat(size_t count, const Source& source, const Destination& destination)
{
    // Three floats to four give 12 bytes copied and 4 of padding. Four to three also copy 12 but
    // need no padding, so they can take the fixed path.
    const size_t size = GetVertexFormatSize(source.format);
    const size_t copied = size * std::min(source.dimension, destination.dimension);
    const size_t padding = size * destination.dimension - copied;
    if (padding == 0 && copied == 4)
        return CopyFixed<4>(count, source, destination);
    if (padding == 0 && copied == 8)
        return CopyFixed<8>(count, source, destination);
    if (padding == 0 && copied == 12)
        return CopyFixed<12>(count, source, destination);
    if (padding == 0 && copied == 16)
        return CopyFixed<16>(count, source, destination);
    // Any other size, and whatever needs padding. Only the attribute's own bytes are written, so
    // other attributes between the strides survive.
    for (size_t i = 0; i < count; ++i)
    {
        uint8_t* target = destination.data + i * destination.stride;
        memcpy(target, source.data + i * source.stride, copied);
        memset(target + copied, 0, padding);
    }
}

template <class Byte>
VertexAttributeRun<Byte> GetRun(const VertexChannelRun<Byte>& run)
{
    // `data` is the place that channel offsets count from. With an offset of 12, a stride of 32
    // and firstVertex 10, the run begins at byte 12 + 320 = 332.
    const ChannelInfo& channel = run.layout.GetChannel(run.channel);
    const size_t stride = run.layout.GetStreamOfChannel(run.channel).stride;
    return {run.data + run.layout.GetChannelOffset(run.channel) + run.firstVertex * stride, stride, channel.format,
            channel.dimension};
}
} // namespace

void ConvertVertexAttributes(size_t vertexCount, const Source& source, const Destination& destination, float fillValue)
{
    // The order doesn't matter for the result, as no pair is known to both. The error comes only
    // once both have refused, and the destination is then unchanged.
    if (!ConvertIntegers(vertexCount, source, destination) &&
        !ConvertFloats(vertexCount, source, destination, fillValue))
        LogError("Unsupported conversion of vertex data (format %d to %d, dimensions %d to %d)", source.format,
                 destination.format, source.dimension, destination.dimension);
}

void CopyVertexChannel(size_t vertexCount, const VertexChannelRun<const uint8_t>& source,
                       const VertexChannelRun<uint8_t>& destination)
{
    // Each side uses its own layout, so stride, stream and offset may differ even where the
    // formats are equal.
    const Source from = GetRun(source);
    const Destination to = GetRun(destination);
    if (from.format != to.format)
        ConvertVertexAttributes(vertexCount, from, to, destination.channel == kChannelPosition ? 1.0F : 0.0F);
    else
        CopySameFormat(vertexCount, from, to);
}
