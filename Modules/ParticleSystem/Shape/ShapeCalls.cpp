#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteRenderer.h"

/// A field of one of the module's parameters.
template <MultiModeParameter ShapeModule::*kParameter, auto kField>
static constexpr auto kPartOf = [](ShapeModule& module) -> auto&
{
    return module.*kParameter.*kField;
};

template <MultiModeParameter ShapeModule::*kParameter, class Calls>
static void BindParameter(const Calls& calls, const core::string& name)
{
    constexpr auto kLastMode = MultiModeParameter::Mode::kEvenSpread;
    calls.template Bind<kPartOf<kParameter, &MultiModeParameter::mode>, kLastMode>((name + "Mode").c_str());
    calls.template Bind<kPartOf<kParameter, &MultiModeParameter::spread>, kFactorRange>((name + "Spread").c_str());
    calls.template Bind<kPartOf<kParameter, &MultiModeParameter::speed>>((name + "Speed").c_str());
}

static const ParticleInternalCalls s_Calls(
    []
    {
        using M = ShapeModule;
        constexpr ParticleModuleCalls<M> kCalls(PARTICLE_SYSTEM "/ShapeModule");
        kCalls.Bind<&M::enabled>("enabled");
        kCalls.Bind<&M::type, ParticleShapeType::kSpriteRenderer>("shapeType");
        kCalls.Bind<&M::randomDirectionAmount, kFactorRange>("randomDirectionAmount");
        kCalls.Bind<&M::sphericalDirectionAmount, kFactorRange>("sphericalDirectionAmount");
        kCalls.Bind<&M::randomPositionAmount, kNotNegative>("randomPositionAmount");
        kCalls.Bind<&M::alignToDirection>("alignToDirection");
        kCalls.Bind<kPartOf<&M::radius, &MultiModeParameter::value>, kPositive>("radius");
        BindParameter<&M::radius>(kCalls, "radius");
        kCalls.Bind<&M::radiusThickness, kFactorRange>("radiusThickness");
        kCalls.Bind<&M::angle, M::kAngleRange>("angle");
        kCalls.Bind<&M::length, kNotNegative>("length");
        kCalls.Bind<&M::boxThickness, kFactorRange>("boxThickness");
        kCalls.Bind<kPartOf<&M::arc, &MultiModeParameter::value>, M::kArcRange>("arc");
        BindParameter<&M::arc>(kCalls, "arc");
        kCalls.Bind<&M::donutRadius, kPositive>("donutRadius");
        kCalls.Bind<&M::position>("position");
        kCalls.Bind<&M::rotation>("rotation");
        kCalls.Bind<&M::scale>("scale");

        kCalls.Bind<&M::placementMode, M::Placement::kTriangle>("meshShapeType");
        kCalls.Bind<&M::mesh>("mesh");
        kCalls.Bind<&M::meshRenderer>("meshRenderer");
        kCalls.Bind<&M::skinnedMeshRenderer>("skinnedMeshRenderer");
        kCalls.Bind<&M::sprite>("sprite");
        kCalls.Bind<&M::spriteRenderer>("spriteRenderer");
        kCalls.Bind<&M::useMeshMaterialIndex>("useMeshMaterialIndex");
        kCalls.Bind<&M::meshMaterialIndex, kAnyCount>("meshMaterialIndex");
        kCalls.Bind<&M::useMeshColors>("useMeshColors");
        kCalls.Bind<&M::meshNormalOffset>("normalOffset");
        BindParameter<&M::meshSpawn>(kCalls, "meshSpawn");

        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         return system ? system->GetModules().shape.texture : PPtr<Texture2D>();
                     },
                     [](const LiveParticleModuleStruct& module, PPtr<Texture2D> texture)
                     {
                         ShapeModule& shape = module->GetModules().shape;
                         ChangeParticleSystem(*module,
                                              [&]
                                              {
                                                  shape.texture = texture;
                                                  shape.textureData = {}; // its pixels may be others by now
                                              });
                     }>(PARTICLE_SYSTEM "/ShapeModule", "texture");
        constexpr SettingRange<int32_t> kClipChannels = {0, M::kLastClipChannel}, kUVChannels = {0, M::kLastUVChannel};
        kCalls.Bind<&M::textureClipChannel, kClipChannels, M::kLastClipChannel>("textureClipChannel");
        kCalls.Bind<&M::textureClipThreshold, kFactorRange>("textureClipThreshold");
        kCalls.Bind<&M::textureColorAffectsParticles>("textureColorAffectsParticles");
        kCalls.Bind<&M::textureAlphaAffectsParticles>("textureAlphaAffectsParticles");
        kCalls.Bind<&M::textureBilinearFiltering>("textureBilinearFiltering");
        kCalls.Bind<&M::textureUVChannel, kUVChannels>("textureUVChannel");
    });
