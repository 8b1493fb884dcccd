#pragma once

#include "Runtime/GfxDevice/GfxBuffer.h"

enum GfxPrimitiveType : uint32_t
{
    kPrimitiveTriangles,
    kPrimitiveTriangleStrip,
    kPrimitiveQuads,
    kPrimitiveLines,
    kPrimitiveLineStrip,
    kPrimitivePoints,
    kPrimitiveInvalid = 0xFFFFFFFF
};

/// One draw out of the buffers that a call names.
struct DrawBuffersRange
{
    GfxPrimitiveType topology = kPrimitiveTriangles;
    uint32_t firstIndexByte = 0;
    uint32_t indexCount = 0; ///< 0: the vertices as they follow each other
    uint32_t baseVertex = 0; ///< added to each index
    uint32_t firstVertex = 0;
    uint32_t vertexCount = 0;
    uint32_t instanceCount = 0; ///< 0 counts as 1
    uint32_t baseInstance = 0;
};
static_assert(sizeof(DrawBuffersRange) == 32);

/// A buffer with geometry. With a kind and not resolved, what GfxDevice::AllocateTransientGeometry has found last.
struct GeometryBufferReference
{
    GfxBuffer* buffer = nullptr;
    bool isResolved = false;
    uint32_t kind = 0; ///< kGfxBufferVertex or kGfxBufferIndex
    void* mapping = nullptr;
    void* writePointer = nullptr; ///< when somebody else writes to the buffer already
};

/// A texture and a sampler in the places where a program looks for them. -1 leaves one out.
struct GfxTextureParam
{
    int32_t textureSlot = -1;
    int32_t samplerSlot = -1;
    uint32_t isMultiSampled = 0;
    TextureID texture = kNoTextureID;
};
static_assert(sizeof(GfxTextureParam) == 16);

struct DrawBatch;
struct DrawBatchInstances;
struct VertexStreamSetup;

/// Draws that a scripted render pipeline has put together because they share a program. Each array is read from its
/// start to its end while the batches are drawn, and lives until then.
struct BatchedDraws
{
    uint32_t batchCount;
    DrawBatch* batches; ///< the device frees them, under kMemTempJobAlloc
    const DrawBatchInstances* instances;
    const DrawBuffersRange* ranges;
    const GfxTextureParam* textures;
    const VertexStreamSetup* streamSetups;
    const uint8_t* rows; ///< constants, a row for each batch
    uint64_t reserved[2];
    /// Of the rows, the instances' numbers, the batch's own buffer, three of each instance, and the instances' data.
    /// Six bits for the vertex stage, then six for the fragment stage: the binding and 1, or 0.
    uint64_t bindings[7];
    uint32_t rowStride;
    uint32_t rowSize;
};
static_assert(sizeof(BatchedDraws) == 136);
