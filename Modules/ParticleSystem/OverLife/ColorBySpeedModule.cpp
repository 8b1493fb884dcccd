/*
 * Tints particles by speed: the place of the speed within range picks a point of the gradient, and
 * the colour there multiplies the one passed in. UpdateColors works on groups of four,
 * EvaluateColor on one record, and both draw with the same random offset.
 */
#include "Modules/ParticleSystem/OverLife/ColorBySpeedModule.h"

#include "Modules/ParticleSystem/OverLife/BySpeed.h"
#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Runtime/Math/ColorLanes.h"

using M = ColorBySpeedModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "ColorBySpeedModule",
    Switch<M>(),
    Animated<&M::gradient>{"gradient", "color"},
    Animated<&M::range, kNotNegative>{"range"},
};
IMPLEMENT_PARTICLE_MODULE(ColorBySpeedModule)

static constexpr uint32_t kRandomOffset = 0x40EB95E4;

void ColorBySpeedModule::UpdateColors(const ParticleBuffer& particles, ColorRGBA32* colors) const
{
    const MinMaxGradientEvaluator evaluate(gradient);
    const SpeedPosition position(range);
    // The last group may reach past the count: with 5 particles, i = 4 changes colours 4 to 7.
    for (size_t i = 0; i < particles.GetCount(); i += 4)
    {
        ColorRGBA32 factors[4];
        evaluate(position(GetTotalVelocity(particles, i)), GetParticleRandom(particles, i, kRandomOffset), factors);
        MultiplyColors4(factors, colors + i);
    }
}

ColorRGBA32 ColorBySpeedModule::EvaluateColor(const ParticleRecord& particle, ColorRGBA32 color) const
{
    const float random = ParticleSeedRandom(particle.randomSeed, kRandomOffset);
    return MultiplyRoughly(gradient.Evaluate(SpeedPosition(range)(particle), random), color);
}
