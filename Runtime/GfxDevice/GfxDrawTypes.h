#pragma once

#include "Runtime/GfxDevice/GfxPrimitiveType.h"
#include "Runtime/GfxDevice/GfxResourceID.h"

class GfxBuffer;
class VertexDeclaration;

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

/// A buffer with geometry. If it has a kind and is not resolved, it stands for what
/// GfxDevice::AllocateTransientGeometry has found last.
struct GeometryBufferReference
{
    GfxBuffer* buffer = nullptr;
    bool isResolved = false;
    uint32_t kind = 0; ///< kGfxBufferVertex or kGfxBufferIndex
    void* mapping = nullptr;
    void* writePointer = nullptr; ///< set if the buffer is mapped already: the end of the geometry jobs unmaps it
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

/// The buffers that vertices come from.
struct VertexStreamSetup
{
    static constexpr uint32_t kMostStreams = 9; ///< those of a mesh, and one with default values

    bool operator==(const VertexStreamSetup&) const = default;

    VertexDeclaration* declaration = nullptr;
    GfxBuffer* indexBuffer = nullptr;
    uint32_t streamCount = 0;
    GfxBuffer* streams[kMostStreams] = {};
};

/// Objects that share one mesh. The shader finds them in a buffer by their numbers.
struct DrawBatchInstances
{
    uint64_t count;
    const int32_t* indices; ///< the lower 24 bits are the number, the others a signed fade between levels of detail
    uint64_t flags;         ///< for the shader
    GfxBuffer* metadata[3]; ///< constant buffers; null: none
    GfxBufferID buffer;     ///< with the objects
    uint32_t offset;        ///< of the part of `buffer` that shaders see as a constant buffer
    uint32_t size;          ///< of that part; 0: shaders see the whole buffer
};
static_assert(sizeof(DrawBatchInstances) == 64);

/// One draw of BatchedDraws.
struct DrawBatch
{
    enum Flags : uint8_t
    {
        kNewMaterial = 1,
        kNewStreams = 2,
        kMirrored = 4,
        kNewMetadata = 8,
        kNewInstanceBuffer = 16
    };

    GfxBuffer* constantBuffer; ///< of the material; may be null
    uint32_t rangeCount;
    uint8_t flags;
    uint8_t objectTextureCount;
    uint8_t materialTextureCounts[6]; ///< by ShaderType, from kShaderVertex on. They come behind the object's.
};
static_assert(sizeof(DrawBatch) == 24);

/// An object that an XR display moves at the last moment: see XRRenderInterface.
struct DrawBatchLateLatch
{
    uint32_t batch;
    uint32_t kind;
    uint32_t slot;
    uint32_t index;
};

/// Draws that a scripted render pipeline has put together because they share a program. Each array is read from its
/// start to its end while the batches are drawn, and lives until then.
struct BatchedDraws
{
    uint32_t batchCount;
    DrawBatch* batches;                  ///< the device frees them, under kMemTempJobAlloc
    const DrawBatchInstances* instances; ///< one for each batch, or null
    const DrawBuffersRange* ranges;
    const GfxTextureParam* textures;
    const VertexStreamSetup* streamSetups;
    const uint8_t* rows; ///< constants, a row for each batch
    const DrawBatchLateLatch* lateLatches;
    uint64_t lateLatchCount;
    /// Where shaders find the rows, the instances' numbers, the batch's own buffer, three buffers of metadata, and the
    /// instances' data. Six bits for the vertex stage, then six for the fragment stage, hold the binding plus 1, or 0
    /// for none.
    uint64_t bindings[7];
    uint32_t rowStride;
    uint32_t rowSize; ///< the size that shaders declare for a row, which may be more than the stride
};
static_assert(sizeof(BatchedDraws) == 136);
