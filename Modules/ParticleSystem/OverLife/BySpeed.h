#pragma once

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

/// The place of a speed in the range of a module, from 0 to 1.
class SpeedPosition
{
public:
    explicit SpeedPosition(const Vector2f& range) : m_Map(range) {}

    Float4 operator()(const Vector3x4& velocity) const
    {
        return Min(Max(m_Map(Magnitude(velocity)), Splat(0)), Splat(1));
    }
    float operator()(const ParticleRecord& particle) const
    {
        return (*this)(Vector3x4(particle.velocity + particle.animatedVelocity))[0];
    }

private:
    RangeToScaleOffset m_Map;
};
