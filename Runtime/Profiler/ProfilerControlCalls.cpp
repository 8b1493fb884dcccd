/*
 * Answers the script-side Profiler class in a build that has no recording. The names fall into two
 * groups: those that steer recording get fixed answers, an error message or an empty body, while
 * those that ask about memory get real figures from the memory manager and the garbage collector.
 * A static object at the end hands over one function that binds both groups, so the handlers are
 * reached through their bound names.
 */
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/LogEntry.h"

namespace
{
void ReportMissingProfiler()
{
    LogError("Profiler is not supported in this build");
}

/// Recording for the editor's profiler window is nothing that a finished game does.
void BindRecordingCalls()
{
    // A script that asks first whether profiling is on gets false here and can skip its own work.
    for (const char* name :
         {"QuarnEngine.Profiling.Profiler::get_supported", "QuarnEngine.Profiling.Profiler::get_enabled",
          "QuarnEngine.Profiling.Profiler::get_enableBinaryLog",
          "QuarnEngine.Profiling.Profiler::get_enableAllocationCallstacks",
          "QuarnEngine.Profiling.Profiler::GetAreaEnabled",
          "QuarnEngine.Profiling.Profiler::Internal_IsCategoryEnabled"})
        BindInternalCall(name, [] { return false; });
    // These three would start or direct a recording, so the script gets an error in the log
    // instead of silence. The value it passes is not used.
    for (const char* name :
         {"QuarnEngine.Profiling.Profiler::set_enabled", "QuarnEngine.Profiling.Profiler::set_enableBinaryLog",
          "QuarnEngine.Profiling.Profiler::set_logFile"})
        BindInternalCall<&ReportMissingProfiler>(name);
    // These do nothing and log nothing. Sample calls such as BeginSampleImpl and EndSample may run
    // many times a frame in ordinary game code, where a message for each call would flood the log.
    for (const char* name :
         {"QuarnEngine.Profiling.Profiler::set_enableAllocationCallstacks",
          "QuarnEngine.Profiling.Profiler::set_maxUsedMemory", "QuarnEngine.Profiling.Profiler::SetAreaEnabled",
          "QuarnEngine.Profiling.Profiler::AddFramesFromFile_Internal",
          "QuarnEngine.Profiling.Profiler::BeginThreadProfilingInternal",
          "QuarnEngine.Profiling.Profiler::BeginSampleImpl", "QuarnEngine.Profiling.Profiler::EndSample",
          "QuarnEngine.Profiling.Profiler::Internal_EmitGlobalMetaData_Array",
          "QuarnEngine.Profiling.Profiler::Internal_EmitGlobalMetaData_Native",
          "QuarnEngine.Profiling.Profiler::Internal_SetCategoryEnabled"})
        BindInternalCall(name, [] {});
    // The return type is spelled out because a lambda returning a bare nullptr would have the type
    // std::nullptr_t, not a string pointer.
    BindInternalCall("QuarnEngine.Profiling.Profiler::get_logFile", []() -> ScriptingStringPtr { return nullptr; });
    BindInternalCall("QuarnEngine.Profiling.Profiler::get_maxUsedMemory", [] { return 0; });
    BindInternalCall("QuarnEngine.Profiling.Profiler::GetCategoriesCount", [] { return 0; });
    // The cast sets the lambda's return type: a plain 0 would make it int, as in the two bindings
    // above, and this call returns 64 bits.
    BindInternalCall("QuarnEngine.Profiling.Profiler::GetAllocatedMemoryForGraphicsDriver", [] { return int64_t(0); });
}

// Writes to exception only when the object is null. On success it is left untouched, so the caller
// must have cleared it beforehand.
int64_t GetRuntimeMemorySize(const Object* object, ScriptingExceptionPtr* exception)
{
    if (object)
        return int64_t(object->GetRuntimeMemorySize());
    *exception = CreateArgumentNullException("o");
    // Only a filler: the exception set above is the real outcome.
    return 0;
}

int64_t GetTotalUnusedReservedMemoryLong()
{
    const MemoryManager& manager = GetMemoryManager();
    // Memory taken from the system but not handed out. With 64 MB reserved and 40 MB allocated,
    // the answer is 24 MB, given in bytes.
    return int64_t(manager.GetTotalReservedMemory() - manager.GetTotalAllocatedMemory());
}

void BindMemoryCalls()
{
    // Both names report the same figure, the manager's allocated total.
    for (const char* name : {"QuarnEngine.Profiling.Profiler::get_usedHeapSizeLong",
                             "QuarnEngine.Profiling.Profiler::GetTotalAllocatedMemoryLong"})
        BindInternalCall(name, [] { return int64_t(GetMemoryManager().GetTotalAllocatedMemory()); });
    BindInternalCall("QuarnEngine.Profiling.Profiler::GetTotalReservedMemoryLong",
                     [] { return int64_t(GetMemoryManager().GetTotalReservedMemory()); });
    BindInternalCall<&GetTotalUnusedReservedMemoryLong>(
        "QuarnEngine.Profiling.Profiler::GetTotalUnusedReservedMemoryLong");
    // No allocator reports how scattered its free memory is.
    BindInternalCall("QuarnEngine.Profiling.Profiler::InternalGetTotalFragmentationInfo",
                     [](void* statistics, int32_t count) { return int64_t(0); });
    BindInternalCall("QuarnEngine.Profiling.Profiler::GetTempAllocatorSize",
                     [] { return uint32_t(GetMemoryManager().GetTempAllocatorSize()); });
    BindInternalCall("QuarnEngine.Profiling.Profiler::SetTempAllocatorRequestedSize",
                     [](uint32_t size) { return GetMemoryManager().SetTempAllocatorRequestedSize(size); });

    // This figure and the next come from the script garbage collector, not from MemoryManager,
    // which serves the calls above.
    BindInternalCall("QuarnEngine.Profiling.Profiler::GetMonoHeapSizeLong",
                     [] { return int64_t(scripting_gc_get_heap_size()); });
    BindInternalCall("QuarnEngine.Profiling.Profiler::GetMonoUsedSizeLong",
                     [] { return int64_t(scripting_gc_get_used_size()); });
    BindInternalCall<&GetRuntimeMemorySize>("QuarnEngine.Profiling.Profiler::GetRuntimeMemorySizeLong");
}

const CoreInternalCalls s_Calls(
    []
    {
        BindRecordingCalls();
        BindMemoryCalls();
    });
} // namespace
