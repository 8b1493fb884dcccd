#pragma once

#include <cstdint>

class GfxDevice;
class VertexDeclaration;

/// What a vertex may hold. Sets of them are masks, with a bit for each.
enum ShaderChannel : uint32_t
{
    kChannelPosition,
    kChannelNormal,
    kChannelTangent,
    kChannelColor,
    kChannelTexCoord0,
    kChannelTexCoord7 = kChannelTexCoord0 + 7,
    kChannelBlendWeight,
    kChannelBlendIndices,
    kShaderChannelCount
};

/// What a channel's components are.
enum VertexAttributeFormat : uint8_t
{
    kVertexFloat,
    kVertexFloat16,
    kVertexUNorm8,
    kVertexSNorm8,
    kVertexUNorm16,
    kVertexSNorm16,
    kVertexUInt8,
    kVertexSInt8,
    kVertexUInt16,
    kVertexSInt16,
    kVertexUInt32,
    kVertexSInt32
};

/// Where a channel lies. A dimension of 0: the vertex has none.
struct ChannelInfo
{
    uint8_t stream = 0;
    uint8_t offset = 0; ///< in the stream's part of the vertex, in bytes
    VertexAttributeFormat format = kVertexFloat;
    uint8_t dimension = 0; ///< how many components

    bool IsPresent() const { return dimension != 0; }
    uint32_t GetSize() const;
    bool operator==(const ChannelInfo&) const = default;
};

/// How vertices lie in their streams, and what draws are told about it:
///
///     bool usesDefaultStream;
///     VertexDeclaration* declaration = format.GetVertexDeclaration(device, channelsOfThePass, usesDefaultStream);
struct VertexFormat
{
    ChannelInfo channels[kShaderChannelCount];

    uint32_t GetChannelMask() const;
    uint32_t GetStreamCount() const;

    /// For a pass that reads these channels. What the vertices lack comes from the device's first default vertex buffer
    /// if need be, which then follows their own streams. `cache` is one of the device's.
    VertexDeclaration* GetVertexDeclaration(GfxDevice& device, uint32_t requiredMask, bool& usesDefaultStream,
                                            uint32_t cache = 0) const;

    bool operator==(const VertexFormat&) const = default;
};
static_assert(sizeof(VertexFormat) == 56);
