#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <algorithm>
#include <bit>

/// A queue that several readers take at their own pace. Entries are numbered as they come; a reader remembers the
/// number up to which it has read.
template <class T>
class SequenceQueue
{
public:
    uint64_t GetStart() const { return m_Start; }
    uint64_t GetEnd() const { return m_End; } ///< the number of the next entry
    bool Contains(uint64_t number) const { return number >= m_Start && number < m_End; }
    T& operator[](uint64_t number) { return m_Entries[number & (m_Entries.size() - 1)]; }

    uint64_t Append(const T& entry)
    {
        if (m_End - m_Start == m_Entries.size())
            SetCapacity(std::max<size_t>(kMinimumCapacity, m_Entries.size() * 2));
        (*this)[m_End] = entry;
        return m_End++;
    }

    void DropBefore(uint64_t number) { m_Start = std::max(m_Start, number); }

    /// Frees memory that the queue has needed only in a busy time.
    void Trim()
    {
        const size_t capacity = std::max(kMinimumCapacity, std::bit_ceil(size_t(m_End - m_Start)));
        if (capacity < m_Entries.size())
            SetCapacity(capacity);
    }

private:
    static constexpr size_t kMinimumCapacity = 16;

    void SetCapacity(size_t capacity)
    {
        dynamic_array<T> entries(capacity, m_Entries.get_label());
        for (uint64_t number = m_Start; number != m_End; ++number)
            entries[number & (capacity - 1)] = (*this)[number];
        m_Entries = std::move(entries);
    }

    dynamic_array<T> m_Entries; // a ring: the size is a power of two, or 0
    uint64_t m_Start = 0;
    uint64_t m_End = 0;
};
