/*
 * Keeps the list of enabled volumes and rebuilds the ProbeVolumeContext from it at each Update.
 * There a volume gets its number, brings its bounds and textures up to date, and adds its sample,
 * so that its number is the index of its sample. Changed light probes are reported by a global
 * callback, but changed ambient light is found by comparison with the probe kept from before.
 */
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/LightProbeProxyVolume.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_Update("LightProbeProxyVolumeManager.Update", kProfilerRender);

static StaticObject<LightProbeProxyVolumeManager> s_Manager(kMemManager);

LightProbeProxyVolumeManager& GetLightProbeProxyVolumeList()
{
    return *s_Manager;
}

static void OnLightProbesChanged(void* volumes)
{
    for (LightProbeProxyVolume* volume : *static_cast<dynamic_array<LightProbeProxyVolume*>*>(volumes))
        volume->OnChange();
}

LightProbeProxyVolumeManager::LightProbeProxyVolumeManager()
{
    // The list itself is the callback's argument, and the destructor has to pass the same pair to
    // unregister.
    GlobalCallbacks::Get().lightProbesChanged.Register(&OnLightProbesChanged, &m_Volumes);
}

LightProbeProxyVolumeManager::~LightProbeProxyVolumeManager()
{
    GlobalCallbacks::Get().lightProbesChanged.Unregister(&OnLightProbesChanged, &m_Volumes);
}

void LightProbeProxyVolumeManager::AddVolume(LightProbeProxyVolume& volume)
{
    m_Volumes.push_back(&volume);
}

void LightProbeProxyVolumeManager::RemoveVolume(LightProbeProxyVolume& volume)
{
    volume.SetFrameIndex(RenderNode::kNoProbe);
    // The last volume takes the free place, so the order of the list, and with it the numbers, can
    // change at the next Update.
    erase_swap_back(m_Volumes, &volume);
}

void LightProbeProxyVolumeManager::Update()
{
    const ProfilerMarker::AutoSample sample(s_Update);
    // Comes before the early return, so that no samples are left over once the last volume is
    // gone.
    m_Context.Reset();
    if (m_Volumes.empty())
        return;
    const LightingSettings* const lighting = GetLightingSettings();
    const bool hasRealtimeLight = lighting && lighting->GetRealtimeGI() && GetLODGroupManagerPtr()->HasGroups();
    const SphericalHarmonicsL2& ambientProbe = GetRenderSettings().GetFinalAmbientProbe();
    const bool hasAmbientChanged = !std::ranges::equal(ambientProbe.sh, m_AmbientProbe.sh);
    m_AmbientProbe = ambientProbe;
    for (LightProbeProxyVolume* volume : m_Volumes)
    {
        if (hasAmbientChanged)
            volume->OnAmbientLightChange();
        volume->SetFrameIndex(uint16_t(m_Context.samples.size()));
        volume->UpdateBounds();
        if (m_Context.isEnabled)
            volume->UpdateTextures(hasRealtimeLight);
        m_Context.samples.push_back(volume->GetSample());
    }
}
