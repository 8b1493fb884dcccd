#pragma once

#include "Modules/ParticleSystem/Geometry/ParticleVertexLayout.h"
#include "Modules/ParticleSystem/Renderer/ParticleDrawData.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/ViewGeometryBuffers.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"

class Camera;
class Mesh;
class ParticleInstances;
class ParticleMesh;
class ParticleSystem;
struct CullingViewInfo;
struct ParticleSystemGeometryJob;
struct ParticleMeshChoice;
struct ParticleMeshSet;

enum class ParticleRenderMode : uint16_t
{
    kBillboard,
    kStretch,
    kHorizontalBillboard,
    kVerticalBillboard,
    kMesh,
    kNone ///< trails alone
};

/// The directions that particles can face, or turn with.
enum class ParticleRenderAlignment : int32_t
{
    kView,
    kWorld,
    kLocal,
    kFacing,
    kVelocity
};

enum class ParticleSortMode : uint8_t
{
    kNone,
    kByDistance, ///< the farthest first. The modes below draw last what they name
    kOldestInFront,
    kYoungestInFront,
    kByDepth
};

/// The settings for how particles look, besides their own values. Geometry jobs have copies.
struct ParticleLook
{
    ParticleRenderMode renderMode = ParticleRenderMode::kBillboard;
    ParticleSortMode sortMode = ParticleSortMode::kNone;
    float minParticleSize = 0; ///< as parts of the screen
    float maxParticleSize = 0.5F;
    float cameraVelocityScale = 0; ///< how much a velocity stretches particles
    float velocityScale = 0;
    float lengthScale = 2;
    float normalDirection = 1; ///< 0: away from the particle's centre, 1: towards the viewer
    float shadowBias = 0;
    ParticleRenderAlignment alignment = ParticleRenderAlignment::kView;
    Vector3f pivot = Vector3f::kZero; ///< in sizes
    Vector3f flip = Vector3f::kZero;  ///< the part of the particles that are mirrored
    bool applyActiveColorSpace = true;
    bool allowRoll = true;
    bool freeformStretching = false;
    bool rotateWithStretchDirection = true;
};

struct ParticleRendererSettings : ParticleLook
{
    static constexpr int kMaxMeshes = 4;

    uint8_t meshDistribution = 0; ///< 0: all meshes alike, 1: by their weightings
    float sortingFudge = 0;
    bool useCustomVertexStreams = false;
    bool enableGPUInstancing = true;
    dynamic_array<uint8_t> vertexStreams{{kStreamPosition, kStreamNormal, kStreamColor, kStreamUV}};
    PPtr<Mesh> meshes[kMaxMeshes];
    float meshWeightings[kMaxMeshes] = {1, 1, 1, 1};
    SpriteMaskInteraction maskInteraction = kSpriteIgnoresMasks;
};

/// Draws the particles of the ParticleSystem beside it. Each view has vertices of its own, which jobs make when the
/// view has been culled. The second material is that of the trails, and there only while the system has some.
class ParticleSystemRenderer final : public Renderer
{
    DECLARE_NATIVE_CLASS(ParticleSystemRenderer, Renderer, 199)
    DECLARE_OBJECT_TRANSFER()

public:
    static void InitializeClass();

    ParticleSystemRenderer(MemLabelId label, ObjectCreationMode mode);

    void CheckConsistency() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void ResetFromComponents() override;
    void MainThreadCleanup() override;

    void BecameVisible() override;
    void BecameInvisible() override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;
    void RendererWillRender(const Matrix4x4f* view, const Matrix4x4f* projection, bool skip) override;

    /// Called by the system when there is something to draw, and when it may be somewhere else.
    void SetRenderable(bool renderable);

    const ParticleRendererSettings& GetSettings() const { return m_Settings; }
    /// Changes a value. Nothing happens if it is the same.
    template <class T, class Owner>
    void SetSetting(T Owner::*member, const T& value)
    {
        if (m_Settings.*member == value)
            return;
        m_Settings.*member = value;
        ReportChange();
    }
    void SetMaskInteraction(SpriteMaskInteraction interaction);

    // --- Meshes ---

    void SetMesh(int index, PPtr<Mesh> mesh) { m_Settings.meshes[index] = mesh; }
    void SetMeshWeighting(int index, float weighting) { m_Settings.meshWeightings[index] = weighting; }
    /// Called after any of the meshes was set. Finds out which can be drawn.
    void OnMeshesChanged();
    int32_t GetMeshCount() const;
    /// The rule by which particles choose among the first `count` meshes.
    ParticleMeshChoice GetMeshChoice(int32_t count) const;
    /// The box around all meshes that are drawn. Empty without any.
    MinMaxAABB GetMeshBounds() const;

    // --- What the vertices hold ---

    /// The streams that vertices have. The position comes first if nothing else is said of it.
    dynamic_array<uint8_t> GetActiveVertexStreams() const;
    void SetActiveVertexStreams(std::span<const int32_t> streams);
    // Whether shaders want to know what the noise module did to position and rotation, or to the size.
    bool WantsNoiseGroupA() const { return WantsStreams(kStreamNoiseTotal1, kStreamNoiseSample1); }
    bool WantsNoiseGroupB() const { return WantsStreams(kStreamNoiseSample1, kStreamMeshIndex); }

    // --- The material of trails ---

    Material* GetTrailMaterial() const;
    void SetTrailMaterial(PPtr<Material> material);
    /// Remembers the material of trails while there are none.
    void SetUnusedTrailMaterial(PPtr<Material> material) { m_UnusedTrailMaterial = material; }
    void UpdateTrailMaterial(bool hasTrails);

    /// Writes the mesh that the camera would see of the particles, or of their trails. With `useTransform`, it is
    /// turned and scaled as the system is.
    void BakeMesh(Mesh& mesh, Camera& camera, bool useTransform, bool bakesTrails);

protected:
    ~ParticleSystemRenderer() override;

private:
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);
    static void ScheduleGeometryJobs(BaseRenderer* const* renderers, size_t count, const CullingViewInfo& info);

    bool WantsStreams(ParticleVertexStream first, ParticleVertexStream end) const;
    void UpdateMaskProperty();
    void UpdateMeshes();
    void PrepareSystem(ParticleSystem& system);
    /// Adds the meshes to the geometry. Returns false when there are none.
    bool AddMeshes(ParticleSystemGeometryJob& geometry);
    ParticleVertexLayout GetVertexLayout(const ParticleMeshSet& meshes) const;
    /// Whether the device can multiply the meshes: the first material's shader must know how.
    bool CanUseMeshGPUInstancing() const;
    void MakeInstances(ParticleSystemGeometryJob& geometry);
    void ForgetView();

    ParticleRendererSettings m_Settings;
    PPtr<Material> m_UnusedTrailMaterial;
    PPtr<Mesh> m_ValidMeshes[ParticleRendererSettings::kMaxMeshes];                             // the first of them
    SharedObjectRef<const ParticleMesh> m_ParticleMeshes[ParticleRendererSettings::kMaxMeshes]; // the same for jobs

    // The buffers of the last view
    SharedObjectRef<ViewGeometryBuffers> m_Buffers;
    SharedObjectRef<ParticleInstances> m_Instances;
    ParticleDrawData m_Draw;
};
