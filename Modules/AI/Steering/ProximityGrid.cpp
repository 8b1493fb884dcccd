#include "Modules/AI/Steering/ProximityGrid.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{
constexpr int32_t kOutermost = 1 << 28;

/// Numbers that no cell has end at the outermost ones.
int32_t GetCell(float value)
{
    constexpr float kLimit = kOutermost;
    return value > -kLimit ? int32_t(std::floor(std::min(value, kLimit))) : -kOutermost;
}
} // namespace

ProximityGrid::ProximityGrid(int32_t capacity)
{
    m_Items.reserve(capacity + 1);
    m_ItemCells.reserve(capacity + 1);
    m_Entries.resize(8 * capacity);
    m_NewEntries.resize(8 * capacity);
    size_t bucketCount = 8;
    while (bucketCount < m_Entries.size())
        bucketCount *= 2;
    m_Buckets.resize(bucketCount / 2 + 1);
    Prepare(1, 1);
}

void ProximityGrid::Prepare(float cellSizeX, float cellSizeZ)
{
    m_InvCellSizeX = cellSizeX > 1 ? 1 / cellSizeX : 1;
    m_InvCellSizeZ = cellSizeZ > 1 ? 1 / cellSizeZ : 1;
    std::fill(m_Buckets.begin(), m_Buckets.end(), 0);
    m_EntryCount = 0;
    m_Bounds = {kOutermost, kOutermost, -kOutermost, -kOutermost};
    m_Items.assign(1, ProximityItem{.priority = -1});
    m_ItemCells.assign(1, Int4{});
}

ProximityGrid::Cells ProximityGrid::GetCells(const Vector2f& min, const Vector2f& max) const
{
    return {GetCell(min.x * m_InvCellSizeX), GetCell(min.y * m_InvCellSizeZ), GetCell(max.x * m_InvCellSizeX),
            GetCell(max.y * m_InvCellSizeZ)};
}

uint32_t ProximityGrid::GetBucket(int32_t x, int32_t y) const
{
    return (uint32_t(x) * 73856093 ^ uint32_t(y) * 19349663) & (m_Buckets.size() - 2);
}

void ProximityGrid::Insert(const ProximityItem& item, const Vector2f& min, const Vector2f& max)
{
    const uint32_t kind = DecodeCrowdKind(item.handle);
    if (kind != kCrowdHandleAgent && kind != kCrowdHandleObstacle)
    {
        LogError("CollectNeighbourObstacles. Unknown neighbour type %i", kind);
        return;
    }
    const Cells cells = GetCells(min, max);
    m_Bounds = {std::min(m_Bounds.minX, cells.minX), std::min(m_Bounds.minY, cells.minY),
                std::max(m_Bounds.maxX, cells.maxX), std::max(m_Bounds.maxY, cells.maxY)};
    const int32_t number = m_Items.size(), maxEntries = m_Entries.size();
    m_Items.push_back(item);
    m_ItemCells.push_back(Int4{cells.minX, cells.minY, -cells.maxX, -cells.maxY});
    for (int32_t y = cells.minY; y <= cells.maxY && m_EntryCount < maxEntries; ++y)
        for (int32_t x = cells.minX; x <= cells.maxX && m_EntryCount < maxEntries; ++x)
        {
            m_NewEntries[m_EntryCount++] = {number, x, y,
                                            (x == cells.minX ? kMinX : 0u) | (x == cells.maxX ? kMaxX : 0u) |
                                                (y == cells.minY ? kMinY : 0u) | (y == cells.maxY ? kMaxY : 0u)};
            ++m_Buckets[GetBucket(x, y) + 1];
        }
}

void ProximityGrid::Finish()
{
    // From how many there are to where each begins, and by filling them to where each ends.
    int32_t first = 0;
    for (size_t i = 1; i < m_Buckets.size(); ++i)
        first += std::exchange(m_Buckets[i], first);
    for (int32_t i = 0; i < m_EntryCount; ++i)
        m_Entries[m_Buckets[GetBucket(m_NewEntries[i].x, m_NewEntries[i].y) + 1]++] = m_NewEntries[i];
}

int32_t ProximityGrid::QueryItems(const Vector2f& min, const Vector2f& max, int32_t* items, int32_t maxItems) const
{
    Cells cells = GetCells(min, max);
    cells = {std::max(cells.minX, m_Bounds.minX), std::max(cells.minY, m_Bounds.minY),
             std::min(cells.maxX, m_Bounds.maxX), std::min(cells.maxY, m_Bounds.maxY)};
    if (cells.minX > cells.maxX || cells.minY > cells.maxY)
        return 0;
    const int64_t width = int64_t(cells.maxX) - cells.minX + 1, depth = int64_t(cells.maxY) - cells.minY + 1;
    int32_t count = 0;

    // Where there are many cells most are empty. It takes less time to look at every item than at an eighth of as many
    // cells.
    const int32_t itemCount = m_Items.size();
    if (width * depth > itemCount / 8)
    {
        const Int4 last{cells.maxX, cells.maxY, -cells.minX, -cells.minY};
        int32_t i = 1;
        for (; i < itemCount && count < maxItems; ++i)
        {
            items[count] = i;
            count += GetSetLanes(m_ItemCells[i] > last) == 0;
        }
        if (i == itemCount)
            return count;
        count = 0; // too many
    }

    // In a spiral, from the middle outwards.
    const int32_t middleX = (cells.minX + cells.maxX) / 2, middleY = (cells.minY + cells.maxY) / 2;
    constexpr int32_t kMaxSide = 65;
    const int32_t side = int32_t(std::min<int64_t>(std::max(width, depth), kMaxSide)) | 1;
    int32_t dx = 0, dy = 0, stepX = 0, stepY = -1;
    for (int32_t i = 0; i < side * side; ++i)
    {
        const int32_t x = middleX + dx, y = middleY + dy;
        if (x >= cells.minX && x <= cells.maxX && y >= cells.minY && y <= cells.maxY)
        {
            const auto ends = int32_t(GetNearEnds(dx, dy));
            const Int4 compared{0, -1, -1, ends}, wanted{0, x, y, ends};
            const uint32_t bucket = GetBucket(x, y);
            for (int32_t n = m_Buckets[bucket]; n < m_Buckets[bucket + 1]; ++n)
            {
                if (count == maxItems)
                    return count;
                const Int4 entry = std::bit_cast<Int4>(m_Entries[n]);
                items[count] = entry[0];
                count += GetSetLanes((entry & compared) == wanted) == 15;
            }
        }
        if (dx == dy || (dx < 0 && dx == -dy) || (dx > 0 && dx == 1 - dy))
        {
            const int32_t previous = stepX;
            stepX = -stepY;
            stepY = previous;
        }
        dx += stepX;
        dy += stepY;
    }

    // Farther out there are more cells than entries.
    if (std::max(width, depth) > kMaxSide)
        for (int32_t n = 0; n < m_EntryCount && count < maxItems; ++n)
        {
            const Entry& entry = m_Entries[n];
            const int32_t x = entry.x - middleX, y = entry.y - middleY;
            const bool wasVisited = std::max(std::abs(x), std::abs(y)) <= kMaxSide / 2;
            const uint32_t ends = GetNearEnds(x, y);
            if (!wasVisited && entry.x >= cells.minX && entry.x <= cells.maxX && entry.y >= cells.minY &&
                entry.y <= cells.maxY && (entry.ends & ends) == ends)
                items[count++] = entry.item;
        }
    return count;
}
