#include "Modules/Physics2D/Solver/Collision/Shape2D.h"

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>

void Shape2D::Destroy(Shape2D* shape, BlockAllocator2D& allocator)
{
    switch (shape->type)
    {
    case kCircle:
        return allocator.Delete(static_cast<CircleShape2D*>(shape));
    case kEdge:
        return allocator.Delete(static_cast<EdgeShape2D*>(shape));
    case kPolygon:
        return allocator.Delete(static_cast<PolygonShape2D*>(shape));
    case kChain:
        return allocator.Delete(static_cast<ChainShape2D*>(shape));
    case kCapsule:
        return allocator.Delete(static_cast<CapsuleShape2D*>(shape));
    case kTypeCount:
        break;
    }
}

float Shape2D::GetBoundsRadius() const
{
    const float skin = g_SolverSettings2D.contactOffset;
    return type == kCircle || type == kCapsule || radius <= skin ? radius : radius - skin;
}

Vector2f ClosestPointOnSegment(const Vector2f& point, const Vector2f& a, const Vector2f& b)
{
    const Vector2f edge = b - a;
    const float lengthSquared = SqrMagnitude(edge);
    if (lengthSquared < kSolverEpsilon * kSolverEpsilon)
        return a;
    return a + std::clamp(Dot(point - a, edge) / lengthSquared, 0.0F, 1.0F) * edge;
}

bool TestPointOnSegment(const Vector2f& point, const Vector2f& a, const Vector2f& b, float radius)
{
    return SqrMagnitude(point - ClosestPointOnSegment(point, a, b)) <= radius * radius;
}

bool TestSegment(RayCastOutput2D& output, const RayCastInput2D& input, const Vector2f& s1, const Vector2f& s2)
{
    constexpr float kSlop = 100 * kSolverEpsilon;
    const Vector2f d = input.p2 - input.p1;
    const Vector2f normal = RightNormal(s2 - s1);
    const float denominator = -Dot(d, normal);
    if (!(denominator > kSlop))
        return false;
    const Vector2f start = input.p1 - s1;
    const float a = Dot(start, normal);
    if (!(a >= 0 && a <= input.maxFraction * denominator))
        return false;
    const float alongSegment = Cross(start, d);
    if (!(alongSegment >= -kSlop * denominator && alongSegment <= (1 + kSlop) * denominator))
        return false;
    output.fraction = a / denominator;
    output.normal = ToDirection(normal);
    return true;
}

AABB2D ComputeSegmentAABB(const Transform2D& transform, const Vector2f& a, const Vector2f& b, float radius)
{
    const Vector2f worldA = transform.Apply(a);
    const Vector2f worldB = transform.Apply(b);
    return AABB2D{Min(worldA, worldB), Max(worldA, worldB)}.GetGrown(radius);
}
