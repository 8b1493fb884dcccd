#include "Modules/ParticleSystem/Events/LightsModule.h"

#include "Modules/ParticleSystem/ParticleBuffer.h"
#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Runtime/Lighting/Light.h"

LightsModule::LightsModule() = default;
LightsModule::~LightsModule() = default;

void LightsModule::Reset()
{
    ResetAllBut(light);
    ratioAccumulator = 0;
    templateLight = {};
}

void LightsModule::AcquireTemplateLight()
{
    const Light* const found = light;
    templateLight = SharedObjectRef<const SharedLightData>(found ? &found->GetData() : nullptr);
}

using M = LightsModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "LightsModule",
    Switch<M>(),
    Animated<&M::ratio, kFactorRange>{"ratio"},
    Setting<&M::light>{"light"},
    Animated<&M::randomDistribution>{"randomDistribution", "useRandomDistribution"},
    Animated<&M::useParticleColor>{"color", "useParticleColor", nullptr, "useParticleColor"},
    Animated<&M::sizeAffectsRange>{"range", "sizeAffectsRange", nullptr, "sizeAffectsRange"},
    Animated<&M::alphaAffectsIntensity>{"intensity", "alphaAffectsIntensity", nullptr, "alphaAffectsIntensity"},
    Animated<&M::rangeCurve, kNotNegative>{"rangeCurve", "range"},
    Animated<&M::intensityCurve, kNotNegative>{"intensityCurve", "intensity"},
    Setting<&M::maxLights, kAnyCount>{"maxLights"},
};
IMPLEMENT_PARTICLE_MODULE(LightsModule)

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
