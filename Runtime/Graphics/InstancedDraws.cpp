/*
 * Draws many instances with few calls, by cutting them into chunks whose properties go into
 * constant buffers. Both functions that draw hand DrawInstancedChunks a `fill` and a `draw`
 * callback, which run in turn for each chunk. Large chunks are filled by a job when there is a
 * render thread; it owns copies of its inputs, deletes itself, and its fence goes along with the
 * buffers. `draw` cuts a chunk further wherever the mesh or the winding changes, and tells the
 * shader where in the chunk each call begins.
 */
#include "Runtime/Graphics/InstancedDraws.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/InstanceProbeRecord.h"
#include "Runtime/Graphics/Instancing/InstanceWriters.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>

static ProfilerMarker s_DrawInstanced("Batch.DrawInstanced", kProfilerRender);

// --- Filling, on jobs where a render thread can wait for them ---

namespace
{
/// Owns copies of all that it reads, except for render nodes.
struct FillJob
{
    // The array of block pointers has to be copied: InstanceBuffers::EndChunk sets its own
    // pointers to null once the job is scheduled, which may be before the job has read them.
    FillJob(const InstancingLayout& layout, uint8_t* const* inBlocks, uint32_t inFirst, uint32_t inCount)
        : attributes(layout.GetAttributes())
        , blocks(inBlocks, inBlocks + layout.GetBufferCount(), kMemTempJobAlloc)
        , material(layout.GetMaterial())
        , first(inFirst)
        , count(inCount)
    {
    }

    const InstancedAttributeLayout attributes;
    const dynamic_array<uint8_t*> blocks;
    const SharedObjectRef<const SharedMaterialData> material;
    const uint32_t first, count;
};

struct NodeFillJob : FillJob
{
    // Only the chunk's own slice is copied, so the base gets 0 as its first instance rather than
    // `inFirst`. For first 500 and count 100, items 500 to 599 become 0 to 99, and the vectors
    // start at 500 times the number per instance.
    NodeFillJob(const InstancingLayout& layout, uint8_t* const* inBlocks, uint32_t inFirst, uint32_t inCount,
                const InstanceList& source)
        : FillJob(layout, inBlocks, 0, inCount)
        , items(source.items + inFirst, source.items + inFirst + inCount, kMemTempJobAlloc)
        , vectors(source.vectors + size_t(inFirst) * source.vectorsPerInstance.count,
                  source.vectors + size_t(inFirst + inCount) * source.vectorsPerInstance.count, kMemTempJobAlloc)
        , materials(source.materials + inFirst, source.materials + inFirst + inCount, kMemTempJobAlloc)
        , instances(source)
    {
        // The copied list still points to the arrays of the batch, so these pointers are turned to
        // the job's copies. `nodes` stays as it is, which is why the queue has to know the fence.
        instances.items = items.data();
        instances.vectors = vectors.data();
        instances.materials = materials.data();
    }
    void Run() const
    {
        FillInstanceProperties(attributes, blocks.data(), first, count, *material->properties, instances);
    }

    const dynamic_array<RenderItem> items;
    const dynamic_array<Vector4f> vectors;
    const dynamic_array<const SharedMaterialData*> materials; ///< the nodes hold them
    InstanceList instances;
};

struct SheetFillJob : FillJob
{
    // Here `inFirst` is kept, because the arrays of the sheet are read in place and begin with the
    // first instance of the whole draw. The copied record holds a reference to the sheet as long
    // as the job lives.
    SheetFillJob(const InstancingLayout& layout, uint8_t* const* inBlocks, uint32_t inFirst, uint32_t inCount,
                 const InstanceProbeRecord& source)
        : FillJob(layout, inBlocks, inFirst, inCount), instances(source)
    {
    }
    void Run() const
    {
        FillInstancePropertiesFromSheetArrays(attributes, blocks.data(), first, count, *material->properties,
                                              instances);
    }

    const InstanceProbeRecord instances;
};

/// Other devices wait at once, and drawing jobs had better do it themselves.
bool IsWorthAJob(uint32_t instanceCount)
{
    constexpr uint32_t kFewestInstances = 64;
    return g_GfxThreadingMode == kGfxThreadingModeThreaded && instanceCount >= kFewestInstances;
}

template <class Job, class... Arguments>
JobFence ScheduleFillJob(const Arguments&... arguments)
{
    // The job belongs to this function once it is scheduled, and is deleted with the label it was
    // allocated with.
    const auto run = [](void* userData)
    {
        auto* const job = static_cast<Job*>(userData);
        job->Run();
        DeleteWithLabel(job, kMemTempJobAlloc);
    };
    return ScheduleJob(run, NewWithLabel<Job>(kMemTempJobAlloc, arguments...));
}

/// Shaders add this to the number of the instance, to find its place in the arrays. They round it down.
void SetBaseInstance(GfxDevice& device, uint32_t base)
{
    static const FastPropertyName s_BaseInstance("quarn_BaseInstanceID");
    ShaderPropertySheet sheet(kMemTempAlloc);
    // Half is added so that a small error in the float can't round down to the instance before:
    // base 7 is sent as 7.5 and read as 7.
    sheet.SetFloat(s_BaseInstance, float(base) + 0.5F);
    device.SetShaderPropertiesCopied(sheet);
}

void DrawInstances(GfxDevice& device, const DrawMeshData& mesh, uint32_t subMesh, uint32_t channels, uint32_t count)
{
    if (!mesh.CanBeDrawn())
        return;
    DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, subMesh);
    range.instanceCount = count;
    DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
}
} // namespace

const DrawMeshData& GetNodeMesh(const RenderNode& node)
{
    return *static_cast<const DrawMeshData*>(node.drawData);
}

void ApplyPlaceOfInstances(GfxDevice& device, const InstancingLayout& layout, const RenderNode& first)
{
    if (layout.HasMatrices())
        device.SetOddNegativeScale((first.transformType & kTransformTypeNegativeScale) != 0);
    else
        device.SetWorldMatrixAndType(first.worldMatrix, first.transformType, &first);
}

void DrawInstancedRenderNodes(GfxDevice& device, const RenderNodeQueue& queue, const RenderBatch& batch,
                              uint32_t channels, const DrawMeshData& (*getMesh)(const RenderNode&))
{
    const ProfilerMarker::AutoSample sample(s_DrawInstanced);
    const InstancingLayout& layout = *batch.instancing;
    ApplyPlaceOfInstances(device, layout, queue.GetNode(batch.items[0].node));
    InstanceList instances = {&queue, batch.items, batch.instanceVectors, layout.GetVectorsPerInstance()};
    instances.previousMatrixFrame = batch.previousMatrixFrame;
    instances.materials = batch.materials;
    const auto fill = [&](uint32_t first, uint32_t count, uint8_t* const* blocks)
    {
        JobFence fence;
        // The fence goes two ways. The queue keeps it because the job still reads the nodes, and
        // the return value goes with the upload of the blocks. An empty fence means that they are
        // already filled.
        if (IsWorthAJob(count))
            queue.AddPendingFence(fence = ScheduleFillJob<NodeFillJob>(layout, blocks, first, count, instances));
        else
            FillInstanceProperties(layout.GetAttributes(), blocks, first, count, *layout.GetMaterial()->properties,
                                   instances);
        return fence;
    };
    const auto getItemMesh = [&](uint32_t item) -> const DrawMeshData&
    { return getMesh(queue.GetNode(batch.items[item].node)); };
    const auto draw = [&](uint32_t first, uint32_t count)
    {
        // Each round draws a run of neighbours with the same sub-mesh and buffers. For meshes A,
        // A, B in a chunk that begins at instance 500, it draws 2 instances from base 0, then 1
        // from base 2. The base counts from the chunk's start because the blocks hold this chunk
        // alone.
        for (uint32_t begin = first, end; begin < first + count; begin = end)
        {
            const DrawMeshData& mesh = getItemMesh(begin);
            const uint32_t subMesh = batch.items[begin].subMesh;
            end = begin + 1;
            while (end < first + count && batch.items[end].subMesh == subMesh && getItemMesh(end).HasSameBuffers(mesh))
                ++end;
            SetBaseInstance(device, begin - first);
            DrawInstances(device, mesh, subMesh, channels, end - begin);
        }
    };
    DrawInstancedChunks(device, layout, batch.count, fill, draw);
}

void DrawMeshInstancedFromPropertyArrays(GfxDevice& device, const InstancingLayout& layout,
                                         const InstanceProbeRecord& instances, const DrawMeshData& mesh,
                                         uint32_t subMesh, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_DrawInstanced);
    const FastPropertyName places = GetBuiltinInstancedProperty(kInstancedObjectToWorld).name;
    const auto fill = [&](uint32_t first, uint32_t count, uint8_t* const* blocks)
    {
        if (IsWorthAJob(count))
            return ScheduleFillJob<SheetFillJob>(layout, blocks, first, count, instances);
        FillInstancePropertiesFromSheetArrays(layout.GetAttributes(), blocks, first, count,
                                              *layout.GetMaterial()->properties, instances);
        return JobFence();
    };
    // The record must have a sheet, as it is used without a test; one from the default constructor
    // has none.
    device.SetShaderPropertiesShared(*instances.GetSheet());
    const std::span<const Matrix4x4f> matrices = instances.GetSheet()->GetMatrixArray(places);
    const auto isMirrored = [&](uint32_t instance) { return matrices[instance].GetDeterminant() < 0; };
    const auto draw = [&](uint32_t first, uint32_t count)
    {
        // The winding is a state of the device, so one call can't mix mirrored instances with
        // others. Determinants with the signs + + - + make three draws, with the bases 0, 2 and 3.
        for (uint32_t begin = first, end; begin < first + count; begin = end)
        {
            const bool areMirrored = isMirrored(begin);
            end = begin + 1;
            while (end < first + count && isMirrored(end) == areMirrored)
                ++end;
            device.SetOddNegativeScale(areMirrored);
            SetBaseInstance(device, begin - first);
            DrawInstances(device, mesh, subMesh, channels, end - begin);
        }
    };
    DrawInstancedChunks(device, layout, uint32_t(matrices.size()), fill, draw);
    device.SetOddNegativeScale(false); // not for what scripts draw next
}

void PrepareProceduralInstances(GfxDevice& device)
{
    // DrawInstancedRenderNodes resets neither of these values, so those of a mirrored batch or of
    // a later run could otherwise still be in force.
    device.SetOddNegativeScale(false);
    SetBaseInstance(device, 0);
}

void PrepareSinglePassInstanceBuffers(InstanceBuffers& buffers, const InstancingLayout& layout, uint32_t instanceCount)
{
    // The same empty sheet serves as the material and as the sheet of the draw, so the blocks get
    // zeros, or ones for the probes' occlusion. It is declared before the record, which therefore
    // lets go of it first.
    const ShaderPropertySheet nothing(kMemTempAlloc);
    const InstanceProbeRecord instances(nothing, nullptr, nullptr, nullptr, -1, 0);
    buffers.BeginChunk(instanceCount);
    FillInstancePropertiesFromSheetArrays(layout.GetAttributes(), buffers.GetBlocks(), 0, buffers.GetInstanceCount(),
                                          nothing, instances);
    buffers.EndChunk();
}
