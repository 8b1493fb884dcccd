#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/MetalFrames.h"
#include "Runtime/Threads/Mutex.h"

#include <map>
#include <vector>

/// Places buffers and textures in a few large heaps, which is quicker than memory of their own for each:
///
///     buffer = heaps.AllocateHeapBuffer(length, options, false);
///     if (!buffer)
///         buffer = GetMetalDevice()->NewBuffer(length, options);
///
/// Resources of a kind share heaps, by their size. A heap goes once it has been empty for a second. Any thread may ask.
class MetalHeapManager
{
public:
    /// Returns null when no heap can hold it. With `isAliasable`, others may use the memory after this frame.
    Gpu::Ref<Gpu::Buffer> AllocateHeapBuffer(uint64_t length, Gpu::ResourceOptions options, bool isAliasable);
    /// Makes the texture outside of heaps if need be.
    Gpu::Ref<Gpu::Texture> AllocateHeapTexture(const Gpu::TextureDescriptor& descriptor, bool isAliasable);

    // Called once a frame, before its commands are committed

    /// Frees heaps that hold nothing and haven't been used lately, or with `force` all that hold nothing.
    void CollectUnusedHeaps(bool force);
    void MakePendingResourcesAliasable();

private:
    /// Resources share a heap only if all of this is the same for them.
    struct Kind
    {
        bool isTexture;
        bool isAliasable;
        bool isWritten; ///< by shaders, or drawn into
        Gpu::ResourceOptions options;
        uint32_t sizeClass;

        auto operator<=>(const Kind&) const = default;
    };
    struct Entry
    {
        Gpu::Ref<Gpu::Heap> heap;
        SubmittedFrame lastUse;
    };

    Gpu::Heap* FindOrCreateHeap(const Kind& kind, const Gpu::SizeAndAlign& size);
    Entry* FindHeap(const Kind& kind, const Gpu::SizeAndAlign& size);
    Entry* FindFirstFit(const Kind& kind, const Gpu::SizeAndAlign& size);
    Entry* FindBestFit(const Kind& kind, const Gpu::SizeAndAlign& size);

    Mutex m_Mutex;
    std::map<Kind, std::vector<Entry>> m_Heaps;
    std::vector<Gpu::Ref<Gpu::Resource>> m_PendingAliasable; // made in this frame
};
