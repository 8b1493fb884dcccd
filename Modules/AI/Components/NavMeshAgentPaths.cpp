/*
 * Carries out what scripts ask of an agent by forwarding it, with the agent's handle, to the crowd
 * simulation or to queries on the navigation mesh. Most commands first check that the agent is on
 * a mesh, then synchronize the simulation with a moved transform, and only then use the crowd's
 * data. State comes from the crowd agent and its corridor, the list of polygons that it follows;
 * without an agent, getters fall back to neutral values. Off-mesh links add a little state of
 * their own: the link last disabled is remembered so that it can be enabled again.
 */
#include "Modules/AI/Components/NavMeshAgent.h"
#include "Modules/AI/Components/OffMeshLink.h"
#include "Modules/AI/Data/NavMeshProjectSettings.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Transform/Transform.h"

// What scripts have agents do, and ask them.

static CrowdManager& GetCrowd()
{
    return *GetNavMeshManager().GetCrowdManager();
}

// The guard for operations that need a placed agent: it logs the operation's name and returns
// false, so that callers can leave before they use the handle. Getters that may be polled at any
// time test IsOnNavMesh instead and stay silent.
bool NavMeshAgent::CheckOnNavMesh(const char* operation) const
{
    if (!IsOnNavMesh())
        LogError("\"%s\" can only be called on an active agent that has been placed on a NavMesh.", operation);
    return IsOnNavMesh();
}

// --- Where it is, and where it goes ---

Vector3f NavMeshAgent::GetDestination() const
{
    return IsOnNavMesh() ? GetCrowd().GetAgentDestination(m_AgentHandle) : Vector3f::kInfinity;
}

bool NavMeshAgent::SetDestination(const Vector3f& target)
{
    if (!CheckOnNavMesh("SetDestination"))
        return false;
    // This comes after the guard and before the crowd call, so that the request is made from where
    // the transform has been put, not from an outdated place.
    SynchronizeSimulationIfMoved();
    return GetCrowd().SetAgentDestination(m_AgentHandle, target);
}

float NavMeshAgent::GetRemainingDistance()
{
    // Infinity keeps a test such as "remaining < stopping distance" false for an agent that is
    // nowhere, where 0 would look like an arrival.
    if (!CheckOnNavMesh("GetRemainingDistance"))
        return __builtin_inff();
    SynchronizeSimulationIfMoved();
    return GetCrowd().GetAgentRemainingDistance(m_AgentHandle);
}

Vector3f NavMeshAgent::GetSteeringTarget() const
{
    return IsOnNavMesh() ? GetCrowd().GetAgentSteeringTarget(m_AgentHandle) : GetTransform().GetPosition();
}

Vector3f NavMeshAgent::GetVelocity() const
{
    const CrowdAgent* agent = GetAgent();
    return agent ? agent->m_ActualVelocity : Vector3f::kZero;
}

void NavMeshAgent::SetVelocity(const Vector3f& velocity)
{
    if (IsOnNavMesh())
        GetCrowd().SetAgentVelocity(m_AgentHandle, velocity);
}

Vector3f NavMeshAgent::GetDesiredVelocity() const
{
    const CrowdAgent* agent = GetAgent();
    return agent ? agent->m_NewVelocity : Vector3f::kZero;
}

// There is no guard here, so an agent that is off the mesh can be warped onto it. Success is
// judged afterwards, by whether the replaced agent is on a mesh.
bool NavMeshAgent::Warp(const Vector3f& position)
{
    ReplaceAgent(&position);
    return IsOnNavMesh();
}

void NavMeshAgent::Move(const Vector3f& offset)
{
    if (!CheckOnNavMesh("Move"))
        return;
    SynchronizeSimulationIfMoved();
    // The crowd takes a position, not an offset. The transform follows at once if the agent
    // updates it; otherwise it stays behind and the script has to place it.
    GetCrowd().MoveAgent(m_AgentHandle, GetAgent()->m_Position + offset);
    if (Updates(kUpdatePosition))
        PlaceTransform();
}

void NavMeshAgent::Stop(bool stop)
{
    if (CheckOnNavMesh(stop ? "Stop" : "Resume"))
        GetCrowd().SetAgentStopped(m_AgentHandle, stop);
}

bool NavMeshAgent::IsStopped() const
{
    return CheckOnNavMesh("IsStopped") && GetCrowd().IsAgentStopped(m_AgentHandle);
}

// --- Paths ---

static NavMeshPathStatus GetStatus(const PathCorridor& corridor)
{
    // Validity is tested first, so a corridor without the valid flag counts as invalid even if it
    // is also marked partial.
    return !(corridor.m_Flags & kCorridorValid)  ? kPathInvalid
           : corridor.m_Flags & kCorridorPartial ? kPathPartial
                                                 : kPathComplete;
}

bool NavMeshAgent::HasPath() const
{
    return IsOnNavMesh() && GetCrowd().AgentHasPath(m_AgentHandle);
}

bool NavMeshAgent::IsPathPending() const
{
    const CrowdAgent* agent = GetAgent();
    return agent && agent->Has(kCrowdAgentPathRequestPending);
}

bool NavMeshAgent::IsPathStale() const
{
    return IsOnNavMesh() && GetCrowd().IsAgentPathStale(m_AgentHandle);
}

NavMeshPathStatus NavMeshAgent::GetPathStatus() const
{
    const CrowdAgent* agent = GetAgent();
    return agent ? GetStatus(agent->m_Corridor) : kPathInvalid;
}

Vector3f NavMeshAgent::GetPathEndPosition()
{
    const CrowdAgent* agent = GetAgent();
    return agent ? agent->m_Corridor.m_Target : GetNextPosition();
}

void NavMeshAgent::ResetPath()
{
    if (!CheckOnNavMesh("ResetPath"))
        return;
    SynchronizeSimulationIfMoved();
    GetCrowd().ResetAgentPath(m_AgentHandle);
}

bool NavMeshAgent::SetPath(const NavMeshPath& path)
{
    if (!CheckOnNavMesh("SetPath"))
        return false;
    SynchronizeSimulationIfMoved();
    // An unusable path still has an effect: the agent loses the path that it had. Leaving here
    // also keeps back() below from being called on an empty array.
    if (path.m_Status == kPathInvalid || path.m_Polygons.empty())
    {
        GetCrowd().ResetAgentPath(m_AgentHandle);
        return false;
    }
    GetCrowd().SetAgentPath(m_AgentHandle, path.m_SourcePosition, path.m_TargetPosition, path.m_Polygons.data(),
                            path.m_Polygons.size(), path.m_Status == kPathPartial);
    // The crowd may not take over the whole path. It counts as set if the agent's corridor ends in
    // the same polygon as the path that was given.
    return GetAgent()->m_Corridor.GetLastPoly() == path.m_Polygons.back();
}

void NavMeshAgent::CopyPathTo(NavMeshPath& path) const
{
    // The ground is looked up again before the corridor is read, so that the copy doesn't start
    // from outdated polygons.
    if (IsOnNavMesh())
        GetCrowd().FindNewGround(m_AgentHandle);
    const CrowdAgent* agent = GetAgent();
    if (!agent)
    {
        // The source and target positions keep their old values here, so callers must look at the
        // status before they use them.
        path.m_Polygons.clear();
        path.m_Status = kPathInvalid;
        return;
    }
    const PathCorridor& corridor = agent->m_Corridor;
    path.m_Polygons.reserve(RoundUp(corridor.m_Path.size(), 32));
    path.m_Polygons.assign(corridor.m_Path.begin(), corridor.m_Path.end());
    path.m_SourcePosition = corridor.m_Position;
    path.m_TargetPosition = corridor.m_Target;
    path.m_Status = GetStatus(corridor);
}

int32_t NavMeshAgent::CalculatePath(const Vector3f& target, NavMeshPath& path)
{
    if (!CheckOnNavMesh("CalculatePolygonPath"))
        return 0;
    SynchronizeSimulationIfMoved();
    // The path starts at the corridor's position, not the transform's, and uses the agent's own
    // filter and so its area costs. A target with an infinite or NaN coordinate gives 0 and leaves
    // the path as it was.
    return IsFinite(target) ? GetNavMeshManager().CalculatePath(path, GetAgent()->m_Corridor.m_Position, target,
                                                                *GetCrowd().GetAgentFilter(m_AgentHandle))
                            : 0;
}

// --- The ground around it ---

bool NavMeshAgent::FindClosestEdge(NavMeshHit& hit)
{
    if (!CheckOnNavMesh("DistanceToEdge"))
        return false;
    SynchronizeSimulationIfMoved();
    return GetNavMeshManager().FindClosestEdge(hit, GetAgent()->m_Corridor.m_Position,
                                               *GetCrowd().GetAgentFilter(m_AgentHandle));
}

bool NavMeshAgent::Raycast(const Vector3f& target, NavMeshHit& hit)
{
    if (!CheckOnNavMesh("Raycast"))
        return false;
    SynchronizeSimulationIfMoved();
    return GetNavMeshManager().Raycast(hit, GetAgent()->m_Corridor.m_Position, target,
                                       *GetCrowd().GetAgentFilter(m_AgentHandle));
}

// Needs an existing agent, since the pointer isn't tested: callers check IsOnNavMesh first. On a
// link, the link itself is the current polygon, not the corridor's first one.
NavMeshPolyRef NavMeshAgent::GetCurrentRef() const
{
    const CrowdAgent& agent = *GetAgent();
    return agent.IsOnLink() ? GetCurrentOffMeshLinkRef() : agent.m_Corridor.GetFirstPoly();
}

uint32_t NavMeshAgent::GetCurrentPolygonMask() const
{
    return GetNavMeshManager().GetNavMesh()->GetPolyFlags(GetCurrentRef());
}

// Follows the agent's upcoming corners for up to maxDistance and casts a ray along each leg. True
// means that something blocked the way; false means that the way was clear or that there was
// nothing to follow.
bool NavMeshAgent::SamplePathPosition(uint32_t areaMask, float maxDistance, NavMeshHit& hit)
{
    if (!CheckOnNavMesh("SamplePathPosition"))
        return false;
    SynchronizeSimulationIfMoved();
    const CrowdAgent& agent = *GetAgent();
    hit = {agent.m_Position, Vector3f::kZero, 0, GetCurrentPolygonMask(), 0};
    // Written as a negation so that NaN is turned away along with zero and negative distances.
    if (!(maxDistance > 0) || agent.m_Corners.count == 0)
        return false;

    // A copy, so that narrowing the mask doesn't change the agent's own filter. The caller's mask
    // can only take areas away.
    QueryFilter filter = *GetCrowd().GetAgentFilter(m_AgentHandle);
    filter.m_AreaMask &= areaMask;
    Vector3f start = agent.m_Corridor.m_Position;
    // The ray casts start in this polygon, so if its area is excluded, the way is blocked at
    // distance zero.
    if (!filter.Passes(GetNavMeshManager().GetNavMesh()->GetPolyFlags(agent.m_Corridor.GetFirstPoly())))
    {
        hit.position = start;
        hit.hit = 1;
        return true;
    }
    float travelled = 0;
    for (int32_t i = 0; i < agent.m_Corners.count; ++i)
    {
        Vector3f end = agent.m_Corners.points[i];
        const float length = Magnitude(end - start), remaining = maxDistance - travelled;
        // With legs of 3 and 4 metres and a maxDistance of 5, the first leg is walked whole. The
        // second has 2 metres remaining, so it is the last and is cut at 2 / 4, its middle.
        const bool isLast = length >= remaining;
        if (isLast)
            end = Lerp(start, end, remaining / length);
        const bool isHit = GetNavMeshManager().Raycast(hit, start, end, filter);
        // The ray cast reports the distance along this leg alone; adding the earlier legs makes it
        // count from the start.
        hit.distance += travelled;
        if (isHit)
            return true;
        if (isLast)
        {
            hit.distance = maxDistance;
            return false;
        }
        travelled += length;
        start = end;
    }
    return false;
}

void NavMeshAgent::SetAreaCost(uint32_t area, float cost)
{
    if (!CheckOnNavMesh("SetAreaCost"))
        return;
    // The index is unsigned, so a negative number from a script arrives as a huge one and fails
    // this same test.
    if (area < kNavMeshAreaCount)
        GetCrowd().SetAgentAreaCost(m_AgentHandle, area, cost);
    else
        LogError("Area index out of bounds");
}

float NavMeshAgent::GetAreaCost(uint32_t area) const
{
    if (!CheckOnNavMesh("GetAreaCost"))
        return 0;
    if (area < kNavMeshAreaCount)
        return GetCrowd().GetAgentFilter(m_AgentHandle)->m_AreaCost[area];
    LogError("Area index out of bounds");
    return 0;
}

Object* NavMeshAgent::GetOwner()
{
    if (!IsOnNavMesh())
        return nullptr;
    SynchronizeSimulationIfMoved();
    return Object::IDToPointer(GetNavMeshManager().GetOwnerOfPolygon(GetCurrentRef()));
}

// --- Off-mesh links ---

bool NavMeshAgent::IsOnOffMeshLink() const
{
    const CrowdAgent* agent = GetAgent();
    return agent && agent->IsOnLink();
}

NavMeshPolyRef NavMeshAgent::GetCurrentOffMeshLinkRef() const
{
    return IsOnNavMesh() ? GetCrowd().GetAgentOffMeshLink(m_AgentHandle)->m_LinkRef : 0;
}

void NavMeshAgent::SetCurrentOffMeshLinkRef(NavMeshPolyRef ref)
{
    if (IsOnNavMesh())
        GetCrowd().SetAgentOffMeshLinkRef(m_AgentHandle, ref);
}

// Leaves the end points unset, because the callers get them from different places: the agent's
// link record or the mesh.
OffMeshLinkData NavMeshAgent::DescribeLink(const OffMeshConnection& connection)
{
    return {1, connection.m_Flags != 0, connection.m_UserId, connection.m_LinkType};
}

OffMeshLinkData NavMeshAgent::GetCurrentOffMeshLinkData() const
{
    const OffMeshConnection* connection =
        IsOnOffMeshLink() ? GetNavMeshManager().GetNavMesh()->GetOffMeshConnectionByRef(GetCurrentOffMeshLinkRef())
                          : nullptr;
    if (!connection)
        return {};
    const CrowdAgentOffMeshLink& link = *GetCrowd().GetAgentOffMeshLink(m_AgentHandle);
    OffMeshLinkData data = DescribeLink(*connection);
    data.startPos = link.m_LinkStart;
    data.endPos = link.m_LinkEnd;
    return data;
}

OffMeshLinkData NavMeshAgent::GetNextOffMeshLinkData() const
{
    if (IsOnNavMesh())
        GetCrowd().FindNewGround(m_AgentHandle);
    const CrowdAgent* agent = GetAgent();
    if (!agent || !(agent->m_Corridor.m_Flags & kCorridorValid))
        return {};
    const NavMesh& navMesh = *GetNavMeshManager().GetNavMesh();
    const dynamic_array<NavMeshPolyRef>& path = agent->m_Corridor.m_Path;
    // Starting at 1 guarantees a polygon before the link, which the end point queries need. For a
    // path of A, B, link, C this stops at 2, with B before and C after.
    size_t i = 1;
    while (i < path.size() && !IsOffMeshRef(path[i]))
        ++i;
    const OffMeshConnection* connection = i < path.size() ? navMesh.GetOffMeshConnectionByRef(path[i]) : nullptr;
    if (!connection)
        return {};

    OffMeshLinkData data = DescribeLink(*connection);
    NavMeshStatus status;
    // A link with a width can be entered at different points along its edge, so its ends depend on
    // a reference point. The loop runs backwards and overwrites, so the nearest corner flagged as
    // a link wins; without one, the agent's position stands in.
    if (connection->m_Width > 0)
    {
        Vector3f point = agent->m_Position;
        for (int32_t corner = agent->m_Corners.count; corner-- > 0;)
            if (agent->m_Corners.flags[corner] & kCornerOffMeshConnection)
                point = agent->m_Corners.points[corner];
        status = navMesh.GetOffMeshConnectionEndPoints(path[i - 1], path[i], i + 1 < path.size() ? path[i + 1] : 0,
                                                       point, data.startPos, data.endPos);
    }
    else
    {
        status = navMesh.GetOffMeshConnectionPolyEndPoints(path[i - 1], path[i], data.startPos, data.endPos);
    }
    return NavMeshSucceeded(status) ? data : OffMeshLinkData();
}

void NavMeshAgent::CompleteOffMeshLink()
{
    if (CheckOnNavMesh("CompleteOffMeshLink"))
        GetCrowd().CompleteAgentOffMeshLink(m_AgentHandle);
}

// Does nothing unless the agent is on a link, for enabling as well as disabling. Disabling stores
// the link's polygon and owner in the agent, and enabling acts on what was stored.
void NavMeshAgent::ActivateCurrentOffMeshLink(bool activated)
{
    if (!IsOnOffMeshLink())
        return;
    if (!activated)
    {
        m_DisabledLinkRef = GetCurrentOffMeshLinkRef();
        // Cleared before the lookup, so that a link without a known owner ends up at 0 and not
        // with the owner of an earlier link.
        m_DisabledLinkOwner = 0;
        GetNavMeshManager().GetNavMesh()->GetOffMeshConnectionUserId(m_DisabledLinkRef, m_DisabledLinkOwner);
    }
    // A link that belongs to a component is switched through it. If the owner doesn't resolve to
    // one, the link is addressed by its polygon reference instead.
    if (OffMeshLink* link = PPtr<OffMeshLink>(m_DisabledLinkOwner))
        link->SetActivated(activated);
    else
        GetNavMeshManager().SetOffMeshLinkActivated(m_DisabledLinkRef, activated);
    if (activated)
    {
        m_DisabledLinkOwner = 0;
        m_DisabledLinkRef = 0;
    }
}
