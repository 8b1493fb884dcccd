#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

/// The base class of all allocators. The MemoryManager chooses the allocator of a request; engine code calls
/// AllocateWithLabel instead.
///
/// An allocator is known to the manager by a number, under which the page registry records its memory.
class AllocatorBase
{
public:
    static constexpr int kNameLength = 64;

    /// A longer name is cut.
    explicit AllocatorBase(const char* name);
    /// Leaves memory that is still in use readable.
    virtual ~AllocatorBase();
    AllocatorBase(const AllocatorBase&) = delete;
    AllocatorBase& operator=(const AllocatorBase&) = delete;

    const char* GetName() const { return m_Name; }
    uint32_t GetIdentifier() const { return m_Identifier; }

    /// Returns null when the request can't be served. `size` is at least 1, `alignment` a power of two and at least 16.
    virtual void* Allocate(uint64_t size, uint64_t alignment) = 0;
    /// On failure the old block stays valid and null is returned.
    virtual void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) = 0;
    /// Frees a block, which must be the allocator's own.
    virtual void Deallocate(void* pointer) = 0;
    /// Returns false for another allocator's block, and leaves it alone.
    virtual bool TryDeallocate(void* pointer);
    virtual bool Contains(const void* pointer) const = 0;
    /// How many bytes the owner of a block may use.
    virtual uint64_t GetPtrSize(const void* pointer) const = 0;
    /// Whether the calling thread is served.
    virtual bool IsAssigned() const { return true; }

    virtual uint64_t GetAllocatedMemorySize() const { return m_AllocatedBytes.load(std::memory_order_relaxed); }
    virtual uint64_t GetReservedMemorySize() const { return m_ReservedBytes.load(std::memory_order_relaxed); }
    virtual uint64_t GetPeakAllocatedMemorySize() const { return std::max<uint64_t>(m_PeakBytes, m_FramePeakBytes); }

    /// Called when an engine thread ends that used the allocator.
    virtual void ThreadCleanup() {}
    /// Call it once a frame, and once with `isFinal` when the engine stops. Main thread only.
    virtual void FrameMaintenance(bool isFinal);
    virtual void PrintStatistics(int indent);

    /// Warns of a block that is not in use, or not the allocator's own. Call it without holding a lock.
    void WarnOfWrongDeallocation() const;

protected:
    /// Reallocates by allocating, copying and freeing.
    void* MoveBlock(void* pointer, uint64_t size, uint64_t newSize, uint64_t alignment);

    // Counters have one writer at a time: the thread that owns the allocator, or the one that holds its lock. Others
    // may read.

    static void Add(std::atomic<uint64_t>& counter, uint64_t amount)
    {
        counter.store(counter.load(std::memory_order_relaxed) + amount, std::memory_order_relaxed);
    }
    void AddAllocatedBytes(uint64_t size)
    {
        const uint64_t bytes = m_AllocatedBytes.load(std::memory_order_relaxed) + size;
        m_AllocatedBytes.store(bytes, std::memory_order_relaxed);
        if (bytes > m_FramePeakBytes.load(std::memory_order_relaxed))
            m_FramePeakBytes.store(bytes, std::memory_order_relaxed);
    }
    void SubtractAllocatedBytes(uint64_t size) { Add(m_AllocatedBytes, -size); }

    /// Tells threads apart, so that they can keep out of each other's way.
    static uint32_t GetThreadNumber()
    {
        if (s_ThreadNumber == 0) [[unlikely]]
            s_ThreadNumber = ++s_ThreadCount;
        return s_ThreadNumber;
    }

    /// Four spaces for each level, for the width of "%*s".
    static int IndentWidth(int indent) { return indent * 4; }

    std::atomic<uint64_t> m_AllocatedBytes{0};
    std::atomic<uint64_t> m_ReservedBytes{0};
    std::atomic<uint64_t> m_FramePeakBytes{0};

private:
    static constexpr int kHistogramSize = 32;

    static thread_local constinit uint32_t s_ThreadNumber; // 0 until it is asked for
    static std::atomic<uint32_t> s_ThreadCount;

    uint32_t m_Identifier;
    std::atomic<uint64_t> m_PeakBytes{0}; // of the frames before
    /// Counts frames by their peak: below 1 KiB, then one entry for each doubling. The last entry has no upper limit.
    uint32_t m_FrameHistogram[kHistogramSize] = {};
    char m_Name[kNameLength];
};
