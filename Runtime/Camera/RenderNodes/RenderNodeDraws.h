#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/GfxResourceID.h"

class GfxDevice;

// How the nodes of renderers draw themselves, for RenderNode::draw and the functions beside it. The pass is set, and so
// is the node's place in the world.

/// Hands the renderer's own properties for this part to the shaders.
void ApplyRenderNodeProperties(GfxDevice& device, const RenderNode& node, uint32_t subMesh);

// Meshes: the draw data is a DrawMeshData with references.

void DrawMeshNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);
void ReleaseMeshNode(RenderNode& node);

// Vertices that the shader makes of their numbers.

/// The draw data of DrawProceduralNode.
struct ProceduralDraw
{
    GfxPrimitiveType topology = kPrimitiveTriangles;
    GfxBufferID indexBuffer = kNoGfxBufferID; ///< none: the vertices are counted, not the indices
    uint32_t count = 0;
    uint32_t firstIndex = 0;
    uint32_t instanceCount = 1;
};
void DrawProceduralNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);

/// The draw data of DrawProceduralIndirectNode: the numbers come from a buffer, which the device may have written.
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
void DrawProceduralIndirectNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);
