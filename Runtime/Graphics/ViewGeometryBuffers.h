#pragma once

#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/Rounding.h"

class GfxDevice;
class VertexFormat;

/// The buffers in which jobs write what one view sees of many renderers:
///
///     GeometryBufferLayout vertices, indices;
///     for (...)
///         places.push_back(vertices.Add(share.vertexCount, share.vertexStride)); ...
///     auto* buffers = NewWithLabel<ViewGeometryBuffers>(label, vertices.GetSize(), indices.GetSize(), label);
///     buffers->Schedule({CreateGeometryJobFence(), ...});
///
/// Renderers and nodes have references; with the last one, others may have the buffers. Main thread, and those that
/// draw.
class ViewGeometryBuffers : public SharedObject
{
public:
    /// Sizes are in bytes. With a size of 0 there is no such buffer.
    ViewGeometryBuffers(uint64_t vertexSize, uint64_t indexSize, MemLabelId label,
                        uint32_t vertexTarget = kGfxBufferVertex);

    void Schedule(const GeometryJobDesc& jobs);
    /// Waits for the jobs, then draws with the state that is set. Without `indexBuffer`, it uses the indices that the
    /// jobs write.
    void Draw(GfxDevice& device, const VertexFormat& format, uint32_t vertexStride, uint32_t channels,
              uint32_t indexSize, const DrawBuffersRange* ranges, uint32_t rangeCount,
              GfxBuffer* indexBuffer = nullptr) const;
    void WaitForJobs(GfxDevice& device) const;
    GfxBuffer* GetVertices() const { return m_Vertices; }

protected:
    ~ViewGeometryBuffers() override;

private:
    GfxBuffer* m_Vertices;
    GfxBuffer* m_Indices;
    GeometryJobFence m_Fence;
};

/// How the device places the shares of jobs that fill a buffer together.
class GeometryBufferLayout
{
public:
    /// Returns where the share begins.
    uint64_t Add(uint64_t count, uint32_t stride)
    {
        const uint64_t begin = RoundUp(m_Size, stride);
        m_Size = begin + count * stride;
        return begin;
    }
    uint64_t GetSize() const { return m_Size; }

private:
    uint64_t m_Size = 0;
};
