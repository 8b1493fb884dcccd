#include "Modules/UI/Batching/CanvasBatching.h"

#include "Modules/UI/Batching/CanvasGeometry.h"
#include "Modules/UI/Batching/SplitInstruction.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <span>

static ProfilerMarker s_SplitInstructions("Canvas.SplitInstructionsJob", kProfilerRender);
static ProfilerMarker s_CombineInstructions("Canvas.CombineInstructionsJob", kProfilerRender);
static ProfilerMarker s_SortJob("Canvas.SortJob", kProfilerRender);
static ProfilerMarker s_PrepareBatches("Canvas.PrepareBatchesJob", kProfilerRender);

namespace
{
/// What the jobs hand on from one to the next. Each frees what only it needed.
struct BatchingRun
{
    struct Block
    {
        dynamic_array<SplitInstruction> instructions{kMemTempJobAlloc};
        MinMaxAABB bounds;
    };

    const CanvasBatchData* data;
    CanvasBatchOutput* output;
    CanvasGeometryJob* geometry;
    bool isOnScreen;
    bool isAlwaysGamma;
    JobBlock ranges[kMaximumJobBlocks];
    Block blocks[kMaximumJobBlocks];
};

bool IsFullyTransparent(const VertexData& vertices)
{
    constexpr float kLeastAlpha = 0.001F;
    const ChannelInfo& channel = vertices.GetChannel(kChannelColor);
    if (!vertices.GetData() || !channel.IsPresent() || channel.dimension != 4)
        return false;
    const uint32_t stride = vertices.GetStreamOfChannel(kChannelColor).stride;
    const uint8_t* const first = vertices.GetData() + vertices.GetChannelOffset(kChannelColor);
    const auto allAre = [&](auto isTransparent)
    {
        for (uint32_t i = 0; i < vertices.GetVertexCount(); ++i)
            if (!isTransparent(first + size_t(i) * stride))
                return false;
        return true;
    };
    if (channel.format == kVertexUNorm8)
        return allAre([](const uint8_t* color) { return color[3] == 0; });
    return channel.format == kVertexFloat &&
           allAre([](const uint8_t* color) { return reinterpret_cast<const float*>(color)[3] <= kLeastAlpha; });
}

bool IsSeen(const CanvasRenderInstruction& instruction, bool isOnScreen)
{
    const Vector3f size = instruction.canvasBox.m_Max - instruction.canvasBox.m_Min;
    return !(instruction.flags & CanvasRenderInstruction::kCulled) && instruction.mesh &&
           (!isOnScreen || (size.x > 0 && size.y > 0)) && instruction.inheritedAlpha > 0 && instruction.color.a > 0 &&
           !((instruction.flags & CanvasRenderInstruction::kCullTransparent) &&
             IsFullyTransparent(instruction.mesh->vertices));
}

void SplitInstructions(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_SplitInstructions);
    auto& run = *static_cast<BatchingRun*>(userData);
    BatchingRun::Block& block = run.blocks[index];
    dynamic_array<CanvasGeometryInstruction>& geometry = run.geometry->blocks[index].instructions;
    const std::span sources(run.data->instructions.data() + run.ranges[index].first, run.ranges[index].count);
    size_t mostDraws = 0;
    for (const CanvasRenderInstruction& source : sources)
        mostDraws += source.drawCount;
    geometry.reserve(mostDraws); // they must not move any more
    block.instructions.reserve(sources.size());
    for (const CanvasRenderInstruction& source : sources)
    {
        if (source.flags & CanvasRenderInstruction::kNestedCanvas)
        {
            block.instructions.push_back({&source, source.flags});
            continue;
        }
        if (!IsSeen(source, run.isOnScreen))
            continue;
        ColorRGBAf color = run.geometry->convertsColors ? GammaToLinearSpace(source.color) : source.color;
        color.a = source.color.a * source.inheritedAlpha;
        for (uint32_t draw = 0; draw < source.drawCount; ++draw)
            if (CanWriteSubMesh(*source.mesh, draw))
            {
                const SubMesh& subMesh = source.mesh->subMeshes[draw];
                geometry.push_back({source.mesh, draw, source.toCanvas, color});
                block.instructions.push_back({&source, source.flags, source.materials[draw], source.mainTexture,
                                              subMesh.vertexCount, subMesh.indexCount, &geometry.back()});
                block.bounds.Encapsulate(source.canvasBox);
            }
    }
}

void MakeBatches(void* userData)
{
    auto& run = *static_cast<BatchingRun*>(userData);
    dynamic_array<SplitInstruction>& all = run.blocks[0].instructions;
    MinMaxAABB& bounds = run.blocks[0].bounds;
    {
        const ProfilerMarker::AutoSample sample(s_CombineInstructions);
        for (BatchingRun::Block* block = run.blocks + 1; block != std::end(run.blocks); ++block)
        {
            all.insert(all.end(), block->instructions.begin(), block->instructions.end());
            bounds.Encapsulate(block->bounds);
        }
    }
    {
        const ProfilerMarker::AutoSample sample(s_SortJob);
        SortSplitInstructions(all, bounds);
    }
    {
        const ProfilerMarker::AutoSample sample(s_PrepareBatches);
        PrepareCanvasBatches(*run.output, all, run.isAlwaysGamma);
        run.output->bounds = bounds;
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
    auto* const made = NewWithLabel<CanvasGeometryBuffers>(kMemRenderer, kMemRenderer);
    output.buffers = SharedObjectRef<CanvasGeometryBuffers>(made);
    made->Release(); // the output holds it
    // Jobs write into them.
    GfxDevice& device = *GetGfxDevice();
    made->vertices = device.CreateAndInitBuffer(
        {.size = vertexSize, .stride = output.vertexStride, .target = kGfxBufferVertex, .mode = kGfxBufferModeDiscard},
        nullptr);
    made->indices = device.CreateAndInitBuffer(
        {.size = indexSize, .stride = sizeof(uint16_t), .target = kGfxBufferIndex, .mode = kGfxBufferModeDiscard},
        nullptr);
}
} // namespace

void ScheduleCanvasBatching(CanvasBatchData& data, const CanvasBatchingParameters& parameters, bool isVisible)
{
    constexpr uint64_t kLeastInstructions = 1024; // of a job
    CanvasBatchOutput& output = data.output;
    output.Sync();
    output.batches.clear();
    output.usedSubBatchCount = 0;
    output.bounds = {};
    UpdateGeometryBuffers(output, data, parameters);
    if (!isVisible || data.instructions.empty() || !output.buffers)
        return;

    auto* const geometry = NewWithLabel<CanvasGeometryJob>(kMemTempJobAlloc);
    geometry->layout = output.layout;
    geometry->stride = output.vertexStride;
    geometry->convertsColors = GetActiveColorSpace() == kLinearColorSpace && !parameters.isAlwaysGamma;

    auto* const run = NewWithLabel<BatchingRun>(kMemTempJobAlloc);
    run->data = &data;
    run->output = &output;
    run->geometry = geometry;
    run->isOnScreen = parameters.isOnScreen;
    run->isAlwaysGamma = parameters.isAlwaysGamma;
    geometry->blockCount = SplitIntoJobBlocks(run->ranges, data.instructions.size(), kLeastInstructions);
    ScheduleJobForEach(output.batchingFence, &SplitInstructions, run, uint32_t(geometry->blockCount), &MakeBatches);

    output.geometryFence = CreateGeometryJobFence();
    const GeometryJobEntry entry = {output.geometryFence,
                                    geometry,
                                    output.batchingFence,
                                    {output.buffers->vertices, 0, data.vertexTotal * output.vertexStride},
                                    {output.buffers->indices, 0, data.indexTotal * uint32_t(sizeof(uint16_t))}};
    GetGfxDevice()->ScheduleGeometryJobs(&CanvasGeometryJob::Run, &entry, 1);
}
