#include "Runtime/Graphics/Readback/ScriptReadbackCallback.h"

#include "Runtime/Mono/ScriptingInvocation.h"

void ScriptReadbackCallback::Invoke(const AsyncGPUReadbackRequest& request)
{
    AsyncGPUReadbackRequest argument = request;
    ScriptingInvocation invocation(m_Callback.Resolve(), "Invoke");
    invocation.AddStruct(&argument);
    invocation.Invoke();
}
