#pragma once

#include <cstdint>

// How fast frames follow each other. Either the display paces them, by vertical sync, or the time manager holds each
// frame back until it is due. Scripts may set a target for it.

inline int32_t s_TargetFrameRate = -1;

/// The target in frames a second; 0 or less when there is none.
inline int32_t GetTargetFrameRate()
{
    return s_TargetFrameRate;
}
inline void SetTargetFrameRate(int32_t rate)
{
    s_TargetFrameRate = rate;
}

/// The rate that frames are held to, by whichever means; -1 without one.
float GetActualTargetFrameRate();

/// Returns 1 when every frame is rendered. With 2, only every second frame is, and so on; scripts set it.
int32_t GetRenderFrameInterval();
/// How many frames a second that leaves; -1 without a target.
float GetEffectiveRenderFrameRate();

enum class FramePacingMode
{
    None,
    TargetFrameRate, ///< the time manager waits
    VSync,           ///< the graphics device waits, until the display takes the frame
};
FramePacingMode GetFramePacingMode();

/// Game time advances by a hundredth of a millisecond in every frame at least: with shorter frames it would run ahead
/// of the clock.
void WaitForShortestFrame();

/// The moments at which somebody may wait: see TimeManager::NotifyFramePhase.
enum class FramePhase
{
    BeforePresent, ///< the device is going to wait for the display
    AfterPresent,
    LoopEnd,    ///< the next frame will hear what the user does until this returns
    TimeUpdate, ///< a new frame begins
};
