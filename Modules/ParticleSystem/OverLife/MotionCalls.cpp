/*
 * Ties script properties of the modules that limit, push and turn particles to fields. Each group
 * has its own function, which a static object's lambda calls; the two rotation modules share
 * BindRotation, and the one by speed adds its range.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"

namespace
{
void BindLimits()
{
    using M = ClampVelocityModule;
    constexpr ParticleModuleCalls<M> kCalls(PARTICLE_SYSTEM "/LimitVelocityOverLifetimeModule");
    kCalls.Bind<&M::enabled>("enabled");
    // The limits are greatest speeds, so they are bound with kNotNegative, unlike the forces
    // below, which may point either way.
    kCalls.Bind<&M::x, kNotNegative>("limitX");
    kCalls.Bind<&M::y, kNotNegative>("limitY");
    kCalls.Bind<&M::z, kNotNegative>("limitZ");
    kCalls.Bind<&M::magnitude, kNotNegative>("limit");
    kCalls.Bind<&M::dampen, kFactorRange>("dampen");
    kCalls.Bind<&M::separateAxes>("separateAxes");
    // The field is a bool, but scripts see it as a space, hence BindSpace.
    kCalls.BindSpace<&M::inWorldSpace>("space");
    kCalls.Bind<&M::drag, M::kDragRange>("drag");
    kCalls.Bind<&M::multiplyDragByParticleSize>("multiplyDragByParticleSize");
    kCalls.Bind<&M::multiplyDragByParticleVelocity>("multiplyDragByParticleVelocity");
}

void BindForce()
{
    using M = ForceModule;
    constexpr ParticleModuleCalls<M> kCalls(PARTICLE_SYSTEM "/ForceOverLifetimeModule");
    kCalls.Bind<&M::enabled>("enabled");
    kCalls.Bind<&M::x>("x");
    kCalls.Bind<&M::y>("y");
    kCalls.Bind<&M::z>("z");
    kCalls.BindSpace<&M::inWorldSpace>("space");
    kCalls.Bind<&M::randomizePerFrame>("randomized");
}

template <class Module>
void BindRotation(const ParticleModuleCalls<Module>& calls)
{
    calls.template Bind<&Module::enabled>("enabled");
    calls.template Bind<&Module::x>("x");
    calls.template Bind<&Module::y>("y");
    // The turn about z is kept in curve, as it is used even without separateAxes.
    calls.template Bind<&Module::curve>("z");
    calls.template Bind<&Module::separateAxes>("separateAxes");
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        BindLimits();
        BindForce();
        BindRotation(ParticleModuleCalls<RotationModule>(PARTICLE_SYSTEM "/RotationOverLifetimeModule"));
        constexpr ParticleModuleCalls<RotationBySpeedModule> kBySpeed(PARTICLE_SYSTEM "/RotationBySpeedModule");
        BindRotation(kBySpeed);
        kBySpeed.Bind<&RotationBySpeedModule::range, kNotNegative>("range");
    });
