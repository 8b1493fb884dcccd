#pragma once

#include <cstddef>
#include <cstdint>

// Memory that scripts need for a moment, their "Allocator.Temp". Nobody frees it: it goes when the scope ends in which
// it was allocated.

/// What happens to a scope's memory when the scope ends.
enum ManagedTempMemScopePolicy : uint32_t
{
    kKeepManagedTempMem = 0,
    kTrimManagedTempMem =
        1, ///< what the last scopes didn't need is given back, unless there is a scope around this one
};

/// Put one around work in which scripts or compiled code may run:
///
///     ManagedTempMemScope scope;
///     RunCompiledJob(job);
///
/// Scopes of a thread nest. They cost next to nothing while nobody allocates.
class ManagedTempMemScope
{
public:
    explicit ManagedTempMemScope(ManagedTempMemScopePolicy policy = kKeepManagedTempMem);
    ManagedTempMemScope(const ManagedTempMemScope&) = delete;
    ~ManagedTempMemScope();

private:
    ManagedTempMemScopePolicy m_Policy;
    size_t m_Block;
    size_t m_Used;
};

/// Takes memory from the calling thread's innermost scope. Outside of all scopes, the main thread gets memory until its
/// next frame, and others get null, with an error.
void* AllocateManagedTempMem(size_t size, size_t alignment);

/// Ends what the main thread has allocated outside of all scopes.
void ResetMainThreadManagedTempMem();
