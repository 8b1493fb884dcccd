#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"
#include "Runtime/Shaders/RuntimeShader/SubShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <bit>

int32_t ParticleSystemRenderer::GetMeshCount() const
{
    return int32_t(std::count_if(std::begin(m_Settings.meshes), std::end(m_Settings.meshes),
                                 [](const PPtr<Mesh>& mesh) { return static_cast<Mesh*>(mesh) != nullptr; }));
}

ParticleMeshChoice ParticleSystemRenderer::GetMeshChoice(int32_t count) const
{
    ParticleMeshChoice choice = {.count = count};
    for (int32_t i = 0; i < count && m_Settings.meshDistribution == 1; ++i)
        choice.totalWeight += choice.weights[i] = m_Settings.meshWeightings[i];
    return choice;
}

void ParticleSystemRenderer::OnMeshesChanged()
{
    ReportChange();
    UpdateMeshes();
    auto* const system = GetGameObjectPtr() ? GetGameObject().GetComponent<ParticleSystem>() : nullptr;
    if (!system)
        return;
    system->AwaitJob();
    if (system->GetState().culled)
    {
        system->UpdateBounds();
        MarkDirty();
    }
}

void ParticleSystemRenderer::UpdateMeshes()
{
    int count = 0;
    for (PPtr<Mesh>& reference : m_Settings.meshes)
    {
        const Mesh* const mesh = reference;
        if (!mesh)
            continue;
        if (!mesh->CanAccess() && !mesh->GetSharedMeshData().vertices.GetData())
        {
            LogWarningObject(GetInstanceID(),
                             "No mesh data available for mesh %s on particle system %s. Make sure Read/Write Enabled "
                             "is set in the importer to work on the particle system renderer",
                             mesh->GetName(), GetName());
            reference = {};
            continue;
        }
        if (mesh->GetSubMeshCount() != 1)
        {
            LogErrorObject(GetInstanceID(), "Particle system meshes will only work with exactly one (1) sub mesh");
            continue;
        }
        m_ValidMeshes[count++] = reference;
    }
    std::fill(m_ValidMeshes + count, std::end(m_ValidMeshes), PPtr<Mesh>());
}

MinMaxAABB ParticleSystemRenderer::GetMeshBounds() const
{
    MinMaxAABB bounds;
    for (const PPtr<Mesh>& reference : m_ValidMeshes)
        if (const Mesh* const mesh = reference)
            bounds.Encapsulate(MinMaxAABB(mesh->GetLocalBounds()));
    return bounds;
}

bool ParticleSystemRenderer::AddMeshes(ParticleSystemGeometryJob& geometry)
{
    ParticleMeshSet& set = geometry.meshes;
    for (int i = 0; i < ParticleRendererSettings::kMaxMeshes; ++i)
    {
        const Mesh* const mesh = m_ValidMeshes[i];
        if (!mesh || mesh->GetVertexCount() == 0)
            break;
        SharedObjectRef<const ParticleMesh>& converted = m_ParticleMeshes[i];
        if (!converted || converted->source.Get() != &mesh->GetSharedMeshData())
            converted = Adopt<const ParticleMesh>(
                NewWithLabel<ParticleMesh>(kMemParticles, mesh->GetSharedMeshData(), kMemParticles));
        set.meshes[i] = converted;
        set.choice = GetMeshChoice(i + 1);
    }
    set.bounds = GetMeshBounds();

    const ParticleBuffer& particles = geometry.GetParticles();
    // Shaders that multiply meshes would do so with trails, too, and know no sheets but those of tiles.
    const ParticleSystemModules& modules = geometry.GetModules();
    const bool hasTrails = modules.trail.enabled && GetMaterialCount() > 1;
    const bool hasSprites = modules.uv.enabled && modules.uv.mode == UVModule::Mode::kSprites;
    set.isInstanced = set.choice.count > 0 && !hasTrails && !hasSprites && !geometry.view.hasOtherShaders &&
                      CanUseMeshGPUInstancing();
    if (set.isInstanced)
    {
        for (size_t i = 0; i < particles.GetCount(); ++i)
            ++set.instanceCounts[set.GetIndex(particles, i)];
        return true;
    }
    const uint32_t mostVertices = GetGraphicsCaps().m_Has32BitIndexBuffer ? 1U << 26 : 65535;
    for (size_t i = 0; i < particles.GetCount() && set.choice.count > 0; ++i)
    {
        const ParticleMesh& mesh = *set.meshes[set.GetIndex(particles, i)];
        if (set.vertexCount + mesh.GetVertexCount() >= mostVertices)
        {
            LogWarningObject(GetInstanceID(),
                             "Mesh particle system has too many vertices - some particles will be ignored (%zu exceeds "
                             "limit of %d)",
                             std::max<size_t>(set.meshes[0]->GetVertexCount() * particles.GetCount(), mostVertices + 1),
                             int(mostVertices));
            break;
        }
        set.vertexCount += mesh.GetVertexCount();
        set.indexCount += mesh.GetIndexCount();
    }
    return set.choice.count > 0;
}

bool ParticleSystemRenderer::CanUseMeshGPUInstancing() const
{
    if (!m_Settings.enableGPUInstancing || !IsGPUInstancingEnabled() ||
        GetGraphicsCaps().m_MaxComputeBufferInputs[kShaderVertex] == 0)
        return false;
    if (m_Settings.flip != Vector3f::kZero)
        return false; // instances share their triangles, so mirrored ones would be inside out
    const Material* const material = GetMaterialCount() > 0 ? GetMaterialArray()[0] : nullptr;
    const Shader* const shader = material ? material->GetShader() : nullptr;
    if (!shader || !shader->GetRuntimeShader())
        return false;
    // Whatever doesn't know the instances would draw them all in the middle of the world.
    int32_t casterPass, casterSubShader;
    const ShaderPass* const caster =
        shader->GetShadowCasterPass(shader->GetActiveSubShaderIndex(), casterPass, casterSubShader);
    if (caster && !caster->HasProceduralInstancingVariant())
        return false;
    const SubShader& subShader = shader->GetRuntimeShader()->GetActiveSubShader();
    for (uint32_t i = 0; i < subShader.GetPassCount(); ++i)
        if (subShader.GetPass(i).HasProceduralInstancingVariant())
            return true;
    return false;
}

ParticleVertexLayout ParticleSystemRenderer::GetVertexLayout(const ParticleMeshSet& meshes) const
{
    if (m_Settings.useCustomVertexStreams)
        return ParticleVertexLayout::FromStreams(m_Settings.vertexStreams, meshes.isInstanced);
    if (meshes.choice.count == 0)
        return ParticleVertexLayout::ForMeshes(true, false, 1);
    uint32_t channels = 0;
    for (int i = 0; i < meshes.choice.count; ++i)
        channels |= meshes.meshes[i]->source->vertices.GetChannelMask();
    constexpr uint32_t kUVs = (1 << ParticleMesh::kMaxUVs) - 1;
    return ParticleVertexLayout::ForMeshes(channels >> kChannelNormal & 1, channels >> kChannelTangent & 1,
                                           uint32_t(std::bit_width(channels >> kChannelTexCoord0 & kUVs)));
}
