#include "Modules/Physics/Colliders/BoxCollider.h"

#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <cmath>
#include <limits>

REGISTER_NATIVE_CLASS(BoxCollider, "Physics")

template <class TransferFunction>
void BoxCollider::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Align();
    transfer.Transfer(m_Size, "m_Size");
    transfer.Transfer(m_Center, "m_Center");
}
IMPLEMENT_OBJECT_TRANSFER(BoxCollider)

void BoxCollider::AwakeFromLoad(AwakeFromLoadMode mode)
{
    ScaleChanged();
    PoseChanged(true);
    Super::AwakeFromLoad(mode);
}

void BoxCollider::Reset()
{
    Super::Reset();
    m_Size = Vector3f::kOne;
    m_Center = Vector3f::kZero;
}

void BoxCollider::ResetFromComponents()
{
    AABB box;
    if (!GetGameObjectRendererAABB(GetGameObject(), box))
        box = AABB(Vector3f::kZero, Vector3f(0.5F, 0.5F, 0.5F));
    SetSize(box.m_Extent * 2);
    SetCenter(box.m_Center);
    m_CombinedMeshWarning.node.Unlink();
    const auto* renderer = GetGameObject().GetComponent<Renderer>();
    if (renderer && renderer->GetRendererData().staticBatchSubMeshCount > 0)
        GetPhysicsManager().QueueDeferredMessage(m_CombinedMeshWarning);
}

Vector3f BoxCollider::CalculateWorldHalfExtents(const Vector3f& scale) const
{
    constexpr float kSmallest = std::numeric_limits<float>::epsilon();
    const Vector3f extents = Scale(m_Size, scale) * 0.5F;
    return Vector3f(std::fmax(kSmallest, std::abs(extents.x)), std::fmax(kSmallest, std::abs(extents.y)),
                    std::fmax(kSmallest, std::abs(extents.z)));
}

Vector3f BoxCollider::GetWorldHalfExtents() const
{
    return CalculateWorldHalfExtents(GetTransform().GetWorldScaleLossy());
}

PxBoxGeometry BoxCollider::BuildGeometry()
{
    m_NegativeSizeWarning.node.Unlink();
    const Vector3f size = Scale(m_Size, GetTransform().GetWorldScaleLossy());
    if (!(size.x >= 0 && size.y >= 0 && size.z >= 0))
        GetPhysicsManager().QueueDeferredMessage(m_NegativeSizeWarning);
    return PxBoxGeometry(ToPx(GetWorldHalfExtents()));
}

void BoxCollider::Create(const Component* ignoredBody)
{
    PrepareCreate();
    CreateWithGeometry(BuildGeometry(), ignoredBody);
}

void BoxCollider::Cleanup()
{
    m_NegativeSizeWarning.node.Unlink();
    m_CombinedMeshWarning.node.Unlink();
    Super::Cleanup();
}

void BoxCollider::ScaleChanged()
{
    if (!m_Shape)
        return;
    SyncBatchQueries();
    SetGeometry(BuildGeometry());
}

void BoxCollider::SetSize(const Vector3f& size)
{
    if (!Store(m_Size, size))
        return;
    ScaleChanged();
    CreateIfNeeded(); // it has no shape while it is endless
}

void BoxCollider::SetCenter(const Vector3f& center)
{
    if (Store(m_Center, center))
        PoseChanged(true);
}
