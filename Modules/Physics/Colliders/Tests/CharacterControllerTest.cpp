#include "Modules/Physics/Colliders/CharacterController.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoryCast.h"

#include <cmath>
#include <gmock/gmock.h>
#include <numbers>
#include <vector>

struct CharacterControllerTest : testing::Test, PhysicsSystem
{
    CharacterControllerTest()
    {
        GetTimeManager().SetCaptureDeltaTime(0.02F);
        GetTimeManager().Update(0);
        MakeBox({0, -0.5F, 0}, {50, 1, 50});
        controller.SetRadius(0.3F);
        controller.Move({0, -1, 0});
    }

    static BoxCollider& MakeBox(const Vector3f& center, const Vector3f& size)
    {
        auto& box = Add<BoxCollider>(MakeGameObject("Box", center));
        box.SetSize(size);
        return box;
    }
    uint32_t Walk(const Vector3f& way)
    {
        uint32_t flags = 0;
        for (int i = 0; i < 50; ++i)
            flags |= controller.Move(way / 50 - Vector3f(0, 0.02F, 0));
        return flags;
    }
    Vector3f GetPosition() const { return controller.GetTransform().GetPosition(); }
    /// As scripts do that take a character along. They look where its parent is in each frame.
    void AddWayOfParent()
    {
        const Vector3f now = controller.GetTransform().GetParent()->GetPosition();
        controller.Move(now - std::exchange(lastPlaceOfParent, now));
    }

    CharacterController& controller = Add<CharacterController>(MakeGameObject("Hero", {0, 1.2F, 0}));
    Vector3f lastPlaceOfParent = Vector3f::kZero;
};

TEST_F(CharacterControllerTest, WalksWhereLegsGo)
{
    EXPECT_TRUE(controller.IsGrounded());
    EXPECT_NEAR(GetPosition().y, 1.08F, 0.01F); // on its skin
    MakeBox({2, 0.1F, 0}, {1, 0.2F, 4});
    EXPECT_EQ(Walk({2, 0, 0}), CharacterController::kBelow);
    EXPECT_NEAR(GetPosition().y, 1.28F, 0.01F); // a step

    MakeBox({4, 0.5F, 0}, {1, 1, 4});
    EXPECT_TRUE(Walk({2, 0, 1}) & CharacterController::kSides);
    EXPECT_NEAR(GetPosition().x, 3.5F - 0.38F, 0.03F); // a wall
    EXPECT_NEAR(GetPosition().z, 1, 0.03F);            // along which it slides

    MakeBox({2, 0.5F, 4}, {3, 3, 1}).SetIsTrigger(true);
    EXPECT_EQ(Walk({0, 0, 5}), CharacterController::kBelow);
    EXPECT_NEAR(GetPosition().z, 6, 0.03F);
}

TEST_F(CharacterControllerTest, ClimbsRampsUpToItsLimit)
{
    for (const float limit : {20.0F, 30.0F, 45.0F, 60.0F})
        for (const float turn : {0.0F, 37.0F, 90.0F, 143.0F, 270.0F})
            for (const float beyond : {0.0F, 0.1F})
            {
                const Quaternionf rotation =
                    EulerToQuaternion(Vector3f(0, turn, limit + beyond) * (std::numbers::pi_v<float> / 180));
                const Vector3f upwards = RotateVectorByQuat(rotation, Vector3f::kXAxis);
                BoxCollider& ramp =
                    MakeBox(upwards * 5 - RotateVectorByQuat(rotation, Vector3f::kYAxis) * 0.5F, {10, 1, 4});
                ramp.GetTransform().SetRotation(rotation);
                controller.SetSlopeLimit(limit);
                const Vector3f ahead = Normalize(Vector3f(upwards.x, 0, upwards.z));
                controller.GetTransform().SetPosition(ahead * -1 + Vector3f(0, 1.1F, 0));
                SyncTransforms();
                Walk(ahead * 3);
                EXPECT_EQ(GetPosition().y > 1.5F, beyond == 0) << limit + beyond << " degrees, turned by " << turn;
                DestroyObjectImmediate(&ramp.GetGameObject());
            }
}

TEST_F(CharacterControllerTest, FallsWithTheSpeedItHad)
{
    EXPECT_TRUE(controller.SimpleMove({1, 0, 0}));
    EXPECT_NEAR(controller.GetVelocity().x, 1, 0.01F);
    controller.GetTransform().SetPosition({0, 10, 0});
    SyncTransforms();                 // or it goes on from where it was
    controller.SimpleMove({1, 0, 0}); // it does not know yet
    for (int i = 1; i < 50; ++i)
    {
        GetTimeManager().Update(0);
        EXPECT_FALSE(controller.SimpleMove({0, 0, 5})); // there is nothing to push off from
    }
    EXPECT_NEAR(GetPosition().x, 1, 0.05F);
    EXPECT_NEAR(GetPosition().y, 10 - 4.9F, 0.3F);
    EXPECT_NEAR(GetPosition().z, 0, 0.01F);
}

/// Far out there, places are rounded.
TEST_F(CharacterControllerTest, FallsInTurnedGroups)
{
    Transform &hero = controller.GetTransform(), &group = *MakeGameObject("Group", {}).GetTransform();
    group.SetRotation(EulerToQuaternion({0.05F, 0.6F, 0.1F}));
    hero.SetPosition({1000, 60, 0.1F});
    hero.SetParent(&group);
    for (int i = 0; i < 50; ++i)
    {
        RunPhysicsFrame();
        controller.SimpleMove(Vector3f::kZero);
    }
    EXPECT_NEAR(GetPosition().y, 60 - 4.9F, 0.3F);
}

/// A group follows those who are in it, or turns round. The land stays where it is.
TEST_F(CharacterControllerTest, WalksOnLandWhateverItsGroupDoes)
{
    Transform &hero = controller.GetTransform(), &group = *MakeGameObject("Group", {}).GetTransform();
    hero.SetParent(&group);
    for (int i = 1; i <= 50; ++i)
    {
        RunPhysicsFrame();
        const Vector3f place = hero.GetPosition();
        group.SetPositionAndRotation(place, EulerToQuaternion({0, float(i), 0}));
        hero.SetPosition(place);
        EXPECT_TRUE(controller.SimpleMove({1, 0, 0}));
    }
    EXPECT_LT(Magnitude(GetPosition() - Vector3f(1, 1.08F, 0)), 0.02F);
}

/// Scripts divide by a time of 0 while the game is paused.
TEST_F(CharacterControllerTest, EndlessMovesTakeNobodyToNowhere)
{
    CapturedLog log;
    Transform& hero = controller.GetTransform();
    for (const float number : {NAN, INFINITY, 1e30F})
    {
        controller.Move({number, 0, 0});
        controller.SimpleMove({0, 0, number});
        EXPECT_TRUE(controller.IsGrounded()) << number;
        hero.SetPosition({number, 0, 0});
        SyncTransforms();
        controller.Move({0, -0.1F, 0}); // there is no such place: he comes back
        EXPECT_NEAR(Magnitude(GetPosition() - Vector3f(0, 1.08F, 0)), 0, 0.01F) << number;
    }
    EXPECT_THAT(log.TakeText(), testing::StartsWith("A character's motion must consist of finite numbers.\n"));
    Walk({2, 0, 0});
    EXPECT_NEAR(GetPosition().x, 2, 0.01F);
}

TEST_F(CharacterControllerTest, KnowsThatItStandsAtAnyFrameRate)
{
    for (const float frame : {1 / 60.0F, 1 / 144.0F, 1 / 1000.0F})
    {
        GetTimeManager().SetCaptureDeltaTime(frame);
        GameObject& floor = MakeBox({0, 0.5F, 0}, {2, 1, 2}).GetGameObject();
        controller.GetTransform().SetPosition({0, 2.08F, 0});
        SyncTransforms();
        controller.Move({0, -1, 0});
        for (int i = 0; i < 20; ++i)
        {
            GetTimeManager().Update(0);
            EXPECT_TRUE(controller.SimpleMove(Vector3f::kZero)) << frame;
        }
        for (const float speed : {0.0F, 2.0F}) // many scripts walk, and then let gravity act
        {
            controller.Move({speed * frame, 0, 0});
            EXPECT_TRUE(controller.Move({0, -9.81F * frame * frame, 0}) & CharacterController::kBelow) << frame;
        }
        DestroyObjectImmediate(&floor);
        GetTimeManager().Update(0);
        EXPECT_FALSE(controller.SimpleMove(Vector3f::kZero)) << frame;
    }
}

/// Scripts tell the animator, and play a sound when somebody lands.
TEST_F(CharacterControllerTest, StandsAlsoWhileTheGamePauses)
{
    EXPECT_TRUE(controller.SimpleMove({1, 0, 0}));
    GetTimeManager().SetTimeScale(0);
    GetTimeManager().Update(0);
    EXPECT_TRUE(controller.SimpleMove({1, 0, 0}));
    EXPECT_TRUE(controller.IsGrounded());
    EXPECT_EQ(controller.GetVelocity(), Vector3f::kZero);
}

TEST_F(CharacterControllerTest, WalksInSlowMotion)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 144.0F);
    GetTimeManager().SetTimeScale(0.1F);
    for (int i = 0; i < 144; ++i)
    {
        GetTimeManager().Update(0);
        controller.SimpleMove({1, 0, 0});
    }
    EXPECT_NEAR(GetPosition().x, 0.1F, 0.01F);
}

TEST_F(CharacterControllerTest, RunsUpStairsAndAlongWalls)
{
    constexpr float kRise = 0.2F, kTread = 0.3F, kWay = 6;
    for (int i = 0; i < 30; ++i)
        MakeBox({1 + kTread * float(i), kRise * float(i + 1) / 2, 0}, {kTread, kRise * float(i + 1), 2});
    MakeBox({-10, 0, 0}, {1, 5, 50});
    for (const int frames : {60, 30})
    {
        const auto run = [&](const Vector3f& start, const Vector3f& way)
        {
            controller.GetTransform().SetPosition(start);
            SyncTransforms();
            for (int i = 0; i < frames; ++i)
                controller.Move(way / float(frames) - Vector3f(0, 0.1F, 0));
            return GetPosition();
        };
        EXPECT_NEAR(run({0, 1.08F, 0}, {kWay, 0, 0}).x, kWay, 0.01F) << frames;
        EXPECT_NEAR(run({-8, 1.08F, 0}, {-kWay, 0, kWay}).z, kWay, 0.01F) << frames;
    }
}

/// They add the platform's way to the character's own. Being a child of the platform takes nobody along.
TEST_F(CharacterControllerTest, ScriptsTakeItAlongOnPlatforms)
{
    const Vector3f speed(3, 0.5F, 0);
    auto& other = Add<CharacterController>(MakeGameObject("Other", {}));
    CharacterController* const heroes[] = {&controller, &other};
    for (const int frameRate : {30, 60, 144})
        for (const auto& [hasBody, isMovedByBody] : {std::pair{false, false}, {true, false}, {true, true}})
            for (const bool walkInSteps : {false, true})
            {
                SCOPED_TRACE(
                    core::Format("%d frames, %d %d, %d", frameRate, hasBody, isMovedByBody, walkInSteps).c_str());
                GetTimeManager().SetCaptureDeltaTime(1 / float(frameRate));
                Transform& platform = MakeBox({0, 4.5F, 0}, {2, 1, 5}).GetTransform();
                Rigidbody* body = hasBody ? &Add<Rigidbody>(platform.GetGameObject()) : nullptr;
                if (body)
                    body->SetIsKinematic(true);
                for (const CharacterController* hero : heroes)
                {
                    hero->GetTransform().SetPosition({0, 6.08F, hero == &other ? 2.0F : 0});
                    hero->GetTransform().SetParent(&platform);
                }
                SyncTransforms();
                lastPlaceOfParent = platform.GetPosition();
                const auto walk = [&]
                {
                    AddWayOfParent();
                    for (CharacterController* hero : heroes)
                        hero->Move({0, -0.02F, 0});
                };
                const auto fixedUpdate = [&]
                {
                    if (isMovedByBody)
                        body->MovePosition(body->GetPosition() + speed * 0.02F);
                    if (walkInSteps)
                        walk();
                };
                for (int i = 0; i < 2 * frameRate; ++i)
                {
                    RunPhysicsFrame(fixedUpdate);
                    if (!isMovedByBody)
                        platform.SetPosition(platform.GetPosition() + speed * (1 / float(frameRate)));
                    if (!walkInSteps)
                        walk();
                }
                EXPECT_NEAR(platform.GetPosition().x, 6, 0.1F);
                EXPECT_LT(Magnitude(GetPosition() - platform.GetPosition() - Vector3f(0, 1.58F, 0)), 0.05F);
                EXPECT_NEAR(other.GetTransform().GetPosition().x, 0, 0.11F);
                for (const CharacterController* hero : heroes)
                    hero->GetTransform().SetParent(nullptr);
                DestroyObjectImmediate(&platform.GetGameObject());
            }
}

/// There its parent does take it along, also when it walks in fixed steps.
TEST_F(CharacterControllerTest, RidesOnItsParentWherePhysicsStepsInFrames)
{
    GetPhysicsManager().SetSimulationMode(kSimulateInUpdate);
    Transform& platform = MakeBox({0, 4.5F, 0}, {4, 1, 4}).GetTransform();
    controller.GetTransform().SetPosition({0, 6.08F, 0});
    controller.GetTransform().SetParent(&platform);
    SyncTransforms();
    for (int i = 0; i < 50; ++i)
    {
        RunPhysicsFrame([&] { controller.Move({0, -0.02F, 0}); });
        platform.SetPosition(platform.GetPosition() + Vector3f(0.02F, 0, 0));
        Step();
    }
    EXPECT_NEAR(GetPosition().x, 1, 0.01F);
}

TEST_F(CharacterControllerTest, WalksOnceItHasGrownOutOfNothing)
{
    GameObject& seed = MakeGameObject("Seed", {5, 1.2F, 0});
    seed.GetTransform()->SetLocalScale(Vector3f::kZero);
    CapturedLog log;
    auto& sprout = Add<CharacterController>(seed);
    EXPECT_NE(log.TakeText(), "") << "it has no room for its steps";
    for (const float scale : {0.1F, 0.5F, 1.0F})
    {
        seed.GetTransform()->SetLocalScale(Vector3f::kOne * scale);
        Step();
    }
    sprout.Move({0, -1, 0});
    EXPECT_TRUE(sprout.IsGrounded());
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(CharacterControllerTest, StandsInTheLiftsOfShips)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    Transform &ship = *MakeGameObject("Ship", {}).GetTransform(), &hero = controller.GetTransform();
    Transform& lift = MakeBox({0, 4.5F, 0}, {4, 1, 4}).GetTransform();
    Add<Rigidbody>(ship.GetGameObject()).SetIsKinematic(true);
    ship.SetParent(MakeGameObject("Sea", {0.1F, 0.2F, 0.3F}).GetTransform());
    lift.SetParent(&ship);
    hero.SetPosition({0, 6.08F, 0});
    hero.SetParent(&lift);
    SyncTransforms();
    for (int i = 0; i < 100; ++i)
    {
        RunPhysicsFrame();
        lift.SetPosition(lift.GetPosition() + Vector3f(0, 0.01F, 0));
        EXPECT_TRUE(controller.SimpleMove(Vector3f::kZero));
    }
}

TEST_F(CharacterControllerTest, IsInTheWayOfBodies)
{
    auto& ball = Add<Rigidbody>(MakeGameObject("Ball", {-3, 1, 0}));
    Add<SphereCollider>(ball.GetGameObject());
    ball.SetUseGravity(false);
    ball.SetVelocity({5, 0, 0});
    Step(100);
    EXPECT_LT(ball.GetPosition().x, -0.7F);

    controller.SetDetectCollisions(false);
    ball.SetPosition({-3, 1, 0});
    ball.SetVelocity({5, 0, 0});
    Step(100);
    EXPECT_GT(ball.GetPosition().x, 1);
}

TEST_F(CharacterControllerTest, StopsAtOthersHoweverFarTheyAre)
{
    for (const float radius : {0.3F, 6.0F})
    {
        auto& other = Add<CharacterController>(MakeGameObject("Other", {20, 1.2F, 0}));
        other.SetHeight(4 * radius);
        other.SetRadius(radius);
        controller.GetTransform().SetPosition({0, 1.2F, 0});
        SyncTransforms();
        EXPECT_TRUE(controller.Move({40, 0, 0}) & CharacterController::kSides);
        EXPECT_GT(GetPosition().x, 5);
        EXPECT_LT(GetPosition().x, 20 - radius);
        other.SetEnabled(false);
    }
}

TEST_F(CharacterControllerTest, ReportsContactsAlsoWhenItWasOff)
{
    controller.SetProvidesContacts(true);
    const PxFilterData words = controller.GetShape()->getSimulationFilterData();
    controller.SetEnabled(false);
    controller.SetEnabled(true);
    EXPECT_TRUE(controller.GetShape()->getSimulationFilterData() == words);
}

TEST_F(CharacterControllerTest, FollowsItsTransformAndSize)
{
    controller.GetTransform().SetPosition({5, 3, 0});
    SyncTransforms();
    RaycastHit hit; // rays find it there, though the physics hasn't gone on
    const Ray ray({5, 9, 0}, {0, -1, 0});
    EXPECT_TRUE(SceneQuery::Raycast(GetDefaultPhysicsScene(), ray, 7, {}, hit));
    EXPECT_TRUE(controller.Raycast(ray, 7, hit));
    Step();
    EXPECT_LT(Magnitude(controller.GetBounds().m_Center - Vector3f(5, 3, 0)), 0.01F);
    controller.SetHeight(4);
    controller.SetCenter({0, 1, 0});
    EXPECT_NEAR(controller.GetBounds().m_Extent.y, 2, 0.1F);
    EXPECT_NEAR(controller.GetBounds().m_Center.y, 4, 0.01F);
    controller.SetEnabled(false);
    EXPECT_EQ(controller.Move({1, 0, 0}), 0u);
}

namespace
{
constexpr uint32_t kGhostLayer = 8, kWallLayer = 9; // they ignore each other

using C = CharacterController;
const StoryProperty<C> kHeroProperties[] = {
    {"radius", 3, [](C& c, int v) { c.SetRadius(0.3F + 0.1F * float(v)); }},
    {"height", 3, [](C& c, int v) { c.SetHeight(2 - 0.4F * float(v)); }},
    {"centre", 3,
     [](C& c, int v) {
         c.SetCenter({0, 0.3F * float(v), 0});
     }},
    {"slope limit", 3, [](C& c, int v) { c.SetSlopeLimit(45 - 15 * float(v)); }},
    {"step offset", 3, [](C& c, int v) { c.SetStepOffset(0.3F - 0.1F * float(v)); }},
    {"skin width", 2, [](C& c, int v) { c.SetSkinWidth(0.08F - 0.04F * float(v)); }},
    {"size", 3, [](C& c, int v) { c.GetTransform().SetLocalScale(Vector3f::kOne * (1 + 0.3F * float(v))); }},
    {"layer", 2, [](C& c, int v) { c.GetGameObject().SetLayer(v ? kGhostLayer : 0); }},
    {"excluded layers", 2, [](C& c, int v) { c.SetExcludeLayers(v ? 1 << kWallLayer : 0); }},
};

/// Walks to and fro, and falls off places that end on no floor, since touching their edge would be a matter of luck.
/// Returns where the character comes by and whether it stood on something on its way there, for the moment when it
/// leaves an edge is a matter of luck, too.
std::vector<std::pair<Vector3f, bool>> WalkAbout(C& hero)
{
    SyncTransforms(); // or it goes on from where it was
    std::vector<std::pair<Vector3f, bool>> places;
    for (const Vector3f& way :
         {Vector3f(0.6F, -0.511F, 0), Vector3f(0, -0.511F, 0.6F), Vector3f(-0.6F, -0.511F, -0.2F)})
        for (int i = 0; i < 5; ++i)
        {
            uint32_t flags = 0;
            for (int step = 0; step < 10; ++step)
                flags |= hero.Move(way / 10);
            places.emplace_back(hero.GetTransform().GetPosition(), flags & C::kBelow);
        }
    return places;
}
} // namespace

/// Whoever was changed, switched off and carried about walks on as a new one does from there.
TEST_F(CharacterControllerTest, WalksOnAsIfItWereNew)
{
    DestroyObjectImmediate(&controller.GetGameObject());
    GetPhysicsManager().IgnoreLayerCollision(kGhostLayer, kWallLayer, true);
    for (int i = 1; i < 5; ++i)
        MakeBox({2 + 0.5F * float(i), 0, 0}, {0.5F, 0.5F * float(i), 2}); // stairs
    for (const float slope : {0.6F, 0.9F})
        MakeBox({-3, 0, slope * 10 - 8}, {4, 0.4F, 2})
            .GetGameObject()
            .GetTransform()
            ->SetRotation(EulerToQuaternion({0, 0, -slope}));
    MakeBox({0, 1, 3}, {6, 2, 0.3F}).GetGameObject().SetLayer(kWallLayer);
    auto& lift = Add<Rigidbody>(MakeBox({0, -0.3F, -3}, {2, 1, 2}).GetGameObject());
    lift.SetIsKinematic(true);

    const auto addHero = []() -> C& {
        return Add<C>(MakeGameObject("Hero", {0, 1.2F, 0}));
    };
    const auto tell = [&](ToldStory& story) -> std::string
    {
        lift.SetPosition({0, -0.3F, -3});
        StoryCast<C, std::size(kHeroProperties)> heroes{"hero", kHeroProperties, 1};
        heroes.MakeAll(addHero);
        C& hero = *heroes.members[0].owner;
        while (story.NextStep())
        {
            const float x = float(story.Pick(9)) - 4, y = float(story.Pick(3)), z = float(story.Pick(9)) - 4;
            switch (story.Pick(6))
            {
            case 0:
                story.Tell("the hero is put to %g %g %g", x, y + 1.5F, z);
                hero.GetTransform().SetPosition({x, y + 1.5F, z});
                break;
            case 1:
                story.Tell("the hero walks by %g %g", x, z);
                SyncTransforms();
                for (int i = 0; i < 50; ++i)
                    hero.Move({x / 50, -0.1F, z / 50});
                break;
            case 2:
                story.Tell("the hero is off for %g steps", y);
                hero.SetEnabled(false);
                Step(int(y));
                hero.SetEnabled(true);
                break;
            case 3:
                story.Tell("the lift goes to %g", y / 5);
                lift.MovePosition({0, y / 5 - 0.5F, -3});
                Step(2);
                break;
            default:
                heroes.Change(story);
            }
        }
        const Vector3f start = hero.GetTransform().GetPosition();
        const auto places = WalkAbout(hero);
        DestroyObjectImmediate(&hero.GetGameObject());

        const auto walkAnew = [&](const Vector3f& from)
        {
            heroes.MakeAll(addHero);
            C& other = *heroes.members[0].owner;
            other.GetTransform().SetPosition(from);
            const auto otherPlaces = WalkAbout(other);
            DestroyObjectImmediate(&other.GetGameObject());
            return otherPlaces;
        };
        const auto findDifference = [&](const auto& found, const auto& expected) -> std::string
        {
            for (size_t i = 0; i < found.size(); ++i)
                if (const Vector3f& a = found[i].first, &b = expected[i].first;
                    !(Magnitude(a - b) < 0.1F) || found[i].second != expected[i].second)
                    return core::Format("from %g %g %g, it is at %g %g %g after %zu steps, not %g %g %g", start.x,
                                        start.y, start.z, a.x, a.y, a.z, 10 * i + 10, b.x, b.y, b.z)
                        .c_str();
            return "";
        };
        const auto expected = walkAnew(start);
        const std::string difference = findDifference(places, expected);
        // How one gets past an edge may hang on a hair.
        for (int i = -100; i <= 100 && !difference.empty(); ++i)
            if (const Vector3f hair(2e-5F * float(i), 0, 2e-5F * float(i % 7));
                !findDifference(walkAnew(start + hair), expected).empty())
                return "";
        return difference;
    };
    TellStories({.count = 60, .length = 12}, tell);
}

/// There are many frames without a step, in which nobody syncs transforms.
TEST_F(CharacterControllerTest, RespawnsAtAnyFrameRate)
{
    GetTimeManager().SetCaptureDeltaTime(0.002F);
    for (int i = 1; i <= 20; ++i)
    {
        controller.Move({0.01F, 0, 0});
        controller.GetTransform().SetPosition({0, 1.08F, float(i)});
        RunPhysicsFrame();
        controller.Move({0.01F, 0, 0});
        EXPECT_NEAR(GetPosition().z, i, 0.01F);
    }
}

/// A boulder has rolled against it, and its checkpoint lies behind that.
TEST_F(CharacterControllerTest, RespawnsWithoutABlow)
{
    auto& boulder = Add<Rigidbody>(MakeGameObject("Boulder", {-3, 1, 0}));
    Add<SphereCollider>(boulder.GetGameObject());
    boulder.SetVelocity({5, 0, 0});
    while (boulder.GetVelocity().x > 2)
        Step();
    controller.GetTransform().SetPosition({-20, 1.08F, 0});
    Step(5);
    EXPECT_LT(Magnitude(boulder.GetVelocity()), 2);
}

/// What the physics moves takes nobody along, at any frame rate: a rider's capsule would sweep the road.
TEST_F(CharacterControllerTest, StaysBehindWhenThePhysicsMovesItsParent)
{
    for (const float frame : {0.02F, 0.005F})
    {
        GetTimeManager().SetCaptureDeltaTime(frame);
        auto& bike = Add<Rigidbody>(MakeGameObject("Bike", {0, 1, 0}));
        bike.SetUseGravity(false);
        bike.SetVelocity({10, 0, 0});
        controller.GetTransform().SetParent(&bike.GetTransform());
        for (int i = 0; i < 50; ++i)
            RunPhysicsFrame();
        EXPECT_GT(GetPosition().x, 2);
        controller.Move({0, -0.1F, 0});
        EXPECT_NEAR(GetPosition().x, 0, 0.01F) << frame;
        controller.GetTransform().SetParent(nullptr);
        DestroyObjectImmediate(&bike.GetGameObject());
    }
}
