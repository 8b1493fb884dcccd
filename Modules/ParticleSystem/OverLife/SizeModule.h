#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

/// Particles grow and shrink over their life.
class SizeModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "SizeModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    SizeModule() { Reset(); }

    void Reset() override;

    MinMaxCurve curve; ///< of all axes, or with separateAxes of x
    MinMaxCurve y;
    MinMaxCurve z;
    bool separateAxes;
};
