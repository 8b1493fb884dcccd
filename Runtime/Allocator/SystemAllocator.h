#pragma once

#include "Runtime/Allocator/AddressIndex.h"
#include "Runtime/Allocator/AllocatorBase.h"
#include "Runtime/Threads/Mutex.h"

/// Serves each request with a block of the C library, and knows which blocks are its own. For runs that look for the
/// faults of the engine's own heaps ("-systemallocator").
class SystemAllocator final : public AllocatorBase
{
public:
    using AllocatorBase::AllocatorBase;

    void* Allocate(uint64_t size, uint64_t alignment) override;
    /// Returns null for a block that is not the allocator's own.
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    /// Reports a block that is not the allocator's own.
    void Deallocate(void* pointer) override;
    bool Contains(const void* pointer) const override;
    uint64_t GetPtrSize(const void* pointer) const override { return GetHeader(pointer).size; }

private:
    /// Lies directly before each block, which begins `alignment` bytes into the system's.
    struct Header
    {
        uint64_t size;
        uint64_t alignment;
    };

    static Header& GetHeader(const void* pointer) { return static_cast<Header*>(const_cast<void*>(pointer))[-1]; }

    mutable Mutex m_Mutex; // guards the counters and the index
    AddressIndex m_Index;
};
