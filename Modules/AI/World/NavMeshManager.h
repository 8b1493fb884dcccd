#pragma once

#include "Modules/AI/Crowd/CrowdManager.h"
#include "Modules/AI/NavMesh/NavMeshHit.h"
#include "Runtime/BaseClasses/PPtr.h"

#include <memory>
#include <utility>

class AwakeFromLoadQueue;
class NavMeshAgent;
class NavMeshBuildQueue;
class NavMeshCarving;
class NavMeshData;
class NavMeshObstacle;
class OffMeshLink;
struct AutoOffMeshLinkData;
struct NavMeshPath;
struct NavMeshTileData;
enum LoadSceneMode : int32_t;

/// A link as scripts describe it, relative to a position and a rotation that they also give.
struct NavMeshLinkData
{
    Vector3f startPosition;
    Vector3f endPosition;
    float costModifier; ///< below 0: the area's cost
    int32_t bidirectional;
    float width;
    int32_t area; ///< only the low byte counts
    int32_t agentTypeID;
};
static_assert(sizeof(NavMeshLinkData) == 44);

struct NavMeshTriangulation
{
    dynamic_array<Vector3f> vertices;
    dynamic_array<int32_t> indices; ///< three for each triangle
    dynamic_array<int32_t> areas;   ///< of the triangles
};

/// A tile as it was built, whatever stands in its place at the moment.
struct TileBoundsEntry
{
    MinMaxAABB bounds; ///< in the surface's space
    int32_t surfaceId;
    int32_t tileIndex;
};

/// The one navigation world of the game: it loads meshes, and moves what walks on them, is in the way, or leads from
/// one place to another.
///
///     NavMeshManager& manager = GetNavMeshManager();
///     const int32_t surface = manager.AddNavMeshData(*data);
///     manager.CalculatePath(path, from, to, filter);
///     manager.RemoveNavMeshData(surface);
///
/// From the ground to those who walk on it:
///
///     data are built     Builder/               triangles -> NavMeshData
///     they are added     AddNavMeshData()       -> tiles of the NavMesh, in which Queries/ finds ways
///     after the scripts  AIUpdatePostScript()   Carving/ begins to cut holes where obstacles stand
///     in the next frame  AIUpdate()             the tiles get the holes; Crowd/ and Steering/ move the agents
///
/// There is a world from when somebody needs one until all data are removed. Data are known by the ID of their surface,
/// which is above 0, and must outlive it. Main thread only. Carving jobs run from one frame into the next; whatever
/// changes surfaces takes their results first.
class NavMeshManager
{
public:
    NavMeshManager();
    NavMeshManager(const NavMeshManager&) = delete;
    ~NavMeshManager();

    /// Makes a new world, which replaces the present one.
    void CreateWorld();
    void DestroyWorld();
    // Returns null without a world.
    NavMesh* GetNavMesh() const;
    /// Returns null until there is a first world; from then on there is always one.
    CrowdManager* GetCrowdManager() const { return m_CrowdManager.get(); }
    NavMeshBuildQueue& GetBuildQueue() { return *m_BuildOperations; }

    // --- Data ---

    /// Returns 0, with an error in the log, when the data can't be loaded.
    int32_t AddNavMeshData(NavMeshData& data, const Vector3f& position, const Quaternionf& rotation);
    int32_t AddNavMeshData(NavMeshData& data); ///< at the place that the data name
    void RemoveNavMeshData(int32_t surfaceId);
    void RemoveAllNavMeshData() { DestroyWorld(); }
    void OnNavMeshDataDestroyed(NavMeshData& data);

    bool IsValidInstance(int32_t surfaceId) const { return FindInstance(surfaceId) != nullptr; }
    size_t GetInstanceCount() const { return m_Instances.size(); }
    void GetInstanceIdsOfData(const NavMeshData& data, dynamic_array<int32_t>& surfaceIds) const;
    // Owners are objects that scripts name, by their instance IDs; 0 is none.
    bool SetInstanceOwner(int32_t surfaceId, int32_t owner);
    int32_t GetInstanceOwner(int32_t surfaceId) const;
    /// The owner of the polygon or connection that the reference names.
    int32_t GetOwnerOfPolygon(NavMeshPolyRef ref) const;

    /// Half the size of the box in which the ground near a position is looked for: for agents of a type, and for the
    /// ends of their links.
    Vector3f GetQueryExtents(int32_t agentTypeID) const;
    Vector3f GetLinkQueryExtents(int32_t agentTypeID) const;

    // --- Settings of the crowd ---

    float GetAvoidancePredictionTime() const { return m_AvoidancePredictionTime; }
    void SetAvoidancePredictionTime(float seconds);
    int32_t GetPathfindingIterationsPerFrame() const { return m_PathfindingIterationsPerFrame; }
    void SetPathfindingIterationsPerFrame(int32_t iterations);
    void SetAreaCost(uint32_t area, float cost);

    // --- Questions. Without a world, nothing is found. ---

    bool Raycast(NavMeshHit& hit, const Vector3f& source, const Vector3f& target, const QueryFilter& filter) const;
    bool SamplePosition(NavMeshHit& hit, const Vector3f& source, const QueryFilter& filter, float maxDistance) const;
    bool FindClosestEdge(NavMeshHit& hit, const Vector3f& source, const QueryFilter& filter);
    /// Returns how many polygons the path has, or 0 when there is none.
    int32_t CalculatePath(NavMeshPath& path, const Vector3f& source, const Vector3f& target, const QueryFilter& filter);
    /// Writes the corners of the path. Returns how many there are, or 0 when `capacity` is less than 2.
    int32_t CalculateCorners(const NavMeshPath& path, Vector3f* corners, int32_t capacity) const;
    void CalculateTriangulation(NavMeshTriangulation& triangulation) const;

    // --- Links that scripts add. Handles outlive them. ---

    /// Returns 0 when there can be none.
    uint32_t AddLink(const NavMeshLinkData& link, const Vector3f& position, const Quaternionf& rotation);
    void RemoveLink(uint32_t handle);
    bool IsValidLinkHandle(uint32_t handle) const { return FindLink(handle) != nullptr; }
    int32_t GetLinkOwner(uint32_t handle) const;
    bool SetLinkOwner(uint32_t handle, int32_t owner);

    // --- Links that are components. They keep the reference of their connection. ---

    NavMeshPolyRef AddOffMeshLinkConnection(const Vector3f& start, const Vector3f& end, int32_t owner,
                                            bool bidirectional, uint32_t area, int32_t agentTypeID);
    void RemoveOffMeshLinkConnection(NavMeshPolyRef ref);
    void SetOffMeshLinkCostModifier(NavMeshPolyRef ref, float cost);
    void SetOffMeshLinkActivated(NavMeshPolyRef ref, bool activated);
    bool GetOffMeshLinkEndPoints(NavMeshPolyRef ref, Vector3f& start, Vector3f& end) const;
    bool IsOffMeshLinkOccupied(NavMeshPolyRef ref) const;

    // --- Components. Each keeps its place in the list. ---

    void RegisterAgent(NavMeshAgent& agent);
    void UnregisterAgent(NavMeshAgent& agent);
    void RegisterObstacle(NavMeshObstacle& obstacle);
    void UnregisterObstacle(NavMeshObstacle& obstacle);
    void RegisterOffMeshLink(OffMeshLink& link);
    void UnregisterOffMeshLink(OffMeshLink& link);

    // --- Steps of a frame ---

    void AIUpdate();           ///< called before scripts update
    void AIUpdatePostScript(); ///< called after they have
    /// Moves the agent to where its transform is.
    void SynchronizeAgentSimulation(NavMeshAgent& agent);

    // --- Tiles, for those who rebuild them. They are counted as in the data. ---

    /// Applies what has been carved. Call it before the data's own tiles change.
    void ApplyCarveResults();

    void CollectTileBounds(dynamic_array<TileBoundsEntry>& tiles) const;
    /// The tile as it was built; null when there is no such surface. Jobs may ask while no surface changes.
    const NavMeshTileData* GetTileData(int32_t surfaceId, int32_t tileIndex) const;
    /// The surface must be there.
    const NavMeshBuildSettings& GetSurfaceBuildSettings(int32_t surfaceId) const;
    void RemoveTileAt(int32_t surfaceId, int32_t tileIndex);
    void RestoreBakedTile(int32_t surfaceId, int32_t tileIndex);
    /// Adds a tile where one was removed. The bytes are of kMemAI, and belong to the mesh from now on.
    void ReplaceTile(int32_t surfaceId, int32_t tileIndex, uint8_t* data, int32_t size);
    void RemoveTiles(int32_t surfaceId, const dynamic_array<int32_t>& tileIndices);
    /// Call it when the data have other tiles than before. Takes up those that have changed.
    void UpdateNavMeshData(int32_t surfaceId, const NavMeshBuildSettings& settings);
    /// Call it when the data have other links of their own than before. Those that are the same stay, with the agents
    /// on them.
    void UpdateLinks(int32_t surfaceId, const dynamic_array<AutoOffMeshLinkData>& before);

    // --- Scenes ---

    void OnSceneLoaded(int32_t sceneHandle, AwakeFromLoadQueue& objects, LoadSceneMode mode);
    void OnSceneUnloaded(int32_t sceneHandle);
    void OnScenesMerged(int32_t source, int32_t destination);
    void MarkNavMeshDataAsUsed(dynamic_array<int32_t>& instanceIDs) const;

private:
    struct World;

    struct NavMeshDataInstance
    {
        using bitwise_movable = NavMeshDataInstance;

        int32_t m_SurfaceId;
        NavMeshData* m_Data;
        dynamic_array<NavMeshPolyRef> m_TileRefs;        // one for each tile of the data; 0: not there
        dynamic_array<NavMeshPolyRef> m_OffMeshLinkRefs; // those that came with the data
        int32_t m_Owner = 0;
    };
    struct NavMeshObstacleEntry
    {
        NavMeshObstacle* m_Obstacle;
        int32_t m_CarveHandle = -1;
        CrowdHandle m_CrowdHandle = 0;
    };
    struct NavMeshLinkSlot
    {
        uint32_t m_Version = 1;
        uint32_t m_NextFree = 0;
        NavMeshPolyRef m_Connection = 0;
        bool m_IsInUse = false;
    };
    struct SceneNavMeshDataEntry
    {
        static constexpr int32_t kLost = -1;

        PPtr<NavMeshData> m_Data;
        int32_t m_SceneHandle;
        int32_t m_SurfaceId; // 0: couldn't be loaded; kLost: the data have gone, and the next update looks for them
    };

    int32_t AddSceneData(NavMeshData& data);
    void FindLostSceneData();
    bool SetUpCrowd();
    /// How the ground of these data lies in the mesh. Links reach as far as the project says.
    static NavMeshBuildSettings GetSurfaceSettings(const NavMeshBuildSettings& built);
    int32_t LoadData(NavMeshData& data, const Vector3f& position, const Quaternionf& rotation);
    void UnloadInstance(NavMeshDataInstance& instance);
    struct KnownLinks;
    void LoadLinks(NavMeshDataInstance& instance, const Vector3f& position, const Quaternionf& rotation,
                   KnownLinks& known);
    void CarveSurface(int32_t surfaceId);
    void NotifyNavMeshAdded();

    const NavMeshDataInstance* FindInstance(int32_t surfaceId) const;
    NavMeshDataInstance* FindInstance(int32_t surfaceId)
    {
        return const_cast<NavMeshDataInstance*>(std::as_const(*this).FindInstance(surfaceId));
    }
    const NavMeshLinkSlot* FindLink(uint32_t handle) const;
    NavMeshPolyRef FindNearestPoly(const Vector3f& position, const Vector3f& extents, const QueryFilter& filter,
                                   bool preferContaining, Vector3f& nearest) const;
    void AttachTile(NavMeshDataInstance& instance, int32_t tileIndex);
    void SyncTileIndices(NavMeshDataInstance& instance);

    void RefreshOffMeshLinks();
    void SyncObstacles();
    void UpdateCrowd();
    void WriteBackAgents(float deltaTime);

    float m_AvoidancePredictionTime = 2;
    int32_t m_PathfindingIterationsPerFrame = 100;
    Vector3f m_DefaultQueryExtents = {0.5F, 2, 0.5F}; // of the data that were loaded last
    Vector3f m_DefaultLinkQueryExtents = {0.5F, 0.4F, 0.5F};

    dynamic_array<NavMeshAgent*> m_Agents{kMemAI};
    dynamic_array<NavMeshObstacleEntry> m_Obstacles{kMemAI};
    dynamic_array<OffMeshLink*> m_OffMeshLinks{kMemAI};
    dynamic_array<NavMeshLinkSlot> m_LinkSlots{kMemAI};
    uint32_t m_LinkFreeList = kNavMeshNone;

    std::unique_ptr<NavMeshBuildQueue> m_BuildOperations;
    std::unique_ptr<CrowdManager> m_CrowdManager;
    std::unique_ptr<NavMeshCarving> m_Carving;
    std::unique_ptr<World> m_World;
    dynamic_array<NavMeshDataInstance> m_Instances{kMemAI}; // by surface ID
    dynamic_array<SceneNavMeshDataEntry> m_SceneData{kMemAI};
};

/// There is one as long as the classes are initialised.
NavMeshManager& GetNavMeshManager();
