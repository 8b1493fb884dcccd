#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"

/// Draws render nodes that share a pass with as few draws as possible: for nodes whose drawData is a DrawMeshData.
///
/// Meshes that were put together when the game was built are drawn as one, as far as their indices follow each other.
/// Small meshes are moved to their places by jobs, and then drawn as one. All others are drawn one by one.
void DrawBatchedRenderNodes(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels);

/// Copies indices for vertices that move from `oldFirst` to `newFirst`, and tells how many it has written. Strips are
/// joined to what lies before the destination, unless `newFirst` is 0, and get an even length: up to 3 indices more.
uint32_t CopyIndicesWithVertexOffset(uint16_t* destination, const uint16_t* source, uint32_t count, uint32_t oldFirst,
                                     uint32_t newFirst, bool joinStrips);
