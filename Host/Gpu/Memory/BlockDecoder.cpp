/*
 * Reads single pixels from blocks of BC1 to BC7. DecodeBlockPixel chooses the way by format: BC4
 * and BC5 consist of channel blocks, BC1 to BC3 of a colour block with or without alpha before it,
 * and BC6H and BC7 are unpacked whole. Only that last way keeps state, one decoded block for each
 * thread, so threads don't disturb one another.
 */
#include "Host/Gpu/Memory/BlockDecoder.h"

#include "Host/Gpu/Memory/BPTCBlocks.h"
#include "Host/Gpu/Memory/Half.h"

#include <algorithm>
#include <cstring>

namespace Host::Gpu
{
/// 3 bits a pixel choose between two values and what lies between them.
static double DecodeChannel(const char* block, uint32_t pixel, bool isSigned)
{
    uint64_t bits;
    memcpy(&bits, block, sizeof bits);
    const auto read = [&](int shift)
    {
        const auto byte = uint8_t(bits >> shift);
        // Signed bytes -128 and -127 both mean -1.
        return isSigned ? std::max(int8_t(byte) / 127.0, -1.0) : byte / 255.0;
    };
    const double first = read(0);
    const double second = read(8);
    // The choices start behind the two end bytes. Pixel 5 has its three bits at 31, and pixel 15
    // has the block's last ones.
    const int choice = bits >> (16 + pixel * 3) & 7;
    if (choice < 2)
        return choice ? second : first;
    // The order of the ends is a flag: a larger first one gives six values between them, otherwise
    // there are four, and choices 6 and 7 mean the lowest and the highest value.
    const int steps = first > second ? 7 : 5;
    if (choice > steps)
        return choice == 7 ? 1 : isSigned ? -1 : 0;
    // With ends 1 and 0 and 7 steps, choice 2 gives 6/7 and choice 7 gives 1/7.
    return (first * (steps + 1 - choice) + second * (choice - 1)) / steps;
}

/// 2 bits a pixel choose between two colours and what lies between them. BC1 may have black without alpha instead.
static Color DecodeColor(const char* block, uint32_t pixel, bool mayBeClear)
{
    const PixelCodec& codec = PixelCodec::Get(PixelFormat::B5G6R5Unorm);
    uint16_t ends[2];
    uint32_t choices;
    memcpy(ends, block, sizeof ends);
    memcpy(&choices, block + 4, sizeof choices);
    const int choice = choices >> pixel * 2 & 3;
    const Color first = codec.Decode(block);
    const Color second = codec.Decode(block + 2);
    if (choice < 2)
        return choice ? second : first;
    // Compares the ends as stored 16-bit numbers, not as colours. BC2 and BC3 pass false and so
    // have four colours in either order.
    const bool hasThree = mayBeClear && ends[0] <= ends[1];
    if (hasThree && choice == 3)
        return {};
    // Choices 2 and 3 lie at 1/3 and 2/3 of the way; with three colours, choice 2 lies in the
    // middle.
    const double part = hasThree ? 0.5 : (choice - 1) / 3.0;
    Color color = {0, 0, 0, 1};
    for (int i = 0; i < 3; ++i)
        color[i] = first[i] + (second[i] - first[i]) * part;
    return color;
}

/// A block of BC6H or BC7 has to be decoded whole. The last one is kept: samplers mostly want its neighbours next.
static const Color& DecodeWholeBlock(PixelFormat format, const char* block, uint32_t pixel)
{
    struct DecodedBlock
    {
        PixelFormat format = PixelFormat::Invalid;
        char bytes[16];
        Color pixels[16];
    };
    static thread_local DecodedBlock s_Last;
    // Compares the bytes, not the address, so a block that was overwritten in place is decoded
    // again. The format counts too, since the same bytes mean other colours in another one.
    if (s_Last.format == format && memcmp(s_Last.bytes, block, sizeof s_Last.bytes) == 0)
        return s_Last.pixels[pixel];
    s_Last.format = format;
    memcpy(s_Last.bytes, block, sizeof s_Last.bytes);
    const auto* bytes = reinterpret_cast<const uint8_t*>(block);
    if (format == PixelFormat::BC6H_RGBFloat || format == PixelFormat::BC6H_RGBUfloat)
    {
        uint16_t halves[16][3];
        DecodeBC6HBlock(bytes, format == PixelFormat::BC6H_RGBFloat, halves);
        for (int i = 0; i < 16; ++i)
            s_Last.pixels[i] = {HalfToFloat(halves[i][0]), HalfToFloat(halves[i][1]), HalfToFloat(halves[i][2]), 1};
        return s_Last.pixels[pixel];
    }
    uint8_t decoded[16][4];
    DecodeBC7Block(bytes, decoded[0]);
    const PixelFormat plain =
        format == PixelFormat::BC7_RGBAUnorm_sRGB ? PixelFormat::RGBA8Unorm_sRGB : PixelFormat::RGBA8Unorm;
    for (int i = 0; i < 16; ++i)
        s_Last.pixels[i] = PixelCodec::Get(plain).Decode(reinterpret_cast<const char*>(decoded[i]));
    return s_Last.pixels[pixel];
}

bool CanDecodeBlocks(PixelFormat format)
{
    // Relies on the enumerators from BC1 to BC7 following one another without others between them.
    return format >= PixelFormat::BC1_RGBA && format <= PixelFormat::BC7_RGBAUnorm_sRGB;
}

Color DecodeBlockPixel(PixelFormat format, const char* block, uint32_t x, uint32_t y)
{
    using enum PixelFormat;
    // Both x and y must be below 4.
    const uint32_t pixel = y * 4 + x;
    switch (format)
    {
    case BC4_RUnorm:
    case BC4_RSnorm:
        return {DecodeChannel(block, pixel, format == BC4_RSnorm), 0, 0, 1};
    case BC5_RGUnorm:
    case BC5_RGSnorm:
        return {DecodeChannel(block, pixel, format == BC5_RGSnorm),
                DecodeChannel(block + 8, pixel, format == BC5_RGSnorm), 0, 1};
    case BC6H_RGBFloat:
    case BC6H_RGBUfloat:
    case BC7_RGBAUnorm:
    case BC7_RGBAUnorm_sRGB:
        return DecodeWholeBlock(format, block, pixel);
    // What remains is taken for BC1, BC2 or BC3, so callers have to ask CanDecodeBlocks first.
    default:
        break;
    }
    const bool isPlain = format == BC1_RGBA || format == BC1_RGBA_sRGB;
    // In BC2 and BC3 the first 8 bytes hold alpha and the colours follow.
    Color color = DecodeColor(block + (isPlain ? 0 : 8), pixel, isPlain);
    // BC2 has 4 bits of alpha a pixel, the even pixel in the low half of a byte: pixel 5 is the
    // high half of byte 2. BC3 stores alpha like an unsigned BC4 block.
    if (format == BC2_RGBA || format == BC2_RGBA_sRGB)
        color[3] = (uint8_t(block[pixel / 2]) >> pixel % 2 * 4 & 15) / 15.0;
    else if (!isPlain)
        color[3] = DecodeChannel(block, pixel, false);
    // Comes after the mixing, which BC1 to BC3 do on the encoded values. Alpha stays as it is.
    if (format == BC1_RGBA_sRGB || format == BC2_RGBA_sRGB || format == BC3_RGBA_sRGB)
        for (int i = 0; i < 3; ++i)
            color[i] = DecodeSRGB(color[i]);
    return color;
}
} // namespace Host::Gpu
