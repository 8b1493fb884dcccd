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
    size_t bucketCount = 8;
    while (bucketCount < m_Items.size())
        bucketCount *= 2;
    m_Buckets.resize(bucketCount / 2);
    Prepare(1, 1);
}

void ProximityGrid::Prepare(float cellSizeX, float cellSizeZ)
{
    m_InvCellSizeX = cellSizeX > 1 ? 1 / cellSizeX : 1;
    m_InvCellSizeZ = cellSizeZ > 1 ? 1 / cellSizeZ : 1;
    std::fill(m_Buckets.begin(), m_Buckets.end(), -1);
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
    return (uint32_t(x) * 73856093 ^ uint32_t(y) * 19349663) & (m_Buckets.size() - 1);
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
            int32_t& first = m_Buckets[GetBucket(x, y)];
            m_Items[m_ItemCount] = {handle, first, x, y};
            first = m_ItemCount++;
        }
}

int32_t ProximityGrid::QueryItems(const Vector2f& min, const Vector2f& max, CrowdHandle* handles,
                                  int32_t maxHandles) const
{
    Cells cells = GetCells(min, max);
    cells = {std::max(cells.minX, m_Bounds.minX), std::max(cells.minY, m_Bounds.minY),
             std::min(cells.maxX, m_Bounds.maxX), std::min(cells.maxY, m_Bounds.maxY)};
    if (cells.minX > cells.maxX || cells.minY > cells.maxY)
        return 0;

    int32_t count = 0;
    const auto collect = [&](int32_t x, int32_t y)
    {
        for (int32_t i = m_Buckets[GetBucket(x, y)]; i != -1 && count < maxHandles; i = m_Items[i].next)
            if (m_Items[i].x == x && m_Items[i].y == y &&
                std::find(handles, handles + count, m_Items[i].handle) == handles + count)
                handles[count++] = m_Items[i].handle;
    };

    // More cells than items: something is very fast, or far away. Then the items themselves are the shorter way.
    const int64_t width = int64_t(cells.maxX) - cells.minX + 1, depth = int64_t(cells.maxY) - cells.minY + 1;
    const int64_t side = std::max(width, depth) | 1;
    if (side > 64 && side * side > m_ItemCount)
    {
        for (int32_t i = 0; i < m_ItemCount && count < maxHandles; ++i)
        {
            const Item& item = m_Items[i];
            if (item.x >= cells.minX && item.x <= cells.maxX && item.y >= cells.minY && item.y <= cells.maxY &&
                std::find(handles, handles + count, item.handle) == handles + count)
                handles[count++] = item.handle;
        }
        return count;
    }

    // In a spiral, from the middle outwards.
    const int32_t middleX = (cells.minX + cells.maxX) / 2, middleY = (cells.minY + cells.maxY) / 2;
    int32_t dx = 0, dy = 0, stepX = 0, stepY = -1;
    for (int64_t i = 0; i < side * side && count < maxHandles; ++i)
    {
        const int32_t x = middleX + dx, y = middleY + dy;
        if (x >= cells.minX && x <= cells.maxX && y >= cells.minY && y <= cells.maxY)
            collect(x, y);
        if (dx == dy || (dx < 0 && dx == -dy) || (dx > 0 && dx == 1 - dy))
        {
            const int32_t previous = stepX;
            stepX = -stepY;
            stepY = previous;
        }
        dx += stepX;
        dy += stepY;
    }
    return count;
}
