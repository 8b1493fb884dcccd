#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

/// Particles change their colour over their life.
class ColorModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "ColorModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    ColorModule() { Reset(); }

    void Reset() override;

    MinMaxGradient gradient;
};
