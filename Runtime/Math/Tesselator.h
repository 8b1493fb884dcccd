#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <memory>
#include <tesselator.h>

// Only folders that link libtess2 may include this.

using Tesselator = std::unique_ptr<TESStesselator, decltype(&tessDeleteTess)>;

/// `pointCount` counts the points of all outlines. There may be more, but memory is taken in pieces that fit this
/// number.
template <MemLabelId kLabel>
Tesselator MakeTesselator(size_t pointCount)
{
    const int bucketSize = int(std::clamp<size_t>(2 * pointCount, 16, 512)); // it clears whole buckets
    TESSalloc allocator = {.memalloc = [](void*, unsigned size) { return AllocateWithLabel(size, 16, kLabel); },
                           .memrealloc = [](void*, void* memory, unsigned size)
                           { return ReallocateWithLabel(memory, size, 16, kLabel); },
                           .memfree = [](void*, void* memory) { FreeWithLabel(memory, kLabel); },
                           .userData = nullptr,
                           .meshEdgeBucketSize = bucketSize,
                           .meshVertexBucketSize = bucketSize,
                           .meshFaceBucketSize = bucketSize,
                           .dictNodeBucketSize = bucketSize,
                           .regionBucketSize = bucketSize,
                           .extraVertices = 0};
    return Tesselator(tessNewTess(&allocator), &tessDeleteTess);
}
