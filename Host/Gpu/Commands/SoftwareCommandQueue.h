#pragma once

#include "Host/Gpu/CommandBuffer.h"
#include "Host/Gpu/Commands/Work.h"
#include "Host/Gpu/Drawable.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace Host::Gpu
{
class SoftwareCommandBuffer;

/// Runs what is committed, in order, on a thread of its own.
class SoftwareCommandQueue final : public CommandQueue
{
public:
    explicit SoftwareCommandQueue(uint32_t maxCommandBufferCount);
    ~SoftwareCommandQueue() override;

    Ref<CommandBuffer> NewCommandBuffer() override;

private:
    friend SoftwareCommandBuffer;

    /// The state that the thread needs. The last command buffer may go on that thread, and the queue with it.
    struct Line
    {
        std::mutex mutex; // guards all of it, and the command buffers' states
        std::condition_variable changed;
        std::deque<Ref<SoftwareCommandBuffer>> commandBuffers; // enqueued
        uint32_t openCount = 0;                                // made and not completed
        bool isQuitting = false;
    };
    static void Run(const std::shared_ptr<Line>& line);

    const std::shared_ptr<Line> m_Line = std::make_shared<Line>();
    const uint32_t m_MaxCommandBufferCount;
    std::thread m_Thread;
};

/// Keeps what its encoders are told as Work, which the queue's thread does once the buffer is committed.
class SoftwareCommandBuffer final : public CommandBuffer
{
public:
    explicit SoftwareCommandBuffer(SoftwareCommandQueue& queue);
    ~SoftwareCommandBuffer() override;

    Ref<RenderCommandEncoder> NewRenderCommandEncoder(const RenderPassDescriptor& descriptor) override;
    Ref<ParallelRenderCommandEncoder> NewParallelRenderCommandEncoder(const RenderPassDescriptor& descriptor) override;
    Ref<ComputeCommandEncoder> NewComputeCommandEncoder() override;
    Ref<BlitCommandEncoder> NewBlitCommandEncoder() override;
    Ref<ResourceStateCommandEncoder> NewResourceStateCommandEncoder() override;
    void PushDebugGroup(const char* name) override;
    void PopDebugGroup() override;
    void PresentDrawable(Drawable* drawable) override;
    void AddScheduledHandler(std::function<void()> handler) override;
    void AddCompletedHandler(std::function<void()> handler) override;
    void Enqueue() override;
    void Commit() override;
    void WaitUntilScheduled() override { WaitFor(State::Scheduled); }
    void WaitUntilCompleted() override { WaitFor(State::Completed); }
    double GetGpuStartTime() const override { return m_StartTime; }
    double GetGpuEndTime() const override { return m_EndTime; }

    uint32_t GetNumber() const { return m_Number; }
    /// Encoders write into this. Works run in the order in which they were added.
    Ref<Work> AddWork();
    void EncoderEnded() { m_HasOpenEncoder = false; }

    /// The command buffer whose scheduled handlers run on this thread, or null. What they present waits for its work.
    static SoftwareCommandBuffer* GetScheduled();
    void ShowWhenCompleted(Drawable* drawable) { m_Drawables.emplace_back(drawable); }

private:
    friend SoftwareCommandQueue;
    enum class State : uint8_t
    {
        Recording,
        Enqueued,
        Committed,
        Scheduled,
        Completed
    };

    bool MayRecord(const char* call) const;
    bool BeginEncoder(const char* call);
    void WaitFor(State state);
    void SetState(State state);
    void Run(); ///< on the queue's thread

    const Ref<SoftwareCommandQueue> m_Queue;
    const uint32_t m_Number;
    std::atomic<State> m_State = State::Recording; // changes under the line's lock
    bool m_HasOpenEncoder = false;
    std::vector<Ref<Work>> m_Works;
    std::vector<Ref<Drawable>> m_Drawables;
    std::vector<std::function<void()>> m_ScheduledHandlers;
    std::vector<std::function<void()>> m_CompletedHandlers;
    std::atomic<double> m_StartTime = 0;
    std::atomic<double> m_EndTime = 0;
};

/// Seconds of the clock that a command buffer's times are taken from.
double GetGpuTime();
} // namespace Host::Gpu
