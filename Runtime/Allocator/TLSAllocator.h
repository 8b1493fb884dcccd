#pragma once

#include "Runtime/Allocator/StackAllocator.h"
#include "Runtime/Allocator/VirtualLinearRegion.h"

/// Serves kMemTempAlloc: forwards to the calling thread's own StackAllocator. A thread has one from ThreadInitialize to
/// ThreadCleanup; without one, every request fails, and the label's next allocator takes over.
///
/// There is only one of these.
class TLSAllocator final : public AllocatorBase
{
public:
    TLSAllocator(const char* name, VirtualBlockAllocator& blockAllocator);
    ~TLSAllocator() override;

    /// Gives the calling thread a stack of at least this size, which may grow to twice as much.
    void ThreadInitialize(uint64_t size, const char* name);
    void ThreadCleanup() override;
    /// Resizes the calling thread's stack, as soon as it is empty.
    void SetThreadBlockSize(uint64_t size);
    /// The calling thread's stack, or null.
    static StackAllocator* GetThreadAllocator() { return s_ThreadAllocator; }

    void* Allocate(uint64_t size, uint64_t alignment) override
    {
        StackAllocator* stack = s_ThreadAllocator;
        return stack ? stack->Allocate(size, alignment) : nullptr;
    }
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    /// Warns of a block that another thread allocated.
    void Deallocate(void* pointer) override;
    bool TryDeallocate(void* pointer) override
    {
        StackAllocator* stack = s_ThreadAllocator;
        return stack && stack->TryDeallocate(pointer);
    }
    bool Contains(const void* pointer) const override;
    uint64_t GetPtrSize(const void* pointer) const override;
    bool IsAssigned() const override { return s_ThreadAllocator != nullptr; }

    // The sum over all threads' stacks.
    uint64_t GetAllocatedMemorySize() const override { return Sum(&AllocatorBase::GetAllocatedMemorySize); }
    uint64_t GetReservedMemorySize() const override { return Sum(&AllocatorBase::GetReservedMemorySize); }

    void FrameMaintenance(bool isFinal) override;
    void PrintStatistics(int indent) override;

private:
    struct ThreadStack
    {
        StackAllocator stack;
        ThreadStack* next;
    };
    struct FreeRange
    {
        char* start;
        uint64_t reservedSize;
        FreeRange* next;
    };
    /// Averages over the threads of one name that have ended.
    struct EndedThreads
    {
        char name[kNameLength];
        uint32_t count;
        StackAllocator::Figures figures;
        EndedThreads* next;
    };

    uint64_t Sum(uint64_t (AllocatorBase::*value)() const) const;
    uint64_t RoundStackSize(uint64_t size) const;
    bool ObtainRange(uint64_t size, StackAllocator::Range& range);
    void ReleaseRange(const StackAllocator::Range& range);
    void RecordEndedThread(const StackAllocator& stack);
    void DestroyStack(ThreadStack* thread);

    static thread_local constinit StackAllocator* s_ThreadAllocator;

    VirtualLinearRegion m_Region;
    mutable Mutex m_Mutex; // guards the lists, which lie in low-level memory
    ThreadStack* m_Threads = nullptr;
    FreeRange* m_FreeRanges = nullptr;
    EndedThreads* m_EndedThreads = nullptr;
};
