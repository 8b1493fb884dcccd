/*
 * Stores a wind zone's settings, enters the zone in the registry, and answers the registry's users
 * about its layer, place and whether it is active.
 */
#include "Modules/Wind/WindZone.h"

#include "Modules/Wind/WindZoneRegistry.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(WindZone, "Wind")

template <class TransferFunction>
void WindZone::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // The enum travels as an int32_t and is copied back only when reading. A number that is no
    // known mode is kept as it is.
    auto mode = int32_t(m_Settings.mode);
    transfer.Transfer(mode, "m_Mode");
    if constexpr (TransferFunction::kIsReading)
        m_Settings.mode = WindZoneMode(mode);
    transfer.Transfer(m_Settings.radius, "m_Radius");
    transfer.Transfer(m_Settings.main, "m_WindMain");
    transfer.Transfer(m_Settings.turbulence, "m_WindTurbulence");
    transfer.Transfer(m_Settings.pulseMagnitude, "m_WindPulseMagnitude");
    transfer.Transfer(m_Settings.pulseFrequency, "m_WindPulseFrequency");
}
IMPLEMENT_OBJECT_TRANSFER(WindZone)

void WindZone::Reset()
{
    Super::Reset();
    m_Settings = {};
}

void WindZone::AddToManager()
{
    // The node is a member of the zone, so RemoveFromManager can unlink it without asking the
    // registry.
    WindZoneRegistry::Get().AddZone(m_Node);
}

bool WindZone::IsActive() const
{
    const GameObject* const gameObject = GetGameObjectPtr();
    return gameObject && gameObject->IsActive();
}

uint32_t WindZone::GetLayerMask() const
{
    // The mask keeps the shift below 32, as a wider one is undefined for a 32-bit value. Layer 8
    // gives 0x100.
    return 1U << (GetGameObject().GetLayer() & 31);
}

Matrix4x4f WindZone::GetLocalToWorldMatrix() const
{
    return GetTransform().GetLocalToWorldMatrix();
}

void WindZone::ReportChange()
{
    ReportObjectChanged(this);
}
