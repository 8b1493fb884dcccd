#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Core/DynamicArray.h"

/// Lays out several arrays in one block, which is allocated once and freed by one call:
///
///     struct Frame { Matrix4x4f* matrices; int* indices; };
///     Frame* frame;
///     BatchAllocator batch;
///     const int32_t root = batch.Add(&frame, 1);
///     batch.AddInside<Matrix4x4f>(root, offsetof(Frame, matrices), count);
///     batch.AddInside<int>(root, offsetof(Frame, indices), count, sourceIndices, count);
///     batch.Commit(kMemTempJobAlloc);
///     ...
///     FreeWithLabel(frame, kMemTempJobAlloc);
///
/// The builder lives on the caller's stack. No constructors run.
class BatchAllocator
{
public:
    BatchAllocator() : m_More(kMemTempAlloc) {}

    /// Plans an array whose address goes to `*destination`. The first `copyCount` elements come from `source`. Returns
    /// the number by which other arrays can lie inside this one.
    template <class T>
    int32_t Add(T** destination, uint64_t count, const T* source = nullptr, uint64_t copyCount = 0)
    {
        return Add(reinterpret_cast<uint64_t>(destination), kNoParent, sizeof(T), count, alignof(T), source, copyCount);
    }

    /// Plans an array whose address goes into an array planned earlier, `offset` bytes from its start.
    template <class T>
    int32_t AddInside(int32_t parent, uint64_t offset, uint64_t count, const T* source = nullptr,
                      uint64_t copyCount = 0)
    {
        return Add(offset, parent, sizeof(T), count, alignof(T), source, copyCount);
    }

    /// The general form. With a parent, `destination` is an offset in the parent's array, and without one an address.
    int32_t Add(uint64_t destination, int32_t parent, uint64_t elementSize, uint64_t count, uint64_t alignment,
                const void* source, uint64_t copyCount);

    /// Makes the next array start on a cache line of its own.
    void AlignNextToCacheLine() { AlignNext(64); }

    /// Allocates the block, zeroed unless told otherwise, and fills in the addresses. Returns it, which is the address
    /// of the first array; null when memory is exhausted, with nothing filled in.
    void* Commit(MemLabelId label, bool keepUninitialized = false);

    uint64_t GetSize() const { return m_Size; }
    uint64_t GetAlignment() const { return m_Alignment; }

private:
    static constexpr int32_t kNoParent = -1;
    static constexpr uint64_t kInlineEntries = 64;

    struct Entry
    {
        uint64_t destination;
        const void* source;
        int32_t parent;
        uint64_t offset; // inside the block
        uint64_t bytesToCopy;
    };

    void AlignNext(uint64_t alignment);
    const Entry& GetEntry(uint64_t index) const
    {
        return index < kInlineEntries ? m_Entries[index] : m_More[index - kInlineEntries];
    }

    uint64_t m_Size = 0;
    uint64_t m_Count = 0;
    uint64_t m_Alignment = 4;
    Entry m_Entries[kInlineEntries];
    dynamic_array<Entry> m_More;
};
