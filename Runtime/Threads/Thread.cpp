/*
 * Starts, names, prioritises and joins POSIX threads. RunWithAffinity fills the object's fields
 * and creates the thread; EntryRoutine then sets up its temporary allocator, name, affinity and
 * priority before it calls the entry function. The handle outlives the thread until WaitForExit
 * joins it, so each run needs its own WaitForExit before the next.
 */
#include "Runtime/Threads/Thread.h"

#include "Host/ThreadPriority.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"

#include <cmath>
#include <ctime>
#include <sched.h>

namespace
{
constexpr int kSystemPriorities[] = {15, 20, 25, 25, 35, 45};
constexpr int kLevelCount = 6;

int SystemPriority(int32_t level)
{
    // A level outside 0 to 5 counts as normal: 4 gives 35, but 7 gives 25.
    return kSystemPriorities[level >= 0 && level < kLevelCount ? level : Thread::kNormalPriority];
}
} // namespace

void Thread::RunWithAffinity(EntryFunction entry, void* userData, uint64_t stackSize, uint32_t processorMask)
{
    m_ShouldQuit = false;
    m_UserData = userData;
    m_Entry = entry;
    // Must precede pthread_create: a short thread may already have set it to false when that
    // returns.
    m_Running = true;
    m_ProcessorMask = processorMask;

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    if (stackSize != 0)
        pthread_attr_setstacksize(&attributes, stackSize);
    const int error = pthread_create(&m_Handle, &attributes, &Thread::EntryRoutine, this);
    pthread_attr_destroy(&attributes);
    if (error != 0)
    {
        m_Handle = 0;
        m_Running = false;
        LogError("Failed to create thread '%s': %d", m_Name.c_str(), error);
    }
}

void* Thread::EntryRoutine(void* argument)
{
    Thread& thread = *static_cast<Thread*>(argument);

    char allocatorName[AllocatorBase::kNameLength];
    core::FormatBuffer(allocatorName, sizeof(allocatorName), "ALLOC_TEMP_%s", thread.m_Name.c_str());
    GetMemoryManager().ThreadInitialize(thread.m_TempAllocatorSize, allocatorName);

    constexpr size_t kLongestSystemName = 15;
    // pthread_setname_np refuses a longer name instead of cutting it.
    if (!thread.m_Name.empty())
        pthread_setname_np(pthread_self(), thread.m_Name.substr(0, kLongestSystemName).c_str());
    CurrentThread::SetAffinity(thread.m_ProcessorMask);
    // Stored before the level is read, while SetPriority stores the level before it reads the
    // number: whichever comes second sees the other's value, so no change is lost.
    thread.m_SystemNumber = Host::GetCurrentThreadNumber();
    if (thread.m_Priority != kNormalPriority)
        thread.ApplyPriority();

    void* result = thread.m_Entry(thread.m_UserData);
    thread.m_SystemNumber = 0; // soon another thread's
    thread.m_Running = false;
    GetMemoryManager().ThreadCleanup();
    return result;
}

void Thread::WaitForExit(bool signalQuit)
{
    if (m_Running && signalQuit)
        SignalQuit();

    // Tests the handle, not m_Running: a thread that has already returned must still be joined.
    if (m_Handle != 0)
    {
        if (CurrentThread::IsCurrent(m_Handle))
            LogError("***Thread '%s' tried to join itself!***", m_Name.c_str());
        if (const int error = pthread_join(m_Handle, nullptr))
            LogError("Error joining threads: %d", error);
        m_Handle = 0;
    }
    m_Running = false;
}

void Thread::SetPriority(int32_t level)
{
    if (m_Priority.exchange(level) != level && m_Running)
        ApplyPriority();
}

void Thread::ApplyPriority()
{
    const int32_t number = m_SystemNumber;
    if (number != 0) // otherwise the thread is about to start, and sees the new level itself
        Host::SetThreadPriority(number, SystemPriority(m_Priority));
}

void Thread::Sleep(double seconds)
{
    const double whole = std::floor(seconds);
    // 1.25 gives 1 second and 250000 microseconds, that is 250000000 nanoseconds.
    const timespec interval = {time_t(whole), long((seconds - whole) * 1000000) * 1000};
    nanosleep(&interval, nullptr);
}

void Thread::YieldProcessor()
{
    sched_yield();
}
