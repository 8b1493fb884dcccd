#pragma once

#include "Modules/Terrain/Details/DetailRenderer.h"
#include "Modules/Terrain/Ground/TerrainPatchGeometry.h"
#include "Modules/Terrain/Passes/TerrainPassMaterials.h"
#include "Modules/Terrain/TerrainData.h"
#include "Modules/Terrain/Trees/TreeRenderer.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/GameCode/Behaviour.h"

#include <memory>
#include <set>

class Mesh;
struct LightmapIndexShift;

/// The settings for drawing a terrain. The quality level may overrule the distances, the density, the number of trees
/// and the pixel error: see Terrain::GetTreeDistance and its like.
struct TerrainSettings
{
    float treeDistance = 5000;
    float treeBillboardDistance = 50; ///< beyond it, trees are pictures of trees
    float treeCrossFadeLength = 5;
    int32_t treeMaximumFullLODCount = 50; ///< kept for scripts: only distances decide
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

    // These aren't stored.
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

/// The renderers that draw a terrain for one camera. Draws hold references to the parts.
struct TerrainRendererSet
{
    int32_t camera; ///< instance ID
    int32_t lastUsedFrame;
    SharedObjectRef<TerrainRenderer> ground;
    SharedObjectRef<TreeRenderer> trees; ///< none: the trees are others than before
    SharedObjectRef<DetailRenderer> details;
};

/// Puts terrain data into a scene. Its corner is where the transform is; rotation and scale don't count.
///
///     auto* terrain = gameObject.GetComponent<Terrain>();
///     terrain->SetTerrainData(data);
///     terrain->SampleHeight({100, 0, 20});
///
/// While it is active, the TerrainManager has each camera draw it, with renderers of the camera's own: these are made
/// when a camera first sees the terrain, and go when none has for a while. Changes of the data reach them at the
/// camera's next look.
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
    void MainThreadCleanup() override;

    // --- Settings ---

    /// The settings that may be changed without telling anybody.
    TerrainSettings& GetSettings() { return m_Settings; }
    const TerrainSettings& GetSettings() const { return m_Settings; }

    // These are the quality level's, if it says anything about them.
    float GetHeightmapPixelError() const;
    float GetBasemapDistance() const;
    float GetDetailObjectDensity() const;
    float GetDetailObjectDistance() const;
    float GetTreeDistance() const;
    float GetTreeBillboardDistance() const;
    float GetTreeCrossFadeLength() const;
    int32_t GetTreeMaximumFullLODCount() const;

    void SetDetailObjectDensity(float density);
    void SetTreeLODBiasMultiplier(float multiplier);
    /// Sets whether patches are drawn as instances. The setting holds for all active terrains: those beside each other
    /// must look alike. Ground is drawn without instances if its shader, or that of an effect, doesn't know patches.
    void SetDrawInstanced(bool drawInstanced);

    // Terrains of a group find their neighbours by themselves: see TerrainManager.
    bool GetAllowAutoConnect() const { return m_AllowAutoConnect; }
    void SetAllowAutoConnect(bool allow);
    int32_t GetGroupingID() const { return m_GroupingID; }
    void SetGroupingID(int32_t group);

    // --- The data ---

    TerrainData* GetTerrainData() const { return m_TerrainData; }
    int32_t GetTerrainDataID() const { return m_TerrainData.GetInstanceID(); }
    void SetTerrainData(PPtr<TerrainData> data);
    /// Connects an active terrain with its data.
    void AttachToTerrainData(TerrainData& data);
    /// Called when the data have changed. `flags` are TerrainChangedFlags.
    void OnTerrainChanged(uint32_t flags);
    void OnTreeInstanceChanged(int32_t index);

    // These change the terrain data. Without data they do nothing.
    void AddTreeInstance(const TreeInstance& tree);
    void RemoveTrees(const Vector2f& center, float radius, int32_t prototypeIndex); ///< see TreeDatabase
    Vector3f GetPatchBoundsMultiplier() const;
    void SetPatchBoundsMultiplier(const Vector3f& multiplier);

    // --- Where it is ---

    Vector3f GetPosition() const;
    AABB GetLocalBounds() const; ///< zero without data
    AABB GetWorldBounds() const;
    /// The height of the ground at a place, over the terrain's own height. Without data it is 0, with an error in the
    /// log.
    float SampleHeight(const Vector3f& worldPosition) const;

    // --- Those beside it. Their ground meets its own without a gap. ---

    struct Neighbors
    {
        PPtr<Terrain> left, top, right, bottom; ///< top: along z

        bool operator==(const Neighbors&) const = default;
    };
    const Neighbors& GetNeighbors() const { return m_Neighbors; }
    void SetNeighbors(const Neighbors& neighbors);
    /// The neighbours. For drawing, those without data or with another number of heights don't count.
    TerrainNeighborhood GetNeighborhood(bool forDrawing) const;

    // --- Materials ---

    PPtr<Material> GetMaterialTemplate() const { return m_MaterialTemplate; }
    void SetMaterialTemplate(PPtr<Material> material);
    /// The materials of the passes. Null while the terrain is not active.
    TerrainPassMaterials* GetPassMaterials() const { return m_PassMaterials.get(); }
    void RefreshPassMaterials(const TerrainNeighborhood& neighborhood);
    /// Sets more properties for the ground, beside those of its material. Null removes them.
    void SetSplatMaterialPropertyBlock(const ShaderPropertySheet* properties);
    const ShaderPropertySheet* GetSplatMaterialPropertyBlock() const { return m_SplatProperties.Get(); }
    /// Loads textures of that block again which scripts have only unloaded.
    void RestoreSplatTextures();

    // --- Lightmaps ---

    int32_t GetLightmapIndex(LightmapKind kind) const; ///< -1: none
    void SetLightmapIndex(LightmapKind kind, int32_t index);
    void ShiftLightmapIndices(const LightmapIndexShift& baked, const LightmapIndexShift& realtime);
    const Vector4f& GetLightmapScaleOffset(LightmapKind kind) const { return m_LightmapTilingOffset[kind]; }
    void SetLightmapScaleOffset(LightmapKind kind, const Vector4f& scaleOffset);
    /// The place of the terrain among the inputs of its global illumination.
    const Vector4f& GetChunkLightmapScaleOffset() const { return m_ChunkDynamicUVST; }
    const Hash128& GetExplicitProbeSetHash() const { return m_ExplicitProbeSetHash; }

    // --- Renderers, a set for each camera ---

    /// Brings all sets up to date, before any camera's look.
    void PrepareRendererSets();
    /// The renderers for a camera, which are made if need be. Null without data. Holds until the next call.
    TerrainRendererSet* GetOrCreateRendererSet(int32_t cameraID);
    void Flush(); ///< the renderers are rebuilt

    // Renderers are kept for these cameras. Those of others go when they have not been used for a while.
    bool GetKeepsRenderersFor(int32_t cameraID) const { return m_KeptCameras.count(cameraID) != 0; }
    void SetKeepsRenderersFor(int32_t cameraID, bool keeps);

    /// A square from (0, 0, 0) to (1, 0, 1), for drawing the terrain flat.
    Mesh* GetQuadMesh();

private:
    ~Terrain() override = default;

    template <class T>
    T GetEffective(uint32_t overrideBit, T qualityValue, T own) const;
    void DetachFromTerrainData();
    void UpdateMaterialTemplate();
    void MarkNeighborhoodDirty();
    void ReleaseUnusedRendererSets();
    void ApplyPendingChanges();
    SharedObjectRef<TerrainRenderer> CreateGroundRenderer();
    void ReloadGround();
    void RefreshGround();
    void ForgetTrees();
    void UpdateChangedTrees(const TerrainData& data);
    void ApplyLightmaps(TerrainRendererSet& set) const;
    void ApplyLightmaps();

    // Stored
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

    Neighbors m_Neighbors;
    std::unique_ptr<TerrainPassMaterials> m_PassMaterials;
    int32_t m_SplatMaterialID = 0; // with which the data knows the terrain
    SharedObjectRef<ShaderPropertySheet> m_SplatProperties;
    dynamic_array<TerrainRendererSet> m_RendererSets{kMemTerrain};
    std::set<int32_t> m_KeptCameras;
    uint32_t m_PendingChanges = 0; // TerrainChangedFlags
    dynamic_array<uint32_t> m_ChangedTrees{kMemTerrain};
    Vector3f m_RenderedPosition = Vector3f::kZero;
    SharedObjectRef<TerrainPatchGeometry> m_PatchGeometry;
    OwnedObject<Mesh> m_QuadMesh;
};
