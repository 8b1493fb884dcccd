#pragma once

#include "Runtime/Core/Assert.h"

#include <cstdint>
#include <pthread.h>

/// Questions about the calling thread.
namespace CurrentThread
{
using ThreadID = pthread_t;

inline ThreadID GetID()
{
    return pthread_self();
}

/// Records the calling thread as the main thread. The engine's start-up calls it.
void SetMainThread();
[[gnu::pure]] bool IsMainThread();

inline bool IsCurrent(ThreadID id)
{
    return id == GetID();
}

/// Groups threads that should share a processor cache: a hint that this system does not take.
void SetAffinity(uint32_t processorMask);
} // namespace CurrentThread

/// Call it in functions whose header says "main thread only".
inline void AssertMainThread(const char* file = __builtin_FILE(), int line = __builtin_LINE())
{
    Assert(CurrentThread::IsMainThread(), "main thread only", file, line);
}
