#include "Modules/AI/World/NavMeshManager.h"

#include "Modules/AI/Builder/NavMeshBuildQueue.h"
#include "Modules/AI/Carving/NavMeshCarving.h"
#include "Modules/AI/Components/NavMeshAgent.h"
#include "Modules/AI/Components/NavMeshObstacle.h"
#include "Modules/AI/Components/OffMeshLink.h"
#include "Modules/AI/Data/NavMeshProjectSettings.h"
#include "Modules/AI/World/NavMeshWorld.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

// The world, its data and the lists of components. Questions, links, tiles, scenes and the steps of a frame have files
// of their own.

NavMeshManager::NavMeshManager() : m_BuildOperations(std::make_unique<NavMeshBuildQueue>()) {}

NavMeshManager::~NavMeshManager()
{
    DestroyWorld();
    m_BuildOperations.reset();
}

NavMesh* NavMeshManager::GetNavMesh() const
{
    return m_World ? &m_World->navMesh : nullptr;
}

// --- The world ---

void NavMeshManager::CreateWorld()
{
    if (m_World) // settings made before there is one stay
        DestroyWorld();
    constexpr int32_t kMaxNodes = 4096;
    m_World = std::make_unique<World>();
    m_World->query.Init(&m_World->navMesh, kMaxNodes);
    if (!SetUpCrowd())
    {
        LogError("Creating NavMesh failed: '%s'", "Crowd initialization");
        DestroyWorld();
        return;
    }
    if (!m_Carving)
        m_Carving = std::make_unique<NavMeshCarving>();
}

bool NavMeshManager::SetUpCrowd()
{
    if (!m_CrowdManager)
    {
        constexpr int32_t kInitialCapacity = 4;
        auto crowd = std::make_unique<CrowdManager>();
        if (!crowd->Init(kInitialCapacity))
            return false;
        m_CrowdManager = std::move(crowd);

        static constexpr struct
        {
            uint8_t divisions, rings, depth;
        } kQualities[] = {{5, 2, 1}, {5, 2, 2}, {7, 2, 3}, {7, 3, 3}};
        ObstacleAvoidanceParams params = m_CrowdManager->GetObstacleAvoidanceParams(0);
        for (int32_t i = 0; i < 4; ++i)
        {
            params.m_SampleDivisions = kQualities[i].divisions;
            params.m_SampleRings = kQualities[i].rings;
            params.m_SampleDepth = kQualities[i].depth;
            m_CrowdManager->SetObstacleAvoidanceParams(i + 1, params);
        }
    }
    constexpr int32_t kMaxPathNodes = 4096;
    m_CrowdManager->SetAvoidancePredictionTime(m_AvoidancePredictionTime);
    m_CrowdManager->SetPathfindingIterationsPerFrame(m_PathfindingIterationsPerFrame);
    return m_CrowdManager->SetNavMesh(&m_World->navMesh, &m_World->heights, kMaxPathNodes);
}

void NavMeshManager::DestroyWorld()
{
    if (m_Carving)
        m_Carving->ApplyCarveResults(); // its jobs read the data
    for (NavMeshAgent* agent : m_Agents)
        agent->DestroyAgent();
    for (OffMeshLink* link : m_OffMeshLinks)
        link->OnNavMeshCleanup();
    if (m_CrowdManager)
        m_CrowdManager->SetNavMesh(nullptr, nullptr, 0);
    m_World.reset();
    m_Instances.clear_dealloc();
    for (NavMeshLinkSlot& slot : m_LinkSlots)
        slot.m_Connection = 0; // the next world gives out the same references
    m_AvoidancePredictionTime = 2;
    m_PathfindingIterationsPerFrame = 100;
}

void NavMeshManager::NotifyNavMeshAdded()
{
    for (size_t i = 0; i < m_Agents.size(); ++i)
        m_Agents[i]->OnNavMeshAdded();
    for (size_t i = 0; i < m_OffMeshLinks.size(); ++i)
        m_OffMeshLinks[i]->OnNavMeshAdded();
}

// --- Data ---

const NavMeshManager::NavMeshDataInstance* NavMeshManager::FindInstance(int32_t surfaceId) const
{
    const NavMeshDataInstance* instance =
        std::lower_bound(m_Instances.begin(), m_Instances.end(), surfaceId,
                         [](const NavMeshDataInstance& instance, int32_t id) { return instance.m_SurfaceId < id; });
    return instance != m_Instances.end() && instance->m_SurfaceId == surfaceId ? instance : nullptr;
}

int32_t NavMeshManager::AddNavMeshData(NavMeshData& data)
{
    return AddNavMeshData(data, data.m_Position, data.m_Rotation);
}

int32_t NavMeshManager::AddNavMeshData(NavMeshData& data, const Vector3f& position, const Quaternionf& rotation)
{
    const bool isFirst = !m_World;
    if (isFirst)
        CreateWorld();
    if (!m_World)
        return 0;
    m_Carving->ApplyCarveResults();
    const int32_t surfaceId = LoadData(data, position, rotation);
    if (surfaceId != 0)
    {
        CarveSurface(surfaceId);
        NotifyNavMeshAdded();
    }
    else if (isFirst && m_OffMeshLinks.empty() && !m_World->navMesh.GetFirstOffMeshConnection())
    {
        DestroyWorld();
    }
    return surfaceId;
}

/// Called before anybody walks on the surface.
void NavMeshManager::CarveSurface(int32_t surfaceId)
{
    SyncObstacles();
    m_Carving->AddSurface(surfaceId);
    m_Carving->Prepare();
    m_Carving->ScheduleCarving();
    m_Carving->ApplyCarveResults();
}

static void LogLoadError(NavMeshStatus status, size_t tile)
{
    if (status & (kNavMeshWrongMagic | kNavMeshWrongVersion))
        LogError("Loading NavMesh failed - wrong format. Please rebake the NavMesh.");
    else if (status & kNavMeshOutOfMemory)
        LogError("Loading NavMesh failed - out of memory.");
    else
        LogError("Loading NavMesh tile #%d failed. Error code: %x", int32_t(tile), status);
}

NavMeshBuildSettings NavMeshManager::GetSurfaceSettings(const NavMeshBuildSettings& built)
{
    NavMeshBuildSettings settings = built;
    if (const NavMeshBuildSettings* project = GetNavMeshProjectSettings().GetSettingsByID(built.agentTypeID))
    {
        settings.agentRadius = project->agentRadius;
        settings.agentClimb = project->agentClimb;
    }
    return settings;
}

/// Links of the data that are in the mesh already, by their bytes: there may be thousands.
struct NavMeshManager::KnownLinks
{
    void Add(const AutoOffMeshLinkData& link, NavMeshPolyRef ref) { links.push_back({link, ref}); }
    void Sort() { std::ranges::stable_sort(links, IsBefore, &Known::link); }

    /// 0 for a new one.
    NavMeshPolyRef Take(const AutoOffMeshLinkData& link)
    {
        for (Known& same : std::ranges::equal_range(links, link, IsBefore, &Known::link))
            if (same.ref != 0)
                return std::exchange(same.ref, 0);
        return 0;
    }

    struct Known
    {
        AutoOffMeshLinkData link;
        NavMeshPolyRef ref; // 0 once it is taken
    };
    static bool IsBefore(const AutoOffMeshLinkData& a, const AutoOffMeshLinkData& b)
    {
        return memcmp(&a, &b, sizeof(a)) < 0;
    }

    dynamic_array<Known> links{kMemTempAlloc};
};

int32_t NavMeshManager::LoadData(NavMeshData& data, const Vector3f& position, const Quaternionf& rotation)
{
    NavMesh& navMesh = m_World->navMesh;
    const NavMeshBuildSettings& built = data.m_NavMeshBuildSettings;
    m_DefaultQueryExtents = {built.agentRadius, built.agentHeight, built.agentRadius};
    m_DefaultLinkQueryExtents = {built.agentRadius, built.agentClimb, built.agentRadius};

    NavMeshDataInstance instance{
        navMesh.AddSurface(data.m_NavMeshTiles.size(), GetSurfaceSettings(built), position, rotation), &data};
    for (const NavMeshTileData& tile : data.m_NavMeshTiles)
    {
        NavMeshPolyRef ref = 0;
        const NavMeshStatus status = tile.m_MeshData.empty()
                                         ? kNavMeshSuccess
                                         : navMesh.AddTile(const_cast<uint8_t*>(tile.m_MeshData.data()),
                                                           tile.m_MeshData.size(), 0, instance.m_SurfaceId, &ref);
        if (!NavMeshSucceeded(status))
        {
            LogLoadError(status, instance.m_TileRefs.size());
            UnloadInstance(instance);
            return 0;
        }
        instance.m_TileRefs.push_back(ref);
    }
    m_World->heights.AddSurface(instance.m_SurfaceId, data, position, rotation, built.cellSize, built.agentClimb);
    KnownLinks none;
    LoadLinks(instance, position, rotation, none);

    const int32_t surfaceId = instance.m_SurfaceId;
    const NavMeshDataInstance* next =
        std::find_if(m_Instances.begin(), m_Instances.end(),
                     [&](const NavMeshDataInstance& other) { return other.m_SurfaceId > surfaceId; });
    m_Instances.insert(next, std::move(instance));
    return surfaceId;
}

void NavMeshManager::LoadLinks(NavMeshDataInstance& instance, const Vector3f& position, const Quaternionf& rotation,
                               KnownLinks& known)
{
    const NavMeshData& data = *instance.m_Data;
    const bool isRotated = IsRotated(rotation);
    const auto place = [&](const Vector3f& point)
    { return (isRotated ? RotateVectorByQuat(rotation, point) : point) + position; };
    OffMeshConnectionParams params;
    params.up = isRotated ? RotateVectorByQuat(rotation, Vector3f::kYAxis) : Vector3f::kYAxis;
    params.agentTypeId = data.m_AgentTypeID;
    params.surfaceId = instance.m_SurfaceId;
    params.userId = instance.m_Owner;
    for (const AutoOffMeshLinkData& link : data.m_OffMeshLinks)
    {
        if (const NavMeshPolyRef same = known.Take(link))
        {
            instance.m_OffMeshLinkRefs.push_back(same);
            continue;
        }
        params.start = place(link.m_Start);
        params.end = place(link.m_End);
        params.bidirectional = link.m_LinkDirection;
        params.flags = 1u << (link.m_Area & 31);
        params.area = link.m_Area;
        params.linkType = link.m_LinkType;
        const NavMeshPolyRef ref = m_World->navMesh.AddOffMeshConnection(
            params, data.m_NavMeshBuildSettings.agentRadius, data.m_NavMeshBuildSettings.agentClimb);
        if (ref == 0)
        {
            LogWarning("Only %d autogenerated OffMeshLinks have been loaded out of a total of %d.",
                       int32_t(instance.m_OffMeshLinkRefs.size()), int32_t(data.m_OffMeshLinks.size()));
            return;
        }
        instance.m_OffMeshLinkRefs.push_back(ref);
    }
}

void NavMeshManager::UpdateLinks(int32_t surfaceId, const dynamic_array<AutoOffMeshLinkData>& before)
{
    NavMeshDataInstance* const instance = FindInstance(surfaceId);
    if (!instance)
        return;
    KnownLinks known;
    for (size_t i = 0; i < instance->m_OffMeshLinkRefs.size(); ++i)
        known.Add(before[i], instance->m_OffMeshLinkRefs[i]);
    known.Sort();
    instance->m_OffMeshLinkRefs.clear();
    Vector3f position;
    Quaternionf rotation;
    m_World->navMesh.GetSurfaceTransform(surfaceId, position, rotation);
    LoadLinks(*instance, position, rotation, known);
    for (const KnownLinks::Known& gone : known.links)
        if (gone.ref != 0)
            m_World->navMesh.RemoveOffMeshConnection(gone.ref);
}

/// Takes everything out of the mesh that came with the instance.
void NavMeshManager::UnloadInstance(NavMeshDataInstance& instance)
{
    m_World->heights.RemoveSurface(instance.m_SurfaceId);
    for (size_t i = instance.m_OffMeshLinkRefs.size(); i-- > 0;)
        m_World->navMesh.RemoveOffMeshConnection(instance.m_OffMeshLinkRefs[i]);
    for (const NavMeshPolyRef tile : instance.m_TileRefs)
        if (tile != 0)
            m_World->navMesh.RemoveTile(tile, instance.m_SurfaceId);
    m_World->navMesh.RemoveSurface(instance.m_SurfaceId);
    m_World->navMesh.ReattachOffMeshConnections(); // others may lie in the same place
}

void NavMeshManager::RemoveNavMeshData(int32_t surfaceId)
{
    if (!FindInstance(surfaceId))
        return;
    m_Carving->ApplyCarveResults();
    NavMeshDataInstance* instance = FindInstance(surfaceId);
    UnloadInstance(*instance);
    m_Instances.erase(instance);
}

void NavMeshManager::OnNavMeshDataDestroyed(NavMeshData& data)
{
    dynamic_array<int32_t> surfaceIds(kMemTempAlloc);
    GetInstanceIdsOfData(data, surfaceIds);
    for (SceneNavMeshDataEntry& entry : m_SceneData)
        if (contains(surfaceIds, entry.m_SurfaceId))
            entry.m_SurfaceId = SceneNavMeshDataEntry::kLost;
    for (const int32_t surfaceId : surfaceIds)
        RemoveNavMeshData(surfaceId);
    m_BuildOperations->Cancel(data);
}

void NavMeshManager::GetInstanceIdsOfData(const NavMeshData& data, dynamic_array<int32_t>& surfaceIds) const
{
    for (const NavMeshDataInstance& instance : m_Instances)
        if (instance.m_Data == &data)
            surfaceIds.push_back(instance.m_SurfaceId);
}

bool NavMeshManager::SetInstanceOwner(int32_t surfaceId, int32_t owner)
{
    NavMeshDataInstance* instance = FindInstance(surfaceId);
    if (!instance)
        return false;
    instance->m_Owner = owner;
    for (const NavMeshPolyRef link : instance->m_OffMeshLinkRefs)
        m_World->navMesh.SetOffMeshConnectionUserId(link, owner);
    return true;
}

int32_t NavMeshManager::GetInstanceOwner(int32_t surfaceId) const
{
    const NavMeshDataInstance* instance = FindInstance(surfaceId);
    return instance ? instance->m_Owner : 0;
}

int32_t NavMeshManager::GetOwnerOfPolygon(NavMeshPolyRef ref) const
{
    if (!m_World)
        return 0;
    if (!IsOffMeshRef(ref))
        return GetInstanceOwner(m_World->navMesh.GetPolySurfaceId(ref));
    int32_t owner = 0;
    m_World->navMesh.GetOffMeshConnectionUserId(ref, owner);
    return owner;
}

static const NavMeshBuildSettings* FindProjectSettings(int32_t agentTypeID)
{
    const NavMeshBuildSettings* settings = GetNavMeshProjectSettings().GetSettingsByID(agentTypeID);
    if (!settings && agentTypeID != -1)
        LogError("NavMeshBuildSettings for agent type ID: %d wasn't found", agentTypeID);
    return settings;
}

Vector3f NavMeshManager::GetQueryExtents(int32_t agentTypeID) const
{
    const NavMeshBuildSettings* settings = FindProjectSettings(agentTypeID);
    return settings ? Vector3f(settings->agentRadius, settings->agentHeight, settings->agentRadius)
                    : m_DefaultQueryExtents;
}

Vector3f NavMeshManager::GetLinkQueryExtents(int32_t agentTypeID) const
{
    const NavMeshBuildSettings* settings = FindProjectSettings(agentTypeID);
    return settings ? Vector3f(settings->agentRadius, settings->agentClimb, settings->agentRadius)
                    : m_DefaultLinkQueryExtents;
}

// --- Settings of the crowd ---

void NavMeshManager::SetAvoidancePredictionTime(float seconds)
{
    m_AvoidancePredictionTime = seconds > 0 ? seconds : 0;
    if (m_CrowdManager)
        m_CrowdManager->SetAvoidancePredictionTime(m_AvoidancePredictionTime);
}

void NavMeshManager::SetPathfindingIterationsPerFrame(int32_t iterations)
{
    m_PathfindingIterationsPerFrame = std::max(iterations, 0);
    if (m_CrowdManager)
        m_CrowdManager->SetPathfindingIterationsPerFrame(m_PathfindingIterationsPerFrame);
}

void NavMeshManager::SetAreaCost(uint32_t area, float cost)
{
    if (m_CrowdManager)
        m_CrowdManager->SetAreaCost(area, cost);
}

// --- Components ---

/// The last one of the list takes the freed place.
template <class List, class GetComponent>
static void RemoveFromList(List& list, int32_t index, const GetComponent& getComponent)
{
    Assert(getComponent(list[index]).GetManagerIndex() == index, "what a manager keeps knows its own place there");
    getComponent(list.back()).SetManagerIndex(index);
    getComponent(list[index]).SetManagerIndex(-1);
    list.erase_swap_back(&list[index]);
}

template <class Other>
static void WarnOfBoth(const Component& component)
{
    const Other* other = component.GetGameObject().GetComponent<Other>();
    if (other && other->GetManagerIndex() != -1)
        LogWarningObject(component.GetGameObject().GetInstanceID(),
                         "NavMeshAgent and NavMeshObstacle components are active at the same time. This can lead to "
                         "erroneous behavior.");
}

void NavMeshManager::RegisterAgent(NavMeshAgent& agent)
{
    agent.SetManagerIndex(m_Agents.size());
    m_Agents.push_back(&agent);
    WarnOfBoth<NavMeshObstacle>(agent);
}

void NavMeshManager::UnregisterAgent(NavMeshAgent& agent)
{
    RemoveFromList(m_Agents, agent.GetManagerIndex(), [](NavMeshAgent* agent) -> NavMeshAgent& { return *agent; });
}

void NavMeshManager::RegisterObstacle(NavMeshObstacle& obstacle)
{
    if (!m_World)
        CreateWorld();
    obstacle.SetManagerIndex(m_Obstacles.size());
    m_Obstacles.push_back({&obstacle});
    WarnOfBoth<NavMeshAgent>(obstacle);
}

void NavMeshManager::UnregisterObstacle(NavMeshObstacle& obstacle)
{
    NavMeshObstacleEntry& entry = m_Obstacles[obstacle.GetManagerIndex()];
    if (entry.m_CarveHandle != -1)
        m_Carving->RemoveObstacle(entry.m_CarveHandle);
    if (entry.m_CrowdHandle != 0)
        m_CrowdManager->RemoveObstacle(entry.m_CrowdHandle);
    RemoveFromList(m_Obstacles, obstacle.GetManagerIndex(),
                   [](const NavMeshObstacleEntry& entry) -> NavMeshObstacle& { return *entry.m_Obstacle; });
}

void NavMeshManager::RegisterOffMeshLink(OffMeshLink& link)
{
    if (!m_World)
        CreateWorld();
    link.SetManagerIndex(m_OffMeshLinks.size());
    m_OffMeshLinks.push_back(&link);
}

void NavMeshManager::UnregisterOffMeshLink(OffMeshLink& link)
{
    RemoveFromList(m_OffMeshLinks, link.GetManagerIndex(), [](OffMeshLink* link) -> OffMeshLink& { return *link; });
}
