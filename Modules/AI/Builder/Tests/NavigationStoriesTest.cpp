#include "Modules/AI/Builder/NavMeshBuildQueue.h"
#include "Modules/AI/Components/NavMeshAgent.h"
#include "Modules/AI/Components/NavMeshObstacle.h"
#include "Modules/AI/World/NavMeshPath.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/NavigationSystem.h"
#include "Tests/Support/ToldStory.h"

#include <cmath>
#include <gtest/gtest.h>

// Ground is built, moved, exchanged, linked and carved. In the end one can stand and walk where one could in a world
// that was made like that.

namespace
{
constexpr float kStorey = 8;

struct NavigationStoriesTest : testing::Test, NavigationSystem
{
    /// One storey of a house, with things on it.
    struct Floor
    {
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
        Floor floors[2];
        std::vector<Plank> planks;
        std::vector<NavMeshObstacle*> obstacles;
    };

    NavigationStoriesTest()
    {
        buildSettings.manualTileSize = 1;
        buildSettings.tileSize = 48;
    }

    void Build(Floor& floor)
    {
        manager.GetBuildQueue().UpdateNavMeshData(*floor.data, buildSettings, floor.sources.data(),
                                                  floor.sources.size(), floor.bounds);
    }
    void Lay(Floor& floor)
    {
        floor.surface = manager.AddNavMeshData(*floor.data, floor.position, Quaternionf::kIdentity);
    }

    World MakeWorld();
    void Destroy(const World& world);
    void Change(ToldStory& story, World& world);
    /// What lies where, and how long the ways are.
    std::vector<float> Explore();
    std::string Compare(const std::vector<float>& before, const char* way);

    static NavMeshAgent& AddWalker(const Vector3f& place);
    /// Until nobody walks any more.
    void Wait(const std::vector<NavMeshAgent*>& walkers);

    NavMeshBuildSettings buildSettings;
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
        floor.position = {0, &floor == world.floors ? 0 : kStorey, 0};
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
    manager.RemoveAllNavMeshData();
    for (const Floor& floor : world.floors)
        DestroyObjectHighLevel(floor.data);
    log.TakeText();
}

void NavigationStoriesTest::Change(ToldStory& story, World& world)
{
    const int which = story.Pick(2);
    Floor& floor = world.floors[which];
    const auto pickPlace = [&] { return float(story.Pick(97)) / 4 - 12; };
    const auto pickStorey = [&] { return kStorey * float(story.Pick(2)); };
    switch (story.Pick(10))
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
        const NavMeshLinkData link = {{pickPlace(), pickStorey(), pickPlace()},
                                      {pickPlace(), pickStorey(), pickPlace()},
                                      -1,
                                      story.Pick(2),
                                      float(story.Pick(3)) * 2,
                                      0,
                                      0};
        story.Tell("a plank from %g %g %g to %g %g %g, %g wide%s", link.startPosition.x, link.startPosition.y,
                   link.startPosition.z, link.endPosition.x, link.endPosition.y, link.endPosition.z, link.width,
                   link.bidirectional ? ", both ways" : "");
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
            const Vector3f place(pickPlace(), pickStorey() + 0.5F, pickPlace());
            story.Tell("a crate moves to %g %g", place.x, place.z);
            crate.GetGameObject().GetTransform()->SetPosition(place);
        }
        return;
    default:
        story.Tell("frames pass");
        return RunFrames(story.Pick(15) + 1);
    }
}

std::vector<float> NavigationStoriesTest::Explore()
{
    std::vector<float> found;
    const QueryFilter filter;
    NavMeshHit hit;
    for (float x = -12.9F; x < 13; x += 0.61F)
        for (float z = -12.9F; z < 13; z += 0.61F)
            for (const float y : {0.0F, kStorey})
                found.push_back(manager.SamplePosition(hit, {x, y + 0.1F, z}, filter, 0.2F) ? 1 : 0);
    for (int i = 0; i < 60; ++i)
    {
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

std::string NavigationStoriesTest::Compare(const std::vector<float>& before, const char* way)
{
    const std::vector<float> now = Explore();
    const size_t ground = now.size() - 60;
    int others = 0;
    for (size_t i = 0; i < ground; ++i)
        others += now[i] != before[i];
    if (others > 0)
        return core::Format("%s: ground differs at %d of %d places", way, others, int(ground)).c_str();
    // Ways cross the edges between tiles where the search guesses, and it guesses by the order of the tiles.
    for (size_t i = ground; i < now.size(); ++i)
        if (std::fabs(now[i] - before[i]) > 0.05F + 0.04F * before[i])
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
                    const std::string fault = Compare(before, "built anew");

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
            places.push_back(walker->GetGameObject().GetTransform()->GetPosition());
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
    manager.AddLink({{-2.5F, 0, -8.75F}, {-6.25F, 0, -3.25F}, -1, 0, 2, 0, 0}, Vector3f::kZero, Quaternionf::kIdentity);
    RunFrames(14);
    NavMeshPath path;
    Vector3f corners[8];
    manager.CalculatePath(path, {-4.92F, 0, -4.92F}, {11, 0, 11}, {}); // the plank leads back to where it begins
    EXPECT_EQ(manager.CalculateCorners(path, corners, 8), 2);
    EXPECT_EQ(path.m_Status, kPathComplete);
    Destroy(world);
}

TEST_F(NavigationStoriesTest, WalkersArriveWhereNewOnesDo)
{
    TellStories(
        {.count = 40, .length = 14},
        [&](ToldStory& story) -> std::string
        {
            World world = MakeWorld();
            const auto pickPlace = [&]
            { return Vector3f(float(story.Pick(23)) - 11, story.Toss() ? kStorey : 0, float(story.Pick(23)) - 11); };
            NavMeshAgent& walker = AddWalker({-11, 0, -11});
            Vector3f target(11, 0, 11);
            bool isOnItsWay = walker.SetDestination(target); // not when there is no ground near the target
            while (story.NextStep())
            {
                if (story.Pick(5) == 0)
                {
                    target = pickPlace();
                    story.Tell("the walker goes to %g %g %g", target.x, target.y, target.z);
                    isOnItsWay = walker.SetDestination(target);
                }
                else
                    Change(story, world);
                const int frames = story.Pick(30);
                story.Tell("%d frames", frames);
                RunFrames(frames);
            }
            RunFrames(40);
            Wait({&walker}); // it may have gone up a plank that leads nowhere back

            const Vector3f place = walker.GetGameObject().GetTransform()->GetPosition();
            NavMeshAgent& other = AddWalker(place);
            const bool isThereGround = other.IsOnNavMesh() && other.SetDestination(target);
            Wait({&walker, &other});
            const Vector3f a = walker.GetGameObject().GetTransform()->GetPosition(),
                           b = other.GetGameObject().GetTransform()->GetPosition();
            std::string fault;
            if (isOnItsWay && isThereGround && Magnitude(a - b) > 0.3F)
                fault =
                    core::Format("from %g %g %g to %g %g %g: it arrives at %g %g %g, a new one at %g %g %g", place.x,
                                 place.y, place.z, target.x, target.y, target.z, a.x, a.y, a.z, b.x, b.y, b.z)
                        .c_str();
            DestroyObjectImmediate(&walker.GetGameObject());
            DestroyObjectImmediate(&other.GetGameObject());
            Destroy(world);
            return fault;
        });
}
} // namespace
