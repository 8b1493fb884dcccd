#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>

ChainShape2D::ChainShape2D() : Shape2D(kChain, g_SolverSettings2D.contactOffset), vertices(kMemPhysics2D) {}

void ChainShape2D::CreateLoop(const Vector2f* points, int32_t count)
{
    if (count < 3)
        return;
    vertices.assign(points, points + count);
    vertices.push_back(points[0]);
    SetPrevVertex(points[count - 1]);
    SetNextVertex(points[1]);
}

void ChainShape2D::CreateChain(const Vector2f* points, int32_t count)
{
    vertices.assign(points, points + count);
    prevVertex = nextVertex = Vector2f::kZero;
    hasPrevVertex = hasNextVertex = false;
}

void ChainShape2D::SetPrevVertex(const Vector2f& vertex)
{
    prevVertex = vertex;
    hasPrevVertex = true;
}

void ChainShape2D::SetNextVertex(const Vector2f& vertex)
{
    nextVertex = vertex;
    hasNextVertex = true;
}

EdgeShape2D ChainShape2D::GetChildEdge(int32_t index) const
{
    EdgeShape2D edge(vertices[index], vertices[index + 1], radius);
    const bool isFirst = index == 0;
    const bool isLast = index == GetVertexCount() - 2;
    edge.vertex0 = isFirst ? prevVertex : vertices[index - 1];
    edge.vertex3 = isLast ? nextVertex : vertices[index + 2];
    const Vector2f direction = edge.vertex2 - edge.vertex1;
    edge.hasVertex0 = (!isFirst || hasPrevVertex) && Dot(direction, edge.vertex0 - edge.vertex1) <= kSolverEpsilon;
    edge.hasVertex3 = (!isLast || hasNextVertex) && Dot(direction, edge.vertex3 - edge.vertex2) >= -kSolverEpsilon;
    return edge;
}

Shape2D* ChainShape2D::Clone(BlockAllocator2D& allocator) const
{
    return allocator.New<ChainShape2D>(*this);
}

bool ChainShape2D::TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const
{
    const Vector2f point = transform.ApplyInverse(worldPoint);
    const float rounding = std::max(radius - g_SolverSettings2D.contactOffset, 0.0F);
    for (int32_t i = 0; i < GetChildCount(); ++i)
        if (TestPointOnSegment(point, vertices[i], vertices[i + 1], rounding))
            return true;
    return false;
}

bool ChainShape2D::RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                           int32_t childIndex) const
{
    return EdgeShape2D(vertices[childIndex], vertices[childIndex + 1], radius).RayCast(output, input, transform, 0);
}

AABB2D ChainShape2D::ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const
{
    return ComputeSegmentAABB(transform, vertices[childIndex], vertices[childIndex + 1],
                              addSkin ? GetBoundsRadius() : 0);
}

MassData2D ChainShape2D::ComputeMass(float density) const
{
    return MassData2D();
}
