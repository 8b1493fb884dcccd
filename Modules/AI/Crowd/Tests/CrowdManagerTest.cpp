/*
 * Plays small scenes with a crowd and checks where the agents end up and what states they pass
 * through. Begin builds one tile from a plan of characters and hands its mesh to the crowd; after
 * that, a test adds agents, gives them destinations and calls Update frame by frame. The plans are
 * drawn like a map: the first row lies at the highest z, the column is x, and '#' blocks the cell,
 * so kWall leaves its gap at z 15 to 16. Some scenes limit the iterations per frame to stretch a
 * search over several updates.
 */
#include "Modules/AI/Crowd/CrowdManager.h"
#include "Tests/Support/NavMeshFloor.h"

using GameData::FloorTile;

namespace
{
// With this step, 50 updates last a second and 200 last four.
constexpr float kFrame = 0.02F;

struct CrowdManagerTest : testing::Test
{
    void Begin(const std::vector<std::string>& plan)
    {
        tile = floor.Add(FloorTile(0, 0, 16, plan));
        // Not an upper limit: HandlesOutliveTheirAgents adds more than twenty agents after the
        // same call.
        crowd.Init(4);
        ASSERT_TRUE(crowd.SetNavMesh(&floor.navMesh, nullptr, 4096));
    }
    void Begin() { Begin({}); }

    CrowdHandle Add(const Vector3f& position, CrowdAgentParams params = {})
    {
        return crowd.AddAgent(position, ~0u, 0, params);
    }
    const CrowdAgent& Get(CrowdHandle handle) { return *crowd.GetAgent(handle); }

    /// Updates the crowd until the agent has no way left. Returns how long that took, but a minute at most.
    float WalkToEnd(CrowdHandle handle)
    {
        float time = 0;
        // Both conditions are needed: an agent at the end of its old path has no distance left
        // while its new request still waits. An infinite distance keeps the loop going too, up to
        // about 3000 updates.
        do
        {
            crowd.Update(kFrame);
            time += kFrame;
        } while (time < 60 && (crowd.GetAgentRemainingDistance(handle) > 0.001F || Get(handle).m_PathRequestState));
        return time;
    }

    NavMeshFloor floor{16};
    NavMeshPolyRef tile = 0;
    // Declared after the floor, so it is destroyed first, while the mesh it was given still
    // exists.
    CrowdManager crowd;
};

// A wall, open at one end.
const std::vector<std::string> kWall = {"0000000000000000", "0000000#00000000", "0000000#00000000", "0000000#00000000",
                                        "0000000#00000000", "0000000#00000000", "0000000#00000000", "0000000#00000000",
                                        "0000000#00000000", "0000000#00000000", "0000000#00000000", "0000000#00000000",
                                        "0000000#00000000", "0000000#00000000", "0000000#00000000", "0000000#00000000"};
// The same without the opening: one has to jump.
const std::vector<std::string> kRiver(kWall.size(), kWall.back());
} // namespace

TEST_F(CrowdManagerTest, AgentsWalkAroundWallsAndStopAtTheEnd)
{
    Begin(kWall);
    const Vector3f target(9.5F, 0, 3.5F);
    const CrowdHandle agent = Add({4.5F, 0.3F, 3.5F});
    EXPECT_EQ(Get(agent).m_Position, Vector3f(4.5F, 0, 3.5F));
    // The order lies half a unit above the ground, but the destination is expected on it, just as
    // the agent's start was lowered from 0.3 to 0.
    EXPECT_TRUE(crowd.SetAgentDestination(agent, target + Vector3f(0, 0.5F, 0)));
    EXPECT_EQ(crowd.GetAgentDestination(agent), target);
    const float time = WalkToEnd(agent);
    // The way touches both corners at the end of the wall, (7, 15) and (8, 15): twice 11.77 and 1
    // across make 24.5, which takes 7 seconds at 3.5 a second. The tolerance leaves time for
    // speeding up and braking.
    EXPECT_NEAR(time, (2 * Magnitude(Vector3f(2.5F, 0, 11.5F)) + 1) / 3.5F, 1.5F);
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, target, 0.01F));
    EXPECT_EQ(Get(agent).m_Velocity, Vector3f::kZero);

    // Short of the end, as it was told.
    CrowdAgentParams params;
    params.m_StoppingDistance = 0.8F;
    crowd.UpdateAgentParameters(agent, params);
    crowd.SetAgentDestination(agent, {12.5F, 0, 3.5F});
    for (int i = 0; i < 200; ++i)
        crowd.Update(kFrame);
    // Between 0 and the stopping distance of 0.8, and by the next check clearly more than 0. Four
    // seconds are plenty for the 3 units to this target, so the agent isn't merely still under
    // way.
    EXPECT_NEAR(crowd.GetAgentRemainingDistance(agent), 0.4F, 0.4F);
    EXPECT_GT(crowd.GetAgentRemainingDistance(agent), 0.05F);

    // Stopped on its way, it waits, and goes on.
    crowd.SetAgentDestination(agent, {15, 0, 14});
    for (int i = 0; i < 50; ++i)
        crowd.Update(kFrame);
    crowd.SetAgentStopped(agent, true);
    for (int i = 0; i < 50; ++i)
        crowd.Update(kFrame);
    // Taken only after a second in which the agent may brake. From then on, not even a single
    // update may shift it.
    const Vector3f position = Get(agent).m_Position;
    crowd.Update(kFrame);
    EXPECT_EQ(Get(agent).m_Position, position);
    crowd.SetAgentStopped(agent, false);
    crowd.Update(kFrame);
    crowd.Update(kFrame);
    EXPECT_NE(Get(agent).m_Position, position);
}

TEST_F(CrowdManagerTest, CornersAreTheSameAsThoseFoundAnew)
{
    std::vector<std::string> pillars(16, std::string(16, '0'));
    // As 5 and 13 have no common divisor, no two of the 40 pillars share a cell: i = 7 gives row
    // 12 and column 9 + 1 = 10. Columns 0, 14 and 15 stay free in these rows, so there are ways
    // around.
    for (int i = 0; i < 40; ++i)
        pillars[10 + i % 5][i * 5 % 13 + 1] = '#';
    // Parts the floor in two. Only the connection added below leads from one half to the other, so
    // the ways between them have a jump in them.
    pillars[7].assign(16, '#');
    Begin(pillars);
    floor.navMesh.AddOffMeshConnection(
        {.start = {12, 0, 5.5F}, .end = {12, 0, 9.5F}, .width = 6, .bidirectional = true, .flags = 4}, 1, 1);
    const Vector3f places[] = {{0.5F, 0, 0.5F}, {15.5F, 0, 15.5F}, {0.5F, 0, 15.5F}, {15.5F, 0, 0.5F}};
    std::vector<CrowdHandle> agents;
    for (const Vector3f& place : places)
        agents.push_back(Add(place));
    int compared = 0;
    for (int frame = 0; frame < 1000; ++frame)
    {
        // Each agent gets another corner of the floor every 250 frames, ten frames after the agent
        // before it, so the orders don't all fall into the same update.
        for (int i = 0; i < 4; ++i)
            if (frame % 250 == 10 * i)
                crowd.SetAgentDestination(agents[i], places[(i + 1 + frame / 250) % 4]);
        crowd.Update(kFrame);
        for (const CrowdHandle handle : agents)
        {
            const CrowdAgent& agent = Get(handle);
            // Its count of 0 keeps FindCorners from reusing anything, so these corners are really
            // searched for. The kept ones may have survived many frames by their hashes and still
            // have to be the same.
            CornerBuffer anew;
            const CornerBuffer& kept = agent.m_Corners;
            if (kept.count == 0 || !NavMeshSucceeded(agent.m_Corridor.FindCorners(anew, floor.query)))
                continue;
            ASSERT_EQ(kept.count, anew.count);
            for (int i = 0; i < kept.count; ++i)
            {
                ASSERT_EQ(kept.points[i], anew.points[i]);
                ASSERT_EQ(kept.flags[i], anew.flags[i]);
                ASSERT_EQ(kept.polys[i], anew.polys[i]);
            }
            // A list of one corner says little about what is kept behind the next turn, so only
            // longer ones count. Without the lower limit at the end, the test would also pass if
            // nothing had ever been compared.
            compared += kept.count > 1;
        }
    }
    EXPECT_GT(compared, 500);
}

/// Its path changes sides of the line on which it walks.
TEST_F(CrowdManagerTest, AgentsPassCornersOnTheirLine)
{
    Begin();
    const QueryFilter filter;
    for (const float aside : {0.0F, 0.007F, -0.007F})
    {
        dynamic_array<NavMeshPolyRef> path(kMemTempAlloc);
        Vector3f nearest;
        // The path begins at x 5.5 and goes over to x 4.5 while z is still 6.5. The move along x =
        // 5 passes z = 6 and may end right of the line, on a polygon that isn't in the path; from
        // there, the path would lead back to (5, 6). An agent 0.007 aside is within the 0.01 that
        // FindLastPolyBelow allows, so everything before the polygon at (4.5, 5.5) is cut off.
        for (const Vector3f& middle : {Vector3f(5.5F, 0, 6.5F), Vector3f(4.5F, 0, 6.5F), Vector3f(4.5F, 0, 5.5F),
                                       Vector3f(4.5F, 0, 4.5F), Vector3f(4.5F, 0, 3.5F)})
            path.push_back(floor.query.FindNearestPoly(middle, Vector3f(0.1F, 1, 0.1F), filter, false, nearest));
        PathCorridor corridor;
        corridor.Reset(path[0], {5 + aside, 0, 6.04F}, floor.navMesh);
        corridor.SetPath(path.data(), int32_t(path.size()), {5, 0, 3.5F}, false, floor.query);
        corridor.MovePosition({5 + aside, 0, 5.96F}, floor.query, filter);
        CornerBuffer corners;
        corridor.FindCorners(corners, floor.query);
        ASSERT_GT(corners.count, 0);
        EXPECT_LT(corners.points[0].z, 5) << aside;
    }
}

TEST_F(CrowdManagerTest, TheLastDestinationCounts)
{
    Begin(kWall);
    const CrowdHandle agent = Add({4.5F, 0, 3.5F});
    const Vector3f first(1.5F, 0, 1.5F), second(6.5F, 0, 8.5F);
    // Forgotten before its turn, and asked again.
    crowd.SetAgentDestination(agent, first);
    // The request still waits, as no update has run since the order. Dropping it mustn't leave
    // anything behind that stands in the way of the next one.
    crowd.ResetAgentPath(agent);
    EXPECT_FALSE(crowd.AgentHasPath(agent));
    EXPECT_TRUE(crowd.SetAgentDestination(agent, second));
    WalkToEnd(agent);
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, second, 0.01F));

    // While the search is on, another point of the same polygon, and then another polygon.
    crowd.SetPathfindingIterationsPerFrame(5);
    const Vector3f far(15.25F, 0, 0.25F), farther(15.75F, 0, 0.75F);
    crowd.SetAgentDestination(agent, far);
    crowd.Update(kFrame);
    EXPECT_EQ(Get(agent).m_PathRequestState, kPathRequestSearching);
    // The two points are half a unit apart in x and in z, and the agent has to arrive within 0.01
    // of the second one. What the search finds may still serve, but its old end point may not.
    EXPECT_TRUE(crowd.SetAgentDestination(agent, farther));
    EXPECT_EQ(crowd.GetAgentDestination(agent), farther);
    WalkToEnd(agent);
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, farther, 0.01F));
    crowd.SetAgentDestination(agent, first);
    crowd.Update(kFrame);
    crowd.SetAgentDestination(agent, far);
    WalkToEnd(agent);
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, far, 0.01F));

    // Ask for nothing that is there, or that is no place at all.
    EXPECT_FALSE(crowd.SetAgentDestination(agent, {500, 0, 0}));
    // A NaN makes every comparison of size false, so a check that only looks for distances that
    // are too large would let it pass.
    EXPECT_FALSE(crowd.SetAgentDestination(agent, {__builtin_nanf(""), 0, 0}));
}

TEST_F(CrowdManagerTest, WaysThatAreTooLongForOneSearchAreWalkedToTheEnd)
{
    // Seven walls with their gaps at x 15 and x 0 in turn make eight aisles, and a way of more
    // than 110 units.
    std::vector<std::string> rows(16, std::string(16, '0')); // one way leads through all of them
    for (int i = 0; i < 14; i += 2)
        rows[i + 1] = i % 4 == 0 ? "###############0" : "0###############";
    Begin(rows);
    // Takes the place of the 4096 from Begin before there are any agents, so that one search can't
    // cover the whole way and several partial paths have to follow each other.
    crowd.SetNavMesh(&floor.navMesh, nullptr, 100);
    CrowdAgentParams params;
    params.m_MaxSpeed = 40; // it comes to the end of a path at once
    params.m_MaxAcceleration = 400;
    const CrowdHandle agent = Add({0.5F, 0, 0.5F}, params);
    const Vector3f target(0.5F, 0, 15.5F);
    crowd.SetAgentDestination(agent, target);
    // Ten seconds at up to 40 a second would do for 400 units, which leaves time to spare for the
    // searches in between. In one update, the agent may cover 4 units.
    for (int i = 0; i < 100; ++i)
        crowd.Update(0.1F);
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, target, 0.01F));
}

TEST_F(CrowdManagerTest, WhoHuntsSomebodyNeverWaitsForAPath)
{
    Begin(kWall);
    crowd.SetPathfindingIterationsPerFrame(3);
    const Vector3f home(4.5F, 0, 1.5F);
    const CrowdHandle hunter = Add(home);
    Vector3f prey(4.5F, 0, 5.5F);
    float slowest = 10;
    for (int frame = 0; frame < 400; ++frame)
    {
        // Up to the end of the wall, around it, and down again.
        const Vector3f way = prey.z < 15.5F && prey.x < 5 ? Vector3f(0, 0, 1)
                             : prey.x < 11.5F             ? Vector3f(1, 0, 0)
                                                          : Vector3f(0, 0, -1);
        // The prey covers 0.07 units a frame and 28 in all: 10 up, 7 across and 11 down, which
        // brings it to z 4.5 on the other side of the wall.
        prey += way * (3.5F * kFrame);
        // There is a new order in every frame, while three iterations per frame make a long search
        // last for many. If each order began the search anew, it would never end, and the hunter
        // would come to a halt.
        crowd.SetAgentDestination(hunter, prey);
        crowd.Update(kFrame);
        // The first second doesn't count, since the hunter starts from rest.
        slowest = frame > 50 ? std::min(slowest, Magnitude(Get(hunter).m_ActualVelocity)) : slowest;
    }
    EXPECT_GT(slowest, 1);
    EXPECT_LT(Magnitude(Get(hunter).m_Position - prey), 5);

    // Sent back meanwhile, it turns round as soon as it knows the way.
    crowd.SetAgentDestination(hunter, home);
    WalkToEnd(hunter);
    EXPECT_TRUE(CompareApproximately(Get(hunter).m_Position, home, 0.01F));
}

/// Scripts often tell where somebody fast is only now and then.
TEST_F(CrowdManagerTest, WhoseTargetIsFarAndJumpsSetsOut)
{
    Begin(kWall);
    crowd.SetPathfindingIterationsPerFrame(2);
    const CrowdHandle hunter = Add({4.5F, 0, 0.5F});
    const auto hunt = [&](int frame)
    {
        // Both places lie behind the wall, 4 units apart, so the target is never the same in two
        // frames that follow each other.
        crowd.SetAgentDestination(hunter, {15, 0, frame % 2 != 0 ? 0.5F : 4.5F});
        crowd.Update(kFrame);
    };
    for (int frame = 0; frame < 200; ++frame)
        hunt(frame);
    // From z 0.5, the way around the wall first leads up to z 15. More than 5 shows that the
    // hunter has set out in the right direction although its target kept jumping.
    EXPECT_GT(Get(hunter).m_Position.z, 5);

    // Called off, it doesn't come back to a place from which others push it.
    for (int frame = 0; frame < 50 && !Get(hunter).Has(kCrowdAgentTargetMovedOn); ++frame)
        hunt(frame);
    ASSERT_TRUE(Get(hunter).Has(kCrowdAgentTargetMovedOn));
    crowd.ResetAgentPath(hunter);
    for (int frame = 0; frame < 50; ++frame)
        crowd.Update(kFrame);
    EXPECT_FALSE(Get(hunter).Has(kCrowdAgentHasDestination));
}

/// By the time that all paths are found, the first ones may have arrived.
TEST_F(CrowdManagerTest, GroupsSetOutTogether)
{
    Begin(kWall);
    crowd.SetPathfindingIterationsPerFrame(5);
    CrowdHandle group[4];
    for (int i = 0; i < 4; ++i)
        group[i] = Add({0.5F + float(i), 0, 0.5F});
    const auto getTarget = [](int i) { return Vector3f(15.5F, 0, 0.5F + float(i)); };
    for (int i = 0; i < 4; ++i)
        crowd.SetAgentDestination(group[i], getTarget(i));
    const CrowdHandle other = Add({0.5F, 0, 8.5F});
    crowd.SetAgentDestination(other, {0.5F, 0, 15.5F});
    do
        crowd.Update(kFrame);
    while (Get(group[0]).m_PathRequestState != kPathRequestNone);
    // The targets stand in a row, 1 apart, so the first and the last differ by 3. The limit of 3.1
    // lets all four set out on the way to any one of them.
    for (int i = 0; i < 4; ++i)
        EXPECT_LT(Magnitude(Get(group[i]).m_Corridor.m_Target - getTarget(i)), 3.1F) << i;
    while (Get(other).m_PathRequestState != kPathRequestNone)
        crowd.Update(kFrame);
    // The other agent was sent last and still has its path before group[3], whose own request
    // keeps waiting while it is already on its way.
    EXPECT_EQ(Get(group[3]).m_PathRequestState, kPathRequestQueued) << "who is on his way lets others go first";
    for (int i = 0; i < 4; ++i)
    {
        WalkToEnd(group[i]);
        // Compared exactly: a shared end is good enough for setting out, but not for arriving.
        EXPECT_EQ(Get(group[i]).m_Corridor.m_Target, getTarget(i)) << i << ": each has a place of its own";
    }
}

/// To follow him, it would go around the wall, and later turn back.
TEST_F(CrowdManagerTest, NobodyFollowsWhoStandsBehindAWall)
{
    std::vector<std::string> wall(16, std::string(16, '0'));
    for (int z = 3; z < 13; ++z)
        wall[z][7] = '#';
    Begin(wall);
    crowd.SetPathfindingIterationsPerFrame(5);
    const CrowdHandle leader = Add({6.5F, 0, 5.5F}), other = Add({8.5F, 0, 5.5F});
    crowd.SetAgentDestination(leader, {15.5F, 0, 15.5F});
    crowd.SetAgentDestination(other, {15.5F, 0, 14.5F});
    // The wall covers z 3 to 13 and the target lies at z 14.5, so the right way never goes down.
    // To join the leader around the nearer end, the agent would first have to go down from z 5.5
    // to 3, and the first step of that fails here.
    for (float last = 0; Get(other).m_PathRequestState != kPathRequestNone; last = Get(other).m_Position.z)
    {
        crowd.Update(kFrame);
        ASSERT_GE(Get(other).m_Position.z, last);
    }
}

TEST_F(CrowdManagerTest, WhoIsSentAStepAwayWaitsForNoGroup)
{
    Begin(kWall);
    crowd.SetPathfindingIterationsPerFrame(5);
    CrowdHandle group[4];
    for (int i = 0; i < 4; ++i)
        crowd.SetAgentDestination(group[i] = Add({0.5F + float(i), 0, 0.5F}), {15.5F, 0, 0.5F + float(i)});
    const CrowdHandle other = Add({0.5F, 0, 14.5F});
    crowd.SetAgentDestination(other, {1.5F, 0, 14.5F});
    do
        crowd.Update(kFrame);
    while (Get(other).m_PathRequestState != kPathRequestNone);
    // The step of 1 unit was ordered after all the others, and its path is there while the last of
    // the group still queues.
    EXPECT_EQ(Get(group[3]).m_PathRequestState, kPathRequestQueued);
}

TEST_F(CrowdManagerTest, PathsAreWholeAgainWhenTheTargetIsNear)
{
    Begin(kRiver);
    const CrowdHandle agent = Add({4.5F, 0, 3.5F});
    crowd.SetAgentDestination(agent, {9.5F, 0, 3.5F});
    WalkToEnd(agent);
    // The wall begins at x 7 and nothing leads across it, so the path can only end at its edge,
    // with the partial flag set.
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, {7, 0, 3.5F}, 0.6F)) << "the near bank";
    EXPECT_TRUE(Get(agent).m_Corridor.m_Flags & kCorridorPartial);
    crowd.SetAgentDestination(agent, Get(agent).m_Position - Vector3f(0.2F, 0, 0));
    // No update has run since the order: for a target only 0.2 away, the call itself makes the
    // path whole and takes the partial flag off.
    EXPECT_EQ(Get(agent).m_Corridor.m_Flags, kCorridorValid);

    // A bridge, while it is on its way.
    crowd.SetAgentDestination(agent, {1.5F, 0, 3.5F});
    WalkToEnd(agent);
    crowd.SetAgentDestination(agent, {9.5F, 0, 3.5F});
    for (int i = 0; i < 20; ++i)
        crowd.Update(kFrame);
    EXPECT_TRUE(Get(agent).m_Corridor.m_Flags & kCorridorPartial);
    // The new connection changes the version that IsStale compares. The order isn't repeated, so
    // the agent has to notice by itself that there is now a way across.
    floor.navMesh.AddOffMeshConnection({.start = {6.5F, 0, 8.5F}, .end = {8.5F, 0, 8.5F}, .flags = 1}, 0.5F, 0.4F);
    WalkToEnd(agent);
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, {9.5F, 0, 3.5F}, 0.01F));
}

TEST_F(CrowdManagerTest, OneAfterTheOtherJumps)
{
    Begin(kRiver);
    const NavMeshPolyRef jump = floor.navMesh.AddOffMeshConnection(
        {.start = {6.5F, 0, 3.5F}, .end = {8.5F, 0, 3.5F}, .bidirectional = true, .flags = 1}, 0.5F, 0.4F);
    const CrowdHandle agents[] = {Add({4.5F, 0, 3}), Add({4.5F, 0, 4.5F})};
    for (const CrowdHandle agent : agents)
        crowd.SetAgentDestination(agent, {12.5F, 0, 3.5F});
    bool hasWaited = false;
    int jumps = 0;
    for (int i = 0; i < 400; ++i)
    {
        const bool wasOccupied = crowd.IsOffMeshLinkOccupied(jump);
        crowd.Update(kFrame);
        // A jump counts when the link was free before an update and is taken after it. Two agents
        // make exactly two, so neither of them jumps back or jumps twice.
        jumps += !wasOccupied && crowd.IsOffMeshLinkOccupied(jump);
        const int jumping = Get(agents[0]).IsOnLink() + Get(agents[1]).IsOnLink();
        EXPECT_LE(jumping, 1);
        for (const CrowdHandle agent : agents)
            hasWaited = hasWaited || (jumping && Get(agent).m_State == kCrowdAgentWaitingForOffMeshLink);
    }
    EXPECT_TRUE(hasWaited);
    EXPECT_EQ(jumps, 2);
    for (const CrowdHandle agent : agents)
        EXPECT_GT(Get(agent).m_Position.x, 11);

    // By hand: it stays until somebody lands it.
    CrowdAgentParams params;
    params.m_UpdateFlags &= ~kCrowdAutoTraverseOffMeshLink;
    crowd.UpdateAgentParameters(agents[0], params);
    crowd.SetAgentDestination(agents[0], {4.5F, 0, 3.5F});
    // Six seconds are far more than the 4 units to the link need. With the flag cleared, the agent
    // still hangs there, because nobody has completed the jump.
    for (int i = 0; i < 300; ++i)
        crowd.Update(kFrame);
    EXPECT_TRUE(Get(agents[0]).IsOnLink());
    // On a link, the position is taken as it is given, even 2 units up in the air, and isn't
    // pulled down to the mesh.
    crowd.MoveAgent(agents[0], {7.5F, 2, 3.5F});
    EXPECT_EQ(Get(agents[0]).m_Position, Vector3f(7.5F, 2, 3.5F));
    crowd.CompleteAgentOffMeshLink(agents[0]);
    // The agent came from the bank at x 8.5, so it lands at the start of the connection, x 6.5,
    // and not where it was moved by hand. The link is free again at once.
    EXPECT_EQ(Get(agents[0]).m_Position, Vector3f(6.5F, 0, 3.5F));
    EXPECT_FALSE(crowd.IsOffMeshLinkOccupied(jump));
    WalkToEnd(agents[0]);
    EXPECT_TRUE(CompareApproximately(Get(agents[0]).m_Position, {4.5F, 0, 3.5F}, 0.01F));
}

TEST_F(CrowdManagerTest, WhoIsCalledOffBeforeAJumpStaysOnHisSide)
{
    Begin(kRiver);
    const NavMeshPolyRef jump =
        floor.navMesh.AddOffMeshConnection({.start = {6.5F, 0, 3.5F}, .end = {8.5F, 0, 3.5F}, .flags = 1}, 0.5F, 0.4F);
    CrowdAgentParams params;
    params.m_UpdateFlags &= ~kCrowdAutoTraverseOffMeshLink;
    const CrowdHandle agent = Add({4.5F, 0, 3.5F}, params);
    crowd.SetAgentDestination(agent, {12.5F, 0, 3.5F});
    for (int i = 0; i < 100; ++i)
        crowd.Update(kFrame);
    ASSERT_TRUE(Get(agent).IsOnLink());
    // The agent is already on the link, but nobody has carried it across. Calling it off has to
    // free the link as well, or nobody else could ever use it.
    crowd.ResetAgentPath(agent);
    EXPECT_FALSE(crowd.IsOffMeshLinkOccupied(jump));
    for (int i = 0; i < 50; ++i)
        crowd.Update(kFrame);
    // The wall begins at x 7. A larger x would mean that the agent was put down on the far bank,
    // or slid over to it in the second since.
    EXPECT_LT(Get(agent).m_Position.x, 7.01F);
}

// Puts one connection across the river at z 8. The scenes differ in who stands at its foot and
// why.
struct LadderTest : CrowdManagerTest
{
    void BeginBesideALadder()
    {
        Begin(kRiver);
        floor.navMesh.AddOffMeshConnection({.start = {6.5F, 0, 8}, .end = {8.5F, 0, 8}, .flags = 1}, 0.5F, 0.4F);
    }
};

TEST_F(LadderTest, WhoStopsBesideItLetsOthersClimb)
{
    BeginBesideALadder();
    // The guard stands 0.9 before the start of the connection and the sleeper not much farther
    // off, while the climber has 4.5 to go. Both have a destination beyond the river, but neither
    // moves: one is stopped, the other has a maximum speed of 0. If either of them took the link,
    // the climber would wait for good.
    const CrowdHandle guard = Add({5.6F, 0, 8}), sleeper = Add({5.7F, 0, 9}, {.m_MaxSpeed = 0}),
                      climber = Add({2, 0, 8});
    for (const CrowdHandle agent : {guard, sleeper, climber})
        crowd.SetAgentDestination(agent, {12, 0, 8});
    crowd.SetAgentStopped(guard, true);
    for (int i = 0; i < 400; ++i)
        crowd.Update(kFrame);
    EXPECT_FALSE(Get(guard).IsOnLink() || Get(sleeper).IsOnLink());
    EXPECT_GT(Get(climber).m_Position.x, 11);
    // Standing aside mustn't cost the guard its destination: without a new order, it crosses as
    // soon as it may move.
    crowd.SetAgentStopped(guard, false);
    for (int i = 0; i < 400; ++i)
        crowd.Update(kFrame);
    EXPECT_GT(Get(guard).m_Position.x, 10);
}

/// A script moves it, step by step, and takes it over the ladder.
TEST_F(LadderTest, WhoHasNoSpeedOfHisOwnComesToIt)
{
    BeginBesideALadder();
    const CrowdHandle puppet = Add({2, 0, 8}, {.m_MaxSpeed = 0, .m_UpdateFlags = 0});
    crowd.SetAgentDestination(puppet, {12, 0, 8});
    // Steps of 0.05 take 90 frames for the 4.5 units to the connection, so 200 are enough. A
    // maximum speed of 0 mustn't shut an agent out by itself: unlike the sleeper, this one does
    // come nearer.
    for (int i = 0; i < 200 && !Get(puppet).IsOnLink(); ++i)
    {
        crowd.MoveAgent(puppet, Get(puppet).m_Position + Vector3f(0.05F, 0, 0));
        crowd.Update(kFrame);
    }
    EXPECT_TRUE(Get(puppet).IsOnLink());
}

TEST_F(CrowdManagerTest, EverybodyGetsHisTurnOnALadder)
{
    Begin(kRiver);
    floor.navMesh.AddOffMeshConnection({.start = {6.5F, 0, 8}, .end = {8.5F, 0, 8}, .bidirectional = true, .flags = 1},
                                       0.5F, 0.4F);
    CrowdAgentParams params;
    params.m_UpdateFlags &= ~kCrowdAutoTraverseOffMeshLink;
    struct Climber
    {
        CrowdHandle agent;
        int climbs = 0, frames = 0;
    } climbers[4];
    const auto send = [&](const Climber& climber) {
        // Goes by the bank on which the climber stands, so the same call that sends it over also
        // sends it back after each climb.
        crowd.SetAgentDestination(climber.agent, {Get(climber.agent).m_Position.x < 7.5F ? 12.0F : 3.0F, 0, 8});
    };
    for (int i = 0; i < 4; ++i)
    {
        climbers[i].agent = Add({4, 0, 6.5F + float(i)}, params);
        send(climbers[i]);
    }
    for (int frame = 0; frame < 800; ++frame)
    {
        crowd.Update(kFrame);
        // A climb takes 20 frames on the link. If one climbs at a time, 800 frames hold 40 climbs
        // at most, or ten for each of the four. Asking for more than 5 leaves room for the walks
        // in between, but not for somebody who is passed over again and again.
        for (Climber& climber : climbers)
            if (Get(climber.agent).IsOnLink() && ++climber.frames % 20 == 0)
            {
                ++climber.climbs;
                crowd.CompleteAgentOffMeshLink(climber.agent);
                send(climber);
            }
    }
    for (const Climber& climber : climbers)
        EXPECT_GT(climber.climbs, 5);
}

TEST_F(CrowdManagerTest, WhoMeetsInADoorGetsThrough)
{
    for (const int width : {1, 2, 4})
    {
        std::vector<std::string> rooms(16, "0000000#00000000");
        for (int i = 0; i < width; ++i)
            rooms[6 + i][7] = '0';
        // Each width gets a floor and a crowd of its own, since the plan differs and the guards
        // have to start afresh.
        NavMeshFloor castle{16};
        castle.Add(FloorTile(0, 0, 16, rooms));
        CrowdManager guards;
        guards.Init(8);
        ASSERT_TRUE(guards.SetNavMesh(&castle.navMesh, nullptr, 4096));
        CrowdHandle handles[8];
        // Even guards start at x 3.5 and odd ones at 11.5, and 15 - x mirrors them at the middle
        // of the wall, 7.5. So an even one is through when it stands beyond the wall, and an odd
        // one when it stands before it.
        const auto isThere = [&](int i) { return (guards.GetAgent(handles[i])->m_Position.x > 7.5F) == (i % 2 == 0); };
        for (int i = 0; i < 8; ++i)
        {
            const float x = i % 2 == 0 ? 3.5F : 11.5F, z = 2 + 4 * float(i / 2);
            handles[i] = guards.AddAgent({x, 0, z}, ~0u, 0, {});
            guards.SetAgentDestination(handles[i], {15 - x, 0, z});
        }
        for (int frame = 0; frame < 500; ++frame)
            guards.Update(kFrame);
        for (int i = 0; i < 8; ++i)
            EXPECT_TRUE(isThere(i)) << width << " m, guard " << i;
    }
}

TEST_F(CrowdManagerTest, WaysThatCloseAreWalkedAround)
{
    std::vector<std::string> twoGates = kWall;
    // Opens a gate of area 3 at z 3 to 4, right on the straight line between the agent and its
    // target.
    twoGates[12][7] = '3';
    Begin(twoGates);
    const Vector3f target(9.5F, 0, 3.5F);
    const CrowdHandle agent = Add({3.5F, 0, 3.5F});
    crowd.SetAgentDestination(agent, target);
    for (int i = 0; i < 30; ++i)
        crowd.Update(kFrame);
    // Only the gate makes the way this short: it is 6 units long, against almost 25 around the end
    // of the wall.
    EXPECT_LT(crowd.GetAgentRemainingDistance(agent), 8);
    // Clears bit 3, the area of the gate, and leaves all other areas open. The path is stale at
    // once, but the new one takes the updates that follow.
    crowd.UpdateAgentFilter(agent, ~8u, 0);
    EXPECT_TRUE(crowd.IsAgentPathStale(agent));
    for (int i = 0; i < 3; ++i)
        crowd.Update(kFrame);
    EXPECT_GT(crowd.GetAgentRemainingDistance(agent), 20);
    WalkToEnd(agent);
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, target, 0.01F));

    // A cost for all replaces its own, and makes its path stale.
    crowd.SetAgentAreaCost(agent, 2, 7);
    crowd.SetAgentDestination(agent, {1.5F, 0, 1.5F});
    for (int i = 0; i < 5; ++i)
        crowd.Update(kFrame);
    // Has to hold first, or the same check after the next call wouldn't show that the new cost is
    // what made the path stale.
    EXPECT_FALSE(crowd.IsAgentPathStale(agent));
    crowd.SetAreaCost(2, 5);
    EXPECT_TRUE(crowd.IsAgentPathStale(agent));
    EXPECT_EQ(crowd.GetAgentFilter(agent)->m_AreaCost[2], 5);
    // The area masks here have 32 bits, so 40 is none of their areas. Nothing is checked but that
    // the call returns.
    crowd.SetAreaCost(40, 5);
}

TEST_F(CrowdManagerTest, WhoWaitsNoticesThatTheGroundFarAheadHasGone)
{
    Begin();
    const NavMeshPolyRef next = floor.Add(FloorTile(1, 0, 16));
    const CrowdHandle agent = Add({1.5F, 0, 8.5F});
    crowd.SetAgentDestination(agent, {30.5F, 0, 8.5F});
    crowd.Update(kFrame);
    crowd.SetAgentStopped(agent, true);
    for (int i = 0; i < 50; ++i)
        crowd.Update(kFrame);
    // The stop comes after a single update, so the agent has hardly left x 1.5 and nearly all of
    // the 29 units remain. The second tile begins at x 16, more than 14 units ahead.
    EXPECT_NEAR(crowd.GetAgentRemainingDistance(agent), 29, 0.5F);
    floor.navMesh.RemoveTile(next, floor.surface);
    // Though the agent stands still and never comes near the gap, two updates have to be enough
    // for it to find out and give up its path.
    crowd.Update(kFrame);
    crowd.Update(kFrame);
    EXPECT_FALSE(crowd.AgentHasPath(agent));
}

TEST_F(CrowdManagerTest, PathsOfOthersMustLeadOverTheAgent)
{
    Begin();
    const CrowdHandle agent = Add({0.5F, 0, 0.5F});
    const Vector3f start(0.5F, 0, 0.5F), end(5.5F, 0, 0.5F);
    const std::vector<NavMeshPolyRef> path = floor.FindPath(start, end);
    crowd.SetAgentPath(agent, start, end, path.data(), path.size(), false);
    EXPECT_TRUE(crowd.AgentHasPath(agent));
    EXPECT_NEAR(crowd.GetAgentRemainingDistance(agent), 5, 0.001F);
    // Nothing is in the way, so there is no turn before the end, and the agent steers straight for
    // it.
    EXPECT_EQ(crowd.GetAgentSteeringTarget(agent), end);
    WalkToEnd(agent);
    EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, end, 0.01F));

    // In place of what was asked before, whether its search waits or is on.
    crowd.SetPathfindingIterationsPerFrame(1);
    // With 0 frames, the request still waits; with 1, a single iteration of its search has run.
    // Either way the path handed in must win, and the update after it shows that no late result of
    // the old search takes its place.
    for (const int frames : {0, 1})
    {
        SCOPED_TRACE(frames);
        crowd.MoveAgent(agent, start);
        crowd.SetAgentDestination(agent, {0.5F, 0, 9.5F});
        for (int i = 0; i < frames; ++i)
            crowd.Update(kFrame);
        crowd.SetAgentPath(agent, start, end, path.data(), path.size(), false);
        EXPECT_EQ(Get(agent).m_PathRequestState, kPathRequestNone);
        crowd.Update(kFrame);
        EXPECT_EQ(Get(agent).m_Corridor.GetLastPoly(), path.back());
        WalkToEnd(agent);
        EXPECT_TRUE(CompareApproximately(Get(agent).m_Position, end, 0.01F));
    }

    // The agent now stands 9 units away from the path. No polygon of it lies below the agent, so
    // the path is refused.
    crowd.MoveAgent(agent, {5.5F, 0, 9.5F});
    crowd.SetAgentPath(agent, start, end, path.data(), path.size(), false);
    EXPECT_FALSE(crowd.AgentHasPath(agent));
    crowd.SetAgentPath(agent, start, end, nullptr, 0, false);
    EXPECT_EQ(Get(agent).m_State, kCrowdAgentIdle);
}

TEST_F(CrowdManagerTest, TheSameOrdersEndTheSameWay)
{
    Begin();
    const auto play = [&]
    {
        std::vector<CrowdHandle> agents;
        // Two columns march through each other: the first row goes from z 3 to 9, the last one
        // from 8.7 to 3.3. So many agents have to give way to each other at the same time.
        for (int i = 0; i < 40; ++i)
            agents.push_back(Add({i % 2 ? 2.0F : 13.0F, 0, 3 + 0.3F * float(i / 2)}));
        for (int i = 0; i < 40; ++i)
            crowd.SetAgentDestination(agents[i], {i % 2 ? 13.0F : 2.0F, 0, 9 - 0.3F * float(i / 2)});
        for (int i = 0; i < 300; ++i)
            crowd.Update(kFrame);
        std::vector<Vector3f> positions;
        for (const CrowdHandle agent : agents)
        {
            positions.push_back(Get(agent).m_Position);
            crowd.RemoveAgent(agent);
        }
        return positions;
    };
    // The second run begins with slots that the first one gave back, and the positions are
    // compared without a tolerance. So the outcome mustn't depend on which slots or handles the
    // agents got.
    const std::vector<Vector3f> battle = play();
    EXPECT_EQ(play(), battle);
}

TEST_F(CrowdManagerTest, HandlesOutliveTheirAgents)
{
    Begin();
    const CrowdHandle first = Add({1, 0, 1});
    crowd.SetAgentDestination(first, {9, 0, 9});
    crowd.Update(kFrame);
    crowd.RemoveAgent(first);
    const CrowdHandle second = Add({2, 0, 2});
    // The slot is used again at once, yet the old handle finds nobody: a handle holds more than
    // the index, and that part has changed.
    EXPECT_EQ(DecodeCrowdIndex(first), DecodeCrowdIndex(second));
    EXPECT_EQ(crowd.GetAgent(first), nullptr);
    EXPECT_FALSE(crowd.SetAgentDestination(first, {9, 0, 9}));
    // A handle without an agent gets the y axis, so callers needn't ask first whether the agent is
    // still there.
    EXPECT_EQ(crowd.GetAgentUpAxis(first), Vector3f::kYAxis);
    const CrowdHandle obstacle = crowd.AddObstacle();
    EXPECT_EQ(crowd.GetAgent(obstacle), nullptr);
    crowd.RemoveObstacle(obstacle);
    // The second call has to do nothing. If it gave the slot back twice, two later obstacles might
    // share it.
    crowd.RemoveObstacle(obstacle);
    EXPECT_NE(crowd.AddObstacle(), obstacle);
    for (int i = 0; i < 20; ++i)
        EXPECT_NE(Add({3, 0, 3}), 0);
    EXPECT_EQ(Add({600, 0, 0}), 0) << "no ground";
    crowd.Update(kFrame);
    // The second agent and the twenty that stand on one spot. Neither the obstacle nor the agent
    // that found no ground counts.
    EXPECT_EQ(crowd.GetActiveAgentCount(), 21);
}

TEST_F(CrowdManagerTest, NothingWorksWithoutAMesh)
{
    crowd.Init(4);
    {
        // This floor dies at the end of the block, while the crowd still has an agent that is on
        // its way over it.
        NavMeshFloor other(4);
        other.Add(FloorTile(0, 0, 4));
        crowd.SetNavMesh(&other.navMesh, nullptr, 4096);
        const CrowdHandle agent = Add({1, 0, 1});
        crowd.SetAgentDestination(agent, {3, 0, 3});
        crowd.Update(kFrame);
    }
    // The handle from the block is out of scope, so it is put together again: index 0 and version
    // 1 are those of the first agent. The agent outlives the mesh, but the calls that need ground
    // have to refuse or do nothing.
    const CrowdHandle agent = EncodeCrowdHandle(kCrowdHandleAgent, 0, 1);
    EXPECT_NE(crowd.GetAgent(agent), nullptr);
    EXPECT_FALSE(crowd.SetAgentDestination(agent, {2, 0, 2}));
    crowd.MoveAgent(agent, {2, 0, 2});
    crowd.Update(kFrame);
    crowd.UpdateAgentFilter(agent, 1, 5);
    crowd.ResetAgentPath(agent);
    EXPECT_EQ(Add({1, 0, 1}), 0);
    crowd.RemoveAgent(agent);
}
