#include "Runtime/Camera/RenderNode.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/Transform.h"

static constexpr LightProbeSample kNoLightProbe; // copied as one block

static Material* FindLoadedMaterial(int32_t materialID)
{
    return dynamic_object_cast<Material>(Object::FindLoaded(materialID));
}

void RenderNode::InitFromRenderer(const BaseRenderer& source, uint32_t fade, uint32_t inLayer)
{
    static_cast<RendererData&>(*this) = source.GetRendererData();
    layer = inLayer;
    materialCount = 0;
    meshID = 0;
    lodFade = uint16_t(fade);
    lodFadeMode = uint8_t(fade >> 16);
    lodMask = 0;
    properties = nullptr;
    propertiesKey = 0;
    propertiesLayoutHash = 0;
    proxyVolume = kNoProbe;
    anchorProbe = kNoProbe;
    probeAnchorBounds = worldBounds;
    lightProbe = kNoLightProbe;
    materials = nullptr;
    drawData = nullptr;
    draw = nullptr;
    drawBatch = nullptr;
    sortBias = 0;
    order = 0;
    capabilities = 0;
    geometryFlags = 0;
    rendererID = 0;
    sceneHandle = -1;
    renderer = &source;
}

static RenderNodeProperties HoldProperties(const ShaderPropertySheet* sheet, RenderNodeMemory& memory)
{
    if (!sheet)
        return {};
    memory.Hold(*sheet);
    return {sheet, sheet->GetValueHash() << 1, sheet->GetLayoutHash()};
}

void RenderNode::SetCustomProperties(const ShaderPropertySheet* sheet, RenderNodeMemory& memory)
{
    const RenderNodeProperties held = HoldProperties(sheet, memory);
    properties = held.sheet;
    propertiesKey = held.valueHash;
    propertiesLayoutHash = held.layoutHash;
}

template <class T>
static T* AllocateArray(RenderNodeMemory& memory, uint32_t count)
{
    return static_cast<T*>(memory.Allocate(uint32_t(count * sizeof(T)), alignof(T)));
}

void RenderNode::SetCustomPropertiesPerMaterial(const ShaderPropertySheet* const* sheets, uint32_t count,
                                                RenderNodeMemory& memory)
{
    if (count <= 1)
        return SetCustomProperties(count == 1 ? sheets[0] : nullptr, memory);
    auto* held = AllocateArray<RenderNodeProperties>(memory, count);
    if (!held)
        return SetCustomProperties(nullptr, memory);
    for (uint32_t i = 0; i < count; ++i)
        held[i] = HoldProperties(sheets[i], memory);
    materialProperties = held;
    propertiesKey = 1;
    propertiesLayoutHash = 0;
}

// --- Light ---

void RenderNode::SetupLightingData(int32_t probeAnchor, int32_t& hint, uint16_t volume,
                                   const LightProbeContext& lightProbes)
{
    const auto* anchor = probeAnchor != 0 ? dynamic_object_cast<Transform>(Object::FindLoaded(probeAnchor)) : nullptr;
    const ReflectionProbeSamplingBounds sampling = ReflectionProbeAnchorManager::GetSamplingBounds(anchor, worldBounds);
    probeAnchorBounds = sampling.bounds;
    anchorProbe = sampling.probe ? uint16_t(sampling.probe->GetRecordIndex()) : kNoProbe;
    proxyVolume = volume;
    if (flags.lightProbeUsage == kLightProbesProxyVolume && volume == kNoProbe)
        flags.lightProbeUsage = kLightProbesBlend;

    lightProbe = kNoLightProbe;
    lightProbe.index = hint;
    const LightProbeMode mode = EvaluateLightProbeMode(lightProbes, *this);
    const bool usesCells =
        flags.lightProbeUsage == kLightProbesBlend || flags.lightProbeUsage == kLightProbesProxyVolume;
    if (mode == kLightProbesLightmapped || mode == kLightProbesAmbient || mode == kLightProbesOwn || !usesCells)
        return;
    lightProbes.FindTetrahedron(
        anchor ? ReflectionProbeAnchorManager::GetAnchorPosition(*anchor) : worldBounds.m_Center, hint, lightProbe);
    hint = lightProbe.index;
}

void RenderNode::ClearLightingData()
{
    flags.reflectionProbeUsage = kReflectionProbesOff;
    flags.lightProbeUsage = kLightProbesOff;
    proxyVolume = kNoProbe;
    anchorProbe = kNoProbe;
}

// --- Materials ---

/// Empty slots and missing materials get the default one.
template <class Find, class GetData>
static void FillMaterials(RenderNode& node, const BaseRenderer& source, RenderNodeMemory& memory,
                          Material* (*getDefault)(), Find find, GetData getData)
{
    const uint32_t count = uint32_t(source.GetMaterialCount());
    auto* list = count > 0 ? AllocateArray<RenderNodeMaterial>(memory, count) : nullptr;
    node.materials = list;
    node.materialCount = list ? count : 0;
    for (uint32_t i = 0; i < node.materialCount; ++i)
    {
        const int32_t materialID = source.GetMaterial(int32_t(i));
        Material* own = materialID != 0 ? find(materialID) : nullptr;
        Material* drawn = own ? own : getDefault();
        const SharedMaterialData* const data = drawn ? getData(*drawn) : nullptr;
        if (data)
            memory.Hold(*data);
        list[i] = {data, own ? own->GetCustomRenderQueue() : -1};
    }
}

void RenderNode::SetupMaterials(const BaseRenderer& source, RenderNodeMemory& memory)
{
    FillMaterials(
        *this, source, memory, &Material::GetDefaultMaterial,
        [](int32_t materialID) -> Material* { return PPtr<Material>(materialID); },
        [](Material& material) { return &material.GetSharedMaterialData(); });
}

void RenderNode::FillMaterialList(const BaseRenderer& source, RenderNodeMemory& memory)
{
    FillMaterials(*this, source, memory, &Material::GetDefaultMaterialIfMade, &FindLoadedMaterial,
                  [](Material& material) { return material.GetSharedMaterialDataIfReady(); });
}

void RenderNode::ShareMaterials(const RenderNode& other)
{
    materials = other.materials;
    materialCount = other.materialCount;
}

bool CheckAllMaterials(const BaseRenderer& renderer)
{
    for (int32_t i = 0; i < renderer.GetMaterialCount(); ++i)
    {
        const int32_t materialID = renderer.GetMaterial(i);
        Material* material = materialID != 0 ? FindLoadedMaterial(materialID) : Material::GetDefaultMaterialIfMade();
        if (!material || !material->IsReadyForRendering())
            return false;
    }
    return true;
}
