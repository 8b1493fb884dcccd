#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Modules/ParticleSystem/Shape/MultiModeParameter.h"
#include "Modules/ParticleSystem/Shape/ShapeSource.h"
#include "Modules/ParticleSystem/Shape/ShapeTexture.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/XorshiftRandom.h"

class Matrix3x3f;
class Matrix4x4f;
class Mesh;
class MeshRenderer;
class ParticleBuffer;
class ParticleSystemMainSettings;
class SkinnedMeshRenderer;
class Sprite;
class SpriteRenderer;
class Texture2D;
struct ParticleSystemEmissionState;
struct ParticleSystemRuntimeState;

enum class ParticleShapeType : int32_t
{
    kSphere,
    kSphereShell, ///< the shells are only in old files: shapes with a radiusThickness of 0
    kHemisphere,
    kHemisphereShell,
    kConeBase,
    kBox,
    kMesh,
    kConeShell,
    kConeVolume,
    kConeVolumeShell,
    kCircle,
    kCircleEdge,
    kEdge,
    kMeshRenderer,
    kSkinnedMeshRenderer,
    kBoxShell,
    kBoxEdge,
    kDonut,
    kRectangle,
    kSprite,
    kSpriteRenderer
};

struct ShapeSettings
{
    enum class Placement : int32_t
    {
        kVertex,
        kEdge,
        kTriangle
    };

    static constexpr SettingRange<float> kAngleRange = {0, 90};
    static constexpr SettingRange<float> kArcRange = {0, 360};
    static constexpr SettingRange<int32_t> kClipChannelRange = {0, 3};
    static constexpr SettingRange<int32_t> kUVChannelRange = {0, 7};

    bool enabled = true;
    ParticleShapeType type = ParticleShapeType::kConeBase;
    MultiModeParameter radius{1}; ///< or half the length of an edge
    float angle = 25;             ///< of cones, in degrees
    float length = 5;             ///< of cones
    float radiusThickness = 1;    ///< 0: from the surface alone, 1: from the whole shape
    float donutRadius = 0.2F;
    Vector3f boxThickness = Vector3f::kZero;
    MultiModeParameter arc{360}; ///< in degrees
    Vector3f position = Vector3f::kZero;
    Vector3f rotation = Vector3f::kZero; ///< in degrees
    Vector3f scale = Vector3f::kOne;
    Placement placementMode = Placement::kVertex;
    int32_t meshMaterialIndex = 0;
    float meshNormalOffset = 0;
    bool useMeshMaterialIndex = false;
    bool useMeshColors = true;
    MultiModeParameter meshSpawn{0}; ///< its `value` isn't used
    PPtr<Mesh> mesh;
    PPtr<MeshRenderer> meshRenderer;
    PPtr<SkinnedMeshRenderer> skinnedMeshRenderer;
    PPtr<Sprite> sprite;
    PPtr<SpriteRenderer> spriteRenderer;
    PPtr<Texture2D> texture; ///< gives new particles their colour, or takes them away
    int32_t textureClipChannel = kClipChannelRange.max;
    float textureClipThreshold = 0;
    bool textureColorAffectsParticles = true;
    bool textureAlphaAffectsParticles = true;
    bool textureBilinearFiltering = false;
    int32_t textureUVChannel = 0;
    float randomDirectionAmount = 0;
    float sphericalDirectionAmount = 0;
    float randomPositionAmount = 0;
    bool alignToDirection = false;
};

/// Chooses the places at which new particles start, and their directions.
class ShapeModule final : public ParticleSystemModule<ShapeModule, ShapeSettings>
{
public:
    static const char* GetTypeString() { return "ShapeModule"; }
    static constexpr int16_t kVersion = 6;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    /// Resets all settings but the mesh, the sprite and the texture.
    void Reset();

    void ResetSeeds(uint32_t seed);

    /// Holds on to the mesh, the sprite or the texture from which new particles are taken, until ReleaseSource.
    void AcquireSource(const ParticleSystemRuntimeState& state, int32_t systemID);
    void ReleaseSource();
    /// Moves the places on along arcs, edges and meshes.
    void AdvanceMultiModePhases(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                                float step);
    /// Places the new particles, from `first` on, a multiple of 4, and turns them. `timing` tells how they lie in the
    /// step; `emitter` leads from the shape to the simulation space.
    void Emit(const ParticleSystemRuntimeState& state, const ParticleSystemEmissionState& timing,
              ParticleBuffer& particles, const Matrix4x4f& emitter, size_t first, uint64_t count,
              bool setsAxisOfRotation);

    /// The rotation of the shape.
    Quaternionf GetRotation() const;
    /// The box in which particles may be, in the emitter's space. They go as far as `distances` says, from x to y, in
    /// the direction in which they start.
    MinMaxAABB CalculateBounds(const Matrix3x3f& emitterScale, Vector2f distances) const;

    /// Whether the emitter follows another object: the one that has the mesh or the sprite.
    bool FollowsRenderer() const
    {
        return enabled &&
               (type == ParticleShapeType::kMeshRenderer || type == ParticleShapeType::kSkinnedMeshRenderer ||
                type == ParticleShapeType::kSpriteRenderer);
    }

    // These are only used while the system runs.
    AABB sourceBounds = AABB::kZero; ///< of the mesh or the sprite
    XorshiftRandom4 random;
    MultiModePhase radiusPhase;
    MultiModePhase arcPhase;
    MultiModePhase meshSpawnPhase;
    uint32_t emittedCount = 0; ///< how many particles have come from meshes and sprites
    ShapeTexture textureData;
    ShapeSource source;
};
