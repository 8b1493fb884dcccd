#include "Runtime/Mono/ScriptingRuntime.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Threads/CurrentThread.h"

#include <cstdlib>

namespace
{
bool s_IsRunning;

constexpr MemLabelId kLabel = kMemScriptingNativeRuntime;

// Provisional: the runtime's native memory comes from the memory manager, block by block. Its own heap is missing, and
// with it the reports of calls after its end.
TrenoxMemoryCallbacks s_MemoryCallbacks = {
    [](size_t size) { return AllocateWithLabel(size, 16, kLabel); },
    [](size_t size, size_t alignment) { return AllocateWithLabel(size, alignment, kLabel); },
    [](void* block) { FreeWithLabel(block, kLabel); },
    [](void* block) { FreeWithLabel(block, kLabel); },
    [](size_t count, size_t size) { return CallocateWithLabel(count, size, 16, kLabel); },
    [](void* block, size_t size) { return ReallocateWithLabel(block, size, 16, kLabel); },
    [](void* block, size_t size, size_t alignment) { return ReallocateWithLabel(block, size, alignment, kLabel); },
};
} // namespace

bool InitializeScriptingRuntime(core::string_ref configurationFolder, core::string_ref dataFolder, int argumentCount,
                                const char* const* arguments)
{
    trenox_set_memory_callbacks(&s_MemoryCallbacks);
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
    return true;
}

void CleanupScriptingRuntime()
{
    GlobalCallbacks::Get().scriptingRuntimeStopping.Invoke();
    SetScriptStackTraceProvider(nullptr);
    s_IsRunning = false;
    trenox_shutdown();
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
