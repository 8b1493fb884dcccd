#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

/// Holds back particles that are too fast, and lets the air brake them.
class ClampVelocityModule final : public ParticleSystemModule
{
public:
    static constexpr SettingRange<float> kDragRange = {0, 100000};

    static const char* GetTypeString() { return "ClampVelocityModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    ClampVelocityModule() { Reset(); }

    /// The limits stay.
    void Reset() override;

    MinMaxCurve x; ///< the greatest speed along each axis, with separateAxes
    MinMaxCurve y;
    MinMaxCurve z;
    MinMaxCurve magnitude; ///< the greatest speed, else
    MinMaxCurve drag;
    bool inWorldSpace; ///< the axes; else in the emitter's
    bool separateAxes;
    bool multiplyDragByParticleSize;
    bool multiplyDragByParticleVelocity;
    float dampen; ///< the part of what is too much that goes within a thirtieth of a second
};
