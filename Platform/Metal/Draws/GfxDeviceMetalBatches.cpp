#include "Platform/Metal/Draws/DrawArgumentsMetal.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/ScriptableRendering/Batches/ChunkedRowTable.h"

#include <algorithm>

namespace
{
constexpr uint32_t kAlignment = 256;

constexpr uint32_t RoundUp(uint32_t size)
{
    return (size + kAlignment - 1) / kAlignment * kAlignment;
}

/// Binds the buffers of a batch where both stages want them.
class BatchBinder
{
public:
    BatchBinder(MetalConstantBufferBinder& binder, const BatchedDraws& draws) : m_Binder(binder), m_Draws(draws)
    {
        // What the engine itself would bind there stays away.
        for (uint32_t binding = 0; binding < kBatchBindingCount; ++binding)
            ForStages(binding, [&](Gpu::Stage stage, uint32_t index)
                      { m_Binder.UnbindConstantBufferIndex(int32_t(index), stage); });
    }

    void Bind(uint32_t binding, const MetalBufferSlice& slice, uint64_t offset = 0) const
    {
        if (slice.buffer)
            ForStages(binding, [&](Gpu::Stage stage, uint32_t index)
                      { m_Binder.SetBoundBuffer(stage, index, slice.buffer, slice.offset + offset); });
    }
    void Bind(uint32_t binding, GfxBuffer* buffer, uint64_t offset = 0) const
    {
        if (buffer)
            Bind(binding, static_cast<GfxBufferMetal*>(buffer)->GetSlice(), offset);
    }

private:
    template <class Function>
    void ForStages(uint32_t binding, const Function& function) const
    {
        constexpr uint32_t kBits = 6;
        for (const Gpu::Stage stage : {Gpu::Stage::Vertex, Gpu::Stage::Fragment})
        {
            const uint32_t shift = stage == Gpu::Stage::Vertex ? 0 : kBits;
            if (const uint32_t index = m_Draws.bindings[binding] >> shift & ((1 << kBits) - 1))
                function(stage, index - 1);
        }
    }

    MetalConstantBufferBinder& m_Binder;
    const BatchedDraws& m_Draws;
};

MetalBufferSlice AllocateScratch(uint64_t size)
{
    return GetMainMetalDevice()->GetScratch().AllocateScratch(size, kAlignment);
}

/// A row for each batch, with room for shaders that read on behind the last.
MetalBufferSlice MakeRows(const BatchedDraws& draws, uint32_t stride)
{
    if (draws.rowStride == 0)
        return {};
    const uint64_t size = uint64_t(draws.batchCount) * stride;
    MetalBufferSlice rows = AllocateScratch(size + std::max(draws.rowSize, draws.rowStride));
    if (rows.buffer)
    {
        CopyBatchRows(draws, stride, rows.GetContents());
        rows.DidModifyRange(0, size);
    }
    return rows;
}

MetalBufferSlice MakeInstanceRows(const BatchedDraws& draws, uint32_t& outRowsPerDraw)
{
    if (!draws.instances)
        return {};
    const uint32_t mostBytes = GetMetalCaps().isAppleGpu ? uint32_t(INT32_MAX) : 65536; // of a constant buffer
    const std::span instances(draws.instances, draws.batchCount);
    const uint32_t size = ComputeChunkedRowTableSize(instances, mostBytes, kAlignment, outRowsPerDraw);
    MetalBufferSlice rows = size > 0 ? AllocateScratch(size) : MetalBufferSlice();
    if (rows.buffer)
    {
        FillChunkedRowTable(instances, mostBytes, kAlignment, rows.GetContents());
        rows.DidModifyRange(0, size);
    }
    return rows;
}
} // namespace

void GfxDeviceMetalBase::DrawBuffers(const BatchedDraws& draws)
{
    if (draws.batchCount > 0)
        DrawBatches(draws);
    FreeWithLabel(draws.batches, kMemTempJobAlloc);
}

void GfxDeviceMetalBase::DrawBatches(const BatchedDraws& draws)
{
    const uint32_t rowStride = RoundUp(draws.rowStride);
    const MetalBufferSlice rows = MakeRows(draws, rowStride);
    uint32_t instancesPerDraw = 0;
    const MetalBufferSlice instanceRows = MakeInstanceRows(draws, instancesPerDraw);
    const BatchBinder binder(m_Context.binder, draws);
    BeforeDrawCall();

    bool hasNewTextures = false;
    auto setTextures = [this, &hasNewTextures, next = draws.textures](ShaderType stage, uint32_t count) mutable
    {
        if (count > 0)
            SetTextures(stage, int32_t(count), next);
        hasNewTextures |= count > 0;
        next += count;
    };
    const DrawBuffersRange* ranges = draws.ranges;
    const VertexStreamSetup* streams = draws.streamSetups - 1;
    DrawArgumentsMetal arguments;
    uint64_t instanceOffset = 0;
    for (uint32_t i = 0; i < draws.batchCount; ++i)
    {
        const DrawBatch& batch = draws.batches[i];
        SetOddNegativeScale((batch.flags & DrawBatch::kMirrored) != 0);
        setTextures(kShaderFragment, batch.objectTextureCount);
        if (batch.flags & DrawBatch::kNewStreams)
        {
            ++streams;
            arguments = DrawArgumentsMetal(streams->indexBuffer, 0, streams->streams, nullptr, streams->streamCount,
                                           streams->declaration);
        }
        binder.Bind(kBatchRows, rows, uint64_t(i) * rowStride);
        if (batch.flags & DrawBatch::kNewMaterial)
            binder.Bind(kBatchMaterial, batch.constantBuffer);
        for (uint32_t stage = 0; stage < std::size(batch.materialTextureCounts); ++stage)
            setTextures(ShaderType(kShaderVertex + stage), batch.materialTextureCounts[stage]);
        arguments.ranges = ranges;
        arguments.rangeCount = batch.rangeCount;
        ranges += batch.rangeCount;

        DrawSetupResult setup;
        if (batch.rangeCount > 0)
            setup = PrepareDrawPipeline(arguments, arguments.ranges[0].topology, false);
        if (std::exchange(hasNewTextures, false))
            ApplyDeviceTextureBindings(false);
        const auto draw = [&]
        {
            if (setup.isReady)
                DrawForEyes([&](uint32_t instanceMultiplier)
                            { IssueDrawRanges(setup, arguments, instanceMultiplier); });
        };
        if (!draws.instances)
        {
            draw();
            continue;
        }

        const DrawBatchInstances& instances = draws.instances[i];
        if (batch.flags & DrawBatch::kNewMetadata)
            for (uint32_t kind = 0; kind < std::size(instances.metadata); ++kind)
                binder.Bind(kBatchMetadata + kind, instances.metadata[kind]);
        if (batch.flags & DrawBatch::kNewInstanceBuffer && instances.buffer != kNoGfxBufferID)
            binder.Bind(kBatchInstanceBuffer, FindMetalBuffer(instances.buffer), instances.offset);
        DrawBuffersRange range = batch.rangeCount > 0 ? *arguments.ranges : DrawBuffersRange();
        arguments.ranges = &range;
        for (uint64_t left = instanceRows.buffer ? instances.count : 0; left > 0; left -= range.instanceCount)
        {
            range.instanceCount = uint32_t(std::min<uint64_t>(left, instancesPerDraw));
            binder.Bind(kBatchInstances, instanceRows, instanceOffset);
            instanceOffset += GetChunkStride(range.instanceCount, kAlignment);
            draw();
        }
    }
    SetOddNegativeScale(false);
    AfterDrawCallState();
}
