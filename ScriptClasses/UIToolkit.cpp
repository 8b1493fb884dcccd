#include "ScriptClasses/UIToolkit.h"

namespace QuarnEngine::UIElements
{

namespace
{
constexpr const char* kAssembly = "QuarnEngine.UIElementsModule.dll";

const auto s_Vertex = Class<Vertex>("QuarnEngine.UIElements.Vertex", kAssembly);

using Runtime = UIElementsRuntimeUtilityNative;
const auto s_Runtime = Class<void>("QuarnEngine.UIElements.UIElementsRuntimeUtilityNative", kAssembly)
                           .StaticMethod("UpdateRuntimePanels", &Runtime::UpdateRuntimePanels)
                           .StaticMethod("RepaintOverlayPanels", &Runtime::RepaintOverlayPanels)
                           .StaticMethod("RepaintOffscreenPanels", &Runtime::RepaintOffscreenPanels);

using UIR::Utility;
const auto s_VertexAttribute = Class<Utility::VertexAttribute>("QuarnEngine.UIElements.UIR.VertexAttribute", kAssembly);
const auto s_Utility =
    Class<void>("QuarnEngine.UIElements.UIR.Utility", kAssembly)
        .StaticMethod("RaiseGraphicsResourcesRecreate", &Utility::RaiseGraphicsResourcesRecreate)
        .StaticMethod("RaiseFlushPendingResources", &Utility::RaiseFlushPendingResources)
        .StaticMethod("RaiseRegisterIntermediateRenderers", &Utility::RaiseRegisterIntermediateRenderers)
        .StaticMethod("RaiseRenderNodeAdd", &Utility::RaiseRenderNodeAdd)
        .StaticMethod("RaiseRenderNodeExecute", &Utility::RaiseRenderNodeExecute)
        .StaticMethod("RaiseRenderNodeCleanup", &Utility::RaiseRenderNodeCleanup);

using namespace Yoga;
const auto s_Measured = Class<Measured>("QuarnEngine.Yoga.Measured", kAssembly);
const auto s_Yoga = Class<void>("QuarnEngine.Yoga.Native", kAssembly)
                        .StaticMethod("YGNodeMeasureInvoke", &Native::YGNodeMeasureInvoke)
                        .StaticMethod("YGNodeBaselineInvoke", &Native::YGNodeBaselineInvoke);
} // namespace

} // namespace QuarnEngine::UIElements
