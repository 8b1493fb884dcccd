/*
 * Binds the settings of NoiseModule to named calls, each curve or number with the range it has to
 * keep. The names and ranges go with those in the module's kSettings, so a change to one list
 * belongs in the other too.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"

static const ParticleInternalCalls s_Calls(
    []
    {
        using M = NoiseModule;
        constexpr ParticleModuleCalls<M> kCalls(PARTICLE_SYSTEM "/NoiseModule");
        kCalls.Bind<&M::enabled>("enabled");
        kCalls.Bind<&M::separateAxes>("separateAxes");
        // Both names lead to the same curve, which is that of x or, without separateAxes, of all
        // axes.
        kCalls.Bind<&M::strength, M::kCurveRange>("strength");
        kCalls.Bind<&M::strength, M::kCurveRange>("strengthX");
        kCalls.Bind<&M::strengthY, M::kCurveRange>("strengthY");
        kCalls.Bind<&M::strengthZ, M::kCurveRange>("strengthZ");
        kCalls.Bind<&M::frequency, M::kFrequencyRange>("frequency");
        kCalls.Bind<&M::damping>("damping");
        // Each octave costs three more samples for every four particles, so 4 octaves take 12.
        kCalls.Bind<&M::octaves, M::kOctaveRange>("octaveCount");
        kCalls.Bind<&M::octaveMultiplier, kFactorRange>("octaveMultiplier");
        kCalls.Bind<&M::octaveScale, M::kOctaveScaleRange>("octaveScale");
        // Update uses this number as an index into an array of three, so it has to stay within the
        // enumeration.
        kCalls.Bind<&M::quality, M::Quality::k3D>("quality");
        kCalls.Bind<&M::scrollSpeed, M::kCurveRange>("scrollSpeed");
        kCalls.Bind<&M::remapEnabled>("remapEnabled");
        kCalls.Bind<&M::remap, M::kCurveRange>("remap");
        kCalls.Bind<&M::remap, M::kCurveRange>("remapX");
        kCalls.Bind<&M::remapY, M::kCurveRange>("remapY");
        kCalls.Bind<&M::remapZ, M::kCurveRange>("remapZ");
        kCalls.BindCurveWithMultiplier<&M::positionAmount, AnyValue{}>("positionAmount", nullptr);
        kCalls.BindCurveWithMultiplier<&M::rotationAmount, AnyValue{}>("rotationAmount", nullptr);
        kCalls.BindCurveWithMultiplier<&M::sizeAmount, AnyValue{}>("sizeAmount", nullptr);
    });
