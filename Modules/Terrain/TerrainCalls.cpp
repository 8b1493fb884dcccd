/*
 * Registers the native side of the script class QuarnEngine.Terrain and starts the registration of
 * layers, terrain data and trees. BindTerrainCalls runs one function for each group, and these
 * hand pairs of getter and setter, or single functions, to the binding templates under a script
 * name. The functions keep no state of their own: they work on the Terrain that the script call
 * passes in, on the TerrainManager, or on a global service. Where storing a value is enough, the
 * setter writes into the terrain's settings; otherwise the call goes to a method of Terrain.
 */
#include "Modules/Terrain/TerrainCalls.h"

#include "Modules/Terrain/Manager/TerrainManager.h"
#include "Modules/Terrain/Splats/TerrainLayer.h"
#include "Modules/Terrain/Terrain.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

// Has to be a macro: the literal is joined at compile time with others, as in TERRAIN "::Flush",
// which a constant could not do.
#define TERRAIN "QuarnEngine.Terrain"

namespace
{
// --- Settings ---

template <auto kField>
using SettingOf = std::remove_cvref_t<decltype(std::declval<TerrainSettings>().*kField)>;

// The type of the value comes from the field itself, so changing a field in TerrainSettings also
// changes the signature that is bound for scripts. The value is stored as it comes, without a
// range check or a notice.
template <auto kField>
void SetSetting(Terrain& self, SettingOf<kField> value)
{
    self.GetSettings().*kField = value;
}

// For fields where scripts read back just what is stored. The getter is a template argument and so
// cannot capture anything; the field reaches it as a template parameter instead.
template <auto kField>
void BindSetting(const char* name)
{
    BindProperty<[](Terrain& self) { return self.GetSettings().*kField; }, &SetSetting<kField>>(TERRAIN, name);
}

void BindSettings()
{
    using S = TerrainSettings;
    using T = Terrain;
    BindSetting<&S::heightmapMaximumLOD>("heightmapMaximumLOD");
    BindSetting<&S::shadowCastingMode>("shadowCastingMode");
    BindSetting<&S::reflectionProbeUsage>("reflectionProbeUsage");
    BindSetting<&S::drawHeightmap>("drawHeightmap");
    BindSetting<&S::enableHeightmapRayTracing>("enableHeightmapRayTracing");
    BindSetting<&S::drawTreesAndFoliage>("drawTreesAndFoliage");
    BindSetting<&S::collectDetailPatches>("collectDetailPatches");
    BindSetting<&S::ignoreQualitySettings>("ignoreQualitySettings");
    BindSetting<&S::keepUnusedRenderingResources>("keepUnusedRenderingResources");
    BindSetting<&S::preserveTreePrototypeLayers>("preserveTreePrototypeLayers");
    BindSetting<&S::editorRenderFlags>("editorRenderFlags");
    BindSetting<&S::treeMotionVectorModeOverride>("treeMotionVectorModeOverride");
    BindSetting<&S::renderingLayerMask>("renderingLayerMask");
    // The negated view of keepUnusedRenderingResources, with no field of its own. Setting this to
    // true stores false there, so the two properties always show opposite values.
    BindProperty<[](T& self) { return !self.GetSettings().keepUnusedRenderingResources; }, [](T& self, bool frees)
                 { self.GetSettings().keepUnusedRenderingResources = !frees; }>(TERRAIN,
                                                                                "freeUnusedRenderingResources");

    // The quality level may give other values than were set.
    BindProperty<&T::GetHeightmapPixelError, &SetSetting<&S::heightmapPixelError>>(TERRAIN, "heightmapPixelError");
    // The script name and the field differ here: basemapDistance is stored as splatMapDistance.
    BindProperty<&T::GetBasemapDistance, &SetSetting<&S::splatMapDistance>>(TERRAIN, "basemapDistance");
    // Unlike its neighbours, density is set through a method of Terrain, so do not turn it into a
    // plain SetSetting.
    BindProperty<&T::GetDetailObjectDensity, &T::SetDetailObjectDensity>(TERRAIN, "detailObjectDensity");
    BindProperty<&T::GetDetailObjectDistance, &SetSetting<&S::detailObjectDistance>>(TERRAIN, "detailObjectDistance");
    BindProperty<&T::GetTreeDistance, &SetSetting<&S::treeDistance>>(TERRAIN, "treeDistance");
    BindProperty<&T::GetTreeBillboardDistance, &SetSetting<&S::treeBillboardDistance>>(TERRAIN,
                                                                                       "treeBillboardDistance");
    BindProperty<&T::GetTreeCrossFadeLength, &SetSetting<&S::treeCrossFadeLength>>(TERRAIN, "treeCrossFadeLength");
    BindProperty<&T::GetTreeMaximumFullLODCount, &SetSetting<&S::treeMaximumFullLODCount>>(TERRAIN,
                                                                                           "treeMaximumFullLODCount");

    // These two read the stored value directly, but are written through Terrain, so BindSetting
    // would bypass the setter.
    BindProperty<[](T& self) { return self.GetSettings().treeLODBiasMultiplier; }, &T::SetTreeLODBiasMultiplier>(
        TERRAIN, "treeLODBiasMultiplier");
    BindProperty<[](T& self) { return self.GetSettings().drawInstanced; }, &T::SetDrawInstanced>(TERRAIN,
                                                                                                 "drawInstanced");
    BindProperty<&T::GetAllowAutoConnect, &T::SetAllowAutoConnect>(TERRAIN, "allowAutoConnect");
    BindProperty<&T::GetGroupingID, &T::SetGroupingID>(TERRAIN, "groupingID");
    BindInternalCall<&T::GetKeepsRenderersFor>(TERRAIN "::GetKeepUnusedCameraRenderingResources");
    BindInternalCall<&T::SetKeepsRenderersFor>(TERRAIN "::SetKeepUnusedCameraRenderingResources");
}

// --- Materials and light ---

void GetPropertyBlock(Terrain& self, Held<ShaderPropertySheet> destination)
{
    // A script may pass no block; there is nothing to fill then.
    if (!destination)
        return;
    // A terrain without a block clears the destination, so values left from an earlier use do not
    // pass for the terrain's own.
    if (const ShaderPropertySheet* const properties = self.GetSplatMaterialPropertyBlock())
        destination->CopyPropertiesFrom(*properties);
    else
        destination->Clear();
}

// One result as scripts get it: the probe is a script object here, where the native entry has a
// pointer to the probe.
struct ReflectionProbeBlendInfo
{
    ScriptingObjectPtr probe;
    float weight;
};

// Works in two steps: the search fills native entries for the terrain's world bounds, then these
// are turned into script values in the same order. If no probe is found, the list is still filled,
// from an empty array.
void GetClosestReflectionProbes(Terrain& self, ListResults<ReflectionProbeBlendInfo, "result"> result)
{
    dynamic_array<ReflectionProbeBlendEntry> closest(kMemTempAlloc);
    GetReflectionProbes().GetClosestProbes(self.GetWorldBounds(), nullptr, self.GetSettings().reflectionProbeUsage,
                                           closest);
    dynamic_array<ReflectionProbeBlendInfo> infos(kMemTempAlloc);
    for (const ReflectionProbeBlendEntry& entry : closest)
        infos.push_back({ScriptingWrapperForInstanceID(entry.probe->GetInstanceID()), entry.weight});
    result.Fill(infos);
}

// A terrain has an index and a scale and offset for each kind of lightmap. The kind is a template
// parameter because the lambdas cannot capture it; kDynamicLightmap, for example, ends up behind
// realtimeLightmapIndex.
template <LightmapKind kKind>
void BindLightmap(const char* indexName, const char* scaleOffsetName)
{
    BindProperty<[](Terrain& self) { return self.GetLightmapIndex(kKind); },
                 [](Terrain& self, int32_t index) { self.SetLightmapIndex(kKind, index); }>(TERRAIN, indexName);
    BindProperty<[](Terrain& self) { return self.GetLightmapScaleOffset(kKind); },
                 [](Terrain& self, const Vector4f& scaleOffset) { self.SetLightmapScaleOffset(kKind, scaleOffset); }>(
        TERRAIN, scaleOffsetName);
}

void BindMaterials()
{
    using T = Terrain;
    BindProperty<&T::GetMaterialTemplate, &T::SetMaterialTemplate>(TERRAIN, "materialTemplate");
    // Read-only, and null as long as the terrain has no pass materials.
    BindProperty<[](T& self) -> RenderTexture* {
        return self.GetPassMaterials() ? self.GetPassMaterials()->GetNormalMap() : nullptr;
    }>(TERRAIN, "normalmapTexture");
    BindInternalCall(TERRAIN "::SetSplatMaterialPropertyBlock", [](T& self, Held<ShaderPropertySheet> properties)
                     { self.SetSplatMaterialPropertyBlock(properties); });
    BindInternalCall<&GetPropertyBlock>(TERRAIN "::Internal_GetSplatMaterialPropertyBlock");
    BindInternalCall<&GetClosestReflectionProbes>(TERRAIN "::GetClosestReflectionProbes");
    BindLightmap<kStaticLightmap>("lightmapIndex", "lightmapScaleOffset");
    BindLightmap<kDynamicLightmap>("realtimeLightmapIndex", "realtimeLightmapScaleOffset");
    BindInternalCall("QuarnEngine.TerrainExtensions::UpdateGIMaterialsForTerrain_Injected",
                     [](int32_t terrainID, const Rectf& part)
                     {
                         // There may be no global illumination at hand, in which case the call
                         // does nothing.
                         if (GlobalIlluminationInterface* const illumination = GetGlobalIlluminationInterface())
                             illumination->UpdateMaterialsForTerrain(terrainID, part);
                     });
}

// --- The ground, and those around ---

/// Never loads one.
template <auto kNeighbor>
Terrain* GetNeighbor(Terrain& self)
{
    // Only the ID is taken from the reference, because following the reference itself could load
    // the terrain. A neighbor that is set but not loaded therefore reads as null.
    return dynamic_object_cast<Terrain>(Object::FindLoaded((self.GetNeighbors().*kNeighbor).GetInstanceID()));
}

// The braces fill the neighbors by position: left, top, right, bottom. As the four have the same
// type, a swapped pair would still compile.
void SetNeighbors(Terrain& self, PPtr<Terrain> left, PPtr<Terrain> top, PPtr<Terrain> right, PPtr<Terrain> bottom)
{
    self.SetNeighbors({left, top, right, bottom});
}

void BindGround()
{
    using T = Terrain;
    BindProperty<[](T& self) { return self.GetTerrainData(); }, &T::SetTerrainData>(TERRAIN, "terrainData");
    BindProperty<&T::GetPatchBoundsMultiplier, &T::SetPatchBoundsMultiplier>(TERRAIN, "patchBoundsMultiplier");
    BindInternalCall<&T::SampleHeight>(TERRAIN "::SampleHeight_Injected");
    BindInternalCall<&T::AddTreeInstance>(TERRAIN "::AddTreeInstance_Injected");
    BindInternalCall<&T::RemoveTrees>(TERRAIN "::RemoveTrees_Injected");
    BindInternalCall<&T::GetPosition>(TERRAIN "::GetPosition_Injected");
    BindInternalCall<&T::Flush>(TERRAIN "::Flush");
    BindInternalCall<&SetNeighbors>(TERRAIN "::SetNeighbors");
    // Scripts can only read single neighbors; to change one they pass the four together to
    // SetNeighbors.
    BindProperty<&GetNeighbor<&T::Neighbors::left>>(TERRAIN, "leftNeighbor");
    BindProperty<&GetNeighbor<&T::Neighbors::right>>(TERRAIN, "rightNeighbor");
    BindProperty<&GetNeighbor<&T::Neighbors::top>>(TERRAIN, "topNeighbor");
    BindProperty<&GetNeighbor<&T::Neighbors::bottom>>(TERRAIN, "bottomNeighbor");
}

// --- All terrains ---

void BindStaticCalls()
{
    // The functions in this group take no Terrain, which makes them static on the script side.
    BindProperty<&Heightmap::GetHeightmapFormat>(TERRAIN, "heightmapFormat");
    // The format is a constant, so a lambda is needed to give the binding something to call.
    BindProperty<[] { return TerrainPassMaterials::kNormalMapFormat; }>(TERRAIN, "normalmapFormat");
    BindProperty<&Heightmap::GetHolesFormat>(TERRAIN, "holesFormat");
    BindProperty<&Heightmap::GetCompressedHolesFormat>(TERRAIN, "compressedHolesFormat");
    // The first in the manager's list counts as the active one; null if the list is empty.
    BindProperty<[]() -> Terrain*
                 {
                     const dynamic_array<Terrain*>& terrains = TerrainManager::Get().GetActiveTerrains();
                     return terrains.empty() ? nullptr : terrains.front();
                 }>(TERRAIN, "activeTerrain");
    // The lambda returns by value, so the binding works on a copy of the manager's list.
    BindProperty<[] { return TerrainManager::Get().GetActiveTerrains(); }>(TERRAIN, "activeTerrains");
    // Gives the same terrains as activeTerrains, but puts them into a list that the script
    // supplies.
    BindInternalCall(TERRAIN "::Internal_FillActiveTerrainList", [](ListResults<Terrain, "terrainList"> list)
                     { list.Fill(TerrainManager::Get().GetActiveTerrains()); });
    BindInternalCall(TERRAIN "::SetConnectivityDirty", [] { TerrainManager::Get().SetConnectivityDirty(); });
    BindInternalCall(TERRAIN "::CreateTerrainGameObject",
                     [](TerrainData* data) { return TerrainManager::Get().CreateTerrainGameObject(data); });
}
} // namespace

// A new group of calls has to be added here. The groups above are in an unnamed namespace, so
// nothing outside can reach them.
void BindTerrainCalls()
{
    BindSettings();
    BindMaterials();
    BindGround();
    BindStaticCalls();
    BindTerrainLayerCalls();
    BindTerrainDataCalls();
    BindTreeCalls();
}
