#include "Runtime/Player/FramePacing.h"

#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"

int32_t GetRenderFrameInterval()
{
    int32_t interval = 1;
    ScriptingInvocation invocation(GetCoreScriptingClasses().OnDemandRendering_GetRenderFrameInterval);
    invocation.AddOutArgument(&interval);
    if (invocation.method)
        invocation.Invoke();
    return interval;
}
