#include "Modules/ParticleSystem/ModuleCalls.h"

static const ParticleInternalCalls s_Calls(
    []
    {
        using M = VelocityModule;
        constexpr ParticleModuleCalls<M> kCalls(PARTICLE_SYSTEM "/VelocityOverLifetimeModule");
        kCalls.Bind<&M::enabled>("enabled");
        kCalls.Bind<&M::x>("x");
        kCalls.Bind<&M::y>("y");
        kCalls.Bind<&M::z>("z");
        kCalls.Bind<&M::orbitalX>("orbitalX");
        kCalls.Bind<&M::orbitalY>("orbitalY");
        kCalls.Bind<&M::orbitalZ>("orbitalZ");
        kCalls.Bind<&M::orbitalOffsetX>("orbitalOffsetX");
        kCalls.Bind<&M::orbitalOffsetY>("orbitalOffsetY");
        kCalls.Bind<&M::orbitalOffsetZ>("orbitalOffsetZ");
        kCalls.Bind<&M::radial>("radial");
        kCalls.Bind<&M::speedModifier>("speedModifier");
        kCalls.BindSpace<&M::inWorldSpace>("space");
    });
