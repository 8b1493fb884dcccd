#pragma once

#include "Runtime/Allocator/MemLabelId.h"

#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

/// Where the records of animation data get their memory. The owner of a tree of records keeps the allocator beside it,
/// and destroys the tree with the same one:
///
///     SkeletonPose* pose = CreateSkeletonPose(count, allocator);
///     DestroySkeletonPose(pose, allocator);
///
/// Some only take memory, and give all of it back at once: no record may count on `Deallocate` doing anything. One
/// thread at a time.
class RuntimeAllocator
{
public:
    // The order of the virtual operations is part of the engine's interface.
    virtual void* Allocate(size_t size, size_t alignment) = 0;
    virtual void Deallocate(void* block) = 0;

    template <class T, class... Arguments>
    T* New(Arguments&&... arguments)
    {
        return new (Allocate(sizeof(T), alignof(T))) T(std::forward<Arguments>(arguments)...);
    }
    /// Records hold nothing that needs a destructor. Null is fine.
    void Delete(const void* record)
    {
        if (record)
            Deallocate(const_cast<void*>(record));
    }

protected:
    ~RuntimeAllocator() = default;
};

/// Gives each record a block of its own in the engine's memory.
class HeapRuntimeAllocator final : public RuntimeAllocator
{
public:
    explicit HeapRuntimeAllocator(MemLabelId label) : m_Label(label) {}
    void* Allocate(size_t size, size_t alignment) override;
    void Deallocate(void* block) override;

private:
    MemLabelId m_Label;
};

/// Carves records out of one block that somebody else owns, one behind the other. Returns null when the block is full.
class BlockLinearAllocator final : public RuntimeAllocator
{
public:
    BlockLinearAllocator(void* block, size_t size)
        : m_Cursor(reinterpret_cast<uintptr_t>(block)), m_End(m_Cursor + size)
    {
    }
    void* Allocate(size_t size, size_t alignment) override;
    void Deallocate(void*) override {}

private:
    uintptr_t m_Cursor;
    uintptr_t m_End;
};
