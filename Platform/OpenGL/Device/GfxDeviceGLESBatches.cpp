#include "Platform/OpenGL/Device/BufferGLES.h"
#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"
#include "Platform/OpenGL/Device/DrawArgumentsGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/ScriptableRendering/Batches/ChunkedRowTable.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr uint32_t kInstanceChunkSize = 4096; // that every device can bind

uint32_t GetAlignment()
{
    return std::max(GetGraphicsCaps().m_MinConstantBufferOffsetAlignment, 1U);
}

/// Programs have all stages, so that the first one speaks for all. -1: it doesn't read the buffer.
int32_t GetPlace(const BatchedDraws& draws, uint32_t binding)
{
    return int32_t(draws.bindings[binding] & 63) - 1;
}

/// A buffer for one use, which `write` fills. Null without memory.
template <class Write>
DataBufferGLES* MakeConstantBuffer(size_t size, size_t writtenSize, const Write& write)
{
    DataBufferGLES* const buffer = GetDataBufferPool().AcquireDataBuffer(size, kDataBufferConstantDynamic);
    buffer->EnsureStorage(size);
    void* const data = buffer->Map(0, writtenSize, GetGLCaps().mapWholeUBOForWritingFlags);
    if (data)
    {
        write(static_cast<uint8_t*>(data));
        buffer->Unmap();
        return buffer;
    }
    buffer->Release();
    return nullptr;
}

/// A row for each batch, with room for shaders that read on behind the last. Null when the program reads none.
DataBufferGLES* MakeRows(const BatchedDraws& draws, uint32_t stride, uint32_t rowSize)
{
    if (draws.rowStride == 0 || GetPlace(draws, kBatchRows) < 0)
        return nullptr;
    const size_t size = size_t(draws.batchCount) * stride;
    return MakeConstantBuffer(size + rowSize, size, [&](uint8_t* data) { CopyBatchRows(draws, stride, data); });
}

/// The same for each instance: see ChunkedRowTable.h.
DataBufferGLES* MakeInstanceRows(const BatchedDraws& draws, uint32_t alignment, uint32_t& outRowsPerDraw)
{
    if (!draws.instances)
        return nullptr;
    const std::span instances(draws.instances, draws.batchCount);
    const uint32_t size = ComputeChunkedRowTableSize(instances, kInstanceChunkSize, alignment, outRowsPerDraw);
    if (size == 0)
        return nullptr;
    return MakeConstantBuffer(size + kInstanceChunkSize, size,
                              [&](uint8_t* data)
                              { FillChunkedRowTable(instances, kInstanceChunkSize, alignment, data); });
}

const BufferGLES* GetGLES(const GfxBuffer* buffer)
{
    return static_cast<const BufferGLES*>(buffer);
}

void RecordUse(const GfxBuffer* buffer)
{
    if (buffer && GetGLES(buffer)->GetData())
        GetGLES(buffer)->GetData()->RecordUse();
}
} // namespace

void GfxDeviceGLES::DrawBuffers(const BatchedDraws& draws)
{
    if (draws.batchCount > 0 && m_State->program)
        DrawBatches(draws);
    FreeWithLabel(draws.batches, kMemTempJobAlloc);
}

void GfxDeviceGLES::DrawBatches(const BatchedDraws& draws)
{
    const uint32_t alignment = GetAlignment();
    const uint32_t rowStride = (draws.rowStride + alignment - 1) / alignment * alignment;
    const uint32_t rowSize = std::max(draws.rowSize, draws.rowStride);
    DataBufferGLES* const rows = MakeRows(draws, rowStride, rowSize);
    uint32_t instancesPerDraw = 0;
    DataBufferGLES* const instanceRows = MakeInstanceRows(draws, alignment, instancesPerDraw);

    // What the engine itself would bind there stays away.
    for (uint32_t binding = 0; binding < kBatchBindingCount; ++binding)
        if (const int32_t place = GetPlace(draws, binding); place >= 0)
            m_ConstantBuffers->MarkBindingOverridden(place);
    BeforeDrawCall();

    const auto bind = [&](uint32_t binding, const GfxBuffer* buffer)
    {
        const int32_t place = GetPlace(draws, binding);
        if (place < 0 || !buffer || !GetGLES(buffer)->GetData())
            return;
        m_Api.BindUniformBufferBase(uint32_t(place), GetGLES(buffer)->GetName());
        RecordUse(buffer);
    };
    auto setTextures = [this, next = draws.textures](ShaderType stage, uint32_t count) mutable
    {
        if (count > 0)
            SetTextures(stage, int32_t(count), next);
        next += count;
    };
    const bool hasBaseVertex = GetGLCaps().hasDrawBaseVertex;
    const DrawBuffersRange* ranges = draws.ranges;
    const VertexStreamSetup* streams = draws.streamSetups - 1;
    DrawArgumentsGLES arguments = {};
    const auto drawRanges = [&](uint32_t instanceMultiplier) { DrawRanges(arguments, instanceMultiplier); };
    uint32_t instanceOffset = 0;
    for (uint32_t i = 0; i < draws.batchCount; ++i)
    {
        const DrawBatch& batch = draws.batches[i];
        SetOddNegativeScale((batch.flags & DrawBatch::kMirrored) != 0);
        setTextures(kShaderFragment, batch.objectTextureCount);
        if (batch.flags & DrawBatch::kNewStreams)
        {
            ++streams;
            arguments = {streams->streams,
                         nullptr,
                         uint16_t(streams->streamCount),
                         streams->declaration,
                         streams->indexBuffer,
                         streams->indexBuffer ? streams->indexBuffer->GetDesc().stride : 0,
                         nullptr,
                         0};
            if (hasBaseVertex)
                SetupStreams(arguments, 0);
            RecordUse(streams->indexBuffer);
            std::for_each(streams->streams, streams->streams + streams->streamCount, &RecordUse);
        }
        if (rows)
            m_Api.BindUniformBufferRange(uint32_t(GetPlace(draws, kBatchRows)), rows->GetName(), size_t(i) * rowStride,
                                         rowSize);
        if (batch.flags & DrawBatch::kNewMaterial)
        {
            bind(kBatchMaterial, batch.constantBuffer);
            for (uint32_t stage = 0; stage < std::size(batch.materialTextureCounts); ++stage)
                setTextures(ShaderType(kShaderVertex + stage), batch.materialTextureCounts[stage]);
        }
        arguments.ranges = ranges;
        arguments.rangeCount = batch.rangeCount;
        ranges += batch.rangeCount;
        if (!draws.instances)
        {
            DrawForEyes(drawRanges);
            continue;
        }

        const DrawBatchInstances& instances = draws.instances[i];
        if (batch.flags & DrawBatch::kNewMetadata)
            for (uint32_t kind = 0; kind < std::size(instances.metadata); ++kind)
                bind(kBatchMetadata + kind, instances.metadata[kind]);
        if (batch.flags & DrawBatch::kNewInstanceBuffer)
            BindInstanceBuffer(GetPlace(draws, kBatchInstanceBuffer), instances);
        DrawBuffersRange range = *arguments.ranges;
        arguments.ranges = &range;
        for (uint64_t left = instanceRows ? instances.count : 0; left > 0; left -= range.instanceCount)
        {
            range.instanceCount = uint32_t(std::min<uint64_t>(left, instancesPerDraw));
            if (const int32_t place = GetPlace(draws, kBatchInstances); place >= 0)
                m_Api.BindUniformBufferRange(uint32_t(place), instanceRows->GetName(), instanceOffset,
                                             kInstanceChunkSize);
            instanceOffset += GetChunkStride(range.instanceCount, alignment);
            DrawForEyes(drawRanges);
        }
    }
    SetOddNegativeScale(false);
    m_ConstantBuffers->RecordUse();
    m_StereoState.EndDraw();
    for (DataBufferGLES* buffer : {rows, instanceRows})
        if (buffer)
        {
            buffer->RecordUse();
            buffer->Release();
        }
}

void GfxDeviceGLES::BindInstanceBuffer(int32_t place, const DrawBatchInstances& instances)
{
    if (place < 0)
        return;
    if (instances.size == 0)
        return BindComputeBuffer(instances.buffer, place, -1, -1, true, false);
    const BufferGLES* const buffer = FindBuffer(instances.buffer);
    if (!buffer || !buffer->GetData() || instances.offset + uint64_t(instances.size) > buffer->GetDesc().size)
        return;
    m_Api.BindUniformBufferRange(uint32_t(place), buffer->GetName(), instances.offset, instances.size);
    RecordUse(buffer);
}
