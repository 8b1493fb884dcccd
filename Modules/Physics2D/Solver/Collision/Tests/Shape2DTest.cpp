#include "Modules/Physics2D/Solver/Collision/Tests/NaiveShape.h"

#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <gtest/gtest.h>

#include <cmath>

static constexpr float kSkin = 0.01F;

/// The radius of a shape's inside. For thin shapes, that is all but the skin, and for single edges it is their points.
static double GetSolidRadius(const Shape2D& shape)
{
    return shape.type == Shape2D::kCircle || shape.type == Shape2D::kCapsule ? shape.radius : shape.radius - kSkin;
}

TEST(Shape2D, PointsRaysAndBoxesAgreeWithTheOutline)
{
    RandomShapes random;
    for (int round = 0; round < 20000; ++round)
    {
        const int kind = round % RandomShapes::kKindCount;
        const std::unique_ptr<Shape2D> shape = random.Make(kind);
        if (kind == Shape2D::kCapsule) // some are almost round
        {
            auto& capsule = static_cast<CapsuleShape2D&>(*shape);
            capsule.vertex2 = capsule.vertex1 + random.Get(0.01F, 1) * (capsule.vertex2 - capsule.vertex1);
        }
        const Transform2D transform = random.GetTransform(2);
        const NaiveShape naive(*shape, transform);
        const auto getGap = [&](const Vector2f& p)
        { return std::abs(naive.GetWayTo(NaiveShape::ToPoint(p))) - GetSolidRadius(*shape); };

        const Vector2f p1 = random.GetPoint(5), p2 = random.GetPoint(5);
        const bool isThin = kind == Shape2D::kEdge || kind == Shape2D::kChain;
        if (const double gap = getGap(p1); std::abs(gap) > 1e-4 && !isThin)
        {
            ASSERT_EQ(shape->TestPoint(transform, p1), gap < 0) << "kind " << kind << ", gap " << gap;
        }

        const AABB2D box = shape->ComputeAABB(transform, 0, true);
        ASSERT_TRUE(getGap(p1) > -1e-4 || box.Contains({p1, p1}));

        // The first point of the ray that is inside.
        constexpr int kSteps = 200;
        int first = 0;
        while (first <= kSteps && getGap(p1 + float(first) / kSteps * (p2 - p1)) > 0)
            ++first;
        RayCastOutput2D hit;
        const bool isHit = shape->RayCast(hit, {p1, p2, 1}, transform, 0);
        if (isThin && !isHit)
            continue; // the steps above pass through thin ones, too
        if (first == 0)
        {
            ASSERT_FALSE(isHit) << "kind " << kind;
        }
        else if (first <= kSteps)
        {
            ASSERT_TRUE(isHit) << "kind " << kind;
            ASSERT_NEAR(hit.fraction, float(first) / kSteps, 1.01F / kSteps) << "kind " << kind;
        }
        if (isHit)
        {
            const Vector2f point = p1 + hit.fraction * (p2 - p1);
            ASSERT_NEAR(getGap(point), 0, 1e-3) << "kind " << kind;
            ASSERT_NEAR(Magnitude(hit.normal), 1, 1e-3);
            ASSERT_LE(Dot(hit.normal, p2 - p1), 1e-4);
            ASSERT_GT(getGap(point + 0.01F * hit.normal), 0.005);
        }
    }
}

TEST(Shape2D, MassIsThatOfTheArea)
{
    RandomShapes random;
    for (const int kind : {Shape2D::kCircle, Shape2D::kPolygon, Shape2D::kCapsule})
    {
        SCOPED_TRACE(kind);
        const std::unique_ptr<Shape2D> shape = random.Make(kind);
        const NaiveShape naive(*shape, Transform2D());
        constexpr double kCell = 0.01;
        double area = 0, inertia = 0;
        NaiveShape::Point center = 0;
        for (double x = -4; x < 4; x += kCell)
            for (double y = -4; y < 4; y += kCell)
            {
                if (std::abs(naive.GetWayTo(NaiveShape::Point(x, y))) > std::max(GetSolidRadius(*shape), 0.0))
                    continue;
                area += kCell * kCell;
                center += kCell * kCell * NaiveShape::Point(x, y);
                inertia += kCell * kCell * (x * x + y * y);
            }
        const MassData2D mass = shape->ComputeMass(3);
        EXPECT_NEAR(mass.area, area, 0.02 * area);
        EXPECT_NEAR(mass.mass, 3 * area, 0.06 * area);
        EXPECT_NEAR(mass.center.x, center.real() / area, 0.02);
        EXPECT_NEAR(mass.center.y, center.imag() / area, 0.02);
        const double tolerance = kind == Shape2D::kCapsule ? 0.3 : 0.03; // its straight part counts as flatter
        EXPECT_NEAR(mass.I, 3 * inertia, 3 * tolerance * inertia);
    }
}

TEST(PolygonShape2D, HullOfAnyPoints)
{
    const auto getVertices = [](std::vector<Vector2f> points)
    {
        PolygonShape2D polygon;
        polygon.Set(points.data(), int32_t(points.size()));
        return std::vector<Vector2f>(polygon.vertices, polygon.vertices + polygon.count);
    };
    using V = Vector2f;
    const std::vector<V> unitBox = {V(-1, -1), V(1, -1), V(1, 1), V(-1, 1)};
    EXPECT_EQ(getVertices({V(0, 0), V(1, 0)}), unitBox);
    EXPECT_EQ(getVertices({V(0, 0), V(1, 0), V(2, 0)}), unitBox);
    EXPECT_EQ(getVertices({V(0, 0), V(0.002F, 0), V(0, 0.002F)}), unitBox);
    // Clockwise, with a point on each edge.
    EXPECT_EQ(getVertices({V(0, 0), V(0, 1), V(0, 2), V(1, 2), V(2, 2), V(2, 1), V(2, 0), V(1, 0)}),
              (std::vector<V>{V(2, 0), V(2, 2), V(0, 2), V(0, 0)}));
    // Hardly off the straight line.
    EXPECT_EQ(getVertices({V(0, 0), V(5, -0.00001F), V(10, 0), V(10, 5)}),
              (std::vector<V>{V(10, 0), V(10, 5), V(0, 0)}));
    // Points that rounding keeps from closing, or from being a polygon at all.
    std::mt19937 random(3);
    for (int round = 0; round < 300000; ++round)
    {
        std::vector<V> points(3 + random() % 6);
        const float base = float(random() % 1000) / 100;
        for (V& point : points)
            point = V(base + float(random() % 100) * 0.003F, base + float(random() % 3) * 1e-6F);
        const std::vector<V> vertices = getVertices(points);
        ASSERT_GE(vertices.size(), 3U);
        ASSERT_LE(vertices.size(), 8U);
    }
}

TEST(ChainShape2D, EdgesKnowTheirNeighbours)
{
    using V = Vector2f;
    const V square[] = {V(0, 0), V(1, 0), V(1, 1), V(0, 1)};
    ChainShape2D loop;
    loop.CreateLoop(square, 2);
    EXPECT_EQ(loop.GetChildCount(), 0);
    loop.CreateLoop(square, 4);
    ASSERT_EQ(loop.GetChildCount(), 4);
    for (int32_t i = 0; i < 4; ++i)
    {
        const EdgeShape2D edge = loop.GetChildEdge(i);
        EXPECT_TRUE(edge.hasVertex0 && edge.hasVertex3);
        EXPECT_EQ(edge.vertex0, square[(i + 3) % 4]);
        EXPECT_EQ(edge.vertex3, square[(i + 2) % 4]);
    }

    const V sharpTurn[] = {V(0, 0), V(1, 0), V(0.5F, 0.1F)};
    ChainShape2D open;
    open.CreateChain(sharpTurn, 3);
    EXPECT_FALSE(open.GetChildEdge(0).hasVertex0);
    EXPECT_FALSE(open.GetChildEdge(0).hasVertex3);
    open.SetPrevVertex(V(-1, 0));
    EXPECT_TRUE(open.GetChildEdge(0).hasVertex0);
}

TEST(Shape2D, RadiusForScriptsIsWithoutSkin)
{
    PolygonShape2D box;
    EXPECT_FLOAT_EQ(box.GetBoundsRadius(), 0.01F);
    box.radius = 0.03F;
    EXPECT_FLOAT_EQ(box.GetBoundsRadius(), 0.02F);
    EXPECT_FLOAT_EQ(CircleShape2D(0.03F).GetBoundsRadius(), 0.03F);
}
