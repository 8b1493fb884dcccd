/*
 * Turns the instructions of a canvas into batches and geometry on job threads.
 * ScheduleCanvasBatching waits for the previous run, readies the buffers, and gives a new block to
 * each run of instructions that has lost its own. FillBlock then fills those blocks in parallel,
 * MakeBatches combines new and kept blocks into sorted batches, and a geometry job behind
 * batchingFence writes the buffers. One BatchingRun carries the data between the jobs, and the
 * cache carries blocks and order over to the next call.
 */
#include "Modules/UI/Batching/CanvasBatching.h"

#include "Modules/UI/Batching/CanvasBatchCache.h"
#include "Modules/UI/Batching/PrepareCanvasBatches.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_SplitInstructions("Canvas.SplitInstructionsJob", kProfilerRender);
static ProfilerMarker s_CombineInstructions("Canvas.CombineInstructionsJob", kProfilerRender);
static ProfilerMarker s_SortJob("Canvas.SortJob", kProfilerRender);
static ProfilerMarker s_PrepareBatches("Canvas.PrepareBatchesJob", kProfilerRender);

namespace
{
/// The data that the jobs hand on from one to the next.
struct BatchingRun
{
    const dynamic_array<CanvasRendererHandle*>* handles;
    CanvasBatchCache* cache;
    CanvasBatchOutput* output;
    CanvasGeometryJob* geometry;
    bool isAlwaysGamma;
    // Indices into the cache's runs, each listed once. With {2, 5}, job index 1 fills the block of
    // run 5.
    dynamic_array<uint32_t> changedRuns{kMemTempJobAlloc};
};

// Several of these run at once. Each writes only to the block of its own run, and shares the
// handles and settings for reading.
void FillBlock(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_SplitInstructions);
    const auto& run = *static_cast<BatchingRun*>(userData);
    const CanvasBatchCache::Run& changed = run.cache->runs[run.changedRuns[index]];
    changed.block->Fill({run.handles->data() + changed.begin, run.handles->data() + changed.end}, run.cache->settings);
}

// Runs when all blocks are filled. The steps depend on each other: the order must know the parts
// before it sorts them, the grid of the sort needs the complete bounds, and batches are read from
// the sorted order.
void MakeBatches(void* userData)
{
    auto& run = *static_cast<BatchingRun*>(userData);
    CanvasBatchCache& cache = *run.cache;
    {
        const ProfilerMarker::AutoSample sample(s_CombineInstructions);
        cache.UpdateOrder();
    }
    // Kept blocks count here as well as new ones, since the bounds and the geometry cover the
    // whole canvas.
    for (const CanvasBatchCache::Run& part : cache.runs)
    {
        run.output->bounds.Encapsulate(part.block->bounds);
        run.geometry->blocks.push_back(part.block);
    }
    {
        const ProfilerMarker::AutoSample sample(s_SortJob);
        cache.order.Sort(run.output->bounds);
    }
    {
        const ProfilerMarker::AutoSample sample(s_PrepareBatches);
        PrepareCanvasBatches(*run.output, cache.order, run.isAlwaysGamma, run.geometry->parts);
    }
    // This is the last user of the run, so it deletes it; the scheduling side must not touch it
    // after the jobs have started.
    DeleteWithLabel(&run, kMemTempJobAlloc);
}

uint32_t GetChannelMask(uint32_t shaderChannels)
{
    // Canvas::ShaderChannels, in their order
    constexpr uint32_t kChannels[] = {kChannelTexCoord0 + 1, kChannelTexCoord0 + 2, kChannelTexCoord0 + 3,
                                      kChannelNormal, kChannelTangent};
    // Position, colour and the first texture coordinates are there whatever the canvas asks for.
    // Bit i adds kChannels[i]: a value of 9 has bits 0 and 3, and adds the second texture
    // coordinates and the normal.
    uint32_t mask = 1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0;
    for (uint32_t i = 0; i < std::size(kChannels); ++i)
        if (shaderChannels >> i & 1)
            mask |= 1 << kChannels[i];
    return mask;
}

void UpdateGeometryBuffers(CanvasBatchOutput& output, const CanvasBatchData& data,
                           const CanvasBatchingParameters& parameters)
{
    VertexAttributeFormats formats = kDefaultVertexChannelFormats;
    // All four sets get the same dimension, held to what a layout may have: 1 becomes 2, and 7
    // becomes 4.
    for (uint32_t i = kChannelTexCoord0; i < kChannelTexCoord0 + 4; ++i)
        formats.channels[i].dimension = uint8_t(std::clamp(parameters.texCoordDimension, 2U, 4U));
    output.layout = {};
    output.vertexStride = BuildSingleStreamChannels(output.layout, formats, GetChannelMask(parameters.shaderChannels));

    const size_t vertexSize = size_t(data.vertexTotal) * output.vertexStride;
    const size_t indexSize = size_t(data.indexTotal) * sizeof(uint16_t);
    // Old buffers are written again only if nobody else has a reference, since a renderer that
    // holds them may not have been drawn yet. They must also be large enough and have the same
    // stride.
    const CanvasGeometryBuffers* const old = output.buffers.Get();
    if (old && old->IsOnlyReference() && vertexSize <= old->vertices->GetDesc().size &&
        output.vertexStride == old->vertices->GetDesc().stride && indexSize <= old->indices->GetDesc().size)
        return;
    output.buffers = {};
    if (vertexSize == 0 || indexSize == 0)
        return;
    output.buffers = Adopt(NewWithLabel<CanvasGeometryBuffers>(kMemRenderer, kMemRenderer));
    // Jobs write into them.
    GfxDevice& device = *GetGfxDevice();
    output.buffers->vertices = device.CreateAndInitBuffer(
        {.size = vertexSize, .stride = output.vertexStride, .target = kGfxBufferVertex, .mode = kGfxBufferModeDiscard},
        nullptr);
    output.buffers->indices = device.CreateAndInitBuffer(
        {.size = indexSize, .stride = sizeof(uint16_t), .target = kGfxBufferIndex, .mode = kGfxBufferModeDiscard},
        nullptr);
}

// Blocks hold vertices that were written with the old settings, so a difference in any of them
// drops all blocks. The caller has to make new ones afterwards.
void ApplySettings(CanvasBatchCache& cache, const CanvasBlockSettings& settings)
{
    if (cache.settings == settings)
        return;
    cache.settings = settings;
    for (CanvasBatchCache::Run& run : cache.runs)
        run.block = {};
}
} // namespace

void ScheduleCanvasBatching(CanvasBatchData& data, const CanvasBatchingParameters& parameters, bool isVisible)
{
    constexpr uint32_t kLeastBlocks = 8; // of a job
    CanvasBatchOutput& output = data.output;
    // The jobs of the last call may still be using the output and the cache, so nothing here may
    // change before they are done.
    output.Sync();
    output.batches.clear();
    output.usedSubBatchCount = 0;
    output.bounds = {};
    UpdateGeometryBuffers(output, data, parameters);
    // Runs without a block stay so when it ends here, and get theirs in a later call.
    if (!isVisible || data.handles.empty() || !output.buffers)
        return;

    auto* const geometry = NewWithLabel<CanvasGeometryJob>(kMemTempJobAlloc);
    geometry->vertexStride = output.vertexStride;

    const bool convertsColors = GetActiveColorSpace() == kLinearColorSpace && !parameters.isAlwaysGamma;
    auto* const run = NewWithLabel<BatchingRun>(kMemTempJobAlloc);
    run->handles = &data.handles;
    run->cache = data.cache;
    ApplySettings(*data.cache, {output.layout, output.vertexStride, convertsColors, parameters.isOnScreen});
    run->output = &output;
    run->geometry = geometry;
    run->isAlwaysGamma = parameters.isAlwaysGamma;
    // Blocks are made here rather than in the jobs, so that the runs themselves don't change while
    // several jobs read them. ApplySettings must have come first, as it empties runs.
    for (uint32_t i = 0; i < data.cache->runs.size(); ++i)
        if (SharedObjectRef<CanvasBlock>& block = data.cache->runs[i].block; !block)
        {
            block = Adopt(NewWithLabel<CanvasBlock>(kMemRenderer, kMemRenderer));
            run->changedRuns.push_back(i);
        }
    ScheduleJobForEach(output.batchingFence, &FillBlock, run, uint32_t(run->changedRuns.size()), &MakeBatches,
                       kLeastBlocks);

    // The geometry job waits for batchingFence, because MakeBatches is what gives it its blocks
    // and parts.
    output.geometryFence = CreateGeometryJobFence();
    const GeometryJobEntry entry = {output.geometryFence,
                                    geometry,
                                    output.batchingFence,
                                    {output.buffers->vertices, 0, data.vertexTotal * output.vertexStride},
                                    {output.buffers->indices, 0, data.indexTotal * uint32_t(sizeof(uint16_t))}};
    GetGfxDevice()->ScheduleGeometryJobs(&CanvasGeometryJob::Run, &entry, 1);
}
