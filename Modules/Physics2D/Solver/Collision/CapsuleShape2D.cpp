#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"

#include <algorithm>
#include <numbers>

void CapsuleShape2D::SetHorizontal(float capsuleRadius, float length, const Vector2f& center, float angle)
{
    const Vector2f half = Rotation2D(angle).Apply(Vector2f(length / 2, 0));
    SetSegment(center - half, center + half, capsuleRadius);
}

void CapsuleShape2D::SetVertical(float capsuleRadius, float length, const Vector2f& center, float angle)
{
    const Vector2f half = Rotation2D(angle).Apply(Vector2f(0, length / 2));
    SetSegment(center - half, center + half, capsuleRadius);
}

void CapsuleShape2D::SetSegment(const Vector2f& a, const Vector2f& b, float capsuleRadius)
{
    vertex1 = a;
    vertex2 = b;
    radius = capsuleRadius;
}

Shape2D* CapsuleShape2D::Clone(BlockAllocator2D& allocator) const
{
    return allocator.New<CapsuleShape2D>(*this);
}

bool CapsuleShape2D::TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const
{
    return TestPointOnSegment(transform.ApplyInverse(worldPoint), vertex1, vertex2, radius);
}

bool CapsuleShape2D::RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                             int32_t childIndex) const
{
    if (TestPoint(transform, input.p1))
        return false;
    const Vector2f w1 = transform.Apply(vertex1);
    const Vector2f w2 = transform.Apply(vertex2);
    const Vector2f axis = w2 - w1;

    // From beside the axis, one of the straight sides may be in the way.
    const float side = Cross(axis, w1 - input.p1);
    if (radius * radius * SqrMagnitude(axis) < side * side)
    {
        const Vector2f offset = radius / Magnitude(axis) * RightNormal(axis);
        if (side >= 0 ? TestSegment(output, input, w1 + offset, w2 + offset)
                      : TestSegment(output, input, w2 - offset, w1 - offset))
            return true;
    }

    const Vector2f d = input.p2 - input.p1;
    const float lengthSquared = SqrMagnitude(d);
    if (lengthSquared < kSolverEpsilon)
        return false;
    bool isHit = false; // caps of short capsules overlap: the ray may get into the farther one first
    float nearest = input.maxFraction * lengthSquared;
    for (const Vector2f& cap : {w1, w2})
    {
        const Vector2f s = input.p1 - cap;
        const float b = std::max(SqrMagnitude(s) - radius * radius, 0.0F);
        const float c = Dot(s, d);
        const float discriminant = c * c - lengthSquared * b;
        if (discriminant < 0)
            continue;
        const float a = -(c + __builtin_sqrtf(discriminant));
        if (!(a >= 0 && a <= nearest))
            continue;
        isHit = true;
        nearest = a;
        output.fraction = a / lengthSquared;
        output.normal = ToDirection(s + output.fraction * d);
    }
    return isHit;
}

AABB2D CapsuleShape2D::ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const
{
    return ComputeSegmentAABB(transform, vertex1, vertex2, radius);
}

MassData2D CapsuleShape2D::ComputeMass(float density) const
{
    const float length = Magnitude(vertex2 - vertex1);
    const float radiusSquared = radius * radius;
    const float circleArea = std::numbers::pi_v<float> * radiusSquared;
    const float boxArea = 2 * radius * length;
    MassData2D data;
    data.area = circleArea + boxArea;
    data.mass = density * circleArea + density * boxArea;
    data.center = 0.5F * (vertex1 + vertex2);
    data.I = data.mass * SqrMagnitude(data.center) +
             density * circleArea * (0.25F * length * length + 0.5F * radiusSquared) +
             density * boxArea * (radiusSquared + length * length) / 12;
    return data;
}
