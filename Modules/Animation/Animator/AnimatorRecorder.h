#pragma once

#include "Modules/Animation/Avatar/AvatarInstance.h"
#include "Modules/Animation/StateMachine/ControllerMemory.h"

#include <deque>
#include <optional>

/// How an animator has been, frame by frame, so that it can be shown again:
///
///     recorder.AllocateFrames(500);       // only the last 500 frames are kept
///     recorder.RecordFrame(avatar, controller, deltaTime); ...
///     const AnimatorRecorder::Frame* frame = recorder.SeekFrame(2.5F);
class AnimatorRecorder
{
public:
    struct Frame
    {
        AvatarMemory avatar;
        std::optional<ControllerMemory> controller;
        float time; ///< in seconds, from the first one that was recorded
    };

    /// Starts over, with room for so many frames. Below 1 there is no limit.
    void AllocateFrames(int32_t count);
    /// Adds a frame behind the current one. Frames that have come after that are dropped.
    void RecordFrame(const AvatarMemory& avatar, const ControllerMemory* controller, float deltaTime);
    /// Finds the last frame before or at this time, or else the first one. It is the current one from then on. Returns
    /// null when there is none.
    const Frame* SeekFrame(float time);

    // The range of recorded times. Both are -1 while nothing is recorded.
    float GetStartTime() const { return m_Frames.empty() ? -1 : m_Frames.front().time; }
    float GetStopTime() const { return m_Frames.empty() ? -1 : m_Frames.back().time; }
    float GetCurrentTime() const { return m_Frames.empty() ? -1 : m_Frames[m_Current].time; }

private:
    std::deque<Frame> m_Frames;
    size_t m_Current = 0;
    size_t m_MaximumCount = 0; // 0: no limit
    bool m_IsAllocated = false;
};
