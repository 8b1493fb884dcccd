/*
 * Hands out slot numbers and keeps the registered bit sets and columns in step with them. Allocate
 * gets a number from TakeIndex, which reuses a freed one or calls GrowTo for more room, and then
 * writes the slot's bits and values; Free writes the other values and queues the number. Sets and
 * columns are known by the addresses of their owners' pointers, because growing may move the
 * buffers.
 */
#include "Runtime/Core/SlotAllocator.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/BitArray.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr uint32_t kAlignment = 16;

void* Resize(void* buffer, size_t size)
{
    void* resized = ReallocateWithLabel(buffer, size, kAlignment, kMemDefault);
    if (!resized)
        throw std::bad_alloc();
    return resized;
}

uint32_t BitOf(int32_t slot)
{
    // The remainder is taken before the shift: slot 37 is bit 5 of word 1.
    return 1u << slot % 32;
}
} // namespace

int32_t SlotAllocator::Allocate()
{
    // Comes first, since it may move the buffers that are written below.
    const int32_t slot = TakeIndex();
    for (const BitSet& set : m_BitSets)
    {
        uint32_t& word = (*set.bits)[slot / 32];
        word = set.setOnAllocate ? word | BitOf(slot) : word & ~BitOf(slot);
        *set.setCount += set.setOnAllocate;
    }
    for (const Column& column : m_Columns)
        memcpy(static_cast<char*>(*column.buffer) + size_t(slot) * column.elementSize, column.valueOnAllocate,
               column.elementSize);
    return slot;
}

int32_t SlotAllocator::TakeIndex()
{
    const uint32_t waiting = m_FreeQueue.size() - m_ReadPosition;
    // A freed number rests until more than m_ReuseDelay of them wait. With a delay of 2, freeing 5
    // and 6 still yields new numbers; once 7 is freed too, 5 returns.
    if (waiting <= m_ReuseDelay)
    {
        if (m_HighWater == m_Capacity)
            GrowTo(m_Capacity ? 2 * m_Capacity : 1);
        return m_HighWater++;
    }
    // Without a delay the queue serves as a stack, and the number freed last is reused first.
    if (m_ReuseDelay == 0)
    {
        const int32_t slot = m_FreeQueue.back();
        m_FreeQueue.pop_back();
        return slot;
    }

    const int32_t slot = m_FreeQueue[m_ReadPosition++];
    // Erasing moves the waiting - 1 numbers that remain, so it is put off until at least as many
    // have been read. This keeps the cost per number small.
    if (m_ReadPosition >= std::max(m_ReuseDelay, waiting - 1))
    {
        m_FreeQueue.erase(m_FreeQueue.begin(), m_FreeQueue.begin() + m_ReadPosition);
        m_ReadPosition = 0;
    }
    return slot;
}

void SlotAllocator::GrowTo(int32_t capacity)
{
    const size_t oldWords = BitArrayWordCount(m_Capacity), words = BitArrayWordCount(capacity);
    if (words != oldWords)
        for (const BitSet& set : m_BitSets)
        {
            *set.bits = static_cast<uint32_t*>(Resize(*set.bits, words * sizeof(uint32_t)));
            // New words start clear, while new column elements hold nothing useful until Allocate
            // writes them.
            memset(*set.bits + oldWords, 0, (words - oldWords) * sizeof(uint32_t));
        }
    for (const Column& column : m_Columns)
        *column.buffer = Resize(*column.buffer, size_t(capacity) * column.elementSize);
    // Set last: if Resize throws, the old capacity still fits every buffer.
    m_Capacity = capacity;
}

// The slot must be allocated, since a second Free would queue its number twice.
void SlotAllocator::Free(int32_t slot)
{
    for (const BitSet& set : m_BitSets)
    {
        // The old bit is needed for the count, so it is read before it is cleared.
        uint32_t& word = (*set.bits)[slot / 32];
        *set.setCount -= (word & BitOf(slot)) != 0;
        word &= ~BitOf(slot);
    }
    for (const Column& column : m_Columns)
        memcpy(static_cast<char*>(*column.buffer) + size_t(slot) * column.elementSize, column.valueOnFree,
               column.elementSize);
    m_FreeQueue.push_back(slot);
}

bool SlotAllocator::IsAllocated(int32_t slot) const
{
    // Numbers before m_ReadPosition have already been handed out again. The search takes time in
    // proportion to those that wait.
    const uint32_t* firstWaiting = m_FreeQueue.begin() + m_ReadPosition;
    return slot >= 0 && slot < m_HighWater &&
           std::find(firstWaiting, m_FreeQueue.end(), uint32_t(slot)) == m_FreeQueue.end();
}

// Numbering starts at 0 again, but the capacity and the buffers stay.
void SlotAllocator::Reset()
{
    m_FreeQueue.clear_dealloc();
    m_ReadPosition = 0;
    m_HighWater = 0;
    for (const BitSet& set : m_BitSets)
    {
        if (*set.bits)
            ClearBitArray(*set.bits, m_Capacity);
        *set.setCount = 0;
    }
}

// The buffer stays null until the next growth, so add columns before the first Allocate. Both
// values are kept by address and must outlive the column.
void SlotAllocator::AddColumn(uint32_t elementSize, void** buffer, const void* valueOnAllocate, const void* valueOnFree)
{
    *buffer = nullptr;
    m_Columns.push_back({elementSize, buffer, valueOnAllocate, valueOnFree});
}

void SlotAllocator::RemoveColumn(void** buffer)
{
    FreeWithLabel(*buffer, kMemDefault);
    *buffer = nullptr;
    for (Column& column : m_Columns)
        if (column.buffer == buffer)
        {
            // Erasing changes the array under the loop, which therefore ends here.
            m_Columns.erase_swap_back(&column);
            return;
        }
}

SlotBitSetBase::SlotBitSetBase(SlotAllocator& allocator, uint32_t* setCount, bool setOnAllocate)
    : m_Allocator(allocator)
{
    // Sets without a count of their own share one, which spares the loops a test for null.
    allocator.m_BitSets.push_back({&m_Bits, setCount ? setCount : &allocator.m_SharedCount, setOnAllocate});
}

SlotBitSetBase::~SlotBitSetBase()
{
    FreeBitArray(&m_Bits, kMemDefault);
    for (SlotAllocator::BitSet& set : m_Allocator.m_BitSets)
        if (set.bits == &m_Bits)
        {
            m_Allocator.m_BitSets.erase_swap_back(&set);
            return;
        }
}
