#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/DrawMeshData.h"

/// Where the shaders of a pass look for the properties of each instance.
// Provisional: no pass has one.
struct InstancingLayout
{
};

/// What a node's part is drawn with.
using PrepareInstancedDraw = DrawBuffersRange (*)(GfxDevice& device, const DrawMeshData& mesh, uint32_t subMesh);

/// Draws renderers that share a mesh and a material with as few calls as the layout allows.
void DrawInstancedRenderNodes(GfxDevice& device, const InstancingLayout& layout, const RenderNodeQueue& queue,
                              const RenderBatch& batch, uint32_t channels, PrepareInstancedDraw prepare);

/// Draws a mesh once for each matrix in the "quarn_ObjectToWorldArray" of the node's properties.
void DrawMeshInstancedFromPropertyArrays(GfxDevice& device, const RenderNode& node, const DrawMeshData& mesh,
                                         uint32_t subMesh, uint32_t channels);
