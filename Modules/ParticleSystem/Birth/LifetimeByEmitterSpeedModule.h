#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;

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

    /// For new particles.
    void Apply(ParticleBuffer& particles, size_t first, size_t end, const Vector3f& emitterVelocity) const;

    MinMaxCurve curve; ///< a factor, over the range of speeds
    Vector2f range;
};
