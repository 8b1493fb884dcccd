#include "Modules/Physics2D/Solver/Collision/Distance2D.h"

#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"

#include <algorithm>

DistanceProxy2D::DistanceProxy2D(const Shape2D& shape, int32_t childIndex) : radius(shape.radius)
{
    switch (shape.type)
    {
    case Shape2D::kPolygon:
    {
        const auto& polygon = static_cast<const PolygonShape2D&>(shape);
        vertices = polygon.vertices;
        count = polygon.count;
        break;
    }
    case Shape2D::kEdge:
    {
        const auto& edge = static_cast<const EdgeShape2D&>(shape);
        SetSegment(edge.vertex1, edge.vertex2);
        break;
    }
    case Shape2D::kCapsule:
    {
        const auto& capsule = static_cast<const CapsuleShape2D&>(shape);
        SetSegment(capsule.vertex1, capsule.vertex2);
        break;
    }
    case Shape2D::kChain:
        vertices = &static_cast<const ChainShape2D&>(shape).vertices[childIndex];
        count = 2;
        break;
    case Shape2D::kCircle:
        vertices = &static_cast<const CircleShape2D&>(shape).center;
        count = 1;
        break;
    case Shape2D::kTypeCount:
        break;
    }
}

void DistanceProxy2D::SetSegment(const Vector2f& a, const Vector2f& b)
{
    m_Segment[0] = a;
    m_Segment[1] = b;
    vertices = m_Segment;
    count = 2;
}

int32_t DistanceProxy2D::GetSupport(const Vector2f& direction) const
{
    int32_t best = 0;
    float highest = Dot(vertices[0], direction);
    for (int32_t i = 1; i < count; ++i)
    {
        const float dot = Dot(vertices[i], direction);
        if (dot > highest)
        {
            highest = dot;
            best = i;
        }
    }
    return best;
}

namespace
{
struct SimplexVertex
{
    SimplexVertex() = default;
    SimplexVertex(const DistanceInput2D& input, int32_t a, int32_t b)
        : wA(input.transformA.Apply(input.proxyA.vertices[a]))
        , wB(input.transformB.Apply(input.proxyB.vertices[b]))
        , w(wB - wA)
        , indexA(a)
        , indexB(b)
    {
    }

    bool IsOf(int32_t a, int32_t b) const { return indexA == a && indexB == b; }

    Vector2f wA;
    Vector2f wB;
    Vector2f w; ///< a point of the difference of both shapes, which hold a common point when it holds the origin
    float weight = 1;
    int32_t indexA;
    int32_t indexB;
};

/// Up to three points of the difference between the shapes. The search moves them towards the origin.
class Simplex
{
public:
    Simplex(const SimplexCache2D& cache, const DistanceInput2D& input);
    void WriteCache(SimplexCache2D& cache) const;

    /// Keeps only the vertices of the part that is nearest to the origin.
    void Reduce();
    Vector2f GetSearchDirection() const;
    void GetWitnessPoints(Vector2f& pointA, Vector2f& pointB) const;

    int32_t count = 0;
    SimplexVertex vertices[3];

private:
    float GetMetric() const;
    void KeepVertex(int32_t i);
    void KeepEdge(int32_t i, int32_t j, float weightI, float weightJ);
    void ReduceSegment();
    void ReduceTriangle();
};

Simplex::Simplex(const SimplexCache2D& cache, const DistanceInput2D& input)
{
    for (; count < cache.count; ++count)
        vertices[count] = SimplexVertex(input, cache.indexA[count], cache.indexB[count]);
    if (count > 1)
    {
        // The shapes may have turned so much since that it misleads.
        const float metric = GetMetric();
        if (metric < 0.5F * cache.metric || metric > 2 * cache.metric || metric < kSolverEpsilon)
            count = 0;
    }
    if (count == 0)
        vertices[count++] = SimplexVertex(input, 0, 0);
}

void Simplex::WriteCache(SimplexCache2D& cache) const
{
    cache.metric = GetMetric();
    cache.count = uint16_t(count);
    for (int32_t i = 0; i < count; ++i)
    {
        cache.indexA[i] = uint8_t(vertices[i].indexA);
        cache.indexB[i] = uint8_t(vertices[i].indexB);
    }
}

float Simplex::GetMetric() const
{
    if (count < 2)
        return 0;
    const Vector2f e12 = vertices[1].w - vertices[0].w;
    return count == 2 ? Magnitude(e12) : Cross(e12, vertices[2].w - vertices[0].w);
}

void Simplex::KeepVertex(int32_t i)
{
    vertices[0] = vertices[i];
    vertices[0].weight = 1;
    count = 1;
}

void Simplex::KeepEdge(int32_t i, int32_t j, float weightI, float weightJ)
{
    const float inverseSum = 1 / (weightI + weightJ);
    vertices[0] = vertices[i];
    vertices[1] = vertices[j];
    vertices[0].weight = weightI * inverseSum;
    vertices[1].weight = weightJ * inverseSum;
    count = 2;
}

void Simplex::ReduceSegment()
{
    const Vector2f& w1 = vertices[0].w;
    const Vector2f& w2 = vertices[1].w;
    const Vector2f e = w2 - w1;
    const float weight2 = -Dot(w1, e);
    const float weight1 = Dot(w2, e);
    if (weight2 <= 0)
        return KeepVertex(0);
    if (weight1 <= 0)
        return KeepVertex(1);
    KeepEdge(0, 1, weight1, weight2);
}

void Simplex::ReduceTriangle()
{
    const Vector2f w1 = vertices[0].w, w2 = vertices[1].w, w3 = vertices[2].w;
    const Vector2f e12 = w2 - w1, e13 = w3 - w1, e23 = w3 - w2;
    // Weights along each edge: a12 is that of vertex 1 on the edge to vertex 2.
    const float a12 = Dot(w2, e12), b12 = -Dot(w1, e12);
    const float a13 = Dot(w3, e13), b13 = -Dot(w1, e13);
    const float a23 = Dot(w3, e23), b23 = -Dot(w2, e23);
    // Weights in the triangle, which are at or below 0 behind the opposite edge.
    const float area = Cross(e12, e13);
    const float inside1 = area * Cross(w2, w3);
    const float inside2 = area * Cross(w3, w1);
    const float inside3 = area * Cross(w1, w2);

    if (b12 <= 0 && b13 <= 0)
        return KeepVertex(0);
    if (a12 > 0 && b12 > 0 && inside3 <= 0)
        return KeepEdge(0, 1, a12, b12);
    if (a13 > 0 && b13 > 0 && inside2 <= 0)
        return KeepEdge(0, 2, a13, b13);
    if (a12 <= 0 && b23 <= 0)
        return KeepVertex(1);
    if (a13 <= 0 && a23 <= 0)
        return KeepVertex(2);
    if (a23 > 0 && b23 > 0 && inside1 <= 0)
        return KeepEdge(1, 2, a23, b23);

    const float inverseSum = 1 / (inside1 + inside2 + inside3);
    vertices[0].weight = inside1 * inverseSum;
    vertices[1].weight = inside2 * inverseSum;
    vertices[2].weight = inside3 * inverseSum;
}

void Simplex::Reduce()
{
    if (count == 2)
        ReduceSegment();
    else if (count == 3)
        ReduceTriangle();
}

Vector2f Simplex::GetSearchDirection() const
{
    if (count == 1)
        return -vertices[0].w;
    const Vector2f e = vertices[1].w - vertices[0].w;
    return Cross(e, -vertices[0].w) > 0 ? Vector2f(-e.y, e.x) : RightNormal(e);
}

void Simplex::GetWitnessPoints(Vector2f& pointA, Vector2f& pointB) const
{
    pointA = pointB = Vector2f::kZero;
    for (int32_t i = 0; i < count; ++i)
    {
        pointA += vertices[i].weight * vertices[i].wA;
        pointB += vertices[i].weight * vertices[i].wB;
    }
    if (count == 3)
        pointB = pointA;
}
} // namespace

/// The algorithm of Gilbert, Johnson and Keerthi (GJK).
DistanceOutput2D ComputeDistance(SimplexCache2D& cache, const DistanceInput2D& input)
{
    constexpr int32_t kMaxIterations = 20;
    Simplex simplex(cache, input);
    DistanceOutput2D output;
    output.iterations = 0;
    while (true)
    {
        const Simplex previous = simplex;
        simplex.Reduce();
        if (simplex.count == 3 || output.iterations == kMaxIterations)
            break;
        const Vector2f direction = simplex.GetSearchDirection();
        if (SqrMagnitude(direction) < kSolverEpsilon * kSolverEpsilon)
            break;
        const int32_t a = input.proxyA.GetSupport(input.transformA.rotation.ApplyInverse(-direction));
        const int32_t b = input.proxyB.GetSupport(input.transformB.rotation.ApplyInverse(direction));
        ++output.iterations;
        if (std::any_of(previous.vertices, previous.vertices + previous.count,
                        [=](const SimplexVertex& vertex) { return vertex.IsOf(a, b); }))
            break;
        simplex.vertices[simplex.count++] = SimplexVertex(input, a, b);
    }
    simplex.GetWitnessPoints(output.pointA, output.pointB);
    output.distance = Magnitude(output.pointB - output.pointA);
    simplex.WriteCache(cache);

    if (input.useRadii)
    {
        const float rA = input.proxyA.radius, rB = input.proxyB.radius;
        if (output.distance > rA + rB && output.distance > kSolverEpsilon)
        {
            const Vector2f direction = ToDirection(output.pointB - output.pointA);
            output.distance -= rA + rB;
            output.pointA += rA * direction;
            output.pointB -= rB * direction;
        }
        else
        {
            output.pointA = output.pointB = 0.5F * (output.pointA + output.pointB);
            output.distance = 0;
        }
    }
    return output;
}

bool TestOverlap(const Shape2D& shapeA, int32_t childIndexA, const Shape2D& shapeB, int32_t childIndexB,
                 const Transform2D& transformA, const Transform2D& transformB)
{
    const DistanceProxy2D proxyA(shapeA, childIndexA);
    const DistanceProxy2D proxyB(shapeB, childIndexB);
    SimplexCache2D cache;
    return ComputeDistance(cache, {proxyA, proxyB, transformA, transformB, true}).distance < 10 * kSolverEpsilon;
}
