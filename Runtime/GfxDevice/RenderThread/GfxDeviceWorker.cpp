/*
 * Runs the render thread and the signals between it and other threads. ThreadEntry takes the real
 * device and enters RunCommands, which reads one command id after another, finds its function in a
 * table built at compile time and runs it, until a command ends the queue. Semaphores report
 * awaited commands, presents and CPU fences. Requests for GPU programs don't go through the
 * queues: they are collected on a stack, and the thread that owns the device serves them between
 * commands and while it waits.
 */
#include "Runtime/GfxDevice/RenderThread/GfxDeviceWorker.h"

#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxCommands.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstdlib>

namespace
{
BootConfigParameter<uint64_t> s_TempAllocatorSize("memorysetup-temp-allocator-size-gfx", 262144);

// The wait hooks have no argument for the worker, so they find it here. Only ThreadEntry sets it,
// so on other threads it is null.
thread_local GfxDeviceWorker* s_CurrentGfxDeviceWorker;
} // namespace

// --- The thread ---

void GfxDeviceWorker::StartThread()
{
    GetAsyncUploadManager().beforeWaiting.Register(&OnAsyncUploadWait, this);
    m_Thread.SetName("QuarnGfxDeviceWorker");
    m_Thread.SetTempAllocatorSize(s_TempAllocatorSize.Get());
    // Must come before Run, because the new thread takes the ownership as its first step.
    m_Device.ReleaseThreadOwnership();
    constexpr int32_t kHighestPriority = 5;
    m_Thread.SetPriority(kHighestPriority);
    m_Thread.Run(&ThreadEntry, this);
}

void* GfxDeviceWorker::ThreadEntry(void* userData)
{
    auto& worker = *static_cast<GfxDeviceWorker*>(userData);
    worker.AcquireDevice();
    SetGfxDeviceThreadLocal(&worker.m_Device);
    s_CurrentGfxDeviceWorker = &worker;
    worker.m_Device.MakeContextCurrent(true);
    // Set after s_CurrentGfxDeviceWorker, which the hook dereferences.
    worker.m_CommandQueue.SetReaderWaitHook(&RenderThreadStreamWaitHook);
    worker.RunCommands(worker.m_CommandQueue);
    return nullptr;
}

void GfxDeviceWorker::StopThread()
{
    m_Thread.WaitForExit(Thread::kSignalQuit);
    GetAsyncUploadManager().beforeWaiting.Unregister(&OnAsyncUploadWait, this);
    // ProcessPendingRequests does nothing on a thread that isn't registered as the device's.
    // Requests that came too late for the render thread are served here, or their threads would
    // wait forever.
    SetRealGfxDeviceThread(CurrentThread::GetID());
    ProcessPendingRequests();
}

void GfxDeviceWorker::AcquireDevice()
{
    m_Device.AcquireThreadOwnership();
    SetRealGfxDeviceThread(CurrentThread::GetID());
}

/// Waiting for commands is no work.
void GfxDeviceWorker::RenderThreadStreamWaitHook(bool beginWait)
{
    if (FrameTimingManager* timing = s_CurrentGfxDeviceWorker->m_Device.GetFrameTiming())
        timing->OnRenderThreadWait(beginWait);
}

// --- Commands ---

template <class Command>
bool GfxDeviceWorker::Run(GfxDeviceWorker& worker, ThreadedStreamBuffer& queue)
{
    // A command is awaited if it has a member kIsAwaited, whatever its value, or if its
    // IsAwaited() says so. The signal comes after Execute, so the waiting client finds the results
    // in place.
    const auto execute = [&](const Command& command)
    {
        if constexpr (requires { command.Execute(worker); })
            command.Execute(worker);
        else
            command.Execute(worker.m_Device);
        bool isAwaited = requires
        {
            Command::kIsAwaited;
        };
        if constexpr (requires { command.IsAwaited(); })
            isAwaited = command.IsAwaited();
        if (isAwaited)
            worker.m_CompletionSemaphore.Signal();
    };

    Command command{};
    if constexpr (HasGfxPayload<Command, GfxPayloadReader>)
    {
        GfxPayloadReader payload(queue);
        command.VisitPayload(payload);
        execute(command);
        // Only after the execution, since the command may still read the block from the queue's
        // memory.
        if (payload.HasBlock()) // blocks may take up much of the queue
            queue.ReleaseRead();
    }
    else
        execute(command);
    return !requires
    {
        Command::kEndsQueue;
    };
}

struct CommandTable
{
    using RunFunction = bool (*)(GfxDeviceWorker& worker, ThreadedStreamBuffer& queue);

    constexpr CommandTable() { Fill(std::make_index_sequence<kLastGfxCommand - kFirstGfxCommand + 1>()); }

    template <size_t... Index>
    constexpr void Fill(std::index_sequence<Index...>)
    {
        (Add<GfxCommandID(kFirstGfxCommand + Index)>(), ...);
    }
    template <GfxCommandID ID>
    constexpr void Add()
    {
        // Ids without a command type keep a null entry, which RunCommand treats as an error.
        if constexpr (requires { sizeof(GfxCommand<ID>); })
            run[ID - kFirstGfxCommand] = &GfxDeviceWorker::Run<GfxCommand<ID>>;
    }

    RunFunction run[kLastGfxCommand - kFirstGfxCommand + 1] = {};
};

bool GfxDeviceWorker::RunCommand(ThreadedStreamBuffer& queue)
{
    static constexpr CommandTable kCommands;
    const uint32_t id = queue.ReadValue<uint32_t>();
    // Unsigned on purpose: an id below the first one wraps around to a huge index and fails the
    // same test as one that is too high.
    const uint32_t index = id - kFirstGfxCommand;
    if (index >= std::size(kCommands.run) || !kCommands.run[index])
        CommandNotHandled(id);
    const bool goesOn = kCommands.run[index](*this, queue);
    m_LastCommand = id;
    return goesOn;
}

/// Nobody knows where the next command begins.
void GfxDeviceWorker::CommandNotHandled(uint32_t id)
{
    LogError("Gfx command not handled: %d (Last command: %d)", id, m_LastCommand);
    abort();
}

void GfxDeviceWorker::RunCommands(ThreadedStreamBuffer& queue)
{
    constexpr uint32_t kCommandsBetweenReleases = 64;
    const uint32_t flags = m_Device.GetCommandQueueFlags(queue);
    const bool isMain = &queue == &m_CommandQueue;
    if (isMain && flags & kCommandQueueSignalsPresent)
        SignalPresent();
    // A command can run a job's queue from within this loop. The outer queue is put back
    // afterwards, so that QueueCreateGpuProgram wakes the right one.
    ThreadedStreamBuffer* const previous = m_ActiveQueue.exchange(&queue);
    for (uint32_t count = 1; RunCommand(queue); ++count)
    {
        // Counting starts at 1, so the first release comes after 64 commands. It gives the writer
        // room again without the cost of a release for each command.
        if (count % kCommandsBetweenReleases == 0 && (isMain || flags & kCommandQueueReleasesOften))
            queue.ReleaseRead();
        ProcessPendingRequests();
    }
    m_ActiveQueue = previous; // from the end on, a job's queue may be in use again
}

// --- CPU fences ---

void GfxDeviceWorker::SignalCPUFence()
{
    const uint32_t fence = GetNextCPUFence(m_CompletedCPUFence);
    // Stored before the signal, or the woken thread could still see the old number and fall asleep
    // again.
    m_CompletedCPUFence = fence;
    m_Device.SetLastCompletedCPUFence(fence);
    m_CPUFenceSemaphore.Signal();
}

void GfxDeviceWorker::WaitOnCPUFence(uint32_t fence)
{
    // The semaphore may hold signals of earlier fences that nobody waited for, so the number is
    // tested again after each one. With 7 completed, fence 5 gives a difference of -2 and has
    // passed.
    while (!HasCPUFencePassed(fence))
        m_CPUFenceSemaphore.WaitForSignal();
}

// --- Programs that other threads want ---

void GfxDeviceWorker::QueueCreateGpuProgram(GpuProgramRequest& request)
{
    m_PendingRequests.Push(&request);

    // The owner of the device looks for requests before it falls asleep. It is woken, since it may have looked a moment
    // ago.
    if (ThreadedStreamBuffer* queue = m_ActiveQueue)
        ThreadedBufferSignalReader(*queue, true);
    GetAsyncUploadManager().SignalUploadSemaphore();
}

void GfxDeviceWorker::ProcessPendingRequests()
{
    // OnAsyncUploadWait may call this on a thread that doesn't own the device, and such a thread
    // must leave the requests alone.
    if (m_PendingRequests.IsEmpty() || !IsRealGfxDeviceThread())
        return;
    for (AtomicNode* node = m_PendingRequests.PopAll(); node;)
    {
        auto& request = static_cast<GpuProgramRequest&>(*node);
        node = node->GetNext(); // the request goes as soon as it is done
        request.result = m_Device.CreateGpuProgram(request.programType, *request.code, *request.output);
        request.done.Signal();
    }
}

void GfxDeviceWorker::OnQueueWait(ThreadedStreamBuffer&)
{
    s_CurrentGfxDeviceWorker->ProcessPendingRequests();
}

void GfxDeviceWorker::OnAsyncUploadWait(void* worker)
{
    static_cast<GfxDeviceWorker*>(worker)->ProcessPendingRequests();
}
