#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

struct InheritVelocitySettings
{
    enum class Mode : int32_t
    {
        kInitial, ///< the velocity at their birth
        kCurrent
    };

    static constexpr SettingRange<float> kCurveRange = {-100000, 100000};

    bool enabled = false;
    Mode mode = Mode::kInitial;
    MinMaxCurve curve{0}; ///< the share, over their life
};

/// Particles in world space get a share of the emitter's velocity.
class InheritVelocityModule final : public ParticleSystemModule<InheritVelocityModule, InheritVelocitySettings>
{
public:
    static const char* GetTypeString() { return "InheritVelocityModule"; }

    /// Gives new particles their share of the velocity that the emitter has at their birth.
    void ApplyAtBirth(ParticleBuffer& particles, size_t first, size_t end, const Vector3f& emitterVelocity) const;
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end) const;
};
