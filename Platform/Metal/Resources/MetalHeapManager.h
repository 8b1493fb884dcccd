#pragma once

#include "Platform/Metal/Resources/MetalBufferSlice.h"

/// Places buffers and textures in a few large heaps, which is quicker than memory of their own for each. Any thread may
/// ask.
// Provisional: there are no heaps. Callers then make resources of their own.
class MetalHeapManager
{
public:
    /// Null when heaps can't serve it. With `isAliasable` others get the memory after this frame.
    Gpu::Ref<Gpu::Buffer> AllocateHeapBuffer(uint64_t length, Gpu::ResourceOptions options, bool isAliasable)
    {
        return {};
    }
    /// If need be, outside of heaps.
    Gpu::Ref<Gpu::Texture> AllocateHeapTexture(const Gpu::TextureDescriptor& descriptor, bool isAliasable)
    {
        return GetMetalDevice()->NewTexture(descriptor);
    }
    /// Whoever drops a texture that may come from here says so.
    void ForgetHeapTexture(Gpu::Texture* texture) {}

    // Once a frame, before its commands are committed
    void CollectUnusedHeaps(bool force) {}
    void MakePendingResourcesAliasable() {}
};
