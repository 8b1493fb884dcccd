#pragma once

#include "Runtime/Core/Hash128.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

/// The player's side of the job compiler. Nothing is compiled here: games bring libraries next to their plug-ins whose
/// functions stand for script methods, each exported under the hash of the method's signature. The service finds these
/// functions, and lends the libraries what they need: the engine's internal calls, plug-ins, and shared memory.
///
/// From any thread, except for delegates: these need scripts.
namespace KrallCompilerService
{
constexpr uint32_t kCompiled = 32;

using Completion = void (*)(uint64_t context, uint32_t status, void* function);

/// Looks for the compiled function behind a delegate, and loads the libraries first if they aren't loaded yet. The
/// completion is called before this returns, with the function's address and kCompiled. It is not called when there is
/// no function.
void CompileAsync(ScriptingObjectPtr delegate, uint64_t context, Completion completion);

/// The same for scripts, which ask for the answer by its number.
uint32_t CompileAsyncDelegateMethod(ScriptingObjectPtr delegate);
void* GetAsyncCompiledAsyncDelegateMethod(uint32_t request); ///< null when there is none

/// The name by which compiled functions are found: "Type::Name(Parameter|Parameter)". Empty without a method.
core::string GetMethodSignature(ScriptingObjectPtr method);

/// A path that is loaded already is loaded again: functions found in it before must not be called any more.
bool LoadKrallLibrary(const char* path);

/// `name` is an internal call, or "#dllimport:Library|Function". Null, with an error, when there is none.
void* KrallResolveSymbol(const char* name);

/// The memory is zeroed at first, and the same for everyone who names the key. Null for another size or alignment than
/// before.
void* GetOrCreateSharedMemory(const Hash128& key, uint32_t size, uint32_t alignment);

/// Tells the scripts that support compiled code what the player can do.
core::string_ref AnswerNativeQuery(core::string_ref query);

/// A value of the calling thread that compiled code reads back.
uint32_t GetCurrentExecutionMode();
void SetCurrentExecutionMode(uint32_t mode);

// These log for compiled code. The types are 0 for plain messages, 1 for warnings and 2 for errors.
void KrallLog(void* context, int32_t type, const char* message, const char* file, int32_t line);
void KrallRuntimeLog(void* context, int32_t type, const char* message, const char* file, int32_t line);
} // namespace KrallCompilerService
