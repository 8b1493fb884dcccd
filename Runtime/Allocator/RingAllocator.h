#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Math/Rounding.h"

#include <cstdint>

/// Hands out stretches of one block, round and round: for data that is freed about in the order in which it was
/// allocated. What is freed early becomes free with its elders. Its owner locks it.
class RingAllocator
{
public:
    RingAllocator(uint64_t capacity, MemLabelId label);
    ~RingAllocator();
    RingAllocator(const RingAllocator&) = delete;
    RingAllocator& operator=(const RingAllocator&) = delete;

    /// The memory is aligned to 16. Null when there is no room in one piece.
    void* Allocate(uint64_t size);
    void Free(void* pointer);

    bool IsEmpty() const { return m_BlockCount == 0; }
    uint64_t GetCapacity() const { return m_Capacity; } ///< 0 when the machine had no memory

    /// The capacity from which on an empty ring holds one allocation of this size.
    static constexpr uint64_t CapacityFor(uint64_t size) { return sizeof(Block) + RoundUp(size, 16); }

private:
    struct alignas(16) Block
    {
        uint64_t size; // with this header
        bool isFree;
    };

    Block* At(uint64_t offset) const { return reinterpret_cast<Block*>(m_Memory + offset); }

    char* m_Memory;
    uint64_t m_Capacity;
    MemLabelId m_Label;
    uint64_t m_BlockCount = 0;

    // Live blocks lie from m_First to m_End; or, once wrapped, from m_First to m_WrappedAt and from the start to m_End.
    uint64_t m_First = 0;
    uint64_t m_End = 0;
    uint64_t m_WrappedAt = 0;
    bool m_IsWrapped = false;
};
