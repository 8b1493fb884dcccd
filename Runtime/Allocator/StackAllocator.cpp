/*
 * Grows and shrinks a stack of blocks at m_Top. Allocate first tries the committed memory, then
 * lets CommitUpTo commit more of the range and tries again. A block freed below the top is only
 * marked, and TryDeallocateNewest drops it later with the ones above it. No lock is taken, so only
 * the stack's own thread may allocate and free here.
 */
#include "Runtime/Allocator/StackAllocator.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Logging/Console.h"

#include <cstring>

StackAllocator::StackAllocator(const char* name, const Range& range, VirtualBlockAllocator& blockAllocator)
    : AllocatorBase(name), m_BlockAllocator(blockAllocator)
{
    Reset(range);
}

void StackAllocator::Reset(const Range& range)
{
    m_Range = range;
    m_InitialSize = m_RequestedSize = range.committedSize;
    m_ReservedBytes = range.committedSize;
}

bool StackAllocator::CommitUpTo(uint64_t size)
{
    if (size <= m_Range.committedSize)
        return true;
    if (size > m_Range.reservedSize)
        return false;
    // The result can be more than was asked, as memory is committed in pages; 0 means failure.
    const uint64_t committed =
        m_BlockAllocator.CommitMemory(m_Range.start + m_Range.committedSize, size - m_Range.committedSize);
    m_Range.committedSize += committed;
    Add(m_ReservedBytes, committed);
    return committed != 0;
}

void* StackAllocator::Allocate(uint64_t size, uint64_t alignment)
{
    if (void* block = AllocateFromCommitted(size, alignment))
        return block;
    const char* const end = GetEnd();
    const uint64_t gap = GetGap(end, alignment), limit = m_Range.reservedSize;
    // gap and size are checked one by one first, so that their sum can't wrap round and look
    // small. If the end is at address 100 and the alignment is 16, the gap is 12 + 16 = 28: the
    // header goes to 112, the block to 128.
    if (gap <= limit && size <= limit && CommitUpTo(uint64_t(end - m_Range.start) + gap + size))
        return AllocateFromCommitted(size, alignment);
    ++m_OverflowCount;
    return nullptr;
}

bool StackAllocator::TryDeallocate(void* pointer)
{
    if (!pointer || TryDeallocateNewest(pointer))
        return true;
    if (!IsLive(pointer))
        return false;
    GetHeader(pointer).isFree = true; // its memory comes back once all above it is free
    // Counted now, since TryDeallocateNewest passes over marked blocks without subtracting them.
    SubtractAllocatedBytes(GetHeader(pointer).size);
    return true;
}

void StackAllocator::Deallocate(void* pointer)
{
    if (!TryDeallocate(pointer))
        WarnOfWrongDeallocation();
}

void* StackAllocator::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment)
{
    if (!pointer)
        return Allocate(newSize, alignment);
    if (!IsLive(pointer))
        return nullptr;

    Header& header = GetHeader(pointer);
    const bool isAligned = (reinterpret_cast<uint64_t>(pointer) & (alignment - 1)) == 0;
    const uint64_t offset = uint64_t(static_cast<char*>(pointer) - m_Range.start);
    // Only the newest block can grow where it is. A lower block that was shrunk has lost its old
    // size, and moves if it grows again.
    const bool fits =
        newSize <= header.size || (pointer == m_Top && newSize <= m_Range.reservedSize && CommitUpTo(offset + newSize));
    if (isAligned && fits)
    {
        AddAllocatedBytes(newSize - header.size);
        header.size = uint32_t(newSize);
        return pointer;
    }

    void* moved = Allocate(newSize, alignment);
    if (!moved)
        return nullptr;
    memcpy(moved, pointer, std::min<uint64_t>(header.size, newSize));
    // The copy lies above the old block, which is therefore only marked and keeps its place at
    // least until the copy is freed.
    TryDeallocate(pointer);
    return moved;
}

StackAllocator::Figures StackAllocator::GetFigures() const
{
    return {m_InitialSize, m_Range.committedSize, GetPeakAllocatedMemorySize(), m_OverflowCount};
}

void StackAllocator::PrintFigures(const Figures& figures, int indent)
{
    const int width = IndentWidth(indent);
    PrintfConsole("%*s  Initial Block Size %s\n", width, "", core::FormatBytes(figures.initialSize).c_str());
    PrintfConsole("%*s  Current Block Size %s\n", width, "", core::FormatBytes(figures.currentSize).c_str());
    PrintfConsole("%*s  Peak Allocated Bytes %s\n", width, "", core::FormatBytes(figures.peakBytes).c_str());
    PrintfConsole("%*s  Overflow Count %zu\n", width, "", figures.overflowCount);
}

void StackAllocator::PrintStatistics(int indent)
{
    AllocatorBase::PrintStatistics(indent);
    PrintFigures(GetFigures(), indent);
}
