#include "Modules/ParticleSystem/ParticleSystemMainSettings.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Runtime/Transform/Transform.h"

void ParticleSystemMainSettings::Reset()
{
    startDelay.Reset(MinMaxCurve::kConstant, 0);
    lengthInSec = 5;
    simulationSpeed = 1;
    randomSeed = 0;
    autoRandomSeed = looping = playOnAwake = true;
    prewarm = useUnscaledTime = false;
    emitterVelocityMode = ParticleSystemEmitterVelocityMode::kRigidbody;
    stopAction = ParticleSystemStopAction::kNone;
    cullingMode = ParticleSystemCullingMode::kAutomatic;
    simulationSpace = ParticleSystemSimulationSpace::kLocal;
    scalingMode = ParticleSystemScalingMode::kLocal;
    ringBufferMode = ParticleSystemRingBufferMode::kDisabled;
    ringBufferLoopRange = {0, 1};
}

void ParticleSystemMainSettings::CheckConsistency()
{
    if (!looping)
        prewarm = false;
    else if (prewarm)
        startDelay.Reset(MinMaxCurve::kConstant, 0);
}

template <class TransferFunction>
void ParticleSystemMainSettings::Transfer(TransferFunction& transfer)
{
    using Space = ParticleSystemSimulationSpace;
    using Scaling = ParticleSystemScalingMode;
    using Velocity = ParticleSystemEmitterVelocityMode;

    TransferInRange(transfer, lengthInSec, "lengthInSec", kLengthRange);
    TransferInRange(transfer, simulationSpeed, "simulationSpeed", kSpeedRange);
    TransferInRange(transfer, stopAction, "stopAction", ParticleSystemStopAction::kCallback);
    TransferInRange(transfer, cullingMode, "cullingMode", ParticleSystemCullingMode::kAlwaysSimulate);
    TransferInRange(transfer, ringBufferMode, "ringBufferMode", ParticleSystemRingBufferMode::kLoopUntilReplaced);
    TransferInRange(transfer, ringBufferLoopRange, "ringBufferLoopRange", kFactorRange);
    if (transfer.IsVersionSmallerOrEqual(7))
        emitterVelocityMode =
            TransferOld<bool>(transfer, "moveWithTransform") ? Velocity::kRigidbody : Velocity::kTransform;
    else
        TransferInRange(transfer, emitterVelocityMode, "emitterVelocityMode", Velocity::kCustom);
    transfer.Transfer(looping, "looping");
    transfer.Transfer(prewarm, "prewarm");
    transfer.Transfer(playOnAwake, "playOnAwake");
    transfer.Transfer(useUnscaledTime, "useUnscaledTime");
    transfer.Transfer(autoRandomSeed, "autoRandomSeed");
    transfer.Align();

    if (transfer.IsVersionSmallerOrEqual(1))
        startDelay.Reset(MinMaxCurve::kConstant, TransferOld<float>(transfer, "startDelay"));
    else
        TransferInRange(transfer, startDelay, "startDelay", kNotNegative);
    transfer.Align();

    if (transfer.IsVersionSmallerOrEqual(4))
        simulationSpace = TransferOld<bool>(transfer, "moveWithTransform") ? Space::kLocal : Space::kWorld;
    else
        TransferInRange(transfer, simulationSpace, "moveWithTransform", Space::kCustom);
    transfer.Align();
    transfer.Transfer(customSimulationSpace, "moveWithCustomTransform");
    if (transfer.IsVersionSmallerOrEqual(1))
        scalingMode = Scaling::kShape;
    else
        TransferInRange(transfer, scalingMode, "scalingMode", Scaling::kShape);

    // A seed that changes with each start is not stored.
    int32_t seed = autoRandomSeed ? 0 : int32_t(randomSeed);
    if (transfer.IsVersionSmallerOrEqual(3))
        seed = 0;
    transfer.Transfer(seed, "randomSeed");
    if constexpr (TransferFunction::kIsReading)
    {
        if (transfer.IsVersionSmallerOrEqual(3))
            autoRandomSeed = seed == 0;
        else if (autoRandomSeed)
            return;
        randomSeed = uint32_t(seed);
    }
}
IMPLEMENT_MODULE_TRANSFER(ParticleSystemMainSettings)
