#include "Modules/Physics2D/Colliders/CustomCollider2D.h"

#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(CustomCollider2D, "Physics2D")

CustomCollider2D::CustomCollider2D(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_CustomShapes(label)
{
}

template <class TransferFunction>
void CustomCollider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_CustomShapes, "m_CustomShapes", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(CustomCollider2D)

void CustomCollider2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_CustomShapes.CheckConsistency();
}

void CustomCollider2D::Reset()
{
    Super::Reset();
    m_CustomShapes.Clear();
}

// --- From scripts ---

void CustomCollider2D::SetCustomShapes(const PhysicsShapeGroup2D& shapes)
{
    if (shapes.m_Shapes.empty())
    {
        RemoveCustomShapes(0, int32_t(m_CustomShapes.m_Shapes.size()));
        return m_CustomShapes.Clear(); // there may be vertices of no shape
    }
    m_CustomShapes = shapes;
    GroupChanged();
}

void CustomCollider2D::SetCustomShape(int32_t index, const PhysicsShapeGroup2D& source, int32_t sourceIndex)
{
    m_CustomShapes.Replace(index, source, sourceIndex);
    GroupChanged();
}

void CustomCollider2D::RemoveCustomShapes(int32_t first, int32_t count)
{
    m_CustomShapes.RemoveRange(first, count);
    if (GetShapes().empty())
        return GroupChanged(); // an invalid shape may have kept all others from being built
    RemoveShapes(size_t(first), size_t(count));
    ReportObjectChanged(this);
}

void CustomCollider2D::GroupChanged()
{
    ReportObjectChanged(this);
    UpdateShapes();
}

// --- Shapes ---

namespace
{
/// Makes shapes of one group in the space of their body.
struct ShapeBuilder
{
    /// Returns false when the shape lies nowhere.
    bool Build(const PhysicsShape& shape, const Vector2f* vertices);
    void BuildPolygon();
    void BuildEdges();
    bool AreEdgesTooShort() const;

    PreparedShapes2D& shapes;
    const Matrix4x4f& shapeSpace;
    Vector2f offset;
    float circleScale;
    bool hasSubstitutes = false;
    Path2D placed{kMemTempAlloc};

    Vector2f Place(const Vector2f& point) const
    {
        const Vector3f moved = shapeSpace.MultiplyPoint3(Vector3f(point.x + offset.x, point.y + offset.y, 0));
        return Vector2f(moved.x, moved.y);
    }
};

void ShapeBuilder::BuildPolygon()
{
    const auto count = int32_t(placed.size());
    if (!IsValidConvexPolygon(placed.data(), count))
    {
        hasSubstitutes = true;
        const Vector2f center = offset + Vector2f(shapeSpace.Get(0, 3), shapeSpace.Get(1, 3));
        for (int32_t i = 0; i < count; ++i)
        {
            const float angle = kFullTurn / float(count) * float(i);
            placed[i] = center + Vector2f(0.5F * std::cos(angle), 0.5F * std::sin(angle));
        }
    }
    shapes.Add<PolygonShape2D>().Set(placed.data(), count);
}

bool ShapeBuilder::AreEdgesTooShort() const
{
    constexpr float kShortestSquared = 2.5e-05F;
    return std::adjacent_find(placed.begin(), placed.end(),
                              [](const Vector2f& a, const Vector2f& b)
                              { return SqrMagnitude(b - a) <= kShortestSquared; }) != placed.end();
}

void ShapeBuilder::BuildEdges()
{
    if (AreEdgesTooShort())
    {
        hasSubstitutes = true;
        for (size_t i = 0; i < placed.size(); ++i)
            placed[i] = Vector2f(i % 2 == 0 ? -0.5F : 0.5F, 0);
    }
    shapes.Add<ChainShape2D>().CreateChain(placed.data(), int32_t(placed.size()));
}

bool ShapeBuilder::Build(const PhysicsShape& shape, const Vector2f* vertices)
{
    constexpr float kSmallestRadius = 0.0001F, kLargestRadius = 1000000;
    placed.resize(size_t(shape.m_VertexCount));
    std::transform(vertices, vertices + shape.m_VertexCount, placed.begin(),
                   [&](const Vector2f& vertex) { return Place(vertex); });
    if (!std::all_of(placed.begin(), placed.end(), IsFinite) || !std::isfinite(circleScale))
        return false;
    switch (shape.m_ShapeType)
    {
    case PhysicsShape::kCircle:
        shapes.Add<CircleShape2D>(std::clamp(circleScale * shape.m_Radius, kSmallestRadius, kLargestRadius), placed[0]);
        break;
    case PhysicsShape::kCapsule:
        shapes.Add<CapsuleShape2D>(placed[0], placed[1], shape.m_Radius);
        break;
    case PhysicsShape::kPolygon:
        BuildPolygon();
        shapes.GetLast().radius += shape.m_Radius;
        break;
    default:
    {
        BuildEdges();
        auto& chain = static_cast<ChainShape2D&>(shapes.GetLast());
        chain.radius += shape.m_Radius;
        chain.SetPrevVertex(Place(shape.m_AdjacentStart));
        chain.SetNextVertex(Place(shape.m_AdjacentEnd));
        chain.hasPrevVertex = shape.m_UseAdjacentStart && IsFinite(chain.prevVertex);
        chain.hasNextVertex = shape.m_UseAdjacentEnd && IsFinite(chain.nextVertex);
    }
    }
    return true;
}
} // namespace

bool CustomCollider2D::PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace)
{
    const Vector3f scale = GetTransform().GetWorldScaleLossy();
    ShapeBuilder builder = {.shapes = shapes,
                            .shapeSpace = shapeSpace,
                            .offset = GetOffset(),
                            .circleScale = std::max(std::abs(scale.x), std::abs(scale.y))};
    for (const PhysicsShape& shape : m_CustomShapes.m_Shapes)
        if (!builder.Build(shape, m_CustomShapes.GetVertices(shape)))
        {
            SetErrorState(kNoShape);
            return false;
        }
    if (builder.hasSubstitutes)
        SetErrorState(kSubstituteShapes);
    return true;
}
