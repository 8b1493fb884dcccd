/*
 * Holds the crowd's agents and obstacles in arrays of slots and hands out handles made of kind,
 * slot index and salt. Free slots form a chain through m_NextFree: adding takes the first and
 * grows the array at the chain's end, removing changes the salt so that old handles find nothing.
 * Filters and link states lie in arrays beside the agents, under the same index. Calls that take a
 * handle resolve it first and do nothing, or return a neutral value, if it is out of date. New
 * filter rules mark paths as stale instead of searching at once.
 */
#include "Modules/AI/Crowd/CrowdManager.h"

#include "Modules/AI/NavMesh/NavMeshCarveShape.h"
#include "Modules/AI/Steering/ProximityGrid.h"
#include "Modules/AI/World/HeightMeshQuery.h"
#include "Runtime/Math/IsFinite.h"

#include <algorithm>

// Paths stand in CrowdPaths.cpp, off-mesh links in CrowdOffMeshLinks.cpp, the update in Modules/AI/Steering/.

namespace
{
/// Scripts ask for endless speed. This much is enough, and its square is still a number.
constexpr float kHighestSpeed = 1e6F;

// Negative speeds and NaN fail the comparison and give 0, and infinity gives 1e6, whose square of
// 1e12 fits into a float easily.
float LimitSpeed(float speed)
{
    return speed > 0 ? std::min(speed, kHighestSpeed) : 0;
}

CrowdAgentParams LimitParams(CrowdAgentParams params)
{
    params.m_MaxSpeed = LimitSpeed(params.m_MaxSpeed);
    params.m_MaxAcceleration = LimitSpeed(params.m_MaxAcceleration);
    // The type is kept below the number of types, so it can serve as an index.
    params.m_ObstacleAvoidanceType = std::min<uint8_t>(params.m_ObstacleAvoidanceType, kObstacleAvoidanceTypeCount - 1);
    return params;
}
} // namespace

CrowdManager::CrowdManager() = default;

CrowdManager::~CrowdManager()
{
    Purge();
}

// Can be called again: Purge drops what was there before. A capacity of 0 allocates nothing, and
// the first agent or obstacle then makes the first slot.
bool CrowdManager::Init(int32_t capacity)
{
    Purge();
    std::fill(std::begin(m_ObstacleAvoidanceParams), std::end(m_ObstacleAvoidanceParams), ObstacleAvoidanceParams());
    m_DefaultFilter = QueryFilter();
    GrowAgents(capacity);
    GrowObstacles(capacity);
    return true;
}

bool CrowdManager::SetNavMesh(NavMesh* navMesh, const HeightMeshQuery* heightMeshQuery, int32_t maxPathNodes)
{
    constexpr int32_t kMaxNodes = 512, kMaxWorkerNodes = 500;
    m_HeightMeshQuery = heightMeshQuery;
    m_CurrentPathRequest = 0;
    for (CrowdAgent& agent : m_Agents) // their corners lie on the old mesh; the new one may use the same references
        agent.m_Corners.inputHash = agent.m_Corners.inputHashAtTurn = 0;
    // The main query gets at most 512 nodes: 4096 is cut to 512, while 200 stays. The worker
    // queries get 500 in either case. Once one Init has failed, the later ones are skipped and the
    // result is false.
    bool isWhole = m_PathQueue.Init(navMesh, maxPathNodes) &&
                   NavMeshSucceeded(m_NavMeshQuery.Init(navMesh, std::min(maxPathNodes, kMaxNodes)));
    for (NavMeshQuery& query : m_WorkerQueries)
        isWhole = isWhole && NavMeshSucceeded(query.Init(navMesh, kMaxWorkerNodes));
    return isWhole;
}

void CrowdManager::Purge()
{
    SetNavMesh(nullptr, nullptr, 0);
    // The salts go with the slots, so no handle may be kept beyond a purge.
    m_Agents.clear_dealloc();
    m_AgentOffMeshLinks.clear_dealloc();
    m_AgentFilters.clear_dealloc();
    m_Obstacles.clear_dealloc();
    m_ActiveAgents.clear();
    m_ActiveObstacles.clear();
    m_PathRequests.clear();
    m_OccupiedOffMeshLinks.clear();
    // With no slots, a first free index of 0 equals the capacity, which means that the chain is
    // empty and the next adding has to grow.
    m_AgentCount = m_FirstFreeAgent = m_FirstFreeObstacle = 0;
    m_ProximityGrid.reset();
}

bool CrowdManager::GrowAgents(int32_t capacity)
{
    const int32_t old = m_Agents.size();
    if (capacity <= old)
        return false;
    // May move the agents in memory, so pointers and references to them don't outlast a call that
    // can grow. The three arrays must keep the same size.
    m_Agents.resize(capacity);
    m_AgentOffMeshLinks.resize(capacity);
    m_AgentFilters.resize(capacity);
    m_ActiveAgents.reserve(capacity);
    m_PathRequests.reserve(capacity);
    // The chain starts anew at the first added slot. Older free slots would drop out of it, so
    // growing is for when none are left.
    ChainFreeAgents(old);
    m_ProximityGrid = std::make_unique<ProximityGrid>(m_Agents.size() + m_Obstacles.size());
    return true;
}

// The last slot points to the array's size, which stands for the end. With 4 slots and first 2,
// slot 2 leads to 3 and 3 leads to 4.
void CrowdManager::ChainFreeAgents(int32_t first)
{
    for (int32_t i = first; i < int32_t(m_Agents.size()); ++i)
        m_Agents[i].m_NextFree = i + 1;
    m_FirstFreeAgent = first;
}

bool CrowdManager::GrowObstacles(int32_t capacity)
{
    const int32_t old = m_Obstacles.size();
    if (capacity <= old)
        return false;
    m_Obstacles.resize(capacity);
    m_ActiveObstacles.reserve(capacity);
    for (int32_t i = old; i < capacity; ++i)
        m_Obstacles[i].m_NextFree = i + 1;
    // As with agents, the old chain must be used up by now, or its slots would be lost.
    m_FirstFreeObstacle = old;
    m_ProximityGrid = std::make_unique<ProximityGrid>(m_Agents.size() + m_Obstacles.size());
    return true;
}

// --- Agents ---

CrowdAgent* CrowdManager::GetAgentForChange(CrowdHandle handle)
{
    // Dropping const is allowed here, since this method isn't const and the agent lies in its own
    // array.
    return const_cast<CrowdAgent*>(GetAgent(handle));
}

const CrowdAgent* CrowdManager::GetAgent(CrowdHandle handle) const
{
    const uint32_t index = DecodeCrowdIndex(handle);
    if (DecodeCrowdKind(handle) != kCrowdHandleAgent || index >= m_Agents.size())
        return nullptr;
    const CrowdAgent& agent = m_Agents[index];
    // Comparing the whole handle covers the salt. If slot 5 was freed and taken again, its salt
    // has changed and the earlier handle gives null. The flag is needed too, because a free slot
    // already carries its next salt.
    return agent.Has(kCrowdAgentActive) && EncodeCrowdHandle(kCrowdHandleAgent, index, agent.m_Salt) == handle
               ? &agent
               : nullptr;
}

const CrowdAgentOffMeshLink* CrowdManager::GetAgentOffMeshLink(CrowdHandle handle) const
{
    const CrowdAgent* agent = GetAgent(handle);
    // Each live agent has an entry, whether it is on a link or not, so a result that isn't null
    // doesn't mean that it is crossing.
    return agent ? &m_AgentOffMeshLinks[GetIndex(*agent)] : nullptr;
}

const QueryFilter* CrowdManager::GetAgentFilter(CrowdHandle handle) const
{
    const CrowdAgent* agent = GetAgent(handle);
    return agent ? &m_AgentFilters[GetIndex(*agent)] : nullptr;
}

/// Looks far around: scripts put agents only about where there is ground.
NavMeshPolyRef CrowdManager::FindNearestPoly(const Vector3f& position, float radius, const QueryFilter& filter,
                                             Vector3f& nearest) const
{
    // The extents grow with the agent: a radius of 0.5 searches with 10, 7.5, 10. The result is 0
    // without a mesh.
    return GetNavMesh()
               ? m_NavMeshQuery.FindNearestPoly(position, Vector3f(20, 15, 20) * radius, filter, false, nearest)
               : 0;
}

void CrowdManager::CorrectHeight(Vector3f& position, NavMeshPolyRef poly) const
{
    if (m_HeightMeshQuery && GetNavMesh())
        m_HeightMeshQuery->GetHeight(position, GetNavMesh()->GetPolySurfaceId(poly));
}

CrowdHandle CrowdManager::AddAgent(const Vector3f& position, uint32_t areaMask, int32_t agentTypeId,
                                   const CrowdAgentParams& params)
{
    // A copy, so the agent's costs can differ from the defaults later. SetAreaCost therefore has
    // to go through the agents as well.
    QueryFilter filter = m_DefaultFilter;
    filter.m_AreaMask = areaMask;
    filter.m_AgentTypeId = agentTypeId;
    Vector3f point;
    const NavMeshPolyRef poly = FindNearestPoly(position, params.m_Radius, filter, point);
    // Leaves before a slot is taken, so a failed adding changes nothing.
    if (!poly)
        return 0;
    CorrectHeight(point, poly);

    const int32_t capacity = m_Agents.size();
    // Doubles the slots, beginning with one: 0, 1, 2, 4, 8. This has to come before the reference
    // below is taken, since growing may move the agents.
    if (m_FirstFreeAgent == capacity)
        GrowAgents(std::max(2 * capacity, 1));
    const int32_t index = m_FirstFreeAgent;
    CrowdAgent& agent = m_Agents[index];
    // Has to be read before the slot is reset, which would wipe the link to the next free one.
    m_FirstFreeAgent = agent.m_NextFree;
    ++m_AgentCount;
    // The salt is carried over the reset. Starting it anew would let handles of earlier agents in
    // this slot match again.
    const uint32_t salt = agent.m_Salt;
    agent = CrowdAgent();
    agent.m_Salt = salt;
    agent.m_Flags = kCrowdAgentActive;
    agent.m_Params = LimitParams(params);
    agent.m_Position = agent.m_RequestedTarget = point;
    agent.m_Corridor.Reset(poly, point, *GetNavMesh());
    m_AgentFilters[index] = filter;
    m_AgentOffMeshLinks[index] = CrowdAgentOffMeshLink();
    return EncodeCrowdHandle(kCrowdHandleAgent, index, salt);
}

void CrowdManager::RemoveAgent(CrowdHandle handle)
{
    CrowdAgent* agent = GetAgentForChange(handle);
    if (!agent)
        return;
    // The link and the path request are let go while the slot is still in use, so that neither is
    // left to the next agent in it.
    ReleaseLink(*agent);
    EndPathRequest(*agent);
    agent->m_Flags = 0;
    agent->m_Corridor.m_Path.clear();
    agent->m_Salt = GetNextSalt(agent->m_Salt);
    agent->m_NextFree = m_FirstFreeAgent;
    m_FirstFreeAgent = GetIndex(*agent);
    // Freed slots go to the front, so removing 0, 1 and 2 in turn leaves the chain as 2, 1, 0.
    // With no agents left it can be put back to 0, 1, 2.
    if (--m_AgentCount == 0)
        ChainFreeAgents(0); // agents take turns in the order of their slots: those of a replay have the same
}

void CrowdManager::UpdateAgentParameters(CrowdHandle handle, const CrowdAgentParams& params)
{
    if (CrowdAgent* agent = GetAgentForChange(handle))
        agent->m_Params = LimitParams(params);
}

void CrowdManager::UpdateAgentFilter(CrowdHandle handle, uint32_t areaMask, int32_t agentTypeId)
{
    CrowdAgent* agent = GetAgentForChange(handle);
    if (!agent)
        return;
    QueryFilter& filter = GetFilter(*agent);
    // Has to be compared before the mask is overwritten in the next line.
    const bool hasOtherAreas = filter.m_AreaMask != areaMask;
    filter.m_AreaMask = areaMask;
    // Another type may stand on other ground, so the agent is placed anew and stops. That ends its
    // path, so there is none to mark as stale.
    if (filter.m_AgentTypeId != agentTypeId)
    {
        filter.m_AgentTypeId = agentTypeId;
        Vector3f point = agent->m_Position;
        const NavMeshPolyRef poly = FindNearestPoly(agent->m_Position, agent->m_Params.m_Radius, filter, point);
        StandStill(*agent, poly, point);
    }
    else if (hasOtherAreas)
    {
        MarkPathStale(*agent);
    }
}

/// Marks a path that was found by other rules.
void CrowdManager::MarkPathStale(CrowdAgent& agent)
{
    agent.m_KnownWayVersion = 0; // also for one that has come as near as the old rules let it
    // An agent with no corners, one polygon and a complete path has nothing to find again. For the
    // others, version 0 makes the corridor look older than the mesh.
    if (agent.m_Corners.count > 0 || agent.m_Corridor.m_Path.size() >= 2 || agent.m_Corridor.m_Flags & kCorridorPartial)
        agent.m_Corridor.m_NavMeshVersion = 0;
    // A search that is under way began with the old rules, so it is marked too.
    if (agent.m_PathRequestState == kPathRequestSearching)
        m_PathQueue.ClearVersion();
}

void CrowdManager::SetAgentVelocity(CrowdHandle handle, const Vector3f& velocity)
{
    // Infinity or NaN would spread from the velocity into the position, so such a vector becomes
    // zero.
    if (CrowdAgent* agent = GetAgentForChange(handle))
        agent->m_Velocity = IsFinite(velocity) ? velocity : Vector3f::kZero;
}

// querySlot must be a valid index into m_WorkerQueries. Threads that move agents at the same time
// need different slots, because a query is changed by its use.
void CrowdManager::MoveAgent(CrowdHandle handle, const Vector3f& position, uint32_t querySlot)
{
    CrowdAgent* agent = GetAgentForChange(handle);
    if (!agent || !IsFinite(position))
        return;
    // No longer fits the new place; -1 can't be mistaken for a real distance.
    agent->m_RemainingDistance = -1;
    // Over a link there is no ground to keep to, so the position is taken as it is.
    if (agent->IsOnLink())
    {
        agent->m_Position = position;
        return;
    }
    if (!GetNavMesh())
        return;
    PathCorridor& corridor = agent->m_Corridor;
    if (!GetNavMesh()->IsValidPolyRef(corridor.GetFirstPoly()))
    {
        // Its ground has gone, or moves with it, as a ship's does. The next update finds what is there now.
        agent->m_Position = position;
        return;
    }
    corridor.MovePosition(position, m_WorkerQueries[querySlot], GetFilter(*agent));
    // Takes the corridor's position and not the one asked for, since the way over the ground may
    // end earlier, for example at a wall.
    agent->m_Position = corridor.m_Position;
    CorrectHeight(agent->m_Position, corridor.GetFirstPoly());
    // An idle agent has no path to keep. Its corridor shrinks to the polygon under it, so its
    // target is where it stands now.
    if (agent->m_State == kCrowdAgentIdle)
    {
        corridor.Reset(corridor.GetFirstPoly(), agent->m_Position, *GetNavMesh());
        agent->m_Corners.count = 0;
    }
}

void CrowdManager::SetAgentStopped(CrowdHandle handle, bool isStopped)
{
    if (CrowdAgent* agent = GetAgentForChange(handle))
        agent->Set(kCrowdAgentStopped, isStopped);
}

bool CrowdManager::IsAgentStopped(CrowdHandle handle) const
{
    const CrowdAgent* agent = GetAgent(handle);
    return agent && agent->Has(kCrowdAgentStopped);
}

void CrowdManager::SetAgentAreaCost(CrowdHandle handle, uint32_t area, float cost)
{
    CrowdAgent* agent = GetAgentForChange(handle);
    // An unchanged cost returns here, so setting the same value in each frame doesn't make the
    // path stale.
    if (!agent || area >= std::size(m_DefaultFilter.m_AreaCost) || GetFilter(*agent).m_AreaCost[area] == cost)
        return;
    GetFilter(*agent).m_AreaCost[area] = cost;
    MarkPathStale(*agent);
}

// Takes as many costs as the filter has room for, and a count of 0 or less changes nothing. Unlike
// SetAgentAreaCost, it leaves the agent's path unmarked.
void CrowdManager::SetAgentAreaCosts(CrowdHandle handle, const float* costs, int32_t count)
{
    CrowdAgent* agent = GetAgentForChange(handle);
    if (agent && count > 0)
        std::copy_n(costs, std::min<int32_t>(count, std::size(m_DefaultFilter.m_AreaCost)),
                    GetFilter(*agent).m_AreaCost);
}

void CrowdManager::SetAreaCost(uint32_t area, float cost)
{
    if (area >= std::size(m_DefaultFilter.m_AreaCost))
        return;
    // Agents added later copy this. Those already there are changed below, even if they had been
    // given a cost of their own, and the ones that have this cost already keep their paths.
    m_DefaultFilter.m_AreaCost[area] = cost;
    for (CrowdAgent& agent : m_Agents)
        if (agent.Has(kCrowdAgentActive) && GetFilter(agent).m_AreaCost[area] != cost)
        {
            GetFilter(agent).m_AreaCost[area] = cost;
            MarkPathStale(agent);
        }
}

Vector3f CrowdManager::GetAgentDestination(CrowdHandle handle) const
{
    const CrowdAgent* agent = GetAgent(handle);
    // While a request is pending the corridor still has the target of the path before, so the new
    // one is taken from the request.
    return !agent                                      ? Vector3f::kZero
           : agent->Has(kCrowdAgentPathRequestPending) ? agent->m_PendingTarget
                                                       : agent->m_Corridor.m_Target;
}

Vector3f CrowdManager::GetAgentSteeringTarget(CrowdHandle handle) const
{
    const CrowdAgent* agent = GetAgent(handle);
    // The order matters: on a link the agent heads for its far end, whatever corners it has.
    // Without corners the corridor's target is left.
    return !agent                       ? Vector3f::kZero
           : agent->IsOnLink()          ? m_AgentOffMeshLinks[GetIndex(*agent)].m_LinkEnd
           : agent->m_Corners.count > 0 ? agent->m_Corners.points[0]
                                        : agent->m_Corridor.m_Target;
}

Vector3f CrowdManager::GetAgentUpAxis(CrowdHandle handle) const
{
    Vector3f up = Vector3f::kYAxis;
    const CrowdAgent* agent = GetAgent(handle);
    if (!agent || !GetNavMesh())
        return up;
    const uint32_t index = GetIndex(*agent);
    NavMeshPolyRef ground = agent->IsOnLink() ? m_AgentOffMeshLinks[index].m_LinkRef : agent->m_Corridor.GetFirstPoly();
    Vector3f point;
    if (!GetNavMesh()->IsValidPolyRef(ground)) // it was carved, or moves, as a ship's does: there is other ground now
        ground = FindNearestPoly(agent->m_Position, agent->m_Params.m_Radius, m_AgentFilters[index], point);
    m_NavMeshQuery.GetPolyUpAxis(ground, up);
    return up;
}

// --- Obstacles ---

CrowdObstacle* CrowdManager::GetObstacleForChange(CrowdHandle handle)
{
    const uint32_t index = DecodeCrowdIndex(handle);
    if (DecodeCrowdKind(handle) != kCrowdHandleObstacle || index >= m_Obstacles.size())
        return nullptr;
    CrowdObstacle& obstacle = m_Obstacles[index];
    // Works as GetAgent does, with the shape in place of the active flag: kCrowdObstacleNone means
    // a free slot.
    return obstacle.m_Shape != kCrowdObstacleNone &&
                   EncodeCrowdHandle(kCrowdHandleObstacle, index, obstacle.m_Salt) == handle
               ? &obstacle
               : nullptr;
}

CrowdHandle CrowdManager::AddObstacle()
{
    const int32_t capacity = m_Obstacles.size();
    if (m_FirstFreeObstacle == capacity)
        GrowObstacles(std::max(2 * capacity, 1));
    const int32_t index = m_FirstFreeObstacle;
    CrowdObstacle& obstacle = m_Obstacles[index];
    m_FirstFreeObstacle = obstacle.m_NextFree;
    // The old salt is read while the new value is built, before the assignment overwrites it. The
    // capsule shape marks the slot as used, and the other fields go back to their defaults.
    obstacle = {.m_Shape = kCrowdObstacleCapsule, .m_Salt = obstacle.m_Salt};
    return EncodeCrowdHandle(kCrowdHandleObstacle, index, obstacle.m_Salt);
}

void CrowdManager::RemoveObstacle(CrowdHandle handle)
{
    CrowdObstacle* obstacle = GetObstacleForChange(handle);
    if (!obstacle)
        return;
    // From here on the handle finds nothing, and the new salt keeps it so when the slot is used
    // again.
    obstacle->m_Shape = kCrowdObstacleNone;
    obstacle->m_Salt = GetNextSalt(obstacle->m_Salt);
    obstacle->m_NextFree = m_FirstFreeObstacle;
    m_FirstFreeObstacle = DecodeCrowdIndex(handle);
}

void CrowdManager::SetObstaclePositionAndVelocity(CrowdHandle handle, const Vector3f& position,
                                                  const Vector3f& velocity)
{
    CrowdObstacle* obstacle = GetObstacleForChange(handle);
    if (!obstacle)
        return;
    obstacle->m_Position = position;
    obstacle->m_Velocity = velocity;
}

void CrowdManager::SetObstacleShape(CrowdHandle handle, CrowdObstacleShape shape, const Vector3f& size,
                                    const Vector3f& xAxis, const Vector3f& yAxis, const Vector3f& zAxis)
{
    CrowdObstacle* obstacle = GetObstacleForChange(handle);
    if (!obstacle)
        return;
    // Must not be kCrowdObstacleNone: that would make the handle useless without putting the slot
    // back into the chain.
    obstacle->m_Shape = shape;
    obstacle->m_Size = size;
    obstacle->m_AxisX = xAxis;
    obstacle->m_AxisY = yAxis;
    obstacle->m_AxisZ = zAxis;
    // A capsule is round about its y axis, so the other two axes don't change its extents in the
    // world. A box needs all three.
    obstacle->m_Extents = shape == kCrowdObstacleBox ? CalcBoxWorldExtents(size, xAxis, yAxis, zAxis)
                                                     : CalcCapsuleWorldExtents(size, yAxis);
}

void CrowdManager::SetObstacleCapsule(CrowdHandle handle, const Vector3f& size, const Vector3f& xAxis,
                                      const Vector3f& yAxis, const Vector3f& zAxis)
{
    SetObstacleShape(handle, kCrowdObstacleCapsule, size, xAxis, yAxis, zAxis);
}

void CrowdManager::SetObstacleBox(CrowdHandle handle, const Vector3f& size, const Vector3f& xAxis,
                                  const Vector3f& yAxis, const Vector3f& zAxis)
{
    SetObstacleShape(handle, kCrowdObstacleBox, size, xAxis, yAxis, zAxis);
}
