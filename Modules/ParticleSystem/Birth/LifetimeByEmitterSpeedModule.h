#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;

struct LifetimeByEmitterSpeedSettings
{
    static constexpr SettingRange<float> kCurveRange = {-100000, 100000};

    bool enabled = false;
    MinMaxCurve curve{MinMaxCurve::kCurve, 1, 1, 0.2F}; ///< a factor, over the range of speeds
    Vector2f range = {0, 1};
};

/// Gives new particles a shorter (or a longer) life, the faster the emitter moves.
class LifetimeByEmitterSpeedModule final
    : public ParticleSystemModule<LifetimeByEmitterSpeedModule, LifetimeByEmitterSpeedSettings>
{
public:
    static const char* GetTypeString() { return "LifetimeByEmitterSpeedModule"; }
    static constexpr bool kIsDrawn = true;

    /// Changes the lifetime of new particles.
    void Apply(ParticleBuffer& particles, size_t first, size_t end, const Vector3f& emitterVelocity) const;
};
