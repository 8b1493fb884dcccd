#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"

class Mesh;

enum class ParticleRenderMode : uint16_t
{
    kBillboard,
    kStretch,
    kHorizontalBillboard,
    kVerticalBillboard,
    kMesh,
    kNone ///< trails alone
};

/// What particles face, or are turned with.
enum class ParticleRenderAlignment : int32_t
{
    kView,
    kWorld,
    kLocal,
    kFacing,
    kVelocity
};

/// What a vertex of a particle can hold. ParticleVertexLayout.h tells how large each is.
enum ParticleVertexStream : uint8_t
{
    kParticlePosition = 0,
    kParticleNormal = 1,
    kParticleColor = 3,
    kParticleUV = 4,
    kParticleVertexStreamCount = 49
};

struct ParticleRendererSettings
{
    static constexpr int kMaxMeshes = 4;

    ParticleRenderMode renderMode = ParticleRenderMode::kBillboard;
    uint8_t meshDistribution = 0; ///< 0: all meshes alike, 1: by their weightings
    uint8_t sortMode = 0;
    float minParticleSize = 0; ///< as parts of the screen
    float maxParticleSize = 0.5f;
    float cameraVelocityScale = 0; ///< how much a velocity stretches particles
    float velocityScale = 0;
    float lengthScale = 2;
    float sortingFudge = 0;
    float normalDirection = 1;
    float shadowBias = 0;
    ParticleRenderAlignment alignment = ParticleRenderAlignment::kView;
    Vector3f pivot = Vector3f::kZero;
    Vector3f flip = Vector3f::kZero; ///< the part of the particles that are mirrored
    bool useCustomVertexStreams = false;
    bool enableGPUInstancing = true;
    bool applyActiveColorSpace = true;
    bool allowRoll = true;
    bool freeformStretching = false;
    bool rotateWithStretchDirection = true;
    dynamic_array<uint8_t> vertexStreams{{kParticlePosition, kParticleNormal, kParticleColor, kParticleUV}};
    PPtr<Mesh> meshes[kMaxMeshes];
    float meshWeightings[kMaxMeshes] = {1, 1, 1, 1};
    SpriteMaskInteraction maskInteraction = kSpriteIgnoresMasks;
};

/// Draws the particles of the ParticleSystem beside it.
class ParticleSystemRenderer final : public Renderer
{
    DECLARE_NATIVE_CLASS(ParticleSystemRenderer, Renderer, 199)
    DECLARE_OBJECT_TRANSFER()

public:
    ParticleSystemRenderer(MemLabelId label, ObjectCreationMode mode) : Renderer(label, mode, kRendererParticleSystem)
    {
    }

    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;

    /// The system says when there is something to draw, and that it may be somewhere else.
    void SetRenderable(bool renderable);

    const ParticleRendererSettings& GetSettings() const { return m_Settings; }
    /// Around all meshes that are drawn. Empty without any.
    const MinMaxAABB& GetMeshBounds() const { return m_MeshBounds; }
    // Whether the vertices hold what the noise module did to position and rotation, or to the size.
    bool WantsNoiseGroupA() const { return m_WantsNoiseGroupA; }
    bool WantsNoiseGroupB() const { return m_WantsNoiseGroupB; }

protected:
    ~ParticleSystemRenderer() override = default;

private:
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    ParticleRendererSettings m_Settings;
    MinMaxAABB m_MeshBounds;
    bool m_WantsNoiseGroupA = false;
    bool m_WantsNoiseGroupB = false;
};
