#include "Modules/AI/Steering/AgentSteering.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Float4.h"

#include <algorithm>
#include <bit>
#include <cmath>

void CollectBodies(CrowdUpdateContext& context)
{
    constexpr int32_t kAboveAll = 256; // agents have 8 bits
    context.bodies.clear();
    context.bodies.reserve(context.agents.size() + context.obstacles.size());
    for (const CrowdAgent& agent : context.agents)
        context.bodies.push_back(
            {agent.m_Position, agent.m_Params.m_Radius, Magnitude(agent.m_Velocity), agent.m_Params.m_Priority});
    for (const CrowdObstacle& obstacle : context.obstacles)
    {
        const Vector3f& size = obstacle.m_Extents;
        context.bodies.push_back({obstacle.m_Position, std::sqrt(size.x * size.x + size.z * size.z),
                                  Magnitude(obstacle.m_Velocity), kAboveAll});
    }
}

namespace
{
/// Others as one agent sees them, such that four can be looked at together.
struct Candidates
{
    static constexpr int32_t kCapacity = 64;

    void Add(CrowdHandle handle, const Vector3f& offset, float radius, float speed)
    {
        handles[count] = handle;
        x[count] = offset.x;
        y[count] = offset.y;
        z[count] = offset.z;
        radii[count] = radius;
        speeds[count++] = speed;
    }

    int32_t count = 0;
    CrowdHandle handles[kCapacity];
    float x[kCapacity], y[kCapacity], z[kCapacity];
    float radii[kCapacity];
    float speeds[kCapacity];
};

void FindCandidates(const CrowdAgent& agent, const CrowdUpdateContext& context, float range, Candidates& candidates)
{
    const Vector2f position(agent.m_Position.x, agent.m_Position.z), reach = Vector2f::kOne * range;
    CrowdHandle found[Candidates::kCapacity];
    const int32_t count = context.grid.QueryItems(position - reach, position + reach, found, Candidates::kCapacity);
    const CrowdBody* const self = &context.bodies[size_t(&agent - context.agents.data())];
    for (int32_t i = 0; i < count; ++i)
    {
        const uint32_t kind = DecodeCrowdKind(found[i]);
        if (kind != kCrowdHandleAgent && kind != kCrowdHandleObstacle)
        {
            LogError("CollectNeighbourObstacles. Unknown neighbour type %i", kind);
            continue;
        }
        const size_t first = kind == kCrowdHandleAgent ? 0 : context.agents.size();
        const CrowdBody& other = context.bodies[first + DecodeCrowdIndex(found[i])];
        if (&other != self && other.priority >= self->priority)
            candidates.Add(found[i], other.position - self->position, other.radius, other.speed);
    }
}

void AddNeighbour(CrowdAgent& agent, const CrowdNeighbour& neighbour)
{
    int32_t place = agent.m_NeighbourCount;
    while (place > 0 && agent.m_Neighbours[place - 1].time > neighbour.time)
        --place;
    if (place == CrowdAgent::kMaxNeighbours)
        return;
    agent.m_NeighbourCount = std::min(agent.m_NeighbourCount + 1, CrowdAgent::kMaxNeighbours);
    std::copy_backward(agent.m_Neighbours + place, agent.m_Neighbours + agent.m_NeighbourCount - 1,
                       agent.m_Neighbours + agent.m_NeighbourCount);
    agent.m_Neighbours[place] = neighbour;
}
} // namespace

void CollectNeighbours(CrowdAgent& agent, const CrowdUpdateContext& context)
{
    agent.m_NeighbourCount = 0;
    if (agent.IsOnLink() || !agent.Does(kCrowdObstacleAvoidance))
        return;
    const float speed = agent.m_Params.m_MaxSpeed, radius = agent.m_Params.m_Radius, time = context.predictionTime;
    Candidates others;
    FindCandidates(agent, context, speed * time + radius, others);

    const bool hasDirection = SqrMagnitude(agent.m_DesiredVelocity) > 0.01F;
    const Vector3f direction = hasDirection ? Normalize(agent.m_DesiredVelocity) : Vector3f::kZero;
    for (int32_t first = 0; first < others.count; first += 4)
    {
        const Float4 x = LoadFloat4(others.x + first), y = LoadFloat4(others.y + first),
                     z = LoadFloat4(others.z + first), otherRadius = LoadFloat4(others.radii + first);
        const Float4 distance = SquareRoot(x * x + y * y + z * z);
        const Float4 meeting = (distance - otherRadius - radius) / (LoadFloat4(others.speeds + first) + speed);
        const Int4 isBehind = x * direction.x + y * direction.y + z * direction.z < -(radius + otherRadius);
        const uint32_t left = (1U << std::min(others.count - first, 4)) - 1;
        uint32_t near = left & ~GetSetLanes(meeting > time) & ~(hasDirection ? GetSetLanes(isBehind) : 0);
        for (; near != 0; near &= near - 1)
        {
            const int lane = std::countr_zero(near);
            AddNeighbour(agent, {others.handles[first + lane], meeting[lane]});
        }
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
