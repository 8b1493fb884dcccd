#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"

#include <numbers>

Shape2D* CircleShape2D::Clone(BlockAllocator2D& allocator) const
{
    return allocator.New<CircleShape2D>(*this);
}

bool CircleShape2D::TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const
{
    return SqrMagnitude(worldPoint - transform.Apply(center)) <= radius * radius;
}

bool CircleShape2D::RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                            int32_t childIndex) const
{
    const Vector2f s = input.p1 - transform.Apply(center);
    const Vector2f d = input.p2 - input.p1;
    const float lengthSquared = SqrMagnitude(d);
    if (lengthSquared < kSolverEpsilon)
        return false;
    const float c = Dot(s, d);
    const float discriminant = c * c - lengthSquared * (SqrMagnitude(s) - radius * radius);
    if (discriminant < 0)
        return false;
    const float a = -(c + __builtin_sqrtf(discriminant));
    if (!(a >= 0 && a <= input.maxFraction * lengthSquared))
        return false;
    output.fraction = a / lengthSquared;
    output.normal = ToDirection(s + output.fraction * d);
    return true;
}

AABB2D CircleShape2D::ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const
{
    return ComputeSegmentAABB(transform, center, center, radius);
}

MassData2D CircleShape2D::ComputeMass(float density) const
{
    MassData2D data;
    data.area = std::numbers::pi_v<float> * radius * radius;
    data.mass = density * data.area;
    data.center = center;
    data.I = data.mass * (0.5F * radius * radius + SqrMagnitude(center));
    return data;
}
