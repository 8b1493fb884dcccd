#include "Modules/Physics/Colliders/CapsuleCollider.h"

#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(CapsuleCollider, "Physics")

static constexpr float kSmallestSize = 1e-5F;

template <class TransferFunction>
void CapsuleCollider::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Align();
    transfer.Transfer(m_Radius, "m_Radius");
    transfer.Transfer(m_Height, "m_Height");
    transfer.Transfer(m_Direction, "m_Direction", kMetaNotAnimatable);
    transfer.Transfer(m_Center, "m_Center");
}
IMPLEMENT_OBJECT_TRANSFER(CapsuleCollider)

void CapsuleCollider::AwakeFromLoad(AwakeFromLoadMode mode)
{
    ScaleChanged();
    PoseChanged(true);
    Super::AwakeFromLoad(mode);
}

void CapsuleCollider::Reset()
{
    Super::Reset();
    SyncBatchQueries();
    m_Radius = 0.5F;
    m_Height = 1;
    m_Direction = 1;
    m_Center = Vector3f::kZero;
}

void CapsuleCollider::ResetFromComponents()
{
    AABB box;
    if (!GetGameObjectRendererAABB(GetGameObject(), box))
        box = AABB(Vector3f::kZero, Vector3f(0.5F, 0.5F, 0.5F));
    SetRadius(std::max(box.m_Extent.x, box.m_Extent.z));
    SetHeight(box.m_Extent.y * 2);
    SetCenter(box.m_Center);
    SetDirection(1);
}

CapsuleExtents CapsuleCollider::CalculateGlobalExtents(const Vector3f& scale) const
{
    const int axis = m_Direction == 1 || m_Direction == 2 ? m_Direction : 0;
    const float radius = m_Radius * std::max(std::abs(scale[(axis + 1) % 3]), std::abs(scale[(axis + 2) % 3]));
    const float height = std::max(kSmallestSize, std::abs(m_Height * scale[axis]));
    return {.radius = std::max(kSmallestSize, radius), .height = std::max(kSmallestSize, height - 2 * radius)};
}

CapsuleExtents CapsuleCollider::GetGlobalExtents() const
{
    return CalculateGlobalExtents(GetTransform().GetWorldScaleLossy());
}

/// PhysX's capsules lie along x.
Quaternionf CapsuleCollider::GetShapeRotation() const
{
    constexpr float kHalf = 0.70710677F;
    switch (m_Direction)
    {
    case 1:
        return Quaternionf(0, 0, -kHalf, kHalf);
    case 2:
        return Quaternionf(0, kHalf, 0, kHalf);
    default:
        return Quaternionf::kIdentity;
    }
}

Matrix4x4f CapsuleCollider::CalculateTransform() const
{
    Matrix4x4f matrix;
    matrix.SetTR(GetWorldCenter(), GetTransform().GetRotation() * GetShapeRotation());
    return matrix;
}

PxCapsuleGeometry CapsuleCollider::BuildGeometry() const
{
    const CapsuleExtents extents = GetGlobalExtents();
    return PxCapsuleGeometry(extents.radius, extents.height * 0.5F);
}

void CapsuleCollider::Create(const Component* ignoredBody)
{
    PrepareCreate();
    CreateWithGeometry(BuildGeometry(), ignoredBody);
}

void CapsuleCollider::ScaleChanged()
{
    if (!m_Shape)
        return;
    SyncBatchQueries();
    SetGeometry(BuildGeometry());
}

void CapsuleCollider::SetRadius(float radius)
{
    if (!Store(m_Radius, radius))
        return;
    ScaleChanged();
    CreateIfNeeded(); // it has no shape while it is endless
}

void CapsuleCollider::SetHeight(float height)
{
    if (!Store(m_Height, height))
        return;
    if (!m_Shape)
        return CreateIfNeeded();
    SyncBatchQueries();
    PxCapsuleGeometry geometry;
    m_Shape->getCapsuleGeometry(geometry);
    geometry.halfHeight = GetGlobalExtents().height * 0.5F;
    SetGeometry(geometry);
}

void CapsuleCollider::SetDirection(int32_t direction)
{
    if (Store(m_Direction, direction))
        ScaleChanged(); // each axis has its own
    PoseChanged(true);
}

void CapsuleCollider::SetCenter(const Vector3f& center)
{
    if (Store(m_Center, center))
        PoseChanged(true);
}
