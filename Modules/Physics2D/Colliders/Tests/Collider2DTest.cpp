#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CapsuleCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositePaths2D.h"
#include "Modules/Physics2D/Colliders/CustomCollider2D.h"
#include "Modules/Physics2D/Colliders/EdgeCollider2D.h"
#include "Modules/Physics2D/Colliders/PolygonCollider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/Queries/ContactQuery2D.h"
#include "Modules/Physics2D/Queries/SceneQuery2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Physics2DSystem.h"

#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <numbers>
#include <random>

struct Collider2DTest : testing::Test, Physics2DSystem
{
    static GameObject& MakeChild(GameObject& parent, const Vector3f& position)
    {
        GameObject& child = MakeGameObject("Child", position);
        child.GetTransform()->SetParent(parent.GetTransform());
        return child;
    }
    static int32_t CountShapes(const Collider2D& collider)
    {
        CompositeCollider2D::MergeChanged();
        return int32_t(collider.GetShapes().size());
    }
    template <class Shape>
    static const Shape& GetShape(const Collider2D& collider, size_t index = 0)
    {
        return static_cast<const Shape&>(*collider.GetShapes()[index]->shape);
    }
};

TEST_F(Collider2DTest, CapsulesHaveRoundEnds)
{
    struct Case
    {
        Vector2f size;
        CapsuleDirection2D direction;
        float radius;
        Vector2f end;
    };
    const Case cases[] = {
        {{0.5F, 1}, kVerticalCapsule, 0.25F, {0, 0.25F}},
        {{1, 1}, kVerticalCapsule, 0.5F, {0, -0.00245F}},
        {{2, 1}, kVerticalCapsule, 1, {0, 0.00005F}},
        {{1, 3}, kHorizontalCapsule, 1.5F, {0.00005F, 0}},
    };
    auto& capsule = Add<CapsuleCollider2D>(MakeGameObject("Capsule", {5, 5, 0}));
    capsule.GetTransform().SetPosition({});
    for (const Case& c : cases)
    {
        capsule.SetSize({7, 7});
        capsule.SetSize(c.size);
        capsule.SetDirection(c.direction);
        const auto& shape = GetShape<CapsuleShape2D>(capsule);
        EXPECT_FLOAT_EQ(shape.radius, c.radius);
        EXPECT_NEAR(shape.vertex2.x, c.end.x, 1e-6F);
        EXPECT_NEAR(shape.vertex2.y, c.end.y, 1e-6F);
    }
    capsule.SetSize({0.004F, 1});
    capsule.SetDirection(kVerticalCapsule);
    EXPECT_EQ(CountShapes(capsule), 0);
    EXPECT_EQ(capsule.GetErrorState(), Collider2D::kNoShape);
}

TEST_F(Collider2DTest, PolygonsAreCutIntoConvexPieces)
{
    auto& polygon = Add<PolygonCollider2D>(MakeGameObject("Polygon", {}));
    const auto setPaths = [&](const PathList2D& paths)
    { polygon.Edit([&](Polygon2D& edited) { edited.GetPaths() = paths; }); };
    const auto getArea = [&]
    {
        float area = 0;
        for (const PhysicsFixture2D* shape : polygon.GetShapes())
            area += shape->shape->ComputeMass(1).area;
        return area;
    };
    const Path2D square = {{0, 0}, {4, 0}, {4, 4}, {0, 4}}, hole = {{1, 1}, {3, 1}, {3, 3}, {1, 3}};
    const Path2D corner = {{0, 0}, {4, 0}, {4, 1}, {1, 1}, {1, 4}, {0, 4}};
    const Path2D squareWithPoint = {{0, 0}, {2, 0}, {4, 0}, {4, 4}, {0, 4}};
    const Path2D tangle = {{4, 5}, {3, 1}, {3, 4}, {3, 0}, {2, 3}, {4, 1}, {0, 3}};
    for (const bool useDelaunay : {false, true})
    {
        SCOPED_TRACE(useDelaunay);
        polygon.SetUseDelaunayMesh(useDelaunay);
        setPaths({square});
        EXPECT_EQ(CountShapes(polygon), 1);
        setPaths({squareWithPoint});
        EXPECT_EQ(GetShape<PolygonShape2D>(polygon).count, 4);
        setPaths({corner});
        EXPECT_GE(CountShapes(polygon), 2);
        EXPECT_NEAR(getArea(), 7, 0.2F);
        setPaths({square, hole});
        EXPECT_NEAR(getArea(), 12, 0.6F);
        EXPECT_FALSE(polygon.OverlapPoint({2, 2}));
        setPaths({tangle});
        EXPECT_GE(CountShapes(polygon), 3);
    }
    setPaths({{{0, 0}, {1, 0}}, square});
    EXPECT_EQ(CountShapes(polygon), 0);
    EXPECT_EQ(polygon.GetErrorState(), Collider2D::kNoShape);
}

TEST_F(Collider2DTest, WhoShrinksToNothingComesBack)
{
    GameObject& balloon = MakeGameObject("Balloon", {});
    auto& polygon = Add<PolygonCollider2D>(balloon);
    polygon.CreatePrimitive(6, Vector2f::kOne, Vector2f::kZero, true);
    for (const float scale : {0.0F, 1.0F, 0.0001F, 1.0F})
    {
        balloon.GetTransform()->SetLocalScale({scale, 1, 1});
        GetPhysics2DManager()->SyncTransforms();
        EXPECT_EQ(CountShapes(polygon), int32_t(scale));
    }
}

TEST_F(Collider2DTest, EdgesDropPointsThatAreTooClose)
{
    auto& edge = Add<EdgeCollider2D>(MakeGameObject("Edge", {}));
    EXPECT_TRUE(edge.SetPoints(std::array{Vector2f(0, 0), Vector2f(0.005F, 0), Vector2f(1, 0)}));
    EXPECT_EQ(GetShape<ChainShape2D>(edge).GetVertexCount(), 2);
    edge.SetOffset({0, 1});
    edge.SetAdjacentStart({{-1, 0}, true});
    EXPECT_TRUE(GetShape<ChainShape2D>(edge).hasPrevVertex);
    EXPECT_EQ(GetShape<ChainShape2D>(edge).prevVertex, Vector2f(-1, 1));
    EXPECT_FALSE(edge.SetPoints(std::array{Vector2f(0, 0)}));
    EXPECT_TRUE(edge.SetPoints(std::array{Vector2f(0, 0), Vector2f(0.001F, 0)}));
    EXPECT_EQ(CountShapes(edge), 0);
}

TEST_F(Collider2DTest, DensityCountsAsSoonAsTheBodyAddsUpItsMass)
{
    GameObject& ball = MakeGameObject("Ball", {});
    auto& body = Add<Rigidbody2D>(ball);
    auto& circle = Add<CircleCollider2D>(ball);
    body.SetUseAutoMass(true);
    circle.SetDensity(5);
    const float mass = body.GetMass(), inertia = body.GetInertia();
    body.SetUseAutoMass(false);
    circle.SetEnabled(false);
    circle.SetEnabled(true);
    body.SetUseAutoMass(true);
    EXPECT_FLOAT_EQ(body.GetMass(), mass);
    EXPECT_FLOAT_EQ(body.GetInertia(), inertia);
}

TEST_F(Collider2DTest, BodiesTakeTheirMaterialAlong)
{
    GameObject& ball = MakeGameObject("Ball", {});
    auto& body = Add<Rigidbody2D>(ball);
    auto& circle = Add<CircleCollider2D>(ball);
    const float friction = circle.GetFriction();
    auto* ice = MakeObject<PhysicsMaterial2D>();
    ice->SetFriction(0.01F);
    body.SetMaterial(ice);
    EXPECT_FLOAT_EQ(circle.GetFriction(), 0.01F);
    DestroyObjectImmediate(&body);
    EXPECT_FLOAT_EQ(circle.GetFriction(), friction);
}

TEST_F(Collider2DTest, CustomShapesKeepTheirPlaces)
{
    using Shape = PhysicsShape;
    GameObject& object = MakeGameObject("Custom", {});
    auto& body = Add<Rigidbody2D>(object);
    body.SetUseAutoMass(true);
    auto& custom = Add<CustomCollider2D>(object);
    const Vector2f vertices[] = {{0, 0}, {1, 0}, {2, 0}, {2, 1}, {5, 0}, {5, 1}, {6, 1}, {9, 9}};
    const Shape shapes[] = {
        {.m_ShapeType = Shape::kCircle, .m_Radius = 1, .m_VertexCount = 1},
        {.m_ShapeType = Shape::kPolygon, .m_VertexStartIndex = 1, .m_VertexCount = 3},
        {.m_ShapeType = Shape::kEdges, .m_VertexStartIndex = 4, .m_VertexCount = 3},
        {.m_ShapeType = Shape::kCircle, .m_Radius = 2, .m_VertexStartIndex = 7, .m_VertexCount = 1}};
    const PhysicsShapeGroup2D group(shapes, vertices);
    EXPECT_EQ(group.FindInvalidShape(), -1);
    custom.SetCustomShapes(group);
    ASSERT_EQ(CountShapes(custom), 4);
    const PhysicsFixture2D* first = custom.GetShapes()[0];
    const float mass = body.GetMass();

    Shape larger[] = {{.m_ShapeType = Shape::kCircle, .m_Radius = 3, .m_VertexCount = 1}};
    custom.SetCustomShape(0, PhysicsShapeGroup2D(larger, {vertices, 1}), 0);
    EXPECT_EQ(custom.GetShapes()[0], first);
    EXPECT_EQ(first->shape->radius, 3);
    EXPECT_FLOAT_EQ(body.GetMass(), mass + 8 * std::numbers::pi_v<float>);
    custom.SetCustomShape(1, PhysicsShapeGroup2D(larger, {vertices, 1}), 0);
    EXPECT_EQ(custom.GetCustomShapes().m_Vertices.size(), 6);
    EXPECT_EQ(custom.GetCustomShapes().m_Shapes[3].m_VertexStartIndex, 5);
    EXPECT_EQ(custom.GetShapes()[1]->shape->type, Shape2D::kCircle);
    custom.RemoveCustomShapes(1, 2);
    ASSERT_EQ(CountShapes(custom), 2);
    EXPECT_EQ(custom.GetShapes()[1]->shape->radius, 2);
    EXPECT_EQ(custom.GetCustomShapes().FindInvalidShape(), -1);
}

TEST_F(Collider2DTest, WhatSleepsFallsOnceTheGroundNoLongerHoldsIt)
{
    auto& ground = Add<BoxCollider2D>(MakeGameObject("Ground", {0, -0.5F, 0}));
    GameObject& ball = MakeGameObject("Ball", {0, 0.6F, 0});
    Add<CircleCollider2D>(ball);
    auto& body = Add<Rigidbody2D>(ball);
    Step(100);
    ASSERT_TRUE(body.IsSleeping());
    ground.SetForceSendLayers(0);
    Step(20);
    EXPECT_LT(body.GetPosition().y, 0);
}

TEST_F(Collider2DTest, FistsHitWhoHasNotMovedForAWhile)
{
    GameObject& boxer = MakeGameObject("Boxer", Vector3f::kZero);
    auto& body = Add<Rigidbody2D>(boxer);
    Add<BoxCollider2D>(boxer);
    GameObject& other = MakeGameObject("Other", {2, 0, 0});
    Add<Rigidbody2D>(other).SetGravityScale(0);
    auto& chin = Add<BoxCollider2D>(other);
    body.SetGravityScale(0);
    auto& fist = Add<BoxCollider2D>(MakeChild(boxer, {1, 0, 0}));
    fist.SetIsTrigger(true);
    fist.GetGameObject().SetActive(false);
    Step(100);
    ASSERT_TRUE(body.IsSleeping());
    fist.GetGameObject().SetActive(true);
    Step();
    EXPECT_TRUE(IsTouching(fist, chin));

    boxer.SetActive(false);
    body.SetSleepMode(kStartAsleep2D);
    boxer.SetActive(true);
    EXPECT_TRUE(body.IsSleeping()); // its own colliders don't count
}

// --- Composites ---

TEST_F(Collider2DTest, CompositesMergeWhatTouches)
{
    GameObject& quay = MakeGameObject("Quay", {10, 0, 0});
    Add<Rigidbody2D>(quay).SetBodyType(kStaticRigidbody);
    BoxCollider2D* boxes[5];
    for (int i = 0; i < 5; ++i)
    {
        boxes[i] = &Add<BoxCollider2D>(MakeChild(quay, {10 + float(i), 0, 0}));
        boxes[i]->SetUsedByComposite(true);
    }
    auto& composite = Add<CompositeCollider2D>(quay);
    EXPECT_EQ(composite.GetPaths().size(), 1);
    EXPECT_EQ(CountShapes(composite), 1);
    EXPECT_EQ(CountShapes(*boxes[0]), 0);
    EXPECT_NEAR(composite.GetBounds().m_Extent.x, 2.5F, 0.01F);
    for (const float distance : {2.0F, 1.0F})
    {
        for (int i = 0; i < 5; ++i)
            boxes[i]->GetTransform().SetPosition({10 + distance * float(i), 0, 0});
        GetPhysics2DManager()->SyncTransforms();
        EXPECT_EQ(composite.GetPaths().size(), distance > 1 ? 5 : 1);
    }

    composite.SetEnabled(false);
    EXPECT_EQ(CountShapes(composite), 0);
    composite.SetEnabled(true);
    EXPECT_EQ(CountShapes(composite), 1);

    boxes[2]->SetEnabled(false);
    EXPECT_EQ(composite.GetPaths().size(), 2);
    boxes[2]->SetEnabled(true);
    boxes[4]->GetTransform().SetPosition({20, 0, 0});
    GetPhysics2DManager()->SyncTransforms();
    EXPECT_EQ(composite.GetPaths().size(), 2);
    boxes[4]->SetUsedByComposite(false);
    EXPECT_EQ(composite.GetPaths().size(), 1);
    EXPECT_EQ(CountShapes(*boxes[4]), 1);

    composite.SetGeometryType(kCompositePolygons);
    EXPECT_TRUE(composite.OverlapPoint({11, 0}));
    composite.SetGenerationType(kGenerateManually);
    boxes[3]->SetEnabled(false);
    EXPECT_TRUE(composite.OverlapPoint({13, 0}));
    composite.SetIsTrigger(true);
    EXPECT_TRUE(composite.OverlapPoint({13, 0}));
    composite.GenerateGeometry();
    EXPECT_FALSE(composite.OverlapPoint({13, 0}));

    DestroyObjectImmediate(&composite);
    EXPECT_EQ(CountShapes(*boxes[0]), 1);
}

TEST(CompositePaths2DTest, LostPathsLeaveOthersTheirOutline)
{
    const IntPathList2D near = {{{0, 0}, {9, 0}, {9, 9}}}, lost = {{{0, 0}, {int64_t(1) << 62, 0}, {9, 9}}};
    const IntPathList2D* const lists[] = {&near, &lost};
    EXPECT_EQ(UniteIntPaths(lists, kFillNonZero).size(), 1);
}

/// Only where there may be gaps or slivers, outlines are drawn anew.
TEST(CompositePaths2DTest, SlantedPathsKeepTheirCorners)
{
    const PathList2D slope = {{{0, 0}, {4, 2}, {3, 2.5F}, {-1, 0.5F}}};
    IntPathList2D paths = ToIntPaths(slope, Matrix4x4f::identity, Vector2f::kZero);
    SimplifyIntPaths(paths, kCompositeOffsetDistance, kCompositeVertexDistance);
    PathList2D simplified;
    ToPaths(paths, Vector2f::kZero, simplified);
    ASSERT_EQ(simplified.size(), 1u);
    for (const Vector2f& corner : slope[0])
        EXPECT_TRUE(contains(simplified[0], corner)) << corner.x;
}

/// A level may lose many parts in one frame: it merges the others once, but nobody sees the old shapes.
TEST_F(Collider2DTest, CompositesMergeWhenSomebodyLooks)
{
    GameObject& quay = MakeGameObject("Quay", {});
    auto& body = Add<Rigidbody2D>(quay);
    body.SetBodyType(kStaticRigidbody);
    body.SetUseAutoMass(true);
    auto& composite = Add<CompositeCollider2D>(quay);
    composite.SetGeometryType(kCompositePolygons);
    const auto addStone = [&](float x)
    {
        auto& stone = Add<BoxCollider2D>(MakeChild(quay, {x, 0, 0}));
        stone.SetUsedByComposite(true);
        return &stone;
    };
    const std::function<float()> questions[] = {
        [&] { return 2 * composite.GetBounds().m_Extent.x; }, [&] { return float(composite.GetPaths().size()); },
        [&]
        {
            const SceneQuery2D query(composite.GetPhysicsScene(), {});
            return float(query.OverlapPoint({0, 0}).size() + query.OverlapPoint({2, 0}).size());
        },
        [&]
        {
            body.SetBodyType(kDynamicRigidbody);
            const float mass = body.GetMass();
            body.SetBodyType(kStaticRigidbody);
            return mass;
        }};
    addStone(0);
    for (const auto& ask : questions)
    {
        BoxCollider2D* const stones[] = {addStone(2), addStone(4), addStone(6)};
        const float before = ask();
        const PhysicsFixture2D* shape = composite.GetShapes()[0];
        for (BoxCollider2D* stone : stones)
            DestroyObjectImmediate(&stone->GetGameObject());
        EXPECT_EQ(composite.GetShapes()[0], shape) << "it has merged although nobody has looked";
        EXPECT_GT(before, 1.5F);
        EXPECT_NEAR(ask(), 1, 0.02F);
    }
}

/// Levels change in one place at a time. Nobody feels it elsewhere.
TEST_F(Collider2DTest, CompositesKeepWhatHasNotChanged)
{
    for (const CompositeGeometryType geometry : {kCompositeOutlines, kCompositePolygons})
    {
        SCOPED_TRACE(geometry);
        GameObject& quay = MakeGameObject("Quay", {});
        Add<Rigidbody2D>(quay).SetBodyType(kStaticRigidbody);
        auto& composite = Add<CompositeCollider2D>(quay);
        composite.SetGeometryType(geometry);
        for (const float x : {0.0F, 3.0F, 6.0F})
            Add<BoxCollider2D>(MakeChild(quay, {x, 0, 0})).SetUsedByComposite(true);
        for (const Path2D& path : composite.GetPaths())
            for (const Vector2f& corner : path)
                EXPECT_FLOAT_EQ(std::abs(corner.y), 0.5F);

        GameObject& crate = MakeGameObject("Crate", {0, 1.1F, 0});
        Add<BoxCollider2D>(crate);
        auto& body = Add<Rigidbody2D>(crate);
        Step(100);
        ASSERT_TRUE(body.IsSleeping());
        const auto digAt = [&](uint32_t stone)
        {
            DestroyObjectImmediate(&quay.GetTransform()->GetChild(stone).GetGameObject());
            Step(20);
        };
        digAt(2);
        EXPECT_TRUE(body.IsSleeping());
        EXPECT_EQ(CountShapes(composite), 2);
        digAt(0);
        EXPECT_LT(body.GetPosition().y, 0.5F);
        EXPECT_EQ(CountShapes(composite), 1);
        DestroyObjectImmediate(&quay);
        DestroyObjectImmediate(&crate);
    }
}

/// Whatever has happened to a level, it must have the shapes that a copy of it gets.
TEST_F(Collider2DTest, AnyRoadLeadsToTheSameShapes)
{
    constexpr int kObjectCount = 12, kStepCount = 600;
    std::mt19937 random(5);
    const auto choose = [&](int count) { return int(random() % uint32_t(count)); };
    const auto coordinate = [&] { return float(choose(9)) - 4; };

    GameObject& root = MakeGameObject("Root", {});
    dynamic_array<GameObject*> objects = {&root};
    dynamic_array<Collider2D*> colliders;
    for (int i = 1; i < kObjectCount; ++i)
    {
        objects.push_back(&MakeChild(*objects[choose(i)], {coordinate(), coordinate(), 0}));
        colliders.push_back(i % 3 == 0 ? static_cast<Collider2D*>(&Add<CircleCollider2D>(*objects[i]))
                                       : &Add<BoxCollider2D>(*objects[i]));
    }
    const auto change = [&](GameObject& object, Collider2D& collider)
    {
        Transform& transform = *object.GetTransform();
        switch (choose(9))
        {
        case 0:
            return object.SetActive(choose(4) != 0);
        case 1:
            return collider.SetEnabled(!collider.GetEnabled());
        case 2:
            return transform.SetPosition({coordinate(), coordinate(), 0});
        case 3:
            return transform.SetLocalScale({1 + float(choose(2)), choose(4) ? 1.0F : -1.0F, 1});
        case 4:
            return transform.SetLocalRotation(WithAngle2D(Quaternionf::kIdentity, float(choose(7))));
        case 5:
            if (GameObject& parent = *objects[choose(kObjectCount)]; &object != &root)
                transform.SetParent(parent.GetTransform()); // refused when it is below
            return;
        case 6:
            if (!object.GetComponent<Rigidbody2D>())
                Add<Rigidbody2D>(object).SetBodyType(kKinematicRigidbody);
            else if (!object.GetComponent<CompositeCollider2D>())
                Add<CompositeCollider2D>(object);
            else
                DestroyObjectImmediate(object.GetComponent<CompositeCollider2D>());
            return;
        case 7:
            if (collider.IsCompositeCapable())
                collider.SetUsedByComposite(!collider.GetUsedByComposite());
            return;
        default:
            if (Component* body = object.GetComponent<Rigidbody2D>();
                body && !object.GetComponent<CompositeCollider2D>())
                DestroyObjectImmediate(body);
        }
    };
    struct Level
    {
        explicit Level(const GameObject& level) { Visit(*level.GetTransform()); }
        void Visit(const Transform& transform)
        {
            const GameObject& object = transform.GetGameObject();
            for (const Collider2D& collider : object.GetComponents<Collider2D>())
                Add(collider);
            for (const Transform& child : transform.GetChildren())
                Visit(child);
        }
        void Add(const Collider2D& collider)
        {
            const PhysicsBody2D* body = collider.GetShapeBody();
            shapes += core::Format("%s: %d shapes%s\n", collider.GetType().className, CountShapes(collider),
                                   body && body->rigidbody ? " on a body" : "")
                          .c_str();
            const AABB box = collider.GetBounds();
            for (const float value : {box.m_Center.x, box.m_Center.y, box.m_Extent.x, box.m_Extent.y})
                bounds.push_back(value);
        }
        std::string shapes;
        std::vector<float> bounds;
    };

    for (int step = 0; step < kStepCount; ++step)
    {
        const int index = 1 + choose(kObjectCount - 1);
        change(*objects[index], *colliders[index - 1]);
        GetPhysics2DManager()->SyncTransforms();
        if (step % 3 != 0)
            continue;
        auto& copy = *CloneObject(root);
        const Level original(root), other(copy);
        ASSERT_EQ(original.shapes, other.shapes) << "after step " << step;
        ASSERT_THAT(other.bounds, testing::Pointwise(testing::FloatNear(0.01F), original.bounds));
        DestroyObjectImmediate(&copy);
    }
}
