/*
 * Binds the scripting API's diagnostics helpers: crashing on purpose, writing native errors and
 * warnings, and calling a native function through a pointer. Forced crashes take different ways
 * out of the process, or report a bad argument as a scripting exception.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <csignal>
#include <cstdlib>
#include <cxxabi.h>

namespace
{
// Scripts pass these as plain integers counted from 0, so a new type belongs at the end.
enum CrashType : int32_t
{
    kAccessViolation,
    kFatalError,
    kAbort,
    kPureVirtualFunction,
};

/// Lets games test how their crashes are reported.
void ForceCrash(CrashType type, ScriptingExceptionPtr* exception)
{
    switch (type)
    {
    case kAccessViolation:
        PrintfConsole("Forcing a crash -- Intentionally Dereferencing NULL pointer\n");
        // Raising the signal is dependable, while a real null access is undefined and the
        // optimizer may remove it. The text is printed first because nothing may run afterwards.
        raise(SIGSEGV);
        break;
    case kFatalError:
        SubmitLogFormat(kError | kDebugBreak | kBit15, 0, __FILE__, __LINE__, "Intentionally caused fatal error");
        break;
    case kAbort:
        abort();
    case kPureVirtualFunction:
        // The C++ ABI's own handler for pure virtual calls, reached without building a half-made
        // object.
        abi::__cxa_pure_virtual();
        break;
    default:
        *exception = CreateArgumentException("Invalid crash type: %d", type);
    }
}

/// Calls a compiled job function that may be missing.
int32_t CallNativeFunction(int32_t (*function)(void*, void*), void* first, void* second, int32_t* error)
{
    constexpr int32_t kNoFunction = 0x1000004;
    // A missing function also gives 0, so only the error output tells it from a real result of 0.
    const int32_t result = function ? function(first, second) : 0;
    if (error)
        *error = function ? 0 : kNoFunction;
    return result;
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&ForceCrash>("QuarnEngine.Diagnostics.Utils::ForceCrash");
        BindInternalCall<&CallNativeFunction>(
            "Quarn.Collections.LowLevel.Unsafe.KrallLike::NativeFunctionCall_Int_IntPtr_IntPtr");
        BindInternalCall("QuarnEngine.Diagnostics.Utils::NativeAssert", [](ScriptingStringPtr message) {});
        BindInternalCall("QuarnEngine.Diagnostics.Utils::NativeError",
                         [](const char* message) { LogError("%s", message); });
        BindInternalCall("QuarnEngine.Diagnostics.Utils::NativeWarning",
                         [](const char* message) { LogWarning("%s", message); });
        BindInternalCall("QuarnEngine.Diagnostics.Utils::ValidateHeap",
                         [] { PrintfConsole("Scripting heap validation is not implemented for TRENOX\n"); });
    });
} // namespace
