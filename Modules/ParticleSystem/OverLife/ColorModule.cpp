/*
 * Tints particles by age: the normalized age picks a point of the gradient, and the colour there
 * multiplies the one passed in. UpdateColors does so for groups of four, EvaluateColor for one
 * record.
 */
#include "Modules/ParticleSystem/OverLife/ColorModule.h"

#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Runtime/Math/ColorLanes.h"

using M = ColorModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "ColorOverLifetimeModule",
    Switch<M>(),
    Animated<&M::gradient>{"gradient", "color"},
};
IMPLEMENT_PARTICLE_MODULE(ColorModule)

static constexpr uint32_t kRandomOffset = 0x591BC05C;

void ColorModule::UpdateColors(const ParticleBuffer& particles, ColorRGBA32* colors) const
{
    const MinMaxGradientEvaluator evaluate(gradient);
    for (size_t i = 0; i < particles.GetCount(); i += 4)
    {
        ColorRGBA32 factors[4];
        evaluate(GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kRandomOffset), factors);
        MultiplyColors4(factors, colors + i);
    }
}

ColorRGBA32 ColorModule::EvaluateColor(const ParticleRecord& particle, ColorRGBA32 color) const
{
    // Uses the seed and offset of UpdateColors, so that a particle keeps its place between two
    // gradients whichever method is asked.
    const float random = ParticleSeedRandom(particle.randomSeed, kRandomOffset);
    return MultiplyRoughly(gradient.Evaluate(particle.GetNormalizedAge(), random), color);
}
