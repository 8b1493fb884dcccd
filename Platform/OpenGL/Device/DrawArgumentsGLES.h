#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"

class VertexDeclaration;

/// A draw out of vertex buffers.
struct DrawArgumentsGLES
{
    GfxBuffer* const* streams;
    const uint32_t* strides;
    uint16_t streamCount;
    const VertexDeclaration* declaration;
    GfxBuffer* indexBuffer; ///< null: draws the vertices in their order
    uint32_t indexSize;
    const DrawBuffersRange* ranges;
    uint32_t rangeCount;
};
