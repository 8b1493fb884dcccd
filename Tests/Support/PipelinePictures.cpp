#include "Tests/Support/PipelinePictures.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Tests/Support/OffscreenDevice.h"

static Picture LookAsAPipeline(OffscreenDevice& window, Camera& camera, const RendererDrawingSettings& how)
{
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    EXPECT_TRUE(GetScriptableCullingParameters(camera, parameters));
    const ScriptableCullResults* const seen = context.Cull(parameters);
    window.Activate();
    GetGfxDevice()->Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
    context.SetupCameraProperties(camera);
    RendererDrawingSettings drawing = how;
    drawing.passNames[0] = kShaderTagForwardBase;
    drawing.sorting.worldToCamera = camera.GetWorldToCameraMatrix();
    drawing.sorting.cameraPosition = camera.GetPosition();
    context.DrawRenderers({seen, drawing, {}});
    context.Submit();
    return window.GetPicture();
}

std::string FindPipelineDifference(const Picture& seen, OffscreenDevice& window, Camera& camera, uint32_t perObjectData)
{
    if (!seen.LooksLike(LookAsAPipeline(window, camera, {.perObjectData = perObjectData})))
        return "a pipeline shows something else";
    if (!seen.LooksLike(LookAsAPipeline(
            window, camera, {.perObjectData = perObjectData, .flags = RendererDrawingSettings::kInstancing})))
        return "a pipeline shows something else as instances";
    GraphicsSettings::SetUseSRPBatching(true);
    const Picture inBatches = LookAsAPipeline(window, camera, {.perObjectData = perObjectData});
    GraphicsSettings::SetUseSRPBatching(false);
    return seen.LooksLike(inBatches) ? "" : "a pipeline shows something else in batches";
}
