#pragma once

#include "Runtime/Allocator/AllocatorBase.h"
#include "Runtime/Allocator/VirtualBlockAllocator.h"
#include "Runtime/Threads/Mutex.h"

#include <bit>

/// Memory that jobs take on any thread and free within a few frames. An allocation moves a cursor through a large
/// memory block; once all that a block ever handed out is free, the block is used again from its start.
///
/// Each group of threads has a cursor and a block of its own, so that they seldom meet.
class ThreadsafeLinearAllocator final : public AllocatorBase
{
public:
    /// The block size becomes a power of two from 32 bytes to 128 MiB, the block count lies from 2 to 64; others are
    /// reported. `lifespan` is how many frames an allocation may live; `checksLifetime` has older ones reported.
    ThreadsafeLinearAllocator(uint64_t blockSize, uint32_t maximumBlockCount, uint32_t lifespan, bool checksLifetime,
                              const char* name, VirtualBlockAllocator& blockAllocator);
    ~ThreadsafeLinearAllocator() override;

    /// Null for more than eight times the block size, and when all blocks are in use.
    void* Allocate(uint64_t size, uint64_t alignment) override;
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    /// Reports a block that is free already.
    void Deallocate(void* pointer) override;
    bool TryDeallocate(void* pointer) override
    {
        if (!Contains(pointer))
            return false;
        Deallocate(pointer);
        return true;
    }
    bool Contains(const void* pointer) const override
    {
        return m_BlockAllocator.GetIdentifier(pointer) == GetIdentifier();
    }
    uint64_t GetPtrSize(const void* pointer) const override;

    uint64_t GetAllocatedMemorySize() const override;
    void FrameMaintenance(bool isFinal) override;
    void PrintStatistics(int indent) override;

private:
    static constexpr uint32_t kLargestBlockCount = 64;
    static constexpr uint32_t kLargestShift = 3; // a block may be 1, 2, 4 or 8 times the block size
    static constexpr uint32_t kCursorCount = 8;
    static constexpr uint32_t kFrameMask = 15;

    /// Directly before each allocation.
    struct Header
    {
        uint32_t reservedSize; // taken from the block
        uint16_t alignmentMask;
        uint8_t slot;
        uint8_t frame : 4; // of the allocation
        uint8_t isLive : 1;
    };
    static_assert(sizeof(Header) == 8);

    struct alignas(64) Slot
    {
        std::atomic<int64_t> liveBytes{0}; // while the block is current, only what was freed, as a negative number
        char* block = nullptr;
        uint32_t shift = 0;
        std::atomic<uint32_t> frame{0}; // in which the block was last taken, or was current
    };

    /// Where a group of threads takes its next bytes.
    struct Position
    {
        uint64_t offset : 55; // in the slot's block
        uint64_t shift : 2;   // of the slot
        uint64_t slot : 7;    // kNoSlot: there is no block yet
    };
    static constexpr uint32_t kNoSlot = kLargestBlockCount;

    struct alignas(64) Cursor
    {
        Position Get() const { return std::bit_cast<Position>(position.load(std::memory_order_acquire)); }
        Position Advance(uint64_t size)
        {
            return std::bit_cast<Position>(position.fetch_add(size, std::memory_order_acq_rel));
        }
        Position Exchange(Position next)
        {
            return std::bit_cast<Position>(position.exchange(std::bit_cast<uint64_t>(next), std::memory_order_acq_rel));
        }

        std::atomic<uint64_t> position{std::bit_cast<uint64_t>(Position{0, 0, kNoSlot})};
    };

    static Header& GetHeader(const void* pointer) { return static_cast<Header*>(const_cast<void*>(pointer))[-1]; }

    uint64_t GetBlockSize(const Slot& slot) const { return m_BlockSize << slot.shift; }
    Cursor& GetCursor();
    bool HasRoom(Position position, uint64_t size) const
    {
        return position.slot != kNoSlot && position.offset + size <= m_BlockSize << position.shift;
    }
    char* TakeBytes(uint64_t size, uint32_t& slot);
    bool ChangeBlock(Cursor& cursor, uint32_t fullSlot, uint64_t size);
    int TakeFreeSlot(uint64_t size);
    bool ReplaceBlock(Slot& slot, uint32_t shift);
    void ReturnBytes(uint32_t slot, int64_t size);
    uint64_t GetBusySlots() const;
    void ReportOldBlocks();

    VirtualBlockAllocator& m_BlockAllocator;
    uint64_t m_BlockSize;
    uint32_t m_SlotCount;
    uint32_t m_CursorMask;
    const uint32_t m_Lifespan;
    const bool m_ChecksLifetime;
    std::atomic<uint32_t> m_Frame{0};
    uint64_t m_ReportedSlots = 0; // a bit for each
    std::atomic<uint64_t> m_TooLargeCount{0};
    std::atomic<uint64_t> m_FullCount{0};

    std::atomic<uint64_t> m_FreeSlots; // a bit for each; taken under the lock, given back without
    Mutex m_Mutex;                     // guards the change of blocks
    Slot m_Slots[kLargestBlockCount];
    Cursor m_Cursors[kCursorCount];
};
