#include "Runtime/Player/MemoryUsage.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <atomic>

static constexpr uint32_t kIsPending = 1u << 31; // below lies the level
static std::atomic<uint32_t> s_MemoryUsage;

void RequestSimulatedMemoryUsage(int32_t level, bool overwrite)
{
    uint32_t current = s_MemoryUsage.load();
    while (overwrite || (current & ~kIsPending) != uint32_t(level))
        if (s_MemoryUsage.compare_exchange_weak(current, uint32_t(level) | kIsPending))
            return;
}

void DeliverPendingMemoryUsage()
{
    if (!(s_MemoryUsage.load(std::memory_order_relaxed) & kIsPending))
        return;
    const int32_t level = s_MemoryUsage.fetch_and(~kIsPending) & ~kIsPending;
    GlobalCallbacks::Get().lowMemory.Invoke();
    if (!GetMonoManager())
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().Application_CallLowMemory);
    invocation.AddEnum(level);
    invocation.InvokeChecked();
}
