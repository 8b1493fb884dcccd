#pragma once

#include "Runtime/Core/DynamicArray.h"

/// Hands out small indices and keeps the owner's arrays, its columns and bit sets, as long as there are slots:
///
///     SlotAllocator m_Slots;
///     Record* m_Records;                              // one for each slot
///     m_Slots.AddColumn(&m_Records, &kNewRecord, &kFreedRecord);
///     const int32_t slot = m_Slots.Allocate();        // m_Records[slot] is a copy of kNewRecord
///
/// Columns and bit sets are added before the first slot is taken. They move when the slots outgrow them.
class SlotAllocator
{
public:
    SlotAllocator() = default;
    SlotAllocator(const SlotAllocator&) = delete;
    SlotAllocator& operator=(const SlotAllocator&) = delete;

    int32_t Allocate();
    /// The slot must be in use.
    void Free(int32_t slot);
    bool IsAllocated(int32_t slot) const;
    int32_t GetLiveCount() const { return m_HighWater - static_cast<int32_t>(m_FreeQueue.size() - m_ReadPosition); }
    int32_t GetCapacity() const { return m_Capacity; }
    /// Frees all slots. Capacity, columns and bit sets stay.
    void Reset();

    /// Freed slots are used again only while more than `delay` of them wait, the oldest first. With 0, the default, the
    /// last one freed comes first.
    void SetReuseDelay(uint32_t delay) { m_ReuseDelay = delay; }

    /// The owner keeps the pointer to the column, and both values, which are read at each call. RemoveColumn frees the
    /// column.
    template <class T>
    void AddColumn(T** buffer, const T* valueOnAllocate, const T* valueOnFree)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        AddColumn(sizeof(T), reinterpret_cast<void**>(buffer), valueOnAllocate, valueOnFree);
    }
    template <class T>
    void RemoveColumn(T** buffer)
    {
        RemoveColumn(reinterpret_cast<void**>(buffer));
    }

private:
    friend class SlotBitSetBase;

    struct BitSet
    {
        uint32_t** bits;
        uint32_t* setCount;
        bool setOnAllocate;
    };
    struct Column
    {
        uint32_t elementSize;
        void** buffer;
        const void* valueOnAllocate;
        const void* valueOnFree;
    };

    void AddColumn(uint32_t elementSize, void** buffer, const void* valueOnAllocate, const void* valueOnFree);
    void RemoveColumn(void** buffer);
    int32_t TakeIndex();
    void GrowTo(int32_t capacity);

    int32_t m_Capacity = 0;
    int32_t m_HighWater = 0; ///< how many slots were ever in use, which is the next new one
    uint32_t m_SharedCount = 0;
    uint32_t m_ReuseDelay = 0;
    uint32_t m_ReadPosition = 0;         ///< where the queue begins; what lies before it is used up
    dynamic_array<uint32_t> m_FreeQueue; ///< the oldest first
    dynamic_array<BitSet> m_BitSets;
    dynamic_array<Column> m_Columns;
};

/// A bit for each slot, kept by the allocator. A new slot's bit is set or clear, as was asked for at the start; a freed
/// slot's is clear.
class SlotBitSetBase
{
public:
    SlotBitSetBase(const SlotBitSetBase&) = delete;
    SlotBitSetBase& operator=(const SlotBitSetBase&) = delete;

    bool Test(int32_t slot) const { return m_Bits[slot / 32] >> slot % 32 & 1; }
    const uint32_t* GetWords() const { return m_Bits; }

protected:
    /// `setCount` gets the number of bits that are set. It may be null.
    SlotBitSetBase(SlotAllocator& allocator, uint32_t* setCount, bool setOnAllocate);
    ~SlotBitSetBase();

    SlotAllocator& m_Allocator;
    uint32_t* m_Bits = nullptr;
};

class SlotBitSet : public SlotBitSetBase
{
public:
    SlotBitSet(SlotAllocator& allocator, bool setOnAllocate) : SlotBitSetBase(allocator, nullptr, setOnAllocate) {}
};

/// Knows how many of its bits are set.
class CountedSlotBitSet : public SlotBitSetBase
{
public:
    CountedSlotBitSet(SlotAllocator& allocator, bool setOnAllocate)
        : SlotBitSetBase(allocator, &m_SetCount, setOnAllocate)
    {
    }
    uint32_t GetSetCount() const { return m_SetCount; }

private:
    uint32_t m_SetCount = 0;
};
