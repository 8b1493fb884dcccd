#pragma once

#include "Modules/AI/NavMesh/NavMeshCarveShape.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/Quaternionf.h"

class NavMeshObstacle;

/// Cuts holes into the navigation mesh where obstacles stand. Each frame:
///
///     carving.Prepare();                // which tiles has a change touched?
///     carving.ScheduleCarving();        // jobs rebuild them from the tile as it was baked and all its obstacles
///     ... the next frame begins
///     carving.ApplyCarveResults();      // they take the place of the old ones
///
/// Main thread only. The jobs read the manager's data, so that these must not change before the results are applied.
class NavMeshCarving
{
public:
    NavMeshCarving() = default;
    NavMeshCarving(const NavMeshCarving&) = delete;
    ~NavMeshCarving(); ///< waits for the jobs, and drops their results

    /// Adds an obstacle, and returns its handle.
    int32_t AddObstacle(const NavMeshObstacle& obstacle);
    /// Removes an obstacle. The handle becomes -1.
    void RemoveObstacle(int32_t& handle);
    /// Called when a surface has new tiles.
    void AddSurface(int32_t surfaceId);

    void Prepare();
    void ScheduleCarving();
    void ApplyCarveResults();

private:
    struct CarveObstacle
    {
        NavMeshCarveShape m_Shape;                   // its bounds are empty until it has been read
        const NavMeshObstacle* m_Obstacle = nullptr; // null: a free slot
        uint32_t m_Version = ~0u;
    };
    struct CarveTile
    {
        using bitwise_movable = CarveTile;

        int32_t m_SurfaceId;
        int32_t m_TileIndex;
        Vector3f m_SurfacePosition;
        Quaternionf m_SurfaceRotation;
        dynamic_array<NavMeshCarveShape> m_Shapes; // of all obstacles over it

        // The result
        uint8_t* m_Data = nullptr;
        uint32_t m_DataSize = 0;
        uint32_t m_Status = 0;
    };

    /// Reads the obstacles that have come or changed. Returns the boxes around them.
    dynamic_array<MinMaxAABB> ReadChangedObstacles();
    void CollectTiles(const dynamic_array<MinMaxAABB>& changedBounds);
    static void CarveTileJob(void* userData, uint32_t index);
    void FreeResults();

    JobFence m_Fence;
    dynamic_array<int32_t> m_AddedSurfaces{kMemAI}; // since the last Prepare, each once
    dynamic_array<CarveTile> m_Tiles{kMemAI};
    dynamic_array<CarveObstacle> m_Obstacles{kMemAI};
    dynamic_array<int32_t> m_FreeSlots{kMemAI};
    dynamic_array<MinMaxAABB> m_DirtyBounds{kMemAI}; // where obstacles were before they changed
};
