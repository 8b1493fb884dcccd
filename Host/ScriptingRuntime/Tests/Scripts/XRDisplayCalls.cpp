/*
 * Checks an XR display subsystem against what its plug-in is expected to report. Begin creates and
 * starts the display, Draw looks at its passes and settings while it runs, and End destroys it.
 * UsePipeline calls Begin itself and then lets HeadsetPipeline render each pass. All of them share
 * s_Display, so Begin or UsePipeline has to come first.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/XRDisplays.h"
#include "ScriptClasses/XRSettings.h"

using namespace QuarnEngine;
using namespace QuarnEngine::XR;

namespace
{
using RenderPass = XRDisplaySubsystem::XRRenderPass;

XRDisplaySubsystem* s_Display;
// Kept outside the functions so that End can ask a pass whose display is gone.
RenderPass s_Pass;
// Starts as true, so that Draw sees false only if the display has reported a loss of focus.
bool s_HasFocus = true;

void Begin()
{
    auto* const descriptors = SubsystemManager::GetSubsystemDescriptors<XRDisplaySubsystemDescriptor>();
    Expect(descriptors->Count() == 1);
    XRDisplaySubsystemDescriptor* const descriptor = (*descriptors)[0];
    Expect(descriptor->DisablesLegacyVR() && !descriptor->IsBackBufferMSAAEnabled());
    // Collects number and name of each mode in the order of the descriptor, so that one comparison
    // covers count, order and content.
    std::string modes;
    for (int32_t i = 0; i < descriptor->GetAvailableMirrorBlitModeCount(); ++i)
    {
        XRDisplaySubsystemDescriptor::MirrorBlitMode mode;
        descriptor->GetMirrorBlitModeByIndex(i, mode);
        modes += std::to_string(mode.mode) + " " + mode.description->Utf8() + ", ";
    }
    Expect(modes == "7 Own, -1 Left Eye, -5 Distortion, -6 None, ");

    s_Display = As<XRDisplaySubsystem>(descriptor->Create());
    // A display that hasn't started has no passes yet.
    Expect(s_Display && s_Display->GetRenderPassCount() == 0 && s_Display->IsDisplayOpaque());
    s_Display->displayFocusChanged = [](bool focus) { s_HasFocus = focus; };
    s_Display->SetTextureLayout(4);
    Expect(s_Display->GetTextureLayout() == 0); // the plug-in hasn't told what it can
    Expect(s_Display->Start() == 0);
}

void Draw()
{
    Expect(!s_HasFocus && s_Display->GetRenderPassCount() == 2);
    // There are two passes, so index 2 fails. That call mustn't touch s_Pass: the next lines still
    // read pass 1 from it.
    Expect(s_Display->TryGetRenderPass(1, s_Pass) && !s_Display->TryGetRenderPass(2, s_Pass));
    Expect(s_Pass.renderTargetDesc.width == 64 && s_Pass.shouldFillOutDepth && !s_Pass.hasSecondRenderTarget);
    Expect(s_Pass.GetRenderParameterCount() == 1);
    Expect(s_Display->GetRenderTextureForRenderPass(1)->GetWidth() == 64);
    Expect(!s_Display->GetRenderTextureForRenderPass(2));

    Camera* const camera = Camera::GetMain();
    RenderPass::XRRenderParameter eye;
    s_Pass.GetRenderParameter(camera, 0, eye);
    // The matrices are compared with a tolerance of 0.001, since floats needn't match exactly.
    Expect(std::abs(eye.view.m[12] + 0.3F) < 0.001F && std::abs(eye.projection.m[0] - 1) < 0.001F);
    Expect(eye.occlusionMesh == nullptr && eye.viewport.width == 1);
    // The pass has one parameter, so index 0 is the only valid one. Unlike the Try methods, this
    // one throws for a bad index or a null camera.
    ExpectThrows<System::IndexOutOfRangeException>([&] { s_Pass.GetRenderParameter(camera, 1, eye); });
    ExpectThrows<System::ArgumentNullException>([&] { s_Pass.GetRenderParameter(nullptr, 0, eye); });
    Rendering::ScriptableCullingParameters culling;
    Expect(s_Display->TryGetCullingParameters(camera, 0, culling));
    Expect(!s_Display->TryGetCullingParameters(camera, 4, culling));

    Expect(s_Display->GetPreferredMirrorBlitMode() == -3 && XRSettings::GetGameViewRenderMode() == 3);
    XRSettings::SetGameViewRenderMode(1);
    // The preferred mode follows the game view's mode: 3 gave -3, and 1 gives -1, which is "Left
    // Eye" in Begin's list.
    Expect(s_Display->GetPreferredMirrorBlitMode() == -1);
    // Starts at 5 to show that the failing call sets the count to 0.
    int32_t count = 5;
    Expect(!s_Display->TryGetDroppedFrameCount(count) && count == 0);

    Expect(!s_Display->GetDisableLegacyRenderer());
    s_Display->SetDisableLegacyRenderer(true);
    // Switching the legacy renderer off is also what makes XRSettings count as enabled; End relies
    // on the reverse.
    Expect(s_Display->GetDisableLegacyRenderer() && XRSettings::GetEnabled());
    Expect(XRSettings::GetEyeTextureWidth() == 64);
}

void End()
{
    s_Display->SetDisableLegacyRenderer(false);
    s_Display->Destroy();
    // s_Pass still holds the pass from before. Asking it after the display is destroyed has to
    // give 0.
    Expect(s_Pass.GetRenderParameterCount() == 0);
    Expect(!XRSettings::GetEnabled());
}

/// Draws the scene for each eye into the display's textures.
struct HeadsetPipeline : Rendering::RenderPipelineAsset
{
    void Render(Rendering::ScriptableRenderContext context, List<Camera*>* cameras) override
    {
        Camera* const camera = (*cameras)[0];
        auto* const buffer = New<Rendering::CommandBuffer>();
        // Goes on until there is no pass with that index, so it needs no count and does nothing if
        // the display has no passes.
        for (int32_t i = 0; s_Display->TryGetRenderPass(i, s_Pass); ++i)
        {
            Rendering::ScriptableCullingParameters culling;
            Expect(s_Display->TryGetCullingParameters(camera, i, culling));
            // Culls for each pass anew, since the parameters come from the display for that pass
            // and not from the camera alone.
            const Rendering::CullingResults seen = context.Cull(culling);
            RenderPass::XRRenderParameter eye;
            s_Pass.GetRenderParameter(camera, 0, eye);
            Expect(eye.occlusionMesh && eye.occlusionMesh->GetVertexCount() == 6);
            buffer->SetRenderTarget(s_Pass.renderTarget);
            buffer->ClearRenderTarget({0.5F, 0.5F, 0.5F, 1});
            // The matrices of the eye replace those of the camera. They have to be in the buffer
            // that runs before DrawRenderers, or the scene would be drawn from the wrong place.
            CallEngine<"QuarnEngine.Rendering.CommandBuffer::SetViewProjectionMatrices_Injected">(buffer, eye.view,
                                                                                                  eye.projection);
            context.ExecuteCommandBuffer(buffer);
            // The buffer is used again for the next pass and would otherwise repeat the commands
            // of this one.
            buffer->Clear();
            context.DrawRenderers(seen, {camera, "SRPDefaultUnlit", Rendering::DrawingSettings::kCommonOpaque}, {});
            context.Submit();
        }
        buffer->Release();
    }
};

void UsePipeline()
{
    Begin();
    s_Display->SetDisableLegacyRenderer(true);
    // Comes last, because Render uses s_Display as soon as the pipeline is in use.
    Rendering::SetRenderPipeline(ScriptableObject::CreateInstance<HeadsetPipeline>());
}

const auto s_Pipeline = Class<HeadsetPipeline, Rendering::RenderPipelineAsset>("Game.HeadsetPipeline");
const auto s_Calls = Class<void, System::Object>("Game.XRDisplays")
                         .StaticMethod("Begin", &Begin)
                         .StaticMethod("Draw", &Draw)
                         .StaticMethod("UsePipeline", &UsePipeline)
                         .StaticMethod("End", &End);
} // namespace
