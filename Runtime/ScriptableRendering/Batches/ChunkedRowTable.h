#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/Math/Rounding.h"

#include <span>

/// The values of an instance that a shader reads, except its place in the buffer.
struct InstanceRow
{
    uint32_t index;
    uint32_t fade;
    uint64_t flags; ///< only in the first row of a chunk
};
static_assert(sizeof(InstanceRow) == 16);

// Devices need a constant buffer with a row for each instance of some batches. Shaders see a part of it, which begins
// at a multiple of the alignment. Batches with more rows than fit into such a part take several.

/// The size in bytes. Also tells how many rows fit into a part.
uint32_t ComputeChunkedRowTableSize(std::span<const DrawBatchInstances> batches, uint32_t maximumChunkSize,
                                    uint32_t alignment, uint32_t& outRowsPerChunk);
void FillChunkedRowTable(std::span<const DrawBatchInstances> batches, uint32_t maximumChunkSize, uint32_t alignment,
                         void* destination);

/// The bytes from one part to the next.
constexpr uint32_t GetChunkStride(uint32_t rowCount, uint32_t alignment)
{
    const uint32_t size = rowCount * uint32_t(sizeof(InstanceRow));
    return RoundUp(size, alignment);
}

// They also need one with a row for each batch.

/// The uses of BatchedDraws::bindings.
enum BatchBinding : uint32_t
{
    kBatchRows,
    kBatchInstances,
    kBatchMaterial,
    kBatchMetadata, ///< three
    kBatchInstanceBuffer = kBatchMetadata + 3,
    kBatchBindingCount
};

/// The stride is at least that of the rows.
void CopyBatchRows(const BatchedDraws& draws, uint32_t stride, uint8_t* destination);
