#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/Geometry/ParticleTrailGeometry.h"
#include "Modules/ParticleSystem/Renderer/ParticleInstances.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/Camera/Batches/NodePasses.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/Lines/LineStripBuilder.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/ViewGeometryBuffers.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <optional>

static ProfilerMarker s_Schedule("ParticleSystem.ScheduleGeometryJobs", kProfilerParticles);
static ProfilerMarker s_Geometry("ParticleSystem.GeometryJob", kProfilerParticles);
static ProfilerMarker s_TrailGeometry("ParticleSystem.TrailGeometryJob", kProfilerParticles);

namespace
{
struct Job
{
    using bitwise_movable = Job;

    ParticleSystemGeometryJob geometry;
    std::optional<ParticleTrailSize> trails; ///< without them: the particles
};

/// The geometry jobs of one view. They share this, and the last one frees it.
struct Jobs
{
    static void Run(void* userData, uint32_t index)
    {
        const Jobs& jobs = *static_cast<Jobs*>(userData);
        const GeometryJobShare& share = jobs.shares[index];
        const Job& job = jobs.jobs[index];
        if (!share.vertices || (!share.indices && share.indexCount > 0))
            return;
        const ProfilerMarker::AutoSample sample(job.trails ? s_TrailGeometry : s_Geometry);
        if (job.trails)
            GenerateTrailGeometry(job.geometry, *job.trails, share.vertices, share.indices, share.indexStride);
        else
            GenerateParticleGeometry(job.geometry, share.vertices, share.indices, share.indexStride);
    }
    static void Finish(void* userData) { DeleteWithLabel(static_cast<Jobs*>(userData), kMemTempJobAlloc); }

    /// Returns where the triangles will lie.
    DrawBuffersRange Add(const ParticleSystemGeometryJob& geometry, const std::optional<ParticleTrailSize>& trails,
                         const GeometryJobShare& share)
    {
        jobs.push_back({geometry, trails});
        shares.push_back(share);
        return {.firstIndexByte = uint32_t(indices.Add(share.indexCount, share.indexStride)),
                .indexCount = share.indexCount,
                .baseVertex = uint32_t(vertices.Add(share.vertexCount, share.vertexStride) / share.vertexStride),
                .vertexCount = share.vertexCount};
    }
    /// Whether the buffers can still be so large.
    bool HasRoom(uint64_t vertexCount, uint64_t vertexSize, uint64_t indexCount) const
    {
        constexpr uint64_t kMostBytes = uint64_t(1) << 31;
        return vertices.GetSize() + (vertexCount + 1) * vertexSize < kMostBytes &&
               indices.GetSize() + (indexCount + 1) * sizeof(uint32_t) < kMostBytes;
    }

    dynamic_array<Job> jobs{kMemTempJobAlloc};
    dynamic_array<GeometryJobShare> shares{kMemTempJobAlloc};
    GeometryBufferLayout vertices, indices;
};

uint32_t GetIndexSize(uint64_t vertexCount)
{
    return vertexCount < 65536 ? sizeof(uint16_t) : sizeof(uint32_t);
}

/// The jobs free what they have.
SharedObjectRef<ViewGeometryBuffers> Schedule(Jobs& jobs, uint32_t vertexTarget)
{
    const auto buffers = Adopt(NewWithLabel<ViewGeometryBuffers>(kMemParticles, jobs.vertices.GetSize(),
                                                                 jobs.indices.GetSize(), kMemParticles, vertexTarget));
    buffers->Schedule({CreateGeometryJobFence(), &Jobs::Run, &Jobs::Finish, &jobs, jobs.shares.data(),
                       uint32_t(jobs.shares.size()),
                       [](const JobFence& fence) { ParticleSystemManager::Get().AddGeometryFence(fence); }});
    return buffers;
}

void AddTrails(Jobs& jobs, const ParticleSystemGeometryJob& geometry, ParticleDrawData::Triangles& triangles)
{
    const ParticleTrailSize size(geometry);
    if (size.indexCount == 0 || !jobs.HasRoom(size.vertexCount, size.vertexStride, size.indexCount))
        return;
    triangles.format = GetMeshVertexFormatManager().GetVertexFormat(GetLineStripChannels(size.vertexStride));
    triangles.vertexSize = size.vertexStride;
    triangles.indexSize = GetIndexSize(size.vertexCount);
    triangles.range = jobs.Add(geometry, size,
                               {nullptr, nullptr, uint32_t(size.vertexCount), uint32_t(size.indexCount),
                                size.vertexStride, triangles.indexSize});
}

void AddParticles(Jobs& jobs, const ParticleSystemGeometryJob& geometry, ParticleDrawData& draw)
{
    const uint32_t vertexSize = geometry.layout.GetVertexSize();
    const VertexFormat* const format = GetMeshVertexFormatManager().GetVertexFormat(geometry.layout.GetChannels());
    const ParticleMeshSet& meshes = geometry.meshes;
    if (meshes.choice.count > 0)
    {
        if (meshes.indexCount == 0 || !jobs.HasRoom(meshes.vertexCount, vertexSize, meshes.indexCount))
            return;
        const uint32_t indexSize = GetIndexSize(meshes.vertexCount);
        const DrawBuffersRange range =
            jobs.Add(geometry, {}, {nullptr, nullptr, meshes.vertexCount, meshes.indexCount, vertexSize, indexSize});
        draw.meshes = {format, vertexSize, indexSize, range};
        return;
    }
    const size_t count = geometry.GetParticles().GetCount();
    const size_t vertexCount = DivideUp(count, 4) * 16; // whole groups of four particles
    if (!jobs.HasRoom(vertexCount, vertexSize, 0))
        return;
    draw.quadFormat = format;
    draw.quadVertexSize = vertexSize;
    draw.quadCount = uint32_t(count);
    draw.firstQuadVertex =
        jobs.Add(geometry, {}, {nullptr, nullptr, uint32_t(vertexCount), 0, vertexSize, sizeof(uint16_t)}).baseVertex;
}
} // namespace

void ParticleSystemRenderer::PrepareSystem(ParticleSystem& system)
{
    system.AwaitJob();
    UVModule& uv = system.GetModules().uv;
    if (uv.flipU != 0 || uv.flipV != 0) // of an old file
    {
        m_Settings.flip.x = uv.flipU;
        m_Settings.flip.y = uv.flipV;
        uv.flipU = uv.flipV = 0;
        ReportChange();
    }
    m_Draw = {};
    if (const Texture2D* const texture = uv.UpdateSpriteRenderInfo())
    {
        m_Draw.spriteTexture = texture->GetTextureID();
        m_Draw.spriteTexelSize = {texture->GetTexelSizeX(), texture->GetTexelSizeY(), float(texture->GetDataWidth()),
                                  float(texture->GetDataHeight())};
    }
    m_Draw.maskInteraction = m_Settings.maskInteraction;
}

void ParticleSystemRenderer::ForgetView()
{
    m_Draw = {};
    m_Buffers = {};
    m_Instances = {};
}

/// Makes the instances of meshes, in a buffer of their own.
void ParticleSystemRenderer::MakeInstances(ParticleSystemGeometryJob& geometry)
{
    constexpr uint32_t kPlaceSize = sizeof(Matrix3x3f) + sizeof(Vector3f);
    const ParticleVertexLayout& layout = geometry.layout;
    geometry.meshes.instanceSize = kPlaceSize + (layout.Has(kStreamColor) ? sizeof(ColorRGBA32) : 0) +
                                   (layout.HasRecords() ? layout.GetRecordSize() : uint32_t(sizeof(float)));
    auto* const jobs = NewWithLabel<Jobs>(kMemTempJobAlloc);
    jobs->Add(geometry, {},
              {nullptr, nullptr, uint32_t(geometry.GetParticles().GetCount()), 0, geometry.meshes.instanceSize,
               sizeof(uint16_t)});
    const SharedObjectRef<ViewGeometryBuffers> buffers = Schedule(*jobs, kGfxBufferStructured);
    m_Instances =
        Adopt(NewWithLabel<ParticleInstances>(kMemParticles, geometry, m_ValidMeshes, *buffers, kMemParticles));
    m_Draw.instances = m_Instances.Get();
}

void ParticleSystemRenderer::ScheduleGeometryJobs(BaseRenderer* const* renderers, size_t count,
                                                  const CullingViewInfo& info)
{
    const ProfilerMarker::AutoSample sample(s_Schedule);
    const ParticleView view(info);
    auto* const jobs = NewWithLabel<Jobs>(kMemTempJobAlloc);
    jobs->jobs.reserve(count); // they are large
    Jobs notDrawn;             // shadow maps are fitted to the bounds of these, too
    dynamic_array<ParticleSystemRenderer*> scheduled(kMemTempAlloc);
    for (size_t i = 0; i < count; ++i)
    {
        auto& renderer = *static_cast<ParticleSystemRenderer*>(renderers[i]);
        renderer.ForgetView();
        auto* const system = renderer.GetGameObject().GetComponent<ParticleSystem>();
        if (!system)
            continue;
        renderer.PrepareSystem(*system);
        ParticleSystemGeometryJob geometry(*system, renderer, view);
        const ParticleRenderMode mode = geometry.look.renderMode;
        if (geometry.GetParticles().GetCount() == 0 ||
            (mode == ParticleRenderMode::kMesh && !renderer.AddMeshes(geometry)))
            continue;
        const bool isDrawn = !info.isShadowPass || HasPassForShadows(renderer, info.replacement);
        Jobs& target = isDrawn ? *jobs : notDrawn;
        if (renderer.GetMaterialCount() > 1)
            AddTrails(target, geometry, renderer.m_Draw.trails);
        if (mode < ParticleRenderMode::kNone)
        {
            geometry.layout = renderer.GetVertexLayout(geometry.meshes);
            if (geometry.meshes.isInstanced)
                renderer.MakeInstances(geometry);
            else
                AddParticles(target, geometry, renderer.m_Draw);
        }
        if (isDrawn && !renderer.m_Draw.IsEmpty())
            scheduled.push_back(&renderer);
    }
    if (!jobs->jobs.empty())
    {
        const SharedObjectRef<ViewGeometryBuffers> buffers = Schedule(*jobs, kGfxBufferVertex);
        for (ParticleSystemRenderer* renderer : scheduled)
        {
            renderer->m_Buffers = buffers;
            renderer->m_Draw.buffers = buffers.Get();
        }
    }
    else
        Jobs::Finish(jobs);
    ParticleSystemManager::Get().SetPendingRenderFence(GetGfxDevice()->InsertCPUFence());
}

void ParticleSystemRenderer::RendererWillRender(const Matrix4x4f* view, const Matrix4x4f* projection, bool skip)
{
    ForgetView();
    Super::RendererWillRender(view, projection, skip);
}

int32_t ParticleSystemRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    void* const block = m_Draw.IsEmpty() ? nullptr : args.memory.Allocate(sizeof(ParticleDrawData));
    if (!block)
        return kNoNode;
    const int32_t index = Super::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    m_Draw.AttachTo(node, block, args.memory);
    node.sortBias = m_Settings.sortingFudge;
    return index;
}
