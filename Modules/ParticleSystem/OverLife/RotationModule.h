#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;

/// Particles turn, faster or slower over their life. In radians a second.
class RotationModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "RotationModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    RotationModule() { Reset(); }

    void Reset() override;

    /// Adds to the angular velocities of a step. `randomizeDirection` is the InitialModule's: some turn the other way.
    void Update(ParticleBuffer& particles, float randomizeDirection, size_t first, size_t end) const;
    /// Turns all particles by as much as they have turned since their birth.
    void UpdateProcedural(ParticleBuffer& particles, float randomizeDirection) const;

    MinMaxCurve x; ///< with separateAxes alone, as is y
    MinMaxCurve y;
    MinMaxCurve curve; ///< about z
    bool separateAxes;
};
