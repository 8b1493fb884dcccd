/*
 * Summarizes vertex layouts as masks and stream counts, and packs channels into one tight stream.
 * The shorter overloads fill in default formats or an empty default mask and end in the last one,
 * which does the packing.
 */
#include "Runtime/GfxDevice/VertexChannelLayout.h"

#include <algorithm>

uint32_t VertexChannelLayout::GetChannelMask() const
{
    uint32_t mask = 0;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        mask |= uint32_t(channels[i].IsPresent()) << i;
    return mask;
}

// Counts up to the highest stream in use, gaps included: channels in streams 0 and 2 give 3.
uint32_t VertexChannelLayout::GetStreamCount() const
{
    uint32_t count = 0;
    for (const ChannelInfo& channel : channels)
        if (channel.IsPresent())
            count = std::max(count, channel.stream + 1U);
    return count;
}

uint32_t BuildSingleStreamChannels(VertexChannelLayout& layout, uint32_t channels, uint32_t aliases)
{
    return BuildSingleStreamChannels(layout, kDefaultVertexChannelFormats, channels, aliases);
}

uint32_t BuildSingleStreamChannels(VertexChannelLayout& layout, const VertexAttributeFormats& formats,
                                   uint32_t channels, uint32_t aliases)
{
    return BuildSingleStreamChannels(layout, formats, channels, 0, aliases);
}

// With default formats, position, color and TexCoord0 get offsets 0, 12 and 16, and the stride is
// 24. TexCoord1 as an alias then also reads offset 16. Offsets are stored in a byte, so each
// channel must start below 256.
uint32_t BuildSingleStreamChannels(VertexChannelLayout& layout, const VertexAttributeFormats& formats,
                                   uint32_t channels, uint32_t defaultChannels, uint32_t aliases)
{
    uint32_t stride = 0;
    ChannelInfo last;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        if ((channels | defaultChannels) >> i & 1)
        {
            const auto& attribute = (channels >> i & 1 ? formats : kDefaultVertexChannelFormats).channels[i];
            last = {0, uint8_t(stride), attribute.format, attribute.dimension};
            stride += last.GetSize();
        }
        else if (!(aliases >> i & 1))
            continue;
        layout.channels[i] = last;
    }
    return stride;
}
