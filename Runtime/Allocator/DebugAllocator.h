#pragma once

#include "Runtime/Allocator/AddressIndex.h"
#include "Runtime/Allocator/AllocatorBase.h"
#include "Runtime/Threads/Mutex.h"

/// Gives each block pages of its own, right before a page that nobody may touch: code that writes past the end, or uses
/// a block after it was freed, stops there and then. For hunting such faults ("-debugallocator"); a call costs several
/// pages and system calls.
class DebugAllocator final : public AllocatorBase
{
public:
    /// How the page behind a block is protected.
    enum ProtectionMode
    {
        kUnprotected,
        kReadOnly,
        kNoAccess,
    };

    DebugAllocator(const char* name, ProtectionMode mode);

    /// The block ends as close to its last page's end as the alignment allows.
    void* Allocate(uint64_t size, uint64_t alignment) override;
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    void Deallocate(void* pointer) override;
    bool Contains(const void* pointer) const override;
    uint64_t GetPtrSize(const void* pointer) const override { return GetHeader(pointer).size; }

private:
    /// Lies directly before each block.
    struct Header
    {
        uint64_t size;
        uint32_t offset; // from the start of the mapping
        uint32_t pageCount;
    };

    static Header& GetHeader(const void* pointer) { return static_cast<Header*>(const_cast<void*>(pointer))[-1]; }

    const uint64_t m_PageSize;
    const ProtectionMode m_Mode;
    mutable Mutex m_Mutex; // guards the counters and the index
    AddressIndex m_Index;
};
