/*
 * Wraps the engine's navigation meshes: the settings and assets they are built from, and a query
 * object that finds paths, casts rays and moves locations on them. Nearly every method passes its
 * arguments straight to an engine function, so the structs here are shared memory layouts. A query
 * is created from a NavMeshWorld, keeps the state of a stepwise search behind one pointer, and has
 * to be given back with Dispose. Spans are checked here where several must agree in length, since
 * the engine receives bare pointers and counts.
 */
#pragma once

#include "Host/ScriptClasses/PhysicsCommands.h"

#include <span>

namespace QuarnEngine::AI
{

/// How a navigation mesh is built for one type of agents.
struct NavMeshBuildSettings
{
    std::vector<std::string> GetValidationReport(const Bounds& bounds) const
    {
        std::vector<std::string> report;
        // Each message is copied into a string of its own, so the report doesn't depend on the
        // engine's array.
        for (System::String* message :
             *CallEngine<"QuarnEngine.AI.NavMeshBuildSettings::InternalValidationReport_Injected",
                         Array<System::String*>*>(*this, bounds))
            report.push_back(message->Utf8());
        return report;
    }

    // The engine reads and writes this struct as a whole, so the order and width of the fields
    // must stay. The switches are int32_t because a bool would cover only the first of their four
    // bytes.
    int32_t agentTypeID = 0;
    float agentRadius = 0, agentHeight = 0, agentSlope = 0, agentClimb = 0;
    float ledgeDropHeight = 0, maxJumpAcrossDistance = 0, minRegionArea = 0;
    int32_t overridesVoxelSize = 0;
    float voxelSize = 0;
    int32_t overridesTileSize = 0;
    int32_t tileSize = 0;
    int32_t buildsHeightMesh = 0;
    uint32_t maxJobWorkers = 0;
    int32_t preservesTilesOutsideBounds = 0;
    uint8_t debugFlags = 0;
};

/// A navigation mesh as an asset.
struct NavMeshData : Object
{
    // Makes no call to the engine, unlike the constructor with an agent type, which has
    // Internal_Create set up the engine's side.
    NavMeshData() {}
    explicit NavMeshData(int32_t agentTypeID)
    {
        CallEngine<"QuarnEngine.AI.NavMeshData::Internal_Create">(this, agentTypeID);
    }

    Bounds GetSourceBounds()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshData::get_sourceBounds_Injected", Bounds>(this);
    }
    Vector3 GetPosition() { return CallEngine<"QuarnEngine.AI.NavMeshData::get_position_Injected", Vector3>(this); }
    void SetPosition(const Vector3& position)
    {
        CallEngine<"QuarnEngine.AI.NavMeshData::set_position_Injected">(this, position);
    }
    Quaternion GetRotation()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshData::get_rotation_Injected", Quaternion>(this);
    }
    void SetRotation(const Quaternion& rotation)
    {
        CallEngine<"QuarnEngine.AI.NavMeshData::set_rotation_Injected">(this, rotation);
    }
    bool HasHeightMeshData() { return CallEngine<"QuarnEngine.AI.NavMeshData::get_hasHeightMeshData", bool>(this); }
    // Returns a copy: changing it leaves the asset's own settings as they are.
    NavMeshBuildSettings GetBuildSettings()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshData::get_buildSettings_Injected", NavMeshBuildSettings>(this);
    }
};

// Raycast has the engine fill this in through a pointer, so the layout is fixed here, too. That is
// why hit is an int32_t.
struct NavMeshHit
{
    Vector3 position, normal;
    float distance = 0;
    int32_t mask = 0;
    int32_t hit = 0;
};

// In -1 all 32 bits are set, so the mask leaves out no area.
constexpr int32_t kAllAreas = -1;

} // namespace QuarnEngine::AI

namespace QuarnEngine::Experimental::AI
{

using QuarnEngine::AI::kAllAreas;
using QuarnEngine::AI::NavMeshHit;

// An id is compared by its number alone. The default of 0 is what CreateLocation hands out when
// the position lies outside.
struct PolygonId
{
    bool operator==(const PolygonId&) const = default;
    uint64_t polyRef = 0;
};

struct NavMeshLocation
{
    PolygonId polygon;
    Vector3 position;
};

/// The navigation mesh of the game, for those who ask it in jobs.
struct NavMeshWorld
{
    static NavMeshWorld GetDefaultWorld()
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshWorld::GetDefaultWorld_Injected", NavMeshWorld>();
    }
    /// Changes of the mesh wait for the job.
    void AddDependency(JobHandle job)
    {
        CallEngine<"QuarnEngine.Experimental.AI.NavMeshWorld::AddDependencyInternal_Injected">(world, job);
    }

    // A pointer that only the engine follows. It is null in a world that didn't come from
    // GetDefaultWorld.
    void* world = nullptr;
};

// A status is a set of bits: the top ones give the outcome, the low ones add details. Test them
// with &, not ==, since success with a partial result is 0x40000040.
constexpr uint32_t kPathFailure = 1u << 31, kPathSuccess = 1u << 30, kPathInProgress = 1u << 29;
constexpr uint32_t kPathInvalidParam = 8, kPathBufferTooSmall = 16, kPathPartialResult = 64;

/// Questions that jobs may ask, and searches in steps.
///
///     NavMeshQuery query(NavMeshWorld::GetDefaultWorld(), 1000);
///     query.BeginFindPath(query.MapLocation(here, reach, 0), query.MapLocation(there, reach, 0));
///     query.UpdateFindPath(100);
///     ...
///     query.Dispose();
struct NavMeshQuery
{
    // Leaves query null, so it has to be replaced by a created one before use.
    NavMeshQuery() {}
    NavMeshQuery(const NavMeshWorld& world, int32_t nodePoolSize)
        : query(CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::Create_Injected", void*>(world, nodePoolSize))
    {
    }
    // No destructor does this. Copies of the struct share the same pointer and only this one is
    // set to null, so dispose of one copy and use none of the others afterwards.
    void Dispose()
    {
        CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::Destroy">(query);
        query = nullptr;
    }

    uint32_t BeginFindPath(const NavMeshLocation& start, const NavMeshLocation& end, int32_t areaMask = kAllAreas,
                           std::span<const float> costs = {})
    {
        // Checked first, so that a wrong number of costs throws before a search begins.
        const float* all = CheckCosts(costs);
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::BeginFindPath_Injected", uint32_t>(
            query, start, end, areaMask, all);
    }
    // Goes on with the search that BeginFindPath started in this query. The number of steps is
    // limited by iterations, and the engine reports through performed how many it took.
    uint32_t UpdateFindPath(int32_t iterations, int32_t* performed)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::UpdateFindPath", uint32_t>(query, iterations,
                                                                                                performed);
    }
    // The size that comes back through pathSize tells how long a span to give to GetPathResult.
    uint32_t EndFindPath(int32_t* pathSize)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::EndFindPath", uint32_t>(query, pathSize);
    }
    // The span's size goes along as the limit, so the engine knows how many polygons fit.
    int32_t GetPathResult(std::span<PolygonId> path)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetPathResult", int32_t>(query, path.data(),
                                                                                              int32_t(path.size()));
    }

    bool IsValid(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::IsValidPolygon_Injected", bool>(query, polygon);
    }
    int32_t GetAgentTypeId(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetAgentTypeIdForPolygon_Injected", int32_t>(
            query, polygon);
    }
    /// 0 ground, 1 off-mesh connection.
    int32_t GetPolygonType(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetPolygonType_Injected", int32_t>(query, polygon);
    }
    /// A position that lies in the polygon already.
    bool CreateLocation(const Vector3& position, PolygonId polygon, NavMeshLocation& location)
    {
        const bool isInside =
            CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::IsPositionInPolygon_Injected", bool>(query, position,
                                                                                                       polygon);
        // The location is overwritten in either case: outside the polygon it gets id 0, so that no
        // earlier value is mistaken for a result.
        location = isInside ? NavMeshLocation{polygon, position} : NavMeshLocation();
        return isInside;
    }
    // The return value is a status of kPath bits. The point itself comes through nearest.
    uint32_t GetClosestPointOnPoly(PolygonId polygon, const Vector3& position, Vector3* nearest)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetClosestPointOnPoly_Injected", uint32_t>(
            query, polygon, position, nearest);
    }
    NavMeshLocation MapLocation(const Vector3& position, const Vector3& extents, int32_t agentTypeID,
                                int32_t areaMask = kAllAreas)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::MapLocation_Injected", NavMeshLocation>(
            query, position, extents, agentTypeID, areaMask);
    }

    void MoveLocations(std::span<NavMeshLocation> locations, std::span<const Vector3> targets,
                       std::span<const int32_t> areaMasks)
    {
        // The engine gets a single count, that of the locations. With 3 locations and 2 targets it
        // would read past the end of the targets, so this throws instead.
        if (locations.size() != targets.size() || locations.size() != areaMasks.size())
            Scripting::Throw<System::ArgumentException>("locations.Length, targets.Length and areaMasks.Length must be "
                                                        "equal");
        // The locations are both input and output: the new ones replace the old ones in the
        // caller's span.
        CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::MoveLocations">(
            query, locations.data(), targets.data(), areaMasks.data(), int32_t(locations.size()));
    }
    void MoveLocationsInSameAreas(std::span<NavMeshLocation> locations, std::span<const Vector3> targets,
                                  int32_t areaMask = kAllAreas)
    {
        // One mask serves all locations here, so only two lengths have to agree.
        if (locations.size() != targets.size())
            Scripting::Throw<System::ArgumentException>("locations.Length and targets.Length must be equal");
        CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::MoveLocationsInSameAreas">(
            query, locations.data(), targets.data(), int32_t(locations.size()), areaMask);
    }
    // Returns the new location and leaves the given one unchanged, unlike the methods that take
    // spans.
    NavMeshLocation MoveLocation(const NavMeshLocation& location, const Vector3& target, int32_t areaMask = kAllAreas)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::MoveLocation_Injected", NavMeshLocation>(
            query, location, target, areaMask);
    }

    // The two ends of the portal come through left and right, and the result tells whether there
    // are any.
    bool GetPortalPoints(PolygonId polygon, PolygonId neighbor, Vector3* left, Vector3* right)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetPortalPoints_Injected", bool>(
            query, polygon, neighbor, left, right);
    }
    Matrix4x4 PolygonLocalToWorldMatrix(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::PolygonLocalToWorldMatrix_Injected", Matrix4x4>(
            query, polygon);
    }
    Matrix4x4 PolygonWorldToLocalMatrix(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::PolygonWorldToLocalMatrix_Injected", Matrix4x4>(
            query, polygon);
    }
    // The size of path limits how many polygons the engine may store, and pathCount receives their
    // number. The costs follow the same rule as in BeginFindPath.
    uint32_t Raycast(NavMeshHit* hit, std::span<PolygonId> path, int32_t* pathCount, const NavMeshLocation& start,
                     const Vector3& target, int32_t areaMask = kAllAreas, std::span<const float> costs = {})
    {
        const float* all = CheckCosts(costs);
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::Raycast_Injected", uint32_t>(
            query, start, target, areaMask, all, hit, path.data(), pathCount, int32_t(path.size()));
    }
    uint32_t GetEdgesAndNeighbors(PolygonId polygon, std::span<Vector3> vertices, std::span<PolygonId> neighbors,
                                  std::span<uint8_t> edgeIndices, int32_t* vertexCount, int32_t* neighborCount)
    {
        // Either span may be empty when the caller doesn't want it. Only when both are given must
        // they agree, as they share one capacity.
        if (!neighbors.empty() && !edgeIndices.empty() && neighbors.size() != edgeIndices.size())
            Scripting::Throw<System::ArgumentException>("neighbors.Length and edgeIndices.Length must be equal");
        // The larger size is the capacity of whichever span was given: 8 neighbors and no
        // edgeIndices make 8. When both are given, they are equal by now.
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetEdgesAndNeighbors_Injected", uint32_t>(
            query, polygon, int32_t(vertices.size()), int32_t(std::max(neighbors.size(), edgeIndices.size())),
            vertices.data(), neighbors.data(), edgeIndices.data(), vertexCount, neighborCount);
    }

    // The engine's query, which this struct has to give back through Dispose. All methods pass it
    // on without checking for null.
    void* query = nullptr;

private:
    /// The engine takes 32 of them, or none.
    static const float* CheckCosts(std::span<const float> costs)
    {
        if (!costs.empty() && costs.size() != 32)
            Scripting::Throw<System::ArgumentException>("The number of costs must be 32");
        // An empty span may still have a pointer, so null is passed explicitly to say that there
        // are no costs.
        return costs.empty() ? nullptr : costs.data();
    }
};

} // namespace QuarnEngine::Experimental::AI
