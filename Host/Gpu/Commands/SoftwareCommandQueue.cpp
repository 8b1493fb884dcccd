/*
 * Runs command buffers in order on one thread for each queue. Callers fill a buffer with works and
 * handlers; Enqueue or Commit puts it in the queue's Line, and the thread takes the front one once
 * it is committed. The Line's mutex guards the list, the number of open buffers and the changes of
 * state after recording. Its one condition variable wakes the thread, callers that want a new
 * buffer and those that wait for a state.
 */
#include "Host/Gpu/Commands/SoftwareCommandQueue.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Commands/Encoders.h"
#include "Host/Gpu/Commands/GpuState.h"

#include <chrono>

namespace Host::Gpu
{
// One for each thread, so a handler sees the buffer it runs for, and other threads see null.
static thread_local SoftwareCommandBuffer* t_Scheduled = nullptr;

double GetGpuTime()
{
    // The steady clock does not jump when the system's time is set. Its start is arbitrary, so
    // only differences between two values mean something.
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// The thread gets its own shared pointer to the Line, which therefore outlives the queue if the
// thread does. m_Line must be initialised before m_Thread, since the thread uses it at once.
SoftwareCommandQueue::SoftwareCommandQueue(uint32_t maxCommandBufferCount)
    : m_MaxCommandBufferCount(maxCommandBufferCount), m_Thread(Run, m_Line)
{
}

SoftwareCommandQueue::~SoftwareCommandQueue()
{
    {
        // The lock ends with this block. Joining while holding it would hang, as the thread needs
        // the mutex to wake up and see isQuitting.
        const std::lock_guard lock(m_Line->mutex);
        m_Line->isQuitting = true;
        m_Line->changed.notify_all();
    }
    // The last reference to the queue may be dropped by its own thread, when that releases a
    // finished command buffer. A thread cannot join itself, so it is detached and leaves its loop
    // by itself.
    if (m_Thread.get_id() == std::this_thread::get_id())
        m_Thread.detach();
    else
        m_Thread.join();
}

Ref<CommandBuffer> SoftwareCommandQueue::NewCommandBuffer()
{
    std::unique_lock lock(m_Line->mutex);
    const auto hasRoom = [&] { return m_Line->openCount < m_MaxCommandBufferCount; };
    // A buffer counts as open from here until it is completed or destroyed. When none becomes free
    // within 10 seconds, the fault is reported and a buffer is handed out beyond the limit,
    // instead of hanging forever.
    if (!m_Line->changed.wait_for(lock, std::chrono::seconds(10), hasRoom))
        Fault("NewCommandBuffer: %u command buffers of the queue \"%s\" are never completed", m_MaxCommandBufferCount,
              label.c_str());
    ++m_Line->openCount;
    lock.unlock();
    return new SoftwareCommandBuffer(*this);
}

void SoftwareCommandQueue::Run(const std::shared_ptr<Line>& line)
{
    std::unique_lock lock(line->mutex);
    // Looks only at the front, so a buffer that is enqueued but not committed holds back those
    // behind it, even committed ones. The caller must hold the lock.
    const auto isNextReady = [&]
    {
        return !line->commandBuffers.empty() &&
               line->commandBuffers.front()->m_State == SoftwareCommandBuffer::State::Committed;
    };
    for (;;)
    {
        line->changed.wait(lock, [&] { return line->isQuitting || isNextReady(); });
        if (line->isQuitting)
            return;
        Ref<SoftwareCommandBuffer> next = std::move(line->commandBuffers.front());
        line->commandBuffers.pop_front();
        // Run calls handlers and SetState, which take the same mutex, and other threads should be
        // able to commit meanwhile.
        lock.unlock();
        next->Run();
        // This has to happen before the lock is taken again, because the destructors of the buffer
        // and the queue lock the mutex themselves.
        next = nullptr; // may end the queue
        lock.lock();
    }
}

SoftwareCommandBuffer::SoftwareCommandBuffer(SoftwareCommandQueue& queue)
    : m_Queue(&queue), m_Number(MakeCommandBufferNumber())
{
}

SoftwareCommandBuffer::~SoftwareCommandBuffer()
{
    // A buffer that was dropped without a commit gives its place back here, or NewCommandBuffer
    // would soon run out of room.
    if (m_State != State::Completed)
        SetState(State::Completed);
}

bool SoftwareCommandBuffer::MayRecord(const char* call) const
{
    // An enqueued buffer still accepts calls, as it has only reserved its place in the order.
    const bool isCommitted = m_State != State::Recording && m_State != State::Enqueued;
    if (isCommitted)
        Fault("%s: the command buffer \"%s\" is committed", call, label.c_str());
    return !isCommitted;
}

bool SoftwareCommandBuffer::BeginEncoder(const char* call)
{
    if (!MayRecord(call))
        return false;
    if (m_HasOpenEncoder)
        Fault("%s: the command buffer \"%s\" has an open encoder", call, label.c_str());
    // Sets the flag and returns true only if it was clear before. With an encoder open the caller
    // gets false, and the flag stays set for that one.
    return !std::exchange(m_HasOpenEncoder, true);
}

Ref<Work> SoftwareCommandBuffer::AddWork()
{
    // Works run in the order in which they are added here, whichever encoder asked for them.
    return m_Works.emplace_back(new Work);
}

Ref<RenderCommandEncoder> SoftwareCommandBuffer::NewRenderCommandEncoder(const RenderPassDescriptor& descriptor)
{
    LogCall(m_Number, "NewRenderCommandEncoder", descriptor);
    if (!BeginEncoder("NewRenderCommandEncoder"))
        return {};
    Ref<RenderCommandEncoder> encoder = MakeRenderEncoder(*this, descriptor);
    // A refused pass gives no encoder, and nobody could end it. Clearing the flag lets the next
    // encoder begin.
    m_HasOpenEncoder = encoder;
    return encoder;
}

Ref<ParallelRenderCommandEncoder>
SoftwareCommandBuffer::NewParallelRenderCommandEncoder(const RenderPassDescriptor& descriptor)
{
    LogCall(m_Number, "NewParallelRenderCommandEncoder", descriptor);
    if (!BeginEncoder("NewParallelRenderCommandEncoder"))
        return {};
    Ref<ParallelRenderCommandEncoder> encoder = MakeParallelRenderEncoder(*this, descriptor);
    m_HasOpenEncoder = encoder;
    return encoder;
}

Ref<ComputeCommandEncoder> SoftwareCommandBuffer::NewComputeCommandEncoder()
{
    LogCall(m_Number, "NewComputeCommandEncoder");
    return BeginEncoder("NewComputeCommandEncoder") ? MakeComputeEncoder(*this) : nullptr;
}

Ref<BlitCommandEncoder> SoftwareCommandBuffer::NewBlitCommandEncoder()
{
    LogCall(m_Number, "NewBlitCommandEncoder");
    return BeginEncoder("NewBlitCommandEncoder") ? MakeBlitEncoder(*this) : nullptr;
}

Ref<ResourceStateCommandEncoder> SoftwareCommandBuffer::NewResourceStateCommandEncoder()
{
    LogCall(m_Number, "NewResourceStateCommandEncoder");
    return BeginEncoder("NewResourceStateCommandEncoder") ? MakeResourceStateEncoder(*this) : nullptr;
}

void SoftwareCommandBuffer::PushDebugGroup(const char* name)
{
    LogCall(m_Number, "PushDebugGroup", name);
}

void SoftwareCommandBuffer::PopDebugGroup()
{
    LogCall(m_Number, "PopDebugGroup");
}

void SoftwareCommandBuffer::PresentDrawable(Drawable* drawable)
{
    LogCall(m_Number, "PresentDrawable");
    if (MayRecord("PresentDrawable"))
        ShowWhenCompleted(drawable);
}

void SoftwareCommandBuffer::AddScheduledHandler(std::function<void()> handler)
{
    // The queue's thread walks through the handlers without a lock, so none may be added after the
    // commit.
    if (MayRecord("AddScheduledHandler"))
        m_ScheduledHandlers.push_back(std::move(handler));
}

void SoftwareCommandBuffer::AddCompletedHandler(std::function<void()> handler)
{
    if (MayRecord("AddCompletedHandler"))
        m_CompletedHandlers.push_back(std::move(handler));
}

void SoftwareCommandBuffer::Enqueue()
{
    LogCall(m_Number, "Enqueue");
    // The state is tested under the lock, because the queue's thread reads it there as well.
    const std::lock_guard lock(m_Queue->m_Line->mutex);
    if (m_State != State::Recording)
        return Fault("Enqueue: the command buffer \"%s\" is enqueued", label.c_str());
    m_State = State::Enqueued;
    m_Queue->m_Line->commandBuffers.emplace_back(this);
}

void SoftwareCommandBuffer::Commit()
{
    LogCall(m_Number, "Commit");
    if (!MayRecord("Commit"))
        return;
    if (m_HasOpenEncoder)
        Fault("Commit: the command buffer \"%s\" has an open encoder", label.c_str());
    SoftwareCommandQueue::Line& line = *m_Queue->m_Line;
    const std::lock_guard lock(line.mutex);
    // An enqueued buffer already has its place and must not be added twice. If A is enqueued, B
    // committed and then A committed, A still runs first.
    if (m_State == State::Recording)
        line.commandBuffers.emplace_back(this);
    m_State = State::Committed;
    line.changed.notify_all();
}

void SoftwareCommandBuffer::WaitFor(State state)
{
    SoftwareCommandQueue::Line& line = *m_Queue->m_Line;
    std::unique_lock lock(line.mutex);
    // This and the wait below rely on the order of the states: Recording and Enqueued come before
    // Committed, then Scheduled and Completed.
    if (m_State < State::Committed)
        return Fault("the command buffer \"%s\" is waited for, but not committed", label.c_str());
    // The thread that would bring the buffer further is this very one, so waiting would never end.
    if (m_Queue->m_Thread.get_id() == std::this_thread::get_id())
        return Fault("a handler waits for the command buffer \"%s\", which waits for the handler", label.c_str());
    line.changed.wait(lock, [&] { return m_State >= state; });
}

void SoftwareCommandBuffer::SetState(State state)
{
    SoftwareCommandQueue::Line& line = *m_Queue->m_Line;
    const std::lock_guard lock(line.mutex);
    m_State = state;
    if (state == State::Completed)
        --line.openCount;
    // All waiters must be woken, as they share one condition variable but wait for different
    // things; waking a single one might reach the wrong one.
    line.changed.notify_all();
}

SoftwareCommandBuffer* SoftwareCommandBuffer::GetScheduled()
{
    return t_Scheduled;
}

void SoftwareCommandBuffer::Run()
{
    t_Scheduled = this;
    for (const std::function<void()>& handler : m_ScheduledHandlers)
        handler();
    // Cleared before the state changes, so that GetScheduled gives null outside the scheduled
    // handlers.
    t_Scheduled = nullptr;
    SetState(State::Scheduled);

    m_StartTime = GetGpuTime();
    // One state serves all works of the buffer and starts afresh with the next buffer.
    GpuState gpu;
    for (const Ref<Work>& work : m_Works)
        work->Run(gpu);
    m_EndTime = GetGpuTime();

    // Drawables are presented after the last work, when their contents are finished.
    for (const Ref<Drawable>& drawable : m_Drawables)
        drawable->Present();
    // Releases the resources that the works hold before the completed handlers run.
    m_Works.clear();
    m_Drawables.clear();
    for (const std::function<void()>& handler : m_CompletedHandlers)
        handler();
    // Handlers may hold references, even to this buffer, which would then never be destroyed.
    m_ScheduledHandlers.clear();
    m_CompletedHandlers.clear();
    // Comes last, so whoever waits for completion finds the handlers done. Until then the buffer
    // counts as open, also within its own completed handlers.
    SetState(State::Completed);
}
} // namespace Host::Gpu
