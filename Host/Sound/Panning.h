#pragma once

#include "Host/Sound/SoundKit.h"

namespace SoundKit
{
/// How loud each channel of a sound arrives at each loudspeaker.
using GainMatrix = float[kMaxChannels][kMaxChannels];

/// The loudspeaker for the bass, in layouts of 6 and more. It has no direction.
constexpr int32_t kBassSpeaker = 3;
constexpr bool HasBassSpeaker(int32_t speakers)
{
    return speakers >= 6;
}

/// Leaves the sound as it is, but for moving it to the left or right. A single channel keeps its power: in the middle,
/// each side has 0.71.
void PanInPlane(GainMatrix& gains, int32_t soundChannels, int32_t speakers, float pan);

/// Lets the sound come from a direction, with x to the right, y up and z ahead, of any length. `spread` is the angle
/// between left and right.
void PanToDirection(GainMatrix& gains, int32_t soundChannels, int32_t speakers, const Vector& direction, float spread);
} // namespace SoundKit
