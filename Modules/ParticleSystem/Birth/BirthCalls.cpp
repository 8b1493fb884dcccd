/*
 * Binds the settings of InheritVelocityModule and LifetimeByEmitterSpeedModule to script calls by
 * name. The ranges and the last mode given here are the same as in the kSettings of the two
 * modules, and should change together with them.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"

static const ParticleInternalCalls s_Calls(
    []
    {
        using Inherit = InheritVelocityModule;
        constexpr ParticleModuleCalls<Inherit> kInherit(PARTICLE_SYSTEM "/InheritVelocityModule");
        kInherit.Bind<&Inherit::enabled>("enabled");
        kInherit.Bind<&Inherit::mode, Inherit::Mode::kCurrent>("mode");
        kInherit.Bind<&Inherit::curve, Inherit::kCurveRange>("curve");

        using Lifetime = LifetimeByEmitterSpeedModule;
        constexpr ParticleModuleCalls<Lifetime, true> kLifetime(PARTICLE_SYSTEM "/LifetimeByEmitterSpeedModule");
        kLifetime.Bind<&Lifetime::enabled>("enabled");
        kLifetime.Bind<&Lifetime::curve, Lifetime::kCurveRange>("curve");
        kLifetime.Bind<&Lifetime::range, kNotNegative>("range");
    });
