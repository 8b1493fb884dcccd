#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <atomic>
#include <type_traits>

/// First in, first out, in a ring whose size is fixed. Any number of threads add and take without a lock.
template <class T>
class Stavlex_BoundedQueue
{
    static_assert(std::is_trivially_copyable_v<T>);

public:
    /// Check HasMemory before use. A queue of capacity 0 takes nothing.
    explicit Stavlex_BoundedQueue(uint32_t capacity);
    Stavlex_BoundedQueue(const Stavlex_BoundedQueue&) = delete;
    ~Stavlex_BoundedQueue() { FreeWithLabel(m_Slots, kMemStavlex); }

    bool HasMemory() const { return m_Slots || m_Capacity == 0; }
    bool IsEmpty() const;

    /// Returns false when the queue is full, or when another thread has yet to finish with the slot.
    bool TryAdd(const T& entry);
    /// Returns false when the queue is empty, or when the oldest entry is still being written.
    bool TryTake(T& entry);

private:
    // A slot's turn is the position that may use it next: one to write, or with the mark one to read.
    static constexpr uint64_t kFilled = uint64_t(1) << 63;

    struct alignas(64) Slot
    {
        T entry;
        std::atomic<uint64_t> turn;
    };

    /// The slot at the position, which then moves on; null unless it is the position's turn.
    Slot* Claim(std::atomic<uint64_t>& position, uint64_t mark, uint64_t& claimed);

    const uint64_t m_Capacity;
    Slot* const m_Slots;
    alignas(64) std::atomic<uint64_t> m_AddPosition{0};
    alignas(64) std::atomic<uint64_t> m_TakePosition{0};
};

template <class T>
Stavlex_BoundedQueue<T>::Stavlex_BoundedQueue(uint32_t capacity)
    : m_Capacity(capacity)
    , m_Slots(capacity ? static_cast<Slot*>(AllocateWithLabel(capacity * sizeof(Slot), alignof(Slot), kMemStavlex,
                                                              kMemoryFailureExpected))
                       : nullptr)
{
    for (uint64_t i = 0; m_Slots && i < m_Capacity; ++i)
        new (&m_Slots[i].turn) std::atomic<uint64_t>(i);
}

template <class T>
auto Stavlex_BoundedQueue<T>::Claim(std::atomic<uint64_t>& position, uint64_t mark, uint64_t& claimed) -> Slot*
{
    if (m_Capacity == 0)
        return nullptr;
    claimed = position.load(std::memory_order_relaxed);
    while (true)
    {
        Slot& slot = m_Slots[claimed % m_Capacity];
        const uint64_t turn = slot.turn.load(std::memory_order_acquire);
        if (turn == (claimed | mark))
        {
            if (position.compare_exchange_weak(claimed, claimed + 1, std::memory_order_relaxed))
                return &slot;
            continue;
        }
        const uint64_t now = position.load(std::memory_order_relaxed);
        if (now == claimed)
            return nullptr;
        claimed = now; // others were faster
    }
}

template <class T>
bool Stavlex_BoundedQueue<T>::TryAdd(const T& entry)
{
    uint64_t position;
    Slot* slot = Claim(m_AddPosition, 0, position);
    if (!slot)
        return false;
    slot->entry = entry;
    slot->turn.store(position | kFilled, std::memory_order_release);
    return true;
}

template <class T>
bool Stavlex_BoundedQueue<T>::TryTake(T& entry)
{
    uint64_t position;
    Slot* slot = Claim(m_TakePosition, kFilled, position);
    if (!slot)
        return false;
    entry = slot->entry;
    slot->turn.store(position + m_Capacity, std::memory_order_release);
    return true;
}

template <class T>
bool Stavlex_BoundedQueue<T>::IsEmpty() const
{
    const uint64_t position = m_TakePosition.load(std::memory_order_acquire);
    return m_Capacity == 0 ||
           m_Slots[position % m_Capacity].turn.load(std::memory_order_acquire) != (position | kFilled);
}
