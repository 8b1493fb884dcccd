/*
 * Turns an agent's path, neighbours and walls into its next velocity and position, and finds its
 * way out of overlaps. CollectSeparation, Steer, AvoidObstacles and Integrate run in this order
 * and hand over in the agent's fields: `m_Displacement` goes into `m_DesiredVelocity`, that into
 * `m_NewVelocity`, and that into `m_Velocity`. CollectCollisions uses `m_Displacement` once more,
 * now as a shift of the position. The functions write to the agent they get and only read the
 * others, so each step must be finished for all agents before the next one begins.
 */
#include "Modules/AI/Steering/AgentSteering.h"

#include "Modules/AI/NavMesh/NavMeshCarveShape.h"

#include <cmath>
#include <optional>

namespace
{
Quaternionf GetSurfaceRotation(const CrowdAgent& agent, const NavMesh& navMesh)
{
    const NavMeshTile* tile = navMesh.GetTileByRef(agent.m_Corridor.GetFirstPoly());
    return tile ? tile->m_Rotation : Quaternionf::kIdentity;
}

bool AreSameRotation(const Quaternionf& a, const Quaternionf& b)
{
    // q and -q are the same rotation, so either the difference or the sum may vanish.
    const Quaternionf difference = a - b, sum = a + b;
    return Dot(difference, difference) <= 1e-10F || Dot(sum, sum) <= 1e-10F;
}

/// How much of the avoiding is left to the agent when it meets another one. It does everything when that one matters
/// more.
float GetPriorityWeight(const CrowdAgent& agent, const CrowdAgent& other, float whenEqual, float whenLess)
{
    // The higher number wins. With 50 for the agent and 60 for the other one, the agent gets
    // `whenLess`; seen from the other side the difference is -10 and the result 0.
    const int difference = other.m_Params.m_Priority - agent.m_Params.m_Priority;
    return difference == 0 ? whenEqual : difference > 0 ? whenLess : 0;
}

/// Each wants to go on where the other one stands. Left alone, they would lean on each other for ever.
bool AreInEachOthersWay(const CrowdAgent& a, const CrowdAgent& b)
{
    const Vector3f way = b.m_Position - a.m_Position;
    const float distance = Magnitude(way);
    return Dot(a.m_DesiredVelocity, way) > 0 && Dot(b.m_DesiredVelocity, way) < 0 &&
           Dot(a.m_DesiredVelocity, b.m_DesiredVelocity) < 0 && a.m_RemainingDistance > distance &&
           b.m_RemainingDistance > distance;
}

/// Decides who of two agents goes first when they are in each other's way. All who go the same way agree on it, so that
/// groups in a narrow door don't wedge each other in.
bool GoesFirst(const CrowdAgent& a, const CrowdAgent& b)
{
    const Vector3f first(0.8F, 0, 0.6F); // few doors lead across it
    // Swapping the two turns the sign, so at most one of a pair goes first. Desired velocities of
    // (1, 0, 0) and (-1, 0, 0) give 1.6 for the first agent and -1.6 for the second.
    return Dot(a.m_DesiredVelocity - b.m_DesiredVelocity, first) > 0;
}

bool HasNeighbour(const CrowdAgent& agent, const CrowdAgent& other, const CrowdUpdateContext& context)
{
    // `other` must be an element of `context.agents`, not a copy, as its index comes from its
    // address.
    const uint32_t index = &other - context.agents.data();
    for (int32_t i = 0; i < agent.m_NeighbourCount; ++i)
        if (DecodeCrowdKind(agent.m_Neighbours[i].handle) == kCrowdHandleAgent &&
            DecodeCrowdIndex(agent.m_Neighbours[i].handle) == index)
            return true;
    return false;
}

/// `function` gets an agent or an obstacle.
template <class Function>
void ForEachNeighbour(const CrowdAgent& agent, const CrowdUpdateContext& context, const Function& function)
{
    for (int32_t i = 0; i < agent.m_NeighbourCount; ++i)
    {
        const CrowdHandle handle = agent.m_Neighbours[i].handle;
        if (DecodeCrowdKind(handle) == kCrowdHandleAgent)
            function(&context.agents[DecodeCrowdIndex(handle)], nullptr);
        else
            function(nullptr, &context.obstacles[DecodeCrowdIndex(handle)]);
    }
}

/// Changes the velocity towards the wanted one, at most as fast as the agent can accelerate.
Vector3f Accelerate(const Vector3f& velocity, const Vector3f& wanted, const CrowdAgent& agent, float deltaTime)
{
    const Vector3f change = wanted - velocity;
    const float limit = agent.m_Params.m_MaxAcceleration * deltaTime, length = Magnitude(change);
    // An acceleration of 8 and a step of 0.1 allow a change of 0.8. Smaller changes reach the
    // wanted velocity exactly.
    return length > limit ? velocity + change * (limit / length) : wanted;
}

void Arrive(CrowdAgent& agent)
{
    PathCorridor& corridor = agent.m_Corridor;
    if (corridor.m_Path.size() > 1)
        corridor.m_Path.erase(corridor.m_Path.begin(), corridor.m_Path.end() - 1);
    agent.m_Position = corridor.m_Position = corridor.m_Target;
    agent.m_Velocity = Vector3f::kZero;
    agent.m_DesiredSpeed = 0;
}

/// Adjusts the speed to the end of the path, if that is near.
void SlowDown(CrowdAgent& agent, float deltaTime)
{
    const CornerBuffer& corners = agent.m_Corners;
    // The last known corner isn't the end of the path, so the distance to it doesn't tell where to
    // stop.
    if (corners.count > 0 && !(corners.LastFlags() & kCornerEnd))
        return;
    const float distance =
        Magnitude((corners.count > 0 ? corners.Last() : agent.m_Corridor.m_Target) - agent.m_Position);
    const float speed = Magnitude(agent.m_Velocity), step = deltaTime * speed;
    const float brakeRange = 2 * agent.m_Params.m_Radius;
    const bool isAutoBraking = agent.Does(kCrowdAutoBraking);
    // Arrives when the next step would pass the end. The small extra also keeps the distance above
    // zero for the division below.
    if (isAutoBraking && distance < brakeRange ? distance < step + 0.0001F : distance < step)
    {
        Arrive(agent);
    }
    else if (isAutoBraking && distance < brakeRange && agent.m_Params.m_MaxSpeed * distance < brakeRange * speed &&
             agent.m_DesiredSpeed > 0)
    {
        // Gets here only above a ramp that falls from the top speed at the brake range to zero at
        // the end: with a range of 1, a top speed of 4 and 0.5 to go, above 2. Slowing down evenly
        // by speed * speed / (2 * distance) ends right at the target: a speed of 3 gives 9, so a
        // step of 0.02 leaves 2.82.
        agent.m_DesiredSpeed = speed - speed * speed * deltaTime / (2 * distance);
    }
    else
    {
        return;
    }
    // From here on avoidance gets no walls for this agent, and Integrate takes the desired
    // velocity instead of the avoiding one.
    agent.m_Boundary.Clear();
    agent.Set(kCrowdAgentBraking);
}

} // namespace

void CollectSeparation(CrowdAgent& agent, const CrowdUpdateContext& context)
{
    const float range = 2.5F * agent.m_Params.m_Radius;
    agent.m_Displacement = Vector3f::kZero;
    int32_t count = 0;
    ForEachNeighbour(agent, context,
                     [&](const CrowdAgent* other, const CrowdObstacle*)
                     {
                         // An obstacle gets a zero offset and drops out at the distance check,
                         // before `other` is used. So do agents in the same place.
                         const Vector3f offset = other ? agent.m_Position - other->m_Position : Vector3f::kZero;
                         const float distanceSqr = SqrMagnitude(offset);
                         if (distanceSqr < 1e-5F || distanceSqr > range * range)
                             return;
                         const float weight = GetPriorityWeight(agent, *other, 1, 2);
                         // Dividing by the distance leaves only the direction of the offset. With
                         // a radius of 0.4 the range is 1, and an equal agent at 0.5 pushes with
                         // 0.75 * 0.7 = 0.525.
                         agent.m_Displacement +=
                             offset * ((1 - distanceSqr / (range * range)) * 0.7F * weight / std::sqrt(distanceSqr));
                         ++count;
                     });
    if (count > 0)
        agent.m_Displacement /= float(count);
}

void Steer(CrowdAgent& agent, const CrowdUpdateContext& context)
{
    agent.Set(kCrowdAgentBraking, false);
    agent.m_DesiredSpeed = 0;
    agent.m_DesiredVelocity = Vector3f::kZero;
    if (agent.m_State != kCrowdAgentMoving)
        return;

    const PathCorridor& corridor = agent.m_Corridor;
    const bool hasCorners = agent.m_Corners.count > 0;
    Vector3f direction = Vector3f::kZero;
    if (hasCorners || corridor.GetFirstPoly())
        direction = (hasCorners ? agent.m_Corners.points[0] : corridor.m_Target) - agent.m_Position;
    if (const float length = Magnitude(direction); length > 0)
        direction /= length;

    const bool hasArrived =
        agent.m_RemainingDistance < agent.m_Params.m_StoppingDistance && (hasCorners || corridor.m_Path.size() >= 2);
    if (!agent.Has(kCrowdAgentStopped) && !hasArrived)
        agent.m_DesiredSpeed = agent.m_Params.m_MaxSpeed;
    SlowDown(agent, context.deltaTime);
    agent.m_DesiredVelocity = direction * agent.m_DesiredSpeed;
    if (agent.m_Displacement == Vector3f::kZero)
        return;
    agent.m_DesiredVelocity += agent.m_Displacement;
    const float lengthSqr = SqrMagnitude(agent.m_DesiredVelocity);
    const float limitSqr = agent.m_DesiredSpeed * agent.m_DesiredSpeed;
    // The factor is the ratio of the squares: a length of 4 at a desired speed of 2 becomes 1. At
    // a speed of 0 nothing is left, so separation doesn't move an agent that has arrived.
    if (lengthSqr > limitSqr)
        agent.m_DesiredVelocity *= limitSqr / lengthSqr;
}

void AvoidObstacles(CrowdAgent& agent, ObstacleAvoidanceQuery& query, const CrowdUpdateContext& context)
{
    if (agent.IsOnLink())
        return;
    if (!agent.Does(kCrowdObstacleAvoidance))
    {
        agent.m_NewVelocity = agent.m_DesiredVelocity;
        return;
    }
    const CrowdAgentParams& params = agent.m_Params;
    const Quaternionf rotation = GetSurfaceRotation(agent, context.navMesh);
    query.Reset(agent.m_Position, rotation, params.m_Radius, params.m_Height);
    const auto addAgent = [&](const CrowdAgent& other)
    {
        const Quaternionf otherRotation = GetSurfaceRotation(other, context.navMesh);
        const CrowdAgentParams& otherParams = other.m_Params;
        // Circles lie on this agent's own surface, so an agent on a tile turned otherwise is added
        // as a capsule in space. Its position is at its feet, hence the half height.
        if (!AreSameRotation(rotation, otherRotation))
        {
            const Vector3f up = RotateVectorByQuat(otherRotation, Vector3f::kYAxis);
            const float half = otherParams.m_Height * 0.5F;
            query.AddCapsuleObstacle(other.m_Position + up * half,
                                     Vector3f(otherParams.m_Radius, half, otherParams.m_Radius), up, other.m_Velocity);
            return;
        }
        const float height = query.GetLocalHeight(other.m_Position);
        // Leaves out agents on other floors: with heights of 2, one whose feet are 2.5 higher or
        // lower isn't met. Equals take half of the avoiding each, but this agent takes all of it
        // if the other one doesn't have it among its neighbours.
        if (height <= params.m_Height && height >= -otherParams.m_Height)
            query.AddCircle(other.m_Position, other.m_Velocity, otherParams.m_Radius + params.m_Radius,
                            HasNeighbour(other, agent, context) ? GetPriorityWeight(agent, other, 0.5F, 1) : 1);
    };
    ForEachNeighbour(agent, context,
                     [&](const CrowdAgent* other, const CrowdObstacle* obstacle)
                     {
                         if (other)
                             addAgent(*other);
                         else if (obstacle->m_Shape == kCrowdObstacleBox)
                             query.AddBoxObstacle(obstacle->m_Position, obstacle->m_Size, obstacle->m_AxisX,
                                                  obstacle->m_AxisY, obstacle->m_AxisZ, obstacle->m_Velocity);
                         else
                             query.AddCapsuleObstacle(obstacle->m_Position, obstacle->m_Size, obstacle->m_AxisY,
                                                      obstacle->m_Velocity);
                     });
    for (int32_t i = 0; i < agent.m_Boundary.m_SegmentCount; ++i)
        query.AddWall(agent.m_Boundary.m_Segments[i].start, agent.m_Boundary.m_Segments[i].end);
    // Only `m_NewVelocity` is written, since other jobs may be reading this agent's `m_Velocity`
    // now.
    agent.m_NewVelocity = query.SampleVelocityAdaptive(agent.m_Velocity, agent.m_DesiredVelocity,
                                                       context.avoidanceParams[params.m_ObstacleAvoidanceType],
                                                       agent.m_DesiredSpeed, context.predictionTime);
}

void Integrate(CrowdAgent& agent, const CrowdUpdateContext& context)
{
    agent.m_PreviousPosition = agent.m_Position;
    if (agent.IsOnLink())
        return;
    const float deltaTime = context.deltaTime;
    // Moves with the velocity of the last update; the new one counts from the next update on. An
    // agent that Arrive has stopped stays on its target.
    agent.m_Position += agent.m_Velocity * deltaTime;
    if (!agent.Has(kCrowdAgentBraking))
    {
        agent.m_Velocity = Accelerate(agent.m_Velocity, agent.m_NewVelocity, agent, deltaTime);
        return;
    }
    // It slows down at once, whatever is around it.
    const bool isSlower = SqrMagnitude(agent.m_DesiredVelocity) <= SqrMagnitude(agent.m_Velocity);
    // The limit holds for speeding up alone: an agent that slowed down too little could run past
    // its target.
    agent.m_Velocity =
        isSlower ? agent.m_DesiredVelocity : Accelerate(agent.m_Velocity, agent.m_DesiredVelocity, agent, deltaTime);
    agent.m_DesiredVelocity = agent.m_NewVelocity = agent.m_Velocity;
}

static constexpr float kPartOfWayOut = 0.7F; // in one step

/// Returns the way out of an obstacle, or nothing if the agent doesn't touch it.
static std::optional<Vector3f> FindWayOut(const CrowdAgent& agent, const CrowdObstacle& obstacle,
                                          const NavMesh& navMesh)
{
    const Quaternionf rotation = GetSurfaceRotation(agent, navMesh);
    const auto toLocal = [&](const Vector3f& v) { return RotateVectorByQuat(Conjugate(rotation), v); };
    // In the frame of the agent's surface, with its feet at the origin, the agent reaches from 0
    // to its height along y.
    const Vector3f center = toLocal(obstacle.m_Position - agent.m_Position);
    const float radius = agent.m_Params.m_Radius, height = agent.m_Params.m_Height;
    float depth;
    if (obstacle.m_Shape == kCrowdObstacleBox)
    {
        Vector3f corners[8];
        CalcBoxCorners(corners, center, obstacle.m_Size, toLocal(obstacle.m_AxisX), toLocal(obstacle.m_AxisY),
                       toLocal(obstacle.m_AxisZ));
        BoxSlabPenetration(depth, corners, Vector3f::kZero, radius, 0, height);
    }
    else
    {
        CapsuleSlabPenetration(depth, center, obstacle.m_Size, toLocal(obstacle.m_AxisY), Vector3f::kZero, radius, 0,
                               height);
    }
    if (!(depth > 0))
        return {};
    const float distance = Magnitude(center);
    // Leads away from the obstacle's centre. Right on the centre there is no such direction, so a
    // fixed one has to do.
    const Vector3f direction = distance > 0.0001F ? center / -distance : Vector3f::kXAxis;
    return RotateVectorByQuat(rotation, direction) * (depth * kPartOfWayOut);
}

/// Returns the agent's share of the way away from another one, or nothing if they don't touch.
static std::optional<Vector3f> FindWayOut(const CrowdAgent& agent, const CrowdAgent& other)
{
    const Vector3f offset = agent.m_Position - other.m_Position;
    const float distance = Magnitude(offset), reach = agent.m_Params.m_Radius + other.m_Params.m_Radius;
    if (distance > reach)
        return {};
    if (!(distance >= 0.0001F))
    {
        // In the same place: each steps aside, to sides of their own.
        const Vector3f aside(-agent.m_DesiredVelocity.z, 0, agent.m_DesiredVelocity.x);
        // Both are in the same array, so the comparison comes out differently for each of the two,
        // and they get opposite signs.
        return aside * (&other < &agent ? 0.01F : -0.01F);
    }
    float weight = GetPriorityWeight(agent, other, 0.5F, 1);
    // With half a share each, such a pair would stay face to face. So one does nothing and the
    // other everything.
    if (agent.m_Params.m_Priority == other.m_Params.m_Priority && AreInEachOthersWay(agent, other))
        weight = GoesFirst(agent, other) ? 0 : 1;
    // Radii of 0.5 and a distance of 0.8 overlap by 0.2: with half a share each agent moves 0.07,
    // which leaves 0.06. A weight of 0 still returns a vector, so the touch counts in the mean.
    return offset * ((reach - distance) * weight * kPartOfWayOut / distance);
}

void CollectCollisions(CrowdAgent& agent, const CrowdUpdateContext& context)
{
    agent.m_Displacement = Vector3f::kZero;
    int32_t count = 0;
    ForEachNeighbour(agent, context,
                     [&](const CrowdAgent* other, const CrowdObstacle* obstacle)
                     {
                         const std::optional<Vector3f> way =
                             other ? FindWayOut(agent, *other) : FindWayOut(agent, *obstacle, context.navMesh);
                         if (!way)
                             return;
                         agent.m_Displacement += *way;
                         ++count;
                     });
    // The mean, not the sum, so that an agent in a crowd isn't thrown far. PushApart does the
    // moving.
    if (count > 0)
        agent.m_Displacement /= float(count);
}
