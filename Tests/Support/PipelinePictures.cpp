#include "Tests/Support/PipelinePictures.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Tests/Support/OffscreenDevice.h"

#include <algorithm>

/// First what is solid, then what lets light through, as most pipelines do.
static void Render(Camera& camera, const RendererDrawingSettings& how)
{
    constexpr uint32_t kOpaque =
        kSortBySortingLayer | kSortByRenderQueue | kSortQuantizedFrontToBack | kSortByStateChanges | kSortByCanvasOrder;
    constexpr uint32_t kTransparent = kSortBySortingLayer | kSortByRenderQueue | kSortBackToFront | kSortByStateChanges;

    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    if (!GetScriptableCullingParameters(camera, parameters))
        return;
    const ScriptableCullResults* const seen = context.Cull(parameters);
    context.SetupCameraProperties(camera);
    const auto buffer = Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer));
    buffer->AddClearRenderTarget(kGfxClearAll, camera.GetClearColor(), 1, 0);
    context.ExecuteCommandBuffer(*buffer, kGraphicsQueue);

    RendererDrawingSettings drawing = how;
    drawing.passNames[0] = kShaderTagForwardBase;
    drawing.passNames[1] = kShaderTagSRPDefaultUnlit;
    drawing.sorting.worldToCamera = camera.GetWorldToCameraMatrix();
    drawing.sorting.cameraPosition = camera.GetPosition();
    drawing.sorting.axis = camera.m_TransparencySortAxis;
    const int32_t sortMode = camera.m_TransparencySortMode; // 0: that of the lens
    drawing.sorting.distanceMetric =
        RendererSortSettings::DistanceMetric(sortMode != 0 ? sortMode - 1 : int32_t(camera.m_Orthographic));
    drawing.sorting.criteria = kOpaque;
    context.DrawRenderers({seen, drawing, {.lastQueue = kRenderQueueLastOpaque}});
    drawing.sorting.criteria = kTransparent;
    context.DrawRenderers({seen, drawing, {.firstQueue = kRenderQueueLastOpaque + 1}});
    context.Submit();
}

void RenderAsAPipeline(uint32_t perObjectData, uint32_t flags)
{
    dynamic_array<Camera*> cameras = FindAllObjects<Camera>();
    erase_if(cameras,
             [](const Camera* camera) { return !camera->GetEnabled() || !camera->GetGameObject().IsActive(); });
    std::ranges::sort(cameras, {}, &Camera::m_Depth);
    for (Camera* camera : cameras)
        Render(*camera, {.perObjectData = perObjectData, .flags = flags});
}

std::string FindPipelineDifference(const Picture& seen, OffscreenDevice& window, uint32_t perObjectData,
                                   const std::function<void()>& prepare)
{
    const auto isSame = [&](uint32_t flags)
    {
        if (prepare)
            prepare();
        window.Activate();
        GetGfxDevice()->Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
        RenderAsAPipeline(perObjectData, flags);
        return seen.LooksLike(window.GetPicture());
    };
    if (!isSame(0))
        return "a pipeline shows something else";
    if (!isSame(RendererDrawingSettings::kInstancing))
        return "a pipeline shows something else as instances";
    GraphicsSettings::SetUseSRPBatching(true);
    const bool isSameInBatches = isSame(0);
    GraphicsSettings::SetUseSRPBatching(false);
    return isSameInBatches ? "" : "a pipeline shows something else in batches";
}
