#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"

class GfxDevice;
class VertexDeclaration;

/// A device's buffers for geometry that is written and drawn at once:
///
///     DynamicVBO::Chunk chunk;
///     DynamicVBO& vbo = device->GetDynamicVBO();
///     if (vbo.GetChunk(stride, maxVertices, 0, 0, kPrimitiveLines, chunk))
///     {
///         ... // write to chunk.vertices
///         vbo.ReleaseChunk(vertexCount, 0);
///         vbo.DrawChunk(declaration, usesDefaultStream);
///     }
///
/// Quads become triangles on devices that have none. The buffers are used again and again: an allocation holds until
/// the next one of its kind.
class DynamicVBO
{
public:
    struct Chunk
    {
        void* vertices = nullptr;
        void* indices = nullptr;
    };

    explicit DynamicVBO(GfxDevice& device) : m_Device(device) {}
    DynamicVBO(const DynamicVBO&) = delete;
    virtual ~DynamicVBO() = default;

    /// Strides and index sizes are in bytes. Returns false when there is no room.
    virtual bool GetChunk(uint32_t vertexStride, uint32_t vertexCount, uint32_t indexSize, uint32_t indexCount,
                          GfxPrimitiveType mode, Chunk& chunk);
    /// Tells how much was written.
    virtual void ReleaseChunk(uint32_t vertexCount, uint32_t indexCount);
    /// Adds the first default vertex buffer as a second stream, if the declaration reads from it.
    virtual void DrawChunk(VertexDeclaration* declaration, bool usesDefaultStream);
    /// Gives back all memory.
    virtual void ReleaseBuffers();

    // These are for those who write the geometry in another way: GfxDevice::AllocateTransientGeometry leads here.

    struct Range
    {
        GfxBuffer* buffer = nullptr; ///< null when there was no room
        uint32_t begin = 0;          ///< in bytes
        uint32_t end = 0;
    };
    /// The range begins at a multiple of the stride. `kind` is kGfxBufferVertex or kGfxBufferIndex.
    const Range& Allocate(uint32_t kind, uint64_t count, uint32_t stride);
    /// Returns the device's buffers and the range behind a reference.
    static Range Resolve(GfxDevice& device, const GeometryBufferReference& reference);

protected:
    GfxDevice& m_Device;

private:
    void* Map(uint32_t kind, uint32_t count, uint32_t stride);
    void ConvertQuads();
    void DrawQuadsWithoutIndices(GfxBuffer* const* streams, const uint32_t* strides, uint16_t streamCount,
                                 VertexDeclaration* declaration);

    Range m_Vertices;
    Range m_Indices;

    // The chunk
    uint32_t m_VertexStride = 0;
    uint32_t m_VertexCount = 0;
    uint32_t m_IndexSize = 0;
    uint32_t m_IndexCount = 0;
    GfxPrimitiveType m_Mode = kPrimitiveInvalid;
    bool m_HasIndices = false;
    bool m_ConvertsQuads = false;
    dynamic_array<uint16_t> m_QuadIndices{kMemTempAlloc};
};
