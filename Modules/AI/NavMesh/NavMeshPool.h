#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <type_traits>

/// Records that are known by their index: it stays while the pool grows, the address doesn't. The records live as long
/// as the pool, free or not, and keep what they hold; those that are free make a list through their `m_Next`.
///
///     const uint32_t index = m_Links.Allocate();
///     if (index != kNavMeshNone)
///         m_Links[index].m_Ref = ref;
template <class T>
class NavMeshPool
{
public:
    NavMeshPool() = default;
    NavMeshPool(const NavMeshPool&) = delete;
    NavMeshPool& operator=(const NavMeshPool&) = delete;
    ~NavMeshPool() { FreeWithLabel(m_Items, kMemAI); }

    /// Takes the record that was freed last, or a new one. Returns kNavMeshNone when there is no memory.
    uint32_t Allocate()
    {
        if (m_NextFree == kNone && !Grow())
            return kNone;
        const uint32_t index = m_NextFree;
        m_NextFree = m_Items[index].m_Next;
        return index;
    }
    void Free(uint32_t index)
    {
        m_Items[index].m_Next = m_NextFree;
        m_NextFree = index;
    }

    uint32_t GetCapacity() const { return m_Capacity; }
    T& operator[](uint32_t index) { return m_Items[index]; }
    const T& operator[](uint32_t index) const { return m_Items[index]; }

private:
    static_assert(std::is_trivially_copyable_v<T>);
    static constexpr uint32_t kNone = ~0u;

    bool Grow()
    {
        const uint32_t capacity = m_Capacity ? 2 * m_Capacity : 4;
        T* items = capacity > m_Capacity ? static_cast<T*>(ReallocateWithLabel(m_Items, uint64_t(capacity) * sizeof(T),
                                                                               16, kMemAI, kMemoryFailureExpected))
                                         : nullptr;
        if (!items)
            return false;
        for (uint32_t i = m_Capacity; i < capacity; ++i)
            (new (items + i) T())->m_Next = i + 1 < capacity ? i + 1 : kNone;
        m_NextFree = m_Capacity;
        m_Items = items;
        m_Capacity = capacity;
        return true;
    }

    T* m_Items = nullptr;
    uint32_t m_Capacity = 0;
    uint32_t m_NextFree = kNone;
};

/// The index that ends a list, and stands for no record.
constexpr uint32_t kNavMeshNone = ~0u;

/// The next salt of 16 bits. 0 is never valid.
constexpr uint32_t GetNextSalt(uint32_t salt)
{
    salt = (salt + 1) & 0xFFFF;
    return salt ? salt : 1;
}
