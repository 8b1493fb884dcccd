#pragma once

#include "Platform/Metal/MetalContext.h"
#include "Platform/Metal/MetalFrames.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/Thread.h"
#include "Runtime/Threads/ThreadedStreamBuffer.h"

#include <new>

/// Hands command buffers to the GPU in the order in which the device gave them, once the jobs that fill them are done,
/// so that the device need not wait for those. Without native graphics jobs there is no thread: all happens at once, in
/// the call.
///
///     thread.Enqueue([slices] { slices->WaitUntilDone(); });
///     thread.SubmitCommandBuffer(commands, MetalWait::None);   // after them
///
/// Only the device's thread calls it.
class MetalSubmissionThread
{
public:
    explicit MetalSubmissionThread(bool isThreaded);
    MetalSubmissionThread(const MetalSubmissionThread&) = delete;
    ~MetalSubmissionThread();

    void Start();
    /// Ends the thread, and waits for the GPU, too, since nobody hears of command buffers any more. What is asked for
    /// later happens at once.
    void Stop();
    /// Waits until all that was asked for before is done.
    void WaitUntilIdle();

    void SubmitCommandBuffer(Gpu::Ref<Gpu::CommandBuffer> commands, MetalWait wait);
    /// Calls the function in its turn.
    template <class Function>
    void Enqueue(Function function)
    {
        if (!m_IsRunning)
            return function();
        m_Queue.WriteValue(&RunQueued<Function>);
        new (m_Queue.GetWriteSpace(sizeof(Function), alignof(Function))) Function(std::move(function));
        m_Queue.SubmitWrite();
    }

    /// Makes command buffers belong to this step from now on.
    void SetSubmissionSequence(CommandSequence sequence);
    /// The step of the last command buffer that the GPU is done with.
    CommandSequence GetLastCompleted() const { return {m_LastCompleted}; }

private:
    template <class Function>
    static void RunQueued(ThreadedStreamBuffer& queue)
    {
        const void* const data = queue.GetReadData(sizeof(Function), alignof(Function));
        auto* const queued = static_cast<Function*>(const_cast<void*>(data));
        Function function = std::move(*queued);
        queued->~Function();
        queue.ReleaseRead(); // before it waits for somebody
        function();
    }
    static void* ThreadEntry(void* self);
    void CommitNow(Gpu::Ref<Gpu::CommandBuffer> commands, MetalWait wait);

    static constexpr uint32_t kQueueSize = 65536;

    const bool m_IsThreaded;
    bool m_IsRunning = false;
    ThreadedStreamBuffer m_Queue;
    Thread m_Thread;
    Semaphore m_IdleSemaphore;
    // Only the thread that commits uses these.
    bool m_IsQuitting = false;
    uint64_t m_Current = 0;
    Gpu::Ref<Gpu::CommandBuffer> m_LastCommitted;

    std::atomic<uint64_t> m_LastCompleted{0};
};
