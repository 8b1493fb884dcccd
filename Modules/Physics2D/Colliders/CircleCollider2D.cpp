#include "Modules/Physics2D/Colliders/CircleCollider2D.h"

#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(CircleCollider2D, "Physics2D")

template <class TransferFunction>
void CircleCollider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_Radius, "m_Radius");
    TransferOldCenter(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(CircleCollider2D)

static constexpr float kSmallestRadius = 0.0001F, kLargestRadius = 1000000;

void CircleCollider2D::CheckConsistency()
{
    Super::CheckConsistency();
    if (!std::isfinite(m_Radius))
        m_Radius = 0.5F;
    m_Radius = std::clamp(m_Radius, kSmallestRadius, kLargestRadius);
}

void CircleCollider2D::Reset()
{
    Super::Reset();
    m_Radius = 0.5F;
}

void CircleCollider2D::ResetFromComponents()
{
    AABB box;
    if (!GetGameObjectRendererAABB(GetGameObject(), box))
        return;
    m_Radius = std::clamp(std::max(box.m_Extent.x, box.m_Extent.y), kSmallestRadius, kLargestRadius);
    SetOffset(Vector2f(box.m_Center.x, box.m_Center.y));
}

void CircleCollider2D::SetRadius(float radius)
{
    if (Store(m_Radius, radius, kSmallestRadius, kLargestRadius) && !GetShapes().empty())
        RecreateShapes();
}

bool CircleCollider2D::PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace)
{
    const Vector3f scale = GetTransform().GetWorldScaleLossy();
    const float radius = std::max(std::abs(scale.x), std::abs(scale.y)) * m_Radius;
    const Vector2f center = ToShapeSpace(shapeSpace, Vector2f::kZero);
    if (!std::isfinite(radius) || !IsFinite(center))
        return false;
    shapes.Add<CircleShape2D>(std::clamp(radius, kSmallestRadius, kLargestRadius), center);
    return true;
}
