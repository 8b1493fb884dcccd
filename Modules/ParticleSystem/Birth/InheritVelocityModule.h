#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

/// Particles in world space get a share of the emitter's velocity.
class InheritVelocityModule final : public ParticleSystemModule
{
public:
    enum class Mode : int32_t
    {
        kInitial, ///< that at their birth
        kCurrent
    };

    static constexpr SettingRange<float> kCurveRange = {-100000, 100000};

    static const char* GetTypeString() { return "InheritVelocityModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    InheritVelocityModule() { Reset(); }

    void Reset() override;

    /// For new particles: what they get once and for all.
    void ApplyAtBirth(ParticleBuffer& particles, size_t first, size_t end, const Vector3f& emitterVelocity) const;
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end) const;

    Mode mode;
    MinMaxCurve curve; ///< the share, over their life
};
