/*
 * Turns the details of a terrain patch into render nodes, either as one combined mesh or as a
 * group of instances. The combined renderer leaves drawing to DrawMeshNode. The instanced one
 * replaces the node's draw data with an InstancedDraw and sets DrawInstances as its batch
 * function. DrawInstances joins neighbouring nodes of a batch that differ only in their places,
 * and DrawRanges draws them in chunks. For each chunk, KeptBuffers binds what the cache already
 * has, and the fill callback writes instance properties from the matrix runs.
 */
#include "Modules/Terrain/Details/DetailIntermediateRenderers.h"

#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/MemoryPool.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Graphics/Instancing/InstanceWriters.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

static ProfilerMarker s_DrawInstances("DetailInstancing.DrawBatches", kProfilerRender);

namespace
{
// Blocks have the size of one renderer class, so each class needs a pool of its own.
template <class Renderer>
struct RendererPool : MemoryPool
{
    explicit RendererPool(MemLabelId label) : MemoryPool(label, sizeof(Renderer), 64 * sizeof(Renderer), 16) {}
};
LazyStaticObject<RendererPool<DetailCombinedMeshIntermediateRenderer>>
    s_CombinedPool(kMemTerrain, "Terrain", "DetailCombinedMeshIntermediateRenderer");
LazyStaticObject<RendererPool<DetailInstancedMeshIntermediateRenderer>>
    s_InstancedPool(kMemTerrain, "Terrain", "DetailInstancedMeshIntermediateRenderer");

Matrix4x4f GetPlace(const Vector3f& position)
{
    Matrix4x4f place = Matrix4x4f::identity;
    place.SetTranslate(position);
    return place;
}

AABB Move(AABB bounds, const Vector3f& way)
{
    bounds.m_Center += way;
    return bounds;
}
} // namespace

// --- A mesh of many ---

static Mesh* CreateMesh(SharedMeshData& geometry)
{
    auto* const mesh = CreateEngineObject<Mesh>(kHiddenAndLasting);
    mesh->SetSharedMeshData(geometry);
    // Comes after the shared data is set, as the available channels are asked of the mesh that has
    // just received it.
    mesh->SetChannelsDirty(mesh->GetAvailableChannels(), Mesh::kIndicesChanged, kMeshEditSkipIndexChecks);
    mesh->SetBounds(geometry.subMeshes[0].localAABB);
    return mesh;
}

// The geometry needs at least one submesh, since its bounds become those of the whole mesh.
DetailMeshRecord::DetailMeshRecord(SharedMeshData& geometry)
    : SharedObject(kMemTerrain), m_Mesh(CreateMesh(geometry)), m_LocalBounds(geometry.subMeshes[0].localAABB)
{
}

void* DetailCombinedMeshIntermediateRenderer::operator new(size_t size)
{
    // The class is final, so the size is that of the pool's blocks.
    return s_CombinedPool->Allocate(size);
}

void DetailCombinedMeshIntermediateRenderer::operator delete(void* memory)
{
    s_CombinedPool->Deallocate(memory);
}

// The mesh is placed by a translation alone, which is why its world bounds are just the local ones
// moved. The renderer holds the record because the record owns the mesh.
DetailCombinedMeshIntermediateRenderer::DetailCombinedMeshIntermediateRenderer(const RenderParams& params,
                                                                               const DetailMeshRecord& record,
                                                                               const Vector3f& terrainPosition)
    : MeshBoundIntermediateRenderer(params, record.GetMesh(), 0, GetPlace(terrainPosition), record.GetLocalBounds(),
                                    Move(record.GetLocalBounds(), terrainPosition), nullptr)
    , m_Record(&record)
{
}

void DetailCombinedMeshIntermediateRenderer::FillNode(RenderNode& node, DrawData&) const
{
    node.draw = &DrawMeshNode;
}

// --- Instances ---

namespace
{
/// One draw of a node. The first one is the draw of the mesh's own node.
struct InstancedDraw
{
    // Taken from the draw data that the base class made for the node.
    DrawMeshData mesh;
    const DetailInstanceData* data; // a reference
    uint32_t group;
    DetailInstanceCBCache* cache; // a reference, or null

    const DetailInstances::Group& GetGroup() const { return data->instances.groups[group]; }
    InstanceMatrixRun GetRun() const
    {
        // The matrices of all groups lie in one array, so a group is a stretch of it that starts
        // at firstMatrix.
        return {data->instances.matrices.data() + GetGroup().firstMatrix, GetGroup().count};
    }
};

/// Instances of several patches that differ only in their places.
struct InstanceRanges
{
    /// Appends the matrices and probes of a chunk.
    void Take(uint32_t first, uint32_t count, dynamic_array<InstanceMatrixRun>& taken,
              dynamic_array<InstanceLightProbe>& takenProbes) const
    {
        // Walks the runs as if they were one long list. With runs of 300, 200 and 400, a chunk of
        // 250 from 350 skips the first run, takes 150 matrices of the second from its 50th on,
        // then 100 of the third.
        for (size_t i = 0; i < runs.size() && count > 0; ++i)
        {
            const InstanceMatrixRun& run = runs[i];
            if (first >= run.count)
            {
                first -= run.count;
                continue;
            }
            const uint32_t length = std::min(run.count - first, count);
            taken.push_back({run.matrices + first, length});
            // One probe goes with each piece taken, not with each instance, so that pieces and
            // probes stay in step.
            if (!probes.empty())
                takenProbes.push_back(probes[i]);
            // Only the first piece can start inside a run; the ones after it start at the
            // beginning of theirs.
            first = 0;
            count -= length;
        }
    }

    dynamic_array<InstanceMatrixRun> runs{kMemTempAlloc};
    dynamic_array<InstanceLightProbe> probes{kMemTempAlloc}; // one for each run, or none
    uint32_t count = 0;
};

/// The constant buffers that the cache keeps for these instances, if any.
class KeptBuffers
{
public:
    KeptBuffers(GfxDevice& device, const InstancingLayout& layout, const InstancedDraw& draw,
                const InstanceLightProbe* light)
        : m_Device(device), m_Layout(layout)
    {
        // Without a cache the list stays empty: the mask is then 0 and nothing is bound or
        // unbound.
        if (draw.cache)
            m_Buffers = draw.cache->LookupOrAdd(layout, light);
    }
    // A copy would unbind the buffers at its end while the other object still draws with them.
    KeptBuffers(const KeptBuffers&) = delete;
    ~KeptBuffers()
    {
        // Puts empty bindings in place of the kept buffers, so that they don't stay bound for
        // later draws.
        if (!m_Buffers.empty())
            Bind([](const DetailInstanceCBCache::Buffer&) { return ConstantBufferBinding(); });
    }

    uint32_t GetMask() const
    {
        // Has one bit for each kept buffer, by its index in the layout: buffers 0 and 2 give 5.
        uint32_t mask = 0;
        for (const DetailInstanceCBCache::Buffer& buffer : m_Buffers)
            mask |= 1U << buffer.index;
        return mask;
    }
    void BindChunk(uint32_t first, uint32_t count) const
    {
        // Holds as long as chunks start at multiples of the maximum count, which is also how the
        // cache splits its batches. With a maximum of 500, the chunk from 1000 on uses batch 2, at
        // twice batchSize.
        const uint32_t batch = first / m_Layout.GetMaxInstanceCount();
        if (!m_Buffers.empty())
            Bind(
                [&](const DetailInstanceCBCache::Buffer& buffer)
                {
                    // The bound size follows the instances of this chunk, so a short last chunk
                    // binds less than a full batch.
                    const uint32_t size = m_Layout.GetBuffer(buffer.index, count).boundSize;
                    return ConstantBufferBinding{buffer.id, batch * buffer.batchSize, size};
                });
    }

private:
    template <class Function>
    void Bind(Function getBinding) const
    {
        ShaderPropertySheet sheet(kMemTempAlloc);
        // Only the name is wanted here, so the count of 1 has no meaning.
        for (const DetailInstanceCBCache::Buffer& buffer : m_Buffers)
            sheet.SetConstantBuffer(m_Layout.GetBuffer(buffer.index, 1).name, getBinding(buffer));
        m_Device.SetShaderPropertiesCopied(sheet);
    }

    GfxDevice& m_Device;
    // The layout has to outlive this object, as the destructor still asks it for names.
    const InstancingLayout& m_Layout;
    dynamic_array<DetailInstanceCBCache::Buffer> m_Buffers{kMemTempAlloc};
};

void DrawRanges(GfxDevice& device, const InstancingLayout& layout, const InstanceRanges& ranges, const RenderNode& node,
                uint32_t subMesh, uint32_t channels)
{
    // The node is the first of its range and stands for all of them: DrawInstances has checked
    // that mesh, properties and layer mask are the same.
    const auto& draw = *static_cast<const InstancedDraw*>(node.drawData);
    const DrawMeshData& mesh = draw.mesh;
    if (ranges.count == 0 || !mesh.CanBeDrawn())
        return;
    if (const ShaderPropertySheet* const properties = node.GetProperties(subMesh))
        device.SetShaderPropertiesShared(*properties);
    DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, subMesh);
    // Must live until all chunks are drawn, because its destructor unbinds the buffers. A null
    // probe keeps the cache from offering lit buffers.
    const KeptBuffers kept(device, layout, draw, ranges.probes.empty() ? nullptr : ranges.probes.data());
    const auto fill = [&](uint32_t first, uint32_t count, uint8_t* const* blocks)
    {
        dynamic_array<InstanceMatrixRun> runs(kMemTempAlloc);
        dynamic_array<InstanceLightProbe> probes(kMemTempAlloc);
        ranges.Take(first, count, runs, probes);
        // Details don't move, so the matrices of this frame also serve as those of the previous
        // one.
        FillInstancePropertiesFromRuns(layout.GetAttributes(), blocks, count, *layout.GetMaterial()->properties,
                                       {.matrixRuns = runs,
                                        .previousMatrixRuns = runs,
                                        .lightProbes = probes,
                                        .renderingLayer = node.renderingLayerMask});
        // The properties have been written by now, so there is no job to wait for.
        return JobFence();
    };
    DrawInstancedChunks(
        device, layout, ranges.count, fill,
        [&](uint32_t first, uint32_t count)
        {
            // The offset into the kept buffers changes with each chunk, so they are bound again
            // before each draw.
            kept.BindChunk(first, count);
            range.instanceCount = count;
            DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
        },
        kept.GetMask());
}

// Only neighbouring items are joined: meshes A, A, B, A become three ranges, which keeps the order
// of the batch.
void DrawInstances(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
{
    if (!batch.instancing)
        return;
    const ProfilerMarker::AutoSample sample(s_DrawInstances);
    GfxDevice& device = *GetGfxDevice();
    const InstancingLayout& layout = *batch.instancing;
    const InstancingLayout::VectorsPerInstance places = layout.GetVectorsPerInstance();
    PrepareProceduralInstances(device);
    // The instance matrices already contain the terrain's position; a node's own matrix would add
    // it a second time.
    device.SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);

    for (uint32_t first = 0, end; first < batch.count; first = end)
    {
        const RenderNode& firstNode = queue.GetNode(batch.items[first].node);
        const uint32_t subMesh = batch.items[first].subMesh;
        InstanceRanges ranges;
        // The first item is compared with itself and so always taken, which makes the outer loop
        // move on by at least one.
        for (end = first; end < batch.count; ++end)
        {
            const RenderNode& node = queue.GetNode(batch.items[end].node);
            // Property sheets are compared by address, so equal values in two different sheets
            // still end the range.
            if (node.meshID != firstNode.meshID || batch.items[end].subMesh != subMesh ||
                node.GetProperties(subMesh) != firstNode.GetProperties(subMesh) ||
                node.renderingLayerMask != firstNode.renderingLayerMask)
                break;
            const auto& draw = *static_cast<const InstancedDraw*>(node.drawData);
            if (end > first && draw.cache) // each patch has buffers of its own
                break;
            ranges.runs.push_back(draw.GetRun());
            ranges.count += draw.GetGroup().count;
            // The vectors are laid out by batch item, so all instances of a node share a probe.
            // With 10 vectors for each item and the probe at 3, item 2 reads from vector 23 on.
            if (layout.HasLightProbes() && batch.instanceVectors)
                std::copy_n(batch.instanceVectors + size_t(end) * places.count + places.lightProbe,
                            std::size(InstanceLightProbe().vectors), ranges.probes.emplace_back().vectors);
        }
        DrawRanges(device, layout, ranges, firstNode, subMesh, channels);
    }
}
} // namespace

void* DetailInstancedMeshIntermediateRenderer::operator new(size_t size)
{
    return s_InstancedPool->Allocate(size);
}

void DetailInstancedMeshIntermediateRenderer::operator delete(void* memory)
{
    s_InstancedPool->Deallocate(memory);
}

// The translation and the moved bounds serve the base class. DrawInstances doesn't use them, as it
// draws from the matrices of the group.
DetailInstancedMeshIntermediateRenderer::DetailInstancedMeshIntermediateRenderer(const RenderParams& params, Mesh& mesh,
                                                                                 const DetailInstanceData& instances,
                                                                                 uint32_t group,
                                                                                 DetailInstanceCBCache* cache,
                                                                                 const Vector3f& terrainPosition)
    : MeshBoundIntermediateRenderer(params, mesh, 0, GetPlace(terrainPosition),
                                    instances.instances.groups[group].bounds,
                                    Move(instances.instances.groups[group].bounds, terrainPosition), nullptr)
    , m_Instances(&instances)
    , m_Group(group)
    , m_Cache(cache)
{
}

int32_t DetailInstancedMeshIntermediateRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    // Allocated before the node is added, so that a failure here leaves no node without its draw
    // data in the queue.
    void* const block = args.memory.Allocate(sizeof(InstancedDraw));
    const int32_t index = block ? MeshBoundIntermediateRenderer::AddAsRenderNode(queue, args) : kNoNode;
    if (index == kNoNode)
        return kNoNode;
    RenderNode& node = queue.GetNode(uint32_t(index));
    // InstancedDraw has plain pointers, so the node memory takes references that keep the
    // instances and the cache alive for the draws, even if this renderer goes first.
    args.memory.Hold(*m_Instances);
    if (m_Cache)
        args.memory.Hold(*m_Cache);
    // The mesh part is read from the old draw data before the pointer is replaced.
    node.drawData = new (block)
        InstancedDraw{static_cast<DrawData*>(node.drawData)->mesh, m_Instances.Get(), m_Group, m_Cache.Get()};
    node.capabilities = RenderNode::kCanBeInstanced | RenderNode::kIsAlwaysInstanced;
    node.draw = [](const RenderNodeQueue&, const RenderItem&, uint32_t) {}; // nothing without instancing
    node.drawBatch = &DrawInstances;
    return index;
}
