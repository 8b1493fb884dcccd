#include "Modules/ParticleSystem/ParticleSystemMainSettings.h"

#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Runtime/Transform/Transform.h"

void ParticleSystemMainSettings::CheckConsistency()
{
    if (!looping)
        prewarm = false;
    else if (prewarm)
        startDelay.Reset(MinMaxCurve::kConstant, 0);
}

template <class TransferFunction>
void ParticleSystemMainSettings::ReadOldLayout(TransferFunction& transfer)
{
    using Space = ParticleSystemSimulationSpace;
    using Velocity = ParticleSystemEmitterVelocityMode;

    const bool isMoving = TransferOld<bool>(transfer, "moveWithTransform");
    emitterVelocityMode = isMoving ? Velocity::kRigidbody : Velocity::kTransform;
    if (transfer.IsVersionSmallerOrEqual(4))
        simulationSpace = isMoving ? Space::kLocal : Space::kWorld;
    if (transfer.IsVersionSmallerOrEqual(3))
    {
        const auto seed = TransferOld<int32_t>(transfer, "randomSeed");
        autoRandomSeed = seed == 0;
        randomSeed = uint32_t(seed);
    }
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        startDelay.Reset(MinMaxCurve::kConstant, TransferOld<float>(transfer, "startDelay"));
        scalingMode = ParticleSystemScalingMode::kShape;
    }
}

namespace
{
using M = ParticleSystemMainSettings;

/// A seed that changes with each start is not stored.
struct Seed : Stored<&M::randomSeed>
{
    constexpr Seed() : Stored<&M::randomSeed>{"randomSeed"} {}

    template <class TransferFunction>
    void Transfer(M& settings, TransferFunction& transfer) const
    {
        int32_t seed = settings.autoRandomSeed ? 0 : int32_t(settings.randomSeed);
        transfer.Transfer(seed, name);
        if (TransferFunction::kIsReading && !settings.autoRandomSeed)
            settings.randomSeed = uint32_t(seed);
    }
};
} // namespace

template <>
constexpr auto kSettings<M> = ParticleSettings{
    "MainModule",
    Setting<&M::lengthInSec, M::kLengthRange>{"lengthInSec", "duration"},
    Animated<&M::simulationSpeed, M::kSpeedRange>{"simulationSpeed"},
    Setting<&M::stopAction, ParticleSystemStopAction::kCallback>{"stopAction"},
    Stored<&M::cullingMode, ParticleSystemCullingMode::kAlwaysSimulate>{"cullingMode"},
    Setting<&M::ringBufferMode, ParticleSystemRingBufferMode::kLoopUntilReplaced>{"ringBufferMode"},
    Setting<&M::ringBufferLoopRange, kFactorRange>{"ringBufferLoopRange"},
    Setting<&M::emitterVelocityMode, ParticleSystemEmitterVelocityMode::kCustom>{"emitterVelocityMode"},
    Animated<&M::looping>{"looping", "loop"},
    Setting<&M::prewarm>{"prewarm"},
    Stored<&M::playOnAwake>{"playOnAwake"},
    Stored<&M::useUnscaledTime>{"useUnscaledTime"},
    Stored<&M::autoRandomSeed>{"autoRandomSeed"},
    Align(),
    Stored<&M::startDelay, kNotNegative>{"startDelay"},
    Align(),
    Setting<&M::simulationSpace, ParticleSystemSimulationSpace::kCustom>{"moveWithTransform", "simulationSpace"},
    Align(),
    Setting<&M::customSimulationSpace>{"moveWithCustomTransform", "customSimulationSpace"},
    Setting<&M::scalingMode, ParticleSystemScalingMode::kShape>{"scalingMode"},
    Seed(),
};
IMPLEMENT_PARTICLE_MODULE(ParticleSystemMainSettings)
