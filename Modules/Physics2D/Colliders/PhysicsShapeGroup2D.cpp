#include "Modules/Physics2D/Colliders/PhysicsShapeGroup2D.h"

#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>
#include <cmath>

PhysicsShapeGroup2D::PhysicsShapeGroup2D(std::span<const PhysicsShape> shapes, std::span<const Vector2f> vertices)
    : m_Shapes(shapes.data(), shapes.data() + shapes.size(), kMemTempAlloc)
    , m_Vertices(vertices.data(), vertices.data() + vertices.size(), kMemTempAlloc)
{
}

static bool IsValid(const PhysicsShape& shape, int64_t start, int64_t vertexCount)
{
    constexpr float kThinnestCapsule = 0.00001F;
    if (!std::isfinite(shape.m_Radius) || shape.m_Radius < 0 || shape.m_VertexStartIndex != start ||
        start >= vertexCount || start + shape.m_VertexCount > vertexCount)
        return false;
    switch (shape.m_ShapeType)
    {
    case PhysicsShape::kCircle:
        return shape.m_Radius > 0 && shape.m_VertexCount == 1;
    case PhysicsShape::kCapsule:
        return shape.m_Radius > kThinnestCapsule && shape.m_VertexCount == 2;
    case PhysicsShape::kPolygon:
        return shape.m_VertexCount >= 3 && shape.m_VertexCount <= kMaxPolygonVertices;
    case PhysicsShape::kEdges:
        return shape.m_VertexCount >= 2;
    default:
        return false;
    }
}

int32_t PhysicsShapeGroup2D::FindInvalidShape() const
{
    int64_t start = 0;
    for (size_t i = 0; i < m_Shapes.size(); start += m_Shapes[i++].m_VertexCount)
        if (!IsValid(m_Shapes[i], start, int64_t(m_Vertices.size())))
            return int32_t(i);
    return -1;
}

int32_t PhysicsShapeGroup2D::FindInvalidVertex() const
{
    const auto found =
        std::find_if(m_Vertices.begin(), m_Vertices.end(), [](const Vector2f& vertex) { return !IsFinite(vertex); });
    return found != m_Vertices.end() ? int32_t(found - m_Vertices.begin()) : -1;
}

void PhysicsShapeGroup2D::CheckConsistency()
{
    int64_t start = 0;
    for (size_t i = 0; i < m_Shapes.size();)
    {
        if (IsValid(m_Shapes[i], start, int64_t(m_Vertices.size())))
            start += m_Shapes[i++].m_VertexCount;
        else
            m_Shapes.erase_swap_back(&m_Shapes[i]);
    }
    for (int32_t i; (i = FindInvalidVertex()) >= 0;)
        m_Vertices[i] = Vector2f::kZero;
}

void PhysicsShapeGroup2D::Clear()
{
    m_Shapes.clear();
    m_Vertices.clear();
}

PhysicsShapeGroup2D PhysicsShapeGroup2D::GetRange(int32_t first, int32_t count) const
{
    if (count == 0)
        return PhysicsShapeGroup2D(kMemTempAlloc);
    const PhysicsShape& last = m_Shapes[first + count - 1];
    const int32_t start = m_Shapes[first].m_VertexStartIndex;
    PhysicsShapeGroup2D range({&m_Shapes[first], size_t(count)},
                              {&m_Vertices[start], size_t(last.m_VertexStartIndex + last.m_VertexCount - start)});
    for (PhysicsShape& shape : range.m_Shapes)
        shape.m_VertexStartIndex -= start;
    return range;
}

void PhysicsShapeGroup2D::RemoveRange(int32_t first, int32_t count)
{
    if (count == 0)
        return;
    const int32_t start = m_Shapes[first].m_VertexStartIndex;
    const PhysicsShape& last = m_Shapes[first + count - 1];
    const int32_t removed = last.m_VertexStartIndex + last.m_VertexCount - start;
    m_Vertices.erase(&m_Vertices[start], m_Vertices.data() + start + removed);
    m_Shapes.erase(&m_Shapes[first], m_Shapes.data() + first + count);
    for (size_t i = size_t(first); i < m_Shapes.size(); ++i)
        m_Shapes[i].m_VertexStartIndex -= removed;
}

void PhysicsShapeGroup2D::Replace(int32_t index, const PhysicsShapeGroup2D& source, int32_t sourceIndex)
{
    const PhysicsShape& shape = source.m_Shapes[sourceIndex];
    const PhysicsShape old = m_Shapes[index];
    const int32_t growth = shape.m_VertexCount - old.m_VertexCount;
    const Vector2f* vertices = source.GetVertices(shape);
    Vector2f* const place = m_Vertices.data() + old.m_VertexStartIndex;
    if (growth == 0)
    {
        std::copy_n(vertices, shape.m_VertexCount, place);
    }
    else
    {
        dynamic_array<Vector2f> changed(m_Vertices.data(), place, kMemTempAlloc);
        changed.insert(changed.end(), vertices, vertices + shape.m_VertexCount);
        changed.insert(changed.end(), place + old.m_VertexCount, m_Vertices.end());
        m_Vertices = changed;
    }
    m_Shapes[index] = shape;
    m_Shapes[index].m_VertexStartIndex = old.m_VertexStartIndex;
    for (size_t i = size_t(index) + 1; i < m_Shapes.size(); ++i)
        m_Shapes[i].m_VertexStartIndex += growth;
}

void PhysicsShapeGroup2D::Append(const Shape2D& shape)
{
    PhysicsShape record;
    record.m_VertexStartIndex = int32_t(m_Vertices.size());
    record.m_Radius = std::max(shape.radius - g_SolverSettings2D.contactOffset, 0.0F);
    switch (shape.type)
    {
    case Shape2D::kCircle:
        record.m_Radius = shape.radius;
        m_Vertices.push_back(static_cast<const CircleShape2D&>(shape).center);
        break;
    case Shape2D::kCapsule:
        record.m_ShapeType = PhysicsShape::kCapsule;
        record.m_Radius = shape.radius;
        m_Vertices.push_back(static_cast<const CapsuleShape2D&>(shape).vertex1);
        m_Vertices.push_back(static_cast<const CapsuleShape2D&>(shape).vertex2);
        break;
    case Shape2D::kPolygon:
    {
        const auto& polygon = static_cast<const PolygonShape2D&>(shape);
        record.m_ShapeType = PhysicsShape::kPolygon;
        m_Vertices.insert(m_Vertices.end(), polygon.vertices, polygon.vertices + polygon.count);
        break;
    }
    case Shape2D::kChain:
    {
        const auto& chain = static_cast<const ChainShape2D&>(shape);
        record.m_ShapeType = PhysicsShape::kEdges;
        m_Vertices.insert(m_Vertices.end(), chain.vertices.begin(), chain.vertices.end());
        record.m_UseAdjacentStart = chain.hasPrevVertex;
        record.m_UseAdjacentEnd = chain.hasNextVertex;
        record.m_AdjacentStart = chain.hasPrevVertex ? chain.prevVertex : Vector2f::kZero;
        record.m_AdjacentEnd = chain.hasNextVertex ? chain.nextVertex : Vector2f::kZero;
        break;
    }
    case Shape2D::kEdge: // colliders have none: their lines are chains
    case Shape2D::kTypeCount:
        return;
    }
    record.m_VertexCount = int32_t(m_Vertices.size()) - record.m_VertexStartIndex;
    if (record.m_VertexCount > 0)
        m_Shapes.push_back(record);
}
