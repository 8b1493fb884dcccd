#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"

#include <algorithm>

/// The first word counts first.
struct HashLess
{
    bool operator()(const Hash128& a, const Hash128& b) const
    {
        return a.words[0] != b.words[0] ? a.words[0] < b.words[0] : a.words[1] < b.words[1];
    }
};

inline const Hash128& GetHashKey(const Hash128& key)
{
    return key;
}

/// Entries without duplicates, each found by a hash, which `GetHashKey(entry)` tells. Adding is cheap: the entries are
/// sorted when somebody looks at them again.
///
///     SortedHashSet<Hash128> wanted(kMemGI);
///     wanted.Add(system);
///     if (Difference(loaded, wanted, missing, unwanted) > 0) ...
///
/// Of entries with the same key, any one stays.
template <class T>
class SortedHashSet
{
public:
    explicit SortedHashSet(MemLabelId label = kMemDefault) : m_Entries(label) {}

    void Add(const T& entry)
    {
        m_Entries.push_back(entry);
        SetChanged();
    }

    /// Returns null if there is no such entry.
    const T* Find(const Hash128& key) const
    {
        EnsureSorted();
        const auto found = std::lower_bound(m_Entries.begin(), m_Entries.end(), key,
                                            [](const T& entry, const Hash128& wanted)
                                            { return HashLess()(GetHashKey(entry), wanted); });
        return found != m_Entries.end() && GetHashKey(*found) == key ? &*found : nullptr;
    }

    /// Does nothing if there is no such entry.
    void Erase(const Hash128& key)
    {
        const T* const found = Find(key);
        if (!found)
            return;
        m_Entries.erase_swap_back(found);
        SetChanged();
    }

    void Clear()
    {
        m_Entries.clear_dealloc();
        SetChanged();
    }

    size_t GetCount() const { return GetEntries().size(); }
    const dynamic_array<T>& GetEntries() const
    {
        EnsureSorted();
        return m_Entries;
    }

    /// Returns a hash of all keys, which tells different sets apart. It is zero for the empty set.
    Hash128 GetCombinedHash() const
    {
        EnsureSorted();
        if (m_IsHashDirty)
        {
            m_CombinedHash.Reset();
            for (const T& entry : m_Entries)
                m_CombinedHash.Append(GetHashKey(entry));
            m_IsHashDirty = false;
        }
        return m_CombinedHash;
    }

private:
    void SetChanged()
    {
        m_MustSort = true;
        m_IsHashDirty = true;
    }

    void EnsureSorted() const
    {
        if (!m_MustSort)
            return;
        m_MustSort = false;
        std::sort(m_Entries.begin(), m_Entries.end(),
                  [](const T& a, const T& b) { return HashLess()(GetHashKey(a), GetHashKey(b)); });
        const auto end = std::unique(m_Entries.begin(), m_Entries.end(),
                                     [](const T& a, const T& b) { return GetHashKey(a) == GetHashKey(b); });
        m_Entries.erase(end, m_Entries.end());
    }

    mutable dynamic_array<T> m_Entries;
    mutable bool m_MustSort = false;
    mutable bool m_IsHashDirty = false;
    mutable Hash128 m_CombinedHash;
};

/// Adds the keys that only one of the sets has, in their order. Returns how many there are.
template <class A, class B>
size_t Difference(const SortedHashSet<A>& a, const SortedHashSet<B>& b, dynamic_array<Hash128>& onlyInB,
                  dynamic_array<Hash128>& onlyInA)
{
    if (a.GetCombinedHash() == b.GetCombinedHash())
        return 0;
    const size_t countBefore = onlyInA.size() + onlyInB.size();
    const A *left = a.GetEntries().begin(), *const leftEnd = a.GetEntries().end();
    const B *right = b.GetEntries().begin(), *const rightEnd = b.GetEntries().end();
    while (left != leftEnd || right != rightEnd)
    {
        if (right == rightEnd || (left != leftEnd && HashLess()(GetHashKey(*left), GetHashKey(*right))))
            onlyInA.push_back(GetHashKey(*left++));
        else if (left == leftEnd || HashLess()(GetHashKey(*right), GetHashKey(*left)))
            onlyInB.push_back(GetHashKey(*right++));
        else
            ++left, ++right;
    }
    return onlyInA.size() + onlyInB.size() - countBefore;
}
