#include "ScriptClasses/RenderPipelines.h"

namespace QuarnEngine::Rendering
{

static constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";
static const auto s_Asset =
    Class<RenderPipelineAsset, ScriptableObject>("QuarnEngine.Rendering.RenderPipelineAsset", kAssembly);

static void DoRenderLoop(Object* pipeline, void* contextAddress, Object*)
{
    auto* const asset = As<RenderPipelineAsset>(pipeline); // the project's settings may name any script
    if (!asset)
        Throw<System::ArgumentException>(pipeline->GetClass()->FullName() + " is no RenderPipelineAsset.");
    const ScriptableRenderContext context = {contextAddress};
    auto* cameras = New<List<Camera*>>();
    CallEngine<"QuarnEngine.Rendering.ScriptableRenderContext::GetCameras_Internal_Injected">(
        context, Type::Of<Camera>(), cameras);
    asset->Render(context, cameras);
}

static const auto s_Manager = Class<void>("QuarnEngine.Rendering.RenderPipelineManager", kAssembly)
                                  .StaticMethod("DoRenderLoop_Internal", &DoRenderLoop);

} // namespace QuarnEngine::Rendering
