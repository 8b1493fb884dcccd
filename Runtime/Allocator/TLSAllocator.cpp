/*
 * Gives each thread that asks for one its own StackAllocator, found through s_ThreadAllocator
 * without a lock. ThreadInitialize links the stack into m_Threads; ThreadCleanup unlinks it,
 * averages its figures into m_EndedThreads and puts its address space into m_FreeRanges, from
 * which ObtainRange serves later requests. FrameMaintenance carries out a resize that had to wait
 * for an empty stack. The mutex guards the three lists, not the stacks themselves.
 */
#include "Runtime/Allocator/TLSAllocator.h"

#include "Runtime/Allocator/LowLevelMemory.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstring>
#include <new>

thread_local constinit StackAllocator* TLSAllocator::s_ThreadAllocator = nullptr;

static std::atomic<int> s_InstanceCount;

TLSAllocator::TLSAllocator(const char* name, VirtualBlockAllocator& blockAllocator)
    : AllocatorBase(name), m_Region(blockAllocator, GetIdentifier())
{
    // s_ThreadAllocator is static, so two instances would share each thread's stack. The second is
    // reported, but built all the same.
    if (s_InstanceCount++ > 0)
        LogError("Only one instance of the TLS allocator is allowed because of TLS implementation");
}

template <class T>
static void FreeList(T* first)
{
    while (first)
    {
        T* next = first->next;
        LowLevelFree(first, sizeof(T));
        first = next;
    }
}

TLSAllocator::~TLSAllocator()
{
    Mutex::AutoLock lock(m_Mutex);
    // This clears the pointer of the calling thread alone; other threads must be done with the
    // allocator by now.
    s_ThreadAllocator = nullptr;
    while (ThreadStack* thread = m_Threads)
    {
        m_Threads = thread->next;
        DestroyStack(thread);
    }
    FreeList(m_FreeRanges);
    FreeList(m_EndedThreads);
    --s_InstanceCount;
}

uint64_t TLSAllocator::RoundStackSize(uint64_t size) const
{
    // A size of 1 becomes 32 and then one whole page, so the result is never 0.
    constexpr uint64_t kSmallest = 32, kLargest = 268435456;
    return m_Region.GetBlockAllocator().RoundToPageSize(std::clamp(size, kSmallest, kLargest));
}

bool TLSAllocator::ObtainRange(uint64_t size, StackAllocator::Range& range)
{
    VirtualBlockAllocator& blockAllocator = m_Region.GetBlockAllocator();
    range.committedSize = RoundStackSize(size);
    range.reservedSize = range.committedSize * 2;
    range.start = nullptr;

    Mutex::AutoLock lock(m_Mutex);
    // Only a range of exactly the same reserved size is taken again. A stack with 65536 bytes
    // committed reserves 131072, and a free range of 262144 stays in the list.
    for (FreeRange** link = &m_FreeRanges; *link; link = &(*link)->next)
        if (FreeRange* known = *link; known->reservedSize == range.reservedSize)
        {
            range.start = known->start;
            *link = known->next;
            LowLevelFree(known, sizeof(FreeRange));
            break;
        }
    if (!range.start)
        range.start = static_cast<char*>(m_Region.Allocate(range.reservedSize));
    if (range.start && blockAllocator.CommitMemory(range.start, range.committedSize) != 0)
        return true;
    if (range.start)
        ReleaseRange(range);
    return false;
}

void TLSAllocator::ReleaseRange(const StackAllocator::Range& range)
{
    // committedSize includes what the stack committed while it grew. The address space stays
    // reserved and is listed for reuse; without memory for the record it is just not offered
    // again.
    m_Region.GetBlockAllocator().DecommitMemory(range.start, range.committedSize);
    if (void* memory = LowLevelAllocate(sizeof(FreeRange)))
    {
        Mutex::AutoLock lock(m_Mutex);
        m_FreeRanges = new (memory) FreeRange{range.start, range.reservedSize, m_FreeRanges};
    }
}

void TLSAllocator::ThreadInitialize(uint64_t size, const char* name)
{
    StackAllocator::Range range;
    void* memory = LowLevelAllocate(sizeof(ThreadStack));
    if (!memory || !ObtainRange(size, range))
    {
        LowLevelFree(memory, sizeof(ThreadStack));
        return;
    }
    ThreadStack* thread = new (memory) ThreadStack{{name, range, m_Region.GetBlockAllocator()}, nullptr};
    s_ThreadAllocator = &thread->stack;
    Mutex::AutoLock lock(m_Mutex);
    thread->next = m_Threads;
    m_Threads = thread;
}

void TLSAllocator::ThreadCleanup()
{
    Mutex::AutoLock lock(m_Mutex);
    ThreadStack** link = &m_Threads;
    while (*link && &(*link)->stack != s_ThreadAllocator)
        link = &(*link)->next;
    s_ThreadAllocator = nullptr;
    ThreadStack* thread = *link;
    if (!thread)
        return;
    *link = thread->next;
    // Figures, name and range live in the stack, so both calls must come before DestroyStack.
    RecordEndedThread(thread->stack);
    ReleaseRange(thread->stack.GetRange());
    DestroyStack(thread);
}

void TLSAllocator::DestroyStack(ThreadStack* thread)
{
    thread->~ThreadStack();
    LowLevelFree(thread, sizeof(ThreadStack));
}

void TLSAllocator::RecordEndedThread(const StackAllocator& stack)
{
    EndedThreads* record = m_EndedThreads;
    while (record && strcmp(record->name, stack.GetName()) != 0)
        record = record->next;
    if (!record)
    {
        void* memory = LowLevelCallocate(1, sizeof(EndedThreads));
        if (!memory)
            return;
        record = new (memory) EndedThreads{};
        strcpy(record->name, stack.GetName());
        record->next = m_EndedThreads;
        m_EndedThreads = record;
    }
    const uint64_t count = record->count++;
    // A running average without a stored sum; the division drops the remainder each time. Peaks of
    // 100, 50 and 30 give 100, then (100 * 1 + 50) / 2 = 75, then (75 * 2 + 30) / 3 = 60.
    const auto average = [count](uint64_t& value, uint64_t latest) { value = (value * count + latest) / (count + 1); };
    const StackAllocator::Figures latest = stack.GetFigures();
    average(record->figures.initialSize, latest.initialSize);
    average(record->figures.currentSize, latest.currentSize);
    average(record->figures.peakBytes, latest.peakBytes);
    average(record->figures.overflowCount, latest.overflowCount);
}

void TLSAllocator::SetThreadBlockSize(uint64_t size)
{
    StackAllocator* stack = s_ThreadAllocator;
    if (!stack)
        return;
    stack->SetRequestedSize(RoundStackSize(size));
    // With blocks still on the stack, the requested size waits for FrameMaintenance. A stack that
    // has merely grown is not pending, as the comparison is with its initial size.
    if (!stack->IsResizePending() || !stack->IsEmpty())
        return;
    StackAllocator::Range range;
    // The new range comes first: if there is none, the old one stays in use and the resize stays
    // pending.
    if (!ObtainRange(size, range))
        return;
    ReleaseRange(stack->GetRange());
    stack->Reset(range);
}

void* TLSAllocator::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment)
{
    return s_ThreadAllocator ? s_ThreadAllocator->Reallocate(pointer, newSize, alignment) : nullptr;
}

void TLSAllocator::Deallocate(void* pointer)
{
    if (s_ThreadAllocator)
        s_ThreadAllocator->Deallocate(pointer);
    else
        WarnOfWrongDeallocation();
}

bool TLSAllocator::Contains(const void* pointer) const
{
    return s_ThreadAllocator && s_ThreadAllocator->Contains(pointer);
}

uint64_t TLSAllocator::GetPtrSize(const void* pointer) const
{
    // The size is read from the header before the block, so this works for a block of any thread's
    // stack.
    return StackAllocator::GetBlockSize(pointer);
}

uint64_t TLSAllocator::Sum(uint64_t (AllocatorBase::*value)() const) const
{
    // Keeps stacks from being added or destroyed during the walk. Their threads may go on
    // allocating, so the sum is only a snapshot.
    Mutex::AutoLock lock(m_Mutex);
    uint64_t sum = 0;
    for (const ThreadStack* thread = m_Threads; thread; thread = thread->next)
        sum += (thread->stack.*value)();
    return sum;
}

void TLSAllocator::FrameMaintenance(bool isFinal)
{
    StackAllocator* stack = s_ThreadAllocator;
    if (!stack)
        return;
    if (stack->IsResizePending())
        SetThreadBlockSize(stack->GetRequestedSize());
    stack->FrameMaintenance(isFinal);
}

void TLSAllocator::PrintStatistics(int indent)
{
    const int width = IndentWidth(indent);
    PrintfConsole("%*s[%s] TLS Allocator\n", width, "", GetName());
    PrintfConsole("%*s  StackAllocators : \n", width, "");

    Mutex::AutoLock lock(m_Mutex);
    for (ThreadStack* thread = m_Threads; thread; thread = thread->next)
        thread->stack.PrintStatistics(indent + 1);
    for (const EndedThreads* ended = m_EndedThreads; ended; ended = ended->next)
    {
        const int inner = IndentWidth(indent + 1);
        if (ended->count == 1)
            PrintfConsole("%*s[%s]\n", inner, "", ended->name);
        else
            PrintfConsole("%*s[%s] x %i\n", inner, "", ended->name, ended->count);
        StackAllocator::PrintFigures(ended->figures, indent + 1);
    }
}
