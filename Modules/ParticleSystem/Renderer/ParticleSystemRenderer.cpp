#include "Modules/ParticleSystem/ParticleSystemRenderer.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

/// Emitters go with their transforms, and so does what they draw. Provisional: bounds that scripts have set don't
/// count.
static void UpdateTransforms(void* record, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const TransformAccess transform = {changes[i].hierarchy, changes[i].index};
        const GameObject& gameObject = transform.hierarchy->transformPointers[transform.index]->GetGameObject();
        auto* const renderer = gameObject.GetComponent<ParticleSystemRenderer>();
        auto* const system = gameObject.GetComponent<ParticleSystem>();
        if (!renderer || !system)
            continue;
        if (system->GetTransformSource() == ParticleSystem::TransformSource::kOwn)
            system->UpdateEmitterTransforms(transform);
        UpdateRendererPlace(*renderer, system->GetState().localToWorld,
                            uint8_t(transform.hierarchy->GetCombinedTransformType(transform.index)),
                            system->GetWorldBounds(), *static_cast<RendererUpdateRecord*>(record));
    }
}

static void InitializeClass()
{
    RegisterRendererType(kRendererParticleSystem, {.update = &UpdateTransforms});
}

REGISTER_NATIVE_CLASS(ParticleSystemRenderer, "ParticleSystem", {.initialize = &InitializeClass})

/// Streams once had a bit each, or several together.
static dynamic_array<uint8_t> GetStreamsOfMask(int32_t mask)
{
    static constexpr uint8_t kNone = kParticleVertexStreamCount;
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
        s.pivot = s.pivot * 0.5f;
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
    transfer.Transfer(s.sortMode, "m_SortMode");
    transfer.Transfer(s.minParticleSize, "m_MinParticleSize");
    transfer.Transfer(s.maxParticleSize, "m_MaxParticleSize");
    transfer.Transfer(s.cameraVelocityScale, "m_CameraVelocityScale");
    transfer.Transfer(s.velocityScale, "m_VelocityScale");
    transfer.Transfer(s.lengthScale, "m_LengthScale");
    transfer.Transfer(s.sortingFudge, "m_SortingFudge");
    transfer.Transfer(s.normalDirection, "m_NormalDirection");
    transfer.Transfer(s.shadowBias, "m_ShadowBias");
    TransferEnum(transfer, s.alignment, "m_RenderAlignment", kMetaReference);
    transfer.Transfer(s.pivot, "m_Pivot");
    transfer.Transfer(s.flip, "m_Flip");
    transfer.Transfer(s.useCustomVertexStreams, "m_UseCustomVertexStreams", kMetaReference);
    transfer.Transfer(s.enableGPUInstancing, "m_EnableGPUInstancing", kMetaReference);
    transfer.Transfer(s.applyActiveColorSpace, "m_ApplyActiveColorSpace", kMetaReference);
    transfer.Transfer(s.allowRoll, "m_AllowRoll", kMetaReference);
    transfer.Transfer(s.freeformStretching, "m_FreeformStretching", kMetaReference);
    transfer.Transfer(s.rotateWithStretchDirection, "m_RotateWithStretchDirection", kMetaReference);
    transfer.Align();
    transfer.Transfer(s.vertexStreams, "m_VertexStreams");
    transfer.Align();
    if (s.vertexStreams.size() > kParticleVertexStreamCount)
        s.vertexStreams.resize(kParticleVertexStreamCount);

    static constexpr const char* kMeshes[] = {"m_Mesh", "m_Mesh1", "m_Mesh2", "m_Mesh3"};
    static constexpr const char* kWeightings[] = {"m_MeshWeighting", "m_MeshWeighting1", "m_MeshWeighting2",
                                                  "m_MeshWeighting3"};
    for (int i = 0; i < ParticleRendererSettings::kMaxMeshes; ++i)
        transfer.Transfer(s.meshes[i], kMeshes[i]);
    for (int i = 0; i < ParticleRendererSettings::kMaxMeshes; ++i)
        transfer.Transfer(s.meshWeightings[i], kWeightings[i]);
    TransferEnum(transfer, s.maskInteraction, "m_MaskInteraction", kMetaReference);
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

void ParticleSystemRenderer::Reset()
{
    Super::Reset();
    m_Settings = {};
    m_MeshBounds = {};
    m_WantsNoiseGroupA = m_WantsNoiseGroupB = false;
}

void ParticleSystemRenderer::ResetFromComponents()
{
    Super::ResetFromComponents();
    m_Settings = {};
    m_MeshBounds = {};
}

void ParticleSystemRenderer::SetRenderable(bool renderable)
{
    if (renderable)
        GetRendererUpdateManager().DirtyRenderer(*this);
    Super::SetRenderable(renderable);
}
