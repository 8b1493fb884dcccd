#include "Modules/WebRequest/Transport/FollowUpJobs.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"

#include <utility>

namespace
{
struct FollowUp
{
    JobFunction function;
    void* userData;
};
thread_local dynamic_array<FollowUp>* s_FollowUps; // of the job that runs on this thread
} // namespace

/// Runs a job, and then those that were to follow it.
static void RunInRow(void* first)
{
    dynamic_array<FollowUp> followUps(kMemWebRequest);
    followUps.push_back(*static_cast<FollowUp*>(first));
    DeleteWithLabel(static_cast<FollowUp*>(first), kMemWebRequest);
    auto* const outer = std::exchange(s_FollowUps, &followUps); // of a job that runs this one while it waits
    while (!followUps.empty())
    {
        const FollowUp next = followUps.back();
        followUps.pop_back();
        ReleaseFollowUps(); // the others needn't wait for it
        next.function(next.userData);
    }
    s_FollowUps = outer;
}

static JobFence ScheduleRow(const FollowUp& first)
{
    return GetBackgroundJobQueue()->ScheduleJob(&RunInRow, NewWithLabel<FollowUp>(kMemWebRequest, first));
}

JobFence ScheduleFollowUp(JobFunction function, void* userData)
{
    if (!s_FollowUps)
        return ScheduleRow({function, userData});
    s_FollowUps->push_back({function, userData});
    return JobFence();
}

void ReleaseFollowUps()
{
    if (!s_FollowUps)
        return;
    for (const FollowUp& followUp : *s_FollowUps)
        ScheduleRow(followUp);
    s_FollowUps->clear();
}
