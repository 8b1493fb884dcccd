#include "Runtime/Graphics/Renderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/Renderers/RendererAnimationBindings.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"
#include "Runtime/Modules/AnimationModuleInterface.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/TexturesOfSheet.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>

// --- Stored fields ---

namespace
{
struct StaticBatchInfo
{
    static const char* GetTypeString() { return "StaticBatchInfo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(firstSubMesh, "firstSubMesh");
        transfer.Transfer(subMeshCount, "subMeshCount");
    }

    uint16_t firstSubMesh;
    uint16_t subMeshCount;
};
} // namespace

/// Stored as a whole byte. What has no room in the flags is cut off.
#define TRANSFER_FLAG(flag, name, ...)                                                                                 \
    {                                                                                                                  \
        uint8_t value = m_Data.flags.flag;                                                                             \
        transfer.Transfer(value, name __VA_OPT__(, ) __VA_ARGS__);                                                     \
        if constexpr (TransferFunction::kIsReading)                                                                    \
            m_Data.flags.flag = value;                                                                                 \
    }

template <class TransferFunction>
void Renderer::Transfer(TransferFunction& transfer)
{
    constexpr uint32_t kHiddenNotAnimatable = kMetaHidden | kMetaNotAnimatable;

    Super::Transfer(transfer);
    transfer.Transfer(m_Enabled, "m_Enabled", kMetaHidden);
    TRANSFER_FLAG(shadowCastingMode, "m_CastShadows")
    TRANSFER_FLAG(receivesShadows, "m_ReceiveShadows", kMetaBool)
    TRANSFER_FLAG(isDynamicOccludee, "m_DynamicOccludee", kMetaBool)
    TRANSFER_FLAG(isStaticShadowCaster, "m_StaticShadowCaster", kMetaBool | kMetaNotAnimatable)
    TRANSFER_FLAG(motionVectorMode, "m_MotionVectors")
    TRANSFER_FLAG(lightProbeUsage, "m_LightProbeUsage")
    TRANSFER_FLAG(reflectionProbeUsage, "m_ReflectionProbeUsage")
    TRANSFER_FLAG(rayTracingMode, "m_RayTracingMode")
    TRANSFER_FLAG(isRayTraceProcedural, "m_RayTraceProcedural", kMetaBool)
    transfer.Align();
    transfer.Transfer(m_Data.renderingLayerMask, "m_RenderingLayerMask");
    transfer.Transfer(m_Data.rendererPriority, "m_RendererPriority");
    transfer.Transfer(m_Data.lightmapIndex[kStaticLightmap], "m_LightmapIndex", kHiddenNotAnimatable);
    transfer.Transfer(m_Data.lightmapIndex[kDynamicLightmap], "m_LightmapIndexDynamic", kHiddenNotAnimatable);
    transfer.Transfer(m_Data.lightmapScaleOffset[kStaticLightmap], "m_LightmapTilingOffset", kHiddenNotAnimatable);
    transfer.Transfer(m_Data.lightmapScaleOffset[kDynamicLightmap], "m_LightmapTilingOffsetDynamic",
                      kHiddenNotAnimatable);
    if (ShouldTransferMaterials())
        transfer.Transfer(m_Materials, "m_Materials", kMetaAssetList);
    StaticBatchInfo batch = {m_Data.staticBatchFirstSubMesh, m_Data.staticBatchSubMeshCount};
    transfer.Transfer(batch, "m_StaticBatchInfo", kMetaHidden);
    if constexpr (TransferFunction::kIsReading)
    {
        m_Data.staticBatchFirstSubMesh = batch.firstSubMesh;
        m_Data.staticBatchSubMeshCount = batch.subMeshCount;
    }
    transfer.Transfer(m_StaticBatchRoot, "m_StaticBatchRoot", kMetaHidden);
    transfer.Transfer(m_ProbeAnchor, "m_ProbeAnchor");
    transfer.Transfer(m_LightProbeVolumeOverride, "m_LightProbeVolumeOverride");
    transfer.Align();
    transfer.Transfer(m_SortingLayerID, "m_SortingLayerID", kHiddenNotAnimatable);
    transfer.Transfer(m_SortingLayer, "m_SortingLayer", kMetaHidden);
    transfer.Transfer(m_SortingOrder, "m_SortingOrder", kMetaHidden);
    transfer.Align();
    if constexpr (TransferFunction::kIsRemapping)
    {
        TransferUsedTextures(m_CustomProperties, transfer);
        for (const ShaderPropertySheet* sheet : m_PropertiesPerMaterial)
            TransferUsedTextures(sheet, transfer);
    }
}
#undef TRANSFER_FLAG
IMPLEMENT_OBJECT_TRANSFER(Renderer)

// --- The class ---

namespace
{
/// Watches the parents of renderers, which may bring them under another sorting group.
TransformHierarchySystemHandle s_SystemParentHierarchy = -1;
/// Serves as the root of static batches whose own is missing.
PPtr<Transform> s_IdentityTransform;

void OnParentsChanged(const TransformAccess* transforms, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const GameObject& gameObject = transforms[i].hierarchy->transformPointers[transforms[i].index]->GetGameObject();
        for (Renderer& renderer : gameObject.GetComponents<Renderer>())
            SortingGroup::ClearRendererSortingGroup(renderer);
    }
}
} // namespace

REGISTER_ABSTRACT_CLASS(Renderer, "Core",
                        {.initialize = &Renderer::InitializeClass,
                         .postInitialize = &Renderer::PostInitializeClass,
                         .cleanup = &Renderer::CleanupClass})

void Renderer::InitializeClass()
{
    GetMessageHandler().Register<Renderer, &Renderer::OnLayersChanged>(kOnLayersChanged);
    RegisterRendererAnimationBindings();
    s_SystemParentHierarchy = TransformHierarchyChangeDispatch::Get().RegisterSystem(
        "Renderer::kSystemParentHierarchy", kHierarchyChangeParent, &OnParentsChanged);
}

void Renderer::PostInitializeClass()
{
    GameObject* gameObject = static_cast<GameObject*>(Object::Produce(
        GameObject::GetClassType(), GameObject::GetClassType(), 0, kMemBaseObject, kCreateObjectDefault));
    gameObject->Reset();
    gameObject->AwakeFromLoad(kAwakeInstantiated);
    gameObject->SetName("InternalIdentityTransform");
    auto* transform = static_cast<Transform*>(
        Object::Produce(Transform::GetClassType(), Transform::GetClassType(), 0, kMemBaseObject, kCreateObjectDefault));
    transform->Reset();
    transform->AwakeFromLoad(kAwakeInstantiated);
    gameObject->AppendComponent(*transform);
    s_IdentityTransform = transform;
    gameObject->SetHideFlags(kHiddenAndNeverSaved | kHideFlagIsResetting);
}

void Renderer::CleanupClass()
{
    s_IdentityTransform = {};
    UnregisterRendererAnimationBindings();
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_SystemParentHierarchy);
}

// --- Life ---

Renderer::Renderer(MemLabelId label, ObjectCreationMode mode, RendererType type)
    : Component(label, mode), BaseRenderer(type), m_Materials(label), m_PropertiesPerMaterial(label)
{
    m_Data.flags.reflectionProbeUsage = kReflectionProbesBlend;
    m_Data.flags.lightProbeUsage = kLightProbesBlend;
}

Renderer::~Renderer()
{
    for (const ShaderPropertySheet* sheet : m_PropertiesPerMaterial)
        if (sheet)
            sheet->Release();
}

void Renderer::MainThreadCleanup()
{
    if (m_LODGroup)
        m_LODGroup->RemoveRenderer(*this);
    m_LODGroup = nullptr;
    Super::MainThreadCleanup();
}

void Renderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (IsInScene() && m_RegisteredProbeAnchor != m_ProbeAnchor.GetInstanceID())
    {
        ReflectionProbeAnchorManager::RemoveAnchor(m_RegisteredProbeAnchor);
        m_RegisteredProbeAnchor = m_ProbeAnchor.GetInstanceID();
        ReflectionProbeAnchorManager::AddAnchor(m_RegisteredProbeAnchor);
    }
    UpdateSceneRegistration((mode & kAwakeActivated) != 0);
    ResizePerMaterialProperties();
}

void Renderer::CheckConsistency()
{
    Super::CheckConsistency();
    m_Data.staticBatchSubMeshCount = uint16_t(std::min<size_t>(m_Data.staticBatchSubMeshCount, m_Materials.size()));
}

void Renderer::ResetFromComponents()
{
    Super::ResetFromComponents();
    SetMaterialCount(1);
    m_SortingLayerID = 0;
    m_SortingLayer = 0;
    m_SortingOrder = 0;
}

void Renderer::ReportChange()
{
    ReportObjectChanged(this);
}

// --- The scene ---

bool Renderer::BelongsInScene() const
{
    return m_Enabled && m_IsRenderable && GetGameObjectPtr() && GetGameObject().IsActive();
}

void Renderer::UpdateSceneRegistration(bool refreshSortingGroup)
{
    const bool belongs = BelongsInScene();
    if (belongs && !IsInScene())
        AddToScene();
    else if (!belongs && IsInScene())
        RemoveFromScene();
    UpdateSortingKey(refreshSortingGroup);
    if (!IsInScene())
        return;
    SceneNode& node = GetRendererScene().GetNode(m_SceneHandle);
    node.shadowCastingMode = m_Data.flags.shadowCastingMode;
    node.isDynamicOccludee = m_Data.flags.isDynamicOccludee;
}

static bool WantsWillRenderObject(uint32_t messageMask)
{
    return (messageMask >> kOnWillRenderObject.GetID() & 1) != 0;
}

void Renderer::AddToScene()
{
    m_SceneHandle = GetRendererScene().AddRenderer(*this);
    if (!IsInScene())
        return; // a script has come in the middle of a cull: the scene calls this again later
    SceneNode& node = GetRendererScene().GetNode(m_SceneHandle);
    uint32_t group;
    GetLODInfo(group, node.lodMask);
    node.lodGroup = group;
    node.wantsWillRenderObject = WantsWillRenderObject(GetGameObject().GetSupportedMessages());
    node.shadowCastingMode = m_Data.flags.shadowCastingMode;
    node.isDynamicOccludee = m_Data.flags.isDynamicOccludee;
    m_Data.previousMatrixFrame = RendererData::kNeverUpdated; // its way here from where it was last seen is no motion

    GetTextureStreamingManager().AddRenderer(*this);
    GetRendererUpdateManager().AddRenderer(*this);
    WatchParents(true);
    RegisterProbeAnchor();
    RestoreUnloadedTextures(*this);
}

void Renderer::RemoveFromScene()
{
    const bool wasVisible = m_Data.flags.isVisible;
    GetTextureStreamingManager().RemoveRenderer(*this);
    GetRendererUpdateManager().RemoveRenderer(*this);
    const BaseRenderer* removed = GetRendererScene().RemoveRenderer(std::exchange(m_SceneHandle, kNoHandle));
    Assert(removed == this, "what a manager keeps knows its own place there");
    WatchParents(false);
    UnregisterProbeAnchor();
    if (wasVisible)
        BecameInvisible(); // last: scripts may do anything to us
}

/// One watch serves all renderers of a game object that are in the scene.
void Renderer::WatchParents(bool isEntering)
{
    const GameObject& gameObject = GetGameObject();
    for (const Renderer& other : gameObject.GetComponents<Renderer>())
        if (&other != this && other.IsInScene())
            return;
    TransformHierarchyChangeDispatch::Get().SetSystemInterested(gameObject.GetTransform()->GetTransformAccess(),
                                                                s_SystemParentHierarchy, isEntering);
    if (!isEntering)
        return;
    SortingGroup::ClearRendererSortingGroup(*this);
    SortingGroup::UpdateRenderer(*this);
}

void Renderer::SetEnabled(bool enabled)
{
    if (m_Enabled == enabled)
        return;
    m_Enabled = enabled;
    ReportChange();
    SetRenderable(m_IsRenderable);
}

void Renderer::SetRenderable(bool renderable)
{
    m_IsRenderable = renderable;
    const bool belongs = BelongsInScene();
    if (belongs && !IsInScene())
        AddToScene();
    else if (!belongs && IsInScene())
        RemoveFromScene();
}

void Renderer::Deactivate(DeactivateOperation operation)
{
    Super::Deactivate(operation);
    SortingGroup::ClearRendererSortingGroup(*this);
    const int32_t instanceID = GetInstanceID();
    if (IsInScene())
        RemoveFromScene();
    else
        GetRendererScene().CancelPendingAdd(*this);
    if (operation != kWillDestroyComponentDeactivate || Object::FindLoaded(instanceID) != this || !IsInScene())
        return;
    m_Enabled = false; // a script that heard of it has switched the renderer on again
    RemoveFromScene();
}

void Renderer::RegisterProbeAnchor()
{
    m_RegisteredProbeAnchor = m_ProbeAnchor.GetInstanceID();
    ReflectionProbeAnchorManager::AddAnchor(m_RegisteredProbeAnchor);
}

void Renderer::UnregisterProbeAnchor()
{
    ReflectionProbeAnchorManager::RemoveAnchor(std::exchange(m_RegisteredProbeAnchor, 0));
}

void Renderer::SupportedMessagesDidChange(uint32_t messageMask)
{
    if (IsInScene())
        GetRendererScene().GetNode(m_SceneHandle).wantsWillRenderObject = WantsWillRenderObject(messageMask);
}

void Renderer::OnLayersChanged()
{
    if (IsInScene())
        GetRendererScene().GetNode(m_SceneHandle).layer = GetLayer();
}

uint32_t Renderer::GetLayer() const
{
    return GetGameObject().GetLayer();
}

void Renderer::GetLODInfo(uint32_t& groupIndex, uint8_t& levels) const
{
    levels = 0;
    groupIndex = m_LODGroup ? m_LODGroup->GetLODGroupIndexAndMask(*this, levels) : 0;
}

// --- Being seen ---

void Renderer::BecameVisible()
{
    m_Data.flags.isVisible = 1;
    if (const AnimationModuleInterface* animation = GetAnimationModuleInterface())
        animation->OnRendererBecameVisible(*this);
    InvokeEvent(kObjectBecameVisible);
    SendMessage(kOnBecameVisible, {});
}

void Renderer::BecameInvisible()
{
    m_Data.flags.isVisible = 0;
    const int32_t instanceID = GetInstanceID();
    SendMessage(kOnBecameInvisible, {});
    if (Object::FindLoaded(instanceID) == this) // scripts may have destroyed it
        InvokeEvent(kObjectBecameInvisible);
}

// --- Place ---

void Renderer::MarkDirty()
{
    if (IsInScene())
        GetRendererUpdateManager().DirtyRenderer(*this);
}

void Renderer::UpdateNow()
{
    GetRendererUpdateManager().UpdateRenderer(*this, GetRendererScene());
}

Transform& Renderer::GetTransformForRendering() const
{
    if (m_Data.staticBatchSubMeshCount == 0)
        return GetTransform();
    auto* root = dynamic_object_cast<Transform>(Object::FindLoaded(m_StaticBatchRoot.GetInstanceID()));
    if (!root)
        root = static_cast<Transform*>(Object::FindLoaded(s_IdentityTransform.GetInstanceID()));
    return root ? *root : GetTransform();
}

bool Renderer::IsIdentityTransform(const Transform& transform)
{
    return transform.GetInstanceID() == s_IdentityTransform.GetInstanceID();
}

Matrix4x4f Renderer::GetLocalToWorldMatrix() const
{
    return GetTransformForRendering().GetLocalToWorldMatrix();
}

Matrix4x4f Renderer::GetWorldToLocalMatrix() const
{
    return GetTransformForRendering().GetWorldToLocalMatrix();
}

const Matrix4x4f& Renderer::GetWorldMatrix()
{
    UpdateNow();
    return m_Data.worldMatrix;
}

const AABB& Renderer::GetWorldAABB()
{
    UpdateNow();
    return m_Data.worldBounds;
}

const AABB& Renderer::GetLocalAABB()
{
    UpdateNow();
    return m_Data.localBounds;
}

void Renderer::SetLocalBounds(const AABB& bounds)
{
    UpdateNow();
    m_Data.localBounds = bounds;
    m_Data.flags.hasOwnLocalBounds = 1;
    ReportChange();
    MarkDirty();
}

void Renderer::SetWorldBounds(const AABB& bounds)
{
    UpdateNow();
    m_Data.worldBounds = bounds;
    m_Data.flags.hasOwnWorldBounds = 1;
    ReportChange();
    MarkDirty();
}

void Renderer::ResetLocalBounds()
{
    UpdateNow();
    if (!m_Data.flags.hasOwnLocalBounds)
        return;
    m_Data.flags.hasOwnLocalBounds = 0;
    ReportChange();
    MarkDirty();
}

void Renderer::ResetBounds()
{
    UpdateNow();
    if (!m_Data.flags.hasOwnWorldBounds)
        return;
    m_Data.flags.hasOwnWorldBounds = 0;
    ReportChange();
    MarkDirty();
}

void Renderer::SetStaticBatchInfo(uint32_t firstSubMesh, uint32_t subMeshCount)
{
    if (m_Data.staticBatchFirstSubMesh == firstSubMesh && m_Data.staticBatchSubMeshCount == subMeshCount)
        return;
    m_Data.staticBatchFirstSubMesh = uint16_t(firstSubMesh);
    m_Data.staticBatchSubMeshCount = uint16_t(subMeshCount);
    if (!m_Data.flags.hasOwnLocalBounds)
        ResetLocalBounds(); // they are those of its part of the mesh
}

void Renderer::ClearStaticBatchInfo()
{
    SetStaticBatchInfo(0, 0);
    ReportChange();
    MarkDirty();
}

// --- Nodes ---

int32_t Renderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    uint32_t group;
    uint8_t levels;
    GetLODInfo(group, levels);
    FillRenderNode(queue.GetNode(args.nodeIndex), args.lodFade, levels, args.memory, args.lightProbes, false);
    return int32_t(args.nodeIndex);
}

void Renderer::FillRenderNode(RenderNode& node, uint32_t lodFade, uint8_t lodMask, RenderNodeMemory& memory,
                              const LightProbeContext& lightProbes, bool onJobThread, const RenderNode* sameMaterials)
{
    // The scene tells the layer without a look at the game object.
    node.InitFromRenderer(*this, lodFade, IsInScene() ? GetRendererScene().GetNode(m_SceneHandle).layer : GetLayer());
    if (GetRendererType() != kRendererMesh) // only those are in static batches, whatever files say
        node.staticBatchFirstSubMesh = node.staticBatchSubMeshCount = 0;
    node.lodMask = lodMask;
    node.rendererID = GetInstanceID();
    node.sceneHandle = m_SceneHandle;
    const ProbeVolumeContext& volumes = GetLightProbeProxyVolumeList().GetContext();
    node.SetupLightingData(m_ProbeAnchor.GetInstanceID(), m_LightProbeHint, volumes.GetRendererVolumeIndex(*this),
                           lightProbes);
    if (sameMaterials)
        node.ShareMaterials(*sameMaterials);
    else if (onJobThread)
        node.FillMaterialList(*this, memory);
    else
        node.SetupMaterials(*this, memory);
    if (HasPropertyBlockPerMaterial())
        GatherMaterialProperties(node, memory);
    else
        node.SetCustomProperties(m_CustomProperties, memory);
}

/// Takes the properties of the materials that the node has: it may have fewer than the renderer.
void Renderer::GatherMaterialProperties(RenderNode& node, RenderNodeMemory& memory) const
{
    dynamic_array<const ShaderPropertySheet*> sheets(kMemTempAlloc);
    for (uint32_t i = 0; i < node.materialCount; ++i)
    {
        const ShaderPropertySheet* own = i < m_PropertiesPerMaterial.size() ? m_PropertiesPerMaterial[i] : nullptr;
        sheets.push_back(own ? own : m_CustomProperties);
    }
    node.SetCustomPropertiesPerMaterial(sheets.data(), uint32_t(sheets.size()), memory);
}
