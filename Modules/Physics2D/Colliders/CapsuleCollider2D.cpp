#include "Modules/Physics2D/Colliders/CapsuleCollider2D.h"

#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(CapsuleCollider2D, "Physics2D")

template <class TransferFunction>
void CapsuleCollider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Size, "m_Size");
    TransferEnum(transfer, m_Direction, "m_Direction");
}
IMPLEMENT_OBJECT_TRANSFER(CapsuleCollider2D)

void CapsuleCollider2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_Size = IsFinite(m_Size) ? LimitSize(m_Size) : Vector2f::kOne;
    if (m_Direction != kHorizontalCapsule)
        m_Direction = kVerticalCapsule;
}

void CapsuleCollider2D::Reset()
{
    Super::Reset();
    m_Size = Vector2f(0.5F, 1);
    m_Direction = kVerticalCapsule;
}

void CapsuleCollider2D::ResetFromComponents()
{
    AABB box;
    if (!GetGameObjectRendererAABB(GetGameObject(), box))
        return;
    m_Size = Vector2f(2 * box.m_Extent.x, 2 * box.m_Extent.y);
    SetOffset(Vector2f(box.m_Center.x, box.m_Center.y));
}

void CapsuleCollider2D::SetSize(const Vector2f& size)
{
    if (StoreSize(m_Size, size))
        RecreateShapes();
}

void CapsuleCollider2D::SetDirection(CapsuleDirection2D direction)
{
    if (direction == m_Direction)
        return;
    m_Direction = direction;
    ReportObjectChanged(this);
    RecreateShapes();
}

bool CapsuleCollider2D::PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace)
{
    const Vector2f across(0.5F * m_Size.x, 0), up(0, 0.5F * m_Size.y);
    const bool isVertical = m_Direction == kVerticalCapsule;
    const auto place = [&](const Vector2f& point) { return ToShapeSpace(shapeSpace, point); };
    const Vector2f start = place(isVertical ? -up : -across), end = place(isVertical ? up : across);
    const float length = Magnitude(end - start);
    const float width = isVertical ? Magnitude(place(across) - place(-across)) : Magnitude(place(up) - place(-up));

    constexpr float kSmallestRadius = 0.0025F;
    const float radius = 0.5F * width;
    if (!IsFinite(start) || !IsFinite(end) || !(radius >= kSmallestRadius))
    {
        SetErrorState(kNoShape);
        return false;
    }
    // The centres of a circle must not coincide.
    constexpr float kAlmostRound = 0.005F, kShortest = 0.0001F;
    const float roundness = std::abs(width - length) <= kAlmostRound ? kAlmostRound : 0;
    const float inset = 0.5F * ((width < length ? width : length - kShortest) + roundness);
    const Vector2f toCenter = ToDirection(end - start) * inset;
    shapes.Add<CapsuleShape2D>(start + toCenter, end - toCenter, radius);
    return true;
}
