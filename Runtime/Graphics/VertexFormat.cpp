#include "Runtime/Graphics/VertexFormat.h"

#include "Runtime/GfxDevice/GfxDevice.h"

#include <algorithm>

uint32_t ChannelInfo::GetSize() const
{
    constexpr uint8_t kSizes[] = {4, 2, 1, 1, 2, 2, 1, 1, 2, 2, 4, 4};
    return kSizes[format] * dimension;
}

uint32_t VertexFormat::GetChannelMask() const
{
    uint32_t mask = 0;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        mask |= uint32_t(channels[i].IsPresent()) << i;
    return mask;
}

uint32_t VertexFormat::GetStreamCount() const
{
    uint32_t count = 0;
    for (const ChannelInfo& channel : channels)
        if (channel.IsPresent())
            count = std::max(count, channel.stream + 1U);
    return count;
}

VertexDeclaration* VertexFormat::GetVertexDeclaration(GfxDevice& device, uint32_t requiredMask, bool& usesDefaultStream,
                                                      uint32_t cache) const
{
    const auto getDefault = [stream = uint8_t(GetStreamCount())](uint32_t channel) -> ChannelInfo
    {
        constexpr uint8_t kOffsets[kShaderChannelCount] = {0, 8, 12, 4, 0, 0, 0, 0, 0, 0, 0, 0, 16, 0};
        return {stream, kOffsets[channel], channel == kChannelBlendIndices ? kVertexUInt8 : kVertexUNorm8, 4};
    };
    usesDefaultStream = false;
    VertexFormat read;
    const ChannelInfo* lastTexCoord = nullptr;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const bool isTexCoord = i >= kChannelTexCoord0 && i <= kChannelTexCoord7;
        if (isTexCoord && channels[i].IsPresent())
            lastTexCoord = &channels[i];
        if (!(requiredMask >> i & 1))
            continue;
        if (channels[i].IsPresent())
            read.channels[i] = channels[i];
        else if (isTexCoord && lastTexCoord)
            read.channels[i] = *lastTexCoord;
        else
        {
            read.channels[i] = getDefault(i);
            usesDefaultStream = true;
        }
    }
    return device.GetVertexDeclaration(read, cache);
}
