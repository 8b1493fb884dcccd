#include "Modules/Physics2D/Queries/SceneQuery2D.h"
#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CapsuleCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Colliders/EdgeCollider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Queries/ColliderDistance2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/Distance2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Physics2DSystem.h"

#include <cmath>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>

struct SceneQuery2DTest : testing::Test, Physics2DSystem
{
    static PhysicsSceneWorld* GetScene()
    {
        return GetPhysics2DManager()->GetPhysicsScene(GetPhysics2DManager()->GetDefaultPhysicsScene());
    }
    static SceneQuery2D Ask(const ContactFilter2D& filter = {}) { return SceneQuery2D(GetScene(), filter); }
    static std::vector<std::string> GetNames(const SceneQuery2D::Colliders& colliders)
    {
        std::vector<std::string> names;
        for (const Collider2D* collider : colliders)
            names.push_back(collider->GetName());
        return names;
    }

    float Random(float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); }
    Vector2f RandomPoint() { return Vector2f(Random(-20, 20), Random(-20, 20)); }

    /// 300 of four kinds, on three layers.
    void ScatterColliders()
    {
        for (int i = 0; i < 300; ++i)
        {
            const Vector2f place = RandomPoint();
            GameObject& object = MakeGameObject("Thing", {place.x, place.y, 0});
            object.GetTransform()->SetRotation(WithAngle2D(Quaternionf::kIdentity, Random(0, 6)));
            object.SetLayer(i % 3);
            if (i % 4 == 0)
                colliders.push_back(&Add<CircleCollider2D>(object));
            else if (i % 4 == 1)
                colliders.push_back(&Add<BoxCollider2D>(object));
            else if (i % 4 == 2)
                colliders.push_back(&Add<CapsuleCollider2D>(object));
            else
                colliders.push_back(&Add<EdgeCollider2D>(object));
        }
    }

    std::mt19937 random{11};
    std::vector<Collider2D*> colliders;
};

TEST_F(SceneQuery2DTest, OverlapsAreThoseOfEachCollider)
{
    ScatterColliders();
    const ContactFilter2D filter = {.filterLayerMask = true, .layerMask = 5};
    for (int i = 0; i < 200; ++i)
    {
        PolygonShape2D box;
        box.SetAsBox(Random(0.01F, 4), Random(0.01F, 4));
        const Transform2D place = {RandomPoint(), Rotation2D(Random(0, 6))};
        std::vector<Collider2D*> expected;
        for (Collider2D* collider : colliders)
            if (collider->GetGameObject().GetLayer() != 1 &&
                TestOverlap(box, 0, *collider->GetShapes()[0]->shape, 0, place, collider->GetShapeBody()->transform))
                expected.push_back(collider);
        EXPECT_THAT(Ask(filter).OverlapShape(box, place), testing::UnorderedElementsAreArray(expected));
    }
}

TEST_F(SceneQuery2DTest, TheNearestHitComesFirst)
{
    ScatterColliders();
    GetPhysics2DSettings()->SetQueriesStartInColliders(false);
    CircleShape2D circle(0.3F), smallerCircle(0.28F);
    CapsuleShape2D capsule({-1, 0}, {1, 0}, 0.2F), smallerCapsule({-1, 0}, {1, 0}, 0.18F);
    PolygonShape2D box, smallerBox;
    box.SetAsBox(0.5F, 0.2F);
    smallerBox.SetAsBox(0.48F, 0.18F);
    int hitCount = 0;
    for (int i = 0; i < 300; ++i)
    {
        const Vector2f start = RandomPoint(), direction = RandomPoint();
        const auto all = Ask().Raycast(start, direction, 50), one = Ask().Raycast(start, direction, 50, 1);
        float nearest = 2;
        for (const Collider2D* collider : colliders)
        {
            RayCastOutput2D hit;
            const Vector2f end = start + direction * (50 / Magnitude(direction));
            if (collider->GetShapes()[0]->shape->RayCast(hit, {start, end, 1}, collider->GetShapeBody()->transform, 0))
                nearest = std::min(nearest, hit.fraction);
        }
        ASSERT_EQ(all.empty(), nearest > 1);
        ASSERT_EQ(all.size() > 0, one.size() > 0);
        if (!all.empty())
        {
            EXPECT_NEAR(all[0].fraction, nearest, 1e-5F);
            EXPECT_EQ(one[0].colliderID, all[0].colliderID);
        }

        Shape2D* shapes[] = {&circle, &capsule, &box};
        Shape2D& shape = *shapes[i % 3];
        const Transform2D place = {start, Rotation2D(Random(0, 6))};
        const auto allCast = Ask().ShapeCast(shape, place, direction, 20);
        const auto firstCast = Ask().ShapeCast(shape, place, direction, 20, 1);
        ASSERT_EQ(allCast.size() > 0, firstCast.size() > 0);
        if (allCast.empty())
            continue;
        ++hitCount;
        EXPECT_EQ(firstCast[0].fraction, allCast[0].fraction);
        EXPECT_TRUE(std::is_sorted(allCast.begin(), allCast.end(),
                                   [](const RaycastHit2D& a, const RaycastHit2D& b)
                                   { return a.fraction < b.fraction; }));
        // Until then there was nothing in its way, but for what it began in and what it only grazed.
        const Shape2D* smallerShapes[] = {&smallerCircle, &smallerCapsule, &smallerBox};
        const auto startedIn = Ask().OverlapShape(shape, place);
        for (float part = 0; part < 0.99F; part += 0.05F)
            for (Collider2D* met : Ask().OverlapShape(*smallerShapes[i % 3],
                                                      {start + part * (allCast[0].centroid - start), place.rotation}))
                EXPECT_THAT(startedIn, testing::Contains(met));
    }
    EXPECT_GT(hitCount, 100);
}

TEST_F(SceneQuery2DTest, DepthDecides)
{
    for (const float depth : {5, -2, 0})
        Add<BoxCollider2D>(MakeGameObject(depth < 0 ? "near" : depth > 0 ? "far" : "middle", {0, 0, depth}));
    EXPECT_THAT(GetNames(Ask().OverlapPoint({0, 0})), testing::ElementsAre("near", "middle", "far"));
    const ContactFilter2D range = {.filterDepth = true, .minDepth = 7, .maxDepth = -1};
    EXPECT_THAT(GetNames(Ask(range).OverlapPoint({0, 0})), testing::ElementsAre("middle", "far"));

    const auto follow = [&](const Vector3f& origin, const Vector3f& direction)
    {
        std::string names;
        for (const RaycastHit2D& hit : Ask().RayIntersection(origin, direction, 100))
            names += Object::FindLoaded(hit.colliderID)->GetName() + std::string(" ");
        return names;
    };
    EXPECT_EQ(follow({0, 0, -10}, {0, 0, 1}), "near middle far ");
    EXPECT_EQ(follow({0, 0, 10}, {0, 0, -1}), "far middle near ");
    EXPECT_EQ(follow({0, 0, -1}, {0, 0, 1}), "middle far ");
    EXPECT_EQ(follow({-6, 0, -6}, {1, 0, 1}), "middle ");
    EXPECT_EQ(follow({-6, 0, 0}, {1, 0, 0}), "");
}

/// Whatever happens elsewhere: a click takes the card that lies on top.
TEST_F(SceneQuery2DTest, OfCollidersInOnePlaceTheNewestComesFirst)
{
    std::vector<std::string> names;
    for (int i = 0; i < 20; ++i)
    {
        names.insert(names.begin(), std::to_string(i));
        Add<BoxCollider2D>(MakeGameObject(names[0].c_str(), {0, 0, 0}));
        Add<BoxCollider2D>(MakeGameObject("elsewhere", {Random(3, 30), Random(-1, 1), 0}));
    }
    const auto getNames = [](const SceneQuery2D::Hits& hits)
    {
        std::vector<std::string> found;
        for (const RaycastHit2D& hit : hits)
            found.emplace_back(Object::FindLoaded(hit.colliderID)->GetName());
        return found;
    };
    EXPECT_THAT(GetNames(Ask().OverlapPoint({0, 0})), testing::ElementsAreArray(names));
    EXPECT_EQ(getNames(Ask().RayIntersection({0, 0, -10}, {0, 0, 1}, 100)), names);
    constexpr float kEndless = std::numeric_limits<float>::infinity();
    EXPECT_EQ(getNames(Ask().Raycast({0, 0}, {0, 0}, kEndless, 1)), std::vector{names[0]}) << "games ask so for clicks";
}

TEST_F(SceneQuery2DTest, CastsBeginInCollidersIfTheProjectSaysSo)
{
    auto& box = Add<BoxCollider2D>(MakeGameObject("Box", {}));
    Add<CircleCollider2D>(MakeGameObject("Ball", {7.5F, 0, 0}));
    CircleShape2D circle(0.1F);
    for (const bool starts : {false, true})
    {
        GetPhysics2DSettings()->SetQueriesStartInColliders(starts);
        EXPECT_EQ(Ask().Raycast({0, 0}, {1, 0}, 100).size(), starts ? 2 : 1);
        EXPECT_EQ(Ask().ShapeCast(circle, {}, {1, 0}, 100).size(), starts ? 2 : 1);
        EXPECT_EQ(Ask().Linecast({0, 0}, {0, 0}).size(), starts ? 1 : 0);
    }
    const auto hits = Ask().Raycast({0, 0}, {1, 0}, std::numeric_limits<float>::infinity());
    EXPECT_EQ(hits[0].colliderID, box.GetInstanceID());
    EXPECT_EQ(hits[0].normal, Vector2f(-1, 0));
    EXPECT_FLOAT_EQ(hits[1].distance, 7);
    EXPECT_FLOAT_EQ(hits[1].fraction, 7);

    box.SetIsTrigger(true);
    EXPECT_EQ(Ask().OverlapPoint({0, 0}).size(), 0);
    EXPECT_EQ(Ask({.includeTriggers = true}).OverlapPoint({0, 0}).size(), 1);
    GetPhysics2DSettings()->SetQueriesHitTriggers(false);
    EXPECT_EQ(Ask({.includeTriggers = true}).OverlapPoint({0, 0}).size(), 0);
}

TEST_F(SceneQuery2DTest, DistancesAreMeasuredBetweenSurfaces)
{
    auto& a = Add<CircleCollider2D>(MakeGameObject("A", {}));
    auto& b = Add<CircleCollider2D>(MakeGameObject("B", {3, 0, 0}));
    ColliderDistance2D distance = MeasureDistance(a, b);
    EXPECT_FLOAT_EQ(distance.distance, 2);
    EXPECT_EQ(distance.pointA, Vector2f(0.5F, 0));
    EXPECT_EQ(distance.normal, Vector2f(-1, 0));
    b.SetOffset({-2.4F, 0});
    distance = MeasureDistance(a, b);
    EXPECT_NEAR(distance.distance, -0.4F, 1e-5F);
    EXPECT_NEAR(distance.pointA.x, 0.5F, 1e-5F);
    EXPECT_NEAR(distance.pointB.x, 0.1F, 1e-5F);
    EXPECT_EQ(FindClosestPoint({5, 0}, a), Vector2f(0.5F, 0));
    EXPECT_EQ(FindClosestPoint({0.1F, 0}, a), Vector2f(0.1F, 0));
    b.SetEnabled(false);
    EXPECT_EQ(MeasureDistance(a, b).isValid, 0);
}

TEST(ContactFilter2DTest, AngleRangesAreBroughtNearToAFullTurn)
{
    const float cases[][4] = {{315, 405, -45, 45}, {-400, -350, -40, 10}, {-90, -10, 270, 350},
                              {10, 400, 0, 360},   {370, 380, 10, 20},    {90, 0, 0, 90}};
    for (const auto& [min, max, expectedMin, expectedMax] : cases)
    {
        ContactFilter2D filter = {.filterNormalAngle = true, .minNormalAngle = min, .maxNormalAngle = max};
        filter.CheckConsistency();
        EXPECT_EQ(filter.minNormalAngle, expectedMin);
        EXPECT_EQ(filter.maxNormalAngle, expectedMax);
    }
    ContactFilter2D filter = {.filterNormalAngle = true, .minNormalAngle = -45, .maxNormalAngle = 45};
    for (const bool outside : {false, true})
    {
        filter.outsideNormalAngle = outside;
        EXPECT_EQ(filter.RejectsNormal({1, -0.5F}), outside);
        EXPECT_EQ(filter.RejectsNormal({0, 1}), !outside);
        EXPECT_EQ(filter.RejectsNormalAngle(-350), outside);
    }
}

/// However the normal is rounded: else heroes would slip on ramps that are just as steep as they may be.
TEST(ContactFilter2DTest, BoundsAreInside)
{
    for (int angle = 0; angle < 360; angle += 5)
        for (const bool isFirst : {false, true})
        {
            ContactFilter2D filter = {.filterNormalAngle = true,
                                      .minNormalAngle = float(isFirst ? angle : angle - 90),
                                      .maxNormalAngle = float(isFirst ? angle + 90 : angle)};
            filter.CheckConsistency();
            const auto rejects = [&](float degrees)
            {
                const float radians = degrees * kDegreesToRadians;
                return filter.RejectsNormal({std::cos(radians), std::sin(radians)});
            };
            EXPECT_FALSE(rejects(float(angle))) << angle << ' ' << isFirst;
            EXPECT_TRUE(rejects(float(angle) + (isFirst ? -0.1F : 0.1F))) << angle << ' ' << isFirst;
        }
}
