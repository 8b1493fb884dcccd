// How canvases collect what they draw, once a frame.

#include "Modules/UI/Batching/CanvasBatching.h"
#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasGroup.h"
#include "Modules/UI/CanvasRenderer.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/RectTransform.h"

#include <algorithm>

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
    ForEachChangedCanvas(s_TransformSystem, [](Canvas& canvas) { canvas.RefreshWorldToCanvas(); });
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

/// Whether other instructions are seen than before, here or in a nested canvas.
bool Canvas::UpdateOwnBatches()
{
    SyncFence(m_BatchData.output.batchingFence);
    bool hasNewDepths = m_BatchData.flags & (CanvasBatchData::kRebuild | CanvasBatchData::kRenumber);
    if (m_BatchData.flags & CanvasBatchData::kRebuild)
        RebuildInstructions();

    for (CanvasRenderer* renderer : TakeDirtyRenderers())
        renderer->SyncDirtyState();

    if (m_BatchData.flags & CanvasBatchData::kRebatch)
    {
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
    m_BatchData.Clear();
    for (Canvas* canvas : m_NestedCanvases)
        canvas->m_PlaceInParent = kNoPlace;
    uint32_t nestedCount = 0;
    CollectInstructions(GetTransform(), nestedCount);
    std::stable_sort(m_NestedCanvases.begin(), m_NestedCanvases.end(),
                     [](const Canvas* a, const Canvas* b) { return a->m_PlaceInParent < b->m_PlaceInParent; });
    m_BatchData.Mark(CanvasBatchData::kRebatch);
}

/// Of any canvas.
static bool HasActiveRenderer(const Transform& transform)
{
    if (!transform.GetGameObject().IsActive())
        return false;
    if (transform.GetGameObject().GetComponent<CanvasRenderer>())
        return true;
    for (uint32_t i = 0; i < transform.GetChildCount(); ++i)
        if (HasActiveRenderer(transform.GetChild(i)))
            return true;
    return false;
}

/// In the order of the hierarchy, which is that of drawing.
void Canvas::CollectInstructions(const Transform& transform, uint32_t& nestedCount)
{
    const GameObject& gameObject = transform.GetGameObject();
    if (!gameObject.IsActive())
        return;
    if (auto* nested = gameObject.GetComponent<Canvas>(); nested && nested != this)
    {
        const bool isDrawnHere = nested->m_ParentCanvas == this && !nested->m_OverrideSorting;
        if (isDrawnHere && HasActiveRenderer(transform))
        {
            m_BatchData.instructions.emplace_back().flags = CanvasRenderInstruction::kNestedCanvas;
            nested->m_PlaceInParent = nestedCount++;
        }
        return;
    }
    auto* const renderer = gameObject.GetComponent<CanvasRenderer>();
    if (renderer)
        renderer->AddInstruction(*this, false);
    for (uint32_t i = 0; i < transform.GetChildCount(); ++i)
        CollectInstructions(transform.GetChild(i), nestedCount);
    if (renderer && renderer->GetHasPopInstruction())
        renderer->AddInstruction(*this, true);
}

/// In the order of drawing, from `depth` on.
void Canvas::AssignDepths(uint32_t& depth)
{
    size_t nested = 0;
    int32_t hiddenCount = 0;
    for (size_t slot = 0; slot < m_BatchData.handles.size(); ++slot)
    {
        CanvasRendererHandle* const handle = m_BatchData.handles[slot];
        if (!handle)
            continue;
        // Each instruction before it that isn't a renderer's stands for a canvas.
        while (nested < m_NestedCanvases.size() && nested + slot < size_t(handle->instruction))
            m_NestedCanvases[nested++]->AssignDepths(depth);
        hiddenCount += handle->isHidden;
        handle->relativeDepth = handle->isHidden ? -1 : handle->instruction - hiddenCount;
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
