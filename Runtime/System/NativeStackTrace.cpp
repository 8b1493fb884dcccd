#include "Runtime/System/NativeStackTrace.h"

#include "Host/NativeSymbols.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Threads/Mutex.h"

namespace
{
constexpr int kMostFrames = 128;

/// Names by the address of the linker's name: all addresses in a function have the same.
using FunctionNames = core::hash_map<const void*, core::string>;
FunctionNames* s_Names; // null while the engine is not running; guarded by the mutex

Mutex& GetMutex()
{
    static Mutex s_Mutex; // messages may be logged before the constructors of this file have run
    return s_Mutex;
}

void AppendFunctionName(const void* returnAddress, core::string& text)
{
    // The call may be the last thing in its function: the address then belongs to the next one.
    const char* name = Host::FindFunctionName(static_cast<const char*>(returnAddress) - 1);
    if (!name)
    {
        text += "???";
        return;
    }
    if (!s_Names)
    {
        text += Host::DemangleFunctionName(name).c_str();
        return;
    }
    const auto [entry, isNew] = s_Names->try_emplace(name);
    if (isNew)
        entry->second = Host::DemangleFunctionName(name).c_str();
    text += entry->second;
}
} // namespace

core::string GetNativeStackTrace(uint32_t framesToSkip)
{
    void* frames[kMostFrames];
    const int count = Host::CaptureBacktrace(frames, kMostFrames);
    core::string text(kMemTempAlloc);
    FormatNativeStackTrace(frames, count, framesToSkip, text);
    return text;
}

void FormatNativeStackTrace(void* const* frames, int32_t count, uint32_t framesToSkip, core::string& text)
{
    Mutex::AutoLock lock(GetMutex());
    for (uint32_t i = framesToSkip; int64_t(i) < count; ++i)
    {
        text += core::Format(" #%u ", i);
        AppendFunctionName(frames[i], text);
        text += "\n";
    }
}

void InitializeNativeStackTraces()
{
    Mutex::AutoLock lock(GetMutex());
    if (!s_Names)
        s_Names = NewWithLabel<FunctionNames>(kMemProfiler, kMemProfiler);
}

void CleanupNativeStackTraces()
{
    Mutex::AutoLock lock(GetMutex());
    DeleteWithLabel(s_Names, kMemProfiler);
    s_Names = nullptr;
}
