#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

/// Particles turn, faster or slower over their life. In radians a second.
class RotationModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "RotationModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    RotationModule() { Reset(); }

    void Reset() override;

    MinMaxCurve x; ///< with separateAxes alone, as is y
    MinMaxCurve y;
    MinMaxCurve curve; ///< about z
    bool separateAxes;
};
