/*
 * Hands out short-lived memory by advancing cursors through large blocks, and uses a block again
 * once the bytes handed out from it have come back. Allocate first tries the calling thread's own
 * cursor; failing that, TakeBytes moves a cursor atomically and lets ChangeBlock, under the lock,
 * give it another slot's block. A free goes to the owner's freedBytes if the block is still
 * current for this thread, else straight to the slot's liveBytes; ChangeBlock settles the two when
 * the cursor leaves. Ages of allocations and blocks are measured with the counter that
 * FrameMaintenance advances.
 */
#include "Runtime/Allocator/ThreadsafeLinearAllocator.h"

#include "Host/LargePages.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <bit>
#include <utility>

static ProfilerMarker s_Grow("JobAlloc.Grow", kProfilerMemory);

static constexpr uint64_t kSmallestBlockSize = 32;
// Eight times this is 1 GiB, so a reserved size fits the 32 bits that Header has for it.
static constexpr uint64_t kLargestBlockSize = 134217728;

static constexpr const char* kDebugHint = "To Debug, run app with -diag-job-temp-memory-leak-validation cmd line "
                                          "argument. This will output the callstacks of "
                                          "the leaked allocations.";

static void Report(uint32_t mode, const core::string& message)
{
    LogEntry entry;
    entry.message = message.c_str();
    entry.mode = mode | kNoStackTrace;
    SubmitLogEntry(entry);
}

// The slot count has to be declared before the mask of free slots, whose initial value is computed
// from it. With 4 slots, the shift by 60 leaves 0xF: one set bit for each slot.
ThreadsafeLinearAllocator::ThreadsafeLinearAllocator(uint64_t blockSize, uint32_t maximumBlockCount, uint32_t lifespan,
                                                     bool checksLifetime, const char* name,
                                                     VirtualBlockAllocator& blockAllocator)
    : AllocatorBase(name)
    , m_BlockAllocator(blockAllocator)
    , m_BlockSize(std::bit_ceil(std::clamp(blockSize, kSmallestBlockSize, kLargestBlockSize)))
    , m_SlotCount(std::clamp(maximumBlockCount, 2u, kLargestBlockCount))
    , m_Lifespan(lifespan)
    , m_ChecksLifetime(checksLifetime)
    , m_FreeSlots(~uint64_t(0) >> (kLargestBlockCount - m_SlotCount))
{
    if (blockSize < kSmallestBlockSize || blockSize > kLargestBlockSize)
        Report(kError, core::FormatIndexed("Allocator {0}: Blocksize {1} must be between {2} and {3}. Value will be "
                                           "clamped to {4}",
                                           name, blockSize, kSmallestBlockSize, kLargestBlockSize, m_BlockSize));
    // Checked apart from the range: 48 gets just this message and becomes 64, while 20 gets the
    // one above as well and becomes 32.
    if (!std::has_single_bit(blockSize))
        Report(kError, core::FormatIndexed("Allocator {0}: Blocksize {1} must be between a power of 2 value. Value "
                                           "will be rounded up to {2}",
                                           name, blockSize, m_BlockSize));
    if (maximumBlockCount != m_SlotCount)
        Report(kError, core::FormatIndexed("Allocator {0}: MaxBlockCount {1} must be between 2 and {2}. Value will be "
                                           "clamped to {3}",
                                           name, maximumBlockCount, kLargestBlockCount, m_SlotCount));
}

ThreadsafeLinearAllocator::~ThreadsafeLinearAllocator()
{
    // The rounding must match that of ReplaceBlock, which reserved the memory.
    for (Slot& slot : m_Slots)
        if (slot.block)
            m_BlockAllocator.ReleaseMemoryBlock(slot.block,
                                                VirtualBlockAllocator::RoundToRegionSize(GetBlockSize(slot)));
}

bool ThreadsafeLinearAllocator::ClaimCursor(Cursor& cursor)
{
    // An own cursor ties up a block even while its thread is idle, so threads get one only with
    // the full 64 slots. Thread numbers that are 16 apart want the same cursor; the later thread
    // fails here and uses the shared one.
    uint32_t nobody = 0;
    return m_SlotCount == kLargestBlockCount && cursor.owner.compare_exchange_strong(nobody, GetThreadNumber());
}

/// The block stays with the cursor, for its next owner.
void ThreadsafeLinearAllocator::ThreadCleanup()
{
    // Clears the owner only if it is this thread, since one whose number is 16 apart may hold the
    // cursor. The exchange also makes the owner's relaxed writes visible to the next thread that
    // claims it.
    uint32_t thread = GetThreadNumber();
    m_Cursors[thread % kCursorCount].owner.compare_exchange_strong(thread, 0);
}

/// Takes them from the thread's own cursor, or from the shared one.
char* ThreadsafeLinearAllocator::TakeBytes(Cursor* own, uint64_t size, uint32_t& slot)
{
    Cursor& cursor = own ? *own : m_SharedCursor;
    for (;;)
    {
        // A look before the addition: threads that find the block full do not push its cursor any
        // further.
        Position position = cursor.Get();
        if (!HasRoom(position, size))
        {
            if (!ChangeBlock(cursor, position.GetSlot(), size))
                return nullptr;
            // The block may be one that another thread chose for a smaller request, or be full
            // again, so its room is checked anew.
            continue;
        }
        // From here on, the position returned by the addition counts: the block may have changed
        // since the look above, and slot and offset must come from the same word.
        position = {cursor.position.fetch_add(size, std::memory_order_acq_rel)};
        slot = position.GetSlot();
        if (HasRoom(position, size))
            return m_Slots[slot].block + position.GetOffset();
        // Others were quicker. The cursor has moved all the same, so these bytes count as handed out.
        ReturnBytes(slot, int64_t(size));
    }
}

/// Gives the cursor a block with room for so many bytes. Returns false when there is none.
bool ThreadsafeLinearAllocator::ChangeBlock(Cursor& cursor, uint32_t fullSlot, uint64_t size)
{
    Mutex::AutoLock lock(m_Mutex);
    if (cursor.Get().GetSlot() != fullSlot)
        return true; // another thread did it
    const int slot = TakeFreeSlot(size);
    if (slot < 0)
        return false;
    // The swap draws the line: bytes added before it are in the old offset, later ones come from
    // the new block.
    const Position old = {cursor.position.exchange(Position::AtStart(slot, m_Slots[slot].shift).word)};
    const uint64_t freed = cursor.freedBytes.exchange(0);
    // Until now, the slot's count held just frees, as a negative number. With offset 300, 100
    // bytes freed by the owner and 50 by others, it goes from -50 up by 200 to 150, the bytes
    // still in use. If it ends at zero, the slot is free at once.
    if (old.GetSlot() != Position::kNoSlot)
        ReturnBytes(old.GetSlot(), int64_t(freed - old.GetOffset()));
    return true;
}

/// The first slot whose block is large enough, or else the first one, with a new block. Blocks are made in the order of
/// the slots.
int ThreadsafeLinearAllocator::TakeFreeSlot(uint64_t size)
{
    // How often the block size must double. With 1 MiB, a request of 3 MiB gives (3 MiB - 1) / 1
    // MiB = 2, which is 2 bits wide, so the block has 4 MiB; exactly 1 MiB gives 0. The limit in
    // Allocate keeps this at 3 or less.
    const uint32_t shift = uint32_t(std::bit_width((size - 1) / m_BlockSize));
    // Bits are cleared under the lock, so a slot seen free stays free until this thread takes it.
    // The acquire pairs with the release in ReturnBytes: the former users are done with the block.
    const uint64_t free = m_FreeSlots.load(std::memory_order_acquire);
    if (free == 0)
        return -1;
    int slot = std::countr_zero(free);
    // Stops at the first slot without a block, since the later ones have none either.
    for (uint64_t rest = free; rest != 0 && m_Slots[std::countr_zero(rest)].block; rest &= rest - 1)
        if (m_Slots[std::countr_zero(rest)].shift >= shift)
        {
            slot = std::countr_zero(rest);
            break;
        }
    if ((!m_Slots[slot].block || m_Slots[slot].shift < shift) && !ReplaceBlock(m_Slots[slot], shift))
        return -1;
    // Set before the slot counts as busy; otherwise ReportOldBlocks could judge it by the frame of
    // its former use.
    m_Slots[slot].frame = m_Frame.load();
    m_FreeSlots.fetch_and(~(uint64_t(1) << slot));
    return slot;
}

bool ThreadsafeLinearAllocator::ReplaceBlock(Slot& slot, uint32_t shift)
{
    ProfilerMarker::AutoSample sample(s_Grow);
    const uint64_t size = m_BlockSize << shift;
    const uint64_t reserved = VirtualBlockAllocator::RoundToRegionSize(size);
    // The new block comes first, so that a failure leaves the slot with the block it had. Contains
    // recognises pointers by the identifier given here.
    char* block = static_cast<char*>(m_BlockAllocator.ReserveMemoryBlock(reserved, GetIdentifier()));
    if (!block)
        return false;
    if (m_BlockAllocator.CommitMemory(block, size) == 0)
    {
        m_BlockAllocator.ReleaseMemoryBlock(block, reserved);
        return false;
    }
    if (slot.block)
    {
        // Needs the old shift, so the slot's fields may change only after this.
        m_BlockAllocator.ReleaseMemoryBlock(slot.block, VirtualBlockAllocator::RoundToRegionSize(GetBlockSize(slot)));
        Add(m_ReservedBytes, -GetBlockSize(slot));
    }
    if (shift > 0) // somebody fills it
        Host::PreferLargePages(block, size);
    slot.block = block;
    slot.shift = shift;
    Add(m_ReservedBytes, size);
    return true;
}

/// Bytes come back to their block. When its cursor leaves a block, it takes back minus all that it handed out; so the
/// count passes zero exactly once: when nothing of the block is in use any more.
void ThreadsafeLinearAllocator::ReturnBytes(uint32_t slot, int64_t size)
{
    // fetch_sub returns the value from before, so equality means that the count is zero now. A
    // current block cannot get there: its count is zero or less, and what is returned to it is
    // positive.
    if (m_Slots[slot].liveBytes.fetch_sub(size, std::memory_order_acq_rel) == size)
        m_FreeSlots.fetch_or(uint64_t(1) << slot, std::memory_order_release);
}

void* ThreadsafeLinearAllocator::Allocate(uint64_t size, uint64_t alignment)
{
    constexpr uint64_t kLargestAlignment = 65536;
    const uint64_t largest = m_BlockSize << kLargestShift;
    // Room for the header and the worst padding, as offsets are not aligned: 100 bytes aligned to
    // 16 take 100 + 16 + 8 - 1 = 123.
    const uint64_t reserved = size + alignment + sizeof(Header) - 1;
    // The size is also compared on its own, since the sum would wrap around for huge ones. The
    // largest alignment less one just fits its 16 bits in the header.
    if (size > largest || reserved > largest || alignment > kLargestAlignment)
    {
        m_TooLargeCount.fetch_add(1, std::memory_order_relaxed);
        return nullptr;
    }

    Cursor* const own = GetOwnCursor();
    // A thread without a cursor gets a position without a slot, for which HasRoom is false; so a
    // null `own` is not followed below.
    const Position position = own ? own->Get() : Position::AtStart(Position::kNoSlot, 0);
    uint32_t slot = position.GetSlot();
    char* start;
    if (HasRoom(position, reserved)) [[likely]]
    {
        // The offset has the low bits of the word, so the addition leaves slot and shift alone. A
        // plain store will do, since no other thread moves this cursor.
        own->position.store(position.word + reserved, std::memory_order_release);
        start = m_Slots[slot].block + position.GetOffset();
    }
    else if (!(start = TakeBytes(own, reserved, slot)))
    {
        // Also counts requests for which no new block could be made.
        m_FullCount.fetch_add(1, std::memory_order_relaxed);
        return nullptr;
    }
    const uint64_t user = AlignUp(reinterpret_cast<uint64_t>(start) + sizeof(Header), alignment);
    void* pointer = reinterpret_cast<void*>(user);
    // Stores the reserved size, not the requested one: a free must return exactly the bytes by
    // which the cursor moved.
    GetHeader(pointer) = Header(reserved, alignment, slot, m_Frame.load(std::memory_order_relaxed));
    return pointer;
}

bool ThreadsafeLinearAllocator::TryDeallocate(void* pointer)
{
    if (!Contains(pointer))
        return false;
    const Header header = GetHeader(pointer);
    if (!header.IsLive())
    {
        // The result is true all the same, for it tells that the pointer belongs to this
        // allocator.
        LogError("Invalid memory pointer was detected in ThreadsafeLinearAllocator::Deallocate!");
        return true;
    }
    // The header has four bits of the frame, so ages count modulo 16: at frame 33, an allocation
    // from frame 30 holds 14, and (33 - 14) & 15 = 3.
    const uint32_t age = (m_Frame.load(std::memory_order_relaxed) - header.GetFrame()) & kFrameMask;
    if (age > m_Lifespan && m_ChecksLifetime)
        LogWarning("Internal: deleting an allocation that is older than its permitted lifetime of %d frames (age = %d)",
                   m_Lifespan, age);
    // Must come before the bytes are returned: after that, the block may be in use again and the
    // header overwritten.
    GetHeader(pointer).word = header.word & ~Header::kIsLive;

    Cursor* const own = GetOwnCursor();
    const Position position = own ? own->Get() : Position::AtStart(Position::kNoSlot, 0);
    // Taken for blocks that a cursor has left, for those current elsewhere, and in threads without
    // a cursor, as no header holds kNoSlot.
    if (position.GetSlot() != header.GetSlot())
    {
        ReturnBytes(header.GetSlot(), int64_t(header.GetReservedSize()));
        return true;
    }
    const uint64_t freed = own->freedBytes.load(std::memory_order_relaxed) + header.GetReservedSize();
    // With allocations of 100 and 200, the offset is 300, and the owner's second free gets there.
    // If another thread frees one of them, `freed` stays below the offset, and the block waits
    // until the cursor leaves it.
    const bool isEmpty = freed == position.GetOffset();
    own->freedBytes.store(isEmpty ? 0 : freed, std::memory_order_relaxed);
    if (isEmpty) // back to the start: to memory that the processor has at hand
        own->position.store(position.word - freed, std::memory_order_release);
    return true;
}

uint64_t ThreadsafeLinearAllocator::GetPtrSize(const void* pointer) const
{
    const Header& header = GetHeader(pointer);
    // Undoes the sum in Allocate: 123 - 15 - 8 = 100, the size that was asked for.
    return header.GetReservedSize() - (header.GetAlignment() - 1) - sizeof(Header);
}

void* ThreadsafeLinearAllocator::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment)
{
    if (!Contains(pointer))
        return nullptr;
    const uint64_t size = GetPtrSize(pointer);
    // The header keeps the old size, so a block that shrank can grow back in place.
    if (newSize <= size && (reinterpret_cast<uint64_t>(pointer) & (alignment - 1)) == 0)
        return pointer;
    return MoveBlock(pointer, size, newSize, alignment);
}

uint64_t ThreadsafeLinearAllocator::GetBusySlots() const
{
    // Blocks that a cursor holds count as busy, even when nothing in them is in use.
    const uint64_t all = ~uint64_t(0) >> (kLargestBlockCount - m_SlotCount);
    return all & ~m_FreeSlots.load(std::memory_order_acquire);
}

template <class Function>
void ThreadsafeLinearAllocator::ForEachCursor(Function function) const
{
    // Cursors without an owner are visited too, since they keep their block.
    function(m_SharedCursor);
    for (const Cursor& cursor : m_Cursors)
        function(cursor);
}

uint64_t ThreadsafeLinearAllocator::GetAllocatedMemorySize() const
{
    // Includes headers and padding. For a current block, the slot's count is zero or less, and the
    // cursor adds what was handed out: -50 + 300 - 100 = 150.
    int64_t bytes = 0;
    for (const Slot& slot : m_Slots)
        bytes += slot.liveBytes.load(std::memory_order_relaxed);
    ForEachCursor([&](const Cursor& cursor) { bytes += int64_t(cursor.Get().GetOffset() - cursor.freedBytes); });
    // Threads go on while the values are read one by one, so the sum may be below zero for a
    // moment.
    return uint64_t(std::max<int64_t>(bytes, 0));
}

void ThreadsafeLinearAllocator::ReportOldBlocks()
{
    const uint64_t busy = GetBusySlots();
    // Forgets slots that have become free, so that a later leak in them is reported again.
    m_ReportedSlots &= busy;
    const uint32_t frame = m_Frame.load(std::memory_order_relaxed);
    bool hasReported = false;
    for (uint64_t unreported = busy & ~m_ReportedSlots; unreported != 0; unreported &= unreported - 1)
    {
        const int slot = std::countr_zero(unreported);
        if (frame - m_Slots[slot].frame < m_Lifespan)
            continue;
        m_ReportedSlots |= uint64_t(1) << slot;
        // Each old slot is marked, but one call writes the messages once.
        if (std::exchange(hasReported, true))
            continue;
        Report(kWarning, core::Format("Internal: JobTempAlloc has allocations that are more than the maximum lifespan "
                                      "of %d frames old - this is not allowed and likely a leak",
                                      m_Lifespan));
        Report(kWarning, kDebugHint);
    }
}

void ThreadsafeLinearAllocator::FrameMaintenance(bool isFinal)
{
    // A current block may serve for many frames with young allocations, so its age begins when the
    // cursor leaves it. This must come before ReportOldBlocks.
    ForEachCursor(
        [&](const Cursor& cursor)
        {
            if (const uint32_t slot = cursor.Get().GetSlot(); slot != Position::kNoSlot)
                m_Slots[slot].frame = m_Frame.load();
        });
    if (m_ChecksLifetime && m_Frame >= m_Lifespan)
        ReportOldBlocks();
    ++m_Frame;

    const uint64_t bytes = GetAllocatedMemorySize();
    if (isFinal && bytes != 0)
    {
        Report(kWarning, "Internal: There are remaining Allocations on the JobTempAlloc. This is a leak, and will "
                         "impact performance");
        Report(kWarning, kDebugHint);
        return;
    }
    m_FramePeakBytes = std::max<uint64_t>(m_FramePeakBytes, bytes);
    AllocatorBase::FrameMaintenance(isFinal);
}

void ThreadsafeLinearAllocator::PrintStatistics(int indent)
{
    const int width = IndentWidth(indent);
    PrintfConsole("%*s[%s]\n", width, "", GetName());
    PrintfConsole("%*s  Initial Block Size %s\n", width, "", core::FormatBytes(m_BlockSize).c_str());
    PrintfConsole("%*s  Used Block Count %zu\n", width, "", size_t(std::popcount(GetBusySlots())));
    PrintfConsole("%*s  Overflow Count (too large) %zu\n", width, "", m_TooLargeCount.load());
    PrintfConsole("%*s  Overflow Count (full) %zu\n", width, "", m_FullCount.load());
}
