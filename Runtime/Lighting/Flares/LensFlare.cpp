/*
 * Keeps the flare manager's entry for this component in step with the stored settings. While the
 * component is added to its manager, loading and each setter hand over the complete settings
 * through AddToManager, which thus serves first registration and later updates alike.
 * RemoveFromManager drops the entry, and changes made while it is out reach the manager only with
 * the next AddToManager.
 */
#include "Runtime/Lighting/Flares/LensFlare.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Lighting/Flares/Flare.h"
#include "Runtime/Lighting/Flares/FlareManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(LensFlare, "Core")

template <class TransferFunction>
void LensFlare::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Flare, "m_Flare");
    transfer.Transfer(m_Color, "m_Color");
    transfer.Transfer(m_Brightness, "m_Brightness");
    transfer.Transfer(m_FadeSpeed, "m_FadeSpeed");
    transfer.Transfer(m_IgnoreLayers, "m_IgnoreLayers");
    transfer.Transfer(m_Directional, "m_Directional");
}
IMPLEMENT_OBJECT_TRANSFER(LensFlare)

void LensFlare::Reset()
{
    Super::Reset();
    m_Color = ColorRGBAf(1, 1, 1, 0);
    m_Brightness = 1;
    m_FadeSpeed = 3;
    m_IgnoreLayers = {6};
    m_Directional = false;
}

void LensFlare::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // A repeated call makes no second entry: UpdateFlare changes the one that is there.
    if (IsAddedToManager())
        AddToManager();
}

void LensFlare::AddToManager()
{
    GetFlareManager().UpdateFlare(*this, {.flare = m_Flare,
                                          .color = m_Color,
                                          .brightness = m_Brightness,
                                          .fadeSpeed = m_FadeSpeed,
                                          .ignoredLayers = m_IgnoreLayers.m_Bits,
                                          .isDirectional = m_Directional});
}

void LensFlare::RemoveFromManager()
{
    GetFlareManager().DeleteFlare(*this);
}

void LensFlare::Changed()
{
    // Watchers hear of the change even while the component is switched off.
    ReportObjectChanged(this);
    if (IsAddedToManager())
        AddToManager();
}
