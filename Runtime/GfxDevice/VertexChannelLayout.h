#pragma once

#include <array>
#include <cstdint>

/// The channels that a vertex may have. Sets of them are masks, with a bit for each.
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
/// The channels that name the bones of a vertex.
constexpr uint32_t kBlendChannels = 1 << kChannelBlendWeight | 1 << kChannelBlendIndices;

/// The type of a channel's components.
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
    kVertexSInt32,
    kVertexAttributeFormatCount
};

/// The bytes of one component. 0 for formats that don't exist.
constexpr uint32_t GetVertexFormatSize(uint32_t format)
{
    constexpr uint8_t kSizes[] = {4, 2, 1, 1, 2, 2, 1, 1, 2, 2, 4, 4};
    return format < kVertexAttributeFormatCount ? kSizes[format] : 0;
}

/// Where a channel lies. All members are zero when the vertex has none.
struct ChannelInfo
{
    static const char* GetTypeString() { return "ChannelInfo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint8_t stream = 0;
    uint8_t offset = 0; ///< in the stream's part of the vertex, in bytes
    VertexAttributeFormat format = kVertexFloat;
    uint8_t dimension : 4 = 0;      ///< how many components
    uint8_t floatDimension : 4 = 0; ///< how many there are after a conversion to floats. 0: the same

    constexpr bool IsPresent() const { return !(*this == ChannelInfo()); }
    constexpr uint32_t GetSize() const { return GetVertexFormatSize(format) * dimension; }
    constexpr bool operator==(const ChannelInfo&) const = default;
};
static_assert(sizeof(ChannelInfo) == 4);

/// The type and the number of each channel's components.
struct VertexAttributeFormats
{
    struct Attribute
    {
        VertexAttributeFormat format;
        uint8_t dimension;
        constexpr bool operator==(const Attribute&) const = default;
    };
    Attribute channels[kShaderChannelCount];

    constexpr bool operator==(const VertexAttributeFormats&) const = default;
};

/// The formats for vertices whose maker says nothing else.
inline constexpr VertexAttributeFormats kDefaultVertexChannelFormats = {{{kVertexFloat, 3},
                                                                         {kVertexFloat, 3},
                                                                         {kVertexFloat, 4},
                                                                         {kVertexUNorm8, 4},
                                                                         {kVertexFloat, 2},
                                                                         {kVertexFloat, 2},
                                                                         {kVertexFloat, 2},
                                                                         {kVertexFloat, 2},
                                                                         {kVertexFloat, 2},
                                                                         {kVertexFloat, 2},
                                                                         {kVertexFloat, 2},
                                                                         {kVertexFloat, 2},
                                                                         {kVertexFloat, 4},
                                                                         {kVertexUInt32, 4}}};

/// Where all channels of a vertex lie in its streams. Vertices that many draws share have theirs in a VertexFormat.
struct VertexChannelLayout
{
    ChannelInfo channels[kShaderChannelCount];

    uint32_t GetChannelMask() const;
    uint32_t GetStreamCount() const;

    bool operator==(const VertexChannelLayout&) const = default;
};
static_assert(sizeof(VertexChannelLayout) == 56);

/// Puts the channels one after the other into stream 0, and returns how long such a vertex is. Channels of the second
/// mask alone read what the one before them reads; those of neither stay as they are.
uint32_t BuildSingleStreamChannels(VertexChannelLayout& layout, uint32_t channels, uint32_t aliases = 0);
uint32_t BuildSingleStreamChannels(VertexChannelLayout& layout, const VertexAttributeFormats& formats,
                                   uint32_t channels, uint32_t aliases = 0);
/// Channels that are only in `defaultChannels` get their default formats.
uint32_t BuildSingleStreamChannels(VertexChannelLayout& layout, const VertexAttributeFormats& formats,
                                   uint32_t channels, uint32_t defaultChannels, uint32_t aliases);
