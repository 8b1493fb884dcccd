/*
 * Lays out and fills the buffers that give shaders a row for each instance or each batch.
 * ForEachChunk alone decides where parts begin, for both the size and the filling, so the two
 * agree as long as they get the same arguments.
 */
#include "Runtime/ScriptableRendering/Batches/ChunkedRowTable.h"

#include <algorithm>
#include <cstring>

/// Calls `write(batch, first row, row count, offset)` for each part, and returns the end.
template <class Write>
static uint32_t ForEachChunk(std::span<const DrawBatchInstances> batches, uint32_t maximumChunkSize, uint32_t alignment,
                             const Write& write)
{
    // The maximum must have room for at least one row of 16 bytes, or the loop below would not
    // advance. 65536 bytes give 4096 rows.
    const uint32_t rowsPerChunk = maximumChunkSize / sizeof(InstanceRow);
    uint32_t offset = 0;
    for (const DrawBatchInstances& batch : batches)
        for (uint32_t first = 0; first < batch.count; first += rowsPerChunk)
        {
            // A batch of 5000 rows gets parts of 4096 and 904. With an alignment of 256, the
            // second takes 14464 bytes, rounded up to 14592. The next batch starts a new part
            // after it; an empty batch takes none.
            const uint32_t count = std::min(uint32_t(batch.count) - first, rowsPerChunk);
            write(batch, first, count, offset);
            offset += GetChunkStride(count, alignment);
        }
    return offset;
}

uint32_t ComputeChunkedRowTableSize(std::span<const DrawBatchInstances> batches, uint32_t maximumChunkSize,
                                    uint32_t alignment, uint32_t& outRowsPerChunk)
{
    outRowsPerChunk = maximumChunkSize / sizeof(InstanceRow);
    // A run that writes nothing: only the end offset is wanted.
    return ForEachChunk(batches, maximumChunkSize, alignment,
                        [](const DrawBatchInstances&, uint32_t, uint32_t, uint32_t) {});
}

void FillChunkedRowTable(std::span<const DrawBatchInstances> batches, uint32_t maximumChunkSize, uint32_t alignment,
                         void* destination)
{
    ForEachChunk(batches, maximumChunkSize, alignment,
                 [destination](const DrawBatchInstances& batch, uint32_t first, uint32_t count, uint32_t offset)
                 {
                     constexpr uint32_t kIndexBits = 24;
                     auto* const rows = reinterpret_cast<InstanceRow*>(static_cast<uint8_t*>(destination) + offset);
                     for (uint32_t i = 0; i < count; ++i)
                     {
                         // The lower 24 bits are the index and the upper 8 the fade: 0x05000010
                         // gives 16 and 5. The value is unsigned so that the shift brings in
                         // zeros.
                         const auto value = uint32_t(batch.indices[first + i]);
                         rows[i] = {value & ((1U << kIndexBits) - 1), value >> kIndexBits, i == 0 ? batch.flags : 0};
                     }
                 });
}

void CopyBatchRows(const BatchedDraws& draws, uint32_t stride, uint8_t* destination)
{
    if (stride == draws.rowStride)
    {
        memcpy(destination, draws.rows, size_t(draws.batchCount) * stride);
        return;
    }
    // Only the row's own bytes are copied; those up to the next row stay as they were. With rows
    // of 48 bytes and a stride of 256, row 2 goes from 96 to 512.
    for (uint32_t i = 0; i < draws.batchCount; ++i)
        memcpy(destination + size_t(i) * stride, draws.rows + size_t(i) * draws.rowStride, draws.rowStride);
}
