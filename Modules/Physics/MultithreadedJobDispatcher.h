#pragma once

#include "Modules/Physics/PhysX.h"

#include <atomic>

/// Runs the tasks of PhysX as jobs.
class MultithreadedJobDispatcher final : public PxCpuDispatcher
{
public:
    /// The first call tells the console how many threads there are.
    static MultithreadedJobDispatcher& Get();

    void submitTask(PxBaseTask& task) override;
    uint32_t getWorkerCount() const override;

    /// Small steps need this, since other threads would only delay them: each task runs at once, where it is submitted.
    void SetRunsInPlace(bool runsInPlace) { m_RunsInPlace = runsInPlace; }
    bool RunsInPlace() const { return m_RunsInPlace; }
    /// How many seconds the jobs have worked since the last call, all together.
    double TakeWorkTime() { return m_WorkTime.exchange(0); }

private:
    bool m_RunsInPlace = false;
    std::atomic<double> m_WorkTime{0};
};
