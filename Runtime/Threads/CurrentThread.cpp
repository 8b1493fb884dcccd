/*
 * Keeps one thread's ID in an atomic, so that callers can ask whether they run on it.
 */
#include "Runtime/Threads/CurrentThread.h"

#include <atomic>

namespace
{
std::atomic<CurrentThread::ThreadID> s_MainThread;
}

void CurrentThread::SetMainThread()
{
    s_MainThread.store(GetID(), std::memory_order_relaxed);
}

bool CurrentThread::IsMainThread()
{
    return s_MainThread.load(std::memory_order_relaxed) == GetID();
}

void CurrentThread::SetAffinity(uint32_t) {}
