#include "Runtime/Camera/ProbeVolumeContext.h"

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Lighting/LightProbeProxyVolume.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"

ProbeVolumeSample::ProbeVolumeSample()
    : light(GetDefaultTextureIDForDimension(kTexDim3D)), realtimeLight(GetDefaultTextureIDForDimension(kTexDim3D))
{
}

void ProbeVolumeContext::Reset()
{
    samples.clear();
    isEnabled =
        GetCurrentLightProbes().GetSharedData().data.GetProbeCount() > 0 && LightProbeProxyVolume::IsFeatureSupported();
}

static uint16_t GetIndex(const LightProbeProxyVolume* volume)
{
    return volume ? volume->GetFrameIndex() : RenderNode::kNoProbe;
}

uint16_t ProbeVolumeContext::GetRendererVolumeIndex(const Renderer& renderer) const
{
    if (!isEnabled || renderer.GetRendererData().flags.lightProbeUsage != kLightProbesProxyVolume)
        return RenderNode::kNoProbe;
    if (const auto* const volume = renderer.GetGameObject().GetComponent<LightProbeProxyVolume>())
        return GetIndex(volume);
    const int32_t otherID = renderer.GetLightProbeVolumeOverride().GetInstanceID();
    const auto* const other = otherID != 0 ? dynamic_object_cast<GameObject>(Object::FindLoaded(otherID)) : nullptr;
    return GetIndex(other ? other->GetComponent<LightProbeProxyVolume>() : nullptr);
}

uint16_t ProbeVolumeContext::GetVolumeIndex(int32_t volumeID) const
{
    return isEnabled && volumeID != 0
               ? GetIndex(dynamic_object_cast<LightProbeProxyVolume>(Object::FindLoaded(volumeID)))
               : RenderNode::kNoProbe;
}
