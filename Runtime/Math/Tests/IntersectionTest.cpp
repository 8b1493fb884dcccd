#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Math/Sphere.h"
#include "Runtime/Math/Vector2f.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace
{
const AABB kUnitBox(Vector3f::kZero, Vector3f::kOne);

struct Random
{
    float operator()(float min, float max) { return std::uniform_real_distribution<float>(min, max)(engine); }
    Vector3f Vector(float size)
    {
        const float x = (*this)(-size, size), y = (*this)(-size, size);
        return Vector3f(x, y, (*this)(-size, size));
    }
    std::mt19937 engine{3};
};
} // namespace

TEST(IntersectionTest, BoxesThatTouch)
{
    const AABB neighbour(Vector3f(2, 0, 0), Vector3f::kOne);
    EXPECT_FALSE(IntersectAABBAABB(kUnitBox, neighbour));
    EXPECT_TRUE(IntersectAABBAABBInclusive(kUnitBox, neighbour));
    MinMaxAABB shared;
    EXPECT_TRUE(IntersectionOfMinMaxAABB(MinMaxAABB(kUnitBox), MinMaxAABB(neighbour), shared));
    EXPECT_EQ(shared, MinMaxAABB(Vector3f(1, -1, -1), Vector3f::kOne));
    EXPECT_TRUE(shared.Contains(Vector3f(1, 1, -1)));
    EXPECT_FALSE(IntersectMinMaxAABB(shared, MinMaxAABB(AABB(Vector3f(0, 2, 0), Vector3f(3, 0.5F, 3)))));
    EXPECT_TRUE(AABB(Vector3f(0.5F, 0, 0), Vector3f(0.5F, 1, 0)).IsInside(kUnitBox));
    EXPECT_FALSE(AABB(Vector3f(0.5F, 0, 0), Vector3f(0.6F, 1, 0)).IsInside(kUnitBox));
}

TEST(IntersectionTest, MovedBoxesHoldTheirMovedCorners)
{
    Random random;
    for (int i = 0; i < 100; ++i)
    {
        const AABB box(random.Vector(5), random.Vector(0.5F) + Vector3f(1, 1, 1));
        const Vector3f position = random.Vector(5);
        const Quaternionf rotation = EulerToQuaternion(random.Vector(4));
        const AABB moved = TransformAABBByPose(box, position, rotation);
        Matrix4x4f matrix;
        matrix.SetTR(position, rotation);
        const AABB corners = TransformMinMaxAABBCorners(MinMaxAABB(box), matrix).ToAABB();
        Vector3f vertices[8];
        box.GetVertices(vertices);
        const AABB points = CalculateBoundsOfTransformedPoints(matrix, vertices, 8);
        for (const AABB& expected : {corners, points})
        {
            EXPECT_TRUE(CompareApproximately(moved.GetCenter(), expected.GetCenter(), 1e-5F));
            EXPECT_TRUE(CompareApproximately(moved.GetExtent(), expected.GetExtent(), 1e-5F));
        }
        EXPECT_TRUE(CompareApproximately(InverseTransformAABBByPose(moved, position, rotation).GetCenter(),
                                         box.GetCenter(), 1e-5F));
    }
}

TEST(IntersectionTest, AllPlaneTestsAgree)
{
    const Plane floor = {Vector3f(0, 1, 0), 1};
    EXPECT_TRUE(IntersectAABBPlaneBounds(AABB(Vector3f(0, -2, 0), Vector3f::kOne), &floor, 1)); // touches it
    EXPECT_FALSE(IntersectAABBPlaneBounds(AABB(Vector3f(0, -2.001F, 0), Vector3f::kOne), &floor, 1));

    Random random;
    Plane planes[7];
    for (Plane& plane : planes)
        plane = {Normalize(random.Vector(1)), random(0, 2)};
    int insideCount = 0;
    for (int i = 0; i < 1000; ++i)
    {
        const int count = i % 8;
        OptimizedPlanes packets[kPacketsFor<7>];
        const int padded = PrepareOptimizedPlanes(planes, count, packets);
        ASSERT_EQ(padded, (count + 3) / 4 * 4);
        const AABB box(random.Vector(4), random.Vector(0.5F) + Vector3f(0.5F, 0.5F, 0.5F));
        const bool isInside = IntersectAABBPlaneBounds(box, planes, count);
        EXPECT_EQ(IntersectAABBPlaneBoundsOptimized(box, packets, padded), isInside);
        EXPECT_EQ(IntersectAABBPlaneBoundsMasked(box, planes, (1U << count) - 1), isInside);
        insideCount += isInside;

        bool isSphereInside = true;
        for (int k = 0; k < count; ++k)
            isSphereInside &= planes[k].GetDistance(box.GetCenter()) + 0.5F >= 0;
        EXPECT_EQ(IntersectSpherePlaneBoundsOptimized(box.GetCenter(), 0.5F, packets, padded), isSphereInside);
    }
    EXPECT_TRUE(insideCount > 200 && insideCount < 800) << insideCount;
}

TEST(IntersectionTest, SpheresMeetMovedBoxes)
{
    EXPECT_FALSE(IntersectAABBSphere(kUnitBox, {Vector3f(3, 0, 0), 2})); // touches it
    EXPECT_TRUE(IntersectAABBSphere(kUnitBox, {Vector3f(3, 0, 0), 2.001F}));

    Random random;
    int metCount = 0;
    for (int i = 0; i < 600; ++i)
    {
        const uint32_t type = i % 3;
        const Vector3f scales[] = {Vector3f::kOne, Vector3f(2, 2, 2), Vector3f(1, 3, 0.5F)};
        Matrix4x4f matrix;
        matrix.SetTRS(random.Vector(2), EulerToQuaternion(random.Vector(4)), scales[type]);
        const AABB box(random.Vector(1), Vector3f(1, 0.5F, 2));
        const Sphere sphere = {random.Vector(4), random(0.5F, 3)};
        // The nearest point, worked out in a space where only the box's place differs.
        const Vector3f toCenter = sphere.center - matrix.MultiplyPoint3(box.GetCenter());
        float square = 0;
        for (int axis = 0; axis < 3; ++axis)
        {
            const float along = Dot(matrix.GetAxis(axis) / scales[type][axis], toCenter);
            const float gap = std::max(std::abs(along) - box.GetExtent()[axis] * scales[type][axis], 0.0F);
            square += gap * gap;
        }
        const float margin = std::sqrt(square) - sphere.radius;
        if (std::abs(margin) < 1e-4F)
            continue;
        EXPECT_EQ(IntersectSphereTransformedBox(box, matrix, type, sphere), margin < 0) << type << " " << margin;
        metCount += margin < 0;
    }
    EXPECT_TRUE(metCount > 100 && metCount < 500) << metCount;

    // Sheared along x. What meets the box is never missed.
    const Matrix4x4f sheared(1, 1, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1);
    for (int i = 0; i < 300; ++i)
    {
        const Vector3f inside = sheared.MultiplyPoint3(random.Vector(1)), away = random.Vector(2);
        EXPECT_TRUE(IntersectSphereTransformedBox(kUnitBox, sheared, 2, {inside + away, Magnitude(away) * 1.001F}));
    }
    EXPECT_FALSE(IntersectSphereTransformedBox(kUnitBox, sheared, 2, {Vector3f(4, 0, 0), 1}));
}

TEST(IntersectionTest, RaysAndLines)
{
    float enter, exit, t;
    EXPECT_TRUE(IntersectRayAABB({Vector3f(0.5F, 0, 0), Vector3f(2, 0, 0)}, kUnitBox, enter, exit));
    EXPECT_EQ(enter, -0.75F);
    EXPECT_EQ(exit, 0.25F);
    EXPECT_FALSE(IntersectRayAABB({Vector3f(2, 0, 0), Vector3f(1, 0, 0)}, kUnitBox, enter));

    const Vector3f a(0, 0, 0), b(1, 0, 0), c(0, 1, 0);
    EXPECT_TRUE(IntersectRayTriangle({Vector3f(0.2F, 0.2F, -3), Vector3f(0, 0, 2)}, a, b, c, t));
    EXPECT_EQ(t, 1.5F);
    EXPECT_TRUE(IntersectRayTriangle({Vector3f(0.2F, 0.2F, 0), Vector3f(0, 0, 2)}, a, b, c, t));  // at its origin
    EXPECT_FALSE(IntersectRayTriangle({Vector3f(0.2F, 0.2F, 0), Vector3f(1, 0, 0)}, a, b, c, t)); // along it
    EXPECT_FALSE(IntersectRayTriangle({Vector3f(0.8F, 0.8F, -3), Vector3f(0, 0, 2)}, a, b, c, t));

    // From inside a box, only the planes ahead count.
    const Plane planes[] = {{Vector3f(1, 0, 0), 1}, {Vector3f(-1, 0, 0), 1}, {Vector3f(0, -1, 0), 3}};
    EXPECT_EQ(IntersectRayPlanesNearest({Vector3f::kZero, Vector3f(1, 1, 0)}, planes, 3, t), 1);
    EXPECT_EQ(t, 1);
    EXPECT_EQ(IntersectRayPlanesNearest({Vector3f::kZero, Vector3f(0, 0, 1)}, planes, 3, t), -1);
    EXPECT_EQ(t, -1);

    Vector3f point;
    EXPECT_TRUE(IntersectSegmentPlane(Vector3f::kZero, Vector3f(2, 2, 0), planes[1], point));
    EXPECT_EQ(point, Vector3f(1, 1, 0));
    EXPECT_FALSE(IntersectSegmentPlane(Vector3f::kZero, Vector3f(0.5F, 2, 0), planes[1], point));

    Vector2f crossing;
    EXPECT_TRUE(IntersectLineSegment2D({0, 0}, {4, 0}, {1, 1}, {1, 2}, crossing)); // the second one has no ends
    EXPECT_EQ(crossing, Vector2f(1, 0));
    EXPECT_FALSE(IntersectLineSegment2D({0, 0}, {4, 0}, {5, 1}, {5, 2}, crossing));
}
