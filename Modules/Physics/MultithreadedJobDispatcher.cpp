/*
 * Hands PhysX tasks to the engine's job queue through one shared dispatcher. A submitted task
 * either runs at once in the calling thread or becomes a job, which adds its running time to a
 * total that the jobs share.
 */
#include "Modules/Physics/MultithreadedJobDispatcher.h"

#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

MultithreadedJobDispatcher& MultithreadedJobDispatcher::Get()
{
    static MultithreadedJobDispatcher s_Dispatcher;
    // Initialising a static makes the message appear once, even if several threads arrive here
    // first.
    static const bool s_WasAnnounced = []
    {
        PrintfConsole("[Physics::Module] %s\n",
                      core::FormatIndexed("Initialized MultithreadedJobDispatcher with {0} workers.",
                                          s_Dispatcher.getWorkerCount())
                          .c_str());
        return true;
    }();
    (void)s_WasAnnounced;
    return s_Dispatcher;
}

void MultithreadedJobDispatcher::submitTask(PxBaseTask& task)
{
    if (m_RunsInPlace)
    {
        task.run();
        task.release();
        return;
    }
    const auto run = [](void* userData)
    {
        auto& task = *static_cast<PxBaseTask*>(userData);
        const double start = GetTimeSinceStartup();
        task.run();
        // Added before the release, so that whoever waits for the step finds this task's time in
        // the total.
        Get().m_WorkTime += GetTimeSinceStartup() - start;
        task.release(); // the step may end with this task
    };
    GetJobQueueOrStandIn().ScheduleJob(run, &task);
}

uint32_t MultithreadedJobDispatcher::getWorkerCount() const
{
    return uint32_t(GetJobQueueWorkerCount());
}
