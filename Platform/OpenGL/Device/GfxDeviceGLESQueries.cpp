#include "Platform/OpenGL/Device/AsyncReadbackGLES.h"
#include "Platform/OpenGL/Device/BufferGLES.h"
#include "Platform/OpenGL/Device/TimerQueriesGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/State/GLTextureRecord.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GpuTimestamps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/GraphicsFence.h"

// --- Read-backs ---

AsyncReadbackData* GfxDeviceGLES::CreateAsyncReadbackData()
{
    return GetGraphicsCaps().m_HasAsyncGPUReadback ? NewWithLabel<AsyncReadbackGLES>(kMemGfxDevice, m_Api)
                                                   : GfxDevice::CreateAsyncReadbackData();
}

void GfxDeviceGLES::DestroyAsyncReadbackData(AsyncReadbackData* data)
{
    if (GetGraphicsCaps().m_HasAsyncGPUReadback)
        DeleteWithLabel(static_cast<AsyncReadbackGLES*>(data), kMemGfxDevice);
    else
        GfxDevice::DestroyAsyncReadbackData(data);
}

void GfxDeviceGLES::RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest& request)
{
    if (!GetGraphicsCaps().m_HasAsyncGPUReadback)
        return GfxDevice::RequestAsyncReadback(data, request);
    auto& readback = static_cast<AsyncReadbackGLES&>(*data);
    GLBarriers& barriers = m_State->barriers;
    if (request.kind == kReadbackBuffer)
    {
        const BufferGLES* const buffer = FindBuffer(GfxBufferID(request.resource));
        if (buffer && buffer->IsCompute())
            barriers.IssueIfNeeded(m_Api, kGLBarrierBufferUpdate, buffer->compute.writeSequence);
        return readback.RequestBufferReadback(request, buffer);
    }
    const TextureID id = TextureID(request.resource);
    const GLTextureRecord* const texture = id == kNoTextureID ? nullptr : FindTextureRecord(id);
    if (texture)
        barriers.IssueIfNeeded(m_Api, kGLBarrierPixelBuffer, texture->writeSequence);
    if (request.mip > 0)
        m_Contexts->mipQueue.GenerateMipsOf(m_Api, id);
    readback.RequestTextureReadback(request, texture);
}

void GfxDeviceGLES::UpdateAsyncReadback(AsyncReadbackData* data, bool wait)
{
    if (GetGraphicsCaps().m_HasAsyncGPUReadback)
        static_cast<AsyncReadbackGLES*>(data)->UpdateReadback(wait);
}

// --- Times. Without a context there is nothing to time. ---

bool GfxDeviceGLES::CreateTimestampQueries()
{
    m_TimerQueries->Reset();
    return true;
}

void GfxDeviceGLES::DestroyTimestampQueries()
{
    m_TimerQueries->Destroy();
}

bool GfxDeviceGLES::RecordTimestamp(uint32_t index, uint32_t kind)
{
    return m_TimerQueries->Record(index, kind);
}

bool GfxDeviceGLES::ReadTimestamps(uint64_t* out, uint32_t first, uint32_t count)
{
    return m_TimerQueries->GetResults(out, first, count);
}

void GfxDeviceGLES::BeginTimestampFrame(uint32_t frame)
{
    m_TimerQueries->BeginFrame(frame);
}

void GfxDeviceGLES::EndTimestampFrame(uint32_t frame)
{
    m_TimerQueries->EndFrame(frame);
}

bool GfxDeviceGLES::GetTimestampFrequency(uint32_t frame, uint64_t& hz)
{
    return m_TimerQueries->ResolveFrame(frame, hz);
}

void GfxDeviceGLES::BeginProfileEvent(ProfilerMarker* marker, uint32_t)
{
    GpuTimestamps::BeginSample(*this, *marker);
}

void GfxDeviceGLES::EndProfileEvent(ProfilerMarker* marker)
{
    GpuTimestamps::EndSample(*this, *marker);
}

// --- Fences ---

void GfxDeviceGLES::CreateGPUFence(GraphicsFence* fence, uint32_t, uint32_t)
{
    fence->SetFrame(GetDataBufferPool().GetFrame());
}

/// Frames that have not begun count as passed: their number comes from before the counter restarted.
bool GfxDeviceGLES::HasGPUFencePassed(uint32_t frame)
{
    const DataBufferPoolGLES& pool = GetDataBufferPool();
    return pool.GetCompletedFrame() >= frame || frame > pool.GetFrame();
}
