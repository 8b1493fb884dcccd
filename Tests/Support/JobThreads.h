#pragma once

#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Threads/CurrentThread.h"

/// Jobs run on threads of their own, as in a player, and not within the call that schedules them. Comes first, so that
/// it outlives everything that completes jobs:
///
///     struct LoaderTest : testing::Test, JobThreads, LoadingSystem {};
struct JobThreads
{
    JobThreads()
    {
        CurrentThread::SetMainThread();
        InitializeJobSystem();
    }
    JobThreads(const JobThreads&) = delete;
    ~JobThreads()
    {
        ShutdownJobSystem();
        DestroyJobSystem();
    }
};
