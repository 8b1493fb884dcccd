#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

/// The faster the emitter, the shorter (or the longer) its new particles live.
class LifetimeByEmitterSpeedModule final : public ParticleSystemModule
{
public:
    static constexpr SettingRange<float> kCurveRange = {-100000, 100000};

    static const char* GetTypeString() { return "LifetimeByEmitterSpeedModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    LifetimeByEmitterSpeedModule() { Reset(); }

    void Reset() override;

    MinMaxCurve curve; ///< a factor, over the range of speeds
    Vector2f range;
};
