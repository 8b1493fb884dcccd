#include "Modules/ParticleSystem/ParticleSystemRenderer.h"

#include "Modules/ParticleSystem/Geometry/ParticleMesh.h"
#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/Renderer/ParticleInstances.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

// --- Place ---

/// The box of the particles, in the world. In their own space they have one size in all directions, unless they are
/// turned with the emitter: the box grows by that, but stays in its place.
static AABB GetWorldBounds(ParticleSystem& system, const ParticleSystemRenderer& renderer, const AABB& bounds)
{
    const ParticleSystemRuntimeState& state = system.GetState();
    const AABB inPlace = TransformAABB(bounds, state.localToWorld);
    const ParticleRenderAlignment alignment = renderer.GetSettings().alignment;
    if (system.GetMainSettings().simulationSpace != ParticleSystemSimulationSpace::kLocal ||
        alignment == ParticleRenderAlignment::kLocal || alignment == ParticleRenderAlignment::kVelocity)
        return inPlace;
    const auto getLength = [&](int axis)
    {
        const float length = std::abs(state.emitterScale[axis]);
        return length > 1e-9F ? length : 1;
    };
    const float greatest = std::max({getLength(0), getLength(1), getLength(2)});
    Matrix4x4f matrix = state.localToWorld;
    matrix.Scale({greatest / getLength(0), greatest / getLength(1), greatest / getLength(2)});
    return {inPlace.GetCenter(), TransformAABB(bounds, matrix).GetExtent()};
}

static void UpdateBounds(ParticleSystemRenderer& renderer, ParticleSystem* system, const Matrix4x4f& localToWorld,
                         AABB& worldBounds)
{
    RendererData& data = renderer.GetRendererDataForUpdate();
    const bool isLocalOwn = data.flags.hasOwnLocalBounds, isWorldOwn = data.flags.hasOwnWorldBounds;
    if (system && !isLocalOwn && !isWorldOwn)
    {
        if (system->GetState().areBoundsDirty)
            system->UpdateBoundsInJob();
        const ParticleSystemRuntimeState& state = system->GetState();
        const AABB bounds = state.bounds.ToAABB();
        const bool isInWorld = system->GetMainSettings().IsInWorldSpace();
        data.localBounds = isInWorld ? TransformAABB(bounds, state.worldToLocal) : bounds;
        worldBounds = isInWorld ? bounds : GetWorldBounds(*system, renderer, bounds);
        return;
    }
    if (!isLocalOwn)
        data.localBounds =
            system && isWorldOwn ? TransformAABB(data.worldBounds, system->GetState().worldToLocal) : AABB::kZero;
    worldBounds = isWorldOwn ? data.worldBounds : TransformAABB(data.localBounds, localToWorld);
}

/// Emitters go with their transforms, and so does what they draw.
static void UpdateTransforms(void* record, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const TransformAccess transform = {changes[i].hierarchy, changes[i].index};
        const GameObject& gameObject = transform.hierarchy->transformPointers[transform.index]->GetGameObject();
        auto* const renderer = gameObject.GetComponent<ParticleSystemRenderer>();
        auto* const system = gameObject.GetComponent<ParticleSystem>();
        if (!renderer)
            continue;
        const bool isOwnPlace = system && system->GetTransformSource() == ParticleSystem::TransformSource::kOwn;
        if (isOwnPlace)
            system->UpdateEmitterTransforms(transform);
        const auto& flags = renderer->GetRendererData().flags;
        const bool hasOwnBounds = flags.hasOwnLocalBounds || flags.hasOwnWorldBounds; // of the object, not the emitter
        const Matrix4x4f localToWorld =
            isOwnPlace && !hasOwnBounds ? system->GetState().localToWorld : transform.GetLocalToWorldMatrix();
        AABB worldBounds;
        UpdateBounds(*renderer, system, localToWorld, worldBounds);
        UpdateRendererPlace(*renderer, localToWorld,
                            uint8_t(transform.hierarchy->GetCombinedTransformType(transform.index)), worldBounds,
                            *static_cast<RendererUpdateRecord*>(record));
    }
}

/// While the system's job runs, its state is the job's.
static void SyncSystem(Renderer& renderer)
{
    if (auto* const system = renderer.GetGameObject().GetComponent<ParticleSystem>())
        system->SyncJobs();
}

void ParticleSystemRenderer::InitializeClass()
{
    RegisterRendererType(
        kRendererParticleSystem,
        {.update = &UpdateTransforms, .beforeSingleUpdate = &SyncSystem, .willRender = &ScheduleGeometryJobs});
}

REGISTER_NATIVE_CLASS(ParticleSystemRenderer, "ParticleSystem",
                      {.initialize = &ParticleSystemRenderer::InitializeClass})

ParticleSystemRenderer::ParticleSystemRenderer(MemLabelId label, ObjectCreationMode mode)
    : Renderer(label, mode, kRendererParticleSystem)
{
}

ParticleSystemRenderer::~ParticleSystemRenderer() = default;

// --- Settings ---

/// Streams once had a bit each, or several together.
static dynamic_array<uint8_t> GetStreamsOfMask(int32_t mask)
{
    static constexpr uint8_t kNone = kStreamEnd;
    static constexpr uint8_t kStreams[][3] = {{0, kNone},      {1, kNone},      {2, kNone},      {3, kNone},
                                              {4, 5, kNone},   {5, 8, 9},       {10, 11, kNone}, {14, 12, kNone},
                                              {16, 15, kNone}, {19, 31, kNone}, {21, 22, kNone}, {34, kNone},
                                              {38, kNone},     {25, 27, kNone}};
    dynamic_array<uint8_t> streams;
    for (size_t bit = 0; bit < std::size(kStreams); ++bit)
        for (int i = 0; (mask >> bit & 1) && i < 3 && kStreams[bit][i] != kNone; ++i)
            streams.push_back(kStreams[bit][i]);
    return streams;
}

template <class TransferFunction>
void ParticleSystemRenderer::ReadOldLayout(TransferFunction& transfer)
{
    ParticleRendererSettings& s = m_Settings;
    s.applyActiveColorSpace = false;
    if (transfer.IsVersionSmallerOrEqual(4))
        s.enableGPUInstancing = false;
    if (transfer.IsVersionSmallerOrEqual(3) && s.renderMode == ParticleRenderMode::kMesh)
        s.alignment = ParticleRenderAlignment::kLocal;
    if (transfer.IsVersionSmallerOrEqual(3) && s.renderMode == ParticleRenderMode::kStretch)
        s.pivot = s.pivot * 0.5F;
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        constexpr int32_t kDefaultMask = 27;
        const auto mask = TransferOld<int32_t>(transfer, "m_VertexStreamMask", kDefaultMask);
        s.vertexStreams = GetStreamsOfMask(mask);
        if (transfer.IsVersionSmallerOrEqual(1) && mask != kDefaultMask)
            s.useCustomVertexStreams = true;
    }
}

template <class TransferFunction>
void ParticleSystemRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(6);
    ParticleRendererSettings& s = m_Settings;
    TransferEnum(transfer, s.renderMode, "m_RenderMode");
    transfer.Transfer(s.meshDistribution, "m_MeshDistribution");
    TransferEnum(transfer, s.sortMode, "m_SortMode");
    transfer.Transfer(s.minParticleSize, "m_MinParticleSize");
    transfer.Transfer(s.maxParticleSize, "m_MaxParticleSize");
    transfer.Transfer(s.cameraVelocityScale, "m_CameraVelocityScale");
    transfer.Transfer(s.velocityScale, "m_VelocityScale");
    transfer.Transfer(s.lengthScale, "m_LengthScale");
    transfer.Transfer(s.sortingFudge, "m_SortingFudge");
    transfer.Transfer(s.normalDirection, "m_NormalDirection");
    transfer.Transfer(s.shadowBias, "m_ShadowBias");
    TransferEnum(transfer, s.alignment, "m_RenderAlignment", kMetaNotAnimatable);
    transfer.Transfer(s.pivot, "m_Pivot");
    transfer.Transfer(s.flip, "m_Flip");
    transfer.Transfer(s.useCustomVertexStreams, "m_UseCustomVertexStreams", kMetaNotAnimatable);
    transfer.Transfer(s.enableGPUInstancing, "m_EnableGPUInstancing", kMetaNotAnimatable);
    transfer.Transfer(s.applyActiveColorSpace, "m_ApplyActiveColorSpace", kMetaNotAnimatable);
    transfer.Transfer(s.allowRoll, "m_AllowRoll", kMetaNotAnimatable);
    transfer.Transfer(s.freeformStretching, "m_FreeformStretching", kMetaNotAnimatable);
    transfer.Transfer(s.rotateWithStretchDirection, "m_RotateWithStretchDirection", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(s.vertexStreams, "m_VertexStreams");
    transfer.Align();
    if (s.vertexStreams.size() > kStreamEnd)
        s.vertexStreams.resize(kStreamEnd);

    static constexpr const char* kMeshes[] = {"m_Mesh", "m_Mesh1", "m_Mesh2", "m_Mesh3"};
    static constexpr const char* kWeightings[] = {"m_MeshWeighting", "m_MeshWeighting1", "m_MeshWeighting2",
                                                  "m_MeshWeighting3"};
    for (int i = 0; i < ParticleRendererSettings::kMaxMeshes; ++i)
        transfer.Transfer(s.meshes[i], kMeshes[i]);
    for (int i = 0; i < ParticleRendererSettings::kMaxMeshes; ++i)
        transfer.Transfer(s.meshWeightings[i], kWeightings[i]);
    TransferEnum(transfer, s.maskInteraction, "m_MaskInteraction", kMetaNotAnimatable);
    if (transfer.HasFlag(kTransferForUnusedAssets)) // trails may be switched on again
        transfer.Transfer(m_UnusedTrailMaterial, "m_UnusedTrailMaterial");
    if (transfer.IsVersionSmallerOrEqual(5))
        ReadOldLayout(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(ParticleSystemRenderer)

void ParticleSystemRenderer::CheckConsistency()
{
    Super::CheckConsistency();
    ParticleRendererSettings& s = m_Settings;
    kNotNegative.Limit(s.minParticleSize);
    s.maxParticleSize = std::max(s.maxParticleSize, s.minParticleSize);
    kFactorRange.Limit(s.normalDirection);
    for (int i = 0; i < 3; ++i)
        kFactorRange.Limit(s.flip[i]);
    for (float& weighting : s.meshWeightings)
        kNotNegative.Limit(weighting);
}

void ParticleSystemRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode != kAwakeDefault && !(mode & (kAwakeFromFile | kAwakeInstantiated)))
        return;
    UpdateMeshes();
    UpdateMaskProperty();
}

void ParticleSystemRenderer::Reset()
{
    Super::Reset();
    m_Settings = {};
}

void ParticleSystemRenderer::ResetFromComponents()
{
    Super::ResetFromComponents();
    m_Settings = {};
}

void ParticleSystemRenderer::MainThreadCleanup()
{
    ForgetView();
    Super::MainThreadCleanup();
}

void ParticleSystemRenderer::SetMaskInteraction(SpriteMaskInteraction interaction)
{
    m_Settings.maskInteraction = interaction;
    UpdateMaskProperty();
    ReportChange();
}

void ParticleSystemRenderer::UpdateMaskProperty()
{
    static const FastPropertyName s_IsEnabled("_MaskInteractionEnabled");
    ShaderPropertySheet& sheet = GetWritableCustomProperties();
    sheet.SetFloat(s_IsEnabled, m_Settings.maskInteraction != kSpriteIgnoresMasks);
    sheet.ComputeHashes();
}

// --- Vertices ---

dynamic_array<uint8_t> ParticleSystemRenderer::GetActiveVertexStreams() const
{
    dynamic_array<uint8_t> streams = m_Settings.vertexStreams;
    if (!contains(streams, kStreamPosition))
        streams.insert(streams.begin(), kStreamPosition);
    return streams;
}

void ParticleSystemRenderer::SetActiveVertexStreams(std::span<const int32_t> streams)
{
    m_Settings.vertexStreams.clear();
    for (const int32_t stream : streams.first(std::min<size_t>(streams.size(), kStreamEnd)))
    {
        if (uint8_t(stream) == kStreamEnd)
            break; // the end
        m_Settings.vertexStreams.push_back(uint8_t(stream));
    }
    if (streams.empty())
        m_Settings.vertexStreams.push_back(kStreamPosition);
    m_Settings.useCustomVertexStreams = true;
    ReportChange();
}

bool ParticleSystemRenderer::WantsStreams(ParticleVertexStream first, ParticleVertexStream end) const
{
    const dynamic_array<uint8_t>& streams = m_Settings.vertexStreams;
    return m_Settings.useCustomVertexStreams &&
           std::any_of(streams.begin(), streams.end(), [=](uint8_t stream) { return stream >= first && stream < end; });
}

// --- Trails ---

Material* ParticleSystemRenderer::GetTrailMaterial() const
{
    return GetMaterialCount() > 1 ? static_cast<Material*>(GetMaterialArray()[1]) : nullptr;
}

void ParticleSystemRenderer::SetTrailMaterial(PPtr<Material> material)
{
    if (GetMaterialCount() < 2)
        SetMaterialCount(2);
    SetMaterial(material.GetInstanceID(), 1);
}

void ParticleSystemRenderer::UpdateTrailMaterial(bool hasTrails)
{
    if (hasTrails && GetMaterialCount() < 2)
        SetTrailMaterial(m_UnusedTrailMaterial);
    else if (!hasTrails && GetMaterialCount() == 2)
    {
        m_UnusedTrailMaterial = GetMaterialArray()[1];
        SetMaterialCount(1);
    }
}

// --- Being seen ---

void ParticleSystemRenderer::BecameVisible()
{
    Super::BecameVisible();
    if (auto* const system = GetGameObject().GetComponent<ParticleSystem>())
        system->OnBecameVisible();
}

void ParticleSystemRenderer::BecameInvisible()
{
    const PPtr<ParticleSystem> system(GetGameObject().GetComponent<ParticleSystem>());
    Super::BecameInvisible(); // scripts may destroy both
    if (ParticleSystem* const left = system)
        left->OnBecameInvisible();
}

void ParticleSystemRenderer::SetRenderable(bool renderable)
{
    if (renderable)
        GetRendererUpdateManager().DirtyRenderer(*this);
    Super::SetRenderable(renderable);
}
