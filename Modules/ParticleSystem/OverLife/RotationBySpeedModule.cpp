/*
 * Adds a turn to the angular velocities of particles, taken from curves over a range of speeds.
 * Update runs one shared loop per axis, in groups of four, and some particles have the turn
 * reversed by randomizeDirection.
 */
#include "Modules/ParticleSystem/OverLife/RotationBySpeedModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/OverLife/BySpeed.h"
#include "Modules/ParticleSystem/OverLife/RotationDirection.h"
#include "Modules/ParticleSystem/ParticleSettings.h"

using M = RotationBySpeedModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "RotationBySpeedModule",
    Switch<M>(),
    Animated<&M::x>{"x"},
    Animated<&M::y>{"y"},
    Animated<&M::curve>{"curve", "z"},
    Setting<&M::separateAxes>{"separateAxes"},
    Align(),
    Animated<&M::range, kNotNegative>{"range"},
};
IMPLEMENT_PARTICLE_MODULE(RotationBySpeedModule)

void RotationBySpeedModule::Update(ParticleBuffer& particles, float randomizeDirection, size_t first, size_t end) const
{
    constexpr uint32_t kRandomOffset = 0xDEC4AEA1;
    // Without the flag nothing is touched, so this module does not make particles start to turn.
    if (!particles.hasAngularVelocity)
        return;
    const SpeedPosition position(range);
    const auto update = [&](const MinMaxCurve& axis, dynamic_array<float>& velocities)
    {
        MinMaxCurveEvaluator speed(axis);
        for (size_t i = first; i < end; i += 4)
        {
            // The offset is the same for each axis, so a particle draws one number for all of its
            // curves.
            const Float4 random = GetParticleRandom(particles, i, kRandomOffset);
            const Float4 turn = speed(position(GetTotalVelocity(particles, i)), random);
            Store4(velocities, i,
                   Load4(velocities, i) + ApplyRotationDirection(particles, i, randomizeDirection, turn));
        }
    };
    if (separateAxes)
    {
        update(x, particles.angularVelocity.x);
        update(y, particles.angularVelocity.y);
    }
    // Runs in either case: without separateAxes particles turn about z alone.
    update(curve, particles.angularVelocity.z);
}
