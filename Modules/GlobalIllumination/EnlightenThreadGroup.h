#pragma once

#include "Host/Enlighten/IThreadGroup.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/Thread.h"

#include <memory>

/// The threads on which the solver works, a little less important than others. They sleep until it has something to do:
///
///     properties.threads = NewWithLabel<EnlightenThreadGroup>(kMemGI, workerCount);
///     HLRTManager* manager = HLRTManager::Create(properties); // which starts, stops and releases them
///
/// One thread at a time calls it.
class EnlightenThreadGroup final : public Enlighten::IThreadGroup
{
public:
    explicit EnlightenThreadGroup(uint32_t threadCount) : m_ThreadCount(threadCount) {}
    ~EnlightenThreadGroup() override { Stop(); }

    void Release() override;
    void Start() override;
    void Stop() override;
    int32_t GetThreadCount() const override { return int32_t(m_ThreadCount); }
    void Execute(Enlighten::TaskRecord* tasks) override;

private:
    struct Worker
    {
        Thread thread;
        Semaphore start;                       // signalled when there is a task, or the thread is to end
        Semaphore done;                        // signalled when the task is done
        Enlighten::TaskRecord* task = nullptr; // written before `start`, read after it
    };
    static void* RunWorker(void* worker);

    const uint32_t m_ThreadCount;
    std::unique_ptr<Worker[]> m_Workers; // null while the threads are stopped
};
