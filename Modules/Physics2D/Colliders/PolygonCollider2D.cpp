#include "Modules/Physics2D/Colliders/PolygonCollider2D.h"

#include "Modules/Physics2D/Colliders/CompositePaths2D.h"
#include "Modules/Physics2D/Colliders/PathDecomposition2D.h"
#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Runtime/Sprites/TiledSpriteShape.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(PolygonCollider2D, "Physics2D", {.initialize = &PolygonCollider2D::InitializeClass})

PolygonCollider2D::PolygonCollider2D(MemLabelId label, ObjectCreationMode mode) : Super(label, mode), m_Polygon(label)
{
}

void PolygonCollider2D::InitializeClass()
{
    RegisterAllowNameConversion("PolygonCollider2D", "m_Poly", "m_Points");
    GetMessageHandler().Register<PolygonCollider2D, &PolygonCollider2D::TakeFirstPath>(kOnSetPolygon2D);
    SpriteTilingLink::Register<PolygonCollider2D, &PolygonCollider2D::m_Tiling>();
}

template <class TransferFunction>
void PolygonCollider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    m_Tiling.Transfer(transfer);
    transfer.Transfer(m_Polygon, "m_Points");
    transfer.Transfer(m_UseDelaunayMesh, "m_UseDelaunayMesh", kMetaNotAnimatable);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(PolygonCollider2D)

void PolygonCollider2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_Polygon.ZeroNonFinitePoints();
}

void PolygonCollider2D::Reset()
{
    Super::Reset();
    m_Tiling.Reset();
    m_Polygon.SetPathCount(0);
    m_UseDelaunayMesh = false;
}

void PolygonCollider2D::ResetFromComponents()
{
    AABB box;
    const bool hasBox = m_Tiling.FitToRenderer(GetGameObject(), box);
    if (const auto* renderer = GetGameObject().GetComponent<SpriteRenderer>())
        if (Sprite* sprite = renderer->GetSprite())
            m_Polygon.GenerateFromSprite(*sprite, Vector2f::kZero, Sprite::kPhysicsAlphaTolerance, true,
                                         Sprite::kPhysicsDetail);
    if (m_Polygon.GetPathCount() > 0)
        return;
    const float size = hasBox ? std::max(box.m_Extent.x, box.m_Extent.y) : 0;
    const Vector2f center = hasBox ? Vector2f(box.m_Center.x, box.m_Center.y) : Vector2f::kZero;
    m_Polygon.GenerateRegularPolygon(5, size > 0 ? Vector2f(size, size) : Vector2f::kOne, center);
}

// --- From scripts ---

void PolygonCollider2D::PathsChanged()
{
    m_Polygon.ZeroNonFinitePoints();
    RecreateShapes();
    ReportObjectChanged(this);
}

void PolygonCollider2D::TakeFirstPath(Polygon2D* polygon)
{
    if (polygon->GetPathCount() > 0)
        Edit([&](Polygon2D& own) { own.SetPath(0, polygon->GetPath(0)); });
}

void PolygonCollider2D::CreatePrimitive(int32_t sides, const Vector2f& scale, const Vector2f& offset, bool refresh)
{
    m_Polygon.GenerateRegularPolygon(sides, scale, offset);
    if (refresh)
        PathsChanged();
}

void PolygonCollider2D::SetUseDelaunayMesh(bool use)
{
    if (use == m_UseDelaunayMesh)
        return;
    m_UseDelaunayMesh = use;
    ReportObjectChanged(this);
    RecreateShapes();
}

void PolygonCollider2D::SetAutoTiling(bool automatic)
{
    if (m_Tiling.SetAutoTiling(automatic))
        RecreateShapes();
}

// --- Shapes ---

bool PolygonCollider2D::HasFirstPath()
{
    if (m_Polygon.GetPathCount() > 0 && m_Polygon.GetPath(0).size() >= 3)
        return true;
    SetErrorState(kNoShape);
    return false;
}

PathList2D PolygonCollider2D::GetTiledPaths() const
{
    PathList2D tiled(kMemPhysics2D);
    JobFence fence;
    ScheduleTiledPolygonShape(fence, m_Tiling.GetProperty(), m_Polygon.GetPaths(), tiled);
    SyncFence(fence);
    return tiled;
}

static IntPathList2D MergeTiles(const PathList2D& tiles, const Matrix4x4f& transform, const Vector2f& offset)
{
    const IntPathList2D intPaths = ToIntPaths(tiles, transform, offset);
    const IntPathList2D* const lists[] = {&intPaths};
    IntPathList2D merged = UniteIntPaths(lists, kFillNonZero);
    SimplifyIntPaths(merged, kCompositeOffsetDistance, kCompositeVertexDistance);
    return merged;
}

bool PolygonCollider2D::PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace)
{
    if (!HasFirstPath())
        return false;
    PathList2D merged(kMemTempAlloc), pieces(kMemTempAlloc);
    if (m_Tiling.IsActive())
    {
        ToPaths(MergeTiles(GetTiledPaths(), Matrix4x4f::identity, Vector2f::kZero), Vector2f::kZero, merged);
        if (merged.empty())
        {
            SetErrorState(kNoShape);
            return false;
        }
    }
    const PathPlacement2D placement = {.transform = shapeSpace, .offset = GetOffset()};
    if (!DecomposePaths(m_Tiling.IsActive() ? merged : m_Polygon.GetPaths(), placement, m_UseDelaunayMesh, pieces))
        SetErrorState(kSubstituteShapes);
    AddConvexShapes(pieces, {}, shapes);
    return !shapes.IsEmpty();
}

IntPathList2D PolygonCollider2D::PrepareCompositePaths(const Matrix4x4f& shapeSpace)
{
    if (!HasFirstPath())
        return IntPathList2D(kMemPhysics2D);
    if (m_Tiling.IsActive())
        return MergeTiles(GetTiledPaths(), shapeSpace, GetOffset());
    const IntPathList2D intPaths = ToIntPaths(m_Polygon.GetPaths(), shapeSpace, GetOffset());
    const IntPathList2D* const lists[] = {&intPaths};
    return UniteIntPaths(lists, kFillEvenOdd);
}
