#include "Modules/ParticleSystem/Trails/TrailModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"

void TrailModule::Reset()
{
    ParticleSystemModule::Reset();
    arePointsMoved = false;
    trailClock = 0;
}

using M = TrailModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "TrailModule",
    Switch<M>(),
    Setting<&M::mode, M::Mode::kRibbon>{"mode"},
    Animated<&M::ratio, kFactorRange>{"ratio"},
    Animated<&M::lifetime, kFactorRange>{"lifetime"},
    Animated<&M::minVertexDistance, kNotNegative>{"minVertexDistance"},
    Setting<&M::textureMode, M::TextureMode::kStatic>{"textureMode"},
    Animated<&M::textureScale>{"textureScale"},
    Setting<&M::ribbonCount, M::kRibbonCountRange>{"ribbonCount"},
    Animated<&M::shadowBias, kNotNegative>{"shadowBias"},
    Setting<&M::worldSpace>{"worldSpace"},
    Animated<&M::dieWithParticles>{"dieWithParticles"},
    Animated<&M::sizeAffectsWidth>{"sizeAffectsWidth"},
    Animated<&M::sizeAffectsLifetime>{"sizeAffectsLifetime"},
    Animated<&M::inheritParticleColor>{"inheritParticleColor"},
    Setting<&M::generateLightingData>{"generateLightingData"},
    Setting<&M::splitSubEmitterRibbons>{"splitSubEmitterRibbons"},
    Setting<&M::attachRibbonsToTransform>{"attachRibbonsToTransform"},
    Align(),
    Animated<&M::colorOverLifetime>{"colorOverLifetime"},
    Animated<&M::widthOverTrail, kNotNegative>{"widthOverTrail"},
    Animated<&M::colorOverTrail>{"colorOverTrail"},
};
IMPLEMENT_PARTICLE_MODULE(TrailModule)
