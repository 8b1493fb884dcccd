#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

EdgeShape2D::EdgeShape2D() : Shape2D(kEdge, g_SolverSettings2D.contactOffset) {}

EdgeShape2D::EdgeShape2D(const Vector2f& a, const Vector2f& b, float edgeRadius)
    : Shape2D(kEdge, edgeRadius), vertex1(a), vertex2(b)
{
}

void EdgeShape2D::Set(const Vector2f& a, const Vector2f& b)
{
    vertex1 = a;
    vertex2 = b;
    hasVertex0 = hasVertex3 = false;
}

Shape2D* EdgeShape2D::Clone(BlockAllocator2D& allocator) const
{
    return allocator.New<EdgeShape2D>(*this);
}

bool EdgeShape2D::TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const
{
    return TestPointOnSegment(transform.ApplyInverse(worldPoint), vertex1, vertex2, radius);
}

bool EdgeShape2D::RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                          int32_t childIndex) const
{
    const float skin = g_SolverSettings2D.contactOffset;
    if (radius > skin)
        return CapsuleShape2D(vertex1, vertex2, radius - skin).RayCast(output, input, transform, 0);

    const Vector2f p1 = transform.ApplyInverse(input.p1);
    const Vector2f d = transform.ApplyInverse(input.p2) - p1;
    const Vector2f edge = vertex2 - vertex1;
    const Vector2f normal = ToDirection(RightNormal(edge));
    const float numerator = Dot(normal, vertex1 - p1);
    const float denominator = Dot(normal, d);
    if (denominator == 0)
        return false;
    const float t = numerator / denominator;
    if (!(t >= 0 && t <= input.maxFraction))
        return false;
    const float lengthSquared = SqrMagnitude(edge);
    if (lengthSquared == 0)
        return false;
    const float alongEdge = Dot(p1 + t * d - vertex1, edge) / lengthSquared;
    if (!(alongEdge >= 0 && alongEdge <= 1))
        return false;
    output.fraction = t;
    output.normal = transform.rotation.Apply(numerator > 0 ? -normal : normal);
    return true;
}

AABB2D EdgeShape2D::ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const
{
    return ComputeSegmentAABB(transform, vertex1, vertex2, addSkin ? GetBoundsRadius() : 0);
}

MassData2D EdgeShape2D::ComputeMass(float density) const
{
    MassData2D data;
    data.center = 0.5F * (vertex1 + vertex2);
    return data;
}
