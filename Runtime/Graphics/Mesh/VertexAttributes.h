#pragma once

#include "Runtime/Graphics/Mesh/VertexData.h"
#include "Runtime/Mono/ScriptingException.h"

/// A channel of the vertices, as scripts ask for it and hear of it.
struct VertexAttributeDescriptor
{
    int32_t attribute; ///< a ShaderChannel
    int32_t format;    ///< a VertexAttributeFormat
    int32_t dimension;
    int32_t stream;

    bool operator==(const VertexAttributeDescriptor&) const = default;
};

struct VertexBufferParams
{
    uint32_t channels = 0;
    VertexChannelOrder order = {};
    VertexAttributeFormats formats = {};
};
/// Makes the layout that a script describes. Returns false, with an exception, when there can't be such vertices.
/// Within a stream the channels always lie in the order of their numbers.
bool BuildVertexLayoutFromAttributes(const VertexAttributeDescriptor* attributes, size_t count, uint32_t vertexCount,
                                     VertexBufferParams& params, ScriptingExceptionPtr* exception);

/// Gives an absent channel for numbers that no channel has.
inline ChannelInfo FindChannel(const VertexDataLayout& vertices, int32_t channel)
{
    return uint32_t(channel) < kShaderChannelCount ? vertices.GetChannel(channel) : ChannelInfo();
}

// These count the channels that there are, in the order of their numbers.

uint32_t GetVertexAttributeCount(const VertexDataLayout& vertices);
/// There must be a channel with that index.
VertexAttributeDescriptor GetVertexAttribute(const VertexDataLayout& vertices, uint32_t index);
