#include "Platform/Metal/MetalFrames.h"

// Provisional: no frame is submitted yet.

SubmittedFrame GetCurrentFrame()
{
    return {11};
}

SubmittedFrame GetCompletedFrame()
{
    return {10};
}

void FramesInFlightSemaphore::Wait()
{
    std::unique_lock lock(m_Mutex);
    m_Signalled.wait(lock, [this] { return m_Count > 0; });
    --m_Count;
}

void FramesInFlightSemaphore::Signal()
{
    {
        const std::lock_guard lock(m_Mutex);
        if (m_Count == m_Cap)
            return;
        ++m_Count;
    }
    m_Signalled.notify_one();
}
