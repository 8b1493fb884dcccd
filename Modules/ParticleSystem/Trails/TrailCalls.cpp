#include "Modules/ParticleSystem/ModuleCalls.h"

static const ParticleInternalCalls s_Calls(
    []
    {
        using M = TrailModule;
        constexpr ParticleModuleCalls<M, true> kCalls(PARTICLE_SYSTEM "/TrailModule");
        kCalls.Bind<&M::enabled>("enabled");
        kCalls.Bind<&M::mode, M::Mode::kRibbon>("mode");
        kCalls.Bind<&M::ratio, kFactorRange>("ratio");
        kCalls.Bind<&M::lifetime, kFactorRange>("lifetime");
        kCalls.Bind<&M::minVertexDistance, kNotNegative>("minVertexDistance");
        kCalls.Bind<&M::textureMode, M::TextureMode::kStatic>("textureMode");
        kCalls.Bind<&M::textureScale>("textureScale");
        kCalls.Bind<&M::worldSpace>("worldSpace");
        kCalls.Bind<&M::dieWithParticles>("dieWithParticles");
        kCalls.Bind<&M::sizeAffectsWidth>("sizeAffectsWidth");
        kCalls.Bind<&M::sizeAffectsLifetime>("sizeAffectsLifetime");
        kCalls.Bind<&M::inheritParticleColor>("inheritParticleColor");
        kCalls.Bind<&M::colorOverLifetime>("colorOverLifetime");
        kCalls.Bind<&M::widthOverTrail, kNotNegative>("widthOverTrail");
        kCalls.Bind<&M::colorOverTrail>("colorOverTrail");
        kCalls.Bind<&M::generateLightingData>("generateLightingData");
        kCalls.Bind<&M::ribbonCount, M::kRibbonCountRange>("ribbonCount");
        kCalls.Bind<&M::shadowBias, kNotNegative>("shadowBias");
        kCalls.Bind<&M::splitSubEmitterRibbons>("splitSubEmitterRibbons");
        kCalls.Bind<&M::attachRibbonsToTransform>("attachRibbonsToTransform");
    });
