/*
 * Sorts buffers and textures into shared heaps by kind and size class, and makes a new heap when
 * none has room. A request first passes CanUseHeaps and gets a size class, then FindOrCreateHeap
 * searches the heaps that suit its kind. Aliasable resources also go on a list, which
 * MakePendingResourcesAliasable empties so that later requests can reuse their memory. The public
 * methods lock m_Mutex around the heap table and that list, and the Find methods rely on it being
 * held.
 */
#include "Platform/Metal/Resources/MetalHeapManager.h"

#include "Platform/Metal/MetalCaps.h"

#include <algorithm>

namespace
{
constexpr uint64_t kMiB = 1 << 20;

/// The largest resource of a class, and how large heaps for it are.
struct SizeClass
{
    uint64_t limit;
    uint64_t heapSize;
};
// The limits must ascend, because GetSizeClass does a binary search on them. By size alone, a heap
// of the first class holds 64 resources of 16 KiB, and one of the last class a single resource of
// 128 MiB.
constexpr SizeClass kSizeClasses[] = {
    {kMiB / 64, kMiB},     {kMiB / 16, 2 * kMiB},  {kMiB / 4, 2 * kMiB},    {kMiB, 4 * kMiB},
    {4 * kMiB, 12 * kMiB}, {16 * kMiB, 32 * kMiB}, {64 * kMiB, 128 * kMiB}, {128 * kMiB, 128 * kMiB},
};
/// Larger resources have a heap each.
constexpr uint32_t kLargestClass = std::size(kSizeClasses);

uint32_t GetSizeClass(uint64_t size)
{
    // Finds the first limit that isn't below the size: 16 KiB exactly gives class 0, one byte more
    // gives class 1. Above 128 MiB the search reaches the end and gives 8, which is kLargestClass.
    const auto* const found = std::ranges::lower_bound(kSizeClasses, size, {}, &SizeClass::limit);
    return uint32_t(found - kSizeClasses);
}

bool CanUseHeaps(Gpu::ResourceOptions options)
{
    const MetalCaps& caps = GetMetalCaps();
    const Gpu::StorageMode storage = Gpu::GetStorageMode(options);
    return caps.supportsHeaps &&
           (storage == Gpu::StorageMode::Private || (storage == Gpu::StorageMode::Shared && caps.isNotSimulator));
}

bool Fits(const Gpu::Heap& heap, const Gpu::SizeAndAlign& size)
{
    return heap.GetMaxAvailableSize(size.align) >= size.size;
}
} // namespace

MetalHeapManager::Entry* MetalHeapManager::FindFirstFit(const Kind& kind, const Gpu::SizeAndAlign& size)
{
    const auto found = m_Heaps.find(kind);
    if (found == m_Heaps.end())
        return nullptr;
    const auto entry =
        std::ranges::find_if(found->second, [&size](const Entry& entry) { return Fits(*entry.heap, size); });
    return entry == found->second.end() ? nullptr : &*entry;
}

/// The heap in which the least room would be left. Null when that is half of it or more.
MetalHeapManager::Entry* MetalHeapManager::FindBestFit(const Kind& kind, const Gpu::SizeAndAlign& size)
{
    const auto found = m_Heaps.find(kind);
    Entry* best = nullptr;
    uint64_t leastLeft = 0;
    if (found == m_Heaps.end())
        return best;
    for (Entry& entry : found->second)
    {
        if (!Fits(*entry.heap, size))
            continue;
        // This can't wrap below zero, since Fits has found enough room. An empty heap of 300 MiB
        // takes 200 MiB, as 100 would be left, but not 150, because the 150 left aren't less than
        // half.
        const uint64_t left = entry.heap->GetSize() - size.size - entry.heap->GetUsedSize();
        if (left < entry.heap->GetSize() / 2 && (!best || left < leastLeft))
        {
            best = &entry;
            leastLeft = left;
        }
    }
    return best;
}

MetalHeapManager::Entry* MetalHeapManager::FindHeap(const Kind& kind, const Gpu::SizeAndAlign& size)
{
    constexpr uint32_t kFirstBestFitClass = 7;
    if (kind.isAliasable)
        return FindFirstFit(kind, size);
    if (kind.sizeClass >= kFirstBestFitClass)
        return FindBestFit(kind, size);
    // Rather into a heap for larger ones, when there is one: it has more room left.
    Kind larger = kind;
    ++larger.sizeClass;
    // Class 6 doesn't look into class 7, whose heaps are chosen by best fit. This only tries heaps
    // that exist: a new one is made for the kind's own class.
    Entry* const entry = larger.sizeClass < kFirstBestFitClass ? FindFirstFit(larger, size) : nullptr;
    return entry ? entry : FindFirstFit(kind, size);
}

Gpu::Heap* MetalHeapManager::FindOrCreateHeap(const Kind& kind, const Gpu::SizeAndAlign& size)
{
    if (Entry* const entry = FindHeap(kind, size))
    {
        entry->lastUse = GetCurrentFrame();
        return entry->heap;
    }
    const uint64_t heapSize = kind.sizeClass < kLargestClass ? kSizeClasses[kind.sizeClass].heapSize : size.size;
    const Gpu::Ref<Gpu::Heap> heap = GetMetalDevice()->NewHeap({Gpu::HeapType::Automatic, heapSize, kind.options});
    if (heap)
        m_Heaps[kind].push_back({heap, GetCurrentFrame()});
    // The table holds a reference to the heap, so the plain pointer stays valid while the caller
    // keeps the lock.
    return heap;
}

Gpu::Ref<Gpu::Buffer> MetalHeapManager::AllocateHeapBuffer(uint64_t length, Gpu::ResourceOptions options,
                                                           bool isAliasable)
{
    if (!CanUseHeaps(options))
        return {};
    Mutex::AutoLock lock(m_Mutex);
    const Gpu::SizeAndAlign size = GetMetalDevice()->GetHeapBufferSizeAndAlign(length, options);
    Gpu::Heap* const heap = FindOrCreateHeap({false, isAliasable, false, options, GetSizeClass(length)}, size);
    Gpu::Ref<Gpu::Buffer> buffer = heap ? heap->NewBuffer(length, options) : nullptr;
    // The list's reference keeps the buffer alive until MakePendingResourcesAliasable has run,
    // even if the caller drops it sooner.
    if (buffer && isAliasable)
        m_PendingAliasable.emplace_back(buffer);
    return buffer;
}

Gpu::Ref<Gpu::Texture> MetalHeapManager::AllocateHeapTexture(const Gpu::TextureDescriptor& descriptor, bool isAliasable)
{
    Gpu::Ref<Gpu::Texture> texture;
    Mutex::AutoLock lock(m_Mutex);
    if (CanUseHeaps(descriptor.resourceOptions))
    {
        const Gpu::SizeAndAlign size = GetMetalDevice()->GetHeapTextureSizeAndAlign(descriptor);
        const bool isWritten = descriptor.usage & (Gpu::kTextureUsageShaderWrite | Gpu::kTextureUsageRenderTarget);
        // Written textures are kept apart from those that are only read, except that aliasable
        // ones share heaps either way.
        Gpu::Heap* const heap = FindOrCreateHeap(
            {true, isAliasable, isWritten && !isAliasable, descriptor.resourceOptions, GetSizeClass(size.size)}, size);
        if (heap)
            texture = heap->NewTexture(descriptor);
    }
    // Reached when heaps can't take these options, when no heap could be made, or when placing the
    // texture failed. Returning here keeps the texture off the aliasable list, which is for
    // resources in heaps.
    if (!texture)
        return GetMetalDevice()->NewTexture(descriptor);
    if (isAliasable)
        m_PendingAliasable.emplace_back(texture);
    return texture;
}

void MetalHeapManager::CollectUnusedHeaps(bool force)
{
    constexpr uint32_t kFramesToKeep = 60;
    Mutex::AutoLock lock(m_Mutex);
    for (auto& [kind, entries] : m_Heaps)
        std::erase_if(entries,
                      [&kind, force](const Entry& entry)
                      {
                          // Counts from the last request the heap served, not from when it became
                          // empty: last used in frame 100, it stays through frame 160 and can go
                          // in 161.
                          const bool isOld = GetCurrentFrame().value - entry.lastUse.value > kFramesToKeep;
                          return (force || isOld || kind.sizeClass == kLargestClass) && entry.heap->GetUsedSize() == 0;
                      });
}

void MetalHeapManager::MakePendingResourcesAliasable()
{
    Mutex::AutoLock lock(m_Mutex);
    for (const Gpu::Ref<Gpu::Resource>& resource : m_PendingAliasable)
        resource->MakeAliasable();
    m_PendingAliasable.clear();
}
