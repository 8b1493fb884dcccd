#include "Runtime/Mono/ScriptingRuntime.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingHeap.h"
#include "Runtime/Profiler/ProfilerCounter.h"
#include "Runtime/Threads/CurrentThread.h"

#include <cstdlib>

static bool s_IsRunning;

bool InitializeScriptingRuntime(core::string_ref configurationFolder, core::string_ref dataFolder, int argumentCount,
                                const char* const* arguments)
{
    InstallScriptingMemoryCallbacks();
    ModuleCallbacks::Get().RegisterAllModulesOnce();
    ModuleCallbacks::Get().registerInternalCalls.Invoke();
    trenox_runtime_unhandled_exception_policy_set(0);
    trenox_set_commandline_arguments(argumentCount, arguments, nullptr);
    trenox_set_config_dir(core::string(configurationFolder).c_str());
    trenox_set_data_dir(core::string(dataFolder).c_str());
    const char* debuggerOptions = getenv("MONO_ARGUMENTS");
    trenox_debugger_set_agent_options(debuggerOptions ? debuggerOptions : "");
    if (!trenox_init("Trenox Root Domain"))
        return false;
    trenox_set_config("unused_application_configuration");
    s_IsRunning = true;
    SetScriptMemoryGetters([] { return uint64_t(scripting_gc_get_used_size()); },
                           [] { return uint64_t(scripting_gc_get_heap_size()); });
    return true;
}

void CleanupScriptingRuntime()
{
    GlobalCallbacks::Get().scriptingRuntimeStopping.Invoke();
    SetScriptStackTraceProvider(nullptr);
    SetScriptMemoryGetters(nullptr, nullptr);
    s_IsRunning = false;
    trenox_shutdown();
    UninstallScriptingMemoryCallbacks();
}

bool IsScriptingRuntimeRunning()
{
    return s_IsRunning;
}

ScopedThreadAttach::ScopedThreadAttach()
{
    if (!CurrentThread::IsMainThread() && !IsScriptingThreadAttached())
        scripting_thread_attach(scripting_domain_get());
}

ScopedThreadAttachCounted::ScopedThreadAttachCounted()
    : m_HasAttached(!CurrentThread::IsMainThread() && !IsScriptingThreadAttached())
{
    if (m_HasAttached)
        scripting_thread_attach(scripting_domain_get());
}

ScopedThreadAttachCounted::~ScopedThreadAttachCounted()
{
    // Scopes nest: only the outermost one found the thread unknown, so no count is needed.
    if (m_HasAttached)
        scripting_thread_detach(trenox_thread_current());
}
