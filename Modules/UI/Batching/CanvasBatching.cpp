#include "Modules/UI/Batching/CanvasBatching.h"

#include "Modules/UI/Batching/CanvasBatchCache.h"
#include "Modules/UI/Batching/PrepareCanvasBatches.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_SplitInstructions("Canvas.SplitInstructionsJob", kProfilerRender);
static ProfilerMarker s_CombineInstructions("Canvas.CombineInstructionsJob", kProfilerRender);
static ProfilerMarker s_SortJob("Canvas.SortJob", kProfilerRender);
static ProfilerMarker s_PrepareBatches("Canvas.PrepareBatchesJob", kProfilerRender);

namespace
{
/// What the jobs hand on from one to the next.
struct BatchingRun
{
    const dynamic_array<CanvasRenderInstruction>* instructions;
    CanvasBatchCache* cache;
    CanvasBatchOutput* output;
    CanvasGeometryJob* geometry;
    bool isAlwaysGamma;
    dynamic_array<uint32_t> newBlocks{kMemTempJobAlloc};
};

void FillBlock(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_SplitInstructions);
    const auto& run = *static_cast<BatchingRun*>(userData);
    const uint32_t number = run.newBlocks[index];
    const size_t first = size_t(number) * CanvasBlock::kInstructionCount;
    const size_t count = std::min<size_t>(CanvasBlock::kInstructionCount, run.instructions->size() - first);
    run.cache->blocks[number]->Fill({run.instructions->data() + first, count}, run.cache->settings);
}

/// Has the order know all parts, of which most haven't changed.
void CombineBlocks(CanvasBatchCache& cache)
{
    const ProfilerMarker::AutoSample sample(s_CombineInstructions);
    size_t partCount = 0;
    for (const auto& block : cache.blocks)
        partCount += block->parts.size();
    cache.order.Resize(partCount);
    uint32_t place = 0;
    for (const auto& block : cache.blocks)
    {
        if (std::exchange(block->firstPart, place) != place)
            for (uint32_t i = 0; i < block->parts.size(); ++i)
                cache.order.SetPart(place + i, block->parts[i]);
        place += uint32_t(block->parts.size());
    }
}

void MakeBatches(void* userData)
{
    auto& run = *static_cast<BatchingRun*>(userData);
    CanvasBatchCache& cache = *run.cache;
    CombineBlocks(cache);
    for (const auto& block : cache.blocks)
        run.output->bounds.Encapsulate(block->bounds);
    {
        const ProfilerMarker::AutoSample sample(s_SortJob);
        cache.order.Sort(run.output->bounds);
    }
    {
        const ProfilerMarker::AutoSample sample(s_PrepareBatches);
        PrepareCanvasBatches(*run.output, cache.order, run.isAlwaysGamma, run.geometry->parts);
        run.geometry->blocks = cache.blocks;
    }
    DeleteWithLabel(&run, kMemTempJobAlloc);
}

uint32_t GetChannelMask(uint32_t shaderChannels)
{
    // Canvas::ShaderChannels, in their order
    constexpr uint32_t kChannels[] = {kChannelTexCoord0 + 1, kChannelTexCoord0 + 2, kChannelTexCoord0 + 3,
                                      kChannelNormal, kChannelTangent};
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
    for (uint32_t i = kChannelTexCoord0; i < kChannelTexCoord0 + 4; ++i)
        formats.channels[i].dimension = uint8_t(std::clamp(parameters.texCoordDimension, 2U, 4U));
    output.layout = {};
    output.vertexStride = BuildSingleStreamChannels(output.layout, formats, GetChannelMask(parameters.shaderChannels));

    const size_t vertexSize = size_t(data.vertexTotal) * output.vertexStride;
    const size_t indexSize = size_t(data.indexTotal) * sizeof(uint16_t);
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

/// Without what has changed since the last time.
CanvasBatchCache& GetCache(CanvasBatchData& data, const CanvasBlockSettings& settings)
{
    if (data.cache && data.cache->settings != settings)
        DeleteWithLabel(std::exchange(data.cache, nullptr), kMemRenderer);
    if (!data.cache)
        data.cache = NewWithLabel<CanvasBatchCache>(kMemRenderer, settings);
    data.cache->blocks.resize((data.instructions.size() + CanvasBlock::kInstructionCount - 1) /
                              CanvasBlock::kInstructionCount);
    return *data.cache;
}
} // namespace

void ScheduleCanvasBatching(CanvasBatchData& data, const CanvasBatchingParameters& parameters, bool isVisible)
{
    constexpr uint32_t kLeastBlocks = 8; // of a job
    CanvasBatchOutput& output = data.output;
    output.Sync();
    output.batches.clear();
    output.usedSubBatchCount = 0;
    output.bounds = {};
    UpdateGeometryBuffers(output, data, parameters);
    if (!isVisible || data.instructions.empty() || !output.buffers)
        return;

    auto* const geometry = NewWithLabel<CanvasGeometryJob>(kMemTempJobAlloc);
    geometry->vertexStride = output.vertexStride;

    const bool convertsColors = GetActiveColorSpace() == kLinearColorSpace && !parameters.isAlwaysGamma;
    auto* const run = NewWithLabel<BatchingRun>(kMemTempJobAlloc);
    run->instructions = &data.instructions;
    run->cache = &GetCache(data, {output.layout, output.vertexStride, convertsColors, parameters.isOnScreen});
    run->output = &output;
    run->geometry = geometry;
    run->isAlwaysGamma = parameters.isAlwaysGamma;
    for (uint32_t i = 0; i < run->cache->blocks.size(); ++i)
        if (SharedObjectRef<CanvasBlock>& block = run->cache->blocks[i]; !block)
        {
            block = Adopt(NewWithLabel<CanvasBlock>(kMemRenderer, kMemRenderer));
            run->newBlocks.push_back(i);
        }
    ScheduleJobForEach(output.batchingFence, &FillBlock, run, uint32_t(run->newBlocks.size()), &MakeBatches,
                       kLeastBlocks);

    output.geometryFence = CreateGeometryJobFence();
    const GeometryJobEntry entry = {output.geometryFence,
                                    geometry,
                                    output.batchingFence,
                                    {output.buffers->vertices, 0, data.vertexTotal * output.vertexStride},
                                    {output.buffers->indices, 0, data.indexTotal * uint32_t(sizeof(uint16_t))}};
    GetGfxDevice()->ScheduleGeometryJobs(&CanvasGeometryJob::Run, &entry, 1);
}
