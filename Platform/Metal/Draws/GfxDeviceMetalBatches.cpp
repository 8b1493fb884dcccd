/*
 * Issues a list of prepared batches with as few changes of state between them as their flags
 * allow. Per-batch rows and instance rows are first written to scratch buffers; BatchDrawer then
 * goes through the batches, binding what is new and drawing their ranges. Textures, stream setups,
 * ranges and instance rows lie one after the other in shared arrays without indices, so the
 * batches have to be drawn once each and in order. BatchBinder puts buffers where the vertex and
 * fragment stages expect them.
 */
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
/// Binds the buffers of a batch where both stages want them.
class BatchBinder
{
public:
    BatchBinder(MetalConstantBufferBinder& binder, const BatchedDraws& draws) : m_Binder(binder), m_Draws(draws)
    {
        // The engine's own bindings for these places stay away.
        for (uint32_t binding = 0; binding < kBatchBindingCount; ++binding)
            ForStages(binding, [&](Gpu::Stage stage, uint32_t index)
                      { m_Binder.UnbindConstantBufferIndex(int32_t(index), stage); });
    }

    // Without a buffer, the place keeps what an earlier batch bound there.
    void Bind(uint32_t binding, const MetalBufferSlice& slice, uint64_t offset = 0) const
    {
        if (slice.buffer)
            ForStages(binding, [&](Gpu::Stage stage, uint32_t index)
                      { m_Binder.SetBoundBuffer(stage, index, slice.buffer, slice.offset + offset); });
    }
    void Bind(uint32_t binding, GfxBuffer* buffer, uint64_t offset = 0) const
    {
        if (buffer)
            Bind(binding, GetMetal(buffer)->GetSlice(), offset);
    }

private:
    template <class Function>
    void ForStages(uint32_t binding, const Function& function) const
    {
        // A binding holds index + 1 for the vertex stage in its low 6 bits and for the fragment
        // stage in the next 6; 0 means that the stage doesn't want it. For example, 131 is 3 + (2
        // << 6): vertex index 2 and fragment index 1.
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
    return GetMainMetalDevice()->GetScratch().AllocateScratch(size);
}

/// A row for each batch, with room for shaders that read on behind the last.
MetalBufferSlice MakeRows(const BatchedDraws& draws, uint32_t stride)
{
    if (draws.rowStride == 0)
        return {};
    const uint64_t size = uint64_t(draws.batchCount) * stride;
    // With 10 batches, a stride of 256 and rows of 300 bytes, this is 2560 + 300 bytes.
    MetalBufferSlice rows = AllocateScratch(size + std::max(draws.rowSize, draws.rowStride));
    if (rows.buffer)
    {
        CopyBatchRows(draws, stride, rows.GetContents());
        // The room at the end isn't written, so it isn't reported either.
        rows.DidModifyRange(0, size);
    }
    return rows;
}

MetalBufferSlice MakeInstanceRows(const BatchedDraws& draws, uint32_t& outRowsPerDraw)
{
    if (!draws.instances)
        return {};
    // Limits how many rows one draw can see, and so how many instances go into it.
    const uint32_t mostBytes = GetMetalCaps().isAppleGpu ? uint32_t(INT32_MAX) : 65536; // of a constant buffer
    const std::span instances(draws.instances, draws.batchCount);
    const uint32_t size = ComputeChunkedRowTableSize(instances, mostBytes, kGpuAlignment, outRowsPerDraw);
    MetalBufferSlice rows = size > 0 ? AllocateScratch(size) : MetalBufferSlice();
    if (rows.buffer)
    {
        // Has to get the same limit and alignment as the size computation above, or the rows
        // wouldn't fit the room or the offsets used in drawing.
        FillChunkedRowTable(instances, mostBytes, kGpuAlignment, rows.GetContents());
        rows.DidModifyRange(0, size);
    }
    return rows;
}
} // namespace

/// Draws one batch after the other, and follows the arrays that they share.
class GfxDeviceMetalBase::BatchDrawer
{
public:
    // Members are initialized in the order of their declaration, which matters here: the row
    // stride has to be known before the rows are made.
    BatchDrawer(GfxDeviceMetalBase& device, const BatchedDraws& draws)
        : m_Device(device)
        , m_Draws(draws)
        , m_RowStride(uint32_t(RoundUpToGpuAlignment(draws.rowStride)))
        , m_Rows(MakeRows(draws, m_RowStride))
        , m_InstanceRows(MakeInstanceRows(draws, m_InstancesPerDraw))
        , m_Binder(device.m_Context.binder, draws)
        , m_Textures(draws.textures)
        , m_Streams(draws.streamSetups)
        , m_Ranges(draws.ranges)
    {
        device.BeforeDrawCall();
    }
    BatchDrawer(const BatchDrawer&) = delete;
    // Puts the winding back after a mirrored last batch, so later draws don't inherit it.
    ~BatchDrawer()
    {
        m_Device.SetOddNegativeScale(false);
        m_Device.AfterDrawCallState();
    }

    // Moves the cursors into the shared arrays past this batch's entries, even if nothing can be
    // drawn.
    void Draw(uint32_t index)
    {
        const DrawBatch& batch = m_Draws.batches[index];
        m_Device.SetOddNegativeScale((batch.flags & DrawBatch::kMirrored) != 0);
        // The texture array holds a batch's object textures first, then its material textures
        // stage by stage. The calls here have to keep that order.
        SetTextures(kShaderFragment, batch.objectTextureCount);
        // Otherwise the streams of the batch before stay in use, so the first batch with ranges
        // depends on this flag.
        if (batch.flags & DrawBatch::kNewStreams)
        {
            const VertexStreamSetup& setup = *m_Streams++;
            m_Arguments =
                DrawArgumentsMetal(setup.indexBuffer, 0, setup.streams, nullptr, setup.streamCount, setup.declaration);
        }
        m_Binder.Bind(kBatchRows, m_Rows, uint64_t(index) * m_RowStride);
        if (batch.flags & DrawBatch::kNewMaterial)
            m_Binder.Bind(kBatchMaterial, batch.constantBuffer);
        for (uint32_t stage = 0; stage < std::size(batch.materialTextureCounts); ++stage)
            SetTextures(ShaderType(kShaderVertex + stage), batch.materialTextureCounts[stage]);
        m_Arguments.ranges = m_Ranges;
        m_Arguments.rangeCount = batch.rangeCount;
        m_Ranges += batch.rangeCount;

        // Drops the last batch's setup, so that a batch without ranges can't draw with it.
        m_Setup = {};
        // The first range's topology goes for the whole batch, as one pipeline serves all its
        // ranges.
        if (batch.rangeCount > 0)
            m_Setup = m_Device.PrepareDrawPipeline(m_Arguments, m_Arguments.ranges[0].topology, false);
        // One call covers the textures of all stages set above; batches without textures skip it.
        if (std::exchange(m_HasNewTextures, false))
            m_Device.ApplyDeviceTextureBindings(false);
        if (m_Draws.instances)
            DrawInstances(m_Draws.instances[index], batch.flags);
        else
            DrawForEyes(m_Arguments);
    }

private:
    void SetTextures(ShaderType stage, uint32_t count)
    {
        if (count == 0)
            return;
        m_Device.SetTextures(stage, int32_t(count), m_Textures);
        m_Textures += count;
        m_HasNewTextures = true;
    }

    /// Draws as many at once as have room in what a shader can read.
    void DrawInstances(const DrawBatchInstances& instances, uint32_t flags)
    {
        if (flags & DrawBatch::kNewMetadata)
            for (uint32_t kind = 0; kind < std::size(instances.metadata); ++kind)
                m_Binder.Bind(kBatchMetadata + kind, instances.metadata[kind]);
        if (flags & DrawBatch::kNewInstanceBuffer && instances.buffer != kNoGfxBufferID)
            m_Binder.Bind(kBatchInstanceBuffer, FindMetalBuffer(instances.buffer), instances.offset);
        // A copy of the first range, whose instance count changes from draw to draw. Further
        // ranges aren't used with instances.
        DrawBuffersRange range = m_Arguments.rangeCount > 0 ? *m_Arguments.ranges : DrawBuffersRange();
        DrawArgumentsMetal arguments = m_Arguments;
        arguments.ranges = &range;
        // With 2500 instances and 1000 per draw, this draws 1000, 1000 and 500. If the rows
        // couldn't be allocated, it draws none.
        for (uint64_t left = m_InstanceRows.buffer ? instances.count : 0; left > 0; left -= range.instanceCount)
        {
            range.instanceCount = uint32_t(std::min<uint64_t>(left, m_InstancesPerDraw));
            m_Binder.Bind(kBatchInstances, m_InstanceRows, m_InstanceOffset);
            // Goes on even if the pipeline isn't ready, so that the next batch still finds its own
            // rows.
            m_InstanceOffset += GetChunkStride(range.instanceCount, kGpuAlignment);
            DrawForEyes(arguments);
        }
    }

    void DrawForEyes(const DrawArgumentsMetal& arguments)
    {
        if (m_Setup.isReady)
            m_Device.DrawForEyes([&](uint32_t instanceMultiplier)
                                 { m_Device.IssueDrawRanges(m_Setup, arguments, instanceMultiplier); });
    }

    GfxDeviceMetalBase& m_Device;
    const BatchedDraws& m_Draws;
    const uint32_t m_RowStride;
    const MetalBufferSlice m_Rows;
    // Has to stay before m_InstanceRows, whose initializer fills it in. Declared after it, this
    // would be set back to 0, and the loop in DrawInstances would never end.
    uint32_t m_InstancesPerDraw = 0;
    const MetalBufferSlice m_InstanceRows;
    // Runs on across batches, since one table holds the rows of them all.
    uint64_t m_InstanceOffset = 0;
    const BatchBinder m_Binder;
    // These are for the next batch
    const GfxTextureParam* m_Textures;
    const VertexStreamSetup* m_Streams;
    const DrawBuffersRange* m_Ranges;
    DrawArgumentsMetal m_Arguments;
    DrawSetupResult m_Setup;
    bool m_HasNewTextures = false;
};

void GfxDeviceMetalBase::DrawBuffers(const BatchedDraws& draws)
{
    if (draws.batchCount > 0)
    {
        // The block ends the drawer's life before the batches that it refers to are freed.
        BatchDrawer drawer(*this, draws);
        for (uint32_t i = 0; i < draws.batchCount; ++i)
            drawer.Draw(i);
    }
    // Takes over the batch array, also when it has no batches, so the caller mustn't use or free
    // it afterwards.
    FreeWithLabel(draws.batches, kMemTempJobAlloc);
}
