#include "Modules/AI/Steering/AgentSteering.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{
constexpr int32_t kMaxCandidates = 64;

/// Others, four at a time.
struct FourItems
{
    FourItems(const ProximityGrid& grid, const int32_t* items)
    {
        Float4 places[4], rest[4];
#pragma GCC unroll 4
        for (int n = 0; n < 4; ++n)
        {
            const ProximityItem& item = grid.GetItem(items[n]);
            places[n] = LoadFloat4(&item.position.x);
            rest[n] = LoadFloat4(&item.speed);
        }
        const Float4 xyOf01 = Shuffle<0, 4, 1, 5>(places[0], places[1]);
        const Float4 xyOf23 = Shuffle<0, 4, 1, 5>(places[2], places[3]);
        const Float4 zrOf01 = Shuffle<2, 6, 3, 7>(places[0], places[1]);
        const Float4 zrOf23 = Shuffle<2, 6, 3, 7>(places[2], places[3]);
        x = Shuffle<0, 1, 4, 5>(xyOf01, xyOf23);
        y = Shuffle<2, 3, 6, 7>(xyOf01, xyOf23);
        z = Shuffle<0, 1, 4, 5>(zrOf01, zrOf23);
        radius = Shuffle<2, 3, 6, 7>(zrOf01, zrOf23);
        const Float4 spOf01 = Shuffle<0, 4, 1, 5>(rest[0], rest[1]), spOf23 = Shuffle<0, 4, 1, 5>(rest[2], rest[3]);
        speed = Shuffle<0, 1, 4, 5>(spOf01, spOf23);
        priority = Int4(Shuffle<2, 3, 6, 7>(spOf01, spOf23));
        handle =
            Int4(Shuffle<0, 1, 4, 5>(Shuffle<2, 6, 3, 7>(rest[0], rest[1]), Shuffle<2, 6, 3, 7>(rest[2], rest[3])));
    }

    Float4 x, y, z, radius, speed;
    Int4 priority, handle; // the handle's lower half, which no two have in common
};

/// Has the same order as the times, and among equal ones that of the candidates.
int64_t GetRank(float time, int32_t candidate)
{
    const int32_t bits = std::bit_cast<int32_t>(time);
    return int64_t(bits ^ (bits >> 31 & INT32_MAX)) << 32 | candidate;
}

/// The soonest ones first, with their numbers in the lower half.
struct SoonestMeetings
{
    void Add(int64_t rank)
    {
#pragma GCC unroll 8
        for (int64_t& other : ranks) // without a branch: it would be taken at random
        {
            const int64_t sooner = std::min(other, rank);
            rank ^= other ^ sooner; // the later one
            other = sooner;
        }
    }

    int64_t ranks[CrowdAgent::kMaxNeighbours];
};
} // namespace

void CollectNeighbours(CrowdAgent& agent, const CrowdUpdateContext& context)
{
    agent.m_NeighbourCount = 0;
    if (agent.IsOnLink() || !agent.Does(kCrowdObstacleAvoidance))
        return;
    const float speed = agent.m_Params.m_MaxSpeed, radius = agent.m_Params.m_Radius, time = context.predictionTime;
    const Vector3f position = agent.m_Position;
    const Vector2f middle(position.x, position.z), range = Vector2f::kOne * (speed * time + radius);
    int32_t candidates[kMaxCandidates];
    const int32_t count = context.grid.QueryItems(middle - range, middle + range, candidates, kMaxCandidates);
    std::fill(candidates + count, std::end(candidates), ProximityGrid::kNoItem);

    // When it could touch each of them, four at a time.
    const bool hasDirection = SqrMagnitude(agent.m_DesiredVelocity) > 0.01F;
    const Vector3f direction = hasDirection ? Normalize(agent.m_DesiredVelocity) : Vector3f::kZero;
    const int32_t self = EncodeCrowdHandle(kCrowdHandleAgent, &agent - context.agents.data(), 0);
    const Float4 never = Splat(__builtin_inff());
    float meetings[kMaxCandidates];
    Float4 soonest = never, second = never; // in each lane
    for (int32_t i = 0; i < count; i += 4)
    {
        const FourItems others(context.grid, candidates + i);
        const Float4 x = others.x - position.x, y = others.y - position.y, z = others.z - position.z;
        const Int4 isBehind = x * direction.x + y * direction.y + z * direction.z < -(radius + others.radius);
        const Int4 isIgnored = (others.handle == self) | (others.priority < agent.m_Params.m_Priority) | isBehind;
        Float4 meeting = (SquareRoot(x * x + y * y + z * z) - others.radius - radius) / (others.speed + speed);
        meeting = isIgnored ? never : meeting;
        StoreFloat4(meetings + i, meeting);
        const Float4 later = meeting < soonest ? soonest : meeting;
        soonest = meeting < soonest ? meeting : soonest;
        second = later < second ? later : second;
    }

    // The first two of four lanes are eight already: nobody is wanted who comes after all of these.
    static_assert(CrowdAgent::kMaxNeighbours == 8);
    const float limit = std::min(time, std::max({second[0], second[1], second[2], second[3]}));
    uint64_t wanted = 0;
    for (int32_t i = 0; i < count; i += 4)
        wanted |= uint64_t(GetSetLanes(LoadFloat4(meetings + i) <= limit)) << i;
    agent.m_NeighbourCount = std::min(std::popcount(wanted), CrowdAgent::kMaxNeighbours);
    SoonestMeetings first;
    std::fill(std::begin(first.ranks), std::end(first.ranks), INT64_MAX);
    for (; wanted != 0; wanted &= wanted - 1)
    {
        const int32_t i = std::countr_zero(wanted);
        first.Add(GetRank(meetings[i], i));
    }
    for (int32_t n = 0; n < agent.m_NeighbourCount; ++n)
    {
        const auto i = int32_t(first.ranks[n]);
        agent.m_Neighbours[n] = {context.grid.GetItem(candidates[i]).handle, meetings[i]};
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
