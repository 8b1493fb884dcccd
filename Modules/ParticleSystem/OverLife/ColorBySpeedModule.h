#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

/// Particles change their colour with their speed.
class ColorBySpeedModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "ColorBySpeedModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    ColorBySpeedModule() { Reset(); }

    void Reset() override;

    MinMaxGradient gradient; ///< over the range of speeds
    Vector2f range;
};
