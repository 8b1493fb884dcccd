#include "Modules/ParticleSystem/Shape/ShapeModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteRenderer.h"

void ShapeModule::Reset()
{
    enabled = true;
    type = ParticleShapeType::kConeBase;
    radius.Reset(1);
    angle = 25;
    length = 5;
    radiusThickness = 1;
    donutRadius = 0.2f;
    boxThickness = position = rotation = Vector3f::kZero;
    arc.Reset(360);
    scale = Vector3f::kOne;

    placementMode = Placement::kVertex;
    meshMaterialIndex = 0;
    meshNormalOffset = 0;
    useMeshMaterialIndex = false;
    useMeshColors = true;
    meshSpawn.Reset(0);

    textureClipChannel = kLastClipChannel;
    textureClipThreshold = 0;
    textureColorAffectsParticles = textureAlphaAffectsParticles = true;
    textureBilinearFiltering = false;
    textureUVChannel = 0;

    randomDirectionAmount = sphericalDirectionAmount = randomPositionAmount = 0;
    alignToDirection = false;

    radiusPhase = arcPhase = meshSpawnPhase = {};
    emittedCount = 0;
}

void ShapeModule::ResetSeeds(uint32_t seed)
{
    random.SetSeed(seed);
    radiusPhase = arcPhase = meshSpawnPhase = {};
    emittedCount = 0;
}

namespace
{
constexpr SettingRange<float> kAnyValue = {-__builtin_inff(), __builtin_inff()};

template <bool kHasValue>
struct StoredParameter
{
    static const char* GetTypeString() { return "MultiModeParameter"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        if constexpr (kHasValue)
            TransferInRange(transfer, parameter.value, "value", valueRange);
        TransferInRange(transfer, parameter.mode, "mode", MultiModeParameter::Mode::kEvenSpread);
        TransferInRange(transfer, parameter.spread, "spread", kFactorRange);
        transfer.Transfer(parameter.speed, "speed");
    }

    MultiModeParameter& parameter;
    SettingRange<float> valueRange = kAnyValue;
};

template <class TransferFunction>
void TransferParameter(TransferFunction& transfer, MultiModeParameter& parameter, const char* name,
                       const SettingRange<float>& valueRange)
{
    StoredParameter<true> stored{parameter, valueRange};
    transfer.Transfer(stored, name);
    valueRange.Limit(parameter.value);
}
} // namespace

template <class TransferFunction>
void ShapeModule::ReadOldLayout(TransferFunction& transfer)
{
    using Type = ParticleShapeType;
    if (transfer.IsVersionSmallerOrEqual(4))
    {
        if (type == Type::kMesh || type == Type::kMeshRenderer || type == Type::kSkinnedMeshRenderer)
            scale = Vector3f::kOne * TransferOld<float>(transfer, "m_MeshScale", 1);
        else if (type == Type::kBox || type == Type::kBoxShell || type == Type::kBoxEdge)
            scale = {TransferOld<float>(transfer, "boxX", 1), TransferOld<float>(transfer, "boxY", 1),
                     TransferOld<float>(transfer, "boxZ", 1)};
        else if (type == Type::kSphereShell || type == Type::kHemisphereShell || type == Type::kConeShell ||
                 type == Type::kConeVolumeShell || type == Type::kCircleEdge)
        {
            type = type == Type::kConeShell ? Type::kConeBase : Type(int32_t(type) - 1);
            radiusThickness = 0;
        }
    }
    if (transfer.IsVersionSmallerOrEqual(3))
    {
        radius.Reset(TransferOld<float>(transfer, "radius", 1));
        kPositive.Limit(radius.value);
        arc.Reset(TransferOld<float>(transfer, "arc", 360));
        kArcRange.Limit(arc.value);
    }
    if (type == Type::kSphere || type == Type::kHemisphere)
        arc.Reset(360);
    if (transfer.IsVersionSmallerOrEqual(2))
        randomDirectionAmount = TransferOld<bool>(transfer, "randomDirection");
}

template <class TransferFunction>
void ShapeModule::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(6);
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, type, "type", ParticleShapeType::kSpriteRenderer);
    TransferInRange(transfer, angle, "angle", kAngleRange);
    TransferInRange(transfer, length, "length", kNotNegative);
    transfer.Transfer(boxThickness, "boxThickness");
    for (int i = 0; i < 3; ++i)
        kFactorRange.Limit(boxThickness[i]);
    TransferInRange(transfer, radiusThickness, "radiusThickness", kFactorRange);
    TransferInRange(transfer, donutRadius, "donutRadius", kPositive);
    transfer.Transfer(position, "m_Position");
    transfer.Transfer(rotation, "m_Rotation");
    transfer.Transfer(scale, "m_Scale");

    TransferInRange(transfer, placementMode, "placementMode", Placement::kTriangle);
    TransferInRange(transfer, meshMaterialIndex, "m_MeshMaterialIndex", kAnyCount);
    transfer.Transfer(meshNormalOffset, "m_MeshNormalOffset");
    StoredParameter<false> storedSpawn{meshSpawn};
    transfer.Transfer(storedSpawn, "m_MeshSpawn");
    transfer.Transfer(mesh, "m_Mesh");
    transfer.Transfer(meshRenderer, "m_MeshRenderer");
    transfer.Transfer(skinnedMeshRenderer, "m_SkinnedMeshRenderer");
    transfer.Transfer(sprite, "m_Sprite");
    transfer.Transfer(spriteRenderer, "m_SpriteRenderer");
    transfer.Transfer(useMeshMaterialIndex, "m_UseMeshMaterialIndex");
    transfer.Transfer(useMeshColors, "m_UseMeshColors");
    transfer.Transfer(alignToDirection, "alignToDirection");
    transfer.Align();

    transfer.Transfer(texture, "m_Texture");
    TransferInRange(transfer, textureClipChannel, "m_TextureClipChannel", {0, kLastClipChannel});
    TransferInRange(transfer, textureClipThreshold, "m_TextureClipThreshold", kFactorRange);
    TransferInRange(transfer, textureUVChannel, "m_TextureUVChannel", {0, kLastUVChannel});
    transfer.Transfer(textureColorAffectsParticles, "m_TextureColorAffectsParticles");
    transfer.Transfer(textureAlphaAffectsParticles, "m_TextureAlphaAffectsParticles");
    transfer.Transfer(textureBilinearFiltering, "m_TextureBilinearFiltering");
    transfer.Align();

    TransferInRange(transfer, randomDirectionAmount, "randomDirectionAmount", kFactorRange);
    TransferInRange(transfer, sphericalDirectionAmount, "sphericalDirectionAmount", kFactorRange);
    TransferInRange(transfer, randomPositionAmount, "randomPositionAmount", kNotNegative);
    if (!transfer.IsVersionSmallerOrEqual(3))
    {
        TransferParameter(transfer, radius, "radius", kPositive);
        TransferParameter(transfer, arc, "arc", kArcRange);
    }
    if (transfer.IsVersionSmallerOrEqual(5))
        ReadOldLayout(transfer);
}
IMPLEMENT_MODULE_TRANSFER(ShapeModule)
