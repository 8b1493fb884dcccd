/*
 * Checks agents, obstacles and off-mesh links as components on small grounds built from floor
 * tiles. A test adds ground to the manager, sets up game objects, runs frames and then compares
 * transforms, paths and connections. What a setter does at once is checked before RunFrames, what
 * the simulation does after it. Stored data of older forms and the script side have tests of their
 * own.
 */
#include "GameData/SceneComponents.h"
#include "Modules/AI/Components/NavMeshAgent.h"
#include "Modules/AI/Components/NavMeshObstacle.h"
#include "Modules/AI/Components/OffMeshLink.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/NavigationSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <gtest/gtest.h>

using GameData::FloorTile;

namespace
{
// gtest makes a new fixture for each test, so ground and objects that one test adds to the
// fixture's world don't reach the next.
struct NavMeshComponentsTest : testing::Test, NavigationSystem
{
    NavMeshAgent& AddAgent(const Vector3f& position) { return Add<NavMeshAgent>(MakeGameObject("Agent", position)); }
    static Vector3f GetPosition(const Component& component) { return component.GetTransform().GetPosition(); }
};
} // namespace

TEST_F(NavMeshComponentsTest, AreStoredAsFilesHaveThem)
{
    ExpectStoredAs(*MakeObject<NavMeshAgent>(), GameData::AsBehaviour(GameData::NavMeshAgent()));
    ExpectStoredAs(*MakeObject<NavMeshObstacle>(), GameData::AsBehaviour(GameData::NavMeshObstacle()));
    ExpectStoredAs(*MakeObject<OffMeshLink>(), GameData::AsBehaviour(GameData::OffMeshLink()));

    using namespace GameData;
    // The leading :: picks the component classes, because GameData has entries with the same
    // names.
    auto& obstacle = *MakeObject<::NavMeshObstacle>();
    // This older form has a radius and a full height, measured from the base. Height 3 becomes a y
    // extent of 1.5, and the center rises by the same 1.5 so that the base stays in place.
    StoredObject old = {
        .classID = 208, .className = "NavMeshObstacle", .fields = {Float("m_Radius", 0.7F), Float("m_Height", 3)}};
    ReadStoredWithTypeTree(obstacle, AsBehaviour(old));
    EXPECT_EQ(obstacle.GetExtents(), ::Vector3f(0.7F, 1.5F, 0.7F));
    EXPECT_TRUE(obstacle.GetShape() == 0 && obstacle.GetCenter().y == 1.5F && !obstacle.GetCarveOnlyStationary());
    // Here the full size is stored, and reading halves it: 1, 2, 3 gives 0.5, 1, 1.5.
    old = {.classID = 208, .className = "NavMeshObstacle", .fields = {Int("m_Shape", 1), Vector3("m_Size", {1, 2, 3})}};
    old.version = 2;
    ReadStoredWithTypeTree(obstacle, AsBehaviour(old));
    EXPECT_EQ(obstacle.GetExtents(), ::Vector3f(0.5F, 1, 1.5F));

    auto& link = *MakeObject<::OffMeshLink>();
    old = {.classID = 191, .className = "OffMeshLink", .fields = {UInt("m_NavMeshLayer", 3)}, .version = 2};
    ReadStoredWithTypeTree(link, AsBehaviour(old));
    EXPECT_EQ(link.GetArea(), 3u);
}

TEST_F(NavMeshComponentsTest, AgentsWalkAndTakeTheirTransformsAlong)
{
    CapturedLog log;
    // There is no ground yet, so the agent can't be placed. The component stays, and gets onto the
    // ground once some is added below.
    NavMeshAgent& agent = AddAgent({0.5F, 1, 3.5F});
    EXPECT_EQ(log.TakeText(), "Failed to create agent because there is no valid NavMesh\n");
    EXPECT_FALSE(agent.SetDestination({}));
    EXPECT_EQ(log.TakeText(),
              "\"SetDestination\" can only be called on an active agent that has been placed on a NavMesh.\n");
    agent.SetBaseOffset(1);
    agent.Set(&NavMeshAgent::Settings::radius, 0.2F);
    // Priorities end at 99, so 150 is cut down to that.
    agent.Set(&NavMeshAgent::Settings::avoidancePriority, 150);
    EXPECT_EQ(agent.GetSettings().avoidancePriority, 99);

    // The rows run from high z to low z. The sixth is a wall over z 2 to 3 with one gap at x 0 to
    // 1, so the way from z 3.5 to the target at 7.5, 0.5 leads through the gap and round the
    // corner.
    const int32_t ground = manager.AddNavMeshData(MakeData({FloorTile(
        0, 0, 8, {"........", "........", "........", "........", "........", ".#######", "........", "........"})}));
    ASSERT_TRUE(agent.IsOnNavMesh());
    RunFrames();
    EXPECT_TRUE(agent.SetDestination({7.5F, 0, 0.5F}));
    // The search is done while frames run, so right after the call the path is still pending.
    EXPECT_TRUE(agent.IsPathPending());
    RunFrames(4);
    EXPECT_TRUE(agent.HasPath() && agent.GetPathStatus() == kPathComplete);
    EXPECT_GT(agent.GetVelocity().x * agent.GetVelocity().x + agent.GetVelocity().z * agent.GetVelocity().z, 0.1F);
    NavMeshHit hit;
    // False means that nothing stopped the sampling. A distance of 100 is longer than the path, so
    // the hit lies at its end and its distance is the remaining one.
    EXPECT_FALSE(agent.SamplePathPosition(~0u, 100, hit));
    EXPECT_NEAR(hit.distance, agent.GetRemainingDistance(), 0.1F) << "around the corner, too";
    RunFrames(100);
    EXPECT_NEAR(GetPosition(agent).x, 7.5F, 0.1F);
    // The base offset of 1 holds the pivot that much above the ground at height 0.
    EXPECT_NEAR(GetPosition(agent).y, 1, 0.01F);
    EXPECT_NEAR(GetPosition(agent).z, 0.5F, 0.1F);
    EXPECT_GT(agent.GetTransform().TransformDirection(Vector3f::kZAxis).x, 0.9F) << "it looks ahead";

    // Somebody else moves it: into the wall, as far as that goes.
    agent.GetTransform().SetPosition({7.5F, 3, 5});
    // The agent takes the new place before a frame has run, but slides no further than the wall's
    // edge at z 2. Its transform still stands at z 5 and is put right by the next frame.
    EXPECT_NEAR(agent.GetNextPosition().z, 2, 0.01F);
    RunFrames();
    EXPECT_NEAR(GetPosition(agent).z, 2, 0.01F);
    // Set before the warp and the change of type, to show that the agent keeps its own costs
    // through both.
    agent.SetAreaCost(5, 9);
    EXPECT_TRUE(agent.Warp({7.5F, 1, 5}));
    EXPECT_EQ(agent.GetAreaCost(5), 9);
    agent.SetAgentTypeID(-1); // stands on any ground
    EXPECT_EQ(agent.GetAreaCost(5), 9);
    // With position updates off the two places part: the agent moves from x 7.5 to 6.5 while its
    // transform stays behind.
    agent.SetUpdates(NavMeshAgent::kUpdatePosition, false);
    agent.Move({-1, 0, 0});
    RunFrames();
    EXPECT_NEAR(GetPosition(agent).x, 7.5F, 0.01F);
    EXPECT_NEAR(agent.GetNextPosition().x, 6.5F, 0.01F);

    NavMeshPath path;
    EXPECT_GT(agent.CalculatePath({1, 0, 7}, path), 1);
    EXPECT_TRUE(agent.SetPath(path));
    RunFrames();
    EXPECT_FALSE(agent.SamplePathPosition(~0u, 2, hit));
    EXPECT_NEAR(Magnitude(hit.position - Vector3f(6.5F, 0, 5)), 2, 0.2F);
    // Mask 2 has the bit of area 1 alone. The ground under the agent is of another area, so the
    // sampling is stopped and returns true.
    EXPECT_TRUE(agent.SamplePathPosition(2, 2, hit)) << "it stands in another area";
    // Areas go from 0 to 31, so 32 is the first index out of range.
    agent.SetAreaCost(32, 1);
    EXPECT_EQ(log.TakeText(), "Area index out of bounds\n");

    manager.RemoveNavMeshData(ground);
    RunFrames(2); // it stands where there is no ground any more
    EXPECT_FALSE(agent.SetDestination({1, 0, 1}));
    manager.RemoveAllNavMeshData();
    EXPECT_FALSE(agent.IsOnNavMesh());
    // New ground takes the agent up again at once, with no frame in between and no call on the
    // agent.
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 8)}));
    EXPECT_TRUE(agent.IsOnNavMesh());
}

TEST_F(NavMeshComponentsTest, AgentsLookAheadBelowMirroredParents)
{
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 8)}));
    // Mirroring one axis swaps left and right handedness, so a rotation worked out in the world
    // can't simply be taken over as the local one.
    for (const Vector3f scale : {Vector3f(-1, 1, 1), Vector3f(1, 1, -1)})
    {
        GameObject& parent = MakeGameObject("Level", Vector3f::kZero);
        parent.GetTransform()->SetLocalScale(scale);
        GameObject& walker = MakeGameObject("Walker", Vector3f::kZero);
        Transform& transform = *walker.GetTransform();
        transform.SetParent(parent.GetTransform(), Transform::kKeepLocalPose);
        // Set in world space after parenting, so both mirrored cases start at the same place.
        transform.SetPosition({0.5F, 0, 0.5F});
        auto& agent = Add<NavMeshAgent>(walker);
        EXPECT_TRUE(agent.SetDestination({7.5F, 0, 3.5F}));
        for (int i = 0; i < 2; ++i) // and it doesn't turn round in the next frame
        {
            RunFrames(25 + i);
            const Vector3f way = Normalize(agent.GetVelocity());
            // A dot product above 0.99 allows about 8 degrees between the look and the way.
            EXPECT_GT(Dot(transform.TransformDirection(Vector3f::kZAxis), way), 0.99F);
        }
        // The next walker starts at the same spot and shouldn't have to get round this one.
        walker.Deactivate();
    }
}

/// Whichever way they look.
TEST_F(NavMeshComponentsTest, AgentsGetUpFromTheirHeads)
{
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 8)}));
    // Tries 24 headings with 3 tilts each. At exactly 180 degrees the agent's up is opposite to
    // the ground's, and the two alone don't tell about which axis to turn back; just beside it the
    // axis is there but hard to compute exactly.
    for (int degrees = 0; degrees < 360; degrees += 15)
        for (const float tilt : {180.0F, 179.99F, 179.0F})
        {
            Transform& transform = AddAgent({4, 0, 4}).GetTransform();
            transform.SetLocalEulerAngles({0, float(degrees), tilt});
            const Vector3f forward = transform.TransformDirection(Vector3f::kZAxis);
            RunFrames(1);
            // 0.9999 allows less than one degree, so a single frame has to set the agent upright
            // and leave its heading alone.
            EXPECT_GT(transform.TransformDirection(Vector3f::kYAxis).y, 0.9999F) << degrees << ", " << tilt;
            EXPECT_GT(Dot(transform.TransformDirection(Vector3f::kZAxis), forward), 0.9999F) << degrees << ", " << tilt;
            transform.GetGameObject().Deactivate();
        }
}

/// As scripts and clips have them do in each frame, with a pivot above their feet.
TEST_F(NavMeshComponentsTest, AgentsMayLeanOver)
{
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 8)}));
    // Each of these calls tells the agent what already holds: no movement, its own position, the
    // same offset. None of them may shift it.
    constexpr void (*kSayWhatIs[])(NavMeshAgent&) = {[](NavMeshAgent& agent) { agent.Move(Vector3f::kZero); },
                                                     [](NavMeshAgent& agent)
                                                     { agent.SetNextPosition(agent.GetNextPosition()); },
                                                     [](NavMeshAgent& agent) { agent.SetBaseOffset(1); }};
    for (const auto& sayWhatIs : kSayWhatIs)
    {
        NavMeshAgent& agent = AddAgent({4, 1, 4});
        agent.SetBaseOffset(1);
        for (int frame = 0; frame < 20; ++frame)
        {
            // Leaning by 20 degrees about a pivot 1 above the feet swings the feet about 0.34
            // sideways and lifts them about 0.06. If a call took the place from the leaning body,
            // the error would add up over 20 frames, far beyond the 0.01 allowed below.
            agent.GetTransform().SetLocalEulerAngles({0, 0, 20});
            sayWhatIs(agent);
            RunFrames();
        }
        EXPECT_TRUE(CompareApproximately(GetPosition(agent), {4, 1, 4}, 0.01F));
        agent.GetGameObject().Deactivate();
    }
}

/// They also heel over, and the crew's pivots are above their feet.
TEST_F(NavMeshComponentsTest, ShipsCarryTheirGroundAndTheirCrew)
{
    NavMeshData& deck = MakeData({FloorTile(0, 0, 8)});
    int32_t ground = manager.AddNavMeshData(deck);
    Transform& ship = *MakeGameObject("Ship", Vector3f::kZero).GetTransform();
    NavMeshAgent &sailor = AddAgent({1, 1, 1}), &captain = AddAgent({6, 1, 6}), &mate = AddAgent({4, 1, 7});
    for (NavMeshAgent* each : {&sailor, &captain, &mate})
    {
        each->SetBaseOffset(1);
        each->GetTransform().SetParent(&ship);
    }
    for (int frame = 0; frame < 60; ++frame)
    {
        // The ship goes 0.2 forward and 0.1 up in each frame, so it has come to x 11.8 and y 5.9
        // in the last one. The heel goes through almost one full swing in that time.
        const Vector3f place = Vector3f(0.2F, 0.1F, 0) * float(frame);
        const Quaternionf heel = EulerToQuaternion({0, 0, 0.2F * std::sin(float(frame) * 0.1F)});
        ship.SetPositionAndRotation(place, heel);
        // Moving ground means taking the data out and adding it again with a new pose. Agents and
        // paths have to bear that the old instance is gone in each frame.
        manager.RemoveNavMeshData(ground);
        ground = manager.AddNavMeshData(deck, place, heel);
        // The owner belongs to the instance, so it is set again after each adding. GetOwner leads
        // from the agent to the ship through it.
        manager.SetInstanceOwner(ground, ship.GetInstanceID());
        EXPECT_EQ(captain.GetOwner(), &ship);
        NavMeshPath path;
        Vector3f corners[8];
        // The sailor's path has to give corners even now, after the ground was replaced and before
        // the next update.
        sailor.CopyPathTo(path);
        EXPECT_GT(manager.CalculateCorners(path, corners, 8), 0);
        // The target is fixed on the deck, so its place in the world has to be worked out again as
        // the ship moves.
        sailor.SetDestination(ship.TransformPoint({1, 0, 7}));
        mate.CalculatePath(ship.TransformPoint({4, 0, 1}), path);
        EXPECT_TRUE(mate.SetPath(path));
        // The mate walks from z 7 to z 1 on the deck, so 6 is the longest way that may be left.
        // More would mean a detour or a path to a wrong place.
        EXPECT_LE(mate.GetRemainingDistance(), 6.01F);
        RunFrames();
    }
    // Compared in the ship's space, where the targets don't move. The captain was given no
    // destination and must stand still on the deck, hence the tighter tolerance.
    EXPECT_TRUE(CompareApproximately(ship.InverseTransformPoint(GetPosition(sailor)), {1, 1, 7}, 0.1F));
    EXPECT_TRUE(CompareApproximately(ship.InverseTransformPoint(GetPosition(mate)), {4, 1, 1}, 0.1F));
    EXPECT_TRUE(CompareApproximately(ship.InverseTransformPoint(GetPosition(captain)), {6, 1, 6}, 0.01F));
}

/// Each has a hierarchy of its own, or shares it: the same happens to all of them.
TEST_F(NavMeshComponentsTest, ManyAgentsAreWrittenBackTogether)
{
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 30)}));
    // Stands away from the origin, so a world position written as a local one would show up as an
    // offset.
    GameObject& parent = MakeGameObject("Parent", {1, 2, 3});
    std::vector<NavMeshAgent*> agents;
    for (int i = 0; i < 100; ++i)
    {
        // A grid of ten by ten with a spacing of 2.5: agent 57 stands at x 18.5 and z 13.5. The
        // last one is at 23.5, so a step of 1 stays on the tile of 30.
        agents.push_back(&AddAgent({float(i % 10) * 2.5F + 1, 0, float(i / 10) * 2.5F + 1}));
        if (i % 3 == 0)
            agents.back()->GetTransform().SetParent(parent.GetTransform());
    }
    for (NavMeshAgent* agent : agents)
        agent->SetDestination(GetPosition(*agent) + Vector3f(1, 0, 1));
    // Agent 0 is below the shared parent and agent 1 is a root, so both kinds are checked against
    // their targets.
    const Vector3f first = GetPosition(*agents[0]), second = GetPosition(*agents[1]);
    RunFrames(60);
    EXPECT_TRUE(CompareApproximately(GetPosition(*agents[0]), first + Vector3f(1, 0, 1), 0.1F));
    EXPECT_TRUE(CompareApproximately(GetPosition(*agents[1]), second + Vector3f(1, 0, 1), 0.1F));
    for (NavMeshAgent* agent : agents)
        EXPECT_TRUE(CompareApproximately(GetPosition(*agent), agent->GetNextPosition(), 0.001F));
}

TEST_F(NavMeshComponentsTest, ObstaclesKnowWhetherTheyMove)
{
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 8)}));
    NavMeshObstacle& obstacle = Add<NavMeshObstacle>(MakeGameObject("Crate", {4, 0, 4}));
    Transform& transform = obstacle.GetTransform();
    RunFrames();
    EXPECT_TRUE(!obstacle.IsMoving() && obstacle.GetCarveVersion() == 1);
    // A step of 0.06 is too small to count. The second makes 0.12 from the place where the
    // obstacle last counted as resting, and that is enough.
    transform.SetPosition({4.06F, 0, 4});
    RunFrames();
    EXPECT_FALSE(obstacle.IsMoving());
    transform.SetPosition({4.12F, 0, 4});
    RunFrames();
    EXPECT_TRUE(obstacle.IsMoving()) << "slow moves add up";
    RunFrames(9);
    EXPECT_TRUE(obstacle.IsMoving());
    RunFrames(2);
    obstacle.SetExtents(obstacle.GetExtents()); // as scripts do in each frame
    RunFrames();
    // The carve version was 1 at rest; it goes up when the obstacle starts to move and again when
    // it rests. Setting the same extents must not keep it moving.
    EXPECT_TRUE(!obstacle.IsMoving() && obstacle.GetCarveVersion() == 3);
    transform.SetRotation(EulerToQuaternion({0, 0.2F, 0}));
    RunFrames();
    EXPECT_TRUE(obstacle.IsMoving());
    transform.SetLocalScale(Vector3f::kZero);
    RunFrames(20);
    EXPECT_FALSE(obstacle.IsMoving());
    transform.SetLocalScale(Vector3f::kOne);
    RunFrames();
    EXPECT_TRUE(obstacle.IsMoving()) << "it has grown out of the ground";

    obstacle.SetRadius(-2);
    obstacle.SetHeight(4);
    // A radius below 0 ends at the smallest extent, 1e-5, for x and z, while height 4 is halved to
    // 2.
    EXPECT_EQ(obstacle.GetExtents(), Vector3f(1e-5F, 2, 1e-5F));
    // A change of shape puts the extents back to that shape's defaults.
    obstacle.SetShape(kObstacleShapeCapsule);
    EXPECT_EQ(obstacle.GetExtents(), Vector3f(0.5F, 1, 0.5F));
    transform.SetLocalScale({2, 1, -3});
    // A capsule stays round, so the larger of the x and z scales counts for both, without its
    // sign: 0.5 times 3 is 1.5. The height keeps the y scale of 1.
    EXPECT_TRUE(CompareApproximately(obstacle.GetCarveShape().m_Extents, {1.5F, 1, 1.5F}));
}

TEST_F(NavMeshComponentsTest, AgentsCrossLinksAlsoWhenTheseMove)
{
    // The tiles cover x 0 to 4 and x 8 to 12. The link from 3.5 to 8.5 is the one way across.
    NavMeshData& islands = MakeData({FloorTile(0, 0, 4), FloorTile(2, 0, 4)});
    const int32_t ground = manager.AddNavMeshData(islands);
    GameObject &start = MakeGameObject("Start", {3.5F, 0, 2}), &end = MakeGameObject("End", {8.5F, 0, 2});
    OffMeshLink& link = Add<OffMeshLink>(MakeGameObject("Link", {}));
    link.SetStartTransform(start.GetTransform());
    link.SetEndTransform(end.GetTransform());
    link.SetAutoUpdatePositions(true);
    RunFrames();
    ASSERT_NE(link.GetConnection(), 0u);

    NavMeshAgent& agent = AddAgent({1, 0, 2});
    agent.SetDestination({11, 0, 2});
    RunFrames(3);
    // The ground is replaced while the agent is on its way, so the connection is a new one. The
    // agent's next link must still be this component, with the same end.
    manager.RemoveNavMeshData(ground);
    manager.AddNavMeshData(islands);
    const OffMeshLinkData next = agent.GetNextOffMeshLinkData();
    EXPECT_TRUE(next.valid && next.activated && next.instanceID == link.GetInstanceID());
    EXPECT_EQ(next.endPos.x, 8.5F);
    // The limit of 100 frames ends the test with a failure if the agent never gets onto the link.
    for (int i = 0; i < 100 && !agent.IsOnOffMeshLink(); ++i)
        RunFrames();
    ASSERT_TRUE(agent.IsOnOffMeshLink() && link.IsOccupied());

    const NavMeshPolyRef connection = link.GetConnection();
    end.GetTransform()->SetPosition({9.5F, 0, 2});
    RunFrames();
    // The end has moved by 1, so the link was rebuilt under a new reference. The agent that is on
    // it has to be carried over to that one.
    EXPECT_NE(link.GetConnection(), connection);
    EXPECT_TRUE(agent.IsOnOffMeshLink() && agent.GetCurrentOffMeshLinkRef() == link.GetConnection());
    // Switching the link through the agent must reach the component, not just the connection.
    agent.ActivateCurrentOffMeshLink(false);
    EXPECT_FALSE(link.GetActivated());
    agent.ActivateCurrentOffMeshLink(true);
    EXPECT_TRUE(link.GetActivated());
    RunFrames(80);
    EXPECT_NEAR(GetPosition(agent).x, 11, 0.1F);
    EXPECT_FALSE(link.IsOccupied());

    // Area 1 can't be walked on, so Create makes no connection. Area 0 brings it back at once,
    // without a frame.
    link.SetArea(1);
    EXPECT_EQ(link.GetConnection(), 0u);
    link.SetArea(0);
    EXPECT_NE(link.GetConnection(), 0u);
}

TEST_F(NavMeshComponentsTest, AgentsCrossLinksThoughEachFrameGivesThemANewPath)
{
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 4), FloorTile(2, 0, 4)}));
    OffMeshLink& link = Add<OffMeshLink>(MakeGameObject("Link", {}));
    link.SetStartTransform(MakeGameObject("Start", {3.5F, 0, 2}).GetTransform());
    link.SetEndTransform(MakeGameObject("End", {8.5F, 0, 2}).GetTransform());
    // First the agent is handed a path worked out outside, then it drops its own and searches
    // again. Both happen in each of 60 frames, also while it is crossing.
    for (const bool searchesItself : {false, true})
    {
        NavMeshAgent& agent = AddAgent({1, 0, 2});
        RunFrames();
        for (int i = 0; i < 60; ++i)
        {
            NavMeshPath path;
            if (searchesItself)
                agent.ResetPath();
            else
                agent.CalculatePath({11, 0, 2}, path);
            searchesItself ? agent.SetDestination({11, 0, 2}) : agent.SetPath(path);
            RunFrames();
        }
        EXPECT_NEAR(GetPosition(agent).x, 11, 0.1F);
        agent.SetEnabled(false);
    }
}

TEST_F(NavMeshComponentsTest, AgentsStandBeforeLinksThatLeadNowhere)
{
    // The digit 3 puts x 8 to 10 into area 3, and the link ends there at 8.5. Without bit 3 in the
    // mask the agent can't arrive, so it should wait at the first tile's edge, x 4.
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 4), FloorTile(2, 0, 4, {"33..", "33..", "33..", "33.."})}));
    OffMeshLink& link = Add<OffMeshLink>(MakeGameObject("Link", {}));
    link.SetStartTransform(MakeGameObject("Start", {3.5F, 0, 2}).GetTransform());
    link.SetEndTransform(MakeGameObject("End", {8.5F, 0, 2}).GetTransform());
    NavMeshAgent& agent = AddAgent({1, 0, 2});
    agent.Set(&NavMeshAgent::Settings::walkableMask, ~(1U << 3));
    RunFrames();
    agent.SetDestination({11, 0, 2});
    RunFrames(100);
    EXPECT_NEAR(GetPosition(agent).x, 4, 0.1F);
    EXPECT_EQ(agent.GetPathStatus(), kPathPartial) << "or it looks for a way again and again, and sways";
    // No new destination is given: the wider mask alone has to make the agent look for its way
    // again.
    agent.Set(&NavMeshAgent::Settings::walkableMask, ~0U);
    RunFrames(100);
    EXPECT_NEAR(GetPosition(agent).x, 11, 0.1F);
}

TEST_F(NavMeshComponentsTest, ScriptsReachAllOfIt)
{
    // The two tiles leave a gap from x 8 to 16 between them.
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 8), FloorTile(2, 0, 8)}));
    for (const char* method : {"CheckAgent", "CheckObstacle", "CheckLink", "CheckWorld"})
        RunScript("Game.NavigationComponents", method);
}
