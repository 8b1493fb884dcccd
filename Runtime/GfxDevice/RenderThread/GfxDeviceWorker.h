#pragma once

#include "Runtime/GfxDevice/GfxThreadableDevice.h"
#include "Runtime/Threads/AtomicStack.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/Thread.h"
#include "Runtime/Threads/ThreadedStreamBuffer.h"

/// The client and the render thread count the fences alike.
inline uint32_t GetNextCPUFence(uint32_t fence)
{
    return fence + 1 == 0 ? 1 : fence + 1; // 0 is none
}

/// The render thread: reads the commands that the client device writes, and has the real device carry them out, in
/// order. Graphics jobs write queues of their own, which it reads where the client's queue names them.
///
///     GfxDeviceWorker worker(*realDevice, commandQueue);
///     worker.StartThread();
///     ...                                    // the client writes a command that is awaited
///     worker.WaitForSignal();
///     ...                                    // the client writes kGfxCmd_Quit
///     worker.StopThread();
///
/// The thread owns the real device, except while the client has borrowed it.
class GfxDeviceWorker
{
public:
    /// The queue must outlive the thread.
    GfxDeviceWorker(GfxThreadableDevice& device, ThreadedStreamBuffer& commandQueue)
        : m_Device(device), m_CommandQueue(commandQueue)
    {
    }
    GfxDeviceWorker(const GfxDeviceWorker&) = delete;

    void StartThread();
    /// Call it once the thread has been told to quit. The calling thread then owns the real device.
    void StopThread();

    // The client calls these

    /// Waits until the render thread is done with a command that is awaited.
    void WaitForSignal() { m_CompletionSemaphore.WaitForSignal(); }
    void WaitForPresent() { m_PresentSemaphore.WaitForSignal(); }
    bool HasCPUFencePassed(uint32_t fence) const { return int32_t(fence - m_CompletedCPUFence) <= 0; }
    void WaitOnCPUFence(uint32_t fence);

    /// Lives on the stack of the thread that waits for `done`.
    struct GpuProgramRequest : AtomicNode
    {
        uint32_t programType;
        const dynamic_array<uint8_t>* code;
        GpuProgramCreationRecord* output;
        GpuProgram* result = nullptr;
        Semaphore done;
    };
    /// Lets the thread that owns the real device make a program, as soon as it can. Any other thread may call it.
    void QueueCreateGpuProgram(GpuProgramRequest& request);

    // The commands call these on the render thread

    GfxThreadableDevice& GetDevice() { return m_Device; }
    void RunCommands(ThreadedStreamBuffer& queue);
    void SignalPresent() { m_PresentSemaphore.Signal(); }
    void SignalCPUFence();
    void AcquireDevice();
    void ProcessPendingRequests();

    /// Every queue has this as its poll hook, so that programs are made while the render thread waits for commands.
    static void OnQueueWait(ThreadedStreamBuffer&);

private:
    static void* ThreadEntry(void* worker);
    static void OnAsyncUploadWait(void* worker);
    static void RenderThreadStreamWaitHook(bool beginWait);
    /// Returns false at the end of the queue.
    bool RunCommand(ThreadedStreamBuffer& queue);
    [[noreturn]] void CommandNotHandled(uint32_t id);
    template <class Command>
    static bool Run(GfxDeviceWorker& worker, ThreadedStreamBuffer& queue);
    friend struct CommandTable;

    GfxThreadableDevice& m_Device;
    ThreadedStreamBuffer& m_CommandQueue;
    Thread m_Thread;
    uint32_t m_LastCommand = 0;

    Semaphore m_CompletionSemaphore;
    Semaphore m_PresentSemaphore;
    Semaphore m_CPUFenceSemaphore;
    std::atomic<uint32_t> m_CompletedCPUFence{0};

    std::atomic<ThreadedStreamBuffer*> m_ActiveQueue{nullptr}; // the one being read
    AtomicStack m_PendingRequests;                             // for programs
};
