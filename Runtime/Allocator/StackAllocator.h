#pragma once

#include "Runtime/Allocator/AllocatorBase.h"
#include "Runtime/Allocator/VirtualBlockAllocator.h"

/// One thread's temporary memory: a stack of blocks in a range of address space that it commits as it grows. Blocks may
/// be freed in any order; what lies below a live block comes back with it.
class StackAllocator final : public AllocatorBase
{
public:
    /// Address space that belongs to the stack, whose first part is committed.
    struct Range
    {
        char* start;
        uint64_t committedSize;
        uint64_t reservedSize;
    };

    StackAllocator(const char* name, const Range& range, VirtualBlockAllocator& blockAllocator);

    /// Starts again in another range. Only while nothing is allocated.
    void Reset(const Range& range);
    const Range& GetRange() const { return m_Range; }

    void* Allocate(uint64_t size, uint64_t alignment) override;
    /// Returns null, too, when more memory would have to be committed.
    void* AllocateFromCommitted(uint64_t size, uint64_t alignment)
    {
        char* const end = GetEnd();
        const uint64_t gap = GetGap(end, alignment);
        const uint64_t room = uint64_t(m_Range.start + m_Range.committedSize - end);
        if (gap > room || size > room - gap) [[unlikely]]
            return nullptr;
        char* const block = end + gap;
        GetHeader(block) = {m_Top, uint32_t(size), false};
        m_Top = block;
        AddAllocatedBytes(size);
        return block;
    }
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    /// Warns of a block that is not its own.
    void Deallocate(void* pointer) override;
    bool TryDeallocate(void* pointer) override;
    /// Frees the newest block. Returns false for any other, and leaves it alone.
    bool TryDeallocateNewest(void* pointer)
    {
        if (!pointer || pointer != m_Top) [[unlikely]]
            return false;
        Header& header = GetHeader(pointer);
        header.isFree = true; // so that another free is noticed
        SubtractAllocatedBytes(header.size);
        m_Top = header.previous;
        while (m_Top && GetHeader(m_Top).isFree)
            m_Top = GetHeader(m_Top).previous;
        return true;
    }
    bool IsEmpty() const { return !m_Top; }
    bool Contains(const void* pointer) const override
    {
        return uint64_t(static_cast<const char*>(pointer) - m_Range.start) < m_Range.committedSize;
    }
    uint64_t GetPtrSize(const void* pointer) const override { return GetBlockSize(pointer); }
    static uint64_t GetBlockSize(const void* pointer) { return GetHeader(pointer).size; }
    void PrintStatistics(int indent) override;

    struct Figures
    {
        uint64_t initialSize;
        uint64_t currentSize;
        uint64_t peakBytes;
        uint64_t overflowCount; ///< requests that found no room
    };
    Figures GetFigures() const;
    static void PrintFigures(const Figures& figures, int indent);

    /// The size that the owner should give the stack once it is empty.
    uint64_t GetRequestedSize() const { return m_RequestedSize; }
    void SetRequestedSize(uint64_t size) { m_RequestedSize = size; }
    bool IsResizePending() const { return m_RequestedSize != m_InitialSize; }

private:
    /// Lies directly before each block.
    struct Header
    {
        char* previous; // the block below; null for the first
        uint32_t size;
        bool isFree;
    };
    static_assert(sizeof(Header) == 16);

    static Header& GetHeader(const void* pointer) { return reinterpret_cast<Header*>(const_cast<void*>(pointer))[-1]; }
    bool IsLive(const void* pointer) const
    {
        return Contains(pointer) && pointer <= m_Top && !GetHeader(pointer).isFree;
    }
    char* GetEnd() const { return m_Top ? m_Top + GetHeader(m_Top).size : m_Range.start; }
    /// The space that is left free between `end` and the next block, with its header.
    static uint64_t GetGap(const char* end, uint64_t alignment)
    {
        return (-reinterpret_cast<uint64_t>(end) & (alignment - 1)) + alignment;
    }
    bool CommitUpTo(uint64_t size);

    char* m_Top = nullptr;
    Range m_Range;
    uint64_t m_InitialSize;
    uint64_t m_RequestedSize;
    uint64_t m_OverflowCount = 0;
    VirtualBlockAllocator& m_BlockAllocator;
};
