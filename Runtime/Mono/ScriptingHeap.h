#pragma once

#include "Runtime/Core/HashSet.h"
#include "Runtime/Threads/Mutex.h"

#include <cstddef>

struct tlsf_control;

/// Serves what the scripting runtime allocates for itself, as opposed to script objects. Small blocks share pools,
/// which go with the heap: the runtime leaves much behind. Any thread.
class ScriptingHeap
{
public:
    ScriptingHeap();
    ScriptingHeap(const ScriptingHeap&) = delete;
    ~ScriptingHeap();

    /// Returns null when the memory is exhausted.
    void* Allocate(size_t size, size_t alignment);
    /// Null allocates, size 0 frees. On failure the old block stays valid and null is returned.
    void* Reallocate(void* block, size_t size, size_t alignment);
    void Free(void* block);

    /// How much memory the pools have.
    size_t GetReservedMemory();

private:
    bool AddPool();
    void ReleasePoolIfFree(void* block);

    Mutex m_Mutex;
    tlsf_control* m_Control;
    core::hash_set<uintptr_t> m_Pools; // their addresses
};

// The runtime gets its memory from the heap between these calls. What it asks for later is refused, with a message.
void InstallScriptingMemoryCallbacks();
void UninstallScriptingMemoryCallbacks();
