#include "Modules/ParticleSystem/OverLife/RotationModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/OverLife/RotationDirection.h"
#include "Modules/ParticleSystem/ParticleSettings.h"

using M = RotationModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "RotationOverLifetimeModule",
    Switch<M>(),
    Animated<&M::x>{"x"},
    Animated<&M::y>{"y"},
    Animated<&M::curve>{"curve", "z"},
    Setting<&M::separateAxes>{"separateAxes"},
    Align(),
};
IMPLEMENT_PARTICLE_MODULE(RotationModule)

static constexpr uint32_t kRandomOffset = 0x6AED452E;

void RotationModule::Update(ParticleBuffer& particles, float randomizeDirection, size_t first, size_t end) const
{
    if (!particles.hasAngularVelocity)
        return;
    const auto update = [&](const MinMaxCurve& axis, dynamic_array<float>& velocities)
    {
        MinMaxCurveEvaluator speed(axis);
        for (size_t i = first; i < end; i += 4)
        {
            const Float4 random = GetParticleRandom(particles, i, kRandomOffset);
            const Float4 turn = speed(GetNormalizedAge(particles, i), random);
            Store4(velocities, i,
                   Load4(velocities, i) + ApplyRotationDirection(particles, i, randomizeDirection, turn));
        }
    };
    if (separateAxes)
    {
        update(x, particles.angularVelocity.x);
        update(y, particles.angularVelocity.y);
    }
    update(curve, particles.angularVelocity.z);
}

void RotationModule::UpdateProcedural(ParticleBuffer& particles, float randomizeDirection) const
{
    const auto update = [&](const MinMaxCurve& axis, dynamic_array<float>& rotations)
    {
        MinMaxCurveEvaluator<kCurveIntegral> integral(axis);
        for (size_t i = 0; i < particles.GetCount(); i += 4)
        {
            const Float4 random = GetParticleRandom(particles, i, kRandomOffset);
            const Float4 turn = integral(GetNormalizedAge(particles, i), random);
            const Float4 lifetime = Reciprocal(Load4(particles.invStartLifetime, i));
            Store4(rotations, i,
                   Load4(rotations, i) + ApplyRotationDirection(particles, i, randomizeDirection, turn) * lifetime);
        }
    };
    if (separateAxes)
    {
        update(x, particles.rotation.x);
        update(y, particles.rotation.y);
    }
    update(curve, particles.rotation.z);
}
