#include "Host/Sound/Panning.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace SoundKit
{
namespace
{
constexpr float kPi = 3.14159265F;
constexpr float kNowhere = 1000; // bass has no direction
constexpr float kHalf = 0.70710678F;

/// Degrees to the right of straight ahead. Left and right, the centre, bass, behind, at the sides.
struct Layout
{
    float angles[kMaxChannels];
};
constexpr Layout kLayouts[] = {
    {{}},
    {{0}},
    {{-90, 90}},
    {{-30, 30, 0}},
    {{-45, 45, -135, 135}},
    {{-30, 30, 0, -110, 110}},
    {{-30, 30, 0, kNowhere, -110, 110}},
    {{-30, 30, 0, kNowhere, 180, -90, 90}},
    {{-30, 30, 0, kNowhere, -150, 150, -90, 90}},
};

float TurnsFrom(float from, float to)
{
    const float angle = std::fmod(to - from, 360.0F);
    return angle < 0 ? angle + 360 : angle;
}

/// Pans a sound between the two loudspeakers that are nearest to the angle, with constant power.
void AddFromAngle(float (&gains)[kMaxChannels], int32_t speakers, float angle, float gain)
{
    if (speakers == 1)
    {
        gains[0] += gain;
        return;
    }
    const float* angles = kLayouts[speakers].angles;
    int32_t left = -1, right = -1;
    float toLeft = 400, toRight = 400;
    for (int32_t speaker = 0; speaker < speakers; ++speaker)
    {
        if (angles[speaker] == kNowhere)
            continue;
        if (const float turn = TurnsFrom(angles[speaker], angle); turn < toLeft)
            toLeft = turn, left = speaker;
        if (const float turn = TurnsFrom(angle, angles[speaker]); turn < toRight)
            toRight = turn, right = speaker;
    }
    if (left == right) // exactly there
    {
        gains[left] += gain;
        return;
    }
    const float share = toLeft / (toLeft + toRight) * kPi / 2;
    gains[left] += gain * std::cos(share);
    gains[right] += gain * std::sin(share);
}
} // namespace

void PanInPlane(GainMatrix& gains, int32_t soundChannels, int32_t speakers, float pan)
{
    std::memset(gains, 0, sizeof gains);
    if (speakers == 1)
    {
        for (int32_t channel = 0; channel < soundChannels; ++channel)
            gains[channel][0] = 1 / float(soundChannels);
        return;
    }
    if (soundChannels == 1)
    {
        gains[0][0] = std::cos((pan + 1) * kPi / 4);
        gains[0][1] = std::sin((pan + 1) * kPi / 4);
        return;
    }

    const float* angles = kLayouts[soundChannels].angles;
    for (int32_t channel = 0; channel < soundChannels; ++channel)
    {
        if (channel < 2 || soundChannels == speakers)
            gains[channel][channel] = 1;
        else if (angles[channel] != kNowhere) // the two loudspeakers next to its place share it
            AddFromAngle(gains[channel], speakers, angles[channel], speakers > 2 || angles[channel] == 0 ? 1 : kHalf);
        else if (HasBassSpeaker(speakers))
            gains[channel][kBassSpeaker] = 1;
        gains[channel][0] *= std::min(1 - pan, 1.0F);
        gains[channel][1] *= std::min(1 + pan, 1.0F);
    }
}

void PanToDirection(GainMatrix& gains, int32_t soundChannels, int32_t speakers, const Vector& direction, float spread)
{
    std::memset(gains, 0, sizeof gains);
    const float inPlane = std::hypot(direction.x, direction.z);
    const float length = std::hypot(inPlane, direction.y);
    // Sounds from above, from below or from the listener's own place are heard from everywhere.
    const float directed = length > 0 ? inPlane / length : 0;
    const float angle = inPlane > 0 ? std::atan2(direction.x, direction.z) * 180 / kPi : 0;

    // A single channel spreads as if it had two.
    const int32_t parts = soundChannels == 1 && spread > 0 ? 2 : soundChannels;
    // Channels that come from one point add up there.
    const float together = 1 / float(parts);
    const float partGain = together + (1 - together) * std::min(spread / 180, 1.0F);
    for (int32_t part = 0; part < parts; ++part)
    {
        const float offset = kLayouts[parts].angles[part];
        float(&out)[kMaxChannels] = gains[std::min(part, soundChannels - 1)];
        if (offset == kNowhere)
            continue;
        const float gain = soundChannels == 1 ? 1 : partGain;
        float focused[kMaxChannels] = {};
        AddFromAngle(focused, speakers, angle + offset * spread / 180, gain);
        const float everywhere = gain * gain / float(speakers - HasBassSpeaker(speakers));
        for (int32_t speaker = 0; speaker < speakers; ++speaker)
            if (!HasBassSpeaker(speakers) || speaker != kBassSpeaker)
                out[speaker] += std::sqrt(focused[speaker] * focused[speaker] * directed * directed +
                                          everywhere * (1 - directed * directed));
    }
    if (soundChannels > 1)
        return;
    // Both halves are the same sound, which adds up where they share a loudspeaker. This keeps the sound as loud as it
    // was.
    float power = 0;
    for (int32_t speaker = 0; speaker < speakers; ++speaker)
        power += gains[0][speaker] * gains[0][speaker];
    for (int32_t speaker = 0; speaker < speakers; ++speaker)
        gains[0][speaker] /= std::sqrt(power);
}
} // namespace SoundKit
