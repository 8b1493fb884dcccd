/*
 * Defines how the start values of particles are reset, stored and read from older files. The
 * kSettings table ties each field to its names and its range, AlwaysOn treats the enabled flag
 * specially, and ReadOldLayout picks up values that were once stored differently.
 */
#include "Modules/ParticleSystem/Birth/InitialModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"

// The random stream is left as it is; ResetSeeds sets that.
void InitialModule::Reset()
{
    ParticleSystemModule::Reset();
    emissionOverrides = {};
    legacyInheritVelocity = 0;
}

template <class TransferFunction>
void InitialModule::ReadOldLayout(TransferFunction& transfer)
{
    if (transfer.IsVersionSmallerOrEqual(1))
        legacyInheritVelocity = TransferOld<float>(transfer, "inheritVelocity", legacyInheritVelocity);
    // NaN marks a missing entry. It is the one value that differs from itself, so the test below
    // passes only when the file had a number. Compiler options that assume there are no NaNs would
    // break this.
    const float modifier = TransferOld<float>(transfer, "gravityModifier", __builtin_nanf(""));
    if (modifier == modifier)
        gravityModifier.Reset(MinMaxCurve::kConstant, modifier);
}

namespace
{
using M = InitialModule;

/// The module is on unless a file says otherwise.
struct AlwaysOn : Stored<&M::enabled>
{
    constexpr AlwaysOn() : Stored<&M::enabled>{"enabled"} {}

    template <class TransferFunction>
    void Transfer(M& module, TransferFunction& transfer) const
    {
        // The flag is set before the transfer, so a file without an entry leaves the module on,
        // whatever it was before. An entry in the file still wins.
        if (!module.enabled)
            module.enabled = true;
        transfer.Transfer(module.enabled, name);
        // The flag is a single byte, so the stream is aligned before the next value.
        transfer.Align();
    }
};
} // namespace

template <>
constexpr auto kSettings<M> = ParticleSettings{
    "MainModule",
    AlwaysOn(),
    Animated<&M::startLifetime, M::kLifetimeRange>{"startLifetime"},
    Animated<&M::startSpeed, M::kSpeedRange>{"startSpeed"},
    Animated<&M::startColor>{"startColor"},
    Animated<&M::startSize, M::kSizeRange>{"startSize", "startSize", "startSizeX"},
    Animated<&M::startSizeY, M::kSizeRange>{"startSizeY"},
    Animated<&M::startSizeZ, M::kSizeRange>{"startSizeZ"},
    Animated<&M::startRotationX, M::kRotationRange>{"startRotationX"},
    Animated<&M::startRotationY, M::kRotationRange>{"startRotationY"},
    Animated<&M::startRotation, M::kRotationRange>{"startRotation", "startRotation", "startRotationZ"},
    Animated<&M::randomizeRotationDirection, kFactorRange>{"randomizeRotationDirection", "flipRotation"},
    Setting<&M::gravitySource, ParticleGravitySource::k2D>{"gravitySource"},
    Setting<&M::maxNumParticles, kAnyCount>{"maxNumParticles", "maxParticles"},
    Unscripted<&M::customEmitterVelocity>{"customEmitterVelocity"},
    Setting<&M::size3D>{"size3D", "startSize3D"},
    Setting<&M::rotation3D>{"rotation3D", "startRotation3D"},
    Align(),
    Animated<&M::gravityModifier, M::kSpeedRange>{"gravityModifier"},
};
IMPLEMENT_PARTICLE_MODULE(InitialModule)
