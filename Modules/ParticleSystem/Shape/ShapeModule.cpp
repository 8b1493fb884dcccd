/*
 * Lists the settings of the shape module for files, scripts and animation, and turns older file
 * layouts into the present one. The kSettings table pairs fields with their names and, where they
 * have one, a range; a Parameter row stands for a whole MultiModeParameter and spreads it over its
 * parts. ReadOldLayout works on fields that are already read, `type` above all. The two reset
 * functions also set back what the module counts while it runs, which is no setting.
 */
#include "Modules/ParticleSystem/Shape/ShapeModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteRenderer.h"

void ShapeModule::Reset()
{
    ResetAllBut(mesh, meshRenderer, skinnedMeshRenderer, sprite, spriteRenderer, texture);
    // These lie outside ShapeSettings, so they are cleared by hand. The random generator is left
    // as it is.
    radiusPhase = arcPhase = meshSpawnPhase = {};
    emittedCount = 0;
}

void ShapeModule::ResetSeeds(uint32_t seed)
{
    random.SetSeed(seed);
    // The seed alone doesn't fix the places: the phases and the count carry over from step to
    // step, so they have to start again with it.
    radiusPhase = arcPhase = meshSpawnPhase = {};
    emittedCount = 0;
}

// The steps go from newer to older layouts and add up: a file of version 2 passes through all of
// them, one of version 4 only through the first and the arc rule for spheres.
template <class TransferFunction>
void ShapeModule::ReadOldLayout(TransferFunction& transfer)
{
    using Type = ParticleShapeType;
    if (transfer.IsVersionSmallerOrEqual(4))
    {
        // One number for meshes becomes an even scale, and the three sides of a box become its
        // scale. Box shells and edges keep their types, unlike the shells below.
        if (type == Type::kMesh || type == Type::kMeshRenderer || type == Type::kSkinnedMeshRenderer)
            scale = Vector3f::kOne * TransferOld<float>(transfer, "m_MeshScale", 1);
        else if (type == Type::kBox || type == Type::kBoxShell || type == Type::kBoxEdge)
            scale = {TransferOld<float>(transfer, "boxX", 1), TransferOld<float>(transfer, "boxY", 1),
                     TransferOld<float>(transfer, "boxZ", 1)};
        else if (type == Type::kSphereShell || type == Type::kHemisphereShell || type == Type::kConeShell ||
                 type == Type::kConeVolumeShell || type == Type::kCircleEdge)
        {
            // These shells come right after their full shape in the enum, so kCircleEdge (11)
            // becomes kCircle (10). kConeShell (7) follows kMesh instead and has to be named.
            type = type == Type::kConeShell ? Type::kConeBase : Type(int32_t(type) - 1);
            radiusThickness = 0;
        }
    }
    if (transfer.IsVersionSmallerOrEqual(3))
    {
        // Radius and arc were single numbers here. They are limited by the same ranges as in their
        // rows of kSettings.
        radius.Reset(TransferOld<float>(transfer, "radius", 1));
        kPositive.Limit(radius.value);
        arc.Reset(TransferOld<float>(transfer, "arc", 360));
        kArcRange.Limit(arc.value);
    }
    // This holds for any version. It has to follow both steps above: the first turns kSphereShell
    // into kSphere, and the second could still put another arc in place.
    if (type == Type::kSphere || type == Type::kHemisphere)
        arc.Reset(360);
    if (transfer.IsVersionSmallerOrEqual(2))
        randomDirectionAmount = TransferOld<bool>(transfer, "randomDirection");
}

namespace
{
using M = ShapeModule;
using P = MultiModeParameter;

// Holds a reference and no copy, so what is read through it lands in the module at once. It must
// not outlive the parameter.
template <auto kRange>
struct StoredParameter
{
    static const char* GetTypeString() { return "MultiModeParameter"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        if constexpr (kHasValue)
            TransferSetting<kRange>(transfer, parameter.value, "value");
        TransferSetting<P::Mode::kEvenSpread>(transfer, parameter.mode, "mode");
        TransferSetting<kFactorRange>(transfer, parameter.spread, "spread");
        transfer.Transfer(parameter.speed, "speed");
    }

    static constexpr bool kHasValue = !std::is_same_v<decltype(kRange), const AnyValue>;
    P& parameter;
};

/// A row for a parameter with all its parts. Without a range, files and scripts don't have its value.
template <P ShapeSettings::*kParameter, auto kRange = AnyValue{}>
struct Parameter
{
    // Goes through two member pointers, first to the parameter and then to its part, so that a
    // nested field can be bound like one that lies directly in the settings.
    template <auto kPart>
    static constexpr auto kField = [](ShapeSettings& shape) -> auto&
    {
        return shape.*kParameter.*kPart;
    };

    template <class TransferFunction>
    void Transfer(M& module, TransferFunction& transfer) const
    {
        StoredParameter<kRange> stored{module.*kParameter};
        transfer.Transfer(stored, name);
    }
    void BindCalls(const ParticleModuleCalls<M>& calls) const
    {
        // The script names are built from this: "arc" gives "arcMode", "arcSpread" and "arcSpeed".
        // Each joined string lives only until its Bind returns.
        const core::string prefix = scriptName;
        if constexpr (StoredParameter<kRange>::kHasValue)
            calls.Bind<kField<&P::value>, kRange>(scriptName);
        calls.Bind<kField<&P::mode>, P::Mode::kEvenSpread>((prefix + "Mode").c_str());
        calls.Bind<kField<&P::spread>, kFactorRange>((prefix + "Spread").c_str());
        calls.Bind<kField<&P::speed>>((prefix + "Speed").c_str());
    }
    template <class Clips>
    void AddAnimated(const Clips& clips) const
    {
        // The mode is left out, so clips can't change it. The value is added here without asking
        // kHasValue.
        const auto parts = clips.template For<kParameter>(name);
        parts.template Add<&P::value, kRange>("value");
        parts.template Add<&P::spread, kFactorRange>("spread");
        parts.template Add<&P::speed>("speed");
    }

    // Used for files and for animation clips, so a change breaks both.
    const char* name;
    const char* scriptName;
};
} // namespace

// Rows for enums name the last enumerator where others give a range, so a shape type added after
// kSpriteRenderer has to take its place here. The bools stand in two runs, each closed by Align().
// The rows for radius and arc must keep the ranges that ReadOldLayout uses.
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "ShapeModule",
    Switch<M>(),
    Setting<&M::type, ParticleShapeType::kSpriteRenderer>{"type", "shapeType"},
    Animated<&M::angle, M::kAngleRange>{"angle"},
    Animated<&M::length, kNotNegative>{"length"},
    Animated<&M::boxThickness, kFactorRange>{"boxThickness"},
    Animated<&M::radiusThickness, kFactorRange>{"radiusThickness"},
    Setting<&M::donutRadius, kPositive>{"donutRadius"},
    Animated<&M::position>{"m_Position", "position"},
    Animated<&M::rotation>{"m_Rotation", "rotation"},
    Animated<&M::scale>{"m_Scale", "scale"},
    Setting<&M::placementMode, M::Placement::kTriangle>{"placementMode", "meshShapeType"},
    Animated<&M::meshMaterialIndex, kAnyCount>{"m_MeshMaterialIndex", "meshMaterialIndex"},
    Animated<&M::meshNormalOffset>{"m_MeshNormalOffset", "normalOffset"},
    Parameter<&M::meshSpawn>{"m_MeshSpawn", "meshSpawn"},
    Setting<&M::mesh>{"m_Mesh", "mesh"},
    Setting<&M::meshRenderer>{"m_MeshRenderer", "meshRenderer"},
    Setting<&M::skinnedMeshRenderer>{"m_SkinnedMeshRenderer", "skinnedMeshRenderer"},
    Setting<&M::sprite>{"m_Sprite", "sprite"},
    Setting<&M::spriteRenderer>{"m_SpriteRenderer", "spriteRenderer"},
    Animated<&M::useMeshMaterialIndex>{"m_UseMeshMaterialIndex", "useMeshMaterialIndex"},
    Animated<&M::useMeshColors>{"m_UseMeshColors", "useMeshColors"},
    Animated<&M::alignToDirection>{"alignToDirection"},
    Align(),
    Stored<&M::texture>{"m_Texture"},
    Setting<&M::textureClipChannel, M::kClipChannelRange, M::kClipChannelRange.max>{"m_TextureClipChannel",
                                                                                    "textureClipChannel"},
    Animated<&M::textureClipThreshold, kFactorRange>{"m_TextureClipThreshold", "textureClipThreshold"},
    Setting<&M::textureUVChannel, M::kUVChannelRange>{"m_TextureUVChannel", "textureUVChannel"},
    Setting<&M::textureColorAffectsParticles>{"m_TextureColorAffectsParticles", "textureColorAffectsParticles"},
    Setting<&M::textureAlphaAffectsParticles>{"m_TextureAlphaAffectsParticles", "textureAlphaAffectsParticles"},
    Setting<&M::textureBilinearFiltering>{"m_TextureBilinearFiltering", "textureBilinearFiltering"},
    Align(),
    Animated<&M::randomDirectionAmount, kFactorRange>{"randomDirectionAmount"},
    Animated<&M::sphericalDirectionAmount, kFactorRange>{"sphericalDirectionAmount"},
    Animated<&M::randomPositionAmount, kNotNegative>{"randomPositionAmount"},
    Parameter<&M::radius, kPositive>{"radius", "radius"},
    Parameter<&M::arc, M::kArcRange>{"arc", "arc"},
};
IMPLEMENT_PARTICLE_MODULE(ShapeModule)
