#include "Modules/Terrain/Terrain.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Lighting/Lightmaps/LightmapIndexShift.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>

// --- A set for each camera ---

SharedObjectRef<TerrainRenderer> Terrain::CreateGroundRenderer()
{
    if (!m_PatchGeometry)
        m_PatchGeometry = Adopt(NewWithLabel<TerrainPatchGeometry>(kMemTerrain));
    return Adopt(NewWithLabel<TerrainRenderer>(kMemTerrain, GetTerrainDataID(), m_PatchGeometry.Get(), GetPosition()));
}

TerrainRendererSet* Terrain::GetOrCreateRendererSet(int32_t cameraID)
{
    const auto frame = int32_t(GetTimeManager().GetFrameCount());
    TerrainRendererSet* set = std::ranges::find(m_RendererSets, cameraID, &TerrainRendererSet::camera);
    if (set == m_RendererSets.end())
    {
        if (!GetTerrainData())
            return nullptr;
        set = &m_RendererSets.emplace_back(cameraID, frame, CreateGroundRenderer());
        set->ground->properties = m_SplatProperties;
        set->details = Adopt(NewWithLabel<DetailRenderer>(kMemTerrain, *GetTerrainData(), GetPosition()));
        ApplyLightmaps(*set);
    }
    const int32_t motionVectorMode = m_Settings.treeMotionVectorModeOverride;
    if (!set->trees || set->trees->GetMotionVectorMode() != motionVectorMode)
        set->trees = Adopt(NewWithLabel<TreeRenderer>(kMemTerrain, *GetTerrainData(), GetPosition(), motionVectorMode));
    set->lastUsedFrame = frame;
    return set;
}

void Terrain::SetKeepsRenderersFor(int32_t cameraID, bool keeps)
{
    if (keeps)
        m_KeptCameras.insert(cameraID);
    else
        m_KeptCameras.erase(cameraID);
}

void Terrain::ReleaseUnusedRendererSets()
{
    constexpr int32_t kLongestRest = 100; // in frames
    const auto frame = int32_t(GetTimeManager().GetFrameCount());
    erase_if(m_RendererSets,
             [&](const TerrainRendererSet& set)
             {
                 const bool isKept = m_Settings.keepUnusedRenderingResources || GetKeepsRenderersFor(set.camera);
                 return (!isKept && frame - set.lastUsedFrame > kLongestRest) || !Object::FindLoaded(set.camera);
             });
}

void Terrain::Flush()
{
    m_RendererSets.clear_dealloc();
    m_PendingChanges = 0;
    m_ChangedTrees.clear();
    MarkNeighborhoodDirty();
}

// --- Changes ---

void Terrain::OnTerrainChanged(uint32_t flags)
{
    if (flags & (kEverythingChanged | kTerrainDataDestroyed))
        return Flush();
    if (flags & kResolutionChanged)
        ReloadGround();
    if (flags & kHolesChanged)
        RefreshGround();
    if (flags & kDetailLayerChanged) // the data know only now which patches those are
        for (TerrainRendererSet& set : m_RendererSets)
            set.details->RemoveDirtyPatches();
    m_PendingChanges |= flags;
}

void Terrain::OnTreeInstanceChanged(int32_t index)
{
    constexpr size_t kMostAlone = 100; // from there on, a new renderer is as quick
    if (m_ChangedTrees.size() < kMostAlone)
        m_ChangedTrees.push_back(uint32_t(index));
    else
        m_PendingChanges |= kTreeInstancesChanged;
}

/// Remakes the ground's renderer. Those who still draw with the old one keep it as it is.
void Terrain::ReloadGround()
{
    for (TerrainRendererSet& set : m_RendererSets)
    {
        if (set.ground->IsOnlyReference())
        {
            set.ground->ReloadPatchTable();
            continue;
        }
        set.ground = CreateGroundRenderer();
        set.ground->properties = m_SplatProperties;
        ApplyLightmaps(set);
    }
}

void Terrain::RefreshGround()
{
    for (TerrainRendererSet& set : m_RendererSets)
        set.ground->RefreshPatchErrorsAndHoles();
}

void Terrain::ForgetTrees()
{
    for (TerrainRendererSet& set : m_RendererSets)
        set.trees = {};
}

/// Scripts may let trees grow in every frame.
void Terrain::UpdateChangedTrees(const TerrainData& data)
{
    for (TerrainRendererSet& set : m_RendererSets)
        if (set.trees && !m_ChangedTrees.empty() &&
            !(set.trees->IsOnlyReference() &&
              std::ranges::all_of(m_ChangedTrees, [&](uint32_t tree) { return set.trees->UpdateTree(tree, data); })))
            set.trees = {};
    m_ChangedTrees.clear();
}

void Terrain::PrepareRendererSets()
{
    if (TerrainData* const data = GetTerrainData())
        data->GetTreeDatabase().FollowDisplay();
    if (const Vector3f position = GetPosition(); position != m_RenderedPosition)
    {
        if (std::exchange(m_RenderedPosition, position).y != position.y)
            MarkNeighborhoodDirty();
        for (TerrainRendererSet& set : m_RendererSets)
        {
            set.ground->SetPosition(position);
            set.details->SetPosition(position);
        }
        ForgetTrees();
    }
    ReleaseUnusedRendererSets();
    ApplyPendingChanges();
    UpdateMaterialTemplate();
}

void Terrain::ApplyPendingChanges()
{
    const uint32_t changes = std::exchange(m_PendingChanges, 0);
    if (!GetTerrainData())
    {
        if (!m_RendererSets.empty())
            Flush();
        return;
    }
    if (changes & kHeightsChanged)
        ReloadGround();
    if (changes & (kHeightsChangedLodDeferred | kHolesChangedLodDeferred))
        RefreshGround();
    if (changes & (kHeightsChanged | kHeightsChangedLodDeferred))
        MarkNeighborhoodDirty();
    if (changes & kTreeInstancesChanged)
        ForgetTrees();
    UpdateChangedTrees(*GetTerrainData());
}

// --- What they know of the terrain ---

void Terrain::RestoreSplatTextures()
{
    const SharedObjectRef<const ShaderPropertySheet> present(m_SplatProperties.Get());
    if (present && HasUnloadedTexture(*present))
        SetSplatMaterialPropertyBlock(present.Get());
}

void Terrain::SetSplatMaterialPropertyBlock(const ShaderPropertySheet* properties)
{
    m_SplatProperties = {};
    if (properties)
    {
        m_SplatProperties = Adopt(NewWithLabel<ShaderPropertySheet>(kMemTerrain, kMemTerrain));
        m_SplatProperties->CopyPropertiesFrom(*properties);
        RestoreUnloadedTextures(*m_SplatProperties);
        m_SplatProperties->ComputeHashes();
    }
    for (TerrainRendererSet& set : m_RendererSets)
        set.ground->properties = m_SplatProperties;
}

int32_t Terrain::GetLightmapIndex(LightmapKind kind) const
{
    return m_LightmapIndex[kind] == RendererData::kNoLightmap ? -1 : m_LightmapIndex[kind];
}

void Terrain::SetLightmapIndex(LightmapKind kind, int32_t index)
{
    if (index > RendererData::kNoLightmap)
    {
        LogError("Lightmap index must be less than %d", int32_t(RendererData::kNoLightmap));
        index = RendererData::kNoLightmap;
    }
    m_LightmapIndex[kind] = uint16_t(index);
    ApplyLightmaps();
}

void Terrain::ShiftLightmapIndices(const LightmapIndexShift& baked, const LightmapIndexShift& realtime)
{
    baked.Apply(m_LightmapIndex[kStaticLightmap]);
    realtime.Apply(m_LightmapIndex[kDynamicLightmap]);
    ApplyLightmaps();
}

void Terrain::SetLightmapScaleOffset(LightmapKind kind, const Vector4f& scaleOffset)
{
    if (m_LightmapTilingOffset[kind] == scaleOffset)
        return;
    m_LightmapTilingOffset[kind] = scaleOffset;
    ApplyLightmaps();
    ReportObjectChanged(this);
}

void Terrain::ApplyLightmaps()
{
    for (TerrainRendererSet& set : m_RendererSets)
        ApplyLightmaps(set);
}

void Terrain::ApplyLightmaps(TerrainRendererSet& set) const
{
    const Vector4f &inner = m_DynamicUVST, &outer = m_LightmapTilingOffset[kDynamicLightmap];
    TerrainRenderer& ground = *set.ground;
    ground.lightmapScaleOffset[kStaticLightmap] = m_LightmapTilingOffset[kStaticLightmap];
    ground.lightmapScaleOffset[kDynamicLightmap] = {inner.x * outer.x, inner.y * outer.y, inner.z * outer.x + outer.z,
                                                    inner.w * outer.y + outer.w};
    for (int32_t kind = 0; kind < kLightmapKindCount; ++kind)
    {
        ground.lightmapIndex[kind] = set.details->lightmapIndex[kind] = m_LightmapIndex[kind];
        set.details->lightmapScaleOffset[kind] = ground.lightmapScaleOffset[kind];
    }
}
