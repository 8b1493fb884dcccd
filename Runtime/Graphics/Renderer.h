#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Graphics/Renderers/BaseRenderer.h"

class LightProbeContext;
class LODGroup;
class Material;
class RenderNodeMemory;
class Transform;
struct RenderNode;

inline MessageIdentifier kOnBecameVisible("OnBecameVisible", kMessageToScripts);
inline MessageIdentifier kOnBecameInvisible("OnBecameInvisible", kMessageToScripts);
inline MessageIdentifier kOnWillRenderObject("OnWillRenderObject", kMessageToScripts | kMessageSkipsDisabledBehaviours |
                                                                       kMessageInImplementedMask);

/// Makes a game object visible. Derived classes say what there is to draw.
///
/// While it is enabled and its game object is active, it has a node in the RendererScene, and the RendererUpdateManager
/// keeps its matrices and bounds in step with the transform: ask for them here, and they are up to date.
///
///     renderer.SetMaterial(material->GetInstanceID(), 0);
///     renderer.GetWritableCustomProperties().SetFloat(s_Glow, 1);
///     const AABB& box = renderer.GetWorldAABB();
///
/// Main thread only, except for the data that jobs update and copy: see BaseRenderer.
class Renderer : public Component, public BaseRenderer
{
    DECLARE_NATIVE_CLASS(Renderer, Component, 25)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr int32_t kNoHandle = -1;

    Renderer(MemLabelId label, ObjectCreationMode mode, RendererType type);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void ResetFromComponents() override;
    void SupportedMessagesDidChange(uint32_t messageMask) override;
    void Deactivate(DeactivateOperation operation) override;
    bool HasEnabledFlag() const override { return true; }
    bool GetEnabled() const override { return m_Enabled; }
    void SetEnabled(bool enabled) override;

    // --- Being seen ---

    virtual void BecameVisible();
    virtual void BecameInvisible();
    bool IsVisibleInScene() const { return m_Data.flags.isVisible && IsInScene(); }

    bool IsInScene() const { return m_SceneHandle != kNoHandle; }
    int32_t GetSceneHandle() const { return m_SceneHandle; }        ///< the index of its node
    void SetSceneHandle(int32_t handle) { m_SceneHandle = handle; } ///< called by the scene, when it moves the node

    /// Lets the renderer enter or leave the scene if its state has changed.
    void UpdateSceneRegistration(bool refreshSortingGroup);
    /// Concrete renderers call it with false when they have nothing to draw at the moment.
    void SetRenderable(bool renderable);

    // --- Place ---

    /// The transform by which it is drawn: for static batches that of their root. Jobs that ask hold the object
    /// registry.
    Transform& GetTransformForRendering() const;
    /// Whether the transform stands in for a root that is missing.
    static bool IsIdentityTransform(const Transform& transform);
    Matrix4x4f GetLocalToWorldMatrix() const;
    Matrix4x4f GetWorldToLocalMatrix() const;
    const Matrix4x4f& GetWorldMatrix();
    const AABB& GetWorldAABB();
    const AABB& GetLocalAABB();
    virtual const AABB& GetLocalBounds() { return GetLocalAABB(); } ///< as scripts set them

    /// The bounds of the mesh or picture that it draws, also for renderers that are in no scene. Returns false without
    /// one.
    virtual bool GetAssetBounds(AABB&) const { return false; }

    // Bounds that are set stay until they are reset.
    virtual void SetLocalBounds(const AABB& bounds);
    virtual void SetWorldBounds(const AABB& bounds);
    virtual void ResetLocalBounds();
    virtual void ResetBounds();

    void SetStaticBatchInfo(uint32_t firstSubMesh, uint32_t subMeshCount);
    void ClearStaticBatchInfo();
    PPtr<Transform> GetStaticBatchRoot() const { return m_StaticBatchRoot; }
    void SetStaticBatchRoot(PPtr<Transform> root) { m_StaticBatchRoot = root; }

    // --- Materials, by sub-mesh ---

    int32_t GetMaterialCount() const override { return int32_t(m_Materials.size()); }
    int32_t GetMaterial(int32_t index) const override { return m_Materials[index].GetInstanceID(); }
    virtual void SetMaterial(int32_t materialID, int32_t index);
    void SetMaterialCount(size_t count);
    void SetMaterialArray(const dynamic_array<PPtr<Material>>& materials);
    const dynamic_array<PPtr<Material>>& GetMaterialArray() const { return m_Materials; }
    /// The renderer's own copy of the material, which it makes at the first call. Null when there is none to copy.
    Material* GetAndAssignInstantiatedMaterial(int32_t index, bool quiet);
    virtual bool ShouldTransferMaterials() const { return true; }

    // --- Properties that go before those of the materials: for all of them, or for a single one, which then counts
    // alone. Null removes them. Sheets are copied, by their hashes: compute these after writing into one. ---

    void SetPropertyBlock(const ShaderPropertySheet* sheet);
    ShaderPropertySheet& GetWritableCustomProperties();
    void SetPropertyBlockForMaterial(uint32_t index, const ShaderPropertySheet* sheet);
    const ShaderPropertySheet* GetPropertyBlockForMaterial(uint32_t index) const;
    ShaderPropertySheet& GetWritablePropertiesForMaterial(uint32_t index);
    bool HasPropertyBlockPerMaterial() const { return !m_PropertiesPerMaterial.empty(); }

    // --- Settings ---

    void SetShadowCastingMode(uint32_t mode);
    void SetReceivesShadows(bool receives);
    void SetDynamicOccludee(bool isOccludee);
    void SetStaticShadowCaster(bool isStatic) { m_Data.flags.isStaticShadowCaster = isStatic; }
    void SetMotionVectorMode(uint32_t mode);
    void SetLightProbeUsage(uint32_t usage);
    void SetReflectionProbeUsage(uint32_t usage);
    void SetRayTracingMode(uint32_t mode);
    void SetRenderingLayerMask(uint32_t mask);
    void SetRendererPriority(int32_t priority) { m_Data.rendererPriority = priority; }
    void SetForceRenderingOff(bool isOff);

    /// Sets the transform at which light is sampled, by its instance ID; 0: the renderer's own place.
    void SetProbeAnchor(int32_t anchorID);
    PPtr<Transform> GetProbeAnchor() const { return m_ProbeAnchor; }
    void SetLightProbeVolumeOverride(PPtr<GameObject> gameObject);
    PPtr<GameObject> GetLightProbeVolumeOverride() const { return m_LightProbeVolumeOverride; }
    /// The place where light probes were last searched for it.
    int32_t& GetLightProbeHint() { return m_LightProbeHint; }

    int32_t GetLightmapIndex(LightmapKind kind) const; ///< -1: none
    void SetLightmapIndex(int32_t index, LightmapKind kind);
    void SetLightmapST(const Vector4f& scaleOffset, LightmapKind kind);

    // --- Sorting ---

    void SetSortingLayerID(int32_t uniqueID);
    int32_t GetSortingLayerID() const;
    void SetSortingLayerName(core::string_ref name);
    core::string GetSortingLayerName() const;
    int16_t GetSortingLayerValue() const { return m_SortingLayer; }
    void SetSortingOrder(int16_t order);
    int16_t GetSortingOrder() const { return m_SortingOrder; }
    /// Keys compare as unsigned numbers; renderers with higher ones are drawn later.
    static constexpr uint32_t MakeSortingKey(int16_t layer, int16_t order)
    {
        constexpr int32_t kMiddle = 0x8000;
        return uint32_t(layer + kMiddle) << 16 | uint32_t(order + kMiddle);
    }
    /// Call it after any of them has changed. The sorting group is looked for again if there is one, or if that is
    /// asked for.
    virtual void UpdateSortingKey(bool refreshSortingGroup);
    void SetSortingGroupID(uint32_t id, uint32_t entry) override;
    void SetSortingGroupOrder(uint32_t order, uint32_t entry) override;

    // --- Levels of detail ---

    LODGroup* GetLODGroup() const { return m_LODGroup; }
    void SetLODGroup(LODGroup* group) { m_LODGroup = group; } ///< called by the group. Null when the renderer leaves it
    /// Gives index 0 and no levels without a group.
    void GetLODInfo(uint32_t& groupIndex, uint8_t& levels) const;

    // --- For culling and drawing ---

    uint32_t GetLayer() const override;
    /// Does what all components have in common: concrete renderers call it, then add what is to be drawn.
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;
    /// Does the same on a job, for renderers that pass CheckAllMaterials. `sameMaterials` may be a node of the queue
    /// that has them already.
    void FillRenderNode(RenderNode& node, uint32_t lodFade, uint8_t lodMask, RenderNodeMemory& memory,
                        const LightProbeContext& lightProbes, bool onJobThread,
                        const RenderNode* sameMaterials = nullptr);

    /// The slot is the texture streaming manager's; -1: it doesn't know the renderer.
    int32_t GetTextureStreamingSlot() const { return m_TextureStreamingSlot; }
    void SetTextureStreamingSlot(int32_t slot) { m_TextureStreamingSlot = slot; }

    static void InitializeClass();
    static void PostInitializeClass();
    static void CleanupClass();

protected:
    ~Renderer() override;

    /// Called when the renderer enters the scene, or leaves it.
    virtual void RegisterProbeAnchor();
    virtual void UnregisterProbeAnchor();

    /// Tells scripts that follow the renderer that its settings have changed.
    void ReportChange();
    /// Lets matrices and bounds be computed again before anyone reads them.
    void MarkDirty();
    void UpdateNow(); ///< call it before you read them

private:
    void OnLayersChanged();

    bool BelongsInScene() const;
    void AddToScene();
    void RemoveFromScene();
    void WatchParents(bool isEntering);
    void ResizePerMaterialProperties();
    void GatherMaterialProperties(RenderNode& node, RenderNodeMemory& memory) const;

    dynamic_array<PPtr<Material>> m_Materials;
    int32_t m_SceneHandle = kNoHandle;
    dynamic_array<ShaderPropertySheet*> m_PropertiesPerMaterial; // empty, or one for each material, which may be null
    PPtr<Transform> m_StaticBatchRoot;
    int32_t m_LightProbeHint = -1;
    PPtr<Transform> m_ProbeAnchor;
    int32_t m_RegisteredProbeAnchor = 0;
    PPtr<GameObject> m_LightProbeVolumeOverride;
    LODGroup* m_LODGroup = nullptr;
    int32_t m_TextureStreamingSlot = -1;
    bool m_Enabled = true;
    bool m_IsRenderable = true;
    int32_t m_SortingLayerID = 0; // as stored; the value below counts
    int16_t m_SortingLayer = 0;
    int16_t m_SortingOrder = 0;
};
