// How canvases collect what they draw, once a frame.

#include "Modules/UI/Batching/CanvasBatching.h"
#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasGroup.h"
#include "Modules/UI/CanvasRenderer.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/RectTransform.h"

#include <algorithm>
#include <utility>

static ProfilerMarker s_BuildBatch("Canvas.BuildBatch", kProfilerRender);

template <class Function>
static void ForEachChangedCanvas(TransformChangeSystemHandle system, Function function)
{
    dynamic_array<TransformAccess> changed(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransforms(system, changed);
    for (const TransformAccess& access : changed)
        if (auto* canvas = access.hierarchy->transformPointers[access.index]->GetGameObject().GetComponent<Canvas>())
            function(*canvas);
}

void Canvas::ProcessChanges()
{
    RectTransform::UpdateChangedRectTransforms();
    CanvasRenderer::ProcessTransformChanges();
    CanvasRenderer::ProcessSiblingOrderChanges();
    ForEachChangedCanvas(s_TransformSystem, [](Canvas& canvas) { canvas.MarkBoundsDirtyUpwards(); });
    ForEachChangedCanvas(s_SiblingSystem,
                         [](const Canvas& canvas)
                         {
                             if (canvas.m_ParentCanvas)
                                 canvas.m_ParentCanvas->MarkRebuild();
                         });
}

void Canvas::UpdateBatches()
{
    const ProfilerMarker::AutoSample sample(s_BuildBatch);
    if (UpdateOwnBatches())
    {
        uint32_t depth = 0;
        AssignDepths(depth);
    }
}

/// Forgets textures that were destroyed, of which nobody tells a canvas. It would draw those images with the texture of
/// the one before.
void Canvas::ForgetDestroyedTextures()
{
    const uint32_t count = GetDestroyedTextureCount();
    if (std::exchange(m_BatchData.destroyedTextureCount, count) == count)
        return;
    const auto hasDestroyed = [](const CanvasRendererHandle* handle)
    {
        return handle && !handle->isHidden &&
               (IsFreedTextureID(handle->instruction.mainTexture) ||
                IsFreedTextureID(handle->instruction.alphaTexture));
    };
    if (std::ranges::any_of(m_BatchData.handles, hasDestroyed))
        m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
}

/// Whether other instructions are seen than before, here or in a nested canvas.
bool Canvas::UpdateOwnBatches()
{
    SyncFence(m_BatchData.output.batchingFence);
    ForgetDestroyedTextures();
    bool hasNewDepths = m_BatchData.flags & (CanvasBatchData::kRebuild | CanvasBatchData::kRenumber);
    if (m_BatchData.flags & CanvasBatchData::kRebuild)
        RebuildInstructions();

    for (CanvasRenderer* renderer : TakeDirtyRenderers())
        renderer->SyncDirtyState();

    if (m_BatchData.flags & CanvasBatchData::kRebatch)
    {
        // Games hide menus by a group at the top. What ignores it stays while it fades, and goes with the rest.
        bool isCut = false;
        const float alpha = CanvasGroup::GetAlphaAbove(GetTransform(), nullptr, isCut);
        ScheduleCanvasBatching(m_BatchData,
                               {.isOnScreen = GetRenderMode() != kWorldSpace,
                                .isAlwaysGamma = m_VertexColorAlwaysGammaSpace,
                                .shaderChannels = m_AdditionalShaderChannels,
                                .texCoordDimension = m_TexCoordDimension},
                               alpha > 0);
        MarkBoundsDirtyUpwards();
    }
    m_BatchData.flags = 0;
    for (Canvas* canvas : m_NestedCanvases)
        hasNewDepths |= canvas->UpdateOwnBatches();
    return hasNewDepths;
}

// --- Instructions ---

void Canvas::RebuildInstructions()
{
    m_BatchData.vertexTotal = m_BatchData.indexTotal = 0;
    dynamic_array<CanvasRendererHandle*> handles(kMemRenderer);
    handles.reserve(m_BatchData.handles.size());
    CollectHandles(GetTransform(), handles);
    m_BatchData.SetHandles(std::move(handles));
    std::ranges::stable_sort(m_NestedCanvases, {}, // those without a place come last
                             [](const Canvas* canvas) { return uint32_t(canvas->m_PlaceInParent.slot); });
    m_BatchData.Mark(CanvasBatchData::kRebatch);
}

/// Whether anything below the transform is drawn, on whatever canvas.
static bool HasActiveRenderer(const Transform& transform)
{
    if (!transform.GetGameObject().IsActive())
        return false;
    if (transform.GetGameObject().GetComponent<CanvasRenderer>())
        return true;
    for (const Transform& child : transform.GetChildren())
        if (HasActiveRenderer(child))
            return true;
    return false;
}

/// Collects the renderers in the order of the hierarchy, in which they are drawn.
void Canvas::CollectHandles(const Transform& transform, dynamic_array<CanvasRendererHandle*>& handles)
{
    const GameObject& gameObject = transform.GetGameObject();
    if (!gameObject.IsActive())
        return;
    if (auto* nested = gameObject.GetComponent<Canvas>(); nested && nested != this)
    {
        const bool isDrawnHere = nested->m_ParentCanvas == this && !nested->m_OverrideSorting;
        if (isDrawnHere && HasActiveRenderer(transform))
        {
            CanvasRendererHandle& place = nested->m_PlaceInParent;
            if (place.batchData != &m_BatchData)
                CanvasBatchData::RemoveInstruction(place);
            place.instruction.flags = CanvasRenderInstruction::kNestedCanvas;
            handles.push_back(&place);
        }
        return;
    }
    auto* const renderer = gameObject.GetComponent<CanvasRenderer>();
    if (renderer)
        renderer->AddHandle(*this, false, handles);
    for (const Transform& child : transform.GetChildren())
        CollectHandles(child, handles);
    if (renderer && renderer->GetHasPopInstruction())
        renderer->AddHandle(*this, true, handles);
}

/// Numbers the renderers in the order of drawing, from `depth` on.
void Canvas::AssignDepths(uint32_t& depth)
{
    size_t nested = 0;
    int32_t place = 0;
    for (CanvasRendererHandle* handle : m_BatchData.handles)
    {
        if (!handle)
            continue;
        if (handle->instruction.flags & CanvasRenderInstruction::kNestedCanvas)
        {
            if (nested < m_NestedCanvases.size())
                m_NestedCanvases[nested++]->AssignDepths(depth);
            ++place;
            continue;
        }
        handle->relativeDepth = handle->isHidden ? -1 : place++;
        handle->absoluteDepth = handle->isHidden ? -1 : int32_t(depth++);
    }
    while (nested < m_NestedCanvases.size())
        m_NestedCanvases[nested++]->AssignDepths(depth);
}

// --- Bounds ---

const MinMaxAABB& Canvas::GetBounds()
{
    if (!m_AreBoundsDirty)
        return m_Bounds;
    SyncFence(m_BatchData.output.batchingFence);
    m_Bounds = m_BatchData.output.bounds;
    if (GetRenderMode() != kWorldSpace && !m_Bounds.IsEmpty())
        m_Bounds.m_Min.z = m_Bounds.m_Max.z = 0;
    for (Canvas* canvas : m_NestedCanvases)
        m_Bounds.Encapsulate(canvas->GetBounds());
    m_AreBoundsDirty = false;
    return m_Bounds;
}
