#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/RenderPipelines.h"
#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;
using namespace QuarnEngine::Rendering;

namespace
{
/// Draws objects in plain colours, with the shadows of the sun.
struct TestPipeline : RenderPipelineAsset
{
    void Render(ScriptableRenderContext context, List<Camera*>* cameras) override
    {
        for (Camera* camera : *cameras)
            Draw(context, camera);
    }

    void Draw(ScriptableRenderContext context, Camera* camera)
    {
        const int32_t shadowMap = Shader::PropertyToID("_ShadowMap");
        ScriptableCullingParameters parameters;
        Expect(parameters.Read(camera));
        parameters.shadowDistance = 20;
        const CullingResults seen = context.Cull(parameters);
        Expect(seen.m_Results && seen.GetVisibleLightCount() == 1 && seen.GetVisibleLight(0).type == 1);

        auto* buffer = New<CommandBuffer>();
        constexpr int32_t kSize = 256;
        buffer->GetTemporaryRT(shadowMap, {.width = kSize, .height = kSize, .depthStencilFormat = GraphicsFormat(93)});
        buffer->SetRenderTarget(RenderTargetIdentifier(shadowMap));
        buffer->ClearRenderTarget({1, 1, 1, 1});
        ShadowDrawingSettings shadows = {.cullingResults = seen};
        Matrix4x4 view, projection;
        constexpr int32_t kLight = 0, kSplit = 0, kSplitCount = 1;
        constexpr float kNearPlaneOffset = 0;
        Expect(CallEngine<"QuarnEngine.Rendering.CullingResults::"
                          "ComputeDirectionalShadowMatricesAndCullingPrimitives_Injected",
                          bool>(seen.m_Results, kLight, kSplit, kSplitCount, Vector3{1, 1, 1}, kSize, kNearPlaneOffset,
                                &view, &projection, &shadows.split));
        CallEngine<"QuarnEngine.Rendering.CommandBuffer::SetViewProjectionMatrices_Injected">(buffer, view, projection);
        CallEngine<"QuarnEngine.Rendering.CommandBuffer::SetGlobalMatrix_Injected">(
            buffer, Shader::PropertyToID("_WorldToShadow"), shadows.split.cullingMatrix);
        context.ExecuteCommandBuffer(buffer);
        context.DrawShadows(shadows);

        context.SetupCameraProperties(camera);
        if (s_UsesPass)
        {
            BeginPass(context, camera);
        }
        else
        {
            buffer->Clear();
            buffer->ClearRenderTarget(kBackground);
            context.ExecuteCommandBuffer(buffer);
        }
        context.DrawRenderers(seen, {camera, "TestPipeline", DrawingSettings::kCommonOpaque}, {.lastQueue = 2500});
        context.DrawRenderers(seen, {camera, "TestPipeline", DrawingSettings::kCommonTransparent},
                              {.firstQueue = 2501});
        if (s_UsesPass)
            CallEngine<"QuarnEngine.Rendering.ScriptableRenderContext::EndRenderPass_Internal">(context.m_Ptr);
        context.Submit();
        buffer->Release();
    }

    /// Clears the screen, too.
    static void BeginPass(ScriptableRenderContext context, Camera* camera)
    {
        struct Attachment
        {
            uint32_t loadAction = 1;
            uint32_t storeAction = 0;
            int32_t format;
            RenderTargetIdentifier target = RenderTargetIdentifier::kCameraTarget;
            RenderTargetIdentifier resolveTarget = RenderTargetIdentifier::Type(0);
            Color clearColor = kBackground;
            float clearDepth = 1;
            uint32_t clearStencil = 0;
        };
        const Attachment attachments[] = {{.format = 8}, {.format = 92}};
        constexpr int32_t kVolumeDepth = 1, kSamples = 1, kCount = 2, kDepth = 1, kColors[] = {0};
        const int32_t width = camera->GetPixelWidth(), height = camera->GetPixelHeight();
        CallEngine<"QuarnEngine.Rendering.ScriptableRenderContext::BeginRenderPass_Internal">(
            context.m_Ptr, width, height, kVolumeDepth, kSamples, &attachments[0], kCount, kDepth);
        CallEngine<"QuarnEngine.Rendering.ScriptableRenderContext::BeginSubPass_Internal">(
            context.m_Ptr, &kColors[0], 1, static_cast<const int32_t*>(nullptr), 0, false, false);
    }

    static constexpr Color kBackground = {0, 0, 0.5F, 1};
    static inline bool s_UsesPass = false;
};

void Use()
{
    SetRenderPipeline(ScriptableObject::CreateInstance<TestPipeline>());
}

/// Takes pictures of a scene as the pipeline draws it: without batches, with them, and once others had their time to
/// change something.
struct Photographer : MonoBehaviour
{
    void Update()
    {
        constexpr auto setUseBatches =
            &CallEngine<"QuarnEngine.Rendering.GraphicsSettings::set_useScriptableRenderPipelineBatching", void, bool>;
        const auto capture = [](const char* name)
        { ScreenCapture::CaptureScreenshot(std::string(getenv("HOME")) + "/" + name + ".png"); };
        switch (++m_Frame)
        {
        case 1:
            return Use();
        case 4:
            return capture("Alone");
        case 5:
            return setUseBatches(true);
        case 8:
            return capture("Batched");
        case 15:
            return capture("Changed");
        case 20:
            return Application::Quit(8);
        }
    }

    int32_t m_Frame = 0;
};
const auto s_Photographer = Class<Photographer, MonoBehaviour>("Game.Photographer");

const auto s_TestPipeline = Class<TestPipeline, RenderPipelineAsset>("Game.TestPipeline")
                                .StaticMethod("Use", &Use)
                                .StaticMethod("UsePass", [] { TestPipeline::s_UsesPass = true; });
} // namespace
