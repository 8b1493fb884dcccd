/*
 * Tests steering in two ways. Some tests run a whole crowd on a floor, step by step, and check how
 * near agents come to each other and where they end up. The others call the grid, the neighbour
 * search and the avoidance query directly, and hold the first two against a plain loop over
 * everything. Random input comes from generators with fixed seeds, so a failure can be repeated.
 */
#include "Modules/AI/Steering/NeighbourSearch.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/NavMeshFloor.h"

#include <random>
#include <set>

using GameData::FloorTile;

namespace
{
// Fifty updates make a second, so the loop counts below are times: 400 updates are 8 s.
constexpr float kFrame = 0.02F;

struct CrowdOnAFloor
{
    explicit CrowdOnAFloor(const Vector3f& position = Vector3f::kZero,
                           const Quaternionf& rotation = Quaternionf::kIdentity)
        : floor(20, position, rotation)
    {
        floor.Add(FloorTile(0, 0, 20));
        crowd.Init(4);
        crowd.SetNavMesh(&floor.navMesh, nullptr, 4096);
    }

    // The target is set at once. One that equals the position makes an agent that wants to stay
    // where it is.
    CrowdHandle Add(const Vector3f& position, const Vector3f& target, CrowdAgentParams params = {})
    {
        const CrowdHandle agent = crowd.AddAgent(position, ~0u, 0, params);
        crowd.SetAgentDestination(agent, target);
        return agent;
    }
    // The handle must belong to an agent that is still in the crowd, as the pointer is followed
    // unchecked.
    const CrowdAgent& Get(CrowdHandle handle) { return *crowd.GetAgent(handle); }

    // Declared before the crowd, which is given the address of its mesh: so it is built first and
    // destroyed last.
    NavMeshFloor floor;
    CrowdManager crowd;
};

/// Two groups that want to change places. Where they are after four seconds.
std::vector<Vector3f> LetGroupsMeet()
{
    CrowdOnAFloor world;
    std::vector<CrowdHandle> agents;
    for (int i = 0; i < 120; ++i)
    {
        // i / 6 is a whole number, the row. Agent 13 gets x = 2 and z = 1 + 2 * 0.9 = 2.8, and
        // being odd it walks from the left to x = 18 in the same row. Each row has three agents on
        // either side.
        const float x = 1 + i % 6, z = 1 + i / 6 * 0.9F;
        const bool isLeft = i % 2;
        CrowdAgentParams params;
        params.m_Radius = 0.3F;
        // Every third agent gets the higher priority, so that both sides hold agents that ignore
        // some of the others.
        params.m_Priority = i % 3 ? 49 : 50;
        // Runs through 0 to 4, so one crowd mixes five types.
        params.m_ObstacleAvoidanceType = i % 5;
        agents.push_back(world.Add({isLeft ? x : 20 - x, 0, z}, {isLeft ? 20 - x : x, 0, z}, params));
    }
    const CrowdHandle obstacle = world.crowd.AddObstacle();
    world.crowd.SetObstacleBox(obstacle, {1, 1, 1}, Vector3f::kXAxis, Vector3f::kYAxis, Vector3f::kZAxis);
    world.crowd.SetObstaclePositionAndVelocity(obstacle, {10, 1, 10}, Vector3f::kZero);
    for (int i = 0; i < 200; ++i)
        world.crowd.Update(kFrame);
    std::vector<Vector3f> positions;
    for (const CrowdHandle agent : agents)
        positions.push_back(world.Get(agent).m_Position);
    return positions;
}
} // namespace

// Compares all the places without a tolerance. Agents that read what others have already changed
// in the same update could end elsewhere, depending on who came first.
TEST(CrowdSteeringTest, ItDoesNotMatterHowManyThreadsWork)
{
    const std::vector<Vector3f> alone = LetGroupsMeet();
    // Made after the first run, so that `alone` comes from a crowd that had none of these threads.
    JobThreads threads;
    EXPECT_EQ(alone, LetGroupsMeet());
}

TEST(CrowdSteeringTest, AgentsPassEachOtherAndObstacles)
{
    // On a floor that stands on end: up is where its normal looks.
    const Vector3f origin(50, 0, 0);
    // A quarter turn about z, which takes x to y. The local point (2, 0, 5) becomes (50, 2, 5) in
    // the world.
    const Quaternionf upright = EulerToQuaternion({0, 0, 1.5707964F});
    for (const Quaternionf& rotation : {Quaternionf::kIdentity, upright})
    {
        CrowdOnAFloor world(origin, rotation);
        // Turns first and then moves. toLocal has to undo this in the opposite order.
        const auto toWorld = [&](const Vector3f& point) { return RotateVectorByQuat(rotation, point) + origin; };
        const auto toLocal = [&](const Vector3f& point)
        { return RotateVectorByQuat(Conjugate(rotation), point - origin); };
        // Agents a and b swap places along z = 5, head on. Agent c has z = 15 to itself, but for
        // the two obstacles.
        const Vector3f left(2, 0, 5), right(18, 0, 5), behind(18, 0, 15);
        const CrowdHandle a = world.Add(toWorld(left), toWorld(right)), b = world.Add(toWorld(right), toWorld(left));
        const CrowdHandle c = world.Add(toWorld({2, 0, 15}), toWorld(behind));
        const CrowdHandle pole = world.crowd.AddObstacle(), crate = world.crowd.AddObstacle();
        // Axes are directions, so the origin that toWorld adds is taken off again.
        const Vector3f axes[] = {toWorld(Vector3f::kXAxis) - origin, toWorld(Vector3f::kYAxis) - origin,
                                 toWorld(Vector3f::kZAxis) - origin};
        world.crowd.SetObstacleCapsule(pole, {0.5F, 2, 0.5F}, axes[0], axes[1], axes[2]);
        // The pole stands just to one side of z = 15 and the crate just to the other, so a
        // straight walk would lead c through both.
        world.crowd.SetObstaclePositionAndVelocity(pole, toWorld({6, 1, 15.1F}), Vector3f::kZero);
        world.crowd.SetObstacleBox(crate, {1, 1, 1}, axes[0], axes[1], axes[2]);
        world.crowd.SetObstaclePositionAndVelocity(crate, toWorld({12, 1, 14.8F}), Vector3f::kZero);

        // More than any distance on the floor. The least values are gathered after every update,
        // since the final places would not show that somebody walked through something.
        float nearest = 99, toPole = 99, toCrate = 99;
        for (int i = 0; i < 400; ++i)
        {
            world.crowd.Update(kFrame);
            const Vector3f inFront = toLocal(world.Get(c).m_Position);
            nearest = std::min(nearest, Magnitude(world.Get(a).m_Position - world.Get(b).m_Position));
            toPole = std::min(toPole, Magnitude(inFront - Vector3f(6, 0, 15.1F)));
            // The larger of the two distances, because the crate is square: at (12.5, 13.3) they
            // are 0.5 and 1.5, which gives 1.5. Local coordinates keep this true on the upright
            // floor as well.
            toCrate = std::min(toCrate, std::max(std::abs(inFront.x - 12), std::abs(inFront.z - 14.8F)));
        }
        // Tells the floors apart in a failure: w is 1 for the flat one and about 0.71 for the
        // upright one.
        SCOPED_TRACE(rotation.w);
        EXPECT_GT(nearest, 0.9F);
        EXPECT_GT(toPole, 0.9F);
        EXPECT_GT(toCrate, 1.3F);
        EXPECT_TRUE(CompareApproximately(toLocal(world.Get(a).m_Position), right, 0.02F));
        EXPECT_TRUE(CompareApproximately(toLocal(world.Get(b).m_Position), left, 0.02F));
        EXPECT_TRUE(CompareApproximately(toLocal(world.Get(c).m_Position), behind, 0.02F));
    }
}

// An obstacle of enormous or infinite size must not keep agents elsewhere from seeing each other.
// Only the distance between a and b is checked, not where they end.
TEST(CrowdSteeringTest, CrowdsBesideWideThingsPassEachOther)
{
    for (const float size : {1000.0F, 1e9F, __builtin_inff()})
    {
        CrowdOnAFloor world;
        for (int i = 0; i < 100; ++i)
        {
            // A block of ten by ten that stays put, from x = 4 to 14.8 and z = 10 to 15.4, beside
            // the line z = 5 that a and b take. Agent 37 stands at (12.4, 0, 11.8).
            const Vector3f place(4 + i % 10 * 1.2F, 0, 10 + i / 10 * 0.6F);
            world.Add(place, place);
        }
        const Vector3f left(2, 0, 5), right(18, 0, 5);
        const CrowdHandle a = world.Add(left, right), b = world.Add(right, left), sea = world.crowd.AddObstacle();
        world.crowd.SetObstacleBox(sea, {size, 1, size}, Vector3f::kXAxis, Vector3f::kYAxis, Vector3f::kZAxis);
        // At 1e9 floats are 64 apart, so adding 40 gives 1e9 + 64. With an infinite size the
        // position is infinite too.
        world.crowd.SetObstaclePositionAndVelocity(sea, {10, 0, size + 40}, Vector3f::kZero);
        float nearest = 99;
        for (int i = 0; i < 300; ++i)
        {
            world.crowd.Update(kFrame);
            nearest = std::min(nearest, Magnitude(world.Get(a).m_Position - world.Get(b).m_Position));
        }
        EXPECT_GT(nearest, 0.9F) << size;
    }
}

TEST(CrowdSteeringTest, WhoMattersMoreStaysWhereItIs)
{
    CrowdOnAFloor world;
    CrowdAgentParams important;
    important.m_Priority = 99;
    const Vector3f place(10, 0, 10);
    // Both stand on the very same point, so no direction leads from one to the other. Still only
    // the page may move.
    const CrowdHandle king = world.Add(place, place, important), page = world.Add(place, place);
    for (int i = 0; i < 100; ++i)
        world.crowd.Update(kFrame);
    EXPECT_TRUE(CompareApproximately(world.Get(king).m_Position, place));
    (void)page;
    // Wants to stand 0.4 from the king. It has to end more than 0.95 away, so its own target must
    // give way to the king's place.
    const CrowdHandle guest = world.Add(place + Vector3f(0.4F, 0, 0), place + Vector3f(0.4F, 0, 0));
    for (int i = 0; i < 100; ++i)
        world.crowd.Update(kFrame);
    EXPECT_TRUE(CompareApproximately(world.Get(king).m_Position, place));
    EXPECT_GT(Magnitude(world.Get(guest).m_Position - place), 0.95F);
}

// An agent with unusable limits, and an obstacle that is nowhere, must not spoil the way of a
// normal agent that starts 1 m from the wild one.
TEST(CrowdSteeringTest, WildNumbersStayWithTheirAgent)
{
    const float infinity = __builtin_inff(), nan = __builtin_nanf("");
    for (const float speed : {__FLT_MAX__, infinity, nan, -1.0F})
    {
        CrowdOnAFloor world;
        CrowdAgentParams wild;
        wild.m_MaxSpeed = wild.m_MaxAcceleration = speed;
        wild.m_ObstacleAvoidanceType = 7;
        const Vector3f target(15.5F, 0, 15.5F);
        const CrowdHandle agent = world.Add({1, 0, 1}, target, wild), other = world.Add({2, 0, 1}, {8, 0, 1});
        const CrowdHandle obstacle = world.crowd.AddObstacle();
        world.crowd.SetObstaclePositionAndVelocity(obstacle, {nan, 0, infinity}, {infinity, nan, 0});
        for (int i = 0; i < 200; ++i)
        {
            // Puts back the velocity that was just read, except for one NaN halfway, which the
            // agent has to get over in the remaining two seconds.
            world.crowd.SetAgentVelocity(agent, i == 100 ? Vector3f(nan, 0, 0) : world.Get(agent).m_Velocity);
            world.crowd.Update(kFrame);
        }
        // False for NaN as well as for -1: such agents are to stay at their start, while the
        // largest float and infinity must still lead to the target.
        const bool isFast = speed > 0;
        EXPECT_TRUE(CompareApproximately(world.Get(agent).m_Position, isFast ? target : Vector3f(1, 0, 1), 0.6F))
            << speed << ": " << world.Get(agent).m_Position.x;
        EXPECT_TRUE(CompareApproximately(world.Get(other).m_Position, {8, 0, 1}, 0.1F));
    }
}

TEST(CrowdSteeringTest, GridsFindAllThatIsNear)
{
    struct Box
    {
        Vector2f min, max;
    };
    // The seed is fixed, and both centers draw from the same generator, one after the other.
    std::mt19937 random(9);
    const auto makeBox = [&](float center)
    {
        std::uniform_real_distribution<float> position(center - 20, center + 20), size(0, 3);
        const Vector2f min(position(random), position(random));
        return Box{min, min + Vector2f(size(random), size(random))};
    };
    // There the cells are negative and floats are 1/128 apart.
    for (const float center : {0.0F, -100000.0F}) // also far out
    {
        SCOPED_TRACE(center);
        ProximityGrid grid(200);
        grid.Prepare(2, 3);
        std::vector<Box> boxes;
        for (uint32_t i = 0; i < 200; ++i)
        {
            boxes.push_back(makeBox(center));
            grid.Insert({.handle = EncodeCrowdHandle(kCrowdHandleAgent, i, 1)}, boxes[i].min, boxes[i].max);
        }
        grid.Finish();
        for (int n = 0; n < 100; ++n)
        {
            const Box asked = makeBox(center);
            int32_t items[200];
            // There is room for every item, so nothing may be left out for want of space.
            const int32_t count = grid.QueryItems(asked.min, asked.max, items, 200);
            std::set<CrowdHandle> found;
            for (int32_t i = 0; i < count; ++i)
                found.insert(grid.GetItem(items[i]).handle);
            // The set drops repeated handles, so the sizes agree only if each item was listed
            // once.
            EXPECT_EQ(found.size(), count);
            for (uint32_t i = 0; i < 200; ++i)
            {
                const bool isNear = boxes[i].min.x <= asked.max.x && asked.min.x <= boxes[i].max.x &&
                                    boxes[i].min.y <= asked.max.y && asked.min.y <= boxes[i].max.y;
                // Checked one way only. The grid compares whole cells, so it may list a box that
                // shares a cell with the asked one without touching it, but it may not miss one
                // that touches.
                EXPECT_TRUE(!isNear || found.contains(EncodeCrowdHandle(kCrowdHandleAgent, i, 1)));
            }
            // Without this a grid that simply listed everything would pass.
            EXPECT_LT(count, 60);
        }
        int32_t all[200];
        // Far beyond the outermost cells, so the corners are cut twice: to those, and then to the
        // bounds of the items. The last item takes the last place, which must not count as too
        // many.
        EXPECT_EQ(grid.QueryItems({-1e30F, -1e30F}, {1e30F, 1e30F}, all, 200), 200);
    }
}

/// However many stand before it.
TEST(CrowdSteeringTest, ThrongsSeeTheLakeBesideThem)
{
    // Not prepared here: the constructor has already done it, with cells of 1 m. All 200 agents
    // then share cell (0, 0).
    ProximityGrid grid(201);
    for (uint32_t i = 0; i < 200; ++i)
        grid.Insert({.handle = EncodeCrowdHandle(kCrowdHandleAgent, i, 1)}, {0.1F, 0.1F}, {0.9F, 0.9F});
    const CrowdHandle lake = EncodeCrowdHandle(kCrowdHandleObstacle, 0, 1);
    // Covers 101 by 101 cells, far more than 64, which makes it a wide item. As an entry of cell
    // (0, 0) it would come after 200 agents and never get into a list of 64.
    grid.Insert({.handle = lake}, {0, 0}, {100, 100});
    grid.Finish();
    constexpr int32_t kMost = 64; // that an agent looks at
    int32_t items[kMost];
    const int32_t count = grid.QueryItems({0, 0}, {0.9F, 0.9F}, items, kMost);
    EXPECT_EQ(count, kMost);
    EXPECT_TRUE(std::any_of(items, items + count, [&](int32_t item) { return grid.GetItem(item).handle == lake; }));
}

TEST(CrowdSteeringTest, NeighboursAreWhoeverCouldBeMetFirst)
{
    std::mt19937 random(7);
    const auto pick = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
    NavMesh navMesh;
    const dynamic_array<CrowdObstacle> obstacles;
    const struct
    {
        uint32_t size; // no more than an agent looks at
        float predictionTime;
    } cases[] = {{3, 2}, {60, 2}, {3, __builtin_inff()}};
    for (const auto& [size, predictionTime] : cases)
    {
        dynamic_array<CrowdAgent> agents(size);
        for (CrowdAgent& agent : agents)
        {
            agent.m_Position = Vector3f(pick(0, 12), pick(0, 1), pick(0, 12));
            agent.m_Velocity = Vector3f(pick(-2, 2), 0, pick(-2, 2));
            // About half of them want to stand still. For those nobody counts as behind.
            agent.m_DesiredVelocity = pick(0, 1) < 0.5F ? Vector3f::kZero : agent.m_Velocity;
            agent.m_Params.m_Radius = pick(0.2F, 2);
            agent.m_Params.m_MaxSpeed = pick(1, 20);
            // Cut to a whole number, so equal priorities are common. Equals have to see each
            // other.
            agent.m_Params.m_Priority = pick(0, 3);
        }
        ProximityGrid grid(size);
        // The boxes end at 12, so everyone lies in cell (0, 0) and the grid hides nobody. What is
        // missing from the result was left out by the search.
        grid.Prepare(13, 13);
        for (uint32_t i = 0; i < size; ++i)
            grid.Insert(GetProximityItem(agents[i], i), {0, 0}, {12, 12}); // all see each other
        grid.Finish();
        // One search serves all agents of a case, so anything left over from the agent before
        // would show.
        NeighbourSearch search;
        for (uint32_t i = 0; i < size; ++i)
        {
            CrowdAgent& agent = agents[i];
            search.CollectNeighbours(agent, {agents, obstacles, nullptr, grid, navMesh, predictionTime, 0.02F});

            std::vector<std::pair<float, uint32_t>> expected;
            for (uint32_t k = 0; k < size; ++k)
            {
                const Vector3f offset = agents[k].m_Position - agent.m_Position;
                const float reach = agents[k].m_Params.m_Radius + agent.m_Params.m_Radius;
                // The soonest that two could touch, if both went straight at each other: with a
                // gap of 5 m, speed 1 and top speed 4 this is 1 s. It is negative for those that
                // overlap, which puts them first.
                const float time =
                    (Magnitude(offset) - reach) / (Magnitude(agents[k].m_Velocity) + agent.m_Params.m_MaxSpeed);
                const float speed = Magnitude(agent.m_DesiredVelocity);
                // Behind means wholly behind: farther back along the wanted direction than both
                // radii together. The speed is tested first, which also avoids a division by zero.
                const bool isBehind = speed > 0.1F && Dot(offset, agent.m_DesiredVelocity) / speed < -reach;
                if (k != i && agents[k].m_Params.m_Priority >= agent.m_Params.m_Priority && !isBehind &&
                    time <= predictionTime)
                    expected.emplace_back(time, k);
            }
            std::sort(expected.begin(), expected.end());
            // Ends the test when the numbers differ, because the loop below would read past the
            // end of `expected`.
            ASSERT_EQ(agent.m_NeighbourCount, std::min<size_t>(expected.size(), CrowdAgent::kMaxNeighbours));
            for (int32_t n = 0; n < agent.m_NeighbourCount; ++n)
                EXPECT_EQ(DecodeCrowdIndex(agent.m_Neighbours[n].handle), expected[n].second) << n;
        }
    }
}

TEST(CrowdSteeringTest, WallsCountFromTheirFrontOnly)
{
    const ObstacleAvoidanceParams best;
    const Vector3f ahead(0, 0, 3);
    // The first two are the same wall with its ends swapped, so the order of the ends tells where
    // the front is. The third turns its front to the agent, but lies at its back while it walks
    // towards +z.
    const struct
    {
        Vector3f start, end;
        bool isAvoided;
    } cases[] = {{{-9, 0, 1}, {9, 0, 1}, true}, {{9, 0, 1}, {-9, 0, 1}, false}, {{9, 0, -1}, {-9, 0, -1}, false}};
    ObstacleAvoidanceQuery query;
    for (const auto& each : cases)
    {
        // The query is used again, so this has to drop the wall of the case before. Otherwise the
        // second case would still slow down.
        query.Reset(Vector3f::kZero, Quaternionf::kIdentity, 0.5F, 2);
        query.AddWall(each.start, each.end);
        int32_t samples;
        const Vector3f velocity = query.SampleVelocityAdaptive(ahead, ahead, best, 3, 2, &samples);
        // The wanted speed is 3 along z. Less than 2 counts as avoiding the wall.
        EXPECT_EQ(velocity.z < 2, each.isAvoided) << &each - cases;
        EXPECT_LE(samples, 66);
        // With 0 in place of the 2 above, the wanted velocity has to come back unchanged, wall or
        // not.
        EXPECT_EQ(query.SampleVelocityAdaptive(ahead, ahead, best, 3, 0), ahead);
    }
}
