#pragma once

#include "Runtime/Allocator/ManagedTempMemory.h"
#include "Runtime/Core/StringRef.h"

// The scripting runtime's life. LoadTrenoxAPI comes first.

/// Starts the runtime, once, on the main thread. By then every module has registered its internal calls.
bool InitializeScriptingRuntime(core::string_ref configurationFolder, core::string_ref dataFolder, int argumentCount,
                                const char* const* arguments);
void CleanupScriptingRuntime();
bool IsScriptingRuntimeRunning();

/// Lets code on any thread run scripts, and gives them temporary memory. A thread that the runtime has not met is
/// attached, and stays so until it ends.
class ScopedThreadAttach
{
public:
    ScopedThreadAttach();
    ScopedThreadAttach(const ScopedThreadAttach&) = delete;

private:
    ManagedTempMemScope m_TemporaryMemory{kTrimManagedTempMem};
};

/// Does the same for threads that must leave the runtime again: the last scope on a thread detaches it.
class ScopedThreadAttachCounted
{
public:
    ScopedThreadAttachCounted();
    ScopedThreadAttachCounted(const ScopedThreadAttachCounted&) = delete;
    ~ScopedThreadAttachCounted();

private:
    ManagedTempMemScope m_TemporaryMemory{kTrimManagedTempMem};
    bool m_HasAttached;
};
