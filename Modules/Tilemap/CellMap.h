#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/int3_storage.h"
#include "Runtime/Serialize/SerializeTraits.h"

#include <algorithm>
#include <atomic>

/// Says whether cell `a` comes before `b`. They are sorted by y, then x, then z.
constexpr bool IsCellBefore(const int3_storage& a, const int3_storage& b)
{
    return a.y != b.y ? a.y < b.y : a.x != b.x ? a.x < b.x : a.z < b.z;
}

/// What lies in the cells of a grid, in the order of the cells.
///
///     CellMap<int32_t> heights(kMemTempAlloc);
///     heights[{3, 4, 0}] = 7;
///     for (const auto& [cell, height] : heights) ...
///
/// Entries lie side by side in blocks: walking them is quick, and neither finding nor inserting is slow. Inserting and
/// erasing move entries: keep cells, not pointers.
template <class T>
class CellMap
{
public:
    struct Entry
    {
        using bitwise_movable = Entry;
        int3_storage cell;
        [[no_unique_address]] T value;
    };

    template <class BlockPointer, class EntryReference>
    class IteratorBase
    {
    public:
        EntryReference operator*() const { return (*m_Block)[m_Index]; }
        auto* operator->() const { return &**this; }
        IteratorBase& operator++()
        {
            if (++m_Index == m_Block->size())
            {
                ++m_Block;
                m_Index = 0;
            }
            return *this;
        }
        bool operator==(const IteratorBase&) const = default;

    private:
        friend class CellMap;
        IteratorBase(BlockPointer block, size_t index) : m_Block(block), m_Index(index) {}

        BlockPointer m_Block;
        size_t m_Index;
    };

    explicit CellMap(MemLabelId label) : m_Blocks(label) {}

    size_t size() const { return m_Size; }
    bool empty() const { return m_Size == 0; }
    void clear()
    {
        m_Blocks.clear_dealloc();
        m_Size = 0;
    }

    /// Returns the value of the cell, or null if it has none.
    const T* Find(const int3_storage& cell) const;
    T* Find(const int3_storage& cell) { return const_cast<T*>(std::as_const(*this).Find(cell)); }
    bool Contains(const int3_storage& cell) const { return Find(cell); }

    T& operator[](const int3_storage& cell) { return Insert(cell, {}).first; }
    /// Adds a value. One that is there already stays. The second result tells whether the value is new.
    std::pair<T&, bool> Insert(const int3_storage& cell, T value);
    void insert(std::pair<int3_storage, T>&& entry) { Insert(entry.first, std::move(entry.second)); }
    bool Erase(const int3_storage& cell);

    auto begin() const { return ConstIterator(m_Blocks.begin(), 0); }
    auto end() const { return ConstIterator(m_Blocks.end(), 0); }
    auto begin() { return Iterator(m_Blocks.begin(), 0); }
    auto end() { return Iterator(m_Blocks.end(), 0); }
    /// Returns the first entry that lies at the cell or behind it.
    auto GetLowerBound(const int3_storage& cell) const
    {
        const auto place = FindPlace(cell);
        return place.m_Block < m_Blocks.end() && place.m_Index == place.m_Block->size()
                   ? ConstIterator(place.m_Block + 1, 0)
                   : place;
    }

private:
    // A block is never empty. Full ones are halved.
    using Block = dynamic_array<Entry>;
    using Iterator = IteratorBase<Block*, Entry&>;
    using ConstIterator = IteratorBase<const Block*, const Entry&>;
    static constexpr size_t kBlockSize = 256;

    /// Returns the place where the cell is or belongs. That may be the end of a block.
    ConstIterator FindPlace(const int3_storage& cell) const
    {
        const Block* next =
            std::partition_point(m_Blocks.begin(), m_Blocks.end(),
                                 [&](const Block& block) { return !IsCellBefore(cell, block.front().cell); });
        if (next == m_Blocks.begin())
            return ConstIterator(next, 0);
        const Block& block = next[-1];
        const Entry* entry = std::partition_point(block.begin(), block.end(),
                                                  [&](const Entry& each) { return IsCellBefore(each.cell, cell); });
        return ConstIterator(&block, entry - block.begin());
    }
    bool IsAt(const ConstIterator& place, const int3_storage& cell) const
    {
        return place.m_Block < m_Blocks.end() && place.m_Index < place.m_Block->size() && place->cell == cell;
    }

    dynamic_array<Block> m_Blocks;
    size_t m_Size = 0;
    mutable uint32_t m_LastFound = 0; // as if all blocks were full; any thread may find
};

template <class T>
const T* CellMap<T>::Find(const int3_storage& cell) const
{
    // Most questions are about the same cell as the last one, or one beside it.
    const std::atomic_ref<uint32_t> last(m_LastFound);
    const size_t known = last.load(std::memory_order_relaxed), index = known % kBlockSize;
    ConstIterator place(m_Blocks.begin() + std::min(known / kBlockSize, m_Blocks.size()), index == 0 ? 0 : index - 1);
    for (int i = 0; i < 3 && !IsAt(place, cell); ++i)
        ++place.m_Index;
    if (!IsAt(place, cell))
        place = FindPlace(cell);
    if (!IsAt(place, cell))
        return nullptr;
    last.store(uint32_t((place.m_Block - m_Blocks.begin()) * kBlockSize + place.m_Index), std::memory_order_relaxed);
    return &place->value;
}

template <class T>
std::pair<T&, bool> CellMap<T>::Insert(const int3_storage& cell, T value)
{
    auto [constBlock, index] = FindPlace(cell);
    Block* block = const_cast<Block*>(constBlock);
    if (IsAt({block, index}, cell))
        return {(*block)[index].value, false};
    ++m_Size;
    if (m_Blocks.empty())
        block = &m_Blocks.emplace_back(m_Blocks.get_label());
    if (block->size() == kBlockSize)
    {
        // Filling a map in order thus leaves full blocks behind.
        const size_t half = index == kBlockSize && block == &m_Blocks.back() ? kBlockSize : kBlockSize / 2;
        block = m_Blocks.emplace(block + 1, m_Blocks.get_label()) - 1;
        block[1].reserve(kBlockSize);
        for (Entry* moved = block->begin() + half; moved < block->end(); ++moved)
            block[1].push_back(std::move(*moved));
        block->erase(block->begin() + half, block->end());
        if (index >= half)
        {
            ++block;
            index -= half;
        }
    }
    return {block->emplace(block->begin() + index, cell, std::move(value))->value, true};
}

template <class T>
bool CellMap<T>::Erase(const int3_storage& cell)
{
    const auto place = FindPlace(cell);
    if (!IsAt(place, cell))
        return false;
    --m_Size;
    Block* block = const_cast<Block*>(place.m_Block);
    block->erase(block->begin() + place.m_Index);
    if (block->empty())
        m_Blocks.erase(block);
    return true;
}

template <class T>
struct SerializeTraits<CellMap<T>> : MapSerializeTraits<CellMap<T>, int3_storage, T>
{
};

/// Cells, in their order.
struct NoCellValue
{
};
using CellSet = CellMap<NoCellValue>;
