/*
 * Turns the bytes of bound buffers into the attribute values of a shader, and reads single indices
 * from index buffers. Fetch works out where the element of each used attribute lies, then lets a
 * pixel codec from a table decode it. Where the buffer doesn't hold the bytes, an attribute
 * becomes 0, 0, 0, 1 and an index 0, so drawing goes on.
 */
#include "Host/Gpu/Raster/AttributeFetcher.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Raster/Rasterizer.h"

#include <algorithm>
#include <cstring>

namespace Host::Gpu
{
// The size is in whole bytes: 3 components of 16 bits make 6. Component i becomes channel i of
// RGBA, so count must not exceed 4.
static PixelCodec MakeCodec(PixelCodec::Kind kind, uint8_t bits, uint8_t count)
{
    PixelCodec codec = {PixelFormat::Invalid, kind, uint8_t(bits * count / 8)};
    for (int i = 0; i < count; ++i)
    {
        codec.channels[i] = "RGBA"[i];
        codec.bits[i] = bits;
    }
    return codec;
}

/// Attributes are read like pixels.
static const PixelCodec& GetCodec(VertexFormat format)
{
    static const auto s_Codecs = []
    {
        using enum VertexFormat;
        using enum PixelCodec::Kind;
        struct Group
        {
            VertexFormat first; // the one with `firstCount` components. The others follow it.
            PixelCodec::Kind kind;
            uint8_t bits;
            uint8_t firstCount = 2;
        };
        constexpr Group kGroups[] = {
            {UChar2, kUint, 8},
            {Char2, kSint, 8},
            {UChar2Normalized, kUnorm, 8},
            {Char2Normalized, kSnorm, 8},
            {UShort2, kUint, 16},
            {Short2, kSint, 16},
            {UShort2Normalized, kUnorm, 16},
            {Short2Normalized, kSnorm, 16},
            {Half2, kFloat, 16},
            {Float, kFloat, 32, 1},
            {Int, kSint, 32, 1},
            {UInt, kUint, 32, 1},
        };
        std::array<PixelCodec, 64> codecs = {};
        for (const Group& group : kGroups)
            for (uint8_t count = group.firstCount; count <= 4; ++count)
                codecs[size_t(group.first) + count - group.firstCount] = MakeCodec(group.kind, group.bits, count);
        codecs[size_t(UChar)] = MakeCodec(kUint, 8, 1);
        codecs[size_t(Char)] = MakeCodec(kSint, 8, 1);
        codecs[size_t(UShort)] = MakeCodec(kUint, 16, 1);
        codecs[size_t(Short)] = MakeCodec(kSint, 16, 1);
        codecs[size_t(Half)] = MakeCodec(kFloat, 16, 1);
        return codecs;
    }();
    return s_Codecs[size_t(format) % s_Codecs.size()];
}

void AttributeFetcher::Fetch(const ElementNumbers& elements, bool isControlPoint, AttributeValues& values)
{
    for (const CompiledAttribute& used : m_Function.attributes)
    {
        // One call fills in one kind of attribute and leaves the values of the other kind as they
        // were.
        if (used.isControlPoint != isControlPoint)
            continue;
        const VertexAttribute& attribute = m_Descriptor.attributes[used.index];
        const VertexBufferLayout& layout = m_Descriptor.layouts[attribute.bufferIndex];
        const Bindings::BufferPlace& place = m_Bindings.buffers[attribute.bufferIndex];
        uint64_t element = elements[layout.stepFunction];
        // The base is not divided: with base 10, rate 3 and instance 7 the element is 10 + 7 / 3 =
        // 12. The max keeps a rate of 0 from dividing by zero.
        if (layout.stepFunction == StepFunction::PerInstance)
            element = elements.baseInstance + element / std::max(layout.stepRate, 1u);
        const PixelCodec& codec = GetCodec(attribute.format);
        const uint64_t offset = place.offset + element * layout.stride + attribute.offset;
        // The whole attribute has to fit, not just its first byte.
        const bool isThere = place.buffer && place.buffer->Contains(offset, codec.bytes);
        // The exchange runs only on a miss, so the first one sets the flag and is reported, and
        // later ones stay silent while it is set.
        if (!isThere && !std::exchange(m_HasMissed, true))
            Fault("the buffer \"%s\" at %u has no element %lu for the attribute \"%s\" of \"%s\"",
                  Describe(place.buffer).c_str(), attribute.bufferIndex, element, used.name, m_Function.name);
        values[used.index] = isThere ? codec.Decode(place.buffer->GetGpuData() + offset) : Color{0, 0, 0, 1};
    }
}

uint32_t ReadIndex(const SoftwareBuffer& buffer, uint64_t offset, IndexType type)
{
    // Must start at zero, as a 16-bit index fills only two of the bytes, the low ones on a
    // little-endian host.
    uint32_t index = 0;
    if (buffer.Contains(offset, GetIndexSize(type)))
        memcpy(&index, buffer.GetGpuData() + offset, GetIndexSize(type));
    return index;
}
} // namespace Host::Gpu
