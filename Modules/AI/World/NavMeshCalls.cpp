#include "Modules/AI/AICalls.h"
#include "Modules/AI/Data/NavMeshData.h"
#include "Modules/AI/Data/NavMeshProjectSettings.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Modules/AI/World/NavMeshPath.h"
#include "Runtime/Export/InternalCalls.h"

#define NAVMESH "QuarnEngine.AI.NavMesh::"
#define PATH "QuarnEngine.AI.NavMeshPath::"

namespace
{
using Path = Required<NavMeshPath, "path">;

QueryFilter MakeFilter(uint32_t areaMask, int32_t agentTypeID = -1)
{
    QueryFilter filter;
    filter.m_AreaMask = areaMask;
    filter.m_AgentTypeId = agentTypeID;
    return filter;
}

bool CalculatePath(const Vector3f& source, const Vector3f& target, uint32_t areaMask, Path path)
{
    QueryFilter filter = MakeFilter(areaMask);
    GetNavMeshProjectSettings().GetAreaCosts(filter.m_AreaCost);
    return GetNavMeshManager().CalculatePath(path, source, target, filter) > 0;
}

bool CalculatePathFilter(const Vector3f& source, const Vector3f& target, Path path, int32_t agentTypeID,
                         uint32_t areaMask, std::span<const float> costs)
{
    QueryFilter filter = MakeFilter(areaMask, agentTypeID);
    std::copy_n(costs.data(), std::min<size_t>(costs.size(), kNavMeshAreaCount), filter.m_AreaCost);
    return GetNavMeshManager().CalculatePath(path, source, target, filter) > 0;
}

struct ScriptTriangulation
{
    ScriptingArrayPtr vertices, indices, areas;
};

void CalculateTriangulation(ScriptTriangulation& result)
{
    NavMeshTriangulation triangulation;
    GetNavMeshManager().CalculateTriangulation(triangulation);
    const auto store = [](ScriptingArrayPtr& field, const auto& list)
    { StoreScriptingReference(&field, InternalCallDetail::ToScript(list)); };
    store(result.vertices, triangulation.vertices);
    store(result.indices, triangulation.indices);
    store(result.areas, triangulation.areas);
}

/// Copies the settings, or without any, defaults that belong to no type of agents.
void CopySettings(NavMeshBuildSettings& result, const NavMeshBuildSettings* settings)
{
    NavMeshBuildSettings unknown;
    unknown.agentTypeID = -1;
    CopyToScript(result, settings ? *settings : unknown);
}

template <auto kGetOwner>
Object* GetOwner(int32_t handle)
{
    return Object::IDToPointer((GetNavMeshManager().*kGetOwner)(handle));
}

dynamic_array<Vector3f> CalculateCorners(NativeReceiver<NavMeshPath> self)
{
    dynamic_array<Vector3f> corners;
    corners.resize(self->m_Polygons.size() + 2);
    corners.resize(GetNavMeshManager().CalculateCorners(self, corners.data(), corners.size()));
    return corners;
}
} // namespace

void BindNavMeshCalls()
{
    using Manager = NavMeshManager;

    // --- Questions ---

    BindInternalCall(NAVMESH "Raycast_Injected",
                     [](const Vector3f& source, const Vector3f& target, NavMeshHit& hit, uint32_t areaMask)
                     { return GetNavMeshManager().Raycast(hit, source, target, MakeFilter(areaMask)); });
    BindInternalCall(NAVMESH "RaycastFilter_Injected", [](const Vector3f& source, const Vector3f& target,
                                                          NavMeshHit& hit, int32_t agentTypeID, uint32_t areaMask)
                     { return GetNavMeshManager().Raycast(hit, source, target, MakeFilter(areaMask, agentTypeID)); });
    BindInternalCall(NAVMESH "FindClosestEdge_Injected", [](const Vector3f& source, NavMeshHit& hit, uint32_t areaMask)
                     { return GetNavMeshManager().FindClosestEdge(hit, source, MakeFilter(areaMask)); });
    BindInternalCall(NAVMESH "FindClosestEdgeFilter_Injected",
                     [](const Vector3f& source, NavMeshHit& hit, int32_t agentTypeID, uint32_t areaMask)
                     { return GetNavMeshManager().FindClosestEdge(hit, source, MakeFilter(areaMask, agentTypeID)); });
    BindInternalCall(NAVMESH "SamplePosition_Injected",
                     [](const Vector3f& source, NavMeshHit& hit, float maxDistance, uint32_t areaMask)
                     { return GetNavMeshManager().SamplePosition(hit, source, MakeFilter(areaMask), maxDistance); });
    BindInternalCall(
        NAVMESH "SamplePositionFilter_Injected",
        [](const Vector3f& source, NavMeshHit& hit, float maxDistance, int32_t agentTypeID, uint32_t areaMask)
        { return GetNavMeshManager().SamplePosition(hit, source, MakeFilter(areaMask, agentTypeID), maxDistance); });
    BindInternalCall<&CalculatePath>(NAVMESH "CalculatePathInternal_Injected");
    BindInternalCall<&CalculatePathFilter>(NAVMESH "CalculatePathFilterInternal_Injected");
    BindInternalCall<&CalculateTriangulation>(NAVMESH "CalculateTriangulation_Injected");

    // --- Areas. Layers are what they were called before. ---

    for (const char* name : {NAVMESH "SetAreaCost", NAVMESH "SetLayerCost"})
        BindInternalCall(name, [](uint32_t area, float cost) { GetNavMeshProjectSettings().SetAreaCost(area, cost); });
    for (const char* name : {NAVMESH "GetAreaCost", NAVMESH "GetLayerCost"})
        BindInternalCall(name, [](uint32_t area) { return GetNavMeshProjectSettings().GetAreaCost(area); });
    for (const char* name : {NAVMESH "GetAreaFromName", NAVMESH "GetNavMeshLayerFromName"})
        BindInternalCall(name, [](core::string_ref name) { return GetNavMeshProjectSettings().GetAreaFromName(name); });

    // --- The crowd ---

    BindInternalCall(NAVMESH "get_avoidancePredictionTime",
                     [] { return GetNavMeshManager().GetAvoidancePredictionTime(); });
    BindInternalCall(NAVMESH "set_avoidancePredictionTime",
                     [](float seconds) { GetNavMeshManager().SetAvoidancePredictionTime(seconds); });
    BindInternalCall(NAVMESH "get_pathfindingIterationsPerFrame",
                     [] { return GetNavMeshManager().GetPathfindingIterationsPerFrame(); });
    BindInternalCall(NAVMESH "set_pathfindingIterationsPerFrame",
                     [](int32_t iterations) { GetNavMeshManager().SetPathfindingIterationsPerFrame(iterations); });

    // --- Data and links ---

    BindInternalCall(NAVMESH "IsValidNavMeshDataHandle",
                     [](int32_t handle) { return GetNavMeshManager().IsValidInstance(handle); });
    BindInternalCall(NAVMESH "AddNavMeshDataInternal", [](Required<NavMeshData, "navMeshData"> data)
                     { return GetNavMeshManager().AddNavMeshData(data); });
    BindInternalCall(
        NAVMESH "AddNavMeshDataTransformedInternal_Injected",
        [](Required<NavMeshData, "navMeshData"> data, const Vector3f& position, const Quaternionf& rotation)
        { return GetNavMeshManager().AddNavMeshData(data, position, rotation); });
    BindInternalCall(NAVMESH "RemoveNavMeshDataInternal",
                     [](int32_t handle) { GetNavMeshManager().RemoveNavMeshData(handle); });
    BindInternalCall(NAVMESH "RemoveAllNavMeshData", [] { GetNavMeshManager().RemoveAllNavMeshData(); });
    BindInternalCall(NAVMESH "InternalSetOwner",
                     [](int32_t handle, int32_t owner) { return GetNavMeshManager().SetInstanceOwner(handle, owner); });
    BindInternalCall<&GetOwner<&Manager::GetInstanceOwner>>(NAVMESH "InternalGetOwner");

    BindInternalCall(NAVMESH "IsValidLinkHandle",
                     [](uint32_t handle) { return GetNavMeshManager().IsValidLinkHandle(handle); });
    BindInternalCall(NAVMESH "AddLinkInternal_Injected",
                     [](const NavMeshLinkData& link, const Vector3f& position, const Quaternionf& rotation)
                     { return GetNavMeshManager().AddLink(link, position, rotation); });
    BindInternalCall(NAVMESH "RemoveLinkInternal", [](uint32_t handle) { GetNavMeshManager().RemoveLink(handle); });
    BindInternalCall(NAVMESH "InternalSetLinkOwner",
                     [](uint32_t handle, int32_t owner) { return GetNavMeshManager().SetLinkOwner(handle, owner); });
    BindInternalCall<&GetOwner<&Manager::GetLinkOwner>>(NAVMESH "InternalGetLinkOwner");

    // --- Types of agents ---

    BindInternalCall(NAVMESH "CreateSettings_Injected", [](NavMeshBuildSettings& settings)
                     { CopyToScript(settings, GetNavMeshProjectSettings().CreateSettings()); });
    BindInternalCall(NAVMESH "RemoveSettings",
                     [](int32_t agentTypeID) { GetNavMeshProjectSettings().RemoveSettings(agentTypeID); });
    BindInternalCall(NAVMESH "GetSettingsByID_Injected", [](int32_t agentTypeID, NavMeshBuildSettings& settings)
                     { CopySettings(settings, GetNavMeshProjectSettings().GetSettingsByID(agentTypeID)); });
    BindInternalCall(NAVMESH "GetSettingsCount", [] { return GetNavMeshProjectSettings().GetSettingsCount(); });
    BindInternalCall(NAVMESH "GetSettingsByIndex_Injected", [](int32_t index, NavMeshBuildSettings& settings)
                     { CopySettings(settings, GetNavMeshProjectSettings().GetSettingsByIndex(index)); });
    BindInternalCall(NAVMESH "GetSettingsNameFromID",
                     [](int32_t agentTypeID)
                     {
                         const core::string* name = GetNavMeshProjectSettings().GetSettingsNameFromID(agentTypeID);
                         return name ? core::string_ref(*name) : core::string_ref("");
                     });

    // --- Paths ---

    BindInternalCall(PATH "InitializeNavMeshPath", [] { return NewWithLabel<NavMeshPath>(kMemAI); });
    BindInternalCall(PATH "DestroyNavMeshPath", [](NavMeshPath* path) { DeleteWithLabel(path, kMemAI); });
    BindInternalCall(PATH "GetCornersNonAlloc", [](NativeReceiver<NavMeshPath> self, std::span<Vector3f> results)
                     { return GetNavMeshManager().CalculateCorners(self, results.data(), results.size()); });
    BindInternalCall<&CalculateCorners>(PATH "CalculateCornersInternal");
    BindInternalCall(PATH "ClearCornersInternal",
                     [](NativeReceiver<NavMeshPath> self)
                     {
                         self->m_Status = kPathInvalid;
                         self->m_Polygons.clear();
                     });
    BindInternalCall(PATH "get_status", [](NativeReceiver<NavMeshPath> self) { return self->m_Status; });
}
