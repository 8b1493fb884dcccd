#pragma once

#include "Modules/AI/Crowd/CrowdManager.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Vector2f.h"

/// The data of an agent or an obstacle that others need to get past it.
struct ProximityItem
{
    Vector3f position;
    float radius;
    float speed;
    int32_t priority; ///< agents with a higher priority ignore this item
    CrowdHandle handle;
};
static_assert(sizeof(ProximityItem) == 2 * sizeof(Float4));

inline ProximityItem GetProximityItem(const CrowdAgent& agent, uint32_t index)
{
    return {.position = agent.m_Position,
            .radius = agent.m_Params.m_Radius,
            .speed = Magnitude(agent.m_Velocity),
            .priority = agent.m_Params.m_Priority,
            .handle = EncodeCrowdHandle(kCrowdHandleAgent, index, agent.m_Salt)};
}

/// Agents and obstacles by the squares of ground that they will cover soon. Filled once in a frame; then any thread may
/// ask what is near a place:
///
///     grid.Prepare(averageWidth, averageDepth);
///     grid.Insert(item, min, max);
///     grid.Finish();
///     int32_t count = grid.QueryItems(min, max, items, maxItems);
///     grid.GetItem(items[0]).position ...
///
/// Squares are found by a hash, so that the world may have any size. Corners are x and z.
class ProximityGrid
{
public:
    /// Nobody: fills up groups of four that are looked at together. Agents ignore it.
    static constexpr int32_t kNoItem = 0;

    /// Makes a grid with room for so many agents and obstacles.
    explicit ProximityGrid(int32_t capacity);

    /// Empties the grid. A square is as large as what it will hold, and at least 1 m.
    void Prepare(float cellSizeX, float cellSizeZ);
    /// Adds an item. Large ones may be missing from some of their squares when the grid is full: there are 8 squares
    /// for each agent and obstacle.
    void Insert(const ProximityItem& item, const Vector2f& min, const Vector2f& max);
    void Finish();

    struct Cells
    {
        bool operator==(const Cells&) const = default;
        int32_t minX, minY, maxX, maxY;
    };
    /// The cells that a box touches, as far as there may be somebody in them.
    Cells GetNearCells(const Vector2f& min, const Vector2f& max) const;

    /// Lists the items of some cells, each once. When there are too many, it takes those nearest to the middle.
    int32_t QueryItems(const Cells& cells, int32_t* items, int32_t maxItems) const;
    int32_t QueryItems(const Vector2f& min, const Vector2f& max, int32_t* items, int32_t maxItems) const
    {
        return QueryItems(GetNearCells(min, max), items, maxItems);
    }
    const ProximityItem& GetItem(int32_t item) const { return m_Items[item]; }

private:
    struct Cell
    {
        int32_t x, y;
        int32_t next; // the next cell in the same bucket
        int32_t end;  // where its entries end; they begin where those of the cell before it end
    };
    struct Entry
    {
        int32_t item;
        uint32_t ends; // the sides on which the item's area ends in this cell
    };
    struct NewEntry
    {
        int32_t cell;
        Entry entry;
    };
    static constexpr uint32_t kMinX = 1, kMaxX = 2, kMinY = 4, kMaxY = 8;
    static constexpr int64_t kMostCells = 64; // what would cover more is a wide item

    Cells GetCells(const Vector2f& min, const Vector2f& max) const;
    uint32_t GetBucket(int32_t x, int32_t y) const;
    /// Finds a cell. Returns 0 when nobody is there.
    int32_t FindCell(int32_t x, int32_t y) const;
    int32_t FindOrAddCell(int32_t x, int32_t y);
    /// An item that covers several cells is found only in the cell that is nearest to the middle. Returns the sides on
    /// which the item's area ends there.
    static uint32_t GetNearEnds(int32_t dx, int32_t dy)
    {
        return (dx < 0 ? kMaxX : dx > 0 ? kMinX : 0u) | (dy < 0 ? kMaxY : dy > 0 ? kMinY : 0u);
    }
    /// Adds the items of a cell that lies so far from the middle. Returns how many there are now.
    int32_t AppendItems(int32_t cell, int32_t dx, int32_t dy, int32_t* items, int32_t count, int32_t maxItems) const;

    dynamic_array<ProximityItem> m_Items{kMemAI};
    dynamic_array<Int4> m_ItemCells{kMemAI};    // the first cell, and the last one negated
    dynamic_array<int32_t> m_WideItems{kMemAI}; // stand in no cell: each search looks at them
    dynamic_array<int32_t> m_Buckets{kMemAI};   // the last cell of each bucket. A power of two
    dynamic_array<Cell> m_Cells{kMemAI};        // the first one stands for no cell
    dynamic_array<NewEntry> m_NewEntries{kMemAI};
    dynamic_array<Entry> m_Entries{kMemAI}; // the entries, sorted by cell
    float m_InvCellSizeX = 1;
    float m_InvCellSizeZ = 1;
    Cells m_Bounds;
};
