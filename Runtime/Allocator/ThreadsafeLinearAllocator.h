#pragma once

#include "Runtime/Allocator/AllocatorBase.h"
#include "Runtime/Allocator/VirtualBlockAllocator.h"
#include "Runtime/Threads/Mutex.h"

/// Memory that jobs take on any thread and free within a few frames. An allocation moves a cursor through a large
/// memory block; once all that a block ever handed out is free, the block is used again from its start.
///
/// The first threads that come have a cursor and a block each, which they use without atomic operations. The others
/// share one.
class ThreadsafeLinearAllocator final : public AllocatorBase
{
public:
    /// The block size becomes a power of two from 32 bytes to 128 MiB, the block count lies from 2 to 64; other values
    /// are adjusted and reported. `lifespan` is how many frames an allocation may live; `checksLifetime` has older ones
    /// reported.
    ThreadsafeLinearAllocator(uint64_t blockSize, uint32_t maximumBlockCount, uint32_t lifespan, bool checksLifetime,
                              const char* name, VirtualBlockAllocator& blockAllocator);
    ~ThreadsafeLinearAllocator() override;

    /// Returns null for more than eight times the block size, and when all blocks are in use.
    void* Allocate(uint64_t size, uint64_t alignment) override;
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    void Deallocate(void* pointer) override { TryDeallocate(pointer); }
    /// Reports a block that is free already.
    bool TryDeallocate(void* pointer) override;
    bool Contains(const void* pointer) const override
    {
        return m_BlockAllocator.GetIdentifier(pointer) == GetIdentifier();
    }
    uint64_t GetPtrSize(const void* pointer) const override;

    uint64_t GetAllocatedMemorySize() const override;
    void ThreadCleanup() override;
    void FrameMaintenance(bool isFinal) override;
    void PrintStatistics(int indent) override;

private:
    static constexpr uint32_t kLargestBlockCount = 64;
    static constexpr uint32_t kLargestShift = 3; // a block may be 1, 2, 4 or 8 times the block size
    static constexpr uint32_t kCursorCount = 16;
    static constexpr uint32_t kFrameMask = 15;

    /// Lies directly before each allocation. It is one word, since parts would be written and read much more slowly.
    struct Header
    {
        static constexpr uint64_t kIsLive = uint64_t(1) << 60;

        Header(uint64_t reservedSize, uint64_t alignment, uint32_t slot, uint32_t frame)
            : word(reservedSize | (alignment - 1) << 32 | uint64_t(slot) << 48 | uint64_t(frame & kFrameMask) << 56 |
                   kIsLive)
        {
        }
        uint64_t GetReservedSize() const { return uint32_t(word); } ///< taken from the block
        uint64_t GetAlignment() const { return (word >> 32 & 0xFFFF) + 1; }
        uint32_t GetSlot() const { return word >> 48 & 0xFF; }
        uint32_t GetFrame() const { return word >> 56 & kFrameMask; } ///< of the allocation
        bool IsLive() const { return (word & kIsLive) != 0; }

        uint64_t word;
    };
    static_assert(sizeof(Header) == 8);

    struct alignas(64) Slot
    {
        std::atomic<int64_t> liveBytes{0}; // while the block is current, only what was freed, as a negative number
        char* block = nullptr;
        uint32_t shift = 0;
        std::atomic<uint32_t> frame{0}; // in which the block was last taken, or was current
    };

    /// Where threads take their next bytes: an offset in the block of a slot, and the slot's shift.
    struct Position
    {
        static constexpr int kShiftBegin = 55, kSlotBegin = 57;
        static constexpr uint32_t kNoSlot = kLargestBlockCount; // there is no block yet

        static Position AtStart(uint32_t slot, uint32_t shift)
        {
            return {uint64_t(slot) << kSlotBegin | uint64_t(shift) << kShiftBegin};
        }
        uint64_t GetOffset() const { return word & ((uint64_t(1) << kShiftBegin) - 1); }
        uint32_t GetShift() const { return word >> kShiftBegin & 3; }
        uint32_t GetSlot() const { return uint32_t(word >> kSlotBegin); }

        uint64_t word;
    };

    struct alignas(64) Cursor
    {
        Position Get() const { return {position.load(std::memory_order_acquire)}; }

        std::atomic<uint64_t> position{Position::AtStart(Position::kNoSlot, 0).word};
        std::atomic<uint32_t> owner{0};      // the number of the only thread that moves the cursor
        std::atomic<uint64_t> freedBytes{0}; // by the owner, of the current block: not in the slot's count yet
    };

    static Header& GetHeader(const void* pointer) { return static_cast<Header*>(const_cast<void*>(pointer))[-1]; }

    uint64_t GetBlockSize(const Slot& slot) const { return m_BlockSize << slot.shift; }
    /// Returns null in threads that use the shared cursor.
    Cursor* GetOwnCursor()
    {
        const uint32_t thread = GetThreadNumber();
        Cursor& cursor = m_Cursors[thread % kCursorCount];
        const uint32_t owner = cursor.owner.load(std::memory_order_relaxed);
        return owner == thread || (owner == 0 && ClaimCursor(cursor)) ? &cursor : nullptr;
    }
    bool ClaimCursor(Cursor& cursor);
    bool HasRoom(Position position, uint64_t size) const
    {
        return position.GetSlot() != Position::kNoSlot && position.GetOffset() + size <= m_BlockSize
                                                                                             << position.GetShift();
    }
    char* TakeBytes(Cursor* own, uint64_t size, uint32_t& slot);
    bool ChangeBlock(Cursor& cursor, uint32_t fullSlot, uint64_t size);
    int TakeFreeSlot(uint64_t size);
    bool ReplaceBlock(Slot& slot, uint32_t shift);
    void ReturnBytes(uint32_t slot, int64_t size);
    uint64_t GetBusySlots() const;
    template <class Function>
    void ForEachCursor(Function function) const;
    void ReportOldBlocks();

    VirtualBlockAllocator& m_BlockAllocator;
    uint64_t m_BlockSize;
    uint32_t m_SlotCount;
    const uint32_t m_Lifespan;
    const bool m_ChecksLifetime;
    std::atomic<uint32_t> m_Frame{0};
    uint64_t m_ReportedSlots = 0; // a bit for each
    std::atomic<uint64_t> m_TooLargeCount{0};
    std::atomic<uint64_t> m_FullCount{0};

    std::atomic<uint64_t> m_FreeSlots; // a bit for each; taken under the lock, given back without
    Mutex m_Mutex;                     // guards the change of blocks
    Slot m_Slots[kLargestBlockCount];
    Cursor m_SharedCursor;
    Cursor m_Cursors[kCursorCount]; // not used when there are few slots
};
