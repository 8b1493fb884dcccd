#include "Modules/Physics2D/Colliders/ColliderMesh2D.h"

#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositePaths2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <memory>
#include <tesselator.h>

namespace
{
/// Closed paths, counter-clockwise, that cover the shapes together.
class CoveringPaths
{
public:
    explicit CoveringPaths(const Transform2D& transform) : m_Transform(transform) {}

    void AddShape(const Shape2D& shape, bool isComposite);
    const PathList2D& Get() const { return m_Paths; }

private:
    void AddPath(const Vector2f* points, int32_t count);
    void AddCircle(const Vector2f& center, float radius);
    void AddRoundedSegment(const Vector2f& a, const Vector2f& b, float radius);
    void AddRoundedLine(const Vector2f* points, int32_t count, float radius);
    void AddRoundedPolygon(const Vector2f* points, int32_t count, float radius);
    void AddChain(const ChainShape2D& chain, float radius, bool isComposite);

    Transform2D m_Transform;
    PathList2D m_Paths{kMemTempAlloc};
};

void CoveringPaths::AddPath(const Vector2f* points, int32_t count)
{
    Path2D& path = m_Paths.emplace_back(kMemTempAlloc);
    path.resize(size_t(count));
    std::transform(points, points + count, path.begin(), [&](const Vector2f& p) { return m_Transform.Apply(p); });
}

void CoveringPaths::AddCircle(const Vector2f& center, float radius)
{
    constexpr int32_t kCorners = 60;
    Vector2f corners[kCorners];
    for (int32_t i = 0; i < kCorners; ++i)
        corners[i] = center + Rotation2D(kFullTurn / kCorners * float(i)).Apply(Vector2f(radius, 0));
    AddPath(corners, kCorners);
}

void CoveringPaths::AddRoundedSegment(const Vector2f& a, const Vector2f& b, float radius)
{
    AddCircle(a, radius);
    AddCircle(b, radius);
    const Vector2f side = RightNormal(ToDirection(b - a)) * radius;
    const Vector2f corners[] = {b + side, b - side, a - side, a + side};
    AddPath(corners, 4);
}

void CoveringPaths::AddRoundedLine(const Vector2f* points, int32_t count, float radius)
{
    for (int32_t i = 1; i < count && radius > 0; ++i)
        AddRoundedSegment(points[i - 1], points[i], radius);
}

void CoveringPaths::AddRoundedPolygon(const Vector2f* points, int32_t count, float radius)
{
    AddRoundedLine(points, count, radius);
    if (radius > 0)
        AddRoundedSegment(points[count - 1], points[0], radius);
    AddPath(points, count);
}

/// An open chain covers its line, a closed one all that is inside: a composite's as it is, others by their convex hull.
void CoveringPaths::AddChain(const ChainShape2D& chain, float radius, bool isComposite)
{
    constexpr float kClosedSquared = 2.5e-05F;
    const Vector2f* vertices = chain.vertices.data();
    const int32_t count = chain.GetVertexCount();
    if (count < 3 || SqrMagnitude(vertices[count - 1] - vertices[0]) > kClosedSquared)
        return AddRoundedLine(vertices, count, radius);
    if (isComposite)
        return AddRoundedPolygon(vertices, count - 1, radius);
    Path2D hull(size_t(count), kMemTempAlloc);
    const int32_t hullCount = WrapConvexHull2D(vertices, count, hull.data(), count);
    if (hullCount >= 3)
        AddRoundedPolygon(hull.data(), hullCount, radius);
}

void CoveringPaths::AddShape(const Shape2D& shape, bool isComposite)
{
    const float rounding = std::max(shape.radius - g_SolverSettings2D.contactOffset, 0.0F);
    switch (shape.type)
    {
    case Shape2D::kCircle:
        return AddCircle(static_cast<const CircleShape2D&>(shape).center, shape.radius);
    case Shape2D::kCapsule:
    {
        const auto& capsule = static_cast<const CapsuleShape2D&>(shape);
        return AddRoundedSegment(capsule.vertex1, capsule.vertex2, shape.radius);
    }
    case Shape2D::kPolygon:
    {
        const auto& polygon = static_cast<const PolygonShape2D&>(shape);
        return AddRoundedPolygon(polygon.vertices, polygon.count, rounding);
    }
    case Shape2D::kChain:
        return AddChain(static_cast<const ChainShape2D&>(shape), rounding, isComposite);
    case Shape2D::kEdge: // colliders have none: their lines are chains
    case Shape2D::kTypeCount:
        return;
    }
}

PathList2D Unite(const PathList2D& paths)
{
    const IntPathList2D intPaths = ToIntPaths(paths, Matrix4x4f::identity, Vector2f::kZero);
    const IntPathList2D* const lists[] = {&intPaths};
    PathList2D united(kMemTempAlloc);
    ToPaths(UniteIntPaths(lists, kFillNonZero), Vector2f::kZero, united);
    return united;
}
} // namespace

Mesh* CreateColliderMesh(const Collider2D& collider, bool useBodyPosition, bool useBodyRotation)
{
    CompositeCollider2D::MergeChanged();
    const PhysicsBody2D* body = collider.GetShapeBody();
    if (!body)
        return nullptr;
    Transform2D transform;
    if (useBodyPosition)
        transform.position = body->transform.position;
    if (useBodyRotation)
        transform.rotation = body->transform.rotation;
    CoveringPaths covering(transform);
    for (const PhysicsFixture2D* shape : collider.GetShapes())
        covering.AddShape(*shape->shape, collider.Is<CompositeCollider2D>());

    constexpr int kCorners = 3;
    const std::unique_ptr<TESStesselator, decltype(&tessDeleteTess)> tesselator(tessNewTess(nullptr), &tessDeleteTess);
    for (const Path2D& path : Unite(covering.Get()))
        tessAddContour(tesselator.get(), 2, path.data(), sizeof(Vector2f), int(path.size()));
    if (!tessTesselate(tesselator.get(), TESS_WINDING_NONZERO, TESS_POLYGONS, kCorners, 3, nullptr))
        return nullptr;
    const int triangleCount = tessGetElementCount(tesselator.get());
    if (triangleCount == 0)
        return nullptr;

    // Meshes are seen from the side from which their triangles run clockwise.
    dynamic_array<uint32_t> indices(size_t(triangleCount) * kCorners, kMemTempAlloc);
    std::reverse_copy(tessGetElements(tesselator.get()), tessGetElements(tesselator.get()) + indices.size(),
                      indices.begin());
    auto* mesh = CreateEngineObject<Mesh>(kHiddenAndNeverSaved);
    mesh->SetName(core::Format("Mesh #%u", collider.GetShapeHash()).c_str());
    mesh->SetIndexFormat(kMeshIndices32);
    mesh->SetVertices(reinterpret_cast<const Vector3f*>(tessGetVertices(tesselator.get())),
                      size_t(tessGetVertexCount(tesselator.get())));
    mesh->SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles, true, 0);
    return mesh;
}
