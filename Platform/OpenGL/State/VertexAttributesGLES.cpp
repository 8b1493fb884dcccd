/*
 * Points each input of a shader at its place in a vertex buffer and turns off the inputs that got
 * none. The lowest bit of the channel mask belongs to input 0, the next one set to input 1, and so
 * on.
 */
#include "Platform/OpenGL/State/VertexAttributesGLES.h"

#include "Platform/OpenGL/GLApi.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Logging/Console.h"

void SetupVertexAttributes(GLApi& api, uint32_t channelMask, const ChannelInfo* channels,
                           const VertexStreamGLES* streams, uint32_t streamCount, const VertexStreamGLES* defaultStream,
                           uint32_t firstVertex)
{
    const uint32_t maxAttributes = GetGLCaps().maxAttributes;
    uint32_t usedAttributes = 1; // the first always stays on
    uint32_t index = 0;
    // Clears the lowest bit each round. A mask of binary 1010 gives channel 1 to input 0 and
    // channel 3 to input 1. A channel that is skipped still uses up its input, so the later ones
    // stay in place.
    for (; channelMask != 0; channelMask &= channelMask - 1, ++index)
    {
        const ChannelInfo& channel = channels[__builtin_ctz(channelMask)];
        const uint32_t components = channel.dimension & 15;
        if (components == 0 || channel.stream > streamCount)
            continue;
        const VertexStreamGLES* stream = channel.stream == streamCount ? defaultStream : &streams[channel.stream];
        if (!stream)
            continue;
        if (index >= maxAttributes)
        {
            PrintfConsole("OpenGL warning: Trying to bind too many vertex attributes (got %i max is %i).\n", index,
                          maxAttributes);
            continue;
        }
        // The first vertex is part of the offset: a stride of 24, first vertex 10 and channel
        // offset 12 give 252.
        api.SetVertexAttribute(index, stream->buffer, channel.format, components, stream->stride,
                               size_t(stream->stride) * firstVertex + channel.offset);
        usedAttributes |= 1U << index;
    }
    for (uint32_t i = 1; i < maxAttributes; ++i)
    {
        if ((usedAttributes >> i & 1) == 0)
            api.DisableVertexAttribute(i);
    }
}
