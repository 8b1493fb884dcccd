/*
 * Routes each allocation by its label: to the calling thread's cache if the label has one, then to
 * the label's allocator, then along a chain of fallback labels, and at last to an out-of-memory
 * report. A free tries the same places and ends with a search for the allocator that owns the
 * address. The manager is created on first use and starts with a bootstrap allocator, so it also
 * works while static objects are still being constructed. Allocators register for an identifier,
 * by which the owner of an address is found without asking them one by one.
 */
#include "Runtime/Allocator/MemoryManager.h"

#include "Host/MallocSize.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/BucketAllocator.h"
#include "Runtime/Allocator/LowLevelMemory.h"
#include "Runtime/Allocator/ThreadMemory.h"
#include "Runtime/Allocator/TlsfHeapAllocator.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/CurrentThread.h"

#include <cstdlib>
#include <cstring>

// --- The manager itself ---

static constinit std::atomic<MemoryManager*> s_MemoryManager = nullptr;

// The acquire pairs with the release in Create, so a thread that sees the pointer also sees the
// finished manager.
MemoryManager& GetMemoryManager()
{
    MemoryManager* manager = s_MemoryManager.load(std::memory_order_acquire);
    return manager ? *manager : MemoryManager::Create();
}

MemoryManager& MemoryManager::Create()
{
    // The manager lives in raw static memory, so no destructor runs at exit and late frees still
    // find it. The language lets one thread initialize s_Created while others wait; for the same
    // reason nothing in the constructor may call GetMemoryManager, which would enter that
    // initialization again.
    alignas(MemoryManager) static char s_Memory[sizeof(MemoryManager)];
    static MemoryManager* s_Created = new (s_Memory) MemoryManager;
    s_MemoryManager.store(s_Created, std::memory_order_release);
    return *s_Created;
}

MemoryManager::MemoryManager()
{
    // Static memory again, because there is no allocator yet that could provide it.
    alignas(TlsfHeapAllocator) static char s_Memory[sizeof(TlsfHeapAllocator)];
    constexpr uint64_t kPoolSize = 1024 * 1024;
    m_BootstrapAllocator =
        new (s_Memory) TlsfHeapAllocator(kPoolSize, TlsfHeapAllocator::kAnyThread, m_BlockAllocator, "ALLOC_FALLBACK");
    ServeAll({.allocator = m_BootstrapAllocator});
}

// --- Registered allocators ---

static constinit std::atomic<AllocatorBase*> s_RegisteredAllocators[1 << VirtualBlockAllocator::kIdentifierBits];

uint32_t MemoryManager::RegisterAllocator(AllocatorBase& allocator)
{
    constexpr uint32_t kLimit = std::size(s_RegisteredAllocators);
    // Starts at 1 because identifier 0 means that an address has no owner. The exchange claims a
    // free slot even when several threads register at once; a failed one overwrites its expected
    // value, so each round begins with a new null.
    for (uint32_t i = 1; i < kLimit; ++i)
        if (AllocatorBase* none = nullptr; s_RegisteredAllocators[i].compare_exchange_strong(none, &allocator))
            return i;
    LogError("More than %d Allocators are registered. Reduce allocator count", kLimit);
    return 0;
}

void MemoryManager::UnregisterAllocator(uint32_t identifier)
{
    s_RegisteredAllocators[identifier] = nullptr;
}

AllocatorBase* MemoryManager::GetAllocatorContainingPtr(const void* pointer) const
{
    // The quick way, for memory from the block allocator. Allocators that get their memory
    // elsewhere have to be asked in turn.
    if (const uint32_t identifier = m_BlockAllocator.GetIdentifier(pointer))
        return s_RegisteredAllocators[identifier];
    for (int i = 0; i < m_AllocatorCount; ++i)
        if (m_Allocators[i]->IsAssigned() && m_Allocators[i]->Contains(pointer))
            return m_Allocators[i];
    return nullptr;
}

// --- Routing ---

MemLabelId MemoryManager::GetCorrespondingThreadLabel(MemLabelId label) const
{
    const MemLabelId threadLabel = GetRow(label).threadLabel;
    return label.identifier >= kBuiltInMemLabelCount || threadLabel == kMemInvalidLabel ? label : threadLabel;
}

// The chain depends on the calling thread. A block that one thread got from a fallback may thus be
// freed by a thread whose chain doesn't lead there, which is why DeallocateElsewhere also searches
// by address.
MemLabelId MemoryManager::GetFallback(MemLabelId label) const
{
    const LabelRow& row = GetRow(label);
    return CurrentThread::IsMainThread() ? row.fallback : row.otherThreadFallback;
}

bool MemoryManager::NormalizeRequest(uint64_t& size, uint64_t& alignment, uint32_t options)
{
    constexpr uint64_t kMargin = 65537;
    size += size == 0;
    // The alignment must be a power of two and becomes at least 16: 8 gives a mask of 7 | 15 = 15
    // and so 16, while 64 stays 64. A size of 0 becomes 1. The check ensures that size, mask and
    // margin can be added without wrapping around.
    const uint64_t mask = (alignment - 1) | 15;
    alignment = mask + 1;
    if (size <= UINT64_MAX - mask - kMargin) [[likely]]
        return true;
    ReportOverflow(options);
    return false;
}

void* MemoryManager::Allocate(uint64_t size, uint64_t alignment, MemLabelId label, uint32_t options, const char* file,
                              int line)
{
    if (!NormalizeRequest(size, alignment, options))
        return nullptr;
    const LabelRow& row = GetRow(label);
    // Cached blocks are aligned to 16, so requests for more go past the cache. A thread gets its
    // caches here, with its first request that may use them; if there is still none, or it cannot
    // refill, the label's allocator serves the request.
    if (row.threadCache != 0 && alignment == 16 && m_IsLateInitialized)
    {
        if (!ThreadCache::Get(label))
            ThreadCache::MakeForThisThread(m_BlockAllocator);
        if (ThreadCache* cache = ThreadCache::Get(label))
            if (void* block = cache->Refill(size))
                return block;
    }
    void* block = row.allocator->Allocate(size, alignment);
    if (!block)
        block = AllocateFromFallbacks(size, alignment, label, options, file, line);
    // Counts the size of the block and not of the request, because Deallocate knows just the
    // pointer and has to subtract the same number.
    if (label == kMemNewDelete)
        if (const AllocatorBase* owner = GetAllocatorContainingPtr(block))
            m_NewDeleteBytes.fetch_add(owner->GetPtrSize(block), std::memory_order_relaxed);
    return block;
}

void* MemoryManager::AllocateFromFallbacks(uint64_t size, uint64_t alignment, MemLabelId label, uint32_t options,
                                           const char* file, int line)
{
    for (MemLabelId next; (next = GetFallback(label)) != kMemInvalidLabel;)
    {
        // The report below therefore names the last label tried, not the one requested. A chain
        // must end in kMemInvalidLabel, or this loop would not end while allocations fail.
        label = next;
        if (void* block = GetAllocator(label).Allocate(size, alignment))
            return block;
    }
    if (!(options & kMemoryFailureExpected))
        ReportOutOfMemory(size, alignment, label, file, line);
    return nullptr;
}

void MemoryManager::Deallocate(void* pointer, MemLabelId label)
{
    if (!pointer)
        return;
    if (ThreadCache* cache = ThreadCache::Get(label); cache && !label.IsTemporary() && cache->PutWithCare(pointer))
        return;
    // The size has to be read before the block is freed.
    if (label == kMemNewDelete)
        if (const AllocatorBase* owner = GetAllocatorContainingPtr(pointer))
            m_NewDeleteBytes.fetch_sub(owner->GetPtrSize(pointer), std::memory_order_relaxed);
    if (!GetAllocator(label).TryDeallocate(pointer))
        DeallocateElsewhere(pointer, label);
}

void MemoryManager::DeallocateElsewhere(void* pointer, MemLabelId label)
{
    while ((label = GetFallback(label)) != kMemInvalidLabel)
        if (GetAllocator(label).TryDeallocate(pointer))
            return;
    // Before late initialization, a pointer that no allocator knows is left alone.
    if (AllocatorBase* owner = GetAllocatorContainingPtr(pointer))
        owner->Deallocate(pointer);
    else if (m_IsLateInitialized)
        free(pointer); // another library's, which allocated before the engine's operators served it
}

void* MemoryManager::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment, MemLabelId label, uint32_t options,
                                const char* file, int line)
{
    if (!pointer)
        return Allocate(newSize, alignment, label, options, file, line);
    if (newSize == 0)
    {
        Deallocate(pointer, label);
        return nullptr;
    }
    if (!NormalizeRequest(newSize, alignment, options))
        return nullptr;

    AllocatorBase* owner = &GetAllocator(label);
    const bool isOwn = owner->Contains(pointer);
    if (!isOwn)
        owner = GetAllocatorContainingPtr(pointer);
    // A block without an owner came from the C library, which is asked for its size.
    const uint64_t oldSize = owner ? owner->GetPtrSize(pointer) : Host::GetMallocSize(pointer);

    // Blocks that threads cache are moved faster than resized, and stay where they are when they hardly shrink.
    const bool isCached = GetRow(label).threadCache != 0 && std::max(oldSize, newSize) <= ThreadCache::kLargestSize;
    // From 100 bytes, a request for 60 keeps the block, while one for 50 moves it, because 50 is
    // not more than half.
    if (isOwn && isCached && newSize <= oldSize && newSize > oldSize / 2 &&
        reinterpret_cast<uint64_t>(pointer) % alignment == 0)
        return pointer;
    if (isOwn && !isCached)
        if (void* resized = owner->Reallocate(pointer, newSize, alignment))
            return resized;
    void* moved = AllocateFromThread(newSize, alignment, label);
    if (!moved)
        moved = Allocate(newSize, alignment, label, options, file, line);
    if (!moved)
        return nullptr;
    // The old block is freed after the copy, so when no new memory was found it is still valid and
    // the caller keeps it.
    memcpy(moved, pointer, std::min(oldSize, newSize));
    if (!FreeToThread(pointer, label))
        Deallocate(pointer, label);
    return moved;
}

// --- Threads and frames ---

void MemoryManager::ThreadInitialize(uint64_t tempAllocatorSize, const char* name)
{
    if (m_TempAllocator && tempAllocatorSize > 0 && !m_HasSingleAllocator)
        m_TempAllocator->ThreadInitialize(tempAllocatorSize, name);
}

void MemoryManager::ThreadCleanup()
{
    // Comes first, because it returns the cached blocks to the allocators, which then clean up
    // with these blocks in hand.
    ThreadCache::EmptyForThisThread();
    for (int i = 0; i < m_AllocatorCount; ++i)
        m_Allocators[i]->ThreadCleanup();
}

void MemoryManager::FrameMaintenance(bool isFinal)
{
    for (int i = 0; i < m_AllocatorCount; ++i)
        m_Allocators[i]->FrameMaintenance(isFinal);
}

void MemoryManager::ThreadFrameMaintenance()
{
    if (m_TempAllocator)
        m_TempAllocator->FrameMaintenance(false);
}

uint64_t MemoryManager::GetTempAllocatorSize() const
{
    const StackAllocator* stack = TLSAllocator::GetThreadAllocator();
    return stack ? stack->GetReservedMemorySize() : 0;
}

// --- Reports ---

template <class Function>
void MemoryManager::ForEachAllocator(Function function) const
{
    // The bootstrap and bucket allocators are visited on their own and must not be in m_Allocators
    // as well, or the totals would count them twice.
    function(static_cast<const AllocatorBase&>(*m_BootstrapAllocator));
    if (m_BucketAllocator)
        function(static_cast<const AllocatorBase&>(*m_BucketAllocator));
    for (int i = 0; i < m_AllocatorCount; ++i)
        function(*m_Allocators[i]);
}

uint64_t MemoryManager::GetTotalAllocatedMemory() const
{
    uint64_t bytes = 0;
    ForEachAllocator([&](const AllocatorBase& allocator) { bytes += allocator.GetAllocatedMemorySize(); });
    return bytes;
}

uint64_t MemoryManager::GetTotalReservedMemory() const
{
    uint64_t bytes = 0;
    ForEachAllocator([&](const AllocatorBase& allocator) { bytes += allocator.GetReservedMemorySize(); });
    return bytes;
}

static int FormatUsage(char* buffer, size_t size, const AllocatorBase& allocator)
{
    return core::FormatBuffer(buffer, size, "[ %s ] used: %zuB | peak: %zuB | reserved: %zuB \n", allocator.GetName(),
                              allocator.GetAllocatedMemorySize(), allocator.GetPeakAllocatedMemorySize(),
                              allocator.GetReservedMemorySize());
}

void MemoryManager::PrintStatistics()
{
    PrintfConsole("Memory Statistics:\n");
    for (int i = 0; i < m_AllocatorCount; ++i)
        m_Allocators[i]->PrintStatistics(0);

    // Blocks in this thread's cache and blocks waiting for their heap would otherwise show up as
    // used.
    ThreadCache::EmptyForThisThread();
    FrameMaintenance(false); // gives back what other threads have freed of this one's memory
    ForEachAllocator(
        [](const AllocatorBase& allocator)
        {
            char line[256];
            FormatUsage(line, sizeof(line), allocator);
            PrintfConsole("%s", line);
        });
    // Read once, so that both numbers in the line below rest on the same value.
    const uint64_t newDeleteBytes = m_NewDeleteBytes;
    PrintfConsole("In use: %zuB, and %zuB from operator new\n", GetTotalAllocatedMemory() - newDeleteBytes,
                  newDeleteBytes);
}

void MemoryManager::ReportOverflow(uint32_t options)
{
    if (options & kMemoryFailureExpected)
        LogWarning("Overflow in memory allocator.");
    else
        LogError("Overflow in memory allocator.");
}

void MemoryManager::ReportOutOfMemory(uint64_t size, uint64_t alignment, MemLabelId label, const char* file,
                                      int line) const
{
    static thread_local constinit bool s_IsReporting = false;
    // Printing and logging may allocate and fail in turn. The flag stops the report from calling
    // itself without end, and as it is per thread, other threads can still report.
    if (s_IsReporting)
        return;
    s_IsReporting = true;

    // The memory for the text comes from the system, not from the allocators that have none.
    constexpr int kLongReport = 32768;
    char shortReport[512];
    char* const longReport = static_cast<char*>(LowLevelAllocate(kLongReport));
    // If the system has no memory either, the text goes into the small buffer on the stack and the
    // overview of the allocators is left out.
    char* const text = longReport ? longReport : shortReport;
    const int capacity = longReport ? kLongReport : int(sizeof(shortReport));
    int length = core::FormatBuffer(text, capacity,
                                    "Could not allocate memory: System out of memory!\n"
                                    "Trying to allocate: %zuB with %zu alignment. MemoryLabel: %s\n"
                                    "Allocation happened at: Line:%d in %s\n",
                                    size, alignment, GetMemLabelName(label), line, file ? file : "");
    if (length < 0 || length >= capacity)
    {
        core::FormatBuffer(text, capacity, "Could not allocate sufficient amount of memory: System out of memory!\n");
    }
    else if (longReport)
    {
        const auto append = [&](const char* more)
        {
            // Adds a text whole or not at all. With 10 bytes left, 9 characters fit, since the
            // terminating zero needs the last.
            if (const int moreLength = int(strlen(more)); moreLength < capacity - length)
            {
                strcpy(text + length, more);
                length += moreLength;
            }
        };
        append("Memory overview\n\n");
        ForEachAllocator(
            [&](const AllocatorBase& allocator)
            {
                char usage[256];
                if (FormatUsage(usage, sizeof(usage), allocator) < int(sizeof(usage)))
                    append(usage);
            });
    }

    PrintfConsole("%s", text);
    LogEntry entry;
    entry.message = text;
    entry.file = file ? file : "";
    entry.line = line;
    entry.mode = kError | kDebugBreak | kBit15;
    SubmitLogEntry(entry);
    // Comes after the entry is submitted, because entry.message points into this memory. It does
    // nothing when the short buffer was used.
    LowLevelFree(longReport, kLongReport);
    s_IsReporting = false;
}
