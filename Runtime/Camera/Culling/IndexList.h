#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <cstdint>
#include <utility>

/// The part of an index list that one job works on, in somebody else's memory.
struct IndexSlice
{
    /// Drops the indices for which the function doesn't hold. The others keep their order.
    template <class Function>
    void KeepIf(Function function)
    {
        uint32_t kept = 0;
        for (uint32_t i = 0; i < size; ++i)
        {
            const uint32_t index = indices[i];
            indices[kept] = index; // written anyhow: quicker than a branch that nobody can foresee
            kept += function(index) ? 1 : 0;
        }
        size = kept;
    }

    uint32_t* indices = nullptr;
    uint32_t size = 0;
};

/// Some nodes of a list, by their indices. Jobs write into the room, then somebody sets the size.
struct IndexList : IndexSlice
{
    using bitwise_movable = IndexList;

    IndexList() = default;
    IndexList(IndexList&& other) noexcept { *this = std::move(other); }
    IndexList& operator=(IndexList&& other) noexcept
    {
        std::swap(indices, other.indices);
        std::swap(size, other.size);
        std::swap(capacity, other.capacity);
        return *this;
    }
    ~IndexList() { Free(); }

    /// Makes it an empty list with that much room.
    void Allocate(uint32_t newCapacity)
    {
        Free();
        if (newCapacity > 0)
            indices = static_cast<uint32_t*>(AllocateWithLabel(newCapacity * sizeof(uint32_t), 16, kMemRenderer));
        capacity = newCapacity;
    }
    void Free()
    {
        FreeWithLabel(indices, kMemRenderer);
        indices = nullptr;
        size = capacity = 0;
    }

    uint32_t capacity = 0;
};
