/*
 * Gives jobs memory by moving an offset through pages that are freed together. Threads share the
 * PageAllocator only to get a page; within it, each PageAllocatorBlock works without atomics.
 */
#include "Runtime/Allocator/PageAllocator.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/Prefetch.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

void* PageAllocator::AllocatePage(uint32_t size)
{
    // Each caller gets a slot of its own, without a lock.
    const uint32_t index = m_Count.fetch_add(1, std::memory_order_relaxed);
    if (index < kMaxPages)
        return m_Pages[index] = AllocateWithLabel(size, 64, m_Label);
    LogError("%s Page Allocator out of memory. Maximum allowed memory: %s", m_Name,
             core::FormatBytes(int64_t(kMaxPages) * PageAllocatorBlock::kPageSize).c_str());
    return nullptr;
}

void PageAllocator::ReleaseAll()
{
    // Failed calls raise m_Count past kMaxPages, hence the limit.
    const uint32_t count = std::min(m_Count.exchange(0), kMaxPages);
    for (uint32_t i = 0; i < count; ++i)
        FreeWithLabel(m_Pages[i], m_Label);
}

void* PageAllocatorBlock::Allocate(uint32_t size, uint32_t alignment)
{
    uint64_t begin = AlignUp(uint64_t(m_Used), alignment);
    if (!m_Page || begin + size > m_Capacity)
    {
        // A request for 40000 bytes gets a page of that size; the rest of the previous page stays
        // unused.
        m_Capacity = std::max(size, kPageSize);
        m_Page = static_cast<char*>(m_Pages.AllocatePage(m_Capacity));
        begin = 0;
    }
    if (!m_Page)
        return nullptr;
    m_Used = uint32_t(begin) + size;
    constexpr size_t kPrefetchDistance = 512; // other threads have read what lay there in the last frame
    PrefetchForWriting<1>(m_Page + m_Used + kPrefetchDistance);
    return m_Page + begin;
}
