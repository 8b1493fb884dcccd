#pragma once

#include <cstdint>

/// Frames per second. A negative rate r stands for -r * 1000 / 1001, as television has it.
struct FrameRate
{
    int32_t rate = 30;
};

/// The start of the frame that contains the time, in seconds.
double SnapTimeToFrame(FrameRate frameRate, double time);
