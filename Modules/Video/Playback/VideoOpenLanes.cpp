/*
 * Queues each job that opens a film: local ones at once, remote ones round robin, each behind the
 * last job of its lane, so that no more remote jobs run together than there are lanes.
 */
#include "Modules/Video/Playback/VideoOpenLanes.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"

#include <algorithm>

namespace
{
dynamic_array<JobFence> s_Lanes(kMemVideo); // the last job in each
size_t s_NextLane = 0;
} // namespace

JobFence VideoOpenLanes::Schedule(JobFunction open, void* userData, bool isRemote)
{
    BackgroundJobQueue* queue = GetBackgroundJobQueue();
    if (!queue)
    {
        open(userData);
        return {};
    }
    if (!isRemote)
        return queue->ScheduleJob(open, userData);
    // Eight workers make 4 lanes. One worker gives 1 / 2 = 0, which max raises to 1, as the modulo
    // below must not divide by zero.
    if (s_Lanes.empty())
        s_Lanes.resize(size_t(std::max(queue->GetWorkerCount() / 2, 1)));
    JobFence& lane = s_Lanes[s_NextLane];
    s_NextLane = (s_NextLane + 1) % s_Lanes.size();
    lane = queue->ScheduleJob(open, userData, lane);
    return lane;
}

void VideoOpenLanes::Clear()
{
    s_Lanes.clear_dealloc();
    s_NextLane = 0;
}
