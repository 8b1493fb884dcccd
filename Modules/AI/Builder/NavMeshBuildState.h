#pragma once

#include "Modules/AI/Builder/NavMeshBuildSource.h"
#include "Modules/AI/Data/NavMeshData.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <atomic>
#include <memory>

class OffMeshLinkGenerator;
class SharedMeshData;

/// A source in the form that the build uses. It is in the space of the data, once the build is planned.
struct BuildSourceRecord
{
    bool HasMesh() const { return m_Shape == kSourceShapeMesh || m_Shape == kSourceShapeTerrain; }

    MinMaxAABB m_Bounds;
    Matrix4x4f m_Transform;
    bool m_GenerateLinks;
    uint8_t m_Area;
    SourceShape m_Shape;
    AABB m_LocalBounds = AABB::kZero;     // of a mesh
    SharedMeshData* m_Geometry = nullptr; // one reference
    Vector3f m_Size = Vector3f::kZero;    // of what has no mesh
};

struct BuildTileCoord
{
    int32_t x, z;
};

/// The sizes of voxels and tiles. Voxels are flat boxes, `cellSize` wide.
struct VoxelConfig
{
    int32_t tileSize; // in voxels, as are all integers here
    int32_t borderSize;
    float cellSize;
    float cellHeight;
    MinMaxAABB bounds; // of the whole build
    float walkableSlope;
    int32_t walkableHeight;
    int32_t walkableClimb;
    int32_t walkableRadius;
    int32_t minRegionArea;
};

/// The part of a tile that the build covers.
struct VoxelRange
{
    bool IsEmpty() const { return startX >= endX || startZ >= endZ; }

    int32_t startX, endX, startZ, endZ;
    MinMaxAABB bounds; // with the border
};

/// One update of a navigation mesh:
///
///     NavMeshBuildState build(data);
///     build.PrepareSources(sources, count, bounds); // main thread: reads meshes and terrains
///     build.Plan(settings, bounds);                 // any thread: finds out what has changed, and starts the jobs
///     build.Integrate(bounds);                      // main thread: waits for them; their tiles come into the data
///
/// The data stay as they are until then. Cancelling a build makes its jobs end early.
class NavMeshBuildState
{
public:
    explicit NavMeshBuildState(NavMeshData& data);
    NavMeshBuildState(const NavMeshBuildState&) = delete;
    ~NavMeshBuildState();

    void PrepareSources(const NavMeshBuildSource* sources, size_t count, const AABB& localBounds);
    void Plan(const NavMeshBuildSettings& settings, const AABB& localBounds);
    void Integrate(const AABB& localBounds);

    bool IsDone() const;
    void Cancel() { m_IsCancelled = true; }
    void WaitForJobs();
    float GetProgress() const { return float(m_ProgressCount) * m_ProgressStep; }

private:
    struct TileResult
    {
        using bitwise_movable = TileResult;

        dynamic_array<uint8_t> m_Data;
        Hash128 m_Hash;        // 0: there is nothing
        bool m_IsKept = false; // the data have this tile already
    };
    using Job = void (NavMeshBuildState::*)(uint32_t index);
    using Completion = void (NavMeshBuildState::*)();

    void AddTerrain(const NavMeshBuildSource& source, const AABB& localBounds);
    void AddMesh(const NavMeshBuildSource& source, size_t index);
    void ReleaseSources();

    bool ChooseBounds(const AABB& localBounds, MinMaxAABB& bounds);
    void SetUpVoxels(const MinMaxAABB& bounds);
    void FitVoxelHeight();
    bool ChooseTiles(const MinMaxAABB& bounds);
    VoxelRange GetVoxelRange(BuildTileCoord tile) const;
    /// Finds the lowest and the highest voxel of what lies in the tile.
    void GetTileHeights(const VoxelRange& range, int32_t& lowest, int32_t& highest) const;

    /// Schedules as many jobs at once as the settings allow.
    template <Job kJob, Completion kCompletion>
    void ScheduleBuildJobs(JobFence& fence, uint32_t count)
    {
        struct LimitedJobs
        {
            NavMeshBuildState& state;
            uint32_t count;
            std::atomic<uint32_t> next;
        };
        const uint32_t limit = m_Settings.maxJobWorkers;
        if (limit == 0 || limit >= count)
        {
            ScheduleJobForEach(
                fence, [](void* state, uint32_t i) { (static_cast<NavMeshBuildState*>(state)->*kJob)(i); }, this, count,
                [](void* state) { (static_cast<NavMeshBuildState*>(state)->*kCompletion)(); });
            return;
        }
        ScheduleJobForEach(
            fence,
            [](void* userData, uint32_t i)
            {
                auto& jobs = *static_cast<LimitedJobs*>(userData);
                for (; i < jobs.count; i = jobs.next++)
                    (jobs.state.*kJob)(i);
            },
            new LimitedJobs{*this, count, limit}, limit,
            [](void* userData)
            {
                const std::unique_ptr<LimitedJobs> jobs(static_cast<LimitedJobs*>(userData));
                (jobs->state.*kCompletion)();
            });
    }
    void HashTile(uint32_t index);
    void CombineTiles();
    void FindRemovedTiles();
    bool DropKnownTiles(bool generatesLinks);
    void BuildTileMesh(uint32_t index);
    void ScheduleFinalJobs();
    void GenerateHeightMesh();
    void GenerateOffMeshLinks();
    bool BuildTile(BuildTileCoord tile, uint32_t index);

    NavMeshData& m_Data;
    NavMeshBuildSettings m_Settings;
    VoxelConfig m_Voxels;
    dynamic_array<BuildSourceRecord> m_Records{kMemAI};
    dynamic_array<HeightmapData> m_Heightmaps;
    dynamic_array<HeightMeshData> m_HeightMeshes{kMemAI};
    std::unique_ptr<OffMeshLinkGenerator> m_LinkGenerator; // null unless links are wanted
    dynamic_array<AutoOffMeshLinkData> m_OffMeshLinks;
    dynamic_array<BuildTileCoord> m_TileCoords{kMemAI};
    dynamic_array<TileResult> m_Results{kMemAI}; // one for each tile
    bool m_KeepsOthers = false;                  // tiles of the data that aren't built stay
    BuildTileCoord m_FirstTile = {}, m_LastTile = {};
    dynamic_array<int32_t> m_RemovedTiles{kMemAI}; // indices of the data's tiles
    JobFence m_PlanFence;
    JobFence m_BuildFence;
    JobFence m_HeightFence;
    JobFence m_LinkFence;
    std::atomic<float> m_ProgressStep{0};
    std::atomic<int32_t> m_ProgressCount{0};
    std::atomic<bool> m_IsCancelled{false};
};
