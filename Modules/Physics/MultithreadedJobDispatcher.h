#pragma once

#include "Modules/Physics/PhysX.h"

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

private:
    bool m_RunsInPlace = false;
};
