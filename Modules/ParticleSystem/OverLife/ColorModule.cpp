#include "Modules/ParticleSystem/OverLife/ColorModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Runtime/Math/ColorLanes.h"

void ColorModule::Reset()
{
    enabled = false;
    gradient.Reset(MinMaxGradient::kGradient);
}

template <class TransferFunction>
void ColorModule::Transfer(TransferFunction& transfer)
{
    ParticleSystemModule::Transfer(transfer);
    transfer.Transfer(gradient, "gradient");
}
IMPLEMENT_MODULE_TRANSFER(ColorModule)

static constexpr uint32_t kRandomOffset = 0x591BC05C;

void ColorModule::UpdateColors(const ParticleBuffer& particles, ColorRGBA32* colors) const
{
    const MinMaxGradientEvaluator evaluate(gradient);
    for (size_t i = 0; i < particles.GetCount(); i += 4)
    {
        ColorRGBA32 factors[4];
        evaluate(GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kRandomOffset), factors);
        MultiplyColors4(factors, colors + i);
    }
}

ColorRGBA32 ColorModule::EvaluateColor(const ParticleRecord& particle, ColorRGBA32 color) const
{
    const float random = ParticleSeedRandom(particle.randomSeed, kRandomOffset);
    return MultiplyRoughly(gradient.Evaluate(particle.GetNormalizedAge(), random), color);
}
