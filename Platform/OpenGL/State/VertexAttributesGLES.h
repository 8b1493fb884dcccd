#pragma once

#include "Platform/OpenGL/GLFunctions.h"

#include <cstdint>

class GLApi;
struct ChannelInfo;

/// A part of each vertex.
struct VertexStreamGLES
{
    GLuint buffer;
    uint32_t stride;
};

/// Tells the shader where its inputs are. It has an input for each bit of the mask, in their order. A channel's stream
/// is an index into `streams`; the index after the last one stands for the default stream, which may be null. Vertices
/// are counted from `firstVertex` on.
void SetupVertexAttributes(GLApi& api, uint32_t channelMask, const ChannelInfo* channels,
                           const VertexStreamGLES* streams, uint32_t streamCount, const VertexStreamGLES* defaultStream,
                           uint32_t firstVertex);
