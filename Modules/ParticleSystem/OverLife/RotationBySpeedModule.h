#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;

struct RotationBySpeedSettings
{
    bool enabled = false;
    MinMaxCurve x{0}; ///< x and y are only used with separateAxes
    MinMaxCurve y{0};
    MinMaxCurve curve{0.7853982F}; ///< about z; all three over the range of speeds
    Vector2f range = {0, 1};
    bool separateAxes = false;
};

/// Turns particles faster or slower with their speed, in radians a second.
class RotationBySpeedModule final : public ParticleSystemModule<RotationBySpeedModule, RotationBySpeedSettings>
{
public:
    static const char* GetTypeString() { return "RotationBySpeedModule"; }

    /// Adds to the angular velocities of a step. `randomizeDirection` is the InitialModule's: it lets some of the
    /// particles turn the other way.
    void Update(ParticleBuffer& particles, float randomizeDirection, size_t first, size_t end) const;
};
