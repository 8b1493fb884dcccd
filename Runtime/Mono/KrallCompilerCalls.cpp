/*
 * Binds the script class KrallCompilerService to its native side. Some calls go straight to
 * functions of the service, while lambdas drop arguments that it doesn't take, and a wrapper
 * adapts the character type of the two log calls.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/KrallCompilerService.h"

#define SERVICE "Quarn.Krall.LowLevel.KrallCompilerService::"

namespace
{
/// Compiled code logs, too, and has no script strings.
using Characters = uint8_t;

// The target is a template argument, so each log function gets a wrapper of its own, which can in
// turn be a template argument of BindInternalCall.
template <auto kLog>
void Log(void* context, int32_t type, const Characters* message, const Characters* file, int32_t line)
{
    kLog(context, type, reinterpret_cast<const char*>(message), reinterpret_cast<const char*>(file), line);
}

const CoreInternalCalls s_Calls(
    []
    {
        using namespace KrallCompilerService;
        // Players have no compiler. Starting it succeeds all the same, and it never counts as started.
        BindInternalCall(SERVICE "InitializeInternal", [](core::string_ref, int32_t) { return ""; });
        BindInternalCall(SERVICE "get_IsInitialized", [] { return false; });
        // The object is ignored: only the query decides the answer.
        BindInternalCall(SERVICE "GetDisassembly",
                         [](ScriptingObjectPtr, core::string_ref query) { return AnswerNativeQuery(query); });
        // The string is unused, as the service looks up existing native code and compiles nothing.
        BindInternalCall(SERVICE "CompileAsyncDelegateMethod", [](ScriptingObjectPtr delegate, ScriptingStringPtr)
                         { return CompileAsyncDelegateMethod(delegate); });
        BindInternalCall<&GetAsyncCompiledAsyncDelegateMethod>(SERVICE "GetAsyncCompiledAsyncDelegateMethod");
        BindInternalCall<&GetOrCreateSharedMemory>(SERVICE "GetOrCreateSharedMemory");
        BindInternalCall<&GetMethodSignature>(SERVICE "GetMethodSignature");
        BindInternalCall<&SetCurrentExecutionMode>(SERVICE "SetCurrentExecutionMode");
        BindInternalCall<&GetCurrentExecutionMode>(SERVICE "GetCurrentExecutionMode");
        BindInternalCall<&Log<&KrallLog>>(SERVICE "Log");
        BindInternalCall<&Log<&KrallRuntimeLog>>(SERVICE "RuntimeLog");
        BindInternalCall<&LoadKrallLibrary>(SERVICE "LoadKrallLibrary");
    });
} // namespace
