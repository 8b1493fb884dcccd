#include "ScriptClasses/BatchRendererGroups.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";
static const auto s_GraphicsBuffer = Class<GraphicsBuffer>("QuarnEngine.GraphicsBuffer", kAssembly);
static const auto s_BatchCullingContext =
    Class<Rendering::BatchCullingContext>("QuarnEngine.Rendering.BatchCullingContext", kAssembly);
static const auto s_BatchRendererGroup =
    Class<Rendering::BatchRendererGroup>("QuarnEngine.Rendering.BatchRendererGroup", kAssembly)
        .StaticMethod("InvokeOnPerformCulling",
                      [](Rendering::BatchRendererGroup* group, Rendering::BatchCullingContext& context, void*, int64_t)
                      {
                          if (group->onPerformCulling)
                              group->onPerformCulling(group, context);
                      });

} // namespace QuarnEngine
