#pragma once

#include <cstdint>

// How fast frames follow each other. Scripts set a target, which holds unless the display paces the frames.

inline int32_t s_TargetFrameRate = -1;

/// In frames a second; without a target, 0 or less.
inline int32_t GetTargetFrameRate()
{
    return s_TargetFrameRate;
}
inline void SetTargetFrameRate(int32_t rate)
{
    s_TargetFrameRate = rate;
}

/// Scripts may have only every second frame rendered, or every third, and so on.
int32_t GetRenderFrameInterval();
