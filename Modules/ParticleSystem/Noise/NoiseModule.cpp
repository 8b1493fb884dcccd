/*
 * Describes the settings of NoiseModule in one table, with their names and ranges, and resets the
 * module. The scroll has no entry in the table, as it belongs to the running system and starts
 * from 0.
 */
#include "Modules/ParticleSystem/Noise/NoiseModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"

void NoiseModule::Reset()
{
    // The base knows the settings; scrollOffset is a member of the module itself and needs its own
    // reset.
    ParticleSystemModule::Reset();
    scrollOffset = 0;
}

using M = NoiseModule;
// Has to be declared before anything uses kSettings<M>. Order counts: an Align follows the bools
// that stand before wider values. Further names in an entry, such as "strengthX", mean the same
// field.
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "NoiseModule",
    Switch<M>(),
    Animated<&M::strength, M::kCurveRange>{"strength", "strength", "strengthX"},
    Animated<&M::strengthY, M::kCurveRange>{"strengthY"},
    Animated<&M::strengthZ, M::kCurveRange>{"strengthZ"},
    Setting<&M::separateAxes>{"separateAxes"},
    Align(),
    Animated<&M::frequency, M::kFrequencyRange>{"frequency"},
    Animated<&M::damping>{"damping"},
    Align(),
    Setting<&M::octaves, M::kOctaveRange>{"octaves", "octaveCount"},
    Animated<&M::octaveMultiplier, kFactorRange>{"octaveMultiplier"},
    Animated<&M::octaveScale, M::kOctaveScaleRange>{"octaveScale"},
    Setting<&M::quality, M::Quality::k3D>{"quality"},
    Animated<&M::scrollSpeed, M::kCurveRange>{"scrollSpeed"},
    Animated<&M::remap, M::kCurveRange>{"remap", "remap", "remapX"},
    Animated<&M::remapY, M::kCurveRange>{"remapY"},
    Animated<&M::remapZ, M::kCurveRange>{"remapZ"},
    Setting<&M::remapEnabled>{"remapEnabled"},
    Align(),
    Animated<&M::positionAmount, WithoutMultiplier{}>{"positionAmount"},
    Animated<&M::rotationAmount, WithoutMultiplier{}>{"rotationAmount"},
    Animated<&M::sizeAmount, WithoutMultiplier{}>{"sizeAmount"},
};
IMPLEMENT_PARTICLE_MODULE(NoiseModule)
