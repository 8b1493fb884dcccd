#include "Modules/AI/Steering/AgentSteering.h"
#include "Runtime/Logging/LogEntry.h"

#include <cmath>

void CollectNeighbours(CrowdAgent& agent, const CrowdUpdateContext& context)
{
    agent.m_NeighbourCount = 0;
    if (agent.IsOnLink() || !agent.Does(kCrowdObstacleAvoidance))
        return;
    const float speed = agent.m_Params.m_MaxSpeed, radius = agent.m_Params.m_Radius, time = context.predictionTime;
    const Vector2f position(agent.m_Position.x, agent.m_Position.z), range = Vector2f::kOne * (speed * time + radius);
    constexpr int32_t kMaxCandidates = 64;
    CrowdHandle candidates[kMaxCandidates];
    const int32_t count = context.grid.QueryItems(position - range, position + range, candidates, kMaxCandidates);

    const bool hasDirection = SqrMagnitude(agent.m_DesiredVelocity) > 0.01F;
    const Vector3f direction = hasDirection ? Normalize(agent.m_DesiredVelocity) : Vector3f::kZero;
    for (int32_t i = 0; i < count; ++i)
    {
        const CrowdHandle handle = candidates[i];
        const uint32_t kind = DecodeCrowdKind(handle), index = DecodeCrowdIndex(handle);
        Vector3f offset, velocity;
        float otherRadius;
        if (kind == kCrowdHandleAgent)
        {
            const CrowdAgent& other = context.agents[index];
            if (&other == &agent || other.m_Params.m_Priority < agent.m_Params.m_Priority)
                continue;
            offset = other.m_Position - agent.m_Position;
            velocity = other.m_Velocity;
            otherRadius = other.m_Params.m_Radius;
        }
        else if (kind == kCrowdHandleObstacle)
        {
            const CrowdObstacle& other = context.obstacles[index];
            offset = other.m_Position - agent.m_Position;
            velocity = other.m_Velocity;
            otherRadius = std::sqrt(other.m_Extents.x * other.m_Extents.x + other.m_Extents.z * other.m_Extents.z);
        }
        else
        {
            LogError("CollectNeighbourObstacles. Unknown neighbour type %i", kind);
            continue;
        }
        if (hasDirection && Dot(offset, direction) < -(radius + otherRadius))
            continue; // behind it
        const float meeting = (Magnitude(offset) - otherRadius - radius) / (Magnitude(velocity) + speed);
        if (meeting > time)
            continue;

        int32_t place = agent.m_NeighbourCount;
        while (place > 0 && agent.m_Neighbours[place - 1].time > meeting)
            --place;
        if (place == CrowdAgent::kMaxNeighbours)
            continue;
        agent.m_NeighbourCount = std::min(agent.m_NeighbourCount + 1, CrowdAgent::kMaxNeighbours);
        std::copy_backward(agent.m_Neighbours + place, agent.m_Neighbours + agent.m_NeighbourCount - 1,
                           agent.m_Neighbours + agent.m_NeighbourCount);
        agent.m_Neighbours[place] = {handle, meeting};
    }
}

void UpdateBoundary(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query,
                    const CrowdUpdateContext& context)
{
    if (agent.IsOnLink() || !agent.Does(kCrowdObstacleAvoidance))
        return;
    const float range = 0.5F * context.predictionTime * agent.m_Params.m_MaxSpeed + agent.m_Params.m_Radius;
    const CornerBuffer& corners = agent.m_Corners;
    const bool hasGoal = corners.count == 0 || corners.flags[0] & (kCornerEnd | kCornerOffMeshConnection);
    const Vector3f& goal = corners.count == 0 ? agent.m_Corridor.m_Target : corners.points[0];
    const NavMeshPolyRef poly = agent.m_Corridor.GetFirstPoly();
    if (hasGoal && SqrMagnitude(goal - agent.m_Position) < range * range)
        agent.m_Boundary.Clear(); // the goal may lie at a wall
    else if (agent.m_Boundary.m_PolyRef != poly ||
             !(SqrMagnitude(agent.m_Boundary.m_Center - agent.m_Position) <= range * range / 16))
        agent.m_Boundary.Update(poly, agent.m_Position, query, filter, range);
}
