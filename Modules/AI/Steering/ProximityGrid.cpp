#include "Modules/AI/Steering/ProximityGrid.h"

#include <algorithm>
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
    m_Items.resize(8 * capacity);
    m_NewItems.resize(8 * capacity);
    size_t bucketCount = 8;
    while (bucketCount < m_Items.size())
        bucketCount *= 2;
    m_Buckets.resize(bucketCount / 2 + 1);
    Prepare(1, 1);
}

void ProximityGrid::Prepare(float cellSizeX, float cellSizeZ)
{
    m_InvCellSizeX = cellSizeX > 1 ? 1 / cellSizeX : 1;
    m_InvCellSizeZ = cellSizeZ > 1 ? 1 / cellSizeZ : 1;
    std::fill(m_Buckets.begin(), m_Buckets.end(), 0);
    m_ItemCount = 0;
    m_Bounds = {kOutermost, kOutermost, -kOutermost, -kOutermost};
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

void ProximityGrid::Insert(CrowdHandle handle, const Vector2f& min, const Vector2f& max)
{
    const Cells cells = GetCells(min, max);
    m_Bounds = {std::min(m_Bounds.minX, cells.minX), std::min(m_Bounds.minY, cells.minY),
                std::max(m_Bounds.maxX, cells.maxX), std::max(m_Bounds.maxY, cells.maxY)};
    const int32_t maxItems = m_Items.size();
    for (int32_t y = cells.minY; y <= cells.maxY && m_ItemCount < maxItems; ++y)
        for (int32_t x = cells.minX; x <= cells.maxX && m_ItemCount < maxItems; ++x)
        {
            m_NewItems[m_ItemCount++] = {handle, x, y,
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
    for (int32_t i = 0; i < m_ItemCount; ++i)
        m_Items[m_Buckets[GetBucket(m_NewItems[i].x, m_NewItems[i].y) + 1]++] = m_NewItems[i];
}

int32_t ProximityGrid::QueryItems(const Vector2f& min, const Vector2f& max, CrowdHandle* handles,
                                  int32_t maxHandles) const
{
    Cells cells = GetCells(min, max);
    cells = {std::max(cells.minX, m_Bounds.minX), std::max(cells.minY, m_Bounds.minY),
             std::min(cells.maxX, m_Bounds.maxX), std::min(cells.maxY, m_Bounds.maxY)};
    if (cells.minX > cells.maxX || cells.minY > cells.maxY)
        return 0;

    const int32_t middleX = (cells.minX + cells.maxX) / 2, middleY = (cells.minY + cells.maxY) / 2;
    int32_t count = 0;

    // In a spiral, from the middle outwards.
    constexpr int32_t kMaxSide = 65;
    const int64_t width = int64_t(cells.maxX) - cells.minX + 1, depth = int64_t(cells.maxY) - cells.minY + 1;
    const int32_t side = int32_t(std::min<int64_t>(std::max(width, depth), kMaxSide)) | 1;
    int32_t dx = 0, dy = 0, stepX = 0, stepY = -1;
    for (int32_t i = 0; i < side * side; ++i)
    {
        const int32_t x = middleX + dx, y = middleY + dy;
        if (x >= cells.minX && x <= cells.maxX && y >= cells.minY && y <= cells.maxY)
        {
            const uint32_t ends = GetNearEnds(dx, dy);
            const uint32_t bucket = GetBucket(x, y);
            for (int32_t n = m_Buckets[bucket]; n < m_Buckets[bucket + 1]; ++n)
            {
                const Item& item = m_Items[n];
                if (item.x != x || item.y != y || (item.ends & ends) != ends)
                    continue;
                if (count == maxHandles)
                    return count;
                handles[count++] = item.handle;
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

    // Farther out there are more cells than items.
    if (std::max(width, depth) > kMaxSide)
        for (int32_t n = 0; n < m_ItemCount && count < maxHandles; ++n)
        {
            const Item& item = m_Items[n];
            const int32_t x = item.x - middleX, y = item.y - middleY;
            const bool wasVisited = std::max(std::abs(x), std::abs(y)) <= kMaxSide / 2;
            const uint32_t ends = GetNearEnds(x, y);
            if (!wasVisited && item.x >= cells.minX && item.x <= cells.maxX && item.y >= cells.minY &&
                item.y <= cells.maxY && (item.ends & ends) == ends)
                handles[count++] = item.handle;
        }
    return count;
}
