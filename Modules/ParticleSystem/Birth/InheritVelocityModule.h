#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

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

    Mode mode;
    MinMaxCurve curve; ///< the share, over their life
};
