/*
 * Answers which agents and obstacles lie near a box of ground by sorting them into hashed cells.
 * Insert numbers each item, notes its range of cells and writes an entry for each cell, while the
 * cells merely count their entries. Finish turns these counts into ranges of one array, which
 * QueryItems reads, so a search before Finish would take counts for positions. Prepare starts anew
 * and makes earlier item numbers void. Items that cover too many cells go into a list of their
 * own.
 */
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
    // NaN fails the comparison and ends at -kOutermost. Large numbers are cut before the cast,
    // which is undefined for a float that does not fit. The limit also leaves room in 32 bits to
    // add two cells.
    return value > -kLimit ? int32_t(std::floor(std::min(value, kLimit))) : -kOutermost;
}
} // namespace

ProximityGrid::ProximityGrid(int32_t capacity)
{
    m_Items.reserve(capacity + 1);
    m_ItemCells.reserve(capacity + 1);
    m_Cells.reserve(8 * capacity + 1);
    // Insert stops when this is full, so the capacity is a limit here and not just a saving of
    // time.
    m_NewEntries.reserve(8 * capacity);
    m_Entries.reserve(8 * capacity);
    // GetBucket masks with the size less one, which works only for powers of two. For 200 items
    // this ends at 1024.
    size_t bucketCount = 4;
    while (bucketCount < 4 * size_t(capacity))
        bucketCount *= 2;
    m_Buckets.resize(bucketCount);
    Prepare(1, 1);
}

void ProximityGrid::Prepare(float cellSizeX, float cellSizeZ)
{
    m_InvCellSizeX = cellSizeX > 1 ? 1 / cellSizeX : 1;
    m_InvCellSizeZ = cellSizeZ > 1 ? 1 / cellSizeZ : 1;
    std::fill(m_Buckets.begin(), m_Buckets.end(), 0);
    m_Cells.assign(1, Cell{});
    m_NewEntries.clear();
    m_Entries.clear();
    // Inside out, so that the first item sets all four sides and a search of an empty grid gets a
    // box that QueryItems turns down.
    m_Bounds = {kOutermost, kOutermost, -kOutermost, -kOutermost};
    m_Items.assign(1, ProximityItem{.priority = -1});
    m_ItemCells.assign(1, Int4{});
    m_WideItems.clear();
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

int32_t ProximityGrid::FindCell(int32_t x, int32_t y) const
{
    int32_t cell = m_Buckets[GetBucket(x, y)];
    // Different cells may share a bucket, so the coordinates decide. Index 0 ends the chain.
    while (cell != 0 && (m_Cells[cell].x != x || m_Cells[cell].y != y))
        cell = m_Cells[cell].next;
    return cell;
}

int32_t ProximityGrid::FindOrAddCell(int32_t x, int32_t y)
{
    if (const int32_t cell = FindCell(x, y))
        return cell;
    // The new cell goes to the front of the chain and takes the old front as its next. The
    // reference stays valid because only m_Cells grows.
    int32_t& last = m_Buckets[GetBucket(x, y)];
    m_Cells.push_back({x, y, last, 0});
    return last = int32_t(m_Cells.size()) - 1;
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
    const int32_t number = m_Items.size();
    m_Items.push_back(item);
    m_ItemCells.push_back(Int4{cells.minX, cells.minY, -cells.maxX, -cells.maxY});
    // In 64 bits, since an item over the whole range is 2^29 + 1 cells wide. An area of 8 by 8
    // cells still goes into the grid, 9 by 8 makes a wide item.
    const int64_t width = int64_t(cells.maxX) - cells.minX + 1, depth = int64_t(cells.maxY) - cells.minY + 1;
    if (width * depth > kMostCells)
        return m_WideItems.push_back(number);
    for (int32_t y = cells.minY; y <= cells.maxY; ++y)
        for (int32_t x = cells.minX; x <= cells.maxX; ++x)
        {
            // The item keeps its number and its range, so a search that looks at every item still
            // finds it.
            if (m_NewEntries.size() == m_NewEntries.capacity())
                return;
            const uint32_t ends = (x == cells.minX ? kMinX : 0u) | (x == cells.maxX ? kMaxX : 0u) |
                                  (y == cells.minY ? kMinY : 0u) | (y == cells.maxY ? kMaxY : 0u);
            const int32_t cell = FindOrAddCell(x, y);
            ++m_Cells[cell].end;
            m_NewEntries.push_back({cell, {number, ends}});
        }
}

void ProximityGrid::Finish()
{
    // From how many there are to where each begins, and by filling them to where each ends.
    int32_t first = 0;
    // Counts of 0, 2 and 3 become 0, 0 and 2 here, and 0, 2 and 5 once the entries are in. A
    // second call would take those ends for counts.
    for (Cell& cell : m_Cells)
        first += std::exchange(cell.end, first);
    m_Entries.resize_uninitialized(m_NewEntries.size());
    for (const NewEntry& added : m_NewEntries)
        m_Entries[m_Cells[added.cell].end++] = added.entry;
}

int32_t ProximityGrid::AppendItems(int32_t cell, int32_t dx, int32_t dy, int32_t* items, int32_t count,
                                   int32_t maxItems) const
{
    const uint32_t ends = GetNearEnds(dx, dy);
    const Entry* entry = m_Entries.data() + m_Cells[cell - 1].end;
    const Entry* const end = m_Entries.data() + m_Cells[cell].end;
    if (ends == 0) // the one in the middle, where all of them count
        for (; entry != end && count < maxItems; ++entry)
            items[count++] = entry->item;
    // Writes first and counts afterwards, so the next item overwrites one that is not wanted. If
    // an item covers 3 to 5 in x and the middle is 2, dx > 0 asks for kMinX, which only cell 3
    // has.
    for (; entry != end && count < maxItems; ++entry)
    {
        items[count] = entry->item;
        count += (entry->ends & ends) == ends;
    }
    return count;
}

ProximityGrid::Cells ProximityGrid::GetNearCells(const Vector2f& min, const Vector2f& max) const
{
    const Cells cells = GetCells(min, max);
    return {std::max(cells.minX, m_Bounds.minX), std::max(cells.minY, m_Bounds.minY),
            std::min(cells.maxX, m_Bounds.maxX), std::min(cells.maxY, m_Bounds.maxY)};
}

int32_t ProximityGrid::QueryItems(const Cells& cells, int32_t* items, int32_t maxItems) const
{
    if (cells.minX > cells.maxX || cells.minY > cells.maxY)
        return 0;
    const int64_t width = int64_t(cells.maxX) - cells.minX + 1, depth = int64_t(cells.maxY) - cells.minY + 1;
    const Int4 last{cells.maxX, cells.maxY, -cells.minX, -cells.minY};
    // A lane is set where the item begins after the last cell or, thanks to the negated corners,
    // ends before the first. With no lane set the two ranges overlap.
    const auto isNear = [&](int32_t item) { return GetSetLanes(m_ItemCells[item] > last) == 0; };
    int32_t count = 0;

    // Where there are many cells most are empty. It takes less time to look at every item than at an eighth of as many
    // cells.
    const int32_t itemCount = m_Items.size();
    // With 200 items and item 0 this is 201 / 8 = 25: a search of 5 by 5 cells goes by cells, one
    // of 6 by 5 looks at every item.
    if (width * depth > itemCount / 8)
    {
        int32_t i = 1;
        for (; i < itemCount && count < maxItems; ++i)
        {
            items[count] = i;
            count += isNear(i);
        }
        // Also true when the very last item took the last place, as nothing was left out then.
        // Otherwise the list holds the earliest items instead of the nearest, and is begun again.
        if (i == itemCount)
            return count;
        count = 0; // too many
    }
    // These come first, so that a crowd in the cells cannot use up their places.
    for (size_t i = 0; i < m_WideItems.size() && count < maxItems; ++i)
        if (isNear(m_WideItems[i]))
            items[count++] = m_WideItems[i];

    // In a spiral, from the middle outwards.
    const int32_t middleX = (cells.minX + cells.maxX) / 2, middleY = (cells.minY + cells.maxY) / 2;
    constexpr int32_t kMaxSide = 65;
    // Odd, so that the square reaches equally far to all sides of the middle. For cells 0 to 3 the
    // middle is 1, and a side of 5 covers -1 to 3.
    const int32_t side = int32_t(std::min<int64_t>(std::max(width, depth), kMaxSide)) | 1;
    int32_t dx = 0, dy = 0, stepX = 0, stepY = -1;
    for (int32_t i = 0; i < side * side; ++i)
    {
        const int32_t x = middleX + dx, y = middleY + dy;
        if (x >= cells.minX && x <= cells.maxX && y >= cells.minY && y <= cells.maxY)
        {
            if (const int32_t cell = FindCell(x, y))
                count = AppendItems(cell, dx, dy, items, count, maxItems);
            if (count == maxItems)
                return count;
        }
        // The corners, where the step turns: (0, 0), (1, 0), (1, 1), (-1, 1), (-1, -1), (2, -1).
        // The 1 - dy makes each ring run one cell farther, into the next ring.
        if (dx == dy || (dx < 0 && dx == -dy) || (dx > 0 && dx == 1 - dy))
        {
            const int32_t previous = stepX;
            stepX = -stepY;
            stepY = previous;
        }
        dx += stepX;
        dy += stepY;
    }

    // Farther out most are empty.
    if (std::max(width, depth) > kMaxSide)
        for (int32_t i = 1; i < int32_t(m_Cells.size()); ++i)
        {
            const Cell& cell = m_Cells[i];
            dx = cell.x - middleX;
            dy = cell.y - middleY;
            // The spiral went 32 cells to each side. Taking those cells again would list their
            // items twice.
            const bool wasVisited = std::max(std::abs(dx), std::abs(dy)) <= kMaxSide / 2;
            if (!wasVisited && cell.x >= cells.minX && cell.x <= cells.maxX && cell.y >= cells.minY &&
                cell.y <= cells.maxY)
                count = AppendItems(i, dx, dy, items, count, maxItems);
        }
    return count;
}
