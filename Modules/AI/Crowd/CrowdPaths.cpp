#include "Modules/AI/Crowd/CrowdPaths.h"

#include "Modules/AI/NavMesh/NavigationGeometry.h"

#include <algorithm>
#include <cmath>

namespace
{
bool IsBlocked(NavMeshPolyRef poly, const NavMesh& navMesh, const QueryFilter& filter)
{
    return !filter.Passes(navMesh.GetPolyFlags(poly));
}

Vector3f GetMiddle(NavMeshPolyRef poly, const NavMesh& navMesh)
{
    Vector3f vertices[kNavMeshVertsPerPoly], sum = Vector3f::kZero;
    const int count = navMesh.GetPolyGeometry(poly, vertices, nullptr, 0);
    for (int i = 0; i < count; ++i)
        sum += vertices[i];
    return navMesh.GetTileByRef(poly)->ToWorld(sum / float(count));
}

NavMeshPolyRef FindNearest(const Vector3f& position, const CrowdAgent& agent, const QueryFilter& filter,
                           const NavMeshQuery& query, Vector3f& nearest)
{
    return query.FindNearestPoly(position, Vector3f(20, 15, 20) * agent.m_Params.m_Radius, filter, false, nearest);
}

/// Goes on with a path, by way of the polygons between its end and a place.
bool AppendWay(dynamic_array<NavMeshPolyRef>& path, const Vector3f& from, const Vector3f& to, NavMeshPolyRef poly,
               const QueryFilter& filter, NavMeshQuery& query)
{
    constexpr int32_t kMaxIterations = 128, kMaxPolys = 128;
    NavMeshPolyRef found[kMaxPolys];
    int32_t count;
    query.BeginFindPath(path.back(), poly, from, to, &filter);
    query.UpdateFindPath(kMaxIterations);
    const NavMeshStatus status = query.EndFindPath(count);
    if (!NavMeshSucceeded(status) || status & kNavMeshPartialResult ||
        !NavMeshSucceeded(query.GetPathResult(found, count, kMaxPolys)) || found[count - 1] != poly)
        return false;
    path.insert(path.end(), found + 1, found + count);
    return true;
}

/// Finds the way of an agent to a path that begins elsewhere. It is only its own polygon if the path leads over that.
bool FindWayToPath(dynamic_array<NavMeshPolyRef>& way, const PathCorridor& corridor,
                   const dynamic_array<NavMeshPolyRef>& path, const Vector3f& start, const QueryFilter& filter,
                   NavMeshQuery& query)
{
    way.assign(1, corridor.GetFirstPoly());
    return contains(path, way[0]) || AppendWay(way, corridor.m_Position, start, path[0], filter, query);
}

/// Puts the way to a path before it, up to where they meet.
void BeginWithWay(dynamic_array<NavMeshPolyRef>& path, dynamic_array<NavMeshPolyRef>& way)
{
    std::reverse(way.begin(), way.end());
    MergePathStartReversed(path, way.data(), way.size());
}

/// Replaces the path if the other one costs less.
void TakeIfCheaper(PathCorridor& corridor, const dynamic_array<NavMeshPolyRef>& other, const QueryFilter& filter,
                   const NavMeshQuery& query)
{
    const auto getCost = [&](const dynamic_array<NavMeshPolyRef>& path)
    { return query.GetPathCost(corridor.m_Position, corridor.m_Target, path.data(), path.size(), filter); };
    if (getCost(other) < getCost(corridor.m_Path))
        corridor.m_Path.assign(other.begin(), other.end());
}

/// Lets an agent go where it went before, if that is still possible, and shorter than its new path. The search only
/// estimates lengths: on ground that changes all the time, agents would else turn back again and again.
void PreferFormerCorners(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query)
{
    PathCorridor& corridor = agent.m_Corridor;
    const CornerBuffer former = agent.m_Corners;
    constexpr float kSameSqr = 0.01F;
    if (former.count == 0 || !NavMeshSucceeded(corridor.FindCorners(agent.m_Corners, query)) ||
        agent.m_Corners.count == 0 || SqrMagnitude(agent.m_Corners.points[0] - former.points[0]) < kSameSqr)
        return;

    dynamic_array<NavMeshPolyRef> path(1, corridor.GetFirstPoly(), kMemTempAlloc);
    Vector3f position = corridor.m_Position;
    for (int32_t i = 0; i < former.count && !(former.flags[i] & kCornerEnd); ++i)
    {
        Vector3f corner;
        const NavMeshPolyRef poly =
            query.FindNearestPoly(former.points[i], Vector3f(0.1F, 0.5F, 0.1F), filter, false, corner);
        if (!poly || !AppendWay(path, position, corner, poly, filter, query))
            return;
        position = corner;
    }
    if (AppendWay(path, position, corridor.m_Target, corridor.GetLastPoly(), filter, query))
        TakeIfCheaper(corridor, path, filter, query);
}

/// Finds a way around the first blocked polygon, up to where the path is free again. Returns false when there is none;
/// true also when it is too early to tell.
bool RepairCorridor(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query, NavMeshPolyRef start,
                    size_t blocked)
{
    const NavMesh& navMesh = *query.GetNavMesh();
    PathCorridor& corridor = agent.m_Corridor;
    const dynamic_array<NavMeshPolyRef>& path = corridor.m_Path;
    const bool isFullCheck = corridor.m_Flags & kCorridorFullCheck;
    corridor.m_Flags &= kCorridorPartial;

    constexpr size_t kWindow = 21, kNearby = 2;
    const size_t windowEnd = std::min(blocked + kWindow, path.size());
    size_t rejoin = blocked + 1;
    while (rejoin < windowEnd && (IsOffMeshRef(path[rejoin]) || IsBlocked(path[rejoin], navMesh, filter)))
        ++rejoin;

    NavMeshPolyRef endRef;
    Vector3f endPos, target = corridor.m_Target;
    if (rejoin < windowEnd)
    {
        endRef = path[rejoin];
        endPos = rejoin + 1 < path.size() ? GetMiddle(endRef, navMesh) : target;
    }
    else
    {
        endRef = blocked + kWindow < path.size() ? 0 : FindNearest(target, agent, filter, query, endPos);
        if (!endRef)
            return blocked >= kNearby && !isFullCheck;
        target = endPos;
        rejoin = path.size() - 1;
    }

    dynamic_array<NavMeshPolyRef> repaired(1, start, kMemTempAlloc);
    if (!AppendWay(repaired, agent.m_Position, endPos, endRef, filter, query))
        return false;
    repaired.insert(repaired.end(), path.begin() + rejoin + 1, path.end());
    constexpr size_t kShort = 8;
    if (repaired.size() < kShort && agent.Does(kCrowdAutoRepath) && repaired.back() != path.back())
        agent.Set(kCrowdAgentRepathRequested);
    corridor.SetPath(repaired.data(), repaired.size(), target, corridor.m_Flags & kCorridorPartial, query);
    PreferFormerCorners(agent, filter, query);
    return true;
}
} // namespace

float GetRemainingDistance(const Vector3f& position, const CornerBuffer& corners, const PathCorridor& corridor)
{
    if (corners.count == 0)
        return Magnitude(corridor.m_Target - position);
    if (!(corners.LastFlags() & kCornerEnd))
        return __builtin_inff();
    float distance = Magnitude(corners.points[0] - position);
    for (int32_t i = 1; i < corners.count; ++i)
        distance += Magnitude(corners.points[i] - corners.points[i - 1]);
    return distance;
}

/// The agent stands where it is, and asks for another path.
static void LosePath(CrowdAgent& agent, NavMeshPolyRef poly, const NavMesh& navMesh)
{
    agent.m_Corridor.Reset(poly, agent.m_Position, navMesh);
    agent.m_Boundary.Clear();
    agent.m_Corners.count = 0;
    agent.m_NeighbourCount = 0;
    agent.Set(kCrowdAgentPathRequestPending, false);
    agent.Set(kCrowdAgentRepathRequested);
    agent.m_TargetRef = 0;
    agent.m_State = kCrowdAgentIdle;
    agent.m_RemainingDistance = -1;
    agent.m_DesiredVelocity = Vector3f::kZero;
}

bool ValidateAndRepairCorridor(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query)
{
    const NavMesh& navMesh = *query.GetNavMesh();
    PathCorridor& corridor = agent.m_Corridor;
    NavMeshPolyRef poly = corridor.GetFirstPoly();
    if (IsBlocked(poly, navMesh, filter))
    {
        // The ground has gone from below the agent.
        Vector3f nearest;
        const NavMeshPolyRef found = FindNearest(agent.m_Position, agent, filter, query, nearest);
        if (!found)
        {
            LosePath(agent, poly, navMesh);
            return false;
        }
        poly = found;
        agent.m_Position = corridor.m_Position = nearest;
    }
    if (agent.m_State == kCrowdAgentIdle)
    {
        corridor.Reset(poly, agent.m_Position, navMesh);
        return true;
    }

    constexpr size_t kChecked = 8;
    const size_t size = corridor.m_Path.size();
    const size_t checked = corridor.m_Flags & kCorridorFullCheck ? size : std::min(size, kChecked);
    size_t blocked = 0;
    while (blocked < checked && !IsBlocked(corridor.m_Path[blocked], navMesh, filter))
        ++blocked;
    if (blocked == checked || RepairCorridor(agent, filter, query, poly, blocked))
        return true;
    LosePath(agent, poly, navMesh);
    return false;
}

// --- The way ahead ---

/// Whether the path ends elsewhere than the agent was sent, because there was no nearer ground, or no way.
static bool EndsElsewhere(const CrowdAgent& agent)
{
    const Vector3f miss = agent.m_Corridor.m_Target - agent.m_RequestedTarget;
    return agent.m_Corridor.m_Flags & kCorridorPartial || std::hypot(miss.x, miss.z) > agent.m_Params.m_Radius ||
           std::abs(miss.y) > agent.m_Params.m_Height;
}

static bool IsAtEnd(const CrowdAgent& agent)
{
    const float radius = agent.m_Params.m_Radius;
    return SqrMagnitude(agent.m_Corridor.m_Target - agent.m_Position) < radius * radius;
}

bool NeedsRepath(const CrowdAgent& agent, const NavMesh& navMesh)
{
    const PathCorridor& corridor = agent.m_Corridor;
    if (!agent.Has(kCrowdAgentHasDestination) || !agent.Does(kCrowdAutoRepath))
        return false;
    if (!(corridor.m_Flags & kCorridorValid))
        return true;
    if (!IsAtEnd(agent) || !EndsElsewhere(agent))
        return false;
    // It has come as near as it got. Are there new ways?
    const bool isOnLastStep = agent.m_Corners.count == 0 || agent.m_Corners.flags[0] & kCornerEnd;
    return agent.m_KnownWayVersion != navMesh.GetWayVersion() ||
           (corridor.m_Flags & kCorridorPartial && isOnLastStep && corridor.IsStale(navMesh));
}

namespace
{
/// The polygons between an agent and a place.
struct StraightWay
{
    StraightWay(const CrowdAgent& agent, const Vector3f& point, const QueryFilter& filter, const NavMeshQuery& query)
    {
        query.Raycast(agent.m_Corridor.GetFirstPoly(), agent.m_Position, point, filter, hit, crossed, &count,
                      kMaxCrossed);
    }

    bool IsFree() const { return hit.m_T > 0.99F; }
    bool IsLong() const { return count == kMaxCrossed; } ///< and perhaps not all of it is in `crossed`
    /// Returns false when that changes nothing: the corridor has none of the other polygons.
    bool Take(PathCorridor& corridor) const
    {
        if (std::equal(crossed, crossed + std::min<size_t>(count, corridor.m_Path.size()), corridor.m_Path.begin()))
            return false; // the corridor goes that way already, as most do
        dynamic_array<NavMeshPolyRef> path(corridor.m_Path);
        if (!MergePathStart(path, crossed, count) || path == corridor.m_Path)
            return false;
        corridor.m_Path.swap(path);
        return true;
    }

    static constexpr int32_t kMaxCrossed = 32;
    NavMeshPolyRef crossed[kMaxCrossed];
    int32_t count;
    NavMeshRaycastHit hit;
};
} // namespace

/// Searches a shorter way to a corner, from which the corridor goes on as before. `poly` begins there.
static void TakeWayToCorner(PathCorridor& corridor, const Vector3f& corner, NavMeshPolyRef poly,
                            const QueryFilter& filter, NavMeshQuery& query)
{
    const dynamic_array<NavMeshPolyRef>& path = corridor.m_Path;
    const NavMeshPolyRef* rejoin = std::find(path.begin(), path.end(), poly);
    if (rejoin == path.end())
        return;
    if (IsOffMeshRef(poly) && rejoin != path.begin())
        --rejoin;
    dynamic_array<NavMeshPolyRef> way(1, corridor.GetFirstPoly());
    if (!AppendWay(way, corridor.m_Position, corner, *rejoin, filter, query))
        return;
    way.insert(way.end(), rejoin + 1, path.end());
    TakeIfCheaper(corridor, way, filter, query);
}

void UpdateCorners(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query)
{
    PathCorridor& corridor = agent.m_Corridor;
    CornerBuffer& corners = agent.m_Corners;
    if (!NavMeshSucceeded(corridor.FindCorners(corners, query)))
    {
        corridor.m_Flags |= kCorridorFullCheck;
        if (ValidateAndRepairCorridor(agent, filter, query))
        {
            corridor.FindCorners(corners, query);
            corridor.m_Flags &= ~kCorridorFullCheck;
        }
    }
    agent.m_RemainingDistance = GetRemainingDistance(agent.m_Position, corners, corridor);

    constexpr float kNearSqr = 0.0001F;
    const auto isAway = [&](const Vector3f& corner) { return SqrMagnitude(corner - agent.m_Position) >= kNearSqr; };
    if (corners.count == 1 && isAway(corners.points[0]))
        if (const StraightWay straight(agent, corners.points[0], filter, query); straight.IsFree())
            straight.Take(corridor);
    if (corners.count < 2 || !isAway(corners.points[1]))
        return;
    // Straight to the second corner, if that costs less than around the first.
    const auto getCost = [&](NavMeshPolyRef poly, const Vector3f& from, const Vector3f& to)
    {
        NavMeshRaycastHit hit;
        query.Raycast(poly, from, to, filter, hit);
        return hit.m_PathCost;
    };
    const Vector3f &first = corners.points[0], &second = corners.points[1];
    const StraightWay straight(agent, second, filter, query);
    if (!straight.IsFree() || straight.hit.m_PathCost < 1 ||
        straight.hit.m_PathCost >=
            getCost(corridor.GetFirstPoly(), agent.m_Position, first) + getCost(corners.polys[0], first, second))
        return;
    // Along the edge of its path, it may walk on the wrong side. It would go back for that. Far corners have time: a
    // search that long would find nothing, and come again in each frame.
    if (!straight.Take(corridor) && !straight.IsLong())
        TakeWayToCorner(corridor, second, corners.polys[1], filter, query);
}

// --- Where the manager sends its agents ---

void CrowdManager::FindNewGround(CrowdHandle handle)
{
    CrowdAgent* agent = GetAgentForChange(handle);
    if (agent && GetNavMesh() && !agent->IsOnLink() && !GetNavMesh()->IsValidPolyRef(agent->m_Corridor.GetFirstPoly()))
        ValidateAndRepairCorridor(*agent, GetFilter(*agent), m_NavMeshQuery);
}

void CrowdManager::StandStill(CrowdAgent& agent, NavMeshPolyRef poly, const Vector3f& point)
{
    if (GetNavMesh())
        agent.m_Corridor.Reset(poly, point, *GetNavMesh());
    else
        agent.m_Corridor = PathCorridor();
    agent.m_Corridor.m_Flags = 0;
    agent.m_Corners.count = 0;
    agent.m_State = kCrowdAgentIdle;
    agent.m_RemainingDistance = -1;
}

/// Whether a target is still nearly where it was, as for agents who hunt somebody.
static bool IsSameTarget(const CrowdAgent& agent, const Vector3f& before, const Vector3f& now)
{
    const float near = agent.m_Params.m_Radius * 4;
    return SqrMagnitude(before - now) < near * near;
}

/// Whether the way to one target leads most of the way to another one. Who stands at the first gets nowhere.
static bool LeadsFar(const CrowdAgent& agent, const Vector3f& before, const Vector3f& now)
{
    return SqrMagnitude(before - now) * 4 < SqrMagnitude(before - agent.m_Position);
}

/// Whether an agent may go to the first target until the way to the second is found. Far ones are searched for long,
/// and meanwhile they may go far.
static bool IsSameWay(const CrowdAgent& agent, const Vector3f& before, const Vector3f& now)
{
    return IsSameTarget(agent, before, now) || LeadsFar(agent, before, now);
}

bool CrowdManager::SetAgentDestination(CrowdHandle handle, const Vector3f& position)
{
    CrowdAgent* found = GetAgentForChange(handle);
    if (!found)
        return false;
    CrowdAgent& agent = *found;
    agent.m_RequestedTarget = position;
    agent.m_KnownWayVersion = GetNavMesh() ? GetNavMesh()->GetWayVersion() : 0;
    agent.Set(kCrowdAgentHasDestination);
    Vector3f point;
    const NavMeshPolyRef poly = FindNearestPoly(position, agent.m_Params.m_Radius, GetFilter(agent), point);
    if (!poly)
    {
        agent.m_TargetRef = 0;
        return false;
    }
    if (!agent.IsOnLink())
        agent.m_State = kCrowdAgentMoving;

    if (agent.m_PathRequestState == kPathRequestSearching)
    {
        const bool isOn = agent.Has(kCrowdAgentPathRequestPending);
        if (poly == agent.m_TargetRef || (isOn && IsSameWay(agent, agent.m_PendingTarget, point)))
        {
            // The path that is being searched ends there, or nearly. To begin anew each time would find none.
            agent.Set(kCrowdAgentTargetMovedOn, poly != agent.m_TargetRef);
            agent.m_PendingTarget = point;
            return true;
        }
        EndPathRequest(agent);
    }
    else if (agent.m_PathRequestState == kPathRequestNone && !agent.m_Corridor.IsStale(*GetNavMesh()) &&
             agent.m_Corridor.GetLastPoly() == poly)
    {
        agent.m_Corridor.m_Target = point;
        agent.m_Corridor.m_Flags = kCorridorValid;
        agent.m_RemainingDistance = -1;
        return true;
    }
    if (agent.m_PathRequestState == kPathRequestNone)
        m_PathRequests.push_back(GetIndex(agent));
    agent.m_PathRequestState = kPathRequestQueued;
    agent.Set(kCrowdAgentPathRequestPending);
    agent.m_TargetRef = poly;
    agent.m_PendingTarget = point;
    return true;
}

void CrowdManager::EndPathRequest(CrowdAgent& agent)
{
    if (agent.m_PathRequestState == kPathRequestNone)
        return;
    if (agent.m_PathRequestState == kPathRequestSearching)
    {
        m_PathQueue.Cancel();
        m_CurrentPathRequest = 0;
    }
    agent.m_PathRequestState = kPathRequestNone;
    agent.Set(kCrowdAgentPathRequestPending, false);
    erase(m_PathRequests, int32_t(GetIndex(agent)));
}

/// Who already goes nearly there can wait, as those who follow others can. But every second turn is by the order in
/// which they asked, since some may ask in vain again and again.
void CrowdManager::ChooseNextPathRequest()
{
    m_IsTurnInOrder = !m_IsTurnInOrder;
    if (m_IsTurnInOrder)
        return;
    const auto isWaiting = [&](int32_t index)
    {
        const CrowdAgent& agent = m_Agents[index];
        return !LeadsFar(agent, agent.m_Corridor.m_Target, agent.m_PendingTarget);
    };
    const auto next = std::find_if(m_PathRequests.begin(), m_PathRequests.end(), isWaiting);
    if (next != m_PathRequests.end())
        std::rotate(m_PathRequests.begin(), next, next + 1);
}

void CrowdManager::UpdatePathfinding()
{
    int32_t budget = m_PathfindingIterationsPerFrame;
    while (!m_PathRequests.empty())
    {
        if (m_Agents[m_PathRequests[0]].m_PathRequestState == kPathRequestQueued)
            ChooseNextPathRequest();
        CrowdAgent& agent = m_Agents[m_PathRequests[0]];
        PathCorridor& corridor = agent.m_Corridor;
        if (agent.m_PathRequestState == kPathRequestQueued && agent.Has(kCrowdAgentPathRequestPending))
        {
            const QueryFilter& filter = GetFilter(agent);
            agent.m_TargetRef =
                FindNearestPoly(agent.m_RequestedTarget, agent.m_Params.m_Radius, filter, agent.m_PendingTarget);
            m_CurrentPathRequest = agent.m_TargetRef && corridor.GetFirstPoly()
                                       ? m_PathQueue.Request(corridor.GetFirstPoly(), agent.m_TargetRef,
                                                             corridor.m_Position, agent.m_PendingTarget, filter)
                                       : 0;
            if (m_CurrentPathRequest)
            {
                // It goes on where it went before. To stand still would hold up whoever hunts somebody.
                agent.m_PathRequestState = kPathRequestSearching;
                corridor.m_Flags = kCorridorValid;
                agent.Set(kCrowdAgentTargetMovedOn, false);
            }
        }
        if (agent.m_PathRequestState == kPathRequestSearching && agent.Has(kCrowdAgentPathRequestPending))
        {
            budget -= m_PathQueue.Update(budget);
            const bool isOurs = m_PathQueue.GetRequestId() == m_CurrentPathRequest;
            if (isOurs && m_PathQueue.GetStatus() & kNavMeshInProgress)
                return; // the search goes on in the next frame
            if (isOurs && NavMeshSucceeded(m_PathQueue.GetStatus()))
                TakePath(agent);
            else
                corridor.m_Flags &= ~kCorridorValid;
        }
        const bool looksOn = agent.m_PathRequestState == kPathRequestSearching && agent.Has(kCrowdAgentTargetMovedOn);
        EndPathRequest(agent);
        if (looksOn)
            SetAgentDestination(EncodeCrowdHandle(kCrowdHandleAgent, GetIndex(agent), agent.m_Salt),
                                agent.m_RequestedTarget);
        if (budget <= 0)
            return;
    }
}

/// The search has found it. Meanwhile the agent went on, perhaps to other polygons.
void CrowdManager::TakePath(CrowdAgent& agent)
{
    PathCorridor& corridor = agent.m_Corridor;
    const QueryFilter& filter = GetFilter(agent);
    Vector3f end;
    const NavMeshStatus status =
        m_PathQueue.GetResult(m_CurrentPathRequest, m_PathBuffer, end, corridor.m_NavMeshVersion);
    if (!NavMeshSucceeded(status) || m_PathBuffer.empty())
        return;
    const NavMeshPolyRef last = m_PathBuffer.back();
    const bool isThere = last == agent.m_TargetRef;
    if (isThere)
        end = agent.m_PendingTarget;
    if ((!isThere || agent.Has(kCrowdAgentTargetMovedOn)) &&
        !NavMeshSucceeded(m_NavMeshQuery.ClosestPointOnPoly(last, end, end)))
        return;
    dynamic_array<NavMeshPolyRef> way(kMemTempAlloc);
    if (!FindWayToPath(way, corridor, m_PathBuffer, m_PathQueue.GetStart(), filter, m_NavMeshQuery))
    {
        agent.Set(kCrowdAgentRepathRequested); // it has jumped down somewhere, or was put elsewhere
        return;
    }
    BeginWithWay(m_PathBuffer, way);
    corridor.SetPath(m_PathBuffer.data(), m_PathBuffer.size(), end, status & kNavMeshPartialResult, m_NavMeshQuery);
    if (status & kNavMeshOutOfNodes && IsAtEnd(agent)) // it would end so again
        corridor.m_NavMeshVersion = GetNavMesh()->GetOffMeshConnectionVersion();

    // Who hunts somebody gets a new path whenever the other reaches the next polygon.
    if (agent.m_Corners.LastFlags() & kCornerEnd && IsSameTarget(agent, agent.m_Corners.Last(), end))
        PreferFormerCorners(agent, filter, m_NavMeshQuery);
    LetOthersFollow(agent);
}

/// A group that is sent somewhere sets out together, along the first path that is found. To search them all may take
/// seconds: until it is their turn, the others would stand, or go on where they went before.
void CrowdManager::LetOthersFollow(const CrowdAgent& leader)
{
    const PathCorridor& found = leader.m_Corridor;
    const float lengthSqr = SqrMagnitude(found.m_Target - leader.m_Position);
    const auto isNear = [&](const CrowdAgent& agent)
    { return SqrMagnitude(agent.m_Position - leader.m_Position) * 16 < lengthSqr; };
    // With a wall between them, its own way may lead around the other end.
    const auto isDetour = [&](const CrowdAgent& agent, const dynamic_array<NavMeshPolyRef>& way)
    {
        const Vector3f &from = agent.m_Corridor.m_Position, &to = leader.m_Position;
        return way.size() > 1 && m_NavMeshQuery.GetPathCost(from, to, way.data(), way.size(), QueryFilter()) >
                                     Magnitude(to - from) * 1.5F + agent.m_Params.m_Radius * 4;
    };
    dynamic_array<NavMeshPolyRef> way(kMemTempAlloc);
    int32_t failuresLeft = 4; // each is a long search
    for (const int32_t index : m_PathRequests)
    {
        CrowdAgent& agent = m_Agents[index];
        PathCorridor& corridor = agent.m_Corridor;
        if (&agent == &leader || agent.m_State != kCrowdAgentMoving || !corridor.GetFirstPoly() || !isNear(agent) ||
            IsSameWay(agent, corridor.m_Target, agent.m_PendingTarget) ||
            !IsSameWay(agent, found.m_Target, agent.m_PendingTarget) || GetFilter(agent) != GetFilter(leader))
            continue;
        if (!FindWayToPath(way, corridor, found.m_Path, leader.m_Position, GetFilter(agent), m_NavMeshQuery))
        {
            if (--failuresLeft == 0)
                return;
            continue;
        }
        if (isDetour(agent, way))
            continue;
        m_PathBuffer.assign(found.m_Path.begin(), found.m_Path.end());
        BeginWithWay(m_PathBuffer, way);
        corridor.SetPath(m_PathBuffer.data(), m_PathBuffer.size(), found.m_Target, found.m_Flags & kCorridorPartial,
                         m_NavMeshQuery);
        corridor.m_NavMeshVersion = found.m_NavMeshVersion;
    }
}

void CrowdManager::UpdateTopologyOptimization(float deltaTime)
{
    constexpr float kInterval = 0.5F;
    CrowdAgent* next = nullptr;
    float longest = kInterval;
    for (const int32_t index : m_ActiveAgents)
    {
        CrowdAgent& agent = m_Agents[index];
        if (agent.m_State != kCrowdAgentMoving || agent.m_Corridor.m_Path.size() < 3)
            continue;
        agent.m_TopologyOptimizationTime += deltaTime;
        if (agent.m_TopologyOptimizationTime > longest)
        {
            longest = agent.m_TopologyOptimizationTime;
            next = &agent;
        }
    }
    if (!next)
        return;
    next->m_Corridor.OptimizePathTopology(m_NavMeshQuery, GetFilter(*next));
    next->m_TopologyOptimizationTime = 0;
}

void CrowdManager::SetAgentPath(CrowdHandle handle, const Vector3f& start, const Vector3f& end,
                                const NavMeshPolyRef* polys, int32_t count, bool isPartial)
{
    CrowdAgent* found = GetAgentForChange(handle);
    if (!found || !GetNavMesh())
        return;
    CrowdAgent& agent = *found;
    EndPathRequest(agent); // the running search would replace this path
    const QueryFilter& filter = GetFilter(agent);
    const auto isBlocked = [&](NavMeshPolyRef poly) { return IsBlocked(poly, *GetNavMesh(), filter); };
    PathCorridor& corridor = agent.m_Corridor;
    const NavMeshPolyRef* const last = polys + count;
    if (agent.IsOnLink())
    {
        // A path that leads over where it will land goes on from there. Scripts may give it one in each frame.
        const NavMeshPolyRef* const landing = std::find(polys, last, corridor.GetFirstPoly());
        if (landing != last && std::none_of(landing, last, isBlocked))
        {
            corridor.SetPath(landing, last - landing, end, isPartial, m_NavMeshQuery);
            agent.m_RequestedTarget = agent.m_PendingTarget = end;
            return;
        }
        ReleaseLink(agent);
        Vector3f point = agent.m_Position;
        const NavMeshPolyRef poly = FindNearestPoly(agent.m_Position, agent.m_Params.m_Radius, filter, point);
        StandStill(agent, poly, point);
    }

    const NavMeshPolyRef current = corridor.GetFirstPoly();
    const NavMeshPolyRef* const first = current ? std::find(polys, last, current) : polys;
    bool isAccepted = false;
    if (count > 0 && first != last)
    {
        isAccepted = std::none_of(first, last, isBlocked);
        if (isAccepted)
            corridor.SetPath(first, last - first, end, isPartial, m_NavMeshQuery);
    }
    else if (count > 0)
    {
        // It stands beside the path: perhaps it can step over.
        corridor.Reset(polys[0], start, *GetNavMesh());
        corridor.SetPath(polys, count, end, isPartial, m_NavMeshQuery);
        corridor.MovePosition(agent.m_Position, m_NavMeshQuery, filter);
        isAccepted = corridor.GetFirstPoly() == current;
    }
    if (!isAccepted)
    {
        StandStill(agent, current, agent.m_Position);
        return;
    }
    corridor.FindCorners(agent.m_Corners, m_NavMeshQuery);
    agent.m_State = kCrowdAgentMoving;
    agent.m_RemainingDistance = -1;
    agent.m_RequestedTarget = agent.m_PendingTarget = end;
}

void CrowdManager::ResetAgentPath(CrowdHandle handle)
{
    CrowdAgent* agent = GetAgentForChange(handle);
    if (!agent)
        return;
    // Its path begins where it will land. As long as it waits for a script that takes it there, it stays on its side.
    constexpr float kWaitingSqr = 0.0001F;
    const bool isWaiting =
        agent->IsOnLink() && SqrMagnitude(agent->m_Position - GetLink(*agent).m_StartPosition) < kWaitingSqr;
    ReleaseLink(*agent);
    NavMeshPolyRef poly = agent->m_Corridor.GetFirstPoly();
    Vector3f point = agent->m_Position;
    if (isWaiting)
        if (const NavMeshPolyRef nearest =
                FindNearestPoly(agent->m_Position, agent->m_Params.m_Radius, GetFilter(*agent), point))
            poly = nearest;
    StandStill(*agent, poly, point);
    agent->m_Corridor.m_Flags = agent->m_Corridor.GetFirstPoly() ? kCorridorValid : 0;
    agent->m_DesiredVelocity = Vector3f::kZero;
    agent->m_Flags &= ~(kCrowdAgentPathRequestPending | kCrowdAgentStopped | kCrowdAgentHasDestination |
                        kCrowdAgentRepathRequested | kCrowdAgentTargetMovedOn);
    agent->m_TargetRef = 0;
    agent->m_RequestedTarget = agent->m_Position;
}

// --- What scripts ask ---

bool CrowdManager::AgentHasPath(CrowdHandle handle) const
{
    const CrowdAgent* agent = GetAgent(handle);
    return agent && (agent->m_Corners.count > 0 || agent->m_Corridor.m_Path.size() >= 2 || agent->IsOnLink());
}

bool CrowdManager::IsAgentPathStale(CrowdHandle handle) const
{
    const CrowdAgent* agent = GetAgent(handle);
    return agent && GetNavMesh() && agent->m_Corridor.IsStale(*GetNavMesh());
}

float CrowdManager::GetAgentRemainingDistance(CrowdHandle handle) const
{
    const CrowdAgent* agent = GetAgent(handle);
    if (!agent)
        return 0;
    if (agent->m_RemainingDistance >= 0)
        return agent->m_RemainingDistance;
    CornerBuffer corners;
    if (agent->IsOnLink() || !GetNavMesh() || !NavMeshSucceeded(agent->m_Corridor.FindCorners(corners, m_NavMeshQuery)))
        return __builtin_inff();
    return GetRemainingDistance(agent->m_Position, corners, agent->m_Corridor);
}
