// How canvases are drawn: over everything else, or with the renderers of a camera.

#include "Modules/UI/Batching/CanvasBatchIntermediateRenderer.h"
#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasManager.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_RenderOverlays("Canvas.RenderOverlays", kProfilerRender);

/// `draw` gets each batch, and `drawNested` each nested canvas at its place among the batches, or simply all of them if
/// there are no batches.
template <class Draw, class DrawNested>
void Canvas::ForEachBatch(Draw draw, DrawNested drawNested)
{
    // A nested canvas is found by counting: the first batch marked as nested stands for
    // m_NestedCanvases[0], the next for [1]. The two must therefore be in the same order. Marks
    // beyond the end of the list are passed over.
    const dynamic_array<CanvasBatch>& batches = m_BatchData.output.batches;
    size_t nested = 0;
    for (const CanvasBatch& batch : batches)
        if (!batch.isNestedCanvas)
            draw(batch);
        else if (nested < m_NestedCanvases.size())
            drawNested(*m_NestedCanvases[nested++]);
    if (batches.empty())
        for (Canvas* canvas : m_NestedCanvases)
            drawNested(*canvas);
}

bool Canvas::IsClippedBatch(const CanvasBatch& batch) const
{
    // One clipped sub-batch is enough, since the clip keyword is chosen once for the whole batch.
    // A batch without sub-batches counts as not clipped.
    const CanvasSubBatch* const first = m_BatchData.output.subBatches.data() + batch.firstSubBatch;
    return std::any_of(first, first + batch.subBatchCount,
                       [](const CanvasSubBatch& subBatch) { return IsClipped(*subBatch.properties); });
}

// --- Overlays ---

/// A unit is a pixel of the display.
static Matrix4x4f GetOverlayProjectionMatrix(const Canvas& canvas)
{
    constexpr float kDepth = 1000;
    const Canvas& root = canvas.GetRootCanvas();
    const Vector2f size = GetCanvasManager()->GetDisplaySize(root.GetTargetDisplay());
    Matrix4x4f projection;
    // The origin is the lower left corner: on a display of 1920 by 1080, (960, 540) lands in the
    // middle. Depths from -1000 to 1000 are kept, so elements may stand on either side of the
    // canvas plane.
    projection.SetOrtho(0, size.x, 0, size.y, -kDepth, kDepth);
    // The root's matrix is used for nested canvases too, so their batches must hold vertices in
    // the root's space. It is folded into the projection, which is why view and world are set to
    // identity for drawing.
    return projection * root.GetTransform().GetLocalToWorldMatrix();
}

void Canvas::RenderOverlays(GfxDevice& device)
{
    const DeviceSample sample(device, s_RenderOverlays, GetInstanceID());
    // Returning here leaves out the nested canvases as well, as they are reached only through the
    // batches below.
    if (!(GetGameObject().GetSceneCullingMask() & RuntimeScene::kDefaultCullingMask))
        return;
    // Has to come before the batches are read, both here and in DrawOverlayBatch.
    m_BatchData.output.Sync();
    ForEachBatch(
        [&](const CanvasBatch& batch)
        {
            // Set for each batch, so that it does not depend on the matrices left by a nested
            // canvas drawn just before.
            device.SetProjectionMatrix(GetOverlayProjectionMatrix(*this));
            device.SetViewMatrix(Matrix4x4f::identity);
            device.SetWorldMatrix(Matrix4x4f::identity);
            DrawOverlayBatch(device, batch);
        },
        [&](Canvas& canvas) { canvas.RenderOverlays(device); });
}

void Canvas::DrawOverlayBatch(GfxDevice& device, const CanvasBatch& batch)
{
    // The batch holds a reference, not the material itself. If it leads to no material, the batch
    // is not drawn.
    Material* const material = PPtr<Material>(batch.material);
    const CanvasBatchOutput& output = m_BatchData.output;
    if (!material || !output.buffers)
        return;
    // Has a name so that it lives until the last pass is drawn; a temporary would be gone before
    // the loop.
    const CanvasClipKeyword keyword(*material, IsClippedBatch(batch));
    // All sub-batches are drawn with one pass before the next pass begins. A pass that cannot be
    // set is skipped without giving up the others.
    for (int32_t pass = 0; pass < material->GetPassCount(); ++pass)
        if (const uint32_t channels = material->SetPass(pass); channels != Material::kCannotBeSet)
            for (uint32_t i = 0; i < batch.subBatchCount; ++i)
                DrawCanvasSubBatch(device, *output.buffers, output.layout, output.subBatches[batch.firstSubBatch + i],
                                   channels);
}

// --- Cameras ---

void Canvas::EmitBatches(Camera& camera, uint16_t& order)
{
    // The order is a reference, so nested canvases go on counting where the parent stopped.
    // Starting from 0, a batch, a nested canvas with two batches and one more batch get 1, then 2
    // and 3, then 4.
    m_BatchData.output.Sync();
    ForEachBatch([&](const CanvasBatch& batch) { EmitBatch(batch, camera, ++order); },
                 [&](Canvas& canvas) { canvas.EmitBatches(camera, order); });
}

/// Cameras sort by the distance of the bounds' middle, and then by the order. Canvases that belong together share one
/// middle. For canvases of the screen, it lies in front of the camera, wherever their contents are.
static AABB GetBoundsForCamera(Canvas& canvas)
{
    const AABB bounds = canvas.GetSortingRoot().GetBounds().ToAABB();
    if (canvas.GetRenderMode() == Canvas::kWorldSpace)
        return bounds;
    // Moves the middle to zero and widens the box until it still contains the old one. A middle at
    // x = 300 with an extent of 50 reaches 350, so the new extent is 350.
    const Vector3f& center = bounds.m_Center;
    return AABB(Vector3f::kZero,
                bounds.m_Extent + Vector3f(std::abs(center.x), std::abs(center.y), std::abs(center.z)));
}

void Canvas::EmitBatch(const CanvasBatch& batch, Camera& camera, uint16_t order)
{
    // Shifts signed 16-bit numbers so that they keep their order when compared as unsigned: -1
    // becomes 0x7FFF, 0 becomes 0x8000 and 1 becomes 0x8001.
    constexpr uint32_t kSign = 0x8000;
    const CanvasBatchOutput& output = m_BatchData.output;
    // Looks at this canvas's own bounds, not those of its sorting root. The order number given to
    // a skipped batch is simply left unused.
    if (GetBounds().IsEmpty() || !output.buffers)
        return;
    const AABB bounds = GetBoundsForCamera(*this);
    const RenderParams params = {.material = batch.material,
                                 .layer = GetGameObject().GetLayer(),
                                 .shadowCastingMode = kShadowCastingOff,
                                 .receivesShadows = false};
    auto* const renderer = new CanvasBatchIntermediateRenderer(
        params, this, output, order, GetRootCanvas().GetTransform().GetLocalToWorldMatrix(), bounds);
    const auto layer = uint32_t(GetTagManager().GetSortingLayerIndexFromUniqueID(GetSortingLayerID()));
    // The sorting layer fills bits 16 to 31 and the sorting order the 16 bits below, so the order
    // decides only within one layer. Layer 0 with order 1 gives 0x80008001. The upper half says
    // that the batch belongs to no sorting group.
    renderer->SetSortingKeys(((layer + kSign) & 0xFFFF) << 16 | ((uint32_t(GetSortingOrder()) + kSign) & 0xFFFF) |
                                 uint64_t(RendererData::kNoSortingGroup << 12) << 32,
                             0);
    for (uint32_t i = 0; i < batch.subBatchCount; ++i)
    {
        const CanvasSubBatch& subBatch = output.subBatches[batch.firstSubBatch + i];
        renderer->AddSubBatch(subBatch.range, *subBatch.properties);
    }
    // Handed over once its keys and sub-batches are complete; nothing here deletes it.
    // CanvasManager::EmitGeometryForCamera looks for such renderers under the same camera ID.
    AddIntermediateRenderer(renderer, camera.GetInstanceID());
}
