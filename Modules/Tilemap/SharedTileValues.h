#pragma once

#include "Modules/Tilemap/Tile.h"

#include <limits>

/// A value that tiles share, and the number of tiles that do.
template <class T>
struct TilemapRefCountedData
{
    static const char* GetTypeString() { return "TilemapRefCountedData"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_RefCount, "m_RefCount", kMetaNotEditable);
        transfer.Transfer(m_Data, "m_Data");
    }

    uint32_t m_RefCount = 0;
    T m_Data;
};

template <class T>
bool AreSameTileValues(const T& a, const T& b)
{
    return a == b;
}
inline bool AreSameTileValues(const Matrix4x4f& a, const Matrix4x4f& b)
{
    return CompareApproximately(a, b, 0.00001F);
}

/// The different values of one kind that a map's tiles have. Tiles hold their indices.
///
///     tile.color = colors.Add(red);
///
/// A value that no tile has any more leaves its place to the next one.
template <class T, class Index>
class SharedTileValues
{
public:
    static constexpr Index kNone = std::numeric_limits<Index>::max();

    /// Returns null for kNone, and for indices of a damaged file that lead nowhere.
    const T* Get(Index index) const { return index < entries.size() ? &entries[index].m_Data : nullptr; }
    /// Adds a tile to those that share the value, and returns its index. Returns kNone if there is no place left.
    Index Add(const T& value);
    void Release(Index& index);
    /// Returns the index of the value, or kNone if no tile has it.
    Index Find(const T& value) const;

    /// Drops free places. Returns the new index for each old one.
    dynamic_array<Index> Compress();

    dynamic_array<TilemapRefCountedData<T>> entries;
};

template <class T, class Index>
Index SharedTileValues<T, Index>::Find(const T& value) const
{
    // What was added last is often asked for next.
    for (size_t i = entries.size(); i-- > 0;)
        if (entries[i].m_RefCount > 0 && AreSameTileValues(entries[i].m_Data, value))
            return Index(i);
    return kNone;
}

template <class T, class Index>
Index SharedTileValues<T, Index>::Add(const T& value)
{
    Index index = Find(value);
    for (size_t i = 0; index == kNone && i < entries.size(); ++i)
        if (entries[i].m_RefCount == 0)
            index = Index(i);
    if (index == kNone)
    {
        if (entries.size() >= kNone)
            return kNone;
        index = Index(entries.size());
        entries.emplace_back();
    }
    if (entries[index].m_RefCount++ == 0)
        entries[index].m_Data = value;
    return index;
}

template <class T, class Index>
void SharedTileValues<T, Index>::Release(Index& index)
{
    if (index < entries.size() && entries[index].m_RefCount > 0 && --entries[index].m_RefCount == 0)
        entries[index].m_Data = T();
    index = kNone;
}

template <class T, class Index>
dynamic_array<Index> SharedTileValues<T, Index>::Compress()
{
    dynamic_array<Index> newIndices(kMemTempAlloc);
    size_t count = 0;
    for (const TilemapRefCountedData<T>& entry : entries)
    {
        newIndices.push_back(entry.m_RefCount > 0 ? Index(count) : kNone);
        if (entry.m_RefCount > 0)
            entries[count++] = entry;
    }
    entries.resize(count);
    return newIndices;
}
