#include "Modules/ParticleSystem/Events/LightsModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleBuffer.h"
#include "Runtime/Lighting/Light.h"

LightsModule::LightsModule()
{
    Reset();
}

LightsModule::~LightsModule() = default;

void LightsModule::Reset()
{
    enabled = false;
    ratio = 0;
    randomDistribution = useParticleColor = sizeAffectsRange = alphaAffectsIntensity = true;
    rangeCurve.Reset(MinMaxCurve::kConstant, 1);
    intensityCurve.Reset(MinMaxCurve::kConstant, 1);
    maxLights = 20;
    ratioAccumulator = 0;
    templateLight = {};
}

void LightsModule::AcquireTemplateLight()
{
    const Light* const found = light;
    templateLight = SharedObjectRef<const SharedLightData>(found ? &found->GetData() : nullptr);
}

template <class TransferFunction>
void LightsModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, ratio, "ratio", kFactorRange);
    transfer.Transfer(light, "light");
    transfer.Transfer(randomDistribution, "randomDistribution");
    transfer.Transfer(useParticleColor, "color");
    transfer.Transfer(sizeAffectsRange, "range");
    transfer.Transfer(alphaAffectsIntensity, "intensity");
    TransferInRange(transfer, rangeCurve, "rangeCurve", kNotNegative);
    TransferInRange(transfer, intensityCurve, "intensityCurve", kNotNegative);
    TransferInRange(transfer, maxLights, "maxLights", kAnyCount);
}
IMPLEMENT_MODULE_TRANSFER(LightsModule)

void LightsModule::SelectParticles(ParticleBuffer& particles, size_t first, size_t count)
{
    if (!particles.hasLightFlags)
        return;
    for (size_t i = first; i < first + count; ++i)
    {
        bool isChosen;
        if (randomDistribution)
            isChosen = ratio != 0 && ratio >= random.GetFloat();
        else
        {
            ratioAccumulator += ratio;
            isChosen = ratioAccumulator >= 1;
            ratioAccumulator -= float(isChosen);
        }
        particles.lightFlags.Set(i, isChosen);
    }
}
