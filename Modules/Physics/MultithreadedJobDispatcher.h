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
};
