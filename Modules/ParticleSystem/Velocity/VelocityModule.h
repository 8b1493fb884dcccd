#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

struct VelocitySettings
{
    bool enabled = false;
    MinMaxCurve x{0}; ///< in units a second
    MinMaxCurve y{0};
    MinMaxCurve z{0};
    MinMaxCurve orbitalX{0}; ///< about the axes, in radians a second
    MinMaxCurve orbitalY{0};
    MinMaxCurve orbitalZ{0};
    MinMaxCurve orbitalOffsetX{0}; ///< of the centre
    MinMaxCurve orbitalOffsetY{0};
    MinMaxCurve orbitalOffsetZ{0};
    MinMaxCurve radial{0}; ///< away from the centre, in units a second
    MinMaxCurve speedModifier{1};
    bool inWorldSpace = false; ///< the straight part is in the world, not in the emitter's space
};

/// Moves particles on ways of their own over their life: straight on, round a centre, or away from it.
class VelocityModule final : public ParticleSystemModule<VelocityModule, VelocitySettings>
{
public:
    static const char* GetTypeString() { return "VelocityModule"; }

    /// Whether the module lets particles fly faster or slower than their velocities say.
    bool ModifiesSpeed() const
    {
        return enabled && !(speedModifier.GetMode() == MinMaxCurve::kConstant && speedModifier.GetScalar() == 1);
    }

    /// Adds to the velocities of a step. `steps` has a time step for each lane of a group.
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const;
    /// Moves all particles by as much as they have moved since their birth.
    void UpdateProcedural(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                          ParticleBuffer& particles) const;
    /// The box of the ways on which the straight part takes particles within a lifetime.
    MinMaxAABB CalculateDisplacementBounds(float lifetime, const Matrix4x4f& worldToLocal) const;

private:
    void UpdateSpeedModifier(ParticleBuffer& particles, size_t first, size_t end) const;
    void UpdateOrbits(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                      ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const;
};
