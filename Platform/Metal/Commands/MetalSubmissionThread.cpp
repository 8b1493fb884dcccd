#include "Platform/Metal/Commands/MetalSubmissionThread.h"

MetalSubmissionThread::MetalSubmissionThread(bool isThreaded) : m_IsThreaded(isThreaded), m_Queue(kMemGfxDevice)
{
    if (!isThreaded)
        return;
    m_Queue.Create(ThreadedStreamBuffer::kThreaded, kQueueSize);
    m_Queue.SetSpinCount(0); // it has little to do, and jobs need the processors
    m_Thread.SetName("Metal Submission Thread");
}

MetalSubmissionThread::~MetalSubmissionThread()
{
    Stop();
}

void MetalSubmissionThread::Start()
{
    if (!m_IsThreaded)
        return;
    m_IsQuitting = false;
    m_IsRunning = true;
    m_Thread.Run(&ThreadEntry, this);
}

void* MetalSubmissionThread::ThreadEntry(void* self)
{
    auto& thread = *static_cast<MetalSubmissionThread*>(self);
    while (!thread.m_IsQuitting)
        thread.m_Queue.ReadValue<void (*)(ThreadedStreamBuffer&)>()(thread.m_Queue);
    return nullptr;
}

void MetalSubmissionThread::Stop()
{
    if (m_IsRunning)
    {
        Enqueue([this] { m_IsQuitting = true; });
        m_Thread.WaitForExit(Thread::kSignalQuit);
        m_IsRunning = false;
    }
    if (m_LastCommitted)
        m_LastCommitted->WaitUntilCompleted();
    m_LastCommitted = nullptr;
    m_LastCompleted = m_Current;
}

void MetalSubmissionThread::WaitUntilIdle()
{
    if (!m_IsRunning)
        return;
    Enqueue([this] { m_IdleSemaphore.Signal(); });
    m_IdleSemaphore.WaitForSignal();
}

void MetalSubmissionThread::SubmitCommandBuffer(Gpu::Ref<Gpu::CommandBuffer> commands, MetalWait wait)
{
    Enqueue([this, commands = std::move(commands), wait] { CommitNow(commands, wait); });
    if (wait != MetalWait::None)
        WaitUntilIdle();
}

void MetalSubmissionThread::SetSubmissionSequence(CommandSequence sequence)
{
    Enqueue([this, sequence] { m_Current = sequence.value; });
}

void MetalSubmissionThread::CommitNow(Gpu::Ref<Gpu::CommandBuffer> commands, MetalWait wait)
{
    commands->AddCompletedHandler([this, sequence = m_Current] { m_LastCompleted = sequence; });
    commands->Commit();
    if (wait == MetalWait::Scheduled)
        commands->WaitUntilScheduled();
    else if (wait == MetalWait::Completed)
        commands->WaitUntilCompleted();
    m_LastCommitted = std::move(commands);
}
