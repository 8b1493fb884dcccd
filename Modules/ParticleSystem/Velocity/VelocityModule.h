#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

/// Moves particles on ways of their own: straight on, round a centre, away from it. Over their life.
class VelocityModule final : public ParticleSystemModule
{
public:
    static const char* GetTypeString() { return "VelocityModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    VelocityModule() { Reset(); }

    void Reset() override;

    /// Whether particles fly faster or slower than their velocities say.
    bool ModifiesSpeed() const
    {
        return enabled && !(speedModifier.GetMode() == MinMaxCurve::kConstant && speedModifier.GetScalar() == 1);
    }

    /// `steps`: for each lane of a group.
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const;
    /// Moves all particles by as much as they have moved since their birth.
    void UpdateProcedural(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                          ParticleBuffer& particles) const;
    /// How far the straight part takes particles within a lifetime.
    MinMaxAABB CalculateDisplacementBounds(float lifetime, const Matrix4x4f& worldToLocal) const;

    MinMaxCurve x; ///< in units a second
    MinMaxCurve y;
    MinMaxCurve z;
    MinMaxCurve orbitalX; ///< about the axes, in radians a second
    MinMaxCurve orbitalY;
    MinMaxCurve orbitalZ;
    MinMaxCurve orbitalOffsetX; ///< of the centre
    MinMaxCurve orbitalOffsetY;
    MinMaxCurve orbitalOffsetZ;
    MinMaxCurve radial; ///< away from the centre, in units a second
    MinMaxCurve speedModifier;
    bool inWorldSpace; ///< the straight part; else in the emitter's

private:
    void UpdateSpeedModifier(ParticleBuffer& particles, size_t first, size_t end) const;
    void UpdateOrbits(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                      ParticleBuffer& particles, size_t first, size_t end, Float4 steps) const;
};
