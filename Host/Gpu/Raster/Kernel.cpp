/*
 * Runs a compute function on the calling CPU thread, one group after the other. Dispatch refills
 * one Invocation per group for each of its threads. A kernel without barriers runs with it at
 * once; for a kernel with barriers, copies are collected and handed to a Threadgroup, which gives
 * each a context of its own. Control then alternates between Run and the kernel, as
 * WaitForThreadgroup leads to Wait, which switches back to Run. Threadgroup::t_Current and
 * Invocation::t_Current, both thread-local, tell the running code whose turn it is.
 */
#include "Host/Gpu/Raster/AttributeFetcher.h"
#include "Host/Gpu/Raster/Rasterizer.h"

#include <memory>
#include <ucontext.h>

namespace Host::Gpu
{
namespace
{
// x runs fastest, then y, then z. If a side of the size is 0, the function isn't called at all.
template <class Function>
void ForEachPlace(const Extent& size, const Function& function)
{
    for (uint32_t z = 0; z < size.depth; ++z)
        for (uint32_t y = 0; y < size.height; ++y)
            for (uint32_t x = 0; x < size.width; ++x)
                function(Extent{x, y, z});
}

/// The threads of a group whose kernel has barriers. Each has a stack, and gives way where it has to wait.
class Threadgroup
{
public:
    // The contexts hold the addresses of their stacks and of m_Scheduler. So the vector gets its
    // full size at once and doesn't grow, and the object must stay where it is until Run has
    // returned.
    Threadgroup(const CompiledFunction& kernel, std::vector<Invocation> invocations)
        : m_Kernel(kernel), m_Threads(invocations.size())
    {
        for (size_t i = 0; i < invocations.size(); ++i)
        {
            Thread& thread = m_Threads[i];
            thread.invocation = std::move(invocations[i]);
            thread.stack = std::make_unique_for_overwrite<char[]>(kStackSize);
            // makecontext alters a context that getcontext has filled, so this has to come first.
            getcontext(&thread.context);
            thread.context.uc_stack.ss_sp = thread.stack.get();
            thread.context.uc_stack.ss_size = kStackSize;
            // When RunThread returns, execution goes on at m_Scheduler, which is the place in Run
            // that last switched to this thread.
            thread.context.uc_link = &m_Scheduler;
            makecontext(&thread.context, RunThread, 0);
        }
    }

    /// Runs each thread to its next barrier, one after the other, until all have returned.
    void Run()
    {
        t_Current = this;
        // A round resumes each unfinished thread once, so none passes a barrier before the others
        // had their turn to reach it. If the threads meet two barriers, there are three rounds: in
        // the third all return, isRunning stays false, and the loop ends.
        for (bool isRunning = true; isRunning;)
        {
            isRunning = false;
            for (Thread& thread : m_Threads)
            {
                if (thread.isDone)
                    continue;
                m_Thread = &thread;
                // The contexts share one system thread and thus its thread-local variables, so
                // this must be set at each switch.
                Invocation::t_Current = &thread.invocation;
                swapcontext(&m_Scheduler, &thread.context);
                isRunning |= !thread.isDone;
            }
        }
        t_Current = nullptr;
    }

    // Saves the place in the kernel and resumes Run behind its swapcontext. The call returns when
    // Run picks this thread again, in the next round.
    void Wait() { swapcontext(&m_Thread->context, &m_Scheduler); }

    static thread_local Threadgroup* t_Current;

private:
    static constexpr size_t kStackSize = 64 << 10;
    struct Thread
    {
        Invocation invocation;
        std::unique_ptr<char[]> stack;
        ucontext_t context;
        bool isDone = false;
    };

    static void RunThread()
    {
        Thread& thread = *t_Current->m_Thread;
        t_Current->m_Kernel.run(thread.invocation);
        thread.isDone = true;
    }

    const CompiledFunction& m_Kernel;
    std::vector<Thread> m_Threads;
    Thread* m_Thread = nullptr; // the one that runs
    ucontext_t m_Scheduler;
};
thread_local Threadgroup* Threadgroup::t_Current = nullptr;
} // namespace

// May only be called by a kernel that runs under Threadgroup::Run, since t_Current is null at
// other times.
void WaitForThreadgroup()
{
    Threadgroup::t_Current->Wait();
}

/// The vertices that threads read, or whatever their pipeline describes.
static ElementNumbers FindElements(const GpuState& gpu, const StageInputDescriptor& input, const Extent& thread)
{
    // Elements count from the region's origin: with an origin of 8, the thread at x = 3 reads
    // element 11. Without an index buffer the indexed numbers stay 0.
    const Origin& first = gpu.stageInRegion.origin;
    ElementNumbers elements;
    elements[StepFunction::ThreadPositionInGridX] = first.x + thread.width;
    elements[StepFunction::ThreadPositionInGridY] = first.y + thread.height;
    if (const Bindings::BufferPlace& indices = gpu.bindings[size_t(Stage::Compute)].buffers[input.indexBufferIndex];
        indices.buffer)
    {
        const auto read = [&](uint32_t number) {
            return ReadIndex(*indices.buffer, indices.offset + number * GetIndexSize(input.indexType), input.indexType);
        };
        elements[StepFunction::ThreadPositionInGridXIndexed] = read(first.x + thread.width);
        elements[StepFunction::ThreadPositionInGridYIndexed] = read(first.y + thread.height);
    }
    return elements;
}

// With groups that are 8 wide, thread 3 of group 2 gets x = 2 * 8 + 3 = 19.
static Extent GetPositionInGrid(const Extent& group, const Extent& threads, const Extent& thread)
{
    return {group.width * threads.width + thread.width, group.height * threads.height + thread.height,
            group.depth * threads.depth + thread.depth};
}

void Dispatch(GpuState& gpu, const Extent& threadgroups, const Extent& threads)
{
    const ComputePipelineDescriptor& pipeline = gpu.computePipeline->GetDescriptor();
    const CompiledFunction& kernel = static_cast<const SoftwareFunction&>(*pipeline.computeFunction).compiled;
    const Bindings& bindings = gpu.bindings[size_t(Stage::Compute)];
    if (!kernel.CheckBuffers(bindings))
        return;
    // AttributeFetcher stores references, so this has to be a named local that lives until the
    // last group has run.
    const StageInputDescriptor input = pipeline.stageInputDescriptor.value_or(StageInputDescriptor());
    AttributeFetcher attributes(input, kernel, bindings);
    const Extent& inputSize = gpu.stageInRegion.size;

    const auto runGroup = [&](const Extent& group)
    {
        Invocation invocation;
        invocation.bindings = &bindings;
        invocation.threadgroupPositionInGrid = group;
        invocation.threadsPerThreadgroup = threads;
        invocation.threadgroupsPerGrid = threadgroups;
        std::vector<Invocation> waiting; // for each other, at barriers
        ForEachPlace(threads,
                     [&](const Extent& thread)
                     {
                         const Extent place = GetPositionInGrid(group, threads, thread);
                         invocation.threadPositionInThreadgroup = thread;
                         invocation.threadPositionInGrid = place;
                         // The last group may have threads without an element.
                         if (!kernel.attributes.empty() && place.width < inputSize.width &&
                             place.height < inputSize.height)
                             attributes.Fetch(FindElements(gpu, input, place), false, invocation.attributes);
                         // The next thread overwrites the invocation, so a copy is kept. None may
                         // start before all are collected, as they wait for each other.
                         if (kernel.hasBarriers)
                             return waiting.push_back(invocation);
                         Invocation::t_Current = &invocation;
                         kernel.run(invocation);
                     });
        if (kernel.hasBarriers)
            Threadgroup(kernel, std::move(waiting)).Run();
    };
    ForEachPlace(threadgroups, runGroup);
}
} // namespace Host::Gpu
