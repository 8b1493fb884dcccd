#include "Runtime/Threads/Thread.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <sched.h>

namespace
{
constexpr int kSystemPriorities[] = {15, 20, 25, 25, 35, 45};
constexpr int kLevelCount = 6;

int SystemPriority(int32_t level)
{
    return kSystemPriorities[level >= 0 && level < kLevelCount ? level : Thread::kNormalPriority];
}
} // namespace

void Thread::RunWithAffinity(EntryFunction entry, void* userData, uint64_t stackSize, uint32_t processorMask)
{
    m_ShouldQuit = false;
    m_UserData = userData;
    m_Entry = entry;
    m_Running = true;
    m_ProcessorMask = processorMask;

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    if (stackSize != 0)
    {
        pthread_attr_setstacksize(&attributes, stackSize);
    }
    else
    {
        sched_param parameters = {};
        parameters.sched_priority = SystemPriority(m_Priority);
        pthread_attr_setinheritsched(&attributes, PTHREAD_EXPLICIT_SCHED);
        pthread_attr_setschedpolicy(&attributes, SCHED_RR);
        pthread_attr_setschedparam(&attributes, &parameters);
    }
    int error = pthread_create(&m_Handle, &attributes, &Thread::EntryRoutine, this);
    pthread_attr_destroy(&attributes);
    if (error != 0) // most users may not ask for a real-time policy
        error = pthread_create(&m_Handle, nullptr, &Thread::EntryRoutine, this);
    if (error != 0)
    {
        m_Handle = 0;
        m_Running = false;
        LogError("Failed to create thread '%s': %d", m_Name.c_str(), error);
        return;
    }
    if (m_Priority != kNormalPriority)
        ApplyPriority();
}

void* Thread::EntryRoutine(void* argument)
{
    Thread& thread = *static_cast<Thread*>(argument);

    constexpr size_t kLongestSystemName = 15;
    if (!thread.m_Name.empty())
        pthread_setname_np(pthread_self(), thread.m_Name.substr(0, kLongestSystemName).c_str());
    CurrentThread::SetAffinity(thread.m_ProcessorMask);

    void* result = thread.m_Entry(thread.m_UserData);
    thread.m_Running = false;
    return result;
}

void Thread::WaitForExit(bool signalQuit)
{
    if (m_Running && signalQuit)
        SignalQuit();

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
    if (m_Priority == level)
        return;
    m_Priority = level;
    if (m_Running)
        ApplyPriority();
}

void Thread::ApplyPriority()
{
    int policy;
    sched_param parameters;
    if (pthread_getschedparam(m_Handle, &policy, &parameters) != 0)
        return;
    const int wanted =
        std::clamp(SystemPriority(m_Priority), sched_get_priority_min(policy), sched_get_priority_max(policy));
    if (wanted == parameters.sched_priority)
        return;
    parameters.sched_priority = wanted;
    pthread_setschedparam(m_Handle, policy, &parameters);
}

void Thread::Sleep(double seconds)
{
    const double whole = std::floor(seconds);
    const timespec interval = {time_t(whole), long((seconds - whole) * 1000000) * 1000};
    nanosleep(&interval, nullptr);
}

void Thread::YieldProcessor()
{
    sched_yield();
}
