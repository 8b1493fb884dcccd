#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Modules/ParticleSystem/Shape/MultiModeParameter.h"
#include "Modules/ParticleSystem/Shape/ShapeSource.h"
#include "Modules/ParticleSystem/Shape/ShapeTexture.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/XorshiftRandom.h"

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
    kSphereShell, ///< this and the other shells only in old files: shapes with a radiusThickness of 0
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

/// Where new particles start, and in which direction.
class ShapeModule final : public ParticleSystemModule
{
public:
    enum class Placement : int32_t
    {
        kVertex,
        kEdge,
        kTriangle
    };

    static constexpr SettingRange<float> kAngleRange = {0, 90};
    static constexpr SettingRange<float> kArcRange = {0, 360};
    static constexpr int32_t kLastClipChannel = 3;
    static constexpr int32_t kLastUVChannel = 7;

    static const char* GetTypeString() { return "ShapeModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    ShapeModule() { Reset(); }

    /// All but what the shape is taken from.
    void Reset() override;

    void ResetSeeds(uint32_t seed);

    /// Holds on to the mesh, the sprite or the texture from which new particles are taken, until ReleaseSource.
    void AcquireSource(const ParticleSystemRuntimeState& state, int32_t systemID);
    void ReleaseSource();
    /// The places that move along arcs, edges and meshes.
    void AdvanceMultiModePhases(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                                float step);
    /// Places the new particles, from `first` on, a multiple of 4, and turns them. `timing` tells how they lie in the
    /// step; `emitter` leads from the shape to the simulation space.
    void Emit(const ParticleSystemRuntimeState& state, const ParticleSystemEmissionState& timing,
              ParticleBuffer& particles, const Matrix4x4f& emitter, size_t first, uint64_t count,
              bool setsAxisOfRotation);

    /// How the shape is turned.
    Quaternionf GetRotation() const;
    /// Where particles may be that go between so far (x and y) in the direction in which they start. In the emitter's
    /// space.
    MinMaxAABB CalculateBounds(const Vector3f& emitterScale, Vector2f distances) const;

    /// Whether the emitter follows another object: the one that has the mesh or the sprite.
    bool FollowsRenderer() const
    {
        return enabled &&
               (type == ParticleShapeType::kMeshRenderer || type == ParticleShapeType::kSkinnedMeshRenderer ||
                type == ParticleShapeType::kSpriteRenderer);
    }

    ParticleShapeType type;
    MultiModeParameter radius; ///< or half the length of an edge
    float angle;               ///< of cones, in degrees
    float length;              ///< of cones
    float radiusThickness;     ///< 0: from the surface alone, 1: from the whole shape
    float donutRadius;
    Vector3f boxThickness;
    MultiModeParameter arc; ///< in degrees
    Vector3f position;
    Vector3f rotation; ///< in degrees
    Vector3f scale;

    Placement placementMode;
    int32_t meshMaterialIndex;
    float meshNormalOffset;
    bool useMeshMaterialIndex;
    bool useMeshColors;
    MultiModeParameter meshSpawn; ///< has no value
    PPtr<Mesh> mesh;
    PPtr<MeshRenderer> meshRenderer;
    PPtr<SkinnedMeshRenderer> skinnedMeshRenderer;
    PPtr<Sprite> sprite;
    PPtr<SpriteRenderer> spriteRenderer;

    PPtr<Texture2D> texture; ///< gives new particles their colour, or takes them away
    int32_t textureClipChannel;
    float textureClipThreshold;
    bool textureColorAffectsParticles;
    bool textureAlphaAffectsParticles;
    bool textureBilinearFiltering;
    int32_t textureUVChannel;

    float randomDirectionAmount;
    float sphericalDirectionAmount;
    float randomPositionAmount;
    bool alignToDirection;

    // While the system runs
    AABB sourceBounds = AABB::kZero; ///< of the mesh or the sprite
    XorshiftRandom4 random;
    MultiModePhase radiusPhase;
    MultiModePhase arcPhase;
    MultiModePhase meshSpawnPhase;
    uint32_t emittedCount; ///< on meshes and sprites
    ShapeTexture textureData;
    ShapeSource source;

private:
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);
};
