#pragma once

#include "Modules/Animation/Data/Xform.h"

/// The place that playing has reached in a clip.
struct ClipTime
{
    float time;           ///< in seconds, in the clip
    float normalizedTime; ///< from 0 at its start to 1 at its stop
    float cycle;          ///< how many times it has been through: a whole number, and negative backwards
};

/// The part of a time that is too long ago to matter. Times that count 1 for each time through go on for days, but are
/// compared in single precision, which is enough for the last thousand.
double GetLongPast(double time);

/// Turns a time that goes on and on, and counts 1 for each time through, into a place in the clip. A clip that doesn't
/// loop stands still at its ends. With a frame rate above 0, the place is the nearest frame.
ClipTime ComputeClipTime(bool loop, double time, float startTime, float stopTime, float cycleOffset, float speed,
                         float frameRate);

/// Finds where `x` is after so many more times through: each leads from `start` to `stop`. The scale stays.
xform CycleTransform(const xform& x, const xform& start, const xform& stop, int32_t cycles);
