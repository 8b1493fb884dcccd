/*
 * Ties script properties of the colour and size modules to fields, so that a script reads and
 * writes a module's settings by name. The two size modules share BindSizes, since the members it
 * names exist in both, and a speed range is bound apart from it.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"

/// Both names stand for the curve of all axes.
template <class Module>
static void BindSizes(const ParticleModuleCalls<Module>& calls)
{
    calls.template Bind<&Module::enabled>("enabled");
    // The word template is needed because the type of calls depends on Module; without it the <
    // would be read as a comparison.
    calls.template Bind<&Module::curve>("size");
    calls.template Bind<&Module::curve>("x");
    calls.template Bind<&Module::y>("y");
    calls.template Bind<&Module::z>("z");
    calls.template Bind<&Module::separateAxes>("separateAxes");
}

static const ParticleInternalCalls s_Calls(
    []
    {
        constexpr ParticleModuleCalls<ColorModule, true> kColor(PARTICLE_SYSTEM "/ColorOverLifetimeModule");
        kColor.Bind<&ColorModule::enabled>("enabled");
        kColor.Bind<&ColorModule::gradient>("color");
        constexpr ParticleModuleCalls<ColorBySpeedModule, true> kColorBySpeed(PARTICLE_SYSTEM "/ColorBySpeedModule");
        kColorBySpeed.Bind<&ColorBySpeedModule::enabled>("enabled");
        kColorBySpeed.Bind<&ColorBySpeedModule::gradient>("color");
        // A speed is a length and so never below zero, which is why the range is bound with
        // kNotNegative.
        kColorBySpeed.Bind<&ColorBySpeedModule::range, kNotNegative>("range");

        BindSizes(ParticleModuleCalls<SizeModule>(PARTICLE_SYSTEM "/SizeOverLifetimeModule"));
        constexpr ParticleModuleCalls<SizeBySpeedModule> kSizeBySpeed(PARTICLE_SYSTEM "/SizeBySpeedModule");
        BindSizes(kSizeBySpeed);
        kSizeBySpeed.Bind<&SizeBySpeedModule::range, kNotNegative>("range");
    });
