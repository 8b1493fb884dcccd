#include "Modules/ParticleSystem/Trails/TrailModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void TrailModule::Reset()
{
    enabled = false;
    mode = Mode::kPerParticle;
    ratio = 1;
    lifetime.Reset(MinMaxCurve::kConstant, 1);
    minVertexDistance = 0.2f;
    textureMode = TextureMode::kStretch;
    textureScale = {1, 1};
    ribbonCount = 1;
    shadowBias = 0.5f;
    worldSpace = sizeAffectsLifetime = generateLightingData = splitSubEmitterRibbons = attachRibbonsToTransform = false;
    dieWithParticles = sizeAffectsWidth = inheritParticleColor = true;
    colorOverLifetime.Reset(MinMaxGradient::kColor);
    widthOverTrail.Reset(MinMaxCurve::kConstant, 1);
    colorOverTrail.Reset(MinMaxGradient::kColor);
    arePointsMoved = false;
    trailClock = 0;
}

template <class TransferFunction>
void TrailModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, mode, "mode", Mode::kRibbon);
    TransferInRange(transfer, ratio, "ratio", kFactorRange);
    TransferInRange(transfer, lifetime, "lifetime", kFactorRange);
    TransferInRange(transfer, minVertexDistance, "minVertexDistance", kNotNegative);
    TransferInRange(transfer, textureMode, "textureMode", TextureMode::kStatic);
    transfer.Transfer(textureScale, "textureScale");
    TransferInRange(transfer, ribbonCount, "ribbonCount", kRibbonCountRange);
    TransferInRange(transfer, shadowBias, "shadowBias", kNotNegative);
    transfer.Transfer(worldSpace, "worldSpace");
    transfer.Transfer(dieWithParticles, "dieWithParticles");
    transfer.Transfer(sizeAffectsWidth, "sizeAffectsWidth");
    transfer.Transfer(sizeAffectsLifetime, "sizeAffectsLifetime");
    transfer.Transfer(inheritParticleColor, "inheritParticleColor");
    transfer.Transfer(generateLightingData, "generateLightingData");
    transfer.Transfer(splitSubEmitterRibbons, "splitSubEmitterRibbons");
    transfer.Transfer(attachRibbonsToTransform, "attachRibbonsToTransform");
    transfer.Align();
    transfer.Transfer(colorOverLifetime, "colorOverLifetime");
    TransferInRange(transfer, widthOverTrail, "widthOverTrail", kNotNegative);
    transfer.Transfer(colorOverTrail, "colorOverTrail");
}
IMPLEMENT_MODULE_TRANSFER(TrailModule)
