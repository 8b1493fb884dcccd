/*
 * Draws a list of batches that share one program. DrawBuffers makes a BatchDrawer, which first
 * writes the rows of the batches and the table of instances into two buffers for this one use, and
 * then takes the batches in their order. Textures, stream setups and ranges lie in arrays that the
 * batches consume piece by piece, so a batch can't be left out or drawn twice. State that a batch
 * doesn't flag as new stays as the one before left it. The drawer's destructor records the use of
 * the buffers, gives them back and resets what the batches changed.
 */
#include "Platform/OpenGL/Device/BufferGLES.h"
#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"
#include "Platform/OpenGL/Device/DrawArgumentsGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/ScriptableRendering/Batches/ChunkedRowTable.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr uint32_t kInstanceChunkSize = 4096; // that every device can bind

// Offsets of uniform buffer ranges must be multiples of this. It is at least 1, so that rounding
// works where the device reports 0.
uint32_t GetAlignment()
{
    return std::max(GetGraphicsCaps().m_MinConstantBufferOffsetAlignment, 1U);
}

/// Returns the place of a buffer in the program, which is the same for all stages, or -1 if the program doesn't read
/// it.
int32_t GetPlace(const BatchedDraws& draws, uint32_t binding)
{
    // The low 6 bits hold the place plus 1, which leaves 0 for a binding that the program doesn't
    // read: 5 gives place 4, and 0 gives -1.
    return int32_t(draws.bindings[binding] & 63) - 1;
}

/// A buffer for one use, which `write` fills. Null without memory.
template <class Write>
DataBufferGLES* MakeConstantBuffer(size_t size, size_t writtenSize, const Write& write)
{
    DataBufferGLES* const buffer = GetDataBufferPool().AcquireDataBuffer(size, kDataBufferConstantDynamic);
    buffer->EnsureStorage(size);
    // Maps just the part that gets written. The rest of the buffer is there to be bound, and its
    // contents are undefined.
    void* const data = buffer->Map(0, writtenSize, GetGLCaps().mapWholeUBOForWritingFlags);
    if (data)
    {
        write(static_cast<uint8_t*>(data));
        buffer->Unmap();
        return buffer;
    }
    // The caller has nothing to release when the mapping fails.
    buffer->Release();
    return nullptr;
}

/// Makes a buffer with a row for each batch, and room for shaders that read beyond the last row. Returns null if the
/// program reads no rows.
DataBufferGLES* MakeRows(const BatchedDraws& draws, uint32_t stride, uint32_t rowSize)
{
    if (draws.rowStride == 0 || GetPlace(draws, kBatchRows) < 0)
        return nullptr;
    // Each batch binds rowSize bytes from the start of its row, which can be more than the stride.
    // With 3 batches, a stride of 256 and a row size of 400, the last range runs from 512 to 912.
    // The extra rowSize behind the 768 bytes of rows keeps it inside the buffer.
    const size_t size = size_t(draws.batchCount) * stride;
    return MakeConstantBuffer(size + rowSize, size, [&](uint8_t* data) { CopyBatchRows(draws, stride, data); });
}

/// The same for each instance: see ChunkedRowTable.h.
DataBufferGLES* MakeInstanceRows(const BatchedDraws& draws, uint32_t alignment, uint32_t& outRowsPerDraw)
{
    if (!draws.instances)
        return nullptr;
    const std::span instances(draws.instances, draws.batchCount);
    // Also sets outRowsPerDraw, by which DrawInstances later divides the instances. Both must use
    // the same chunk size and alignment, or the offsets of the draws won't meet the chunks.
    const uint32_t size = ComputeChunkedRowTableSize(instances, kInstanceChunkSize, alignment, outRowsPerDraw);
    if (size == 0)
        return nullptr;
    // The last chunk may be shorter than what a draw binds, so a whole chunk of room follows the
    // table.
    return MakeConstantBuffer(size + kInstanceChunkSize, size,
                              [&](uint8_t* data)
                              { FillChunkedRowTable(instances, kInstanceChunkSize, alignment, data); });
}
} // namespace

/// Draws one batch after the other, and follows the arrays that they share.
class GfxDeviceGLES::BatchDrawer
{
public:
    // The members are initialized in the order of their declaration, not of this list. Both
    // buffers may end up null, because nothing needs them or because there was no memory.
    BatchDrawer(GfxDeviceGLES& device, const BatchedDraws& draws)
        : m_Device(device)
        , m_Draws(draws)
        , m_RowStride(RoundUp(draws.rowStride, m_Alignment))
        , m_RowSize(std::max(draws.rowSize, draws.rowStride))
        , m_Rows(MakeRows(draws, m_RowStride, m_RowSize))
        , m_InstanceRows(MakeInstanceRows(draws, m_Alignment, m_InstancesPerDraw))
        , m_Textures(draws.textures)
        , m_Streams(draws.streamSetups)
        , m_Ranges(draws.ranges)
    {
        // The engine must not bind its own buffers to these places.
        for (uint32_t binding = 0; binding < kBatchBindingCount; ++binding)
            if (const int32_t place = GetPlace(draws, binding); place >= 0)
                device.m_ConstantBuffers->MarkBindingOverridden(place);
        // Runs once for the whole list, after the places of the batches have been marked.
        device.BeforeDrawCall();
    }
    BatchDrawer(const BatchDrawer&) = delete;
    // The buffers can be released here because the draws that read them have been issued. Their
    // use is recorded first, while the drawer still holds them.
    ~BatchDrawer()
    {
        m_Device.SetOddNegativeScale(false);
        m_Device.m_ConstantBuffers->RecordUse();
        m_Device.m_StereoState.EndDraw();
        for (DataBufferGLES* buffer : {m_Rows, m_InstanceRows})
            if (buffer)
            {
                buffer->RecordUse();
                buffer->Release();
            }
    }

    // Must be called for 0, 1, 2 and so on without a gap: the index picks the batch and its row,
    // but the textures, streams and ranges come from pointers that each call moves on.
    void Draw(uint32_t index)
    {
        const DrawBatch& batch = m_Draws.batches[index];
        m_Device.SetOddNegativeScale((batch.flags & DrawBatch::kMirrored) != 0);
        // The textures of the object lie before those of the material in the shared array, so this
        // has to come before the material's.
        SetTextures(kShaderFragment, batch.objectTextureCount);
        // A batch without the flag draws with the arguments of an earlier one. The first batch
        // needs the flag, as m_Arguments starts out empty.
        if (batch.flags & DrawBatch::kNewStreams)
            SetStreams(*m_Streams++);
        if (m_Rows)
            BindRange(kBatchRows, *m_Rows, size_t(index) * m_RowStride, m_RowSize);
        // The counts of material textures apply only with this flag. Without it nothing is taken
        // from the array, and the textures that are bound stay.
        if (batch.flags & DrawBatch::kNewMaterial)
        {
            Bind(kBatchMaterial, batch.constantBuffer);
            for (uint32_t stage = 0; stage < std::size(batch.materialTextureCounts); ++stage)
                SetTextures(ShaderType(kShaderVertex + stage), batch.materialTextureCounts[stage]);
        }
        m_Arguments.ranges = m_Ranges;
        m_Arguments.rangeCount = batch.rangeCount;
        m_Ranges += batch.rangeCount;
        if (m_Draws.instances)
            DrawInstances(m_Draws.instances[index], batch.flags);
        else
            DrawForEyes(m_Arguments);
    }

private:
    // Sets the next `count` textures of the array for the stage and steps over them.
    void SetTextures(ShaderType stage, uint32_t count)
    {
        if (count > 0)
            m_Device.SetTextures(stage, int32_t(count), m_Textures);
        m_Textures += count;
    }

    // Replaces the arguments as a whole. The ranges are therefore empty until Draw fills them in,
    // which it does after this call.
    void SetStreams(const VertexStreamSetup& setup)
    {
        m_Arguments = {.streams = setup.streams,
                       .streamCount = uint16_t(setup.streamCount),
                       .declaration = setup.declaration,
                       .indexBuffer = setup.indexBuffer,
                       .indexSize = setup.indexBuffer ? setup.indexBuffer->GetDesc().stride : 0};
        // Where a draw can carry its base vertex, one setup from vertex 0 serves all ranges that
        // use these streams.
        if (m_HasBaseVertex)
            m_Device.SetupStreams(m_Arguments, 0);
        RecordUse(setup.indexBuffer);
        std::for_each(setup.streams, setup.streams + setup.streamCount, &RecordUse);
    }

    // Leaves the place as it is when the program doesn't read it or the buffer has no storage.
    void Bind(uint32_t binding, const GfxBuffer* buffer)
    {
        const int32_t place = GetPlace(m_Draws, binding);
        if (place < 0 || !buffer || !GetGLES(buffer)->GetData())
            return;
        m_Device.m_Api.BindUniformBufferBase(uint32_t(place), GetGLES(buffer)->GetName());
        RecordUse(buffer);
    }

    void BindRange(uint32_t binding, const DataBufferGLES& buffer, size_t offset, uint32_t size)
    {
        if (const int32_t place = GetPlace(m_Draws, binding); place >= 0)
            m_Device.m_Api.BindUniformBufferRange(uint32_t(place), buffer.GetName(), offset, size);
    }

    // An instance buffer without a size is bound as a compute buffer, for which the place serves
    // as the binding word. One with a size is bound as a range of uniforms, provided that the
    // range lies within the buffer.
    void BindInstanceBuffer(int32_t place, const DrawBatchInstances& instances)
    {
        if (place < 0)
            return;
        if (instances.size == 0)
            return m_Device.BindComputeBuffer(instances.buffer, place, BufferAccessGLES::Read);
        // The sum below is made in 64 bits, so that a large 32-bit offset can't wrap around and
        // pass the comparison.
        const BufferGLES* const buffer = m_Device.FindBuffer(instances.buffer);
        if (!buffer || !buffer->GetData() || instances.offset + uint64_t(instances.size) > buffer->GetDesc().size)
            return;
        m_Device.m_Api.BindUniformBufferRange(uint32_t(place), buffer->GetName(), instances.offset, instances.size);
        RecordUse(buffer);
    }

    /// Draws as many at once as have room in what a shader can read.
    void DrawInstances(const DrawBatchInstances& instances, uint32_t flags)
    {
        if (flags & DrawBatch::kNewMetadata)
            for (uint32_t kind = 0; kind < std::size(instances.metadata); ++kind)
                Bind(kBatchMetadata + kind, instances.metadata[kind]);
        if (flags & DrawBatch::kNewInstanceBuffer)
            BindInstanceBuffer(GetPlace(m_Draws, kBatchInstanceBuffer), instances);
        // Instanced batches use their first range alone. It is copied because the instance count
        // changes from draw to draw and the caller's range is const.
        DrawBuffersRange range = *m_Arguments.ranges;
        DrawArgumentsGLES arguments = m_Arguments;
        arguments.ranges = &range;
        // 1000 instances with 256 to a draw make draws of 256, 256, 256 and 232. Without a table
        // the loop doesn't run, and the batch draws nothing.
        for (uint64_t left = m_InstanceRows ? instances.count : 0; left > 0; left -= range.instanceCount)
        {
            range.instanceCount = uint32_t(std::min<uint64_t>(left, m_InstancesPerDraw));
            BindRange(kBatchInstances, *m_InstanceRows, m_InstanceOffset, kInstanceChunkSize);
            // The offset runs on from batch to batch, since one table holds the chunks of them
            // all. It must advance by the stride of the chunk just drawn, which is smaller for one
            // that isn't full.
            m_InstanceOffset += GetChunkStride(range.instanceCount, m_Alignment);
            DrawForEyes(arguments);
        }
    }

    void DrawForEyes(const DrawArgumentsGLES& arguments)
    {
        m_Device.DrawForEyes([&](uint32_t instanceMultiplier) { m_Device.DrawRanges(arguments, instanceMultiplier); });
    }

    GfxDeviceGLES& m_Device;
    // Only a reference, so the draws must outlive the drawer.
    const BatchedDraws& m_Draws;
    const bool m_HasBaseVertex = GetGLCaps().hasDrawBaseVertex;
    // Has to stay before m_RowStride and m_InstanceRows, whose initializers read it.
    const uint32_t m_Alignment = GetAlignment();
    const uint32_t m_RowStride;
    const uint32_t m_RowSize;
    DataBufferGLES* const m_Rows;
    // Has to stay before m_InstanceRows: that one's initializer writes the real value here, and a
    // later declaration would set it back to 0.
    uint32_t m_InstancesPerDraw = 0;
    DataBufferGLES* const m_InstanceRows;
    // In bytes from the start of m_InstanceRows.
    uint32_t m_InstanceOffset = 0;
    // These are for the next batch
    const GfxTextureParam* m_Textures;
    const VertexStreamSetup* m_Streams;
    const DrawBuffersRange* m_Ranges;
    DrawArgumentsGLES m_Arguments = {};
};

// Takes over draws.batches, which must come from kMemTempJobAlloc, and frees it even if there is
// nothing to draw. The inner block ends the drawer before that memory goes.
void GfxDeviceGLES::DrawBuffers(const BatchedDraws& draws)
{
    if (draws.batchCount > 0 && m_State->program)
    {
        BatchDrawer drawer(*this, draws);
        for (uint32_t i = 0; i < draws.batchCount; ++i)
            drawer.Draw(i);
    }
    FreeWithLabel(draws.batches, kMemTempJobAlloc);
}
