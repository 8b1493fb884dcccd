/*
 * Counts frames with two atomics and limits those in flight with a counting semaphore built from a
 * mutex and a condition variable.
 */
#include "Platform/Metal/MetalFrames.h"

#include <atomic>

// Resources that were never used have frame 0, which is long completed.
static std::atomic<uint32_t> s_CurrentFrame{11};
// One behind the current frame, so nothing counts as in flight at the start.
static std::atomic<uint32_t> s_CompletedFrame{10};

SubmittedFrame GetCurrentFrame()
{
    return {s_CurrentFrame};
}

SubmittedFrame GetCompletedFrame()
{
    return {s_CompletedFrame};
}

void BeginNextFrame()
{
    ++s_CurrentFrame;
}

void SetCompletedFrame(SubmittedFrame frame)
{
    s_CompletedFrame = frame.value;
}

FramesInFlightSemaphore& GetFramesInFlight()
{
    // Starts full: three waits pass, and a fourth blocks until a Signal.
    static FramesInFlightSemaphore s_FramesInFlight(kMaxMetalFramesInFlight);
    return s_FramesInFlight;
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
        // At the cap nobody can be waiting, so no wake-up is needed.
        if (m_Count == m_Cap)
            return;
        ++m_Count;
    }
    m_Signalled.notify_one();
}

uint32_t FramesInFlightSemaphore::GetCount()
{
    const std::lock_guard lock(m_Mutex);
    return m_Count;
}
