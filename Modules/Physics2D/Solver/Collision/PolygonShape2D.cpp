#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>
#include <cmath>

PolygonShape2D::PolygonShape2D() : Shape2D(kPolygon, g_SolverSettings2D.contactOffset) {}

void PolygonShape2D::Set(const Vector2f* points, int32_t pointCount)
{
    Vector2f welded[kMaxPolygonVertices];
    const int32_t weldedCount =
        WeldPoints2D(points, std::min(pointCount, kMaxPolygonVertices), kPolygonWeldDistanceSquared, welded);
    count = weldedCount < 3 ? 0 : WrapConvexHull2D(welded, weldedCount, vertices, kMaxPolygonVertices);
    RemoveCollinearVertices();
    if (count < 3)
        return SetAsBox(1, 1);
    ComputeNormals();
    ComputeCentroid();
}

void PolygonShape2D::SetAsBox(float halfWidth, float halfHeight)
{
    SetAsBox(halfWidth, halfHeight, Vector2f::kZero, 0);
}

void PolygonShape2D::SetAsBox(float halfWidth, float halfHeight, const Vector2f& center, float angle)
{
    static constexpr Vector2f kNormals[4] = {Vector2f(0, -1), Vector2f(1, 0), Vector2f(0, 1), Vector2f(-1, 0)};
    const Vector2f corners[4] = {Vector2f(-halfWidth, -halfHeight), Vector2f(halfWidth, -halfHeight),
                                 Vector2f(halfWidth, halfHeight), Vector2f(-halfWidth, halfHeight)};
    const Rotation2D rotation(angle);
    count = 4;
    centroid = center;
    for (int32_t i = 0; i < count; ++i)
    {
        vertices[i] = rotation.Apply(corners[i]) + center;
        normals[i] = rotation.Apply(kNormals[i]);
    }
}

void PolygonShape2D::SetAsSegment(const Vector2f& a, const Vector2f& b)
{
    count = 2;
    vertices[0] = a;
    vertices[1] = b;
    centroid = 0.5F * (a + b);
    normals[0] = ToDirection(RightNormal(b - a));
    normals[1] = -normals[0];
}

/// Walks around once. A vertex that leaves makes the next one face the same neighbour as it did.
void PolygonShape2D::RemoveCollinearVertices()
{
    constexpr float kStraightCosine = 0.99999F;
    int32_t i = 0;
    while (count > 2 && i < count)
    {
        const Vector2f toVertex = vertices[i] - vertices[i > 0 ? i - 1 : count - 1];
        const Vector2f toNext = vertices[GetNextIndex(i)] - vertices[i];
        const float lengths = Magnitude(toVertex) * Magnitude(toNext);
        if (lengths >= kSolverEpsilon && Dot(toVertex, toNext) / lengths <= kStraightCosine)
        {
            ++i;
            continue;
        }
        std::copy(vertices + i + 1, vertices + count, vertices + i);
        --count;
    }
}

void PolygonShape2D::ComputeNormals()
{
    for (int32_t i = 0; i < count; ++i)
        normals[i] = ToDirection(RightNormal(vertices[GetNextIndex(i)] - vertices[i]));
}

void PolygonShape2D::ComputeCentroid()
{
    const Vector2f average = GetAverageVertex();
    Vector2f sum = Vector2f::kZero;
    float area = 0;
    for (int32_t i = 0; i < count; ++i)
    {
        const Vector2f& next = vertices[GetNextIndex(i)];
        const float triangle = 0.5F * Cross(vertices[i] - average, next - average);
        area += triangle;
        sum += triangle / 3 * (average + vertices[i] + next);
    }
    centroid = sum / std::abs(area);
}

Vector2f PolygonShape2D::GetAverageVertex() const
{
    Vector2f sum = Vector2f::kZero;
    for (int32_t i = 0; i < count; ++i)
        sum += vertices[i];
    return sum * (1.0F / float(count));
}

Shape2D* PolygonShape2D::Clone(BlockAllocator2D& allocator) const
{
    return allocator.New<PolygonShape2D>(*this);
}

bool PolygonShape2D::TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const
{
    const Vector2f point = transform.ApplyInverse(worldPoint);
    const float skin = g_SolverSettings2D.contactOffset;
    bool isInside = true;
    for (int32_t i = 0; i < count; ++i)
    {
        if (!(Dot(normals[i], point - vertices[i]) > 0))
            continue;
        isInside = false;
        if (radius > skin && TestPointOnSegment(point, vertices[i], vertices[GetNextIndex(i)], radius - skin))
            return true;
    }
    return isInside;
}

bool PolygonShape2D::RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                             int32_t childIndex) const
{
    const RayCastInput2D ray = {transform.ApplyInverse(input.p1), transform.ApplyInverse(input.p2), input.maxFraction};
    const Vector2f d = ray.p2 - ray.p1;
    const float skin = g_SolverSettings2D.contactOffset;
    if (radius > skin)
    {
        if (TestPoint(transform, input.p1))
            return false;
        RayCastInput2D rest = ray;
        bool isHit = false;
        for (int32_t i = 0; i < count; ++i)
        {
            if (Dot(normals[i], d) > 0)
                continue;
            const CapsuleShape2D side(vertices[i], vertices[GetNextIndex(i)], radius - skin);
            RayCastOutput2D hit;
            if (!side.RayCast(hit, rest, Transform2D(), 0) || (isHit && hit.fraction >= output.fraction))
                continue;
            isHit = true;
            output = hit;
            rest.maxFraction = hit.fraction;
        }
        if (isHit)
            output.normal = transform.rotation.Apply(output.normal);
        return isHit;
    }

    float lower = 0;
    float upper = ray.maxFraction;
    int32_t side = -1;
    for (int32_t i = 0; i < count; ++i)
    {
        const float numerator = Dot(normals[i], vertices[i] - ray.p1);
        const float denominator = Dot(normals[i], d);
        if (denominator == 0)
        {
            if (numerator < 0)
                return false;
        }
        else if (denominator < 0 && numerator < lower * denominator)
        {
            lower = numerator / denominator;
            side = i;
        }
        else if (denominator > 0 && numerator < upper * denominator)
        {
            upper = numerator / denominator;
        }
        if (upper < lower)
            return false;
    }
    if (side < 0)
        return false;
    output.fraction = lower;
    output.normal = transform.rotation.Apply(normals[side]);
    return true;
}

AABB2D PolygonShape2D::ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const
{
    // The transform's position comes last: it moves all vertices alike.
    Vector2f lower = transform.rotation.Apply(vertices[0]);
    Vector2f upper = lower;
    for (int32_t i = 1; i < count; ++i)
    {
        const Vector2f vertex = transform.rotation.Apply(vertices[i]);
        lower = Min(lower, vertex);
        upper = Max(upper, vertex);
    }
    return AABB2D{lower + transform.position, upper + transform.position}.GetGrown(addSkin ? GetBoundsRadius() : 0);
}

MassData2D PolygonShape2D::ComputeMass(float density) const
{
    const Vector2f average = GetAverageVertex();
    Vector2f center = Vector2f::kZero;
    float area = 0;
    float inertia = 0;
    for (int32_t i = 0; i < count; ++i)
    {
        const Vector2f e1 = vertices[i] - average;
        const Vector2f e2 = vertices[GetNextIndex(i)] - average;
        const float D = Cross(e1, e2);
        area += D / 2;
        center += D / 6 * (e1 + e2);
        inertia += D / 12 * (SqrMagnitude(e1) + Dot(e1, e2) + SqrMagnitude(e2));
    }
    MassData2D data;
    data.area = std::abs(area);
    data.mass = density * data.area;
    center = center / data.area;
    data.center = center + average;
    data.I = density * inertia + data.mass * (SqrMagnitude(data.center) - SqrMagnitude(center));
    return data;
}
