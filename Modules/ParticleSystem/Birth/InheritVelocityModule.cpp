/*
 * Adds a share of the emitter's velocity to particles, in one of two places. A constant share of
 * the velocity at birth goes into the particle's own velocity once, in ApplyAtBirth. A share that
 * varies over life, or one of the current velocity, is added to animatedVelocity by Update in
 * every step. The conditions in both methods fit together so that no particle gets its share
 * twice.
 */
#include "Modules/ParticleSystem/Birth/InheritVelocityModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Modules/ParticleSystem/ParticleSystemMainSettings.h"
#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"

using M = InheritVelocityModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "InheritVelocityModule",
    Switch<M>(),
    Setting<&M::mode, M::Mode::kCurrent>{"m_Mode", "mode"},
    Animated<&M::curve, M::kCurveRange>{"m_Curve", "curve"},
};
IMPLEMENT_PARTICLE_MODULE(InheritVelocityModule)

static constexpr uint32_t kRandomOffset = 0x0033E627;

void InheritVelocityModule::ApplyAtBirth(ParticleBuffer& particles, size_t first, size_t end,
                                         const Vector3f& emitterVelocity) const
{
    if (mode != Mode::kInitial)
        return;
    const Vector3x4 inherited(emitterVelocity);
    MinMaxCurveEvaluator share(curve);
    for (size_t i = first; i < end; i += 4)
    {
        // A curve cannot be settled at birth, so the emitter's velocity is kept for Update,
        // provided that the particles have room for it.
        if (curve.HasCurves()) // the share changes over their life
        {
            if (particles.hasEmitterVelocityAtBirth)
                Store4(particles.emitterVelocityAtBirth, i, inherited);
            continue;
        }
        // The same offset serves in Update, so both methods ask for a particle's random number in
        // the same way.
        const Float4 part = share(Splat(0), GetParticleRandom(particles, i, kRandomOffset));
        Store4(particles.velocity, i, Load4(particles.velocity, i) + inherited * part);
    }
}

void InheritVelocityModule::Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                                   ParticleBuffer& particles, size_t first, size_t end) const
{
    if (!settings.IsInWorldSpace() ||
        (mode == Mode::kInitial && !(curve.HasCurves() && particles.hasEmitterVelocityAtBirth)))
        return;
    const Vector3x4 current(state.emitterVelocity);
    MinMaxCurveEvaluator share(curve);
    for (size_t i = first; i < end; i += 4)
    {
        const Float4 part = share(GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kRandomOffset));
        const Vector3x4 inherited = mode == Mode::kInitial ? Load4(particles.emitterVelocityAtBirth, i) : current;
        // This adds to what is there, so animatedVelocity must have been cleared for this step. An
        // emitter at 10 units per second and a share of 0.3 add 3.
        Store4(particles.animatedVelocity, i, Load4(particles.animatedVelocity, i) + inherited * part);
    }
}
