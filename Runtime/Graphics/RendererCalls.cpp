#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#define RENDERER "QuarnEngine.Renderer"

namespace
{
using PropertyBlock = Held<ShaderPropertySheet>;
using RequiredPropertyBlock = Required<ShaderPropertySheet, "dest">;

/// How much a reflection probe adds to what a renderer mirrors.
struct ReflectionProbeBlendInfo
{
    ScriptingObjectPtr probe;
    float weight;
};

// --- Materials ---

dynamic_array<PPtr<Material>> GetInstantiatedMaterials(Renderer& self)
{
    dynamic_array<PPtr<Material>> materials;
    for (int32_t i = 0; i < self.GetMaterialCount(); ++i)
        materials.push_back(self.GetAndAssignInstantiatedMaterial(i, false));
    return materials;
}

PPtr<Material> GetSharedMaterial(Renderer& self)
{
    return PPtr<Material>(self.GetMaterialCount() > 0 ? self.GetMaterial(0) : 0);
}

void SetMaterial(Renderer& self, PPtr<Material> material)
{
    self.SetMaterialCount(std::max<size_t>(self.GetMaterialArray().size(), 1));
    self.SetMaterial(material.GetInstanceID(), 0);
}

void SetMaterialArray(Renderer& self, Required<ScriptingArrayPtr, "m"> materials, int32_t length)
{
    const uint32_t count = std::min(uint32_t(std::max(length, 0)), GetScriptingArrayLength(materials));
    self.SetMaterialCount(count);
    for (uint32_t i = 0; i < count; ++i)
        self.SetMaterial(GetInstanceIDFromScriptingWrapper(GetScriptingArrayElement(materials, i)), int32_t(i));
}

// --- Reflections ---

void GetClosestReflectionProbes(Renderer& self, ListResults<ReflectionProbeBlendInfo, "result"> result)
{
    dynamic_array<ReflectionProbeBlendEntry> closest(kMemTempAlloc);
    GetReflectionProbes().GetClosestProbes(self.GetWorldAABB(), self.GetProbeAnchor(),
                                           self.GetRendererData().flags.reflectionProbeUsage, closest);
    dynamic_array<ReflectionProbeBlendInfo> infos(kMemTempAlloc);
    for (const ReflectionProbeBlendEntry& entry : closest)
        infos.push_back({ScriptingWrapperForInstanceID(entry.probe->GetInstanceID()), entry.weight});
    result.Fill(infos);
}

// --- Properties ---

bool HasMaterialSlot(const Renderer& self, int32_t index)
{
    if (uint32_t(index) < uint32_t(self.GetMaterialCount()))
        return true;
    LogError("MaterialPropertyBlock index %d is out of range", index);
    return false;
}

const ShaderPropertySheet* WithHashes(ShaderPropertySheet* properties)
{
    if (properties)
    {
        RestoreUnloadedTextures(*properties);
        properties->ComputeHashes();
    }
    return properties;
}

void CopyProperties(const ShaderPropertySheet* source, ShaderPropertySheet& destination)
{
    if (source)
        destination.CopyPropertiesFrom(*source);
    else
        destination.Clear();
}

void SetStaticLightmapST(Renderer& self, const Vector4f& scaleOffset)
{
    if (self.GetRendererData().staticBatchSubMeshCount > 0)
        LogWarningObject(self.GetInstanceID(),
                         "The renderer %s is a part of a static batch. Setting the lightmap scale and offset will "
                         "not affect the rendering. The scale and offset is already burnt into the lightmapping UVs "
                         "in the static batch.",
                         self.GetName());
    self.SetLightmapST(scaleOffset, kStaticLightmap);
}

/// Scripts name the two lightmaps by any number.
LightmapKind ToLightmapKind(int32_t number)
{
    return number == 0 ? kStaticLightmap : kDynamicLightmap;
}

/// A field of the settings, for reading.
#define FLAG(field) [](const Renderer& self) { return int32_t(self.GetRendererData().flags.field); }
#define BOOL_FLAG(field) [](const Renderer& self) { return self.GetRendererData().flags.field != 0; }

void BindSettings()
{
    BindProperty<&Renderer::GetEnabled, &Renderer::SetEnabled>(RENDERER, "enabled");
    BindProperty<&Renderer::IsVisibleInScene>(RENDERER, "isVisible");
    BindProperty<FLAG(shadowCastingMode), &Renderer::SetShadowCastingMode>(RENDERER, "shadowCastingMode");
    BindProperty<BOOL_FLAG(receivesShadows), &Renderer::SetReceivesShadows>(RENDERER, "receiveShadows");
    BindProperty<[](const Renderer& self) { return self.IsForceRenderingOff(); }, &Renderer::SetForceRenderingOff>(
        RENDERER, "forceRenderingOff");
    BindInternalCall(RENDERER "::GetIsStaticShadowCaster", BOOL_FLAG(isStaticShadowCaster));
    BindInternalCall<&Renderer::SetStaticShadowCaster>(RENDERER "::SetIsStaticShadowCaster");
    BindProperty<FLAG(motionVectorMode), &Renderer::SetMotionVectorMode>(RENDERER, "motionVectorGenerationMode");
    BindProperty<[](const Renderer& self) { return self.GetRendererData().renderingLayerMask; },
                 &Renderer::SetRenderingLayerMask>(RENDERER, "renderingLayerMask");
    BindProperty<[](const Renderer& self) { return self.GetRendererData().rendererPriority; },
                 &Renderer::SetRendererPriority>(RENDERER, "rendererPriority");
    BindProperty<FLAG(rayTracingMode), &Renderer::SetRayTracingMode>(RENDERER, "rayTracingMode");
    BindProperty<BOOL_FLAG(isDynamicOccludee), &Renderer::SetDynamicOccludee>(RENDERER, "allowOcclusionWhenDynamic");
}

void BindLighting()
{
    BindProperty<FLAG(lightProbeUsage), &Renderer::SetLightProbeUsage>(RENDERER, "lightProbeUsage");
    BindProperty<FLAG(reflectionProbeUsage), &Renderer::SetReflectionProbeUsage>(RENDERER, "reflectionProbeUsage");
    BindProperty<&Renderer::GetProbeAnchor, [](Renderer& self, PPtr<Transform> anchor)
                 { self.SetProbeAnchor(anchor.GetInstanceID()); }>(RENDERER, "probeAnchor");
    BindProperty<&Renderer::GetLightProbeVolumeOverride, &Renderer::SetLightProbeVolumeOverride>(
        RENDERER, "lightProbeProxyVolumeOverride");
    BindInternalCall<&GetClosestReflectionProbes>(RENDERER "::GetClosestReflectionProbesInternal");

    BindInternalCall(RENDERER "::GetLightmapIndex", [](const Renderer& self, int32_t lightmap)
                     { return self.GetLightmapIndex(ToLightmapKind(lightmap)); });
    BindInternalCall(RENDERER "::SetLightmapIndex", [](Renderer& self, int32_t index, int32_t lightmap)
                     { self.SetLightmapIndex(index, ToLightmapKind(lightmap)); });
    BindInternalCall(RENDERER "::GetLightmapST_Injected", [](const Renderer& self, int32_t lightmap)
                     { return self.GetRendererData().lightmapScaleOffset[ToLightmapKind(lightmap)]; });
    BindInternalCall(RENDERER "::SetLightmapST_Injected",
                     [](Renderer& self, const Vector4f& scaleOffset, int32_t lightmap)
                     { self.SetLightmapST(scaleOffset, ToLightmapKind(lightmap)); });
    BindInternalCall<&SetStaticLightmapST>(RENDERER "::SetStaticLightmapST_Injected");
}

void BindSorting()
{
    BindProperty<&Renderer::GetSortingLayerName, &Renderer::SetSortingLayerName>(RENDERER, "sortingLayerName");
    BindProperty<&Renderer::GetSortingLayerID, &Renderer::SetSortingLayerID>(RENDERER, "sortingLayerID");
    BindProperty<[](const Renderer& self) { return int32_t(self.GetSortingOrder()); },
                 [](Renderer& self, int32_t order) { self.SetSortingOrder(int16_t(order)); }>(RENDERER, "sortingOrder");
    BindProperty<[](const Renderer& self) { return self.GetRendererData().sortingKey; }>(RENDERER, "sortingKey");
    BindProperty<[](const Renderer& self) { return self.GetSortingGroupID(0); },
                 [](Renderer& self, uint32_t id) { self.SetSortingGroupID(id, 0); }>(RENDERER, "sortingGroupID");
    BindProperty<[](const Renderer& self) { return self.GetSortingGroupOrder(0); }, [](Renderer& self, uint32_t order)
                 { self.SetSortingGroupOrder(order, 0); }>(RENDERER, "sortingGroupOrder");
    BindProperty<[](const Renderer& self) { return self.GetRendererData().sortingGroup; }>(RENDERER, "sortingGroupKey");
}

void SetPropertyBlockForMaterial(Renderer& self, PropertyBlock properties, int32_t index)
{
    if (HasMaterialSlot(self, index))
        self.SetPropertyBlockForMaterial(uint32_t(index), WithHashes(properties));
}

void GetPropertyBlockForMaterial(Renderer& self, RequiredPropertyBlock destination, int32_t index)
{
    if (HasMaterialSlot(self, index))
        CopyProperties(self.GetPropertyBlockForMaterial(uint32_t(index)), destination);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindProperty<&Renderer::GetWorldAABB, &Renderer::SetWorldBounds>(RENDERER, "bounds");
        BindProperty<&Renderer::GetLocalBounds, &Renderer::SetLocalBounds>(RENDERER, "localBounds");
        BindInternalCall<&Renderer::ResetBounds>(RENDERER "::ResetBounds");
        BindInternalCall<&Renderer::ResetLocalBounds>(RENDERER "::ResetLocalBounds");
        BindProperty<&Renderer::GetWorldToLocalMatrix>(RENDERER, "worldToLocalMatrix");
        BindProperty<&Renderer::GetLocalToWorldMatrix>(RENDERER, "localToWorldMatrix");

        BindInternalCall(RENDERER "::GetMaterial",
                         [](Renderer& self) { return self.GetAndAssignInstantiatedMaterial(0, false); });
        BindInternalCall<&GetSharedMaterial>(RENDERER "::GetSharedMaterial");
        BindInternalCall<&SetMaterial>(RENDERER "::SetMaterial");
        BindInternalCall<&GetInstantiatedMaterials>(RENDERER "::GetMaterialArray");
        BindInternalCall<&Renderer::GetMaterialArray>(RENDERER "::GetSharedMaterialArray");
        BindInternalCall(RENDERER "::CopyMaterialArray", [](Renderer& self, Results<Material, "m"> materials)
                         { materials.Fill(GetInstantiatedMaterials(self)); });
        BindInternalCall(RENDERER "::CopySharedMaterialArray", [](Renderer& self, Results<Material, "m"> materials)
                         { materials.Fill(self.GetMaterialArray()); });
        BindInternalCall<&SetMaterialArray>(RENDERER "::SetMaterialArray");
        BindInternalCall<&Renderer::GetMaterialCount>(RENDERER "::GetMaterialCount");

        BindInternalCall(RENDERER "::Internal_SetPropertyBlock", [](Renderer& self, PropertyBlock properties)
                         { self.SetPropertyBlock(WithHashes(properties)); });
        BindInternalCall(RENDERER "::Internal_GetPropertyBlock", [](Renderer& self, RequiredPropertyBlock destination)
                         { CopyProperties(self.GetCustomProperties(), destination); });
        BindInternalCall<&SetPropertyBlockForMaterial>(RENDERER "::Internal_SetPropertyBlockMaterialIndex");
        BindInternalCall<&GetPropertyBlockForMaterial>(RENDERER "::Internal_GetPropertyBlockMaterialIndex");
        BindInternalCall(RENDERER "::HasPropertyBlock", [](const Renderer& self)
                         { return self.GetCustomProperties() || self.HasPropertyBlockPerMaterial(); });

        BindProperty<&Renderer::GetStaticBatchRoot, &Renderer::SetStaticBatchRoot>(RENDERER,
                                                                                   "staticBatchRootTransform");
        BindProperty<[](const Renderer& self) { return self.GetStaticBatchMeshID(); }>(RENDERER, "staticBatchIndex");
        BindInternalCall<&Renderer::SetStaticBatchInfo>(RENDERER "::SetStaticBatchInfo");
        BindProperty<[](const Renderer& self) { return self.GetRendererData().staticBatchSubMeshCount != 0; }>(
            RENDERER, "isPartOfStaticBatch");

        BindSettings();
        BindLighting();
        BindSorting();
    });
} // namespace
