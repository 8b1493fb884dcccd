#pragma once

#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Graphics/Renderers/BaseRenderer.h"
#include "Runtime/Math/Vector4f.h"

class Material;

/// How a terrain is drawn. The quality level may overrule the distances, the density, the number of trees and the pixel
/// error: see Terrain::GetTreeDistance and its like.
struct TerrainSettings
{
    float treeDistance = 5000;
    float treeBillboardDistance = 50; ///< beyond it, trees are pictures of trees
    float treeCrossFadeLength = 5;
    int32_t treeMaximumFullLODCount = 50; ///< the nearest; the others are pictures, too
    float detailObjectDistance = 80;
    float detailObjectDensity = 1;   ///< from 0 to 1
    float heightmapPixelError = 5;   ///< how far the ground may be from the truth, on the screen
    float splatMapDistance = 1000;   ///< beyond it, the base map stands for all layers
    int32_t heightmapMaximumLOD = 0; ///< the finest level of patches
    ShadowCastingMode shadowCastingMode = kShadowCastingTwoSided;
    bool drawHeightmap = true;
    bool drawInstanced = false;
    bool drawTreesAndFoliage = true;
    bool staticShadowCaster = false;
    bool ignoreQualitySettings = false;
    ReflectionProbeUsage reflectionProbeUsage = kReflectionProbesBlend;
    bool bakeLightProbesForTrees = true;
    bool preserveTreePrototypeLayers = false;
    uint32_t renderingLayerMask = 1;
    bool enableHeightmapRayTracing = true;
    bool enableTreesAndDetailsRayTracing = false;
    static constexpr int32_t kPrefabsMotionVectorMode = 3;
    int32_t treeMotionVectorModeOverride = kPrefabsMotionVectorMode; ///< else a MotionVectorMode

    // Not stored.
    float treeLODBiasMultiplier = 1;
    bool collectDetailPatches = true; ///< those out of sight go
    enum EditorRenderFlags : uint32_t
    {
        kRenderHeightmap = 1,
        kRenderTrees = 2,
        kRenderDetails = 4,
    };
    uint32_t editorRenderFlags = kRenderHeightmap | kRenderTrees | kRenderDetails;
    bool keepUnusedRenderingResources = false;
};

/// Puts terrain data into a scene. Its corner is where the transform is; rotation and scale don't count.
///
///     auto* terrain = gameObject.GetComponent<Terrain>();
///     terrain->SetTerrainData(data);
///     terrain->SampleHeight({100, 0, 20});
///
/// Main thread only.
class Terrain final : public Behaviour
{
    DECLARE_NATIVE_CLASS(Terrain, Behaviour, 218)
    DECLARE_OBJECT_TRANSFER()

public:
    Terrain(MemLabelId label, ObjectCreationMode mode);

    void Reset() override;
    void ResetFromComponents() override { Reset(); }
    void AddToManager() override;
    void RemoveFromManager() override;

    /// What may be changed without telling anybody.
    TerrainSettings& GetSettings() { return m_Settings; }
    const TerrainSettings& GetSettings() const { return m_Settings; }

    // As the quality level has them, if it says so.
    float GetHeightmapPixelError() const;
    float GetBasemapDistance() const;
    float GetDetailObjectDensity() const;
    float GetDetailObjectDistance() const;
    float GetTreeDistance() const;
    float GetTreeBillboardDistance() const;
    float GetTreeCrossFadeLength() const;
    int32_t GetTreeMaximumFullLODCount() const;

    // --- The data ---

    TerrainData* GetTerrainData() const { return m_TerrainData; }
    int32_t GetTerrainDataID() const { return m_TerrainData.GetInstanceID(); }
    void SetTerrainData(PPtr<TerrainData> data);
    /// The terrain is active, and its data is there.
    void AttachToTerrainData(TerrainData& data);
    /// `flags` are TerrainChangedFlags.
    void OnTerrainChanged(uint32_t flags);
    void OnTreeInstanceChanged(int32_t index);

    // --- Where it is ---

    Vector3f GetPosition() const;
    AABB GetLocalBounds() const; ///< zero without data
    AABB GetWorldBounds() const;
    /// Over the terrain's own. 0, with an error in the log, without data.
    float SampleHeight(const Vector3f& worldPosition) const;

private:
    ~Terrain() override = default;

    template <class T>
    T GetEffective(uint32_t overrideBit, T qualityValue, T own) const;
    void DetachFromTerrainData();

    PPtr<TerrainData> m_TerrainData;
    TerrainSettings m_Settings;
    PPtr<Material> m_MaterialTemplate;
    uint16_t m_LightmapIndex[kLightmapKindCount];
    Vector4f m_LightmapTilingOffset[kLightmapKindCount];
    Hash128 m_ExplicitProbeSetHash;
    Vector4f m_DynamicUVST;
    Vector4f m_ChunkDynamicUVST;
    int32_t m_GroupingID = 0;
    bool m_AllowAutoConnect = false;
};
