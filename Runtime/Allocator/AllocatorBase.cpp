/*
 * Gives allocators their common groundwork: a number from the manager, a way to move blocks, and
 * statistics by frame. AddAllocatedBytes raises the frame's peak, FrameMaintenance folds it into
 * the histogram and the overall peak, and PrintStatistics reads the histogram back.
 */
#include "Runtime/Allocator/AllocatorBase.h"

#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <bit>
#include <cstring>

thread_local constinit uint32_t AllocatorBase::s_ThreadNumber = 0;
constinit std::atomic<uint32_t> AllocatorBase::s_ThreadCount = 0;

AllocatorBase::AllocatorBase(const char* name) : m_Identifier(MemoryManager::RegisterAllocator(*this))
{
    strncpy(m_Name, name, kNameLength - 1);
    // strncpy writes no terminator when the name has 63 characters or more.
    m_Name[kNameLength - 1] = 0;
}

AllocatorBase::~AllocatorBase()
{
    // Derived destructors have already run, so the number is still registered while they release
    // their memory.
    MemoryManager::UnregisterAllocator(m_Identifier);
}

bool AllocatorBase::TryDeallocate(void* pointer)
{
    if (!Contains(pointer))
        return false;
    Deallocate(pointer);
    return true;
}

void* AllocatorBase::MoveBlock(void* pointer, uint64_t size, uint64_t newSize, uint64_t alignment)
{
    void* moved = Allocate(newSize, alignment);
    if (!moved)
        return nullptr;
    // Shrinking 100 bytes to 40 copies 40. The old block is freed only after the copy.
    memcpy(moved, pointer, std::min(size, newSize));
    Deallocate(pointer);
    return moved;
}

void AllocatorBase::FrameMaintenance(bool)
{
    const uint64_t peak = m_FramePeakBytes;
    // A peak of 3000 bytes is 2 whole KiB, whose bit width is 2, so it counts in entry 2: from 2
    // to 4 KiB.
    ++m_FrameHistogram[std::min(int(std::bit_width(peak / 1024)), kHistogramSize - 1)];
    m_PeakBytes = std::max<uint64_t>(m_PeakBytes, peak);
    // Blocks outlive the frame, so the next peak starts from what is in use now, not from 0.
    m_FramePeakBytes = GetAllocatedMemorySize();
}

void AllocatorBase::WarnOfWrongDeallocation() const
{
    LogWarning("Calling Deallocate on pointer, that can not be deallocated by allocator %s", m_Name);
}

void AllocatorBase::PrintStatistics(int indent)
{
    PrintfConsole("%*s[%s]\n", IndentWidth(indent), "", m_Name);

    core::string line(kMemTempAlloc);
    for (int i = 0; i < kHistogramSize; ++i)
    {
        if (m_FrameHistogram[i] == 0)
            continue;
        const uint64_t end = uint64_t(1024) << i;
        line += core::Format("%s[%s-%s]: %i frames", line.empty() ? "" : ", ",
                             i == 0 ? "0" : core::FormatBytes(end / 2).c_str(), core::FormatBytes(end).c_str(),
                             m_FrameHistogram[i]);
    }
    if (!line.empty())
        PrintfConsole("%*s  Peak usage frame count: %s\n", IndentWidth(indent), "", line.c_str());
}
