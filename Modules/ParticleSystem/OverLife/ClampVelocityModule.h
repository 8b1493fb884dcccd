#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Math/Float4.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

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

    /// `steps`: for each lane of a group.
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const;
    /// Whether it has to know how large particles are at present.
    bool NeedsSizes() const { return enabled && multiplyDragByParticleSize && drag.GetScalar() != 0; }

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

private:
    void LimitSeparateAxes(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                           ParticleBuffer& particles, size_t first, size_t end, Float4 factor) const;
    void LimitMagnitude(ParticleBuffer& particles, size_t first, size_t end, Float4 factor) const;
    void ApplyDrag(ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const;
};
