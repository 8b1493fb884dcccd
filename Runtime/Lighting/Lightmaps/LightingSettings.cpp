/*
 * Registers the class of lighting settings, gives its objects their starting values and stored
 * form, and owns the pointer to the default settings. Registration hands over three callbacks: the
 * first adds a garbage collection root, the second creates the default object, and the last clears
 * the pointer and removes the root. GetDefault gives null before the second and after the last.
 */
#include "Runtime/Lighting/Lightmaps/LightingSettings.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(LightingSettings, "Core",
                      {.initialize = &LightingSettings::InitializeClass,
                       .postInitialize = &LightingSettings::PostInitializeClass,
                       .cleanup = &LightingSettings::CleanupClass})

static LightingSettings* s_Default;

/// The active scene's are in use, also when nothing else refers to them.
static void KeepThoseOfActiveScene(dynamic_array<int32_t>& instanceIDs)
{
    if (const LightmapSettings* settings = GetLightmapSettingsIfExists())
        instanceIDs.push_back(settings->GetLightingSettings().GetInstanceID());
}

void LightingSettings::InitializeClass()
{
    GetGCRootCallbacks().Register(&KeepThoseOfActiveScene);
}

void LightingSettings::PostInitializeClass()
{
    s_Default = static_cast<LightingSettings*>(
        Object::Produce(GetClassType(), GetClassType(), 0, kMemBaseObject, kCreateObjectDefault));
    // The object is produced here and not read from a file, so Reset has to fill in its values
    // before it is awakened.
    s_Default->Reset();
    s_Default->AwakeFromLoad(kAwakeInstantiated);
    s_Default->SetHideFlags(kHiddenAndNeverSaved | kHideFlagIsResetting); // scripts find it, too
}

void LightingSettings::CleanupClass()
{
    s_Default = nullptr; // it goes with all other objects
    GetGCRootCallbacks().Unregister(&KeepThoseOfActiveScene);
}

LightingSettings* LightingSettings::GetDefault()
{
    return s_Default;
}

// Repeats the initial values of the fields in the header. Change both together, or a reset object
// will differ from a new one.
void LightingSettings::Reset()
{
    Super::Reset();
    m_GIWorkflowMode = 1;
    m_EnableBakedLightmaps = true;
    m_EnableRealtimeLightmaps = false;
    m_RealtimeEnvironmentLighting = true;
    m_BounceScale = m_AlbedoBoost = m_IndirectOutputScale = 1;
    m_UsingShadowmask = true;
}

template <class TransferFunction>
void LightingSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(6);
    transfer.Transfer(m_GIWorkflowMode, "m_GIWorkflowMode");
    transfer.Transfer(m_EnableBakedLightmaps, "m_EnableBakedLightmaps");
    transfer.Transfer(m_EnableRealtimeLightmaps, "m_EnableRealtimeLightmaps");
    transfer.Transfer(m_RealtimeEnvironmentLighting, "m_RealtimeEnvironmentLighting");
    // Three flags don't fill the space of a float, hence the padding. Reading and writing share
    // this function and so pad at the same places.
    transfer.Align();
    transfer.Transfer(m_BounceScale, "m_BounceScale");
    transfer.Transfer(m_AlbedoBoost, "m_AlbedoBoost");
    transfer.Transfer(m_IndirectOutputScale, "m_IndirectOutputScale");
    transfer.Transfer(m_UsingShadowmask, "m_UsingShadowmask");
    transfer.Align();
    if constexpr (TransferFunction::kIsReading)
    {
        // Stored values bypass the setters and get the same limits here: a bounce scale of 12
        // becomes 10, an albedo boost of 0.5 becomes 1. NaN fails the first comparison in Limit
        // and ends up as the upper limit.
        m_BounceScale = Limit(m_BounceScale, 0, 10);
        m_AlbedoBoost = Limit(m_AlbedoBoost, 1, 10);
        m_IndirectOutputScale = Limit(m_IndirectOutputScale, 0, 5);
    }
}
IMPLEMENT_OBJECT_TRANSFER(LightingSettings)
