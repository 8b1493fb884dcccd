#include "Modules/AI/Builder/NavMeshBuildQueue.h"
#include "Modules/AI/Components/NavMeshAgent.h"
#include "Modules/AI/Components/NavMeshObstacle.h"
#include "Modules/AI/Components/OffMeshLink.h"
#include "Modules/AI/World/NavMeshPath.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/NavigationSystem.h"
#include "Tests/Support/ToldStory.h"

#include <cmath>
#include <gtest/gtest.h>

// Ground is built, moved, exchanged, linked and carved, for two types of agents. In the end each can stand and walk
// where it could in a world that was made like that.

namespace
{
constexpr float kStorey = 8;
constexpr int32_t kMud = 3; // an area
constexpr int kWayCount = 60;

struct NavigationStoriesTest : testing::Test, NavigationSystem
{
    /// One storey of a house, with things on it, for one type of agents.
    struct Floor
    {
        int32_t agentTypeID;
        std::vector<NavMeshBuildSource> sources;
        AABB bounds{Vector3f::kZero, {12, 3, 12}};
        NavMeshData* data;
        int32_t surface = 0;
        Vector3f position;
    };
    struct Plank
    {
        NavMeshLinkData link;
        uint32_t handle;
    };
    struct World
    {
        Floor floors[4]; ///< those of ogres come last
        std::vector<Plank> planks;
        std::vector<NavMeshObstacle*> obstacles;
        std::vector<OffMeshLink*> ladders;
    };
    struct Journey
    {
        NavMeshAgent* walker;
        Vector3f target;
        bool isOnItsWay; // not when there is no ground near the target
    };

    NavigationStoriesTest()
    {
        buildSettings.manualTileSize = 1;
        buildSettings.tileSize = 48;
    }

    bool IsForOgres(const Floor& floor) const { return floor.agentTypeID == ogre; }
    QueryFilter MakeFilter(int32_t agentTypeID) const
    {
        QueryFilter filter;
        filter.m_AgentTypeId = agentTypeID;
        return filter;
    }

    void Build(Floor& floor)
    {
        NavMeshBuildQueue& queue = manager.GetBuildQueue();
        NavMeshBuildSettings own = buildSettings;
        own.agentTypeID = floor.agentTypeID;
        own.agentRadius = IsForOgres(floor) ? 0.8F : 0.5F;
        if (buildsLater)
            builds.push_back(queue.UpdateNavMeshDataAsync(*floor.data, own, floor.sources.data(), floor.sources.size(),
                                                          floor.bounds));
        else
            queue.UpdateNavMeshData(*floor.data, own, floor.sources.data(), floor.sources.size(), floor.bounds);
    }
    void FinishBuilds()
    {
        for (NavMeshBuildOperation* build : builds)
        {
            while (!build->IsDone())
                RunFrames();
            build->Release();
        }
        builds.clear();
        buildsLater = false;
    }
    void Lay(Floor& floor)
    {
        floor.surface = manager.AddNavMeshData(*floor.data, floor.position, Quaternionf::kIdentity);
    }

    World MakeWorld();
    void Destroy(const World& world);
    void Change(ToldStory& story, World& world);
    /// Tells for each place whether there is ground, as 1 or 0, and then how long kWayCount ways are.
    std::vector<float> Explore();
    std::string Compare(const std::vector<float>& before, const World& world, const char* way);

    static NavMeshAgent& AddWalker(const Vector3f& place);
    void ChangeLadder(ToldStory& story, OffMeshLink& ladder);
    /// Sends walkers about as scripts do. Those who lose their way are sent again.
    void Command(ToldStory& story, Journey& journey);
    /// Updates the world until nobody walks any more.
    void Wait(const std::vector<NavMeshAgent*>& walkers);

    const int32_t ogre = settings.CreateSettings().agentTypeID;
    NavMeshBuildSettings buildSettings;
    bool buildsLater = false;
    std::vector<NavMeshBuildOperation*> builds;
    CapturedLog log;
};

NavMeshBuildSource MakeBox(const Vector3f& position, const Vector3f& size, int32_t area, float turn)
{
    NavMeshBuildSource source;
    source.transform.SetTR(position, EulerToQuaternion({0, turn, 0}));
    source.size = size;
    source.shape = kSourceShapeBox;
    source.area = area;
    return source;
}

NavigationStoriesTest::World NavigationStoriesTest::MakeWorld()
{
    World world;
    for (Floor& floor : world.floors)
    {
        floor.data = MakeObject<NavMeshData>();
        floor.data->Reset();
        const auto index = &floor - world.floors;
        floor.agentTypeID = index < 2 ? 0 : ogre;
        floor.position = {0, index % 2 ? kStorey : 0, 0};
        floor.sources = {MakeBox({0, -0.5F, 0}, {24, 1, 24}, 0, 0)};
        Build(floor);
        Lay(floor);
    }
    return world;
}

void NavigationStoriesTest::Destroy(const World& world)
{
    for (NavMeshObstacle* obstacle : world.obstacles)
        DestroyObjectImmediate(&obstacle->GetGameObject());
    for (OffMeshLink* ladder : world.ladders)
        DestroyObjectImmediate(&ladder->GetGameObject());
    manager.RemoveAllNavMeshData();
    for (const Floor& floor : world.floors)
        DestroyObjectHighLevel(floor.data);
    log.TakeText();
}

void NavigationStoriesTest::Change(ToldStory& story, World& world)
{
    const int which = story.Pick(4);
    Floor& floor = world.floors[which];
    const auto pickPlace = [&] { return float(story.Pick(97)) / 4 - 12; };
    const auto pickStorey = [&] { return kStorey * float(story.Pick(2)); };
    switch (story.Pick(15))
    {
    case 0:
    {
        const Vector3f place(pickPlace(), 1, pickPlace()), size(float(story.Pick(8) + 1), 4, float(story.Pick(3) + 1));
        const float turn = float(story.Pick(4)) * 0.4F;
        story.Tell("floor %d: a wall at %g %g, %g by %g, turned by %g", which, place.x, place.z, size.x, size.z, turn);
        floor.sources.push_back(MakeBox(place, size, 1, turn));
        return Build(floor);
    }
    case 1:
        if (floor.sources.size() > 1)
        {
            const int source = 1 + story.Pick(int(floor.sources.size()) - 1);
            story.Tell("floor %d: thing %d goes", which, source);
            floor.sources.erase(floor.sources.begin() + source);
        }
        return Build(floor);
    case 2:
        floor.bounds = AABB({pickPlace() / 8, 0, pickPlace() / 8},
                            {12 - float(story.Pick(8)) / 7, 3, 12 - float(story.Pick(8)) / 7});
        story.Tell("floor %d: bounds of %g %g around %g %g", which, floor.bounds.GetExtent().x,
                   floor.bounds.GetExtent().z, floor.bounds.GetCenter().x, floor.bounds.GetCenter().z);
        return Build(floor);
    case 3:
        if (floor.surface && story.Toss())
        {
            story.Tell("floor %d is exchanged", which);
            const int32_t before = floor.surface;
            Lay(floor);
            return manager.RemoveNavMeshData(before);
        }
        story.Tell("floor %d is %s", which, floor.surface ? "taken away" : "there again");
        if (!floor.surface)
            return Lay(floor);
        return manager.RemoveNavMeshData(std::exchange(floor.surface, 0));
    case 4:
    {
        const NavMeshLinkData link = {.startPosition = {pickPlace(), pickStorey(), pickPlace()},
                                      .endPosition = {pickPlace(), pickStorey(), pickPlace()},
                                      .costModifier = -1,
                                      .bidirectional = story.Pick(2),
                                      .width = float(story.Pick(3)) * 2,
                                      .agentTypeID = story.Toss() ? ogre : 0};
        story.Tell("a plank%s from %g %g %g to %g %g %g, %g wide%s", link.agentTypeID ? " for ogres" : "",
                   link.startPosition.x, link.startPosition.y, link.startPosition.z, link.endPosition.x,
                   link.endPosition.y, link.endPosition.z, link.width, link.bidirectional ? ", both ways" : "");
        if (const uint32_t handle = manager.AddLink(link, Vector3f::kZero, Quaternionf::kIdentity))
            world.planks.push_back({link, handle});
        return;
    }
    case 5:
        if (!world.planks.empty())
        {
            const int plank = story.Pick(int(world.planks.size()));
            story.Tell("plank %d goes", plank);
            manager.RemoveLink(world.planks[size_t(plank)].handle);
            world.planks.erase(world.planks.begin() + plank);
        }
        return;
    case 6:
    {
        const Vector3f place(pickPlace(), pickStorey() + 0.5F, pickPlace());
        story.Tell("a crate at %g %g", place.x, place.z);
        auto& crate = Add<NavMeshObstacle>(MakeGameObject("Crate", place));
        crate.SetExtents({float(story.Pick(4) + 1) / 2, 1, float(story.Pick(4) + 1) / 2});
        crate.SetCarving(true);
        world.obstacles.push_back(&crate);
        return;
    }
    case 7:
        if (!world.obstacles.empty())
        {
            NavMeshObstacle& crate = *world.obstacles[size_t(story.Pick(int(world.obstacles.size())))];
            if (story.Toss())
            {
                story.Tell("a crate is %s", crate.GetEnabled() ? "off" : "on");
                return crate.SetEnabled(!crate.GetEnabled());
            }
            if (const int kind = story.Pick(6); kind < 3)
            {
                const bool isOn = story.Toss();
                constexpr const char* kKinds[] = {"round", "patient", "carving"};
                story.Tell("a crate is %s%s", isOn ? "" : "not ", kKinds[kind]);
                return kind == 0   ? crate.SetShape(isOn ? kObstacleShapeCapsule : kObstacleShapeBox)
                       : kind == 1 ? crate.SetCarveOnlyStationary(isOn)
                                   : crate.SetCarving(isOn);
            }
            const Vector3f place(pickPlace(), pickStorey() + 0.5F, pickPlace());
            story.Tell("a crate moves to %g %g", place.x, place.z);
            crate.GetTransform().SetPosition(place);
            crate.GetTransform().SetRotation(EulerToQuaternion({0, place.x, 0}));
            crate.GetTransform().SetLocalScale({1 + place.z / 12, 1, 1}); // down to nothing
        }
        return;
    case 8:
    {
        const Vector3f place(pickPlace(), 0, pickPlace());
        story.Tell("floor %d: mud at %g %g", which, place.x, place.z);
        floor.sources.push_back(MakeBox(place, {float(story.Pick(12) + 1), 2, float(story.Pick(12) + 1)}, kMud, 0));
        floor.sources.back().shape = kSourceShapeModifierBox;
        return Build(floor);
    }
    case 9:
    {
        const Vector3f foot(pickPlace(), pickStorey(), pickPlace()), top(pickPlace(), pickStorey(), pickPlace());
        story.Tell("a ladder from %g %g %g to %g %g %g", foot.x, foot.y, foot.z, top.x, top.y, top.z);
        auto& ladder = Add<OffMeshLink>(MakeGameObject("Ladder", {}));
        Transform* const ends[] = {MakeGameObject("Foot", foot).GetTransform(),
                                   MakeGameObject("Top", top).GetTransform()};
        for (Transform* end : ends)
            end->SetParent(ladder.GetGameObject().GetTransform());
        ladder.SetStartTransform(ends[0]);
        ladder.SetEndTransform(ends[1]);
        world.ladders.push_back(&ladder);
        return;
    }
    case 10:
    case 11:
        if (!world.ladders.empty())
            ChangeLadder(story, *world.ladders[size_t(story.Pick(int(world.ladders.size())))]);
        return;
    case 12:
        buildsLater = !buildsLater;
        return story.Tell("ground is built %s", buildsLater ? "while the game goes on" : "at once");
    default:
        story.Tell("frames pass");
        return RunFrames(story.Pick(15) + 1);
    }
}

void NavigationStoriesTest::ChangeLadder(ToldStory& story, OffMeshLink& ladder)
{
    switch (story.Pick(6))
    {
    case 0:
        story.Tell("a ladder is %s", ladder.GetActivated() ? "closed" : "open");
        return ladder.SetActivated(!ladder.GetActivated());
    case 1:
        story.Tell("a ladder is %s", ladder.GetEnabled() ? "off" : "on");
        return ladder.SetEnabled(!ladder.GetEnabled());
    case 2:
        ladder.SetArea(uint32_t(story.Pick(4)));
        return story.Tell("a ladder has area %u", ladder.GetArea());
    case 3:
        ladder.SetBiDirectional(!ladder.GetBiDirectional());
        story.Tell("a ladder leads %s", ladder.GetBiDirectional() ? "up and down" : "up");
        return ladder.UpdatePositions();
    case 4:
        ladder.SetCostOverride(float(story.Pick(3)) * 3 - 1);
        return story.Tell("a ladder costs %g", ladder.GetCostOverride());
    default:
    {
        Transform& foot = *ladder.GetStartTransform();
        foot.SetPosition({float(story.Pick(25)) - 12, foot.GetPosition().y, float(story.Pick(25)) - 12});
        story.Tell("a ladder's foot moves to %g %g", foot.GetPosition().x, foot.GetPosition().z);
        if (!ladder.GetAutoUpdatePositions())
            ladder.UpdatePositions();
        return ladder.SetAutoUpdatePositions(true);
    }
    }
}

std::vector<float> NavigationStoriesTest::Explore()
{
    std::vector<float> found;
    const QueryFilter filters[] = {MakeFilter(0), MakeFilter(ogre)};
    NavMeshHit hit;
    for (float x = -12.9F; x < 13; x += 0.61F)
        for (float z = -12.9F; z < 13; z += 0.61F)
            for (const float y : {0.0F, kStorey})
                for (const QueryFilter& filter : filters)
                    found.push_back(manager.SamplePosition(hit, {x, y + 0.1F, z}, filter, 0.2F) ? 1 : 0);
    for (int i = 0; i < kWayCount; ++i)
    {
        const QueryFilter& filter = filters[i / 2 % 2];
        const Vector3f from(float(i % 6) * 4.1F - 10, 0, float(i / 6) * 2.2F - 10);
        const Vector3f to(from.z, i % 2 ? kStorey : 0, -from.x);
        NavMeshPath path;
        Vector3f corners[64];
        manager.CalculatePath(path, from, to, filter);
        const int32_t count = path.m_Status == kPathComplete ? manager.CalculateCorners(path, corners, 64) : 0;
        float length = 0;
        for (int32_t corner = 1; corner < count; ++corner)
            length += Magnitude(corners[corner] - corners[corner - 1]);
        found.push_back(length);
    }
    return found;
}

std::string NavigationStoriesTest::Compare(const std::vector<float>& before, const World& world, const char* way)
{
    const std::vector<float> now = Explore();
    const size_t ground = now.size() - kWayCount;
    int others = 0;
    for (size_t i = 0; i < ground; ++i)
        others += now[i] != before[i];
    if (others > 0)
        return core::Format("%s: ground differs at %d of %d places", way, others, int(ground)).c_str();
    // Ways cross the edges between tiles where the search guesses, and it guesses by the order of the tiles. Ladders
    // often come first to the ground on which a way ends. Then it guesses that all others come in there, too.
    const float guess = world.ladders.empty() && world.planks.empty() ? 0.1F : 0.5F;
    for (size_t i = ground; i < now.size(); ++i)
        if (std::fabs(now[i] - before[i]) > 0.05F + guess * std::min(now[i], before[i]))
            return core::Format("%s: way %d was %g m long, now it is %g m", way, int(i - ground), before[i], now[i])
                .c_str();
    return "";
}

TEST_F(NavigationStoriesTest, GroundIsAsIfItHadAlwaysBeenThere)
{
    TellStories({.count = 40, .length = 14},
                [&](ToldStory& story) -> std::string
                {
                    World world = MakeWorld();
                    while (story.NextStep())
                        Change(story, world);
                    FinishBuilds();
                    RunFrames(40);
                    const std::vector<float> before = Explore();

                    manager.RemoveAllNavMeshData();
                    for (Floor& floor : world.floors)
                    {
                        DestroyObjectHighLevel(floor.data);
                        floor.data = MakeObject<NavMeshData>();
                        floor.data->Reset();
                        Build(floor);
                        if (floor.surface)
                            Lay(floor);
                    }
                    for (const Plank& plank : world.planks)
                        manager.AddLink(plank.link, Vector3f::kZero, Quaternionf::kIdentity);
                    RunFrames(40);
                    const std::string fault = Compare(before, world, "built anew");

                    Destroy(world);
                    return fault;
                });
}

NavMeshAgent& NavigationStoriesTest::AddWalker(const Vector3f& place)
{
    auto& walker = Add<NavMeshAgent>(MakeGameObject("Walker", place));
    walker.Set(&NavMeshAgent::Settings::obstacleAvoidanceType, 0); // they walk through each other
    return walker;
}

void NavigationStoriesTest::Wait(const std::vector<NavMeshAgent*>& walkers)
{
    const auto getPlaces = [&]
    {
        std::vector<Vector3f> places;
        for (const NavMeshAgent* walker : walkers)
            places.push_back(walker->GetTransform().GetPosition());
        return places;
    };
    std::vector<Vector3f> before;
    for (int i = 0; i < 100 && before != getPlaces(); ++i)
    {
        before = getPlaces();
        RunFrames(20);
    }
}

TEST_F(NavigationStoriesTest, WaysDoNotGoInCircles)
{
    const World world = MakeWorld();
    manager.AddLink(
        {.startPosition = {-2.5F, 0, -8.75F}, .endPosition = {-6.25F, 0, -3.25F}, .costModifier = -1, .width = 2},
        Vector3f::kZero, Quaternionf::kIdentity);
    RunFrames(14);
    NavMeshPath path;
    Vector3f corners[8];
    manager.CalculatePath(path, {-4.92F, 0, -4.92F}, {11, 0, 11}, {}); // the plank leads back to where it begins
    EXPECT_EQ(manager.CalculateCorners(path, corners, 8), 2);
    EXPECT_EQ(path.m_Status, kPathComplete);
    Destroy(world);
}

TEST_F(NavigationStoriesTest, NobodyTurnsBackAgainAndAgain)
{
    const World world = MakeWorld();
    for (const float x : {-10.0F, -9.5F, -9.25F, -9.0F})
    {
        NavMeshAgent& walker = AddWalker({x, 0, -11});
        walker.Set(&NavMeshAgent::Settings::acceleration, 40.0F);
        walker.SetDestination({11, 0, 11});
        RunFrames(3);
        auto& crate = Add<NavMeshObstacle>(MakeGameObject("Crate", {5, 0.5F, 2.25F})); // in the middle of the way
        crate.SetExtents({0.5F, 1, 1});
        crate.SetCarving(true);
        Wait({&walker});
        EXPECT_NEAR(walker.GetTransform().GetPosition().x, 11, 0.1F) << x;
        DestroyObjectImmediate(&walker.GetGameObject());
        DestroyObjectImmediate(&crate.GetGameObject());
        RunFrames(20);
    }
    Destroy(world);
}

TEST_F(NavigationStoriesTest, WhoWalksAlongTheEdgesOfTilesArrives)
{
    const World world = MakeWorld();
    auto& crate = Add<NavMeshObstacle>(MakeGameObject("Crate", {-2.25F, 0.5F, 2.25F}));
    crate.SetExtents({0.5F, 1, 0.5F});
    crate.SetCarving(true);
    crate.SetCarveOnlyStationary(false);
    RunFrames(20);
    const struct
    {
        Vector3f from, to;
    } cases[] = {{{-11, 0, 8}, {2, 0, 8}}, {{-8.2F, 0, 8}, {2, 0, 8}}, {{0, 0, 11}, {0, 0, -2}}};
    for (const auto& [from, to] : cases)
    {
        NavMeshAgent& walker = AddWalker(from);
        walker.SetDestination(to);
        RunFrames(300);
        EXPECT_LT(Magnitude(walker.GetTransform().GetPosition() - to), 0.2F) << from.x;
        DestroyObjectImmediate(&walker.GetGameObject());
    }
    DestroyObjectImmediate(&crate.GetGameObject());
    Destroy(world);
}

// Around a crate, both ways are about as long.
TEST_F(NavigationStoriesTest, WhateverChangesElsewhereNobodyTurnsBack)
{
    const World world = MakeWorld();
    const auto addCrate = [](const Vector3f& place, float size) -> NavMeshObstacle&
    {
        auto& crate = Add<NavMeshObstacle>(MakeGameObject("Crate", place));
        crate.SetExtents({size, 1, size});
        crate.SetCarving(true);
        crate.SetCarveOnlyStationary(false);
        return crate;
    };
    NavMeshObstacle* const crates[] = {&addCrate({5, 0.5F, 2.25F}, 1.5F), &addCrate({-3, 0.5F, -4}, 1.5F),
                                       &addCrate({0, 0.5F, 6}, 1.5F), &addCrate({9, 0.5F, -9}, 0.4F)};
    manager.AddLink(
        {.startPosition = {6, 0, -4}, .endPosition = {6.5F, kStorey, -3.5F}, .costModifier = -1, .bidirectional = 1},
        Vector3f::kZero, Quaternionf::kIdentity);
    RunFrames(20);
    const struct
    {
        Vector3f from, to;
        bool isGroundNew; // again and again, because a crate moves about; otherwise the target does
    } cases[] = {{{-10, 0, 5}, {10.3F, 0, -9.8F}, true},
                 {{5, 0, -10}, {-5.7F, 0, -1.8F}, false},
                 {{-10, 0, 0}, {6.3F, kStorey, -1.8F}, true}}; // along the edge between two tiles
    for (const auto& each : cases)
    {
        NavMeshAgent& walker = AddWalker(each.from);
        walker.Set(&NavMeshAgent::Settings::acceleration, 40.0F);
        walker.SetDestination(each.to);
        for (int i = 0; i < 200; ++i)
        {
            const Vector3f offset(i / 10 % 2 ? 0.5F : -0.5F, 0, 0);
            if (each.isGroundNew)
                crates[3]->GetTransform().SetPosition(Vector3f(9, 0.5F, -9) + offset * float(i % 2));
            else if (i % 10 == 0)
                walker.SetDestination(each.to + offset);
            RunFrames();
        }
        EXPECT_LT(Magnitude(walker.GetTransform().GetPosition() - each.to), 1) << each.from.x;
        DestroyObjectImmediate(&walker.GetGameObject());
    }
    for (NavMeshObstacle* crate : crates)
        DestroyObjectImmediate(&crate->GetGameObject());
    Destroy(world);
}

void NavigationStoriesTest::Command(ToldStory& story, Journey& journey)
{
    NavMeshAgent*& walker = journey.walker;
    const auto pickPlace = [&]
    { return Vector3f(float(story.Pick(23)) - 11, story.Toss() ? kStorey : 0, float(story.Pick(23)) - 11); };
    const auto send = [&] { journey.isOnItsWay = walker->IsOnNavMesh() && walker->SetDestination(journey.target); };
    switch (story.Pick(18))
    {
    default:
        journey.target = pickPlace();
        story.Tell("the walker goes to %g %g %g", journey.target.x, journey.target.y, journey.target.z);
        return send();
    case 0:
    {
        const Vector3f place = pickPlace();
        story.Tell("it is warped to %g %g %g", place.x, place.y, place.z);
        walker->Warp(place);
        return send();
    }
    case 1:
        story.Tell("it is off and on");
        walker->SetEnabled(false);
        RunFrames(story.Pick(3));
        walker->SetEnabled(true);
        return send();
    case 2:
        if (!walker->IsOnNavMesh())
            return;
        story.Tell(walker->IsStopped() ? "it goes on" : "it stops");
        return walker->Stop(!walker->IsStopped());
    case 3:
        if (!walker->IsOnNavMesh())
            return;
        story.Tell("it forgets its path");
        walker->ResetPath();
        RunFrames(story.Pick(3));
        return send();
    case 4:
    {
        story.Tell("its clone goes on");
        GameObject& old = walker->GetGameObject();
        walker = CloneObject(old)->GetComponent<NavMeshAgent>();
        DestroyObjectImmediate(&old);
        return send();
    }
    case 5:
    {
        const uint32_t areas = walker->GetSettings().walkableMask ^ 1U << kMud;
        story.Tell(areas >> kMud & 1 ? "it walks through mud" : "it avoids mud");
        walker->Set(&NavMeshAgent::Settings::walkableMask, areas);
        return areas >> kMud & 1 ? send() : void(); // nobody goes on into the mud by himself
    }
    case 6:
        settings.SetAreaCost(kMud, float(1 + 10 * story.Pick(2)));
        return story.Tell("mud costs %g", settings.GetAreaCost(kMud));
    case 7:
    {
        const Vector3f place = pickPlace();
        story.Tell("it is moved towards %g %g %g", place.x, place.y, place.z);
        return walker->GetTransform().SetPosition(place);
    }
    case 8:
        walker->Set(&NavMeshAgent::Settings::speed, float(1 + 3 * story.Pick(4)));
        walker->Set(&NavMeshAgent::Settings::acceleration, float(2 + 20 * story.Pick(3)));
        walker->Set(&NavMeshAgent::Settings::autoBraking, story.Toss());
        return story.Tell("it walks at %g m/s", walker->GetSettings().speed);
    case 9:
        story.Tell("it walks in mind only, for a moment");
        walker->SetUpdates(NavMeshAgent::kUpdatePosition, false);
        RunFrames(story.Pick(20));
        return walker->SetUpdates(NavMeshAgent::kUpdatePosition, true);
    case 10:
    {
        story.Tell("it gets a path");
        NavMeshPath path;
        if (walker->IsOnNavMesh() && walker->CalculatePath(journey.target, path) && path.m_Status == kPathComplete)
        {
            journey.isOnItsWay = walker->SetPath(path);
            journey.target = path.m_TargetPosition; // beside the ground's hole, if the target lies in one
        }
        return;
    }
    case 11:
        walker->SetAgentTypeID(walker->GetSettings().agentTypeID ? 0 : ogre);
        story.Tell("it is %s ogre", walker->GetSettings().agentTypeID ? "an" : "no");
        return send();
    }
}

TEST_F(NavigationStoriesTest, WalkersArriveWhereNewOnesDo)
{
    TellStories({.count = 40, .length = 14},
                [&](ToldStory& story) -> std::string
                {
                    World world = MakeWorld();
                    settings.SetAreaCost(kMud, 1);
                    Journey journey = {&AddWalker({-11, 0, -11}), {11, 0, 11}, false};
                    journey.isOnItsWay = journey.walker->SetDestination(journey.target);
                    while (story.NextStep())
                    {
                        if (story.Pick(3) == 0)
                            Command(story, journey);
                        else
                            Change(story, world);
                        const int frames = story.Pick(30);
                        story.Tell("%d frames", frames);
                        RunFrames(frames);
                    }
                    FinishBuilds();
                    NavMeshAgent& walker = *journey.walker;
                    walker.Set(&NavMeshAgent::Settings::acceleration, 40.0F); // who turns slowly circles the target
                    if (walker.IsOnNavMesh())
                        walker.Stop(false);
                    RunFrames(40);
                    Wait({&walker}); // it may have gone up a plank that leads nowhere back

                    const auto getPlace = [](const NavMeshAgent& agent) { return agent.GetTransform().GetPosition(); };
                    const Vector3f place = getPlace(walker), target = journey.target;
                    NavMeshAgent& other = AddWalker(place);
                    other.Set(&NavMeshAgent::Settings::walkableMask, walker.GetSettings().walkableMask);
                    other.SetAgentTypeID(walker.GetSettings().agentTypeID);
                    const bool isThereGround = other.IsOnNavMesh() && other.SetDestination(target);
                    Wait({&walker, &other});
                    const Vector3f a = getPlace(walker), b = getPlace(other);
                    std::string fault;
                    if (journey.isOnItsWay && isThereGround && Magnitude(a - b) > 0.3F)
                        fault = core::Format("from %g %g %g to %g %g %g: it arrives at %g %g %g, a new one at %g %g %g",
                                             place.x, place.y, place.z, target.x, target.y, target.z, a.x, a.y, a.z,
                                             b.x, b.y, b.z)
                                    .c_str();
                    DestroyObjectImmediate(&walker.GetGameObject());
                    DestroyObjectImmediate(&other.GetGameObject());
                    Destroy(world);
                    return fault;
                });
}
} // namespace
