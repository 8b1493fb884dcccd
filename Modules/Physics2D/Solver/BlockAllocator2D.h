#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Core/DynamicArray.h"

#include <cstddef>
#include <new>
#include <utility>

/// The small objects of a 2D world: bodies, fixtures, shapes, contacts and joints.
///
///     void* block = allocator.Allocate(sizeof(PhysicsBody2D));
///     allocator.Free(block, sizeof(PhysicsBody2D));            // the size tells which list it returns to
///
/// Blocks come from chunks, one size to each, and chunks go back to the engine with the allocator. What is larger than
/// kMaximumBlockSize comes from the engine directly. One thread at a time.
class BlockAllocator2D
{
public:
    static constexpr size_t kMaximumBlockSize = 640;
    static constexpr size_t kChunkSize = 16384;
    static constexpr size_t kSizeClassCount = 14;

    explicit BlockAllocator2D(MemLabelId label);
    ~BlockAllocator2D();
    BlockAllocator2D(const BlockAllocator2D&) = delete;
    BlockAllocator2D& operator=(const BlockAllocator2D&) = delete;

    /// Takes a block, aligned to 16 bytes. Returns null for size 0.
    void* Allocate(size_t size);
    void Free(void* block, size_t size);

    template <class T, class... Arguments>
    T* New(Arguments&&... arguments)
    {
        return new (Allocate(sizeof(T))) T(std::forward<Arguments>(arguments)...);
    }
    template <class T>
    void Delete(T* object)
    {
        object->~T();
        Free(object, sizeof(T));
    }

    size_t GetChunkCount() const { return m_Chunks.size(); }

private:
    struct FreeBlock
    {
        FreeBlock* next;
    };

    FreeBlock* AllocateChunk(size_t blockSize);

    MemLabelId m_Label;
    FreeBlock* m_FreeLists[kSizeClassCount] = {};
    dynamic_array<void*> m_Chunks;
};
