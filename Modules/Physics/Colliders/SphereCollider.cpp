#include "Modules/Physics/Colliders/SphereCollider.h"

#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(SphereCollider, "Physics")

template <class TransferFunction>
void SphereCollider::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Align();
    transfer.Transfer(m_Radius, "m_Radius");
    transfer.Transfer(m_Center, "m_Center");
}
IMPLEMENT_OBJECT_TRANSFER(SphereCollider)

void SphereCollider::AwakeFromLoad(AwakeFromLoadMode mode)
{
    ScaleChanged();
    PoseChanged(true);
    Super::AwakeFromLoad(mode);
}

void SphereCollider::Reset()
{
    Super::Reset();
    m_Radius = 0.5F;
    m_Center = Vector3f::kZero;
}

void SphereCollider::ResetFromComponents()
{
    Super::Reset();
    AABB box;
    if (!GetGameObjectRendererAABB(GetGameObject(), box))
        box = AABB(Vector3f::kZero, Vector3f(0.5F, 0.5F, 0.5F));
    SetRadius(std::max({box.m_Extent.x, box.m_Extent.y, box.m_Extent.z}));
    SetCenter(box.m_Center);
}

float SphereCollider::CalculateWorldRadius(const Vector3f& scale) const
{
    return std::max(1e-5F, std::abs(m_Radius * std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)})));
}

float SphereCollider::GetWorldRadius() const
{
    return CalculateWorldRadius(GetTransform().GetWorldScaleLossy());
}

void SphereCollider::Create(const Component* ignoredBody)
{
    PrepareCreate();
    CreateWithGeometry(PxSphereGeometry(GetWorldRadius()), ignoredBody);
}

void SphereCollider::ScaleChanged()
{
    if (!m_Shape)
        return;
    SyncBatchQueries();
    SetGeometry(PxSphereGeometry(GetWorldRadius()));
}

void SphereCollider::SetRadius(float radius)
{
    if (!Store(m_Radius, radius))
        return;
    ScaleChanged();
    CreateIfNeeded(); // it has no shape while it is endless
}

void SphereCollider::SetCenter(const Vector3f& center)
{
    if (Store(m_Center, center))
        PoseChanged(true);
}
