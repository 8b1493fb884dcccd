#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"

class GfxDevice;

/// A device's buffers for geometry that is written and drawn at once:
///
///     DynamicVBO::Chunk chunk;
///     DynamicVBO& vbo = device->GetDynamicVBO();
///     if (vbo.GetChunk(stride, maxVertices, 0, 0, kPrimitiveLines, chunk))
///     {
///         ... // write to chunk.vertices
///         vbo.ReleaseChunk(vertexCount, 0);
///         vbo.DrawChunk(declaration);
///     }
// Provisional: has no buffers, so that there is no room for anyone.
class DynamicVBO
{
public:
    struct Chunk
    {
        void* vertices = nullptr;
        void* indices = nullptr;
    };

    explicit DynamicVBO(GfxDevice& device) : m_Device(device) {}
    virtual ~DynamicVBO() = default;

    /// Strides and index sizes are in bytes. False when there is no room.
    virtual bool GetChunk(uint32_t vertexStride, uint32_t vertexCount, uint32_t indexSize, uint32_t indexCount,
                          GfxPrimitiveType mode, Chunk& chunk)
    {
        return false;
    }
    /// Tells how much was written.
    virtual void ReleaseChunk(uint32_t vertexCount, uint32_t indexCount) {}
    virtual void DrawChunk(uint32_t vertexFormat) {}
    /// Gives back memory that is not in use.
    virtual void ReleaseBuffers() {}

protected:
    GfxDevice& m_Device;
};
