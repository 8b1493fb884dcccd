#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"

class GfxDevice;
struct DrawMeshData;

// How the nodes of renderers draw themselves: functions for RenderNode::draw and the members beside it. The pass is
// set, and so is the node's place in the world.

/// Hands the renderer's own properties for this part to the shaders.
void ApplyRenderNodeProperties(GfxDevice& device, const RenderNode& node, uint32_t subMesh);

// Meshes: the draw data is a DrawMeshData.

void DrawMeshNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);
void HoldMesh(const DrawMeshData& mesh, RenderNodeMemory& memory);
/// Holds the mesh, and returns a copy. Returns null when there is no memory left.
DrawMeshData* KeepMesh(const DrawMeshData& mesh, RenderNodeMemory& memory);

// Vertices that the shader makes of their numbers: the draw data is a ProceduralDraw, or a ProceduralIndirectDraw.

void DrawProceduralNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);
void DrawProceduralIndirectNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);
