/*
 * Keeps the solver's far light in step with the scene by comparing the hash of what is wanted with
 * m_Current, the hash of what the solver has. If they differ, a new cubemap goes to the manager,
 * or the old one is removed. UpdateNow computes the cubemap on the spot; UpdateLater lets it pass
 * through a ring of readbacks, whose next one to finish is at m_Oldest.
 */
#include "Modules/GlobalIllumination/Inputs/SolverEnvironment.h"

#include "Modules/GlobalIllumination/HLRTManager.h"
#include "Modules/GlobalIllumination/Inputs/GIChangeHashes.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

static ProfilerMarker s_UpdateEnvironment("EnlightenRuntimeManager.UpdateEnvironmentLighting", kProfilerLighting);

/// Returns zero if no environment is wanted.
static Hash128 GetWantedEnvironment()
{
    return GetLightingSettings()->GetRealtimeEnvironmentLighting() ? ComputeEnvironmentLightingHash() : Hash128();
}

SolverEnvironment::~SolverEnvironment()
{
    ResetReadbacks();
}

void SolverEnvironment::ResetReadbacks()
{
    for (EnvironmentReadback& readback : m_Readbacks)
        readback.Reset();
}

void SolverEnvironment::UpdateEnvironmentLighting(HLRTManager& manager)
{
    const ProfilerMarker::AutoSample sample(s_UpdateEnvironment);
    // Reading and clearing are one step, so a call of Invalidate that comes after it is kept for
    // the next update.
    if (m_IsInvalid.exchange(false))
    {
        // Zero would not do here: it stands for none, and if none were wanted, nothing would be
        // sent.
        m_Current = kUnknownEnvironment;
        for (EnvironmentReadback& readback : m_Readbacks)
            readback.MarkOutdated();
    }
    if (GetGraphicsCaps().m_HasAsyncGPUReadback && GetRenderSettings().UsesSkyboxAmbient())
        UpdateLater(GetWantedEnvironment(), manager);
    else
        UpdateNow(GetWantedEnvironment(), manager);
}

void SolverEnvironment::UpdateNow(const Hash128& wanted, HLRTManager& manager)
{
    // UpdateLater may have left some under way. Their pictures are dropped.
    for (EnvironmentReadback& readback : m_Readbacks)
        if (readback.Poll() == EnvironmentReadback::kReady)
            readback.Reset();
    if (m_Current == wanted)
        return;
    // Set before the cubemap is computed, so a failure is not repeated at each update.
    m_Current = wanted;
    float texels[kFloatCount];
    if (wanted != Hash128() && ComputeEnvironmentCubemap(kResolution, texels))
        manager.SetEnvironment(ToGeoGuid(kName), kResolution, texels);
    else
        manager.RemoveEnvironment(ToGeoGuid(kName));
}

void SolverEnvironment::UpdateLater(const Hash128& wanted, HLRTManager& manager)
{
    EnvironmentReadback& oldest = m_Readbacks[m_Oldest];
    // Read first, because Finish leaves the readback idle.
    const Hash128 arrived = oldest.GetEnvironment();
    const EnvironmentReadback::Status status = oldest.Poll();
    if (status == EnvironmentReadback::kReady)
    {
        float texels[kFloatCount];
        oldest.Finish(texels);
        if (wanted != Hash128())
        {
            manager.SetEnvironment(ToGeoGuid(kName), kResolution, texels);
            m_Current = arrived;
        }
    }
    // After slot 2 comes (2 + 1) % 3 = 0. A failure leaves m_Current as it was, so the loop below
    // can start again.
    if (status == EnvironmentReadback::kReady || status == EnvironmentReadback::kFailed)
        m_Oldest = (m_Oldest + 1) % kReadbackCount;

    if (m_Current == wanted)
        return;
    if (wanted == Hash128())
    {
        m_Current = wanted;
        manager.RemoveEnvironment(ToGeoGuid(kName));
        return;
    }
    // From slot 2 the order is 2, 0, 1. If all are busy with other skies, a later update tries
    // again.
    for (uint32_t i = 0; i < kReadbackCount; ++i)
    {
        EnvironmentReadback& readback = m_Readbacks[(m_Oldest + i) % kReadbackCount];
        if (readback.GetEnvironment() == wanted)
            return;
        if (readback.IsIdle())
        {
            readback.Start(wanted, kResolution);
            return;
        }
    }
}

bool SolverEnvironment::SetTexels(const dynamic_array<float>& texels, HLRTManager* manager)
{
    if (texels.empty())
    {
        m_Current.Reset();
        return true;
    }
    // 8 * 8 texels, 6 faces and 4 channels make 1536 floats.
    if (texels.size() != kFloatCount)
        return false;
    ResetReadbacks(); // those under way have an older sky
    m_IsInvalid = false;
    // The scene's hash is noted although other texels are sent, so updates leave them alone until
    // that hash changes.
    m_Current = GetWantedEnvironment();
    if (manager)
        manager->SetEnvironment(ToGeoGuid(kName), kResolution, texels.data());
    return true;
}
