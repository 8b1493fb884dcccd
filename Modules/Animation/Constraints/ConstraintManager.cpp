#include "Modules/Animation/Constraints/ConstraintManager.h"

#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_Update("ConstraintManager::Update", kProfilerAnimation);
static ProfilerMarker s_JobSetup("ConstraintManager::Update::JobSetup", kProfilerAnimation);
static ProfilerMarker s_Sort("SortConstraintsByDependencies", kProfilerAnimation);

ConstraintManager* ConstraintManager::s_Instance;

ConstraintManager::ConstraintManager()
{
    s_Instance = this;
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_ConstraintManagerUpdate, [] { s_Instance->Update(); });
}

ConstraintManager::~ConstraintManager()
{
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_ConstraintManagerUpdate, nullptr);
    s_Instance = nullptr;
}

void ConstraintManager::Update()
{
    const ProfilerMarker::AutoSample sample(s_Update);
    dynamic_array<RankedConstraint> sorted;
    {
        const ProfilerMarker::AutoSample sortSample(s_Sort);
        SortConstraintsByDependencies(m_Known, m_Enabled, sorted);
    }

    ConstraintJobData job;
    const RankedConstraint* next = sorted.begin();
    while (next != sorted.end())
    {
        {
            const ProfilerMarker::AutoSample setupSample(s_JobSetup);
            job.Clear();
            for (const int64_t rank = next->rank; next != sorted.end() && next->rank == rank; ++next)
                job.Add(*next->constraint);
        }
        job.ComputeConstraints();
        job.ApplyResults();
    }
}
