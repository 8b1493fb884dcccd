#include "Modules/Animation/Animator/AnimatorRecorder.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

void AnimatorRecorder::AllocateFrames(int32_t count)
{
    constexpr int32_t kMaximumCount = 10000;
    if (count > kMaximumCount)
        LogWarning("Could not allocate requested frameCount for Animator Recording. 10000 frames where allocated.");
    m_Frames.clear();
    m_Current = 0;
    m_MaximumCount = size_t(std::clamp(count, 0, kMaximumCount));
    m_IsAllocated = true;
}

void AnimatorRecorder::RecordFrame(const AvatarMemory& avatar, const ControllerMemory* controller, float deltaTime)
{
    if (!m_IsAllocated)
    {
        LogWarning("Could not record Animator. Frame allocation has failed.");
        return;
    }
    Frame frame = {.avatar = avatar, .time = m_Frames.empty() ? 0 : GetCurrentTime() + deltaTime};
    if (controller)
        frame.controller.emplace(*controller);
    if (!m_Frames.empty())
        m_Frames.erase(m_Frames.begin() + ptrdiff_t(m_Current) + 1, m_Frames.end());
    if (m_MaximumCount != 0 && m_Frames.size() == m_MaximumCount)
        m_Frames.pop_front();
    m_Frames.push_back(std::move(frame));
    m_Current = m_Frames.size() - 1;
}

const AnimatorRecorder::Frame* AnimatorRecorder::SeekFrame(float time)
{
    if (m_Frames.empty())
        return nullptr;
    const auto later = std::upper_bound(m_Frames.begin(), m_Frames.end(), time,
                                        [](float wanted, const Frame& frame) { return wanted < frame.time; });
    m_Current = size_t(std::max<ptrdiff_t>(later - m_Frames.begin() - 1, 0));
    return &m_Frames[m_Current];
}
