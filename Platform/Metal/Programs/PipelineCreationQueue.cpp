/*
 * Creates pipelines on jobs, at most m_MostJobs at a time. Enqueue adds a request to m_Waiting,
 * StartJobs moves it to m_Started and schedules it, and RunJob has the vertex program add the
 * pipeline, then starts the next. A finished request stays in m_Started until a later Enqueue
 * removes it.
 */
#include "Platform/Metal/GpuProgramMetal.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <vector>

static ProfilerMarker s_Enqueue("GpuProgramMetal.CreateCachedPipelineAsync", kProfilerRender);
static ProfilerMarker s_CreatePipeline("CreateGraphicsPSOJobFunc", kProfilerRender);

PipelineCreationQueue::PipelineCreationQueue() : m_MostJobs(uint32_t(GetGraphicsCaps().m_MaxAsyncPSOJobCount)) {}

bool PipelineCreationQueue::Request::Uses(const GpuProgramMetal* program) const
{
    return !program || key.vertexProgram == program || key.fragmentProgram == program;
}

void PipelineCreationQueue::Enqueue(const MetalPipelineKey& key, const JobFence& dependsOn)
{
    const ProfilerMarker::AutoSample sample(s_Enqueue);
    const Mutex::AutoLock lock(m_Mutex);
    // A job sets isDone under the lock and doesn't touch its request afterwards, so the request
    // can go.
    m_Started.remove_if([](const Request& request) { return request.isDone; });
    const auto isSame = [&](const Request& request) { return memcmp(&request.key, &key, sizeof(key)) == 0; };
    if (key.vertexProgram->HasPipeline(key) || std::ranges::any_of(m_Started, isSame))
        return;
    m_Waiting.push_back({this, key, dependsOn});
    StartJobs();
}

void PipelineCreationQueue::StartJobs()
{
    while (!m_Waiting.empty() && m_RunningCount < m_MostJobs)
    {
        // Splicing moves the list node without copying it, so the address that the job receives
        // stays valid.
        m_Started.splice(m_Started.end(), m_Waiting, m_Waiting.begin());
        Request& request = m_Started.back();
        ++m_RunningCount;
        ScheduleJobDepends(request.job, &RunJob, &request, request.dependsOn); // may run it at once
    }
}

void PipelineCreationQueue::RunJob(void* data)
{
    Request& request = *static_cast<Request*>(data);
    {
        const ProfilerMarker::AutoSample sample(s_CreatePipeline);
        // RunJob takes the lock only after this call, so that several jobs can create pipelines
        // side by side.
        request.key.vertexProgram->AddPipeline(request.key);
    }
    PipelineCreationQueue& queue = *request.queue;
    const Mutex::AutoLock lock(queue.m_Mutex);
    request.isDone = true;
    --queue.m_RunningCount;
    queue.StartJobs();
}

void PipelineCreationQueue::Forget(const GpuProgramMetal* program)
{
    std::vector<JobFence> jobs;
    {
        const Mutex::AutoLock lock(m_Mutex);
        m_Waiting.remove_if([&](const Request& request) { return request.Uses(program); });
        for (const Request& request : m_Started)
            if (request.Uses(program))
                jobs.push_back(request.job);
    }
    // The wait comes after the lock is released, because RunJob needs the lock to finish.
    SyncFences(jobs.data(), jobs.size());
}
