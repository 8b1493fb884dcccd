#pragma once

#include "Runtime/Allocator/MemLabelId.h"

#include <atomic>
#include <cstdint>

/// Scratch memory for the jobs of a frame, thrown away all at once:
///
///     PageAllocator pages("RenderQueue", kMemTempJobAlloc);
///     // each job
///     PageAllocatorBlock block(pages);
///     auto* nodes = static_cast<Node*>(block.Allocate(count * sizeof(Node), alignof(Node)));
///     // when nobody needs them any more
///     pages.ReleaseAll();
class PageAllocator
{
public:
    /// The name, which must last, appears in the log when the pages run out.
    PageAllocator(const char* name, MemLabelId label) : m_Name(name), m_Label(label) {}
    PageAllocator(const PageAllocator&) = delete;
    PageAllocator& operator=(const PageAllocator&) = delete;
    ~PageAllocator() { ReleaseAll(); }

    /// The page begins on a cache line of its own. Returns null, with an error in the log, once there are too many
    /// pages. Any thread may call it.
    void* AllocatePage(uint32_t size);
    /// Call it only while nobody allocates.
    void ReleaseAll();

private:
    static constexpr uint32_t kMaxPages = 8192;

    const char* m_Name;
    MemLabelId m_Label;
    std::atomic<uint32_t> m_Count{0}; // how many pages were asked for, also in vain
    void* m_Pages[kMaxPages];
};

/// Fills one page after another. One thread at a time.
class PageAllocatorBlock
{
public:
    static constexpr uint32_t kPageSize = 32768;

    explicit PageAllocatorBlock(PageAllocator& pages) : m_Pages(pages) {}

    /// Returns null when there are no more pages. A block larger than a page gets a page of its own. The alignment is
    /// at most 64, a page's own.
    void* Allocate(uint32_t size, uint32_t alignment = 16);

private:
    PageAllocator& m_Pages;
    char* m_Page = nullptr;
    uint32_t m_Used = 0;
    uint32_t m_Capacity = 0;
};
