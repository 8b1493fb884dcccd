/*
 * Draws what each camera sees of the opaque things, with their "Print" passes, on a ground in the
 * colour of paper.
 */
#include "Samples/Scripts/Print.h"

namespace Lanterns
{
using namespace Rendering;

void Print::Render(ScriptableRenderContext context, List<Camera*>* cameras)
{
    auto* paper = New<CommandBuffer>();
    paper->ClearRenderTarget({0.93F, 0.88F, 0.76F, 1});
    for (Camera* camera : *cameras)
    {
        ScriptableCullingParameters parameters;
        if (!parameters.Read(camera))
            continue;
        const CullingResults seen = context.Cull(parameters);
        context.SetupCameraProperties(camera);
        context.ExecuteCommandBuffer(paper);
        context.DrawRenderers(seen, {camera, "Print", DrawingSettings::kCommonOpaque}, {});
    }
    // The context collects the work of all cameras until here. They share one buffer, so it is
    // released last.
    context.Submit();
    paper->Release();
}

static const auto s_Print = Class<Print, RenderPipelineAsset>("Lanterns.Print");
} // namespace Lanterns
