#include "Modules/Terrain/Terrain.h"

#include "Modules/Terrain/TerrainManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(Terrain, "Terrain")

// --- How it is stored ---

template <class Enumeration, class TransferFunction>
static void TransferEnumeration(Enumeration& value, const char* name, TransferFunction& transfer)
{
    int32_t number = int32_t(value);
    transfer.Transfer(number, name);
    if constexpr (TransferFunction::kIsReading)
        value = Enumeration(number);
}

template <class TransferFunction>
void Terrain::Transfer(TransferFunction& transfer)
{
    constexpr uint32_t kHiddenReference = kMetaHidden | kMetaReference;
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
    TransferEnumeration(s.shadowCastingMode, "m_ShadowCastingMode", transfer);
    if (transfer.IsVersionSmallerOrEqual(3))
    {
        bool castsShadows = s.shadowCastingMode != kShadowCastingOff;
        transfer.Transfer(castsShadows, "m_CastShadows");
        s.shadowCastingMode = castsShadows ? kShadowCastingTwoSided : kShadowCastingOff;
    }
    transfer.Transfer(s.drawHeightmap, "m_DrawHeightmap");
    transfer.Transfer(s.drawInstanced, "m_DrawInstanced");
    transfer.Transfer(s.drawTreesAndFoliage, "m_DrawTreesAndFoliage");
    transfer.Transfer(s.staticShadowCaster, "m_StaticShadowCaster", kMetaReference);
    transfer.Align();
    transfer.Transfer(s.ignoreQualitySettings, "m_IgnoreQualitySettings");
    transfer.Align();
    TransferEnumeration(s.reflectionProbeUsage, "m_ReflectionProbeUsage", transfer);
    transfer.Transfer(m_MaterialTemplate, "m_MaterialTemplate");
    transfer.Transfer(m_LightmapIndex[kStaticLightmap], "m_LightmapIndex", kHiddenReference);
    transfer.Transfer(m_LightmapIndex[kDynamicLightmap], "m_LightmapIndexDynamic", kHiddenReference);
    transfer.Transfer(m_LightmapTilingOffset[kStaticLightmap], "m_LightmapTilingOffset", kHiddenReference);
    transfer.Transfer(m_LightmapTilingOffset[kDynamicLightmap], "m_LightmapTilingOffsetDynamic", kHiddenReference);
    transfer.Transfer(m_ExplicitProbeSetHash, "m_ExplicitProbeSetHash", kHiddenReference);
    transfer.Transfer(s.bakeLightProbesForTrees, "m_BakeLightProbesForTrees");
    transfer.Transfer(s.preserveTreePrototypeLayers, "m_PreserveTreePrototypeLayers");
    transfer.Align();
    transfer.Transfer(m_DynamicUVST, "m_DynamicUVST", kHiddenReference);
    transfer.Transfer(m_ChunkDynamicUVST, "m_ChunkDynamicUVST", kHiddenReference);
    transfer.Align();
    transfer.Transfer(m_GroupingID, "m_GroupingID");
    if (transfer.IsVersionSmallerOrEqual(5))
        s.renderingLayerMask = 1;
    else
        transfer.Transfer(s.renderingLayerMask, "m_RenderingLayerMask");
    transfer.Transfer(m_AllowAutoConnect, "m_AllowAutoConnect");
    transfer.Transfer(s.enableHeightmapRayTracing, "m_EnableHeightmapRayTracing", kMetaReference);
    transfer.Transfer(s.enableTreesAndDetailsRayTracing, "m_EnableTreesAndDetailsRayTracing", kMetaReference);
    transfer.Align();
    TransferEnumeration(s.treeMotionVectorModeOverride, "m_TreeMotionVectorModeOverride", transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Terrain)

// --- Life ---

Terrain::Terrain(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true)
{
    Terrain::Reset();
}

void Terrain::Reset()
{
    constexpr Vector4f kWhole(1, 1, 0, 0);
    m_Settings = {};
    m_Settings.renderingLayerMask = RendererData().renderingLayerMask; // as renderers have it
    for (int32_t kind = 0; kind < kLightmapKindCount; ++kind)
    {
        m_LightmapIndex[kind] = RendererData::kNoLightmap;
        m_LightmapTilingOffset[kind] = kWhole;
    }
    m_DynamicUVST = m_ChunkDynamicUVST = kWhole;
    m_GroupingID = 0;
    m_AllowAutoConnect = false;
}

void Terrain::AddToManager()
{
    TerrainManager::AddTerrain(*this);
    if (TerrainData* data = m_TerrainData)
        AttachToTerrainData(*data);
}

void Terrain::RemoveFromManager()
{
    TerrainManager::RemoveTerrain(*this);
    DetachFromTerrainData();
}

// --- The data ---

void Terrain::SetTerrainData(PPtr<TerrainData> data)
{
    if (m_TerrainData == data)
        return;
    if (IsAddedToManager())
        DetachFromTerrainData();
    m_TerrainData = data;
    TerrainData* loaded = IsAddedToManager() ? GetTerrainData() : nullptr;
    if (loaded)
        AttachToTerrainData(*loaded);
}

void Terrain::AttachToTerrainData(TerrainData& data)
{
    data.AddUser(*this);
}

void Terrain::DetachFromTerrainData()
{
    if (auto* data = static_cast<TerrainData*>(Object::FindLoaded(m_TerrainData.GetInstanceID())))
        data->RemoveUser(*this);
}

void Terrain::OnTerrainChanged(uint32_t flags)
{
    // Provisional: there are no renderers yet that could be out of date.
}

void Terrain::OnTreeInstanceChanged(int32_t index)
{
    // Provisional: as above.
}

// --- The quality level ---

template <class T>
T Terrain::GetEffective(uint32_t overrideBit, T qualityValue, T own) const
{
    const bool isOverridden = uint32_t(GetQualitySettings().GetCurrent().terrainQualityOverrides) & overrideBit;
    return isOverridden && !m_Settings.ignoreQualitySettings ? qualityValue : own;
}

float Terrain::GetHeightmapPixelError() const
{
    return GetEffective(0x01, GetQualitySettings().GetCurrent().terrainPixelError, m_Settings.heightmapPixelError);
}
float Terrain::GetBasemapDistance() const
{
    return GetEffective(0x02, GetQualitySettings().GetCurrent().terrainBasemapDistance, m_Settings.splatMapDistance);
}
float Terrain::GetDetailObjectDensity() const
{
    return GetEffective(0x04, GetQualitySettings().GetCurrent().terrainDetailDensityScale,
                        m_Settings.detailObjectDensity);
}
float Terrain::GetDetailObjectDistance() const
{
    return GetEffective(0x08, GetQualitySettings().GetCurrent().terrainDetailDistance, m_Settings.detailObjectDistance);
}
float Terrain::GetTreeDistance() const
{
    return GetEffective(0x10, GetQualitySettings().GetCurrent().terrainTreeDistance, m_Settings.treeDistance);
}
float Terrain::GetTreeBillboardDistance() const
{
    return GetEffective(0x20, GetQualitySettings().GetCurrent().terrainBillboardStart,
                        m_Settings.treeBillboardDistance);
}
float Terrain::GetTreeCrossFadeLength() const
{
    return GetEffective(0x40, GetQualitySettings().GetCurrent().terrainFadeLength, m_Settings.treeCrossFadeLength);
}
int32_t Terrain::GetTreeMaximumFullLODCount() const
{
    return GetEffective(0x80, GetQualitySettings().GetCurrent().terrainMaxTrees, m_Settings.treeMaximumFullLODCount);
}

// --- Where it is ---

Vector3f Terrain::GetPosition() const
{
    return GetGameObject().GetTransform()->GetPosition();
}

AABB Terrain::GetLocalBounds() const
{
    const TerrainData* data = m_TerrainData;
    return data ? data->GetHeightmap().GetBounds() : AABB::kZero;
}

AABB Terrain::GetWorldBounds() const
{
    const AABB bounds = GetLocalBounds();
    return {bounds.GetCenter() + GetPosition(), bounds.GetExtent()};
}

float Terrain::SampleHeight(const Vector3f& worldPosition) const
{
    const TerrainData* data = m_TerrainData;
    if (!data)
    {
        LogErrorObject(GetInstanceID(), "Terrain has no valid TerrainData!");
        return 0;
    }
    const Vector3f place = worldPosition - GetPosition(), size = data->GetHeightmap().GetSize();
    return data->GetHeightmap().GetInterpolatedHeight(place.x / size.x, place.z / size.z);
}
