/*
 * Keeps a portal's own open flag and passes the effective state to the renderer scene when the
 * portal is loaded, deactivated or set.
 */
#include "Runtime/Lighting/Occlusion/OcclusionPortal.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(OcclusionPortal, "Core")

template <class TransferFunction>
void OcclusionPortal::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Open, "m_Open");
    transfer.Align();
    transfer.Transfer(m_Center, "m_Center");
    transfer.Transfer(m_Size, "m_Size");
}
IMPLEMENT_OBJECT_TRANSFER(OcclusionPortal)

void OcclusionPortal::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    UpdateScene(GetEffectiveOpen());
}

void OcclusionPortal::Deactivate(DeactivateOperation operation)
{
    // Passes open whatever m_Open holds, so that a closed portal stops hiding things. The flag
    // itself is kept for the next activation.
    UpdateScene(true);
    Super::Deactivate(operation);
}

void OcclusionPortal::SetOpen(bool isOpen)
{
    m_Open = isOpen;
    UpdateScene(GetEffectiveOpen());
}

bool OcclusionPortal::GetEffectiveOpen() const
{
    const GameObject* const object = GetGameObjectPtr();
    return m_Open || !object || !object->IsActive();
}

void OcclusionPortal::UpdateScene(bool isOpen) const
{
    // An index of -1 means that the data in use don't know this portal, so the state stays in
    // m_Open alone.
    if (m_PortalIndex >= 0)
        GetRendererScene().SetOcclusionPortalOpen(uint32_t(m_PortalIndex), isOpen);
}
