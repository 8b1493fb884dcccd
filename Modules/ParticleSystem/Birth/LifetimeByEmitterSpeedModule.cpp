/*
 * Scales the lifetimes of new particles by a curve over the emitter's speed. It changes the
 * inverse lifetimes that InitialModule stores, so it has to run once, after the particles are
 * started.
 */
#include "Modules/ParticleSystem/Birth/LifetimeByEmitterSpeedModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSettings.h"

using M = LifetimeByEmitterSpeedModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "LifetimeByEmitterSpeedModule",
    Switch<M>(),
    Animated<&M::curve, M::kCurveRange>{"m_Curve", "curve"},
    Animated<&M::range, kNotNegative>{"m_Range", "range"},
};
IMPLEMENT_PARTICLE_MODULE(LifetimeByEmitterSpeedModule)

void LifetimeByEmitterSpeedModule::Apply(ParticleBuffer& particles, size_t first, size_t end,
                                         const Vector3f& emitterVelocity) const
{
    constexpr uint32_t kRandomOffset = 0x0033E628;
    const Float4 speed = Magnitude(Vector3x4(emitterVelocity));
    // A speed of 5 in a range from 0 to 10 gives 0.5. Speeds outside the range take the nearest
    // end of the curve.
    const Float4 position = Min(Max(RangeToScaleOffset(range)(speed), Splat(0)), Splat(1));
    MinMaxCurveEvaluator factor(curve);
    for (size_t i = first; i < end; i += 4)
    {
        // The inverse is divided, so a factor of 2 turns 0.2 into 0.1, which is 10 seconds in
        // place of 5. The lower bound prevents a division by zero.
        const Float4 longer = Max(factor(position, GetParticleRandom(particles, i, kRandomOffset)), Splat(0.0001F));
        Store4(particles.invStartLifetime, i, Load4(particles.invStartLifetime, i) / longer);
    }
}
