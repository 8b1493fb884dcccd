#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/GfxResourceID.h"

class GfxDevice;

// Draws without a mesh: the shader makes the vertices of their numbers. The pass is set. `channels` are the
// ShaderChannel bits that it reads of vertices all the same, and which get their defaults. What can't be drawn is said
// in the log.

struct ProceduralDraw
{
    GfxPrimitiveType topology = kPrimitiveTriangles;
    GfxBufferID indexBuffer = kNoGfxBufferID; ///< none: the vertices are counted, not the indices
    uint32_t count = 0;
    uint32_t firstIndex = 0;
    uint32_t instanceCount = 1;
    uint32_t indexSize = sizeof(uint16_t);
};
void DrawProcedural(GfxDevice& device, const ProceduralDraw& draw, uint32_t channels = 0);

/// The numbers come from a buffer, which the device may have written.
struct ProceduralIndirectDraw
{
    uint32_t GetCommandSize() const { return (indexBuffer == kNoGfxBufferID ? 4 : 5) * sizeof(uint32_t); }

    GfxPrimitiveType topology = kPrimitiveTriangles;
    GfxBufferID indexBuffer = kNoGfxBufferID; ///< or none
    GfxBufferID arguments = kNoGfxBufferID;
    uint32_t argumentsOffset = 0; ///< of the first command, in bytes
    uint32_t firstCommand = 0;    ///< as shaders count
    uint32_t commandCount = 1;
};
/// Only draws the first command. Without an index buffer, the shader gets no default vertices.
void DrawProceduralIndirect(GfxDevice& device, const ProceduralIndirectDraw& draw, uint32_t channels = 0);
