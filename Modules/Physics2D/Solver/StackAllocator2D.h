#pragma once

#include <cstddef>
#include <cstdint>

/// Scratch memory for one step of a 2D world. What is taken last is given back first, which ScratchArray2D ensures:
///
///     ScratchArray2D<SolverPosition2D> positions(allocator, bodyCount);
///     positions[0] = ...
///
/// What doesn't fit comes from the engine, under the TempAlloc label. One thread at a time.
class StackAllocator2D
{
public:
    static constexpr size_t kSize = 100 * 1024;
    static constexpr size_t kMaximumEntryCount = 32;

    StackAllocator2D() = default;
    StackAllocator2D(const StackAllocator2D&) = delete;
    StackAllocator2D& operator=(const StackAllocator2D&) = delete;

    /// Takes a block, aligned to 16 bytes. No more than kMaximumEntryCount blocks may be taken at once.
    void* Allocate(size_t size);
    /// Gives back the block that was taken last.
    void Free();

    size_t GetUsedSize() const { return m_Index; } ///< of the stack itself
    size_t GetAllocation() const { return m_Allocation; }
    size_t GetMaximumAllocation() const { return m_MaximumAllocation; }

private:
    struct Entry
    {
        void* memory;
        size_t size;
        bool isFromHeap;
    };

    size_t m_Index = 0;
    size_t m_Allocation = 0;
    size_t m_MaximumAllocation = 0;
    uint32_t m_EntryCount = 0;
    Entry m_Entries[kMaximumEntryCount];
    alignas(16) char m_Data[kSize];
};

/// An array on the stack. The memory is as it was: its owner fills the elements in.
template <class T>
class ScratchArray2D
{
public:
    ScratchArray2D(StackAllocator2D& allocator, size_t count)
        : m_Allocator(allocator), m_Data(static_cast<T*>(allocator.Allocate(count * sizeof(T))))
    {
    }
    ~ScratchArray2D() { m_Allocator.Free(); }
    ScratchArray2D(const ScratchArray2D&) = delete;
    ScratchArray2D& operator=(const ScratchArray2D&) = delete;

    T* data() const { return m_Data; }
    T& operator[](size_t index) const { return m_Data[index]; }

private:
    StackAllocator2D& m_Allocator;
    T* m_Data;
};
