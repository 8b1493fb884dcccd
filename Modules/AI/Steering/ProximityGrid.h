#pragma once

#include "Modules/AI/Crowd/CrowdManager.h"
#include "Runtime/Math/Vector2f.h"

/// Agents and obstacles by the squares of ground that they will cover soon. Filled once in a frame; then any thread may
/// ask what is near a place:
///
///     grid.Prepare(averageWidth, averageDepth);
///     grid.Insert(handle, min, max);
///     grid.Finish();
///     int32_t count = grid.QueryItems(min, max, handles, maxHandles);
///
/// Squares are found by a hash, so that the world may be as wide as it likes. Corners are x and z.
class ProximityGrid
{
public:
    /// For so many agents and obstacles.
    explicit ProximityGrid(int32_t capacity);

    /// Empties it. A square is as large as what it will hold, and at least 1 m.
    void Prepare(float cellSizeX, float cellSizeZ);
    /// Does nothing when it is full: 8 squares for each agent and obstacle.
    void Insert(CrowdHandle handle, const Vector2f& min, const Vector2f& max);
    void Finish();
    /// Each once, those nearest to the middle first.
    int32_t QueryItems(const Vector2f& min, const Vector2f& max, CrowdHandle* handles, int32_t maxHandles) const;

private:
    struct Cells
    {
        int32_t minX, minY, maxX, maxY;
    };
    struct Item
    {
        CrowdHandle handle;
        int32_t x, y;
        uint32_t ends; // where what it stands for ends, of all the cells that it covers
    };
    static constexpr uint32_t kMinX = 1, kMaxX = 2, kMinY = 4, kMaxY = 8;

    Cells GetCells(const Vector2f& min, const Vector2f& max) const;
    uint32_t GetBucket(int32_t x, int32_t y) const;
    /// What covers several cells is found in the one that is nearest to the middle, and in no other. There it has these
    /// ends.
    static uint32_t GetNearEnds(int32_t dx, int32_t dy)
    {
        return (dx < 0 ? kMaxX : dx > 0 ? kMinX : 0u) | (dy < 0 ? kMaxY : dy > 0 ? kMinY : 0u);
    }

    int32_t m_ItemCount = 0;
    dynamic_array<Item> m_NewItems{kMemAI};
    dynamic_array<Item> m_Items{kMemAI};      // the same, bucket by bucket
    dynamic_array<int32_t> m_Buckets{kMemAI}; // where each ends. As many as a power of two, and a 0 in front
    float m_InvCellSizeX = 1;
    float m_InvCellSizeZ = 1;
    Cells m_Bounds;
};
