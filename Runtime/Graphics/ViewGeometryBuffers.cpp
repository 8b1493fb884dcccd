#include "Runtime/Graphics/ViewGeometryBuffers.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/RenderBufferManager.h"

#include <algorithm>
#include <bit>

/// Rounds the size up, so that the next frame's data, which are much alike, fit the same buffers.
static GfxBuffer* BorrowBuffer(uint64_t size, uint32_t target)
{
    constexpr uint64_t kLeastSize = 4096;
    if (size == 0)
        return nullptr;
    return RenderBufferManager::Get()->GetTempGraphicsBuffer(std::bit_ceil(std::max(size, kLeastSize)), target, 4);
}

ViewGeometryBuffers::ViewGeometryBuffers(uint64_t vertexSize, uint64_t indexSize, MemLabelId label,
                                         uint32_t vertexTarget)
    : SharedObject(label)
    , m_Vertices(BorrowBuffer(vertexSize, vertexTarget))
    , m_Indices(BorrowBuffer(indexSize, kGfxBufferIndex))
{
}

ViewGeometryBuffers::~ViewGeometryBuffers()
{
    // Jobs may still write what nobody has drawn.
    if (GfxDevice* device = GetGfxDeviceThreadLocal())
        device->PutGeometryJobFence(m_Fence);
    RenderBufferManager* manager = RenderBufferManager::Get();
    for (GfxBuffer* buffer : {m_Vertices, m_Indices})
        if (buffer && manager)
            manager->ReleaseTempGraphicsBuffer(buffer);
        else
            RenderBufferManager::ReleaseGraphicsBufferDeferred(buffer);
}

void ViewGeometryBuffers::Schedule(const GeometryJobDesc& jobs)
{
    m_Fence = jobs.fence;
    GetGfxDevice()->ScheduleGeometryJobsWithFence(
        jobs, {m_Vertices, true}, m_Indices ? GeometryBufferReference{m_Indices, true} : GeometryBufferReference());
}

void ViewGeometryBuffers::WaitForJobs(GfxDevice& device) const
{
    // Several graphics jobs may draw what is in here. Each waits: nobody knows whose commands come first.
    GeometryJobFence fence = m_Fence;
    device.PutGeometryJobFence(fence);
}

void ViewGeometryBuffers::Draw(GfxDevice& device, const VertexFormat& format, uint32_t vertexStride, uint32_t channels,
                               uint32_t indexSize, const DrawBuffersRange* ranges, uint32_t rangeCount,
                               GfxBuffer* indexBuffer) const
{
    WaitForJobs(device);
    bool usesDefaultStream;
    VertexDeclaration* declaration = format.GetVertexDeclaration(device, channels, usesDefaultStream);
    GfxBuffer* const defaults = device.GetDefaultVertexBuffer(0);
    GfxBuffer* const streams[] = {m_Vertices, defaults};
    const uint32_t strides[] = {vertexStride, defaults ? defaults->GetDesc().stride : 0};
    device.DrawBuffersWithArgs(indexBuffer ? indexBuffer : m_Indices, uint8_t(indexSize), streams, strides,
                               usesDefaultStream ? 2 : 1, ranges, rangeCount, declaration);
}
