/*
 * Carries agents across off-mesh links, one at a time on each link that is listed as occupied.
 * TriggerOffMeshLinks gathers the agents that have come close to a link and offers it to them in
 * order of waiting time. StepOnOffMeshLink claims the link, cuts the path behind it and records
 * the crossing, which MoveOverOffMeshLinks then advances by time. A crossing ends there or in
 * CompleteAgentOffMeshLink, and both give the link back through ReleaseLink.
 */
#include "Modules/AI/Crowd/CrowdManager.h"

#include <algorithm>

namespace
{
/// How far an agent reaches around itself, in radii.
constexpr float kReach = 2.25F;

/// Cuts the corridor behind the connection, and tells where the agent will land. Returns false when the path doesn't
/// lead over it.
bool MoveOverOffMeshConnection(PathCorridor& corridor, NavMeshPolyRef ref, const Vector3f& position, Vector3f& end,
                               const NavMesh& navMesh)
{
    dynamic_array<NavMeshPolyRef>& path = corridor.m_Path;
    const auto found = std::find(path.begin(), path.end(), ref);
    // A connection at the very end of the path has no polygon to land on, so it can't be crossed.
    if (found == path.end() || found + 1 == path.end())
        return false;
    const NavMeshPolyRef previous = found != path.begin() ? found[-1] : 0, next = found[1];
    const OffMeshConnection* connection = navMesh.GetOffMeshConnectionByRef(ref);
    Vector3f start;
    // The agent's position only matters for connections with a width.
    if (!connection ||
        !NavMeshSucceeded(connection->m_Width > 0
                              ? navMesh.GetOffMeshConnectionEndPoints(previous, ref, next, position, start, end)
                              : navMesh.GetOffMeshConnectionPolyEndPoints(previous, ref, start, end)))
        return false;
    // Nothing is changed before the end points are known, so a failure leaves the corridor whole.
    // The connection itself goes too: the path then begins with the polygon of landing, which fits
    // the new position.
    path.erase(path.begin(), found + 1);
    corridor.m_Position = end;
    return true;
}
} // namespace

void CrowdManager::ReleaseLink(CrowdAgent& agent)
{
    // This is a reference into the agent's link, so the list entry must be erased before the ref
    // is zeroed. The other fields stay readable afterwards, and callers still use m_LinkEnd.
    NavMeshPolyRef& ref = GetLink(agent).m_LinkRef;
    if (ref)
        erase(m_OccupiedOffMeshLinks, ref);
    ref = 0;
}

void CrowdManager::CompleteAgentOffMeshLink(CrowdHandle handle)
{
    CrowdAgent* agent = GetAgentForChange(handle);
    if (!agent || !GetLink(*agent).m_LinkRef)
        return;
    ReleaseLink(*agent);
    // The corridor was already cut when the agent stepped on, so only the agent itself has to jump
    // to the end.
    agent->m_State = kCrowdAgentMoving;
    agent->m_RemainingDistance = -1;
    agent->m_Position = GetLink(*agent).m_LinkEnd;
}

void CrowdManager::SetAgentOffMeshLinkRef(CrowdHandle handle, NavMeshPolyRef ref)
{
    if (CrowdAgent* agent = GetAgentForChange(handle))
        GetLink(*agent).m_LinkRef = ref;
}

bool CrowdManager::IsOffMeshLinkOccupied(NavMeshPolyRef ref) const
{
    return contains(m_OccupiedOffMeshLinks, ref);
}

/// Lets agents begin to cross their links. Those who have waited longest go first.
void CrowdManager::TriggerOffMeshLinks(float deltaTime)
{
    dynamic_array<int32_t> waiting(kMemTempAlloc);
    for (const int32_t index : m_ActiveAgents)
    {
        CrowdAgent& agent = m_Agents[index];
        if (agent.IsOnLink())
            continue;
        const CornerBuffer& corners = agent.m_Corners;
        // Who stands would keep others from the link. But scripts that carry agents over may also move them up to it.
        const bool stands = agent.Has(kCrowdAgentStopped) ||
                            (agent.m_Params.m_MaxSpeed == 0 && agent.Does(kCrowdAutoTraverseOffMeshLink));
        bool isNear = false;
        if (corners.LastFlags() & kCornerOffMeshConnection)
        {
            const float distanceSqr = SqrMagnitude(corners.Last() - agent.m_Position);
            const float reach = kReach * agent.m_Params.m_Radius;
            // With a radius of 0.5 the reach is 1.125 m. At 3.5 m/s and a frame of 0.4 s, the
            // second test extends it to 1.4 m.
            isNear = distanceSqr < reach * reach ||
                     distanceSqr < SqrMagnitude(agent.m_Velocity) * deltaTime * deltaTime; // it would run past
        }
        else
        {
            // The time is only lost when the path no longer leads to a link next. An agent that is
            // stopped or pushed aside keeps its place in the order.
            GetLink(agent).m_WaitingTime = 0;
        }
        if (isNear && !stands)
        {
            agent.m_State = kCrowdAgentWaitingForOffMeshLink;
            GetLink(agent).m_WaitingTime += deltaTime;
            waiting.push_back(index);
        }
        else if (agent.m_State == kCrowdAgentWaitingForOffMeshLink)
        {
            agent.m_State = kCrowdAgentMoving;
        }
    }
    std::sort(waiting.begin(), waiting.end(),
              [&](int32_t a, int32_t b)
              {
                  const float timeA = m_AgentOffMeshLinks[a].m_WaitingTime,
                              timeB = m_AgentOffMeshLinks[b].m_WaitingTime;
                  // The index breaks ties, so that equal times give the same order on each run.
                  return timeA != timeB ? timeA > timeB : a < b;
              });
    // The first to step on occupies the link at once, so later agents in this loop that want the
    // same one keep waiting.
    for (const int32_t index : waiting)
        StepOnOffMeshLink(m_Agents[index]);
}

void CrowdManager::StepOnOffMeshLink(CrowdAgent& agent)
{
    const CornerBuffer& corners = agent.m_Corners;
    // Relies on the caller having checked that the last corner is a connection.
    const NavMeshPolyRef ref = corners.polys[corners.count - 1];
    if (IsOffMeshLinkOccupied(ref))
        return;
    Vector3f end;
    if (!MoveOverOffMeshConnection(agent.m_Corridor, ref, agent.m_Position, end, *GetNavMesh()))
    {
        // The agent can't cross with this path, so the corridor is marked as no longer valid.
        agent.m_Corridor.m_Flags &= ~kCorridorValid;
        return;
    }
    // Fields that aren't named fall back to their defaults, which resets progress and waiting time
    // to 0. The corners are read here and so may only be cleared below.
    GetLink(agent) = {.m_StartPosition = agent.m_Position,
                      .m_LinkStart = corners.Last(),
                      .m_LinkEnd = end,
                      .m_LinkRef = ref,
                      .m_Length = Magnitude(end - corners.Last())};
    m_OccupiedOffMeshLinks.push_back(ref);
    agent.m_State = kCrowdAgentOnOffMeshLink;
    agent.m_Corners.count = 0;
    agent.m_NeighbourCount = 0;
}

void CrowdManager::MoveOverOffMeshLinks(float deltaTime)
{
    for (const int32_t index : m_ActiveAgents)
    {
        CrowdAgent& agent = m_Agents[index];
        CrowdAgentOffMeshLink& link = m_AgentOffMeshLinks[index];
        // A stopped agent stays where it is on the link and keeps it occupied.
        if (agent.Has(kCrowdAgentStopped) || !link.m_LinkRef || !agent.Does(kCrowdAutoTraverseOffMeshLink))
            continue;
        link.m_Progress += 2 * agent.m_Params.m_MaxSpeed * deltaTime;

        // The agent first goes to the start of the link, and then over it.
        const float blend = std::min(0.15F * link.m_Length, kReach * agent.m_Params.m_Radius);
        // A link of length 0 counts as done at once, instead of dividing by 0.
        const auto getPart = [](float done, float all) { return all > 0 ? done / all : 1; };
        Vector3f direction;
        if (link.m_Progress < blend)
        {
            agent.m_Position = Lerp(link.m_StartPosition, link.m_LinkStart, getPart(link.m_Progress, blend));
            direction = link.m_LinkStart - link.m_StartPosition;
        }
        else
        {
            // The approach uses up part of the length. With a length of 4 and a radius of 0.5,
            // blend is 0.6, so the whole link is covered while progress goes from 0.6 to 4; at 2.3
            // the agent is halfway.
            agent.m_Position =
                Lerp(link.m_LinkStart, link.m_LinkEnd, getPart(link.m_Progress - blend, link.m_Length - blend));
            direction = link.m_LinkEnd - link.m_LinkStart;
        }
        if (link.m_Progress >= link.m_Length)
        {
            ReleaseLink(agent);
            agent.m_State = kCrowdAgentMoving;
            agent.m_RemainingDistance = -1;
            // Progress may have overshot the length, so the corridor settles where the agent
            // really stands on the ground.
            agent.m_Corridor.MovePosition(agent.m_Position, m_NavMeshQuery, GetFilter(agent));
            agent.m_Position = agent.m_Corridor.m_Position;
            direction = agent.m_Position - link.m_LinkEnd;
        }
        agent.m_Velocity = agent.m_NewVelocity = NormalizeSafe(direction) * agent.m_Params.m_MaxSpeed;
    }
}
