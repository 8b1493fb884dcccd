#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Math/Float4.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

struct ClampVelocitySettings
{
    static constexpr SettingRange<float> kDragRange = {0, 100000};

    bool enabled = false;
    MinMaxCurve x{1}; ///< the greatest speed along each axis, with separateAxes
    MinMaxCurve y{1};
    MinMaxCurve z{1};
    MinMaxCurve magnitude{1}; ///< the greatest speed, without separateAxes
    MinMaxCurve drag{0};
    bool inWorldSpace = false; ///< the axes are those of the world, not of the emitter
    bool separateAxes = false;
    bool multiplyDragByParticleSize = true;
    bool multiplyDragByParticleVelocity = true;
    float dampen = 0; ///< the part of the excess speed that is lost in a thirtieth of a second
};

/// Holds back particles that are too fast, and lets the air brake them.
class ClampVelocityModule final : public ParticleSystemModule<ClampVelocityModule, ClampVelocitySettings>
{
public:
    static const char* GetTypeString() { return "ClampVelocityModule"; }

    /// Resets everything but the limits.
    void Reset() { ResetAllBut(x, y, z, magnitude); }

    /// Slows particles down. `steps` has a time step for each lane of a group.
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const;
    /// Whether the module has to know how large particles are at present.
    bool NeedsSizes() const { return enabled && multiplyDragByParticleSize && drag.GetScalar() != 0; }

private:
    void LimitSeparateAxes(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                           ParticleBuffer& particles, size_t first, size_t end, Float4 factor) const;
    void LimitMagnitude(ParticleBuffer& particles, size_t first, size_t end, Float4 factor) const;
    void ApplyDrag(ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const;
};
