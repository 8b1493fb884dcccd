#include "Modules/ParticleSystem/Noise/NoiseModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void NoiseModule::Reset()
{
    enabled = separateAxes = remapEnabled = false;
    damping = true;
    frequency = 0.5f;
    octaves = 1;
    octaveMultiplier = 0.5f;
    octaveScale = 2;
    quality = Quality::k2D;
    scrollOffset = 0;
    for (MinMaxCurve* curve : {&strength, &strengthY, &strengthZ, &positionAmount})
        curve->Reset(MinMaxCurve::kConstant, 1);
    for (MinMaxCurve* curve : {&scrollSpeed, &rotationAmount, &sizeAmount})
        curve->Reset(MinMaxCurve::kConstant, 0);
    for (MinMaxCurve* curve : {&remap, &remapY, &remapZ})
        curve->Reset(MinMaxCurve::kCurve, 1, -1, 1);
}

template <class TransferFunction>
void NoiseModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, strength, "strength", kCurveRange);
    TransferInRange(transfer, strengthY, "strengthY", kCurveRange);
    TransferInRange(transfer, strengthZ, "strengthZ", kCurveRange);
    transfer.Transfer(separateAxes, "separateAxes");
    transfer.Align();
    TransferInRange(transfer, frequency, "frequency", kFrequencyRange);
    transfer.Transfer(damping, "damping");
    transfer.Align();
    TransferInRange(transfer, octaves, "octaves", kOctaveRange);
    TransferInRange(transfer, octaveMultiplier, "octaveMultiplier", kFactorRange);
    TransferInRange(transfer, octaveScale, "octaveScale", kOctaveScaleRange);
    TransferInRange(transfer, quality, "quality", Quality::k3D);
    TransferInRange(transfer, scrollSpeed, "scrollSpeed", kCurveRange);
    TransferInRange(transfer, remap, "remap", kCurveRange);
    TransferInRange(transfer, remapY, "remapY", kCurveRange);
    TransferInRange(transfer, remapZ, "remapZ", kCurveRange);
    transfer.Transfer(remapEnabled, "remapEnabled");
    transfer.Align();
    transfer.Transfer(positionAmount, "positionAmount");
    transfer.Transfer(rotationAmount, "rotationAmount");
    transfer.Transfer(sizeAmount, "sizeAmount");
}
IMPLEMENT_MODULE_TRANSFER(NoiseModule)
