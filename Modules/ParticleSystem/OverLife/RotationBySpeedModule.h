#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;

/// Particles turn as fast as their speed says. In radians a second.
class RotationBySpeedModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "RotationBySpeedModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    RotationBySpeedModule() { Reset(); }

    void Reset() override;

    /// Adds to the angular velocities of a step. `randomizeDirection` is the InitialModule's: some turn the other way.
    void Update(ParticleBuffer& particles, float randomizeDirection, size_t first, size_t end) const;

    MinMaxCurve x; ///< with separateAxes alone, as is y
    MinMaxCurve y;
    MinMaxCurve curve; ///< about z; all three over the range of speeds
    Vector2f range;
    bool separateAxes;
};
