#include "Modules/ParticleSystem/Birth/InitialModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void InitialModule::Reset()
{
    enabled = true;
    for (MinMaxCurve* curve : {&startLifetime, &startSpeed})
        curve->Reset(MinMaxCurve::kConstant, 5);
    startColor.Reset(MinMaxGradient::kColor);
    for (MinMaxCurve* curve : {&startSize, &startSizeY, &startSizeZ})
        curve->Reset(MinMaxCurve::kConstant, 1);
    for (MinMaxCurve* curve : {&startRotationX, &startRotationY, &startRotation, &gravityModifier})
        curve->Reset(MinMaxCurve::kConstant, 0);
    randomizeRotationDirection = 0;
    gravitySource = ParticleGravitySource::k3D;
    maxNumParticles = 1000;
    customEmitterVelocity = Vector3f::kZero;
    size3D = rotation3D = false;
    emissionOverrides = {};
    legacyInheritVelocity = 0;
}

template <class TransferFunction>
void InitialModule::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    if (!enabled)
        enabled = true; // unless a file says otherwise
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, startLifetime, "startLifetime", kLifetimeRange);
    TransferInRange(transfer, startSpeed, "startSpeed", kSpeedRange);
    transfer.Transfer(startColor, "startColor");
    TransferInRange(transfer, startSize, "startSize", kSizeRange);
    TransferInRange(transfer, startSizeY, "startSizeY", kSizeRange);
    TransferInRange(transfer, startSizeZ, "startSizeZ", kSizeRange);
    TransferInRange(transfer, startRotationX, "startRotationX", kRotationRange);
    TransferInRange(transfer, startRotationY, "startRotationY", kRotationRange);
    TransferInRange(transfer, startRotation, "startRotation", kRotationRange);
    TransferInRange(transfer, randomizeRotationDirection, "randomizeRotationDirection", kFactorRange);
    TransferInRange(transfer, gravitySource, "gravitySource", ParticleGravitySource::k2D);
    TransferInRange(transfer, maxNumParticles, "maxNumParticles", kAnyCount);
    transfer.Transfer(customEmitterVelocity, "customEmitterVelocity");
    transfer.Transfer(size3D, "size3D");
    transfer.Transfer(rotation3D, "rotation3D");
    transfer.Align();
    if (transfer.IsVersionSmallerOrEqual(1))
        legacyInheritVelocity = TransferOld<float>(transfer, "inheritVelocity", legacyInheritVelocity);
    if (!transfer.IsVersionSmallerOrEqual(2))
        return TransferInRange(transfer, gravityModifier, "gravityModifier", kSpeedRange);
    const float modifier = TransferOld<float>(transfer, "gravityModifier", __builtin_nanf(""));
    if (modifier == modifier)
        gravityModifier.Reset(MinMaxCurve::kConstant, modifier);
}
IMPLEMENT_MODULE_TRANSFER(InitialModule)
