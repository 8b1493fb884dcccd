#pragma once

#include <cstdint>

class RenderNodeMemory;
class RenderNodeQueue;
struct GlobalShaderProperties;
struct RenderNode;

// Projectors draw once more what they shine on: each has a node that lists the nodes of these objects. Render loops
// draw them between the objects, by their render queues.

uint32_t GetProjectorCount();

/// Writes a node for each projector that meets any of the queue's renderers, from this index on. Returns how many. They
/// are in the order of their render queues.
uint32_t AddProjectorNodes(RenderNodeQueue& queue, uint32_t nodeIndex, RenderNodeMemory& memory);

int32_t GetProjectorRenderQueue(const RenderNode& node);

/// Draws on the thread's graphics device, whose view stays as it was.
void RenderProjectorNode(const RenderNodeQueue& queue, const RenderNode& node, GlobalShaderProperties& shaderContext);
