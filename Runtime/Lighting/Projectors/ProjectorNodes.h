#pragma once

#include <cstdint>

class PageAllocatorBlock;
class RenderNodeQueue;

// Projectors draw what they shine on once more: each is a node that lists others.
//
// Provisional: there are none.

inline uint32_t GetProjectorCount()
{
    return 0;
}

/// Writes a node for each projector that meets any of the queue's renderers, from this index on. Returns how many.
inline uint32_t AddProjectorNodes(RenderNodeQueue& queue, uint32_t nodeIndex, PageAllocatorBlock& memory)
{
    return 0;
}
