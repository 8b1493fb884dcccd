#include "Modules/Physics/Queries/SceneQuery.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/BatchQueries.h"
#include "Modules/Physics/Queries/HitTextureCoord.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>

namespace
{
constexpr QueryMask kMask = {.layers = 0xF0, .triggers = kQueryTriggersIgnore};

/// The distances of the hits.
using Hits = std::map<int32_t, float>;

Hits ToMap(const dynamic_array<RaycastHit>& hits)
{
    Hits map;
    for (const RaycastHit& hit : hits)
        EXPECT_TRUE(map.emplace(hit.colliderID, hit.distance).second);
    return map;
}

void ExpectSame(const Hits& a, const Hits& b)
{
    ASSERT_EQ(a.size(), b.size());
    for (const auto& [collider, distance] : a)
    {
        ASSERT_TRUE(b.contains(collider));
        ASSERT_NEAR(distance, b.at(collider), 1e-2F);
    }
}

/// A heap of all kinds of colliders, and anything that one may ask about it.
struct SceneQueryTest : testing::Test, JobThreads, PhysicsSystem
{
    SceneQueryTest()
    {
        const Vector3f corners[] = {{-1, -1, -1}, {1, -1, -1}, {-1, 1, -1}, {-1, -1, 1}};
        const uint16_t triangles[] = {0, 2, 1, 0, 3, 2, 0, 1, 3, 1, 2, 3}; // clockwise from outside
        mesh.SetVertices(corners, 4);
        mesh.SetIndices(triangles, 12, 0, kPrimitiveTriangles);
        for (int i = 0; i < 80; ++i)
            AddCollider(i);
        SyncTransforms();
    }
    ~SceneQueryTest() override { JobReflectionData::ReleaseAll(); }

    float Number(float limit) { return std::uniform_real_distribution<float>(-limit, limit)(m_Random); }
    Vector3f Point(float limit) { return {Number(limit), Number(limit), Number(limit)}; }
    Quaternionf Rotation() { return Normalize(Quaternionf(Number(1), Number(1), Number(1), 0.5F)); }

    void AddCollider(int number)
    {
        GameObject& gameObject = MakeGameObject("Collider", Point(10));
        gameObject.GetTransform()->SetLocalRotation(Rotation());
        gameObject.SetLayer(uint32_t(number) % 8);
        if (number % 3 == 0)
            Add<Rigidbody>(gameObject).SetIsKinematic(true);
        Collider* collider;
        switch (number % 5)
        {
        case 0:
            collider = &Add<BoxCollider>(gameObject);
            break;
        case 1:
            collider = &Add<SphereCollider>(gameObject);
            break;
        case 2:
            collider = &Add<CapsuleCollider>(gameObject);
            break;
        default:
            auto& meshCollider = Add<MeshCollider>(gameObject);
            meshCollider.SetConvex(number % 5 == 3);
            meshCollider.SetSharedMesh(&mesh);
            collider = &meshCollider;
        }
        if (number % 7 == 0 && collider->HasInside())
            collider->SetIsTrigger(true);
        colliders.push_back(collider);
    }

    bool Counts(const Collider& collider) const
    {
        return kMask.layers >> collider.GetGameObject().GetLayer() & 1 && !collider.GetIsTrigger();
    }

    std::vector<Collider*> colliders;
    Mesh& mesh = *Mesh::Create();
    const uint32_t scene = GetDefaultPhysicsScene();

private:
    std::minstd_rand m_Random;
};

template <class Command>
std::vector<typename Command::Result> RunBatch(std::vector<Command> commands, int32_t maxHits)
{
    const ScriptingClassPtr jobClass = ScriptingSystem::FindGameClass("Game.LastJob");
    const ScriptJobParameters parameters = {JobFence(), ScriptJobParameters::ScheduleMode(1),
                                            JobReflectionData::Create(jobClass, jobClass, {}), nullptr};
    std::vector<typename Command::Result> results(commands.size() * size_t(maxHits));
    ScriptingExceptionPtr exception = nullptr;
    ScheduleBatchQueries(parameters, commands.data(), int32_t(commands.size()), results.data(), 10, maxHits,
                         &exception);
    SyncBatchQueries();
    return results;
}
constexpr QueryParameters kParameters = {int32_t(kMask.layers), false, kMask.triggers, false};
} // namespace

TEST_F(SceneQueryTest, RaysFindWhatEachColliderSays)
{
    std::vector<RaycastCommand> commands;
    std::vector<Hits> expected;
    for (int i = 0; i < 500; ++i)
    {
        const Ray ray(Point(12), NormalizeSafe(Point(1)));
        const float distance = i % 4 == 0 ? INFINITY : 12;
        Hits hits;
        RaycastHit hit;
        for (const Collider* collider : colliders)
            if (Counts(*collider) && SceneQuery::RaycastCollider(*collider, ray, distance, hit))
                hits.emplace(collider->GetInstanceID(), hit.distance);
        ExpectSame(hits, ToMap(SceneQuery::RaycastAll(scene, ray, distance, kMask)));
        EXPECT_EQ(SceneQuery::RaycastTest(scene, ray, distance, kMask), !hits.empty());
        const bool isHit = SceneQuery::Raycast(scene, ray, distance, kMask, hit);
        ASSERT_EQ(isHit, !hits.empty());
        if (isHit)
        {
            EXPECT_NEAR(hit.distance, hits.at(hit.colliderID), 1e-3F);
            EXPECT_LT(Magnitude(hit.point - ray.GetPoint(hit.distance)), 1e-3F);
            EXPECT_LT(Dot(hit.normal, ray.direction), 0);
            for (const auto& [collider, otherDistance] : hits)
                EXPECT_LE(hit.distance, otherDistance + 1e-3F);
        }
        RaycastHit two[2];
        EXPECT_EQ(SceneQuery::RaycastInto(scene, ray, distance, kMask, two),
                  std::min<int32_t>(2, int32_t(hits.size())));
        expected.push_back(hits);
        commands.push_back({ray.origin, ray.direction, scene, distance, kParameters});
    }

    const std::vector<RaycastHit> closest = RunBatch(commands, 1), all = RunBatch(commands, 20);
    for (size_t i = 0; i < commands.size(); ++i)
    {
        Hits hits;
        for (size_t j = i * 20; all[j].colliderID; ++j)
            hits.emplace(all[j].colliderID, all[j].distance);
        ExpectSame(hits, expected[i]);
        float distance = INFINITY;
        for (const auto& [collider, otherDistance] : hits)
            distance = std::min(distance, otherDistance);
        EXPECT_NEAR(closest[i].distance, hits.empty() ? 0 : distance, 1e-3F);
    }
}

TEST_F(SceneQueryTest, SpheresMeetTheEdgesOfMeshes)
{
    Vector3f corners[8];
    for (int i = 0; i < 8; ++i)
        corners[i] = Vector3f(i & 1 ? 0.5F : -0.5F, i & 2 ? 0.5F : -0.5F, i & 4 ? 0.5F : -0.5F);
    const uint16_t triangles[] = {0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                  2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5};
    Mesh& cube = *Mesh::Create();
    cube.SetVertices(corners, 8);
    cube.SetIndices(triangles, 36, 0, kPrimitiveTriangles);
    GameObject& ofTriangles = MakeGameObject("Crate", {100, 0, 0});
    Add<MeshCollider>(ofTriangles).SetSharedMesh(&cube);
    GameObject& box = MakeGameObject("Box", {100, 0, 0});
    box.SetLayer(1);
    Add<BoxCollider>(box);
    for (int i = 0; i < 20000; ++i)
    {
        const Vector3f start = NormalizeSafe(Point(1)) * 4;
        const QueryShape sphere = QueryShape::Sphere(start + Vector3f(100, 0, 0), 0.3F);
        const Vector3f direction = NormalizeSafe(Point(0.7F) - start);
        RaycastHit hit = {}, expected = {};
        SceneQuery::Cast(scene, sphere, direction, 8, {.layers = 1}, hit);
        SceneQuery::Cast(scene, sphere, direction, 8, {.layers = 2}, expected);
        EXPECT_NEAR(hit.distance, expected.distance, 0.01F);
    }
}

/// They have no depth at all.
TEST_F(SceneQueryTest, CratesLearnWhichWayFlatThingsFace)
{
    Add<BoxCollider>(MakeGameObject("Poster", {100, 0, 0})).SetSize({2, 2, 0});
    for (int i = 0; i < 1000; ++i)
    {
        const Vector3f start = NormalizeSafe(Point(1)) * 4, direction = NormalizeSafe(Point(0.7F) - start);
        const QueryShape crate = QueryShape::Box(start + Vector3f(100, 0, 0), {0.5F, 0.5F, 0.5F}, Rotation());
        RaycastHit hit = {};
        ASSERT_TRUE(SceneQuery::Cast(scene, crate, direction, 8, {}, hit));
        ASSERT_LT(Dot(hit.normal, direction), 0);
    }
}

/// Scripts write new Quaternion(0, 90, 0, 0), too.
TEST_F(SceneQueryTest, CratesAreCastWithRotationsOfAnyLength)
{
    Add<BoxCollider>(MakeGameObject("Floor", {100, 0, 0})).SetSize({10, 1, 10});
    const QueryShape turned = QueryShape::Box({100, 2, 0}, {0.5F, 0.5F, 0.5F}, Quaternionf(0, 90, 0, 0));
    RaycastHit hit;
    ASSERT_TRUE(SceneQuery::Cast(scene, turned, {0, -1, 0}, 5, {}, hit));
    EXPECT_NEAR(hit.distance, 1, 0.01F);
}

TEST_F(SceneQueryTest, ShapesFindWhatTheyTouch)
{
    std::vector<OverlapSphereCommand> spheres;
    std::vector<SpherecastCommand> casts;
    std::vector<size_t> overlapCounts;
    std::vector<float> distances;
    for (int i = 0; i < 300; ++i)
    {
        const Vector3f center = Point(10), direction = NormalizeSafe(Point(1));
        const float radius = 0.5F + std::abs(Number(2));
        const QueryShape shapes[] = {QueryShape::Sphere(center, radius),
                                     QueryShape::Capsule(center, center + direction * 2, radius),
                                     QueryShape::Box(center, Vector3f(radius, 1, 1), Rotation())};
        for (const QueryShape& shape : shapes)
        {
            std::set<int32_t> touched;
            for (const Collider* collider : SceneQuery::Overlap(scene, shape, kMask))
                touched.insert(collider->GetInstanceID());
            for (const Collider* collider : colliders)
                if (&shape == &shapes[0] && collider->HasInside() && Counts(*collider))
                {
                    const float distance = Magnitude(collider->ClosestPoint(center) - center);
                    ASSERT_TRUE(std::abs(distance - radius) < 1e-3F ||
                                (distance < radius) == touched.contains(collider->GetInstanceID()));
                }
            EXPECT_EQ(SceneQuery::Check(scene, shape, kMask), !touched.empty());
            Collider* one;
            EXPECT_EQ(SceneQuery::OverlapInto(scene, shape, kMask, {&one, 1}), touched.empty() ? 0 : 1);

            // What is touched from the beginning lies at 0, and does not stop a cast for one hit.
            float closest = INFINITY;
            for (const RaycastHit& hit : SceneQuery::CastAll(scene, shape, direction, 9, kMask))
            {
                EXPECT_EQ(hit.distance == 0, touched.contains(hit.colliderID));
                touched.erase(hit.colliderID);
                if (hit.distance > 0)
                    closest = std::min(closest, hit.distance);
            }
            for (const int32_t missed : touched) // a cast passes the backs of triangles
                EXPECT_FALSE(static_cast<Collider*>(Object::IDToPointer(missed))->HasInside());
            RaycastHit hit = {};
            EXPECT_EQ(SceneQuery::Cast(scene, shape, direction, 9, kMask, hit), closest < INFINITY);
            EXPECT_NEAR(hit.distance, closest < INFINITY ? closest : 0, 1e-3F);
            if (&shape == &shapes[0])
                distances.push_back(hit.distance);
        }
        overlapCounts.push_back(SceneQuery::Overlap(scene, shapes[0], kMask).size());
        spheres.push_back({center, radius, scene, kParameters});
        casts.push_back({center, radius, direction, 9, scene, kParameters});
    }

    const std::vector<ColliderHit> overlaps = RunBatch(spheres, 40);
    const std::vector<RaycastHit> hits = RunBatch(casts, 1);
    for (size_t i = 0; i < spheres.size(); ++i)
    {
        size_t count = 0;
        while (overlaps[i * 40 + count].colliderID)
            ++count;
        EXPECT_EQ(count, overlapCounts[i]);
        EXPECT_NEAR(hits[i].distance, distances[i], 1e-3F);
    }
}

TEST_F(SceneQueryTest, MeshesShowTheirBacksWhenAsked)
{
    GameObject& sail = MakeGameObject("Sail", {100, 0, 0});
    auto& collider = Add<MeshCollider>(sail);
    collider.SetSharedMesh(&mesh);
    RaycastHit hit;
    const Ray fromInside({99.5F, -0.5F, -0.5F}, {-1, 0, 0});
    EXPECT_FALSE(SceneQuery::Raycast(scene, fromInside, 10, {}, hit));
    GetPhysicsManager().SetQueriesHitBackfaces(true);
    EXPECT_TRUE(SceneQuery::Raycast(scene, fromInside, 10, {}, hit));
    EXPECT_NEAR(hit.distance, 0.5F, 1e-4F);
    EXPECT_EQ(hit.faceIndex, 1u); // as the mesh has them
}

TEST_F(SceneQueryTest, BodiesSweepWithAllTheyHave)
{
    GameObject& plough = MakeGameObject("Plough", {100, 0, 0});
    auto& body = Add<Rigidbody>(plough);
    Add<BoxCollider>(plough);
    GameObject& blade = MakeGameObject("Blade", {100, 0, 2});
    Add<SphereCollider>(blade);
    blade.GetTransform()->SetParent(plough.GetTransform());
    auto& near = Add<SphereCollider>(MakeGameObject("Near", {105, 0, 2}));
    auto& far = Add<BoxCollider>(MakeGameObject("Far", {108, 0, 0}));
    RaycastHit hit;
    ASSERT_TRUE(body.SweepTest({1, 0, 0}, 10, kQueryTriggersUseGlobal, hit));
    EXPECT_EQ(hit.colliderID, near.GetInstanceID());
    EXPECT_NEAR(hit.distance, 4, 1e-3F);
    const Hits hits = ToMap(body.SweepTestAll({1, 0, 0}, 10, kQueryTriggersUseGlobal));
    EXPECT_NEAR(hits.at(far.GetInstanceID()), 7, 1e-2F);
    EXPECT_FALSE(body.SweepTest({-1, 0, 0}, 10, kQueryTriggersUseGlobal, hit));
}

/// Short ones that all but lay along -x were turned by up to 25 degrees.
TEST_F(SceneQueryTest, CapsulesReachFromPointToPoint)
{
    for (const Vector3f& point : {Vector3f(-1, 0.01F, 0), Vector3f(-0.01F, 0, 0.001F), Vector3f(-1e-4F, 1e-4F, 0),
                                  Vector3f(-1, 0, 0), Vector3f(2, 1, 0), Vector3f::kZero})
    {
        const QueryShape shape = QueryShape::Capsule(Vector3f::kZero, point, 1);
        const PxVec3 end = shape.pose.transform(PxVec3(shape.geometry.capsule().halfHeight, 0, 0));
        EXPECT_LE((end - ToPx(point)).magnitude(), 1e-6F * Magnitude(point)) << point.x << " " << point.y;
    }
}

TEST_F(SceneQueryTest, HitsTellWhereInThePictureTheyAre)
{
    const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
    const float coordinates[] = {0, 0, 0, 1, 1, 0}; // as the corners
    const uint16_t triangle[] = {0, 1, 2};
    Mesh& picture = *Mesh::Create();
    picture.SetVertices(corners, 3);
    picture.SetUv(0, coordinates, 2, 3);
    picture.SetIndices(triangle, 3, 0, kPrimitiveTriangles);
    GetPhysicsManager().SetQueriesHitBackfaces(true);
    for (const Vector3f& scale : {Vector3f(1, 1, 1), Vector3f(-1, 1, 1), Vector3f(-2, -1, 1)})
    {
        GameObject& wall = MakeGameObject("Wall", {100, 0, 0});
        wall.GetTransform()->SetLocalScale(scale);
        Add<MeshCollider>(wall).SetSharedMesh(&picture);
        RaycastHit hit;
        const Ray ray(Vector3f(100, 0, -1) + Scale(scale, Vector3f(0.2F, 0.5F, 0)), {0, 0, 1});
        ASSERT_TRUE(SceneQuery::Raycast(scene, ray, 10, {}, hit));
        const Vector2f place = CalculateRaycastHitTexCoord(hit.colliderID, hit.textureCoord, hit.faceIndex, 0);
        EXPECT_NEAR(place.x, 0.2F, 1e-4F);
        EXPECT_NEAR(place.y, 0.5F, 1e-4F);
        wall.Deactivate();
    }
}

TEST(SkewedColliderTest, IsFoundWhereItIs)
{
    PhysicsSystem physics;
    GameObject& parent = PhysicsSystem::MakeGameObject("Parent", {5, 0, 0});
    GameObject& object = PhysicsSystem::MakeGameObject("Box", {5, 0, 0});
    auto& box = PhysicsSystem::Add<BoxCollider>(object);
    box.SetSize({0.1F, 0.1F, 0.1F});
    box.SetCenter({1, 0, 0});
    object.GetTransform()->SetParent(parent.GetTransform());
    parent.GetTransform()->SetLocalScale({3, 1, 1});
    object.GetTransform()->SetLocalEulerAngles({0, 0, 45});
    SyncTransforms();
    const Vector3f center = box.GetBounds().GetCenter();
    EXPECT_EQ(box.ClosestPoint(center), center);
}

/// PhysX arranges all colliders anew from time to time, over many steps. Whoever moves then is found all the same.
TEST(MovedColliderTest, IsFoundWhereItRests)
{
    PhysicsSystem physics;
    for (int i = 0; i < 20; ++i)
        PhysicsSystem::Add<BoxCollider>(PhysicsSystem::MakeGameObject("Wall", {float(i) * 3, 0, 10}));
    GameObject& door = PhysicsSystem::MakeGameObject("Door", Vector3f::kZero);
    PhysicsSystem::Add<BoxCollider>(door);
    int missed = 0;
    for (int i = 0; i < 300; ++i)
    {
        const Vector3f place(float(i % 2) * 30, 0, 0);
        door.GetTransform()->SetPosition(place);
        PhysicsSystem::Step(2 + i % 10);
        missed += !SceneQuery::RaycastTest(0, {place + Vector3f(0, 5, 0), -Vector3f::kYAxis}, 10, {});
    }
    EXPECT_EQ(missed, 0);
}

/// Then PhysX gives up its arrangement, and begins anew.
TEST(ManyCollidersTest, AreFoundWhileMoreCome)
{
    constexpr int kCount = 6000;
    PhysicsSystem physics;
    std::mt19937 random(7);
    std::vector<GameObject*> walls;
    const auto isAt = [&](int place) {
        return SceneQuery::RaycastTest(0, {Vector3f(float(place) * 2, 5, 0), -Vector3f::kYAxis}, 10, {});
    };
    for (int i = 0; i < kCount; ++i)
    {
        walls.push_back(&PhysicsSystem::MakeGameObject("Wall", {float(i) * 2, 0, 0}));
        PhysicsSystem::Add<BoxCollider>(*walls.back());
        const size_t other = random() % walls.size();
        if (i % 5 == 0 && walls[other])
            DestroyObjectHighLevel(std::exchange(walls[other], nullptr));
        else if (i % 5 == 1 && walls[other])
            walls[other]->GetTransform()->SetPosition({float(other) * 2, float(random() % 3), 0});
        if (i % 40 == 0)
            PhysicsSystem::Step();
        SyncTransforms();
        for (const size_t place : {other, size_t(i), random() % walls.size()})
            ASSERT_EQ(isAt(int(place)), walls[place] != nullptr) << place << " of " << i;
    }
}
