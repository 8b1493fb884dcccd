/*
 * Hands one batch of solver tasks at a time to a fixed set of threads and waits until the batch is
 * done. Execute writes a worker's task and signals `start`; the thread runs it and answers through
 * `done`. The workers exist between Start and Stop, so Execute must not be called outside of that
 * span.
 */
#include "Modules/GlobalIllumination/EnlightenThreadGroup.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/Console.h"

#include <span>

void EnlightenThreadGroup::Release()
{
    DeleteWithLabel(this, kMemGI);
}

void EnlightenThreadGroup::Start()
{
    // The old threads hold pointers into the array that is replaced below, so they have to end
    // first.
    Stop();
    PrintfConsole("Setting up %d worker threads for Enlighten.\n", GetThreadCount());
    m_Workers = std::make_unique<Worker[]>(m_ThreadCount);
    for (Worker& worker : std::span(m_Workers.get(), m_ThreadCount))
    {
        worker.thread.SetName("EnlightenWorker");
        worker.thread.Run(&RunWorker, &worker);
    }
}

void EnlightenThreadGroup::Stop()
{
    if (!m_Workers)
        return;
    for (Worker& worker : std::span(m_Workers.get(), m_ThreadCount))
    {
        worker.thread.SignalQuit();
        // Wakes a thread that sleeps on `start`. The quit flag must be set before, or the thread
        // would take the signal for a task.
        worker.start.Signal();
        worker.thread.WaitForExit(Thread::kSignalQuit);
    }
    m_Workers.reset();
}

void EnlightenThreadGroup::Execute(Enlighten::TaskRecord* tasks)
{
    const std::span workers(m_Workers.get(), m_ThreadCount);
    // All are started before the first is waited for, or the tasks would run one after another.
    // `tasks` needs a record for each worker.
    for (Worker& worker : workers)
    {
        worker.task = tasks++;
        worker.start.Signal();
    }
    for (Worker& worker : workers)
        worker.done.WaitForSignal();
}

static void RunTask(const Enlighten::TaskRecord& record)
{
    constexpr uint32_t kHasMore = 1;
    while ((record.task->Run(record.worker) & kHasMore) && !(record.cancel && record.cancel->IsCancelled()))
    {
    }
}

void* EnlightenThreadGroup::RunWorker(void* userData)
{
    auto& worker = *static_cast<Worker*>(userData);
    worker.thread.SetPriority(Thread::kNormalPriority - 1);
    for (;;)
    {
        worker.start.WaitForSignal();
        if (worker.thread.ShouldQuit())
            return nullptr;
        RunTask(*worker.task);
        worker.done.Signal();
    }
}
