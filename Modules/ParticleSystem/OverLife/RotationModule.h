#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;

struct RotationSettings
{
    bool enabled = false;
    MinMaxCurve x{0}; ///< with separateAxes alone, as is y
    MinMaxCurve y{0};
    MinMaxCurve curve{0.7853982F}; ///< about z
    bool separateAxes = false;
};

/// Turns particles faster or slower over their life, in radians a second.
class RotationModule final : public ParticleSystemModule<RotationModule, RotationSettings>
{
public:
    static const char* GetTypeString() { return "RotationModule"; }

    /// Adds to the angular velocities of a step. `randomizeDirection` is the InitialModule's: it lets some of the
    /// particles turn the other way.
    void Update(ParticleBuffer& particles, float randomizeDirection, size_t first, size_t end) const;
    /// Turns all particles by as much as they have turned since their birth.
    void UpdateProcedural(ParticleBuffer& particles, float randomizeDirection) const;
};
