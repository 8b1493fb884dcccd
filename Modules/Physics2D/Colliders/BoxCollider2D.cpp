#include "Modules/Physics2D/Colliders/BoxCollider2D.h"

#include "Modules/Physics2D/Colliders/CompositePaths2D.h"
#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/TiledSpriteShape.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(BoxCollider2D, "Physics2D", {.initialize = &BoxCollider2D::InitializeClass})

void BoxCollider2D::InitializeClass()
{
    GetMessageHandler().Register<BoxCollider2D, &BoxCollider2D::FitAround>(kOnSetPolygon2D);
    SpriteTilingLink::Register<BoxCollider2D, &BoxCollider2D::m_Tiling>();
}

template <class TransferFunction>
void BoxCollider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    m_Tiling.Transfer(transfer);
    transfer.Transfer(m_Size, "m_Size");
    transfer.Transfer(m_EdgeRadius, "m_EdgeRadius");
    TransferOldCenter(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(BoxCollider2D)

void BoxCollider2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_Size = IsFinite(m_Size) ? LimitSize(m_Size) : Vector2f::kOne;
    m_EdgeRadius = std::isfinite(m_EdgeRadius) ? std::clamp(m_EdgeRadius, 0.0F, kLargestEdgeRadius) : 0;
}

void BoxCollider2D::Reset()
{
    Super::Reset();
    m_Tiling.Reset();
    m_Size = Vector2f::kOne;
    m_EdgeRadius = 0;
}

void BoxCollider2D::ResetFromComponents()
{
    AABB box;
    if (!m_Tiling.FitToRenderer(GetGameObject(), box))
        return;
    m_Size = Vector2f(2 * box.m_Extent.x, 2 * box.m_Extent.y);
    SetOffset(Vector2f(box.m_Center.x, box.m_Center.y));
}

void BoxCollider2D::SetSize(const Vector2f& size)
{
    if (StoreSize(m_Size, size))
        RecreateShapes();
}

void BoxCollider2D::SetEdgeRadius(float radius)
{
    if (Store(m_EdgeRadius, radius, 0, kLargestEdgeRadius) && !GetShapes().empty())
        RecreateShapes();
}

void BoxCollider2D::SetAutoTiling(bool automatic)
{
    if (m_Tiling.SetAutoTiling(automatic))
        RecreateShapes();
}

void BoxCollider2D::FitAround(Polygon2D* polygon)
{
    Vector2f lowest = Vector2f::kInfinity, highest = -Vector2f::kInfinity;
    for (const Path2D& path : polygon->GetPaths())
        for (const Vector2f& point : path)
        {
            lowest = Vector2f(std::min(lowest.x, point.x), std::min(lowest.y, point.y));
            highest = Vector2f(std::max(highest.x, point.x), std::max(highest.y, point.y));
        }
    if (!IsFinite(highest - lowest))
        return;
    SetOffset(0.5F * (lowest + highest));
    SetSize(highest - lowest);
}

/// Four corners of each box, in the space of the body.
PathList2D BoxCollider2D::PlaceBoxes(const Matrix4x4f& shapeSpace)
{
    const Vector2f corner = 0.5F * m_Size;
    PathList2D boxes(kMemPhysics2D);
    if (!m_Tiling.IsActive())
    {
        boxes.push_back({-corner, Vector2f(corner.x, -corner.y), corner, Vector2f(-corner.x, corner.y)});
    }
    else
    {
        JobFence fence;
        ScheduleTiledBoxShape(fence, m_Tiling.GetProperty(), GetOffset() - corner, GetOffset() + corner, boxes);
        SyncFence(fence);
        for (Path2D& box : boxes)
            for (Vector2f& point : box)
                point -= GetOffset();
    }
    for (size_t i = boxes.size(); i-- > 0;)
    {
        Path2D& box = boxes[i];
        for (Vector2f& point : box)
            point = ToShapeSpace(shapeSpace, point);
        if (box.size() < 4 || !IsValidConvexPolygon(box.data(), 4))
            boxes.erase(&box);
    }
    if (boxes.empty())
        SetErrorState(kNoShape);
    return boxes;
}

bool BoxCollider2D::PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace)
{
    for (const Path2D& box : PlaceBoxes(shapeSpace))
    {
        auto& shape = shapes.Add<PolygonShape2D>();
        shape.Set(box.data(), 4);
        shape.radius += m_EdgeRadius;
    }
    return !shapes.IsEmpty();
}

IntPathList2D BoxCollider2D::PrepareCompositePaths(const Matrix4x4f& shapeSpace)
{
    const IntPathList2D boxes = ToIntPaths(PlaceBoxes(shapeSpace), Matrix4x4f::identity, Vector2f::kZero);
    const IntPathList2D* const lists[] = {&boxes};
    return UniteIntPaths(lists, kFillNonZero);
}
