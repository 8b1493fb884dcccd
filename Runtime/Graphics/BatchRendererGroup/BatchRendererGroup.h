#pragma once

#include <cstdint>

class BatchRendererCullingOutputs;
class RenderNodeQueue;

// Groups of renderers that scripts feed: each is drawn as one node.
//
// Provisional: there are none.

inline uint32_t GetBatchRendererGroupSlotCount()
{
    return 0;
}

/// Writes a node for each living group from this index on, and returns how many there are.
inline uint32_t AddBatchRendererGroupRenderNodes(RenderNodeQueue& queue, uint32_t nodeIndex,
                                                 BatchRendererCullingOutputs& outputs)
{
    return 0;
}
