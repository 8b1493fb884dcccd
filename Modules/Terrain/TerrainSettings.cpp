#include "Modules/Terrain/Manager/TerrainManager.h"
#include "Modules/Terrain/Terrain.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/TexturesOfSheet.h"

#include <algorithm>

// --- How it is stored ---

/// Transfers an enumeration without a sign that is stored with one. See TransferEnum for all others.
template <class Enumeration, class TransferFunction>
static void TransferWithSign(Enumeration& value, const char* name, TransferFunction& transfer)
{
    int32_t number = int32_t(value);
    transfer.Transfer(number, name);
    if constexpr (TransferFunction::kIsReading)
        value = Enumeration(number);
}

template <class TransferFunction>
void Terrain::Transfer(TransferFunction& transfer)
{
    constexpr uint32_t kHiddenNotAnimatable = kMetaHidden | kMetaNotAnimatable;
    TerrainSettings& s = m_Settings;

    Super::Transfer(transfer);
    transfer.SetVersion(6);
    PPtr<TerrainData> data = m_TerrainData;
    transfer.Transfer(data, "m_TerrainData");
    if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
        SetTerrainData(data);
    transfer.Transfer(s.treeDistance, "m_TreeDistance");
    transfer.Transfer(s.treeBillboardDistance, "m_TreeBillboardDistance");
    transfer.Transfer(s.treeCrossFadeLength, "m_TreeCrossFadeLength");
    transfer.Transfer(s.treeMaximumFullLODCount, "m_TreeMaximumFullLODCount");
    transfer.Transfer(s.detailObjectDistance, "m_DetailObjectDistance");
    transfer.Transfer(s.detailObjectDensity, "m_DetailObjectDensity");
    transfer.Transfer(s.heightmapPixelError, "m_HeightmapPixelError");
    transfer.Transfer(s.splatMapDistance, "m_SplatMapDistance");
    transfer.Transfer(s.heightmapMaximumLOD, "m_HeightmapMaximumLOD");
    TransferWithSign(s.shadowCastingMode, "m_ShadowCastingMode", transfer);
    if (transfer.IsVersionSmallerOrEqual(3))
    {
        bool castsShadows = s.shadowCastingMode != kShadowCastingOff;
        transfer.Transfer(castsShadows, "m_CastShadows");
        s.shadowCastingMode = castsShadows ? kShadowCastingTwoSided : kShadowCastingOff;
    }
    transfer.Transfer(s.drawHeightmap, "m_DrawHeightmap");
    transfer.Transfer(s.drawInstanced, "m_DrawInstanced");
    transfer.Transfer(s.drawTreesAndFoliage, "m_DrawTreesAndFoliage");
    transfer.Transfer(s.staticShadowCaster, "m_StaticShadowCaster", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(s.ignoreQualitySettings, "m_IgnoreQualitySettings");
    transfer.Align();
    TransferWithSign(s.reflectionProbeUsage, "m_ReflectionProbeUsage", transfer);
    transfer.Transfer(m_MaterialTemplate, "m_MaterialTemplate");
    if constexpr (TransferFunction::kIsRemapping)
        TransferUsedTextures(m_SplatProperties.Get(), transfer);
    transfer.Transfer(m_LightmapIndex[kStaticLightmap], "m_LightmapIndex", kHiddenNotAnimatable);
    transfer.Transfer(m_LightmapIndex[kDynamicLightmap], "m_LightmapIndexDynamic", kHiddenNotAnimatable);
    transfer.Transfer(m_LightmapTilingOffset[kStaticLightmap], "m_LightmapTilingOffset", kHiddenNotAnimatable);
    transfer.Transfer(m_LightmapTilingOffset[kDynamicLightmap], "m_LightmapTilingOffsetDynamic", kHiddenNotAnimatable);
    transfer.Transfer(m_ExplicitProbeSetHash, "m_ExplicitProbeSetHash", kHiddenNotAnimatable);
    transfer.Transfer(s.bakeLightProbesForTrees, "m_BakeLightProbesForTrees");
    transfer.Transfer(s.preserveTreePrototypeLayers, "m_PreserveTreePrototypeLayers");
    transfer.Align();
    transfer.Transfer(m_DynamicUVST, "m_DynamicUVST", kHiddenNotAnimatable);
    transfer.Transfer(m_ChunkDynamicUVST, "m_ChunkDynamicUVST", kHiddenNotAnimatable);
    transfer.Align();
    transfer.Transfer(m_GroupingID, "m_GroupingID");
    if (transfer.IsVersionSmallerOrEqual(5))
        s.renderingLayerMask = 1;
    else
        transfer.Transfer(s.renderingLayerMask, "m_RenderingLayerMask");
    transfer.Transfer(m_AllowAutoConnect, "m_AllowAutoConnect");
    transfer.Transfer(s.enableHeightmapRayTracing, "m_EnableHeightmapRayTracing", kMetaNotAnimatable);
    transfer.Transfer(s.enableTreesAndDetailsRayTracing, "m_EnableTreesAndDetailsRayTracing", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(s.treeMotionVectorModeOverride, "m_TreeMotionVectorModeOverride");
}
IMPLEMENT_OBJECT_TRANSFER(Terrain)

// --- The quality level ---

/// The settings that a quality level overrides. Projects and scripts know the numbers.
enum TerrainQualityOverrides : uint32_t
{
    kOverridesPixelError = 0x01,
    kOverridesBasemapDistance = 0x02,
    kOverridesDetailDensity = 0x04,
    kOverridesDetailDistance = 0x08,
    kOverridesTreeDistance = 0x10,
    kOverridesBillboardStart = 0x20,
    kOverridesFadeLength = 0x40,
    kOverridesMaxTrees = 0x80
};

template <class T>
T Terrain::GetEffective(uint32_t overrideBit, T qualityValue, T own) const
{
    const bool isOverridden = uint32_t(GetQualitySettings().GetCurrent().terrainQualityOverrides) & overrideBit;
    return isOverridden && !m_Settings.ignoreQualitySettings ? qualityValue : own;
}

float Terrain::GetHeightmapPixelError() const
{
    return GetEffective(kOverridesPixelError, GetQualitySettings().GetCurrent().terrainPixelError,
                        m_Settings.heightmapPixelError);
}
float Terrain::GetBasemapDistance() const
{
    return GetEffective(kOverridesBasemapDistance, GetQualitySettings().GetCurrent().terrainBasemapDistance,
                        m_Settings.splatMapDistance);
}
float Terrain::GetDetailObjectDensity() const
{
    return GetEffective(kOverridesDetailDensity, GetQualitySettings().GetCurrent().terrainDetailDensityScale,
                        m_Settings.detailObjectDensity);
}
float Terrain::GetDetailObjectDistance() const
{
    return GetEffective(kOverridesDetailDistance, GetQualitySettings().GetCurrent().terrainDetailDistance,
                        m_Settings.detailObjectDistance);
}
float Terrain::GetTreeDistance() const
{
    return GetEffective(kOverridesTreeDistance, GetQualitySettings().GetCurrent().terrainTreeDistance,
                        m_Settings.treeDistance);
}
float Terrain::GetTreeBillboardDistance() const
{
    return GetEffective(kOverridesBillboardStart, GetQualitySettings().GetCurrent().terrainBillboardStart,
                        m_Settings.treeBillboardDistance);
}
float Terrain::GetTreeCrossFadeLength() const
{
    return GetEffective(kOverridesFadeLength, GetQualitySettings().GetCurrent().terrainFadeLength,
                        m_Settings.treeCrossFadeLength);
}
int32_t Terrain::GetTreeMaximumFullLODCount() const
{
    return GetEffective(kOverridesMaxTrees, GetQualitySettings().GetCurrent().terrainMaxTrees,
                        m_Settings.treeMaximumFullLODCount);
}

// --- Changes that others must hear of ---

void Terrain::SetDetailObjectDensity(float density)
{
    // Renderers see the difference when a camera looks next.
    m_Settings.detailObjectDensity = density > 0 ? std::min(density, 1.0F) : 0;
}

void Terrain::SetTreeLODBiasMultiplier(float multiplier)
{
    if (!(multiplier > 0))
    {
        LogWarningObject(GetInstanceID(), "treeLODBiasMultiplier must be greater than 0. Clamp to 0.001.");
        multiplier = 0.001F;
    }
    m_Settings.treeLODBiasMultiplier = multiplier;
}

void Terrain::SetDrawInstanced(bool drawInstanced)
{
    TerrainData* const data = m_TerrainData;
    if (!data || drawInstanced == m_Settings.drawInstanced)
        return;
    m_Settings.drawInstanced = drawInstanced;
    for (Terrain* terrain : TerrainManager::Get().GetActiveTerrains())
    {
        terrain->m_Settings.drawInstanced = drawInstanced;
        terrain->RefreshPassMaterials(terrain->GetNeighborhood(true));
    }
    ReportObjectChanged(data);
    data->NotifyUsers(kHeightsChangedLodDeferred);
}

void Terrain::SetAllowAutoConnect(bool allow)
{
    if (std::exchange(m_AllowAutoConnect, allow) != allow)
        TerrainManager::Get().SetConnectivityDirty();
}

void Terrain::SetGroupingID(int32_t group)
{
    if (std::exchange(m_GroupingID, group) != group)
        TerrainManager::Get().SetConnectivityDirty();
}
