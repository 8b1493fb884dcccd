#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

/// Finds script functions that were compiled ahead of time for jobs, in libraries next to the game's plug-ins.
namespace KrallCompilerService
{
constexpr uint32_t kCompiled = 32;

using Completion = void (*)(uint64_t context, uint32_t status, void* function);

/// Looks for the function behind a delegate. The completion is called with its address and kCompiled, on any thread;
/// not at all when there is none.
void CompileAsync(ScriptingObjectPtr delegate, uint64_t context, Completion completion);

/// A value of the calling thread that compiled code reads back.
uint32_t GetCurrentExecutionMode();
void SetCurrentExecutionMode(uint32_t mode);
} // namespace KrallCompilerService
