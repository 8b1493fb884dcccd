#include "Modules/UI/Canvas.h"

#include "Modules/UI/CanvasManager.h"
#include "Modules/UI/CanvasRenderer.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>
#include <cmath>
#include <utility>

template <class TransferFunction>
void Canvas::Transfer(TransferFunction& transfer)
{
    constexpr uint32_t kHiddenNotAnimatable = kMetaHidden | kMetaNotAnimatable;
    constexpr uint32_t kUsualChannels = 25;
    transfer.SetVersion(3);
    Super::Transfer(transfer);
    TransferEnum(transfer, m_RenderMode, "m_RenderMode");
    transfer.Transfer(m_Camera, "m_Camera");
    transfer.Transfer(m_PlaneDistance, "m_PlaneDistance");
    transfer.Transfer(m_PixelPerfect, "m_PixelPerfect");
    transfer.Transfer(m_ReceivesEvents, "m_ReceivesEvents");
    transfer.Transfer(m_OverrideSorting, "m_OverrideSorting");
    transfer.Transfer(m_OverridePixelPerfect, "m_OverridePixelPerfect");
    transfer.Transfer(m_SortingBucketNormalizedSize, "m_SortingBucketNormalizedSize");
    transfer.Transfer(m_VertexColorAlwaysGammaSpace, "m_VertexColorAlwaysGammaSpace");
    transfer.Align();
    auto channels = int32_t(m_AdditionalShaderChannels);
    transfer.Transfer(channels, "m_AdditionalShaderChannelsFlag");
    m_AdditionalShaderChannels = transfer.IsVersionSmallerOrEqual(2) ? kUsualChannels : uint32_t(channels);
    auto standaloneMode = int32_t(m_UpdateRectTransformForStandalone);
    transfer.Transfer(standaloneMode, "m_UpdateRectTransformForStandalone");
    m_UpdateRectTransformForStandalone = uint32_t(standaloneMode);
    transfer.Align();
    auto layerID = int32_t(m_SortingLayerID);
    transfer.Transfer(layerID, "m_SortingLayerID", kHiddenNotAnimatable);
    m_SortingLayerID = uint32_t(layerID);
    transfer.Transfer(m_SortingOrder, "m_SortingOrder", kMetaHidden);
    transfer.Transfer(m_TargetDisplay, "m_TargetDisplay", kMetaHidden);
}
IMPLEMENT_OBJECT_TRANSFER(Canvas)
REGISTER_NATIVE_CLASS(Canvas, "UI", {.initialize = &Canvas::InitializeClass, .cleanup = &Canvas::CleanupClass}, "UI")

// --- The class ---

static TransformHierarchySystemHandle s_ParentSystem = -1;
static PPtr<Material> s_DefaultMaterial;
static PPtr<Material> s_ETC1SupportedMaterial;

void Canvas::InitializeClass()
{
    GetMessageHandler().Register<Canvas, &Canvas::OnCanvasHierarchyChanged>(kOnCanvasHierarchyChanged);
    CanvasManager::Initialize();
    TransformChangeDispatch& changes = TransformChangeDispatch::Get();
    s_TransformSystem = changes.RegisterSystem("gTransformGlobalTRSChangeSystem", kInterestGlobalTRS);
    s_SiblingSystem = changes.RegisterSystem("gSiblingHierarchyChangeSystem", kInterestSiblingOrder);
    s_ParentSystem = TransformHierarchyChangeDispatch::Get().RegisterSystem(
        "gParentHierarchyChangeSystem", kHierarchyChangeParent, &OnParentHierarchyChanged);
}

void Canvas::CleanupClass()
{
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_ParentSystem);
    TransformChangeDispatch::Get().UnregisterSystem(s_SiblingSystem);
    TransformChangeDispatch::Get().UnregisterSystem(s_TransformSystem);
    CanvasManager::Cleanup();
    s_DefaultMaterial = {};
    s_ETC1SupportedMaterial = {};
}

static Material* GetOrCreateMaterial(PPtr<Material>& made, RenderPipelineMaterial kind, const char* shaderName,
                                     const char* name)
{
    if (Material* material = GetRenderPipelineDefaultMaterial(kind))
        return material;
    if (Material* material = made)
        return material;
    Shader* shader = GetShaderNameRegistry().FindShader(shaderName);
    if (!shader)
        shader = Shader::GetErrorShader();
    if (!shader)
        return nullptr;
    Material* const material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    material->SetName(name);
    made = material;
    return material;
}

Material* Canvas::GetDefaultMaterial()
{
    return GetOrCreateMaterial(s_DefaultMaterial, kPipelineMaterialUI, "UI/Default", "Default UI Material");
}

Material* Canvas::GetETC1SupportedMaterial()
{
    return GetOrCreateMaterial(s_ETC1SupportedMaterial, kPipelineMaterialUIWithoutAlpha, "UI/DefaultETC1",
                               "ETC1 Supported UI Material");
}

// --- Life ---

void Canvas::MainThreadCleanup()
{
    ForgetDirtyRenderers();
    CanvasBatchData::RemoveInstruction(m_PlaceInParent);
    m_BatchData.Clear();
    m_BatchData.output.Release();
    Super::MainThreadCleanup();
}

void Canvas::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
    if (mode & (kAwakeFromFile | kAwakeInstantiated) && IsAddedToManager())
    {
        UpdateCanvasRectTransform(true);
        BroadcastDimensionsChange();
    }
    if (mode & (kAwakeFromFile | kAwakeInstantiated | kAwakeActivated))
        RefreshSortingLayerValue();
    if (mode & kAwakeFromFile)
        m_Applied = {m_PlaneDistance, m_PixelPerfect, m_OverrideSorting, m_SortingBucketNormalizedSize,
                     m_VertexColorAlwaysGammaSpace};
    ApplyChangedValues();
}

/// Takes over fields that animations and others have written themselves.
void Canvas::ApplyChangedValues()
{
    const AppliedValues before = m_Applied;
    bool isChanged = false;
    if (m_PlaneDistance != before.planeDistance)
    {
        isChanged = true;
        m_Applied.planeDistance = m_PlaneDistance;
        OnPlaneDistanceChanged();
    }
    if (m_PixelPerfect != before.isPixelPerfect)
    {
        isChanged = true;
        m_Applied.isPixelPerfect = m_PixelPerfect;
        BroadcastDimensionsChange();
    }
    isChanged |= m_VertexColorAlwaysGammaSpace != before.isAlwaysGamma;
    m_Applied.isAlwaysGamma = m_VertexColorAlwaysGammaSpace;
    if (m_OverrideSorting != before.overridesSorting)
    {
        isChanged = true;
        UpdateOverrideSorting();
    }
    if (m_SortingBucketNormalizedSize != before.sortingGridSize)
    {
        m_SortingBucketNormalizedSize = std::clamp(m_SortingBucketNormalizedSize, 0.0F, 1.0F);
        if (m_SortingBucketNormalizedSize != before.sortingGridSize)
        {
            isChanged = true;
            m_Applied.sortingGridSize = m_SortingBucketNormalizedSize;
            m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
        }
    }
    if (isChanged)
        ReportObjectChanged(this);
}

void Canvas::CheckConsistency()
{
    Super::CheckConsistency();
    GameObject* const gameObject = GetGameObjectPtr();
    if (!gameObject)
        return;
    constexpr float kLeastScale = 0.001F;
    m_ScaleFactor = std::max(m_ScaleFactor, kLeastScale);
    if (m_ParentCanvas)
    {
        const dynamic_array<Canvas*>& nested = m_ParentCanvas->m_NestedCanvases;
        const bool isNested = contains(nested, this);
        if (isNested == m_OverrideSorting)
            ChangeListForSorting();
    }
    if (GetRenderMode() == kScreenSpaceOverlay)
        GetCanvasManager()->SortCanvases();
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
    if (!GetRectTransform())
        gameObject->AddComponentInternal(&RectTransform::GetClassType());
}

void Canvas::AddToManager()
{
    const TransformAccess transform = GetTransform().GetTransformAccess();
    SetTransformInterests(transform, true);
    GetCanvasManager()->AddCanvas(*this);
    m_IsBeingDestroyed = false;
    BroadcastHierarchyChanged(); // this canvas is told first, and finds its parent
    UpdateCanvasRectTransform(true);
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
    if (m_ParentCanvas)
        m_ParentCanvas->m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
}

void Canvas::RemoveFromManager()
{
    // First: scripts that hear of it might have it listed again, or switch it on.
    LeaveParentOrManager();
    m_ParentCanvas = nullptr;
    SetTransformInterests(GetTransform().GetTransformAccess(), false);
    BroadcastHierarchyChanged();
    m_BatchData.ClearAndFree();
}

void Canvas::SetTransformInterests(const TransformAccess& transform, bool isInterested)
{
    TransformChangeDispatch::Get().SetSystemInterested(transform, s_TransformSystem, isInterested);
    TransformChangeDispatch::Get().SetSystemInterested(transform, s_SiblingSystem, isInterested);
    TransformHierarchyChangeDispatch::Get().SetSystemInterested(transform, s_ParentSystem, isInterested);
}

void Canvas::WillDestroyComponent()
{
    m_IsBeingDestroyed = true;
    if (!GetGameObjectPtr())
        return;
    BroadcastHierarchyChanged();
    if (Canvas* const parent = FindParentCanvas()) // it draws the renderers from here on
        parent->MarkRebuildUpwards();
}

// --- Where it stands ---

RectTransform* Canvas::GetRectTransform() const
{
    return dynamic_object_cast<RectTransform>(GetGameObject().GetTransform());
}

Canvas& Canvas::GetRootCanvas()
{
    Canvas* canvas = this;
    while (canvas->m_ParentCanvas)
        canvas = canvas->m_ParentCanvas;
    return *canvas;
}

Canvas& Canvas::GetSortingRoot()
{
    Canvas* canvas = this;
    while (!canvas->IsSortingRoot())
        canvas = canvas->m_ParentCanvas;
    return *canvas;
}

void Canvas::BroadcastHierarchyChanged()
{
    const ComponentInUse inUse(*this);
    GetTransform().BroadcastMessage(kOnCanvasHierarchyChanged, {});
}

void Canvas::BroadcastDimensionsChange()
{
    const ComponentInUse inUse(*this);
    GetTransform().BroadcastMessage(kOnRectTransformDimensionsChange, {});
}

void Canvas::OnCanvasHierarchyChanged()
{
    MarkRebuild();
    if (!IsAddedToManager())
        return;
    UpdateParentCanvas();
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
}

void Canvas::OnParentHierarchyChanged(const TransformAccess* transforms, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const Transform& transform = *transforms[i].hierarchy->transformPointers[transforms[i].index];
        auto* const canvas = transform.GetGameObject().GetComponent<Canvas>();
        if (!canvas)
            continue;
        canvas->UpdateParentCanvas();
        if (canvas->m_ParentCanvas)
            canvas->m_ParentCanvas->MarkRebuild(); // it may stand elsewhere in the same one
    }
    GetCanvasManager()->SortCanvases();
}

Canvas* Canvas::FindParentCanvas() const
{
    const Transform* above = GetTransform().GetParent();
    while (above)
    {
        auto* canvas = static_cast<Canvas*>(GetComponentInParent(above->GetGameObject(), GetClassType()));
        if (!canvas)
            return nullptr;
        if (!canvas->m_IsBeingDestroyed && (canvas->GetGameObject().IsActive() || canvas->IsAddedToManager()))
            return canvas;
        above = canvas->GetTransform().GetParent();
    }
    return nullptr;
}

void Canvas::UpdateParentCanvas()
{
    Canvas* const parent = FindParentCanvas();
    if (parent == m_ParentCanvas)
        return;
    if (m_ParentCanvas)
        MarkBoundsDirtyUpwards();
    if (parent)
        parent->MarkBoundsDirtyUpwards();
    LeaveParentOrManager();
    m_ParentCanvas = parent;
    if (IsSortingRoot())
        GetCanvasManager()->AddCanvas(*this);
    else
        parent->AddNestedCanvas(*this);
}

void Canvas::LeaveParentOrManager()
{
    if (IsSortingRoot())
        GetCanvasManager()->RemoveCanvas(*this);
    else
        m_ParentCanvas->RemoveNestedCanvas(*this);
    ForgetDirtyRenderers();
}

void Canvas::AddNestedCanvas(Canvas& canvas)
{
    if (!contains(m_NestedCanvases, &canvas))
        m_NestedCanvases.push_back(&canvas);
    MarkRebuildUpwards(); // it may be the first thing to draw here
}

void Canvas::RemoveNestedCanvas(Canvas& canvas)
{
    if (!erase(m_NestedCanvases, &canvas))
        return;
    CanvasBatchData::RemoveInstruction(canvas.m_PlaceInParent);
    MarkRebuild();
}

void Canvas::UpdateOverrideSorting()
{
    m_Applied.overridesSorting = m_OverrideSorting;
    if (m_ParentCanvas)
        ChangeListForSorting();
}

/// Moves the canvas between its parent's list and that of the manager.
void Canvas::ChangeListForSorting()
{
    if (m_OverrideSorting)
    {
        m_ParentCanvas->RemoveNestedCanvas(*this);
        GetCanvasManager()->AddCanvas(*this);
    }
    else
    {
        m_ParentCanvas->AddNestedCanvas(*this);
        GetCanvasManager()->RemoveCanvas(*this);
    }
    ForgetDirtyRenderers();
    BroadcastHierarchyChanged();
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
}

void Canvas::MarkBoundsDirtyUpwards()
{
    for (Canvas* canvas = this; canvas; canvas = canvas->m_ParentCanvas)
        canvas->m_AreBoundsDirty = true;
}

void Canvas::MarkRebuildUpwards()
{
    MarkRebuild();
    for (Canvas* canvas = m_ParentCanvas; canvas; canvas = canvas->m_ParentCanvas)
    {
        canvas->MarkRebuild();
        if (canvas->HasPlaceInParents())
            break;
    }
}

bool Canvas::HasPlaceInParents() const
{
    for (const Canvas* canvas = this; !canvas->IsSortingRoot(); canvas = canvas->m_ParentCanvas)
        if (!canvas->m_PlaceInParent.IsAttached())
            return false;
    return true;
}

// --- Changed renderers ---

void Canvas::AddDirtyRenderer(CanvasRenderer& renderer)
{
    if (renderer.m_DirtyIndex >= 0 || !GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    renderer.m_DirtyIndex = int32_t(m_DirtyRenderers.size());
    m_DirtyRenderers.push_back(&renderer);
}

void Canvas::RemoveDirtyRenderer(CanvasRenderer& renderer)
{
    const int32_t index = renderer.m_DirtyIndex;
    if (index < 0)
        return;
    Assert(m_DirtyRenderers[index] == &renderer, "what a manager keeps knows its own place there");
    renderer.m_DirtyIndex = -1;
    m_DirtyRenderers.erase_swap_back(&m_DirtyRenderers[index]);
    if (size_t(index) < m_DirtyRenderers.size())
        m_DirtyRenderers[index]->m_DirtyIndex = index;
}

dynamic_array<CanvasRenderer*> Canvas::TakeDirtyRenderers()
{
    for (CanvasRenderer* renderer : m_DirtyRenderers)
        renderer->m_DirtyIndex = -1;
    return std::exchange(m_DirtyRenderers, dynamic_array<CanvasRenderer*>(kMemRenderer));
}

void Canvas::ForgetDirtyRenderers()
{
    if (!TakeDirtyRenderers().empty())
        m_BatchData.Mark(CanvasBatchData::kRetellAndRebuild);
}

void Canvas::RaiseTexCoordDimension(uint32_t dimension)
{
    if (dimension <= m_TexCoordDimension)
        return;
    m_TexCoordDimension = dimension;
    ReportObjectChanged(this);
}
