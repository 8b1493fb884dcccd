#include "Runtime/Mono/KrallCompilerService.h"

namespace
{
thread_local uint32_t t_ExecutionMode = 0;
}

// Provisional: no compiled library is looked for, so that every delegate runs through the scripting runtime.
void KrallCompilerService::CompileAsync(ScriptingObjectPtr, uint64_t, Completion) {}

uint32_t KrallCompilerService::GetCurrentExecutionMode()
{
    return t_ExecutionMode;
}

void KrallCompilerService::SetCurrentExecutionMode(uint32_t mode)
{
    t_ExecutionMode = mode;
}
