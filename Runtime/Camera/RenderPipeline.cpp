#include "Runtime/Camera/RenderPipeline.h"

#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

void CallHandleRenderPipelineChange()
{
    ScriptingInvocation invocation(GetCoreScriptingClasses().RenderPipelineManager_HandleRenderPipelineChange);
    if (!invocation.method)
        return;
    invocation.AddObject(GetOrCreateScriptingWrapper(GraphicsSettings::GetCurrentRenderPipeline()));
    invocation.Invoke();
}
