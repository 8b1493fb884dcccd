/*
 * Turns a script's list of vertex attributes into the channel mask, order and formats that
 * VertexDataLayout::SetLayout takes, and reads a finished layout back as such attributes. Each
 * attribute is checked before its numbers index a table, and is then entered under its channel
 * number, so that shuffling distinct channels does not change the result. Errors end the build
 * with an exception, while unusual streams for skinning or an unusual sequence only log a warning.
 */
#include "Runtime/Graphics/Mesh/VertexAttributes.h"

#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"

#include <bit>
#include <iterator>

namespace
{
constexpr const char* kChannelNames[kShaderChannelCount] = {
    "Position",  "Normal",    "Tangent",   "Color",     "TexCoord0", "TexCoord1",   "TexCoord2",
    "TexCoord3", "TexCoord4", "TexCoord5", "TexCoord6", "TexCoord7", "BlendWeight", "BlendIndices"};
constexpr const char* kFormatNames[kVertexAttributeFormatCount] = {"Float",   "Float16", "UNorm8", "SNorm8",
                                                                   "UNorm16", "SNorm16", "UInt8",  "SInt8",
                                                                   "UInt16",  "SInt16",  "UInt32", "SInt32"};

constexpr uint32_t kSurfaceChannels = 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTangent;
// 0xFF covers the eight texture coordinates, whose numbers follow each other.
constexpr uint32_t kColorChannels = 1 << kChannelColor | 0xFF << kChannelTexCoord0;

ScriptingExceptionPtr CheckAttribute(const VertexAttributeDescriptor& attribute)
{
    // As an unsigned number a negative value is huge, so one comparison refuses both ends of the
    // range.
    if (uint32_t(attribute.attribute) >= kShaderChannelCount)
        return CreateArgumentException("Invalid vertex attribute type (%i)", attribute.attribute);
    if (uint32_t(attribute.format) >= kVertexAttributeFormatCount)
        return CreateArgumentException("Invalid vertex attribute format value (%i)", attribute.format);
    if (attribute.dimension < 1 || attribute.dimension > 4)
        return CreateArgumentException("Invalid vertex attribute dimension value (%i, should be [1,4])",
                                       attribute.dimension);
    if (uint32_t(attribute.stream) >= VertexDataLayout::kMaxStreams)
        return CreateArgumentException("Invalid vertex attribute stream value (%i, should be [0,%i])", attribute.stream,
                                       VertexDataLayout::kMaxStreams);
    // Three UNorm8 values take 3 bytes and are refused, two Float16 values take 4 and pass. The
    // format must be in range by now, as the message uses it as an index.
    if (GetVertexFormatSize(attribute.format) * attribute.dimension % 4 != 0)
        return CreateArgumentException(
            "Invalid vertex attribute format+dimension value (%s x %i, data size must be multiple of 4)",
            kFormatNames[attribute.format], attribute.dimension);
    return nullptr;
}

/// Skinning reads and writes whole streams.
void WarnOfSkinnedStreams(const VertexBufferParams& params)
{
    const bool hasSurface = params.channels & kSurfaceChannels;
    const bool hasColors = params.channels & kColorChannels;
    core::string wrong;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        // Surface channels belong in stream 0, colours in the next one, blend channels behind
        // both. Position, TexCoord0 and BlendWeight expect 0, 1 and 2. Without TexCoord0 the
        // weight expects 1; without position TexCoord0 expects 0 and the weight 1.
        const int expected = kSurfaceChannels >> i & 1 ? 0
                             : kColorChannels >> i & 1 ? int(hasSurface)
                                                       : (hasSurface && hasColors ? 2 : 1);
        const int given = params.order[i] >> 4;
        if (params.channels >> i & 1 && given != expected)
            wrong += core::Format("%s%s should use stream %i (was %i)", wrong.empty() ? "" : ", ", kChannelNames[i],
                                  expected, given);
    }
    if (!wrong.empty())
        LogWarning("Skinned mesh attributes use wrong streams: %s", wrong.c_str());
}

// Lists the channels by number across all streams, which is also how they lie within each one.
void WarnOfOrder(uint32_t channels)
{
    core::string names;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (channels >> i & 1)
            names += core::string(names.empty() ? "" : ", ") + kChannelNames[i];
    LogWarning("Mesh vertex buffer attributes were supplied in non-standard order. Layout was adjusted to this order: "
               "%s.",
               names.c_str());
}
} // namespace

bool BuildVertexLayoutFromAttributes(const VertexAttributeDescriptor* attributes, size_t count, uint32_t vertexCount,
                                     VertexBufferParams& params, ScriptingExceptionPtr* exception)
{
    params = {};
    // Channels that are not described stay in stream 0. That does no harm, since SetLayout skips
    // entries outside its masks.
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        params.order[i] = uint8_t(i);
    size_t strides[VertexDataLayout::kMaxStreams] = {};
    int32_t last[VertexDataLayout::kMaxStreams] = {-1, -1, -1, -1};
    bool isInOrder = true;
    for (const VertexAttributeDescriptor* attribute = attributes; attribute < attributes + count; ++attribute)
    {
        // This also sets the exception to null for each good attribute. With a count of 0 it is
        // left as it was, so callers should go by the return value.
        if ((*exception = CheckAttribute(*attribute)))
            return false;
        const int32_t channel = attribute->attribute;
        params.channels |= 1 << channel;
        params.formats.channels[channel] = {VertexAttributeFormat(attribute->format), uint8_t(attribute->dimension)};
        // The place depends on the channel number, not on the position in the list. TexCoord0 is
        // channel 4, so in stream 1 it becomes 1 << 4 | 4 = 20.
        params.order[channel] = uint8_t(attribute->stream << 4 | channel);
        strides[attribute->stream] += GetVertexFormatSize(attribute->format) * attribute->dimension;
        // Only channels of the same stream are compared. Normal (1) before position (0) in one
        // stream trips this, in two streams it does not.
        isInOrder = isInOrder && channel >= last[attribute->stream];
        last[attribute->stream] = channel;
    }
    const uint64_t limit = GetGraphicsCaps().m_MaxGraphicsBufferSize;
    // The product has 64 bits: 200,000,000 vertices of 32 bytes make 6,400,000,000, which 32 bits
    // cannot hold. An unused stream counts as one byte per vertex, so the vertex count is limited
    // even when there are no attributes.
    for (uint32_t i = 0; i < std::size(strides); ++i)
        if (const uint64_t size = std::max<uint64_t>(strides[i], 1) * vertexCount; size > limit)
        {
            *exception = CreateArgumentException(
                "Mesh vertex buffer stream %i is too large: max. %s, was %s (%zi vertices x %zi stride)", i,
                core::FormatBytes(int64_t(limit)).c_str(), core::FormatBytes(int64_t(size)).c_str(),
                size_t(vertexCount), strides[i]);
            return false;
        }
    if (params.channels & kBlendChannels)
        WarnOfSkinnedStreams(params);
    if (!isInOrder)
        WarnOfOrder(params.channels);
    return true;
}

uint32_t GetVertexAttributeCount(const VertexDataLayout& vertices)
{
    return uint32_t(std::popcount(vertices.GetChannelMask()));
}

VertexAttributeDescriptor GetVertexAttribute(const VertexDataLayout& vertices, uint32_t index)
{
    uint32_t mask = vertices.GetChannelMask();
    // Each step clears the lowest set bit. With channels 0, 1 and 4 and index 2, the mask goes
    // from 10011 to 10010 to 10000, and the lowest bit left is channel 4. Too large an index would
    // leave 0, whose 32 trailing zeros lie beyond the channels.
    for (; index > 0; --index)
        mask &= mask - 1;
    const int32_t number = std::countr_zero(mask);
    const ChannelInfo& channel = vertices.GetChannel(number);
    return {number, channel.format, channel.dimension, channel.stream};
}
