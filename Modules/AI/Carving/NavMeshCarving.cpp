/*
 * Keeps the holes of obstacles in the tiles up to date. Prepare finds the tiles that changes
 * touch, ScheduleCarving carves them in jobs, and ApplyCarveResults waits for the jobs and hands
 * the new tiles to the manager. They share m_Tiles, which must stay untouched while jobs run. Two
 * lists drive the choice: changed bounds say where shapes are now, dirty bounds where they were,
 * so that old holes get closed.
 */
#include "Modules/AI/Carving/NavMeshCarving.h"

#include "Modules/AI/Carving/CarveNavMeshTile.h"
#include "Modules/AI/Components/NavMeshObstacle.h"
#include "Modules/AI/Data/NavMeshData.h"
#include "Modules/AI/World/NavMeshManager.h"

#include <algorithm>
#include <cmath>

NavMeshCarving::~NavMeshCarving()
{
    // Jobs write into m_Tiles, so they must end before it is freed.
    SyncFence(m_Fence);
    FreeResults();
}

// Frees what wasn't handed to the manager. No job may be running.
void NavMeshCarving::FreeResults()
{
    for (CarveTile& tile : m_Tiles)
        FreeWithLabel(tile.m_Data, kMemAI);
    m_Tiles.clear();
}

// The handle is an index into m_Obstacles and stays valid until RemoveObstacle, as slots are
// reused but never erased. The obstacle is kept by pointer, so it must be removed before it dies.
int32_t NavMeshCarving::AddObstacle(const NavMeshObstacle& obstacle)
{
    int32_t handle = m_Obstacles.size();
    if (m_FreeSlots.empty())
    {
        m_Obstacles.emplace_back();
    }
    else
    {
        handle = m_FreeSlots.back();
        m_FreeSlots.pop_back();
    }
    // Replaces the whole slot. A shape left from the slot's last obstacle would otherwise count as
    // this one's old place.
    m_Obstacles[handle] = {.m_Obstacle = &obstacle};
    return handle;
}

void NavMeshCarving::RemoveObstacle(int32_t& handle)
{
    CarveObstacle& slot = m_Obstacles[handle];
    slot.m_Obstacle = nullptr;
    // The hole must be closed where the shape was last read. Empty bounds have left none.
    if (!slot.m_Shape.m_Bounds.IsEmpty())
        m_DirtyBounds.push_back(slot.m_Shape.m_Bounds);
    m_FreeSlots.push_back(handle);
    handle = -1;
}

// A surface's new tiles have no holes yet, so they must be checked against all obstacles, even
// those that haven't changed.
void NavMeshCarving::AddSurface(int32_t surfaceId)
{
    if (!contains(m_AddedSurfaces, surfaceId))
        m_AddedSurfaces.push_back(surfaceId);
}

void NavMeshCarving::Prepare()
{
    ApplyCarveResults(); // normally there are no results left, but any would be lost
    // Free slots stay in m_Obstacles, so this holds only until the first obstacle is added. Added
    // surfaces stay listed until then.
    if (m_Obstacles.empty() && m_DirtyBounds.empty())
        return;
    // Must come before the next check, as it can add to m_DirtyBounds.
    const dynamic_array<MinMaxAABB> changedBounds = ReadChangedObstacles();
    if (changedBounds.empty() && m_DirtyBounds.empty() && m_AddedSurfaces.empty())
        return;
    CollectTiles(changedBounds);
    m_AddedSurfaces.clear();
    m_DirtyBounds.clear();
}

dynamic_array<MinMaxAABB> NavMeshCarving::ReadChangedObstacles()
{
    dynamic_array<MinMaxAABB> changedBounds(kMemTempAlloc);
    for (CarveObstacle& slot : m_Obstacles)
    {
        if (!slot.m_Obstacle || slot.m_Version == slot.m_Obstacle->GetCarveVersion())
            continue;
        slot.m_Version = slot.m_Obstacle->GetCarveVersion();
        // The old place must be noted before the new shape overwrites it.
        if (!slot.m_Shape.m_Bounds.IsEmpty())
            m_DirtyBounds.push_back(slot.m_Shape.m_Bounds);
        slot.m_Shape = slot.m_Obstacle->GetCarveShape();
        // One test for all axes: an infinite or NaN side makes the length so, too.
        if (!std::isfinite(Magnitude(slot.m_Shape.m_Bounds.m_Max - slot.m_Shape.m_Bounds.m_Min)))
            slot.m_Shape.m_Bounds = MinMaxAABB(); // the shape is nowhere
        changedBounds.push_back(slot.m_Shape.m_Bounds);
    }
    return changedBounds;
}

void NavMeshCarving::CollectTiles(const dynamic_array<MinMaxAABB>& changedBounds)
{
    const NavMeshManager& manager = GetNavMeshManager();
    dynamic_array<TileBoundsEntry> tiles(kMemTempAlloc);
    manager.CollectTileBounds(tiles);
    int32_t surfaceId = 0;
    bool isNew = false;
    Vector3f position;
    Quaternionf rotation;
    Matrix4x4f matrix;
    for (TileBoundsEntry& tile : tiles)
    {
        const NavMeshBuildSettings& settings = manager.GetSurfaceBuildSettings(tile.surfaceId);
        // A little over the square root of 2: a corner that grows by the radius along both axes
        // moves that far. A radius of 0.5 gives 0.7075.
        const float reach = settings.agentRadius * 1.415F;
        tile.bounds.m_Min -= Vector3f(reach, 0, reach);
        // Upwards by the agent's height, as a shape that hangs lower than that above the ground is
        // in the agent's way.
        tile.bounds.m_Max += Vector3f(reach, settings.agentHeight, reach);
        // The transform is fetched when the surface changes, so tiles of one surface are best
        // listed together.
        if (surfaceId != tile.surfaceId)
        {
            surfaceId = tile.surfaceId;
            manager.GetNavMesh()->GetSurfaceTransform(surfaceId, position, rotation);
            matrix.SetTR(position, rotation);
            isNew = contains(m_AddedSurfaces, surfaceId);
        }
        const MinMaxAABB bounds = TransformMinMaxAABBCorners(tile.bounds, matrix);
        const auto meetsTile = [&](const MinMaxAABB& other) { return IntersectMinMaxAABB(other, bounds); };
        // Tiles of an added surface are as baked and have no old hole to close.
        const bool isDirty = !isNew && std::any_of(m_DirtyBounds.begin(), m_DirtyBounds.end(), meetsTile);
        if (!isNew && !isDirty && !std::any_of(changedBounds.begin(), changedBounds.end(), meetsTile))
            continue;
        CarveTile carved{tile.surfaceId, tile.tileIndex, position, rotation};
        // Takes the unchanged obstacles, too. A tile is carved anew from its baked data, so a
        // shape left out here would lose its hole.
        for (const CarveObstacle& slot : m_Obstacles)
            if (slot.m_Obstacle && meetsTile(slot.m_Shape.m_Bounds))
                carved.m_Shapes.push_back(slot.m_Shape);
        if (isDirty || !carved.m_Shapes.empty()) // without shapes it is restored
            m_Tiles.push_back(std::move(carved));
    }
}

void NavMeshCarving::ScheduleCarving()
{
    // The jobs get a bare pointer into m_Tiles, so nothing may be added to it or removed before
    // m_Fence is synced.
    if (!m_Tiles.empty())
        ScheduleJobForEach(m_Fence, &CarveTileJob, m_Tiles.data(), m_Tiles.size());
}

/// Sorts the shapes, so that a tile doesn't depend on which of them came first.
static bool CompareCarveShapes(const NavMeshCarveShape& a, const NavMeshCarveShape& b)
{
    return a.m_Center.x != b.m_Center.x   ? a.m_Center.x < b.m_Center.x
           : a.m_Center.z != b.m_Center.z ? a.m_Center.z < b.m_Center.z
           : a.m_Center.y != b.m_Center.y ? a.m_Center.y < b.m_Center.y
                                          : SqrMagnitude(a.m_Extents) > SqrMagnitude(b.m_Extents);
}

// Writes to its own tile alone and otherwise reads from the manager, so jobs don't disturb each
// other. The baked tile must stay in the manager until they are done.
void NavMeshCarving::CarveTileJob(void* userData, uint32_t index)
{
    CarveTile& tile = static_cast<CarveTile*>(userData)[index];
    const NavMeshManager& manager = GetNavMeshManager();
    const NavMeshTileData& baked = *manager.GetTileData(tile.m_SurfaceId, tile.m_TileIndex);
    const NavMeshBuildSettings& settings = manager.GetSurfaceBuildSettings(tile.m_SurfaceId);
    std::sort(tile.m_Shapes.begin(), tile.m_Shapes.end(), &CompareCarveShapes);
    // Starts from the baked data, not from the tile in use, so holes don't add up over time. The
    // tolerance follows the cell size: 0.16 gives 0.0025.
    tile.m_Status =
        CarveNavMeshTile(tile.m_Data, tile.m_DataSize, baked.m_MeshData.data(), tile.m_Shapes, tile.m_SurfacePosition,
                         tile.m_SurfaceRotation, settings.agentHeight, settings.agentRadius, settings.cellSize / 64);
}

void NavMeshCarving::ApplyCarveResults()
{
    // Status and data are complete only after this.
    SyncFence(m_Fence);
    NavMeshManager& manager = GetNavMeshManager();
    for (CarveTile& tile : m_Tiles)
    {
        if (tile.m_Status == kCarveResultRestore)
        {
            manager.RestoreBakedTile(tile.m_SurfaceId, tile.m_TileIndex);
            continue;
        }
        // Also for a result without data, where the tile just goes.
        manager.RemoveTileAt(tile.m_SurfaceId, tile.m_TileIndex);
        // The manager takes over the data. Clearing the pointer keeps FreeResults from freeing
        // them as well.
        if (tile.m_Data)
            manager.ReplaceTile(tile.m_SurfaceId, tile.m_TileIndex, std::exchange(tile.m_Data, nullptr),
                                tile.m_DataSize);
    }
    // Empties m_Tiles, so that the call in Prepare doesn't apply the same results twice.
    FreeResults();
}
