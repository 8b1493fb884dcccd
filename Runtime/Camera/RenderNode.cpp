#include "Runtime/Camera/RenderNode.h"

#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Shaders/ShaderPropertySheet.h"

void RenderNode::InitFromRenderer(const BaseRenderer& source, uint32_t fade)
{
    static_cast<RendererData&>(*this) = source.GetRendererData();
    kind = kOrdinary;
    layer = source.GetLayer();
    materialCount = 0;
    meshID = 0;
    lodFade = uint16_t(fade);
    lodFadeMode = uint8_t(fade >> 16);
    lodMask = 0;
    properties = nullptr;
    propertiesKey = 0;
    propertiesLayoutHash = 0;
    proxyVolume = kNoProbe;
    reflectionProbes[0] = reflectionProbes[1] = kNoProbe;
    probeAnchorBounds = worldBounds;
    lightProbe = {};
    materials = nullptr;
    drawData = nullptr;
    draw = nullptr;
    drawBatch = nullptr;
    cleanup = nullptr;
    capabilities = 0;
    geometryFlags = 0;
    rendererID = 0;
    renderer = &source;
}

void RenderNode::SetCustomProperties(const ShaderPropertySheet* sheet)
{
    properties = sheet;
    if (sheet)
        sheet->AddRef();
}

void RenderNode::SetupLightingData(int32_t, int32_t&, uint16_t volume, const LightProbeContext&)
{
    // Provisional: there are neither reflection probes nor light probes.
    proxyVolume = volume;
    if (flags.lightProbeUsage == kLightProbesProxyVolume && volume == kNoProbe)
        flags.lightProbeUsage = kLightProbesBlend;
}

void RenderNode::ClearLightingData()
{
    flags.reflectionProbeUsage = kReflectionProbesOff;
    flags.lightProbeUsage = kLightProbesOff;
    proxyVolume = kNoProbe;
    reflectionProbes[0] = reflectionProbes[1] = kNoProbe;
}
