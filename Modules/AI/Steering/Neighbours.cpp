/*
 * Picks the others an agent could touch soonest, and refreshes the walls around it. FindCandidates
 * loads what the grid holds in some cells and turns it into groups of four. CollectNeighbours
 * reuses these while agents ask for the same cells, works out a meeting time for each candidate,
 * and sorts only those that can be among the first eight. UpdateBoundary works apart from this and
 * searches again only when the agent has changed its polygon or moved far enough.
 */
#include "Modules/AI/Steering/NeighbourSearch.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{
/// The first eight, the soonest in front. Among equal ones those that came first.
struct SoonestMeetings
{
    void Add(float time, int32_t candidate)
    {
        const Float4 newTime = Splat(time);
        const Int4 newCandidate = {candidate, candidate, candidate, candidate};
        // All later ones move on by one place, from the last to the first.
        const Float4 timesBefore[] = {Shuffle<3, 4, 5, 6>(newTime, times[0]), Shuffle<3, 4, 5, 6>(times[0], times[1])};
        const Int4 before[] = {__builtin_shuffle(newCandidate, candidates[0], Int4{3, 4, 5, 6}),
                               __builtin_shuffle(candidates[0], candidates[1], Int4{3, 4, 5, 6})};
        // Both shifted copies are made before this loop, because the second half needs the last
        // entry of the first half as it was. Adding 4 to 1, 3, 5, 7 leaves 1 and 3, puts 4 in
        // place of 5 and 5 in place of 7, and 7 goes on to the second half.
        for (int i = 0; i < 2; ++i)
        {
            const Int4 isLater = times[i] > newTime, isBeforeLater = timesBefore[i] > newTime;
            times[i] = isLater ? (isBeforeLater ? timesBefore[i] : newTime) : times[i];
            candidates[i] = isLater ? (isBeforeLater ? before[i] : newCandidate) : candidates[i];
        }
    }

    Float4 times[2] = {Splat(__builtin_inff()), Splat(__builtin_inff())};
    Int4 candidates[2] = {};
};
} // namespace

void NeighbourSearch::FindCandidates(const ProximityGrid& grid, const ProximityGrid::Cells& cells)
{
    m_Cells = cells;
    m_Count = grid.QueryItems(cells, m_Items, kMaxCandidates);
    // The loop below reads whole groups of four, so up to three places after the last item are
    // used too. The choice of neighbours doesn't compare with m_Count: it relies on kNoItem
    // standing for an item that is ignored or too late.
    std::fill(m_Items + m_Count, std::end(m_Items), ProximityGrid::kNoItem);
    for (int32_t i = 0; i < m_Count; i += 4)
    {
        Float4 places[4], rest[4];
#pragma GCC unroll 4
        for (int n = 0; n < 4; ++n)
        {
            const ProximityItem& item = grid.GetItem(m_Items[i + n]);
            // Each load takes four floats in a row, so ProximityItem must keep the radius right
            // behind the position, and the priority and the handle right behind the speed.
            places[n] = LoadFloat4(&item.position.x);
            rest[n] = LoadFloat4(&item.speed);
        }
        const Float4 xyOf01 = Shuffle<0, 4, 1, 5>(places[0], places[1]);
        const Float4 xyOf23 = Shuffle<0, 4, 1, 5>(places[2], places[3]);
        const Float4 zrOf01 = Shuffle<2, 6, 3, 7>(places[0], places[1]);
        const Float4 zrOf23 = Shuffle<2, 6, 3, 7>(places[2], places[3]);
        const Float4 spOf01 = Shuffle<0, 4, 1, 5>(rest[0], rest[1]), spOf23 = Shuffle<0, 4, 1, 5>(rest[2], rest[3]);
        const Float4 hOf01 = Shuffle<2, 6, 3, 7>(rest[0], rest[1]), hOf23 = Shuffle<2, 6, 3, 7>(rest[2], rest[3]);
        m_Candidates[i / 4] = {.x = Shuffle<0, 1, 4, 5>(xyOf01, xyOf23),
                               .y = Shuffle<2, 3, 6, 7>(xyOf01, xyOf23),
                               .z = Shuffle<0, 1, 4, 5>(zrOf01, zrOf23),
                               .radius = Shuffle<2, 3, 6, 7>(zrOf01, zrOf23),
                               .speed = Shuffle<0, 1, 4, 5>(spOf01, spOf23),
                               .priority = Int4(Shuffle<2, 3, 6, 7>(spOf01, spOf23)),
                               .handle = Int4(Shuffle<0, 1, 4, 5>(hOf01, hOf23))};
    }
}

void NeighbourSearch::CollectNeighbours(CrowdAgent& agent, const CrowdUpdateContext& context)
{
    agent.m_NeighbourCount = 0;
    if (agent.IsOnLink() || !agent.Does(kCrowdObstacleAvoidance))
        return;
    const float speed = agent.m_Params.m_MaxSpeed, radius = agent.m_Params.m_Radius, time = context.predictionTime;
    const Vector3f position = agent.m_Position;
    const Vector2f middle(position.x, position.z), range = Vector2f::kOne * (speed * time + radius);
    const ProximityGrid::Cells cells = context.grid.GetNearCells(middle - range, middle + range);
    // The candidates still include the agent itself and those of lower priority, since the next
    // agent may share them. They are sorted out below, for each agent anew.
    if (cells != m_Cells)
        FindCandidates(context.grid, cells);

    // When it could touch each of them, four at a time.
    const bool hasDirection = SqrMagnitude(agent.m_DesiredVelocity) > 0.01F;
    const Vector3f direction = hasDirection ? Normalize(agent.m_DesiredVelocity) : Vector3f::kZero;
    const int32_t self = EncodeCrowdHandle(kCrowdHandleAgent, &agent - context.agents.data(), 0);
    const Float4 never = Splat(__builtin_inff());
    float meetings[kMaxCandidates];
    Float4 soonest = never, second = never; // in each lane
    for (int32_t i = 0; i < m_Count; i += 4)
    {
        const FourCandidates& others = m_Candidates[i / 4];
        const Float4 x = others.x - position.x, y = others.y - position.y, z = others.z - position.z;
        // Somebody is behind only when farther back than both radii together, so that those who
        // overlap the agent stay in. Without a direction the left side is 0, and nobody with a
        // radius is behind.
        const Int4 isBehind = x * direction.x + y * direction.y + z * direction.z < -(radius + others.radius);
        const Int4 isIgnored = (others.handle == self) | (others.priority < agent.m_Params.m_Priority) | isBehind;
        // The earliest time possible, as if both went straight at each other: 5 m apart with radii
        // of 0.5 and speeds of 3 and 1, that is 4 / 4 = 1 s. It is below 0 for those who overlap.
        Float4 meeting = (SquareRoot(x * x + y * y + z * z) - others.radius - radius) / (others.speed + speed);
        meeting = isIgnored ? never : meeting;
        StoreFloat4(meetings + i, meeting);
        const Float4 later = meeting < soonest ? soonest : meeting;
        soonest = meeting < soonest ? meeting : soonest;
        second = later < second ? later : second;
    }

    // The first two of four lanes are eight already: nobody is wanted who comes after all of these.
    static_assert(CrowdAgent::kMaxNeighbours == 8);
    // At least eight meetings are no later than this, so the true eighth can't be later either.
    // More than eight may pass the limit, and SoonestMeetings then drops the last ones. A lane
    // with fewer than two meetings makes this infinite, which leaves the limit to the prediction
    // time.
    const float eighth = std::max({second[0], second[1], second[2], second[3]});
    const float limit = std::min({time, eighth, __FLT_MAX__}); // never is too late for any time
    uint64_t wanted = 0;
    for (int32_t i = 0; i < m_Count; i += 4)
        wanted |= uint64_t(GetSetLanes(LoadFloat4(meetings + i) <= limit)) << i;
    agent.m_NeighbourCount = std::min(std::popcount(wanted), CrowdAgent::kMaxNeighbours);
    SoonestMeetings first;
    for (; wanted != 0; wanted &= wanted - 1)
    {
        const int32_t i = std::countr_zero(wanted);
        first.Add(meetings[i], i);
    }
    for (int32_t n = 0; n < agent.m_NeighbourCount; ++n)
        agent.m_Neighbours[n] = {context.grid.GetItem(m_Items[first.candidates[n / 4][n % 4]]).handle,
                                 first.times[n / 4][n % 4]};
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
    // Clear also resets the polygon and the center, so that the walls are looked for again once
    // the goal is out of range. Otherwise a quarter of the range may be walked before that: with 2
    // s, 3.5 m/s and a radius of 0.5, the range is 4 m and the walls last for 1 m.
    if (hasGoal && SqrMagnitude(goal - agent.m_Position) < range * range)
        agent.m_Boundary.Clear(); // the goal may lie at a wall
    else if (agent.m_Boundary.m_PolyRef != poly ||
             !(SqrMagnitude(agent.m_Boundary.m_Center - agent.m_Position) <= range * range / 16))
        agent.m_Boundary.Update(poly, agent.m_Position, query, filter, range);
}
