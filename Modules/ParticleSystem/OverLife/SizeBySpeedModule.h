#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

/// Particles grow and shrink with their speed.
class SizeBySpeedModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "SizeBySpeedModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    SizeBySpeedModule() { Reset(); }

    void Reset() override;

    MinMaxCurve curve; ///< of all axes, or with separateAxes of x; over the range of speeds
    MinMaxCurve y;
    MinMaxCurve z;
    Vector2f range;
    bool separateAxes;
};
