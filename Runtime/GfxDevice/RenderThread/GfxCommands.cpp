/*
 * Carries out recorded commands that must translate client objects, unpack data or act on the
 * worker's thread. Surfaces and constant buffers arrive as client records, and their real
 * counterparts go to the device. A create command stores the real object in the record, so it must
 * run before the commands that use it, and the destroy command deletes the record. Some commands
 * also own a block, a reference or a place in g_QueuedBufferWrites, and give it up here once the
 * device call is done.
 */
#include "Runtime/GfxDevice/RenderThread/GfxCommands.h"

#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClientPool.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceWorker.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstring>

// --- Buffers ---

void GfxCommand<kGfxCmd_EndBufferWrite>::Execute(GfxDevice& device) const
{
    // The data already lies in the buffer's own memory, so only the end of the write is passed on.
    // Nothing is freed, as kNoBlock is no address.
    if (block == kNoBlock)
    {
        device.EndBufferWrite(buffer, size);
        --g_QueuedBufferWrites;
        return;
    }
    auto* const data = reinterpret_cast<void*>(block);
    const size_t bufferSize = buffer->GetDesc().size;
    // The first test keeps the subtraction from wrapping below 0. In a buffer of 100 bytes, offset
    // 90 with size 20 fails, since only 10 bytes are left.
    if (offset > bufferSize || size > bufferSize - offset)
        LogError("Illegal offset/size in BeginBufferWrite()");
    else if (void* target = device.BeginBufferWrite(buffer, offset, size))
    {
        memcpy(target, data, size);
        device.EndBufferWrite(buffer, size);
    }
    // Reached after an illegal range or a failed begin, too: the write is over either way, and the
    // block belongs to this command.
    --g_QueuedBufferWrites;
    FreeWithLabel(data, kMemTempJobAlloc);
}

void GfxCommand<kGfxCmd_UpdateBufferRanges>::WriteRanges(uint8_t* place) const
{
    // The contents start behind the table of heads. Two ranges of 4 and 12 bytes give heads at 0
    // and 8 and contents at 16 and 20, 32 bytes in total.
    uint8_t* contents = place + count * sizeof(uint32_t[2]);
    for (const GfxBufferRange* range = ranges; range < ranges + count; ++range)
    {
        const uint32_t head[2] = {range->offset, range->size};
        memcpy(place, head, sizeof(head));
        place += sizeof(head);
        memcpy(contents, range->data, range->size);
        contents += range->size;
    }
}

void GfxCommand<kGfxCmd_UpdateBufferRanges>::Execute(GfxDevice& device) const
{
    dynamic_array<GfxBufferRange> own(kMemTempAlloc);
    const uint8_t* contents = data + count * sizeof(uint32_t[2]);
    for (int32_t i = 0; i < count; ++i)
    {
        uint32_t head[2];
        // Copied out rather than read through a cast pointer, so the table needs no particular
        // alignment.
        memcpy(head, data + i * sizeof(head), sizeof(head));
        // The range points into the recorded data, which must therefore stay in place until the
        // device call returns.
        own.push_back({head[0], head[1], contents});
        contents += head[1];
    }
    if (count > 0)
        device.UpdateBufferRanges(buffer, own.data(), count, begin, end);
    --g_QueuedBufferWrites;
}

// --- Shaders ---

void GfxCommand<kGfxCmd_CreateGpuProgram>::Execute(GfxDeviceWorker& worker) const
{
    worker.ProcessPendingRequests();
}

// --- Geometry that is drawn at once ---

void GfxCommand<kGfxCmd_DynamicVBOReleaseChunk>::Execute(GfxDevice& device) const
{
    DynamicVBO::Chunk chunk;
    DynamicVBO& vbo = device.GetDynamicVBO();
    // Without a chunk the geometry is dropped silently, as the copies below need the pointers that
    // GetChunk fills in.
    if (!device.IsReadyToRender() || !vbo.GetChunk(vertexStride, vertexCount, indexSize, indexCount, mode, chunk))
        return;
    memcpy(chunk.vertices, vertices, size_t(vertexCount) * vertexStride);
    if (indexCount > 0)
        memcpy(chunk.indices, indices, size_t(indexCount) * indexSize);
    vbo.ReleaseChunk(vertexCount, indexCount);
}

void GfxCommand<kGfxCmd_DynamicVBODrawChunk>::Execute(GfxDevice& device) const
{
    if (device.IsReadyToRender())
        device.GetDynamicVBO().DrawChunk(declaration, usesDefaultStream);
}

void GfxCommand<kGfxCmd_DynamicVBOReleaseBuffers>::Execute(GfxDevice& device) const
{
    device.GetDynamicVBO().ReleaseBuffers();
}

// --- Render targets ---

namespace
{
/// The real surface, with the one that its samples go to.
RenderSurfaceBase* GetRealTarget(GfxDevice& device, RenderSurfaceBase* surface, RenderSurfaceBase* resolve)
{
    // The resolve surface comes from the command and not from the client's record, which may have
    // changed since the recording.
    RenderSurfaceBase* real = ForRealDevice(device, surface);
    if (real)
        real->resolveSurface = ForRealDevice(device, resolve);
    return real;
}
} // namespace

void GfxCommand<kGfxCmd_SetRenderTargets>::Execute(GfxDevice& device) const
{
    RenderTargetSetup real = setup;
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        real.color[i] = GetRealTarget(device, setup.color[i], colorResolves[i]);
        // No real surface means the back buffer. It is looked up at execution, so the target is
        // the one that the device has at this point of the queue.
        if (!real.color[i])
            real.color[i] = device.GetBackBufferColorSurface();
    }
    real.depth = GetRealTarget(device, setup.depth, depthResolve);
    if (!real.depth)
        real.depth = device.GetBackBufferDepthSurface();
    device.SetRenderTargets(real);
}

void GfxCommand<kGfxCmd_BeginRenderPass>::Execute(GfxDevice& device) const
{
    RenderPassSetup real = setup;
    for (size_t i = 0; i < real.attachments.size(); ++i)
        real.attachments[i].surface = GetRealTarget(device, setup.attachments[i].surface, surfaceResolves[i]);
    device.BeginRenderPass(real);
}

void GfxCommand<kGfxCmd_SetBackBufferColorDepthSurface>::Execute(GfxDevice& device) const
{
    RenderSurfaceBase* const realColor = ForRealDevice(device, color);
    RenderSurfaceBase* const realDepth = ForRealDevice(device, depth);
    device.SetBackBufferColorDepthSurface(realColor, realDepth);

    RenderSurfaceBase& backColor = *backBuffer.color->real;
    RenderSurfaceBase* const previousResolve = backColor.resolveSurface;
    device.CopyRenderSurfaceDesc(&backColor, realColor);
    // If the copied description brings no resolve surface, the one from before stays in use.
    if (!backColor.resolveSurface)
        backColor.resolveSurface = previousResolve;
    device.CopyRenderSurfaceDesc(backBuffer.depth->real, realDepth);
    // Set after the copies, so that the flag holds whatever the new descriptions said.
    backColor.isBackBuffer = backBuffer.depth->real->isBackBuffer = true;
}

// --- Frames and threads ---

void GfxCommand<kGfxCmd_PresentFrame>::Execute(GfxDeviceWorker& worker) const
{
    if (parameter == -1)
        worker.GetDevice().PresentFrame();
    else
        worker.GetDevice().PresentFrameWithParam(parameter);
    // Only after the present, or the waiting thread would go on too early.
    if (isAwaited)
        worker.SignalPresent();
}

void GfxCommand<kGfxCmd_InsertCPUFence>::Execute(GfxDeviceWorker& worker) const
{
    worker.SignalCPUFence();
}

void GfxCommand<kGfxCmd_AcquireThreadOwnership>::Execute(GfxDeviceWorker& worker) const
{
    worker.GetDevice().ReleaseThreadOwnership();
    SetRealGfxDeviceThread({}); // until the client has it
}

void GfxCommand<kGfxCmd_ReleaseThreadOwnership>::Execute(GfxDeviceWorker& worker) const
{
    worker.AcquireDevice();
}

void GfxCommand<kGfxCmd_BeginProfileEvent>::Execute(GfxDeviceWorker& worker) const
{
    marker->BeginSample();
    Execute(worker.GetDevice());
}

void GfxCommand<kGfxCmd_EndProfileEvent>::Execute(GfxDeviceWorker& worker) const
{
    // The reverse order of the begin, so that the profiler's sample encloses the device's event.
    Execute(worker.GetDevice());
    marker->EndSample();
}

// --- Compute ---

void GfxCommand<kGfxCmd_CreateComputeConstantBuffers>::Execute(GfxDevice& device) const
{
    dynamic_array<uint32_t> sizes(count, kMemTempAlloc);
    dynamic_array<ConstantBuffer*> created(count, nullptr, kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
        sizes[i] = buffers[i]->size;
    device.CreateComputeConstantBuffers(count, sizes.data(), created.data());
    for (uint32_t i = 0; i < count; ++i)
        buffers[i]->real = created[i];
}

void GfxCommand<kGfxCmd_DestroyComputeConstantBuffers>::Execute(GfxDevice& device) const
{
    dynamic_array<ConstantBuffer*> real(count, nullptr, kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
    {
        if (!buffers[i])
            continue;
        // Must be read before the record is deleted. A null entry leaves null at its index in the
        // array.
        real[i] = buffers[i]->real;
        DeleteWithLabel(buffers[i], kMemGfxThread);
    }
    device.DestroyComputeConstantBuffers(count, real.data());
}

void GfxCommand<kGfxCmd_UpdateComputeConstantBuffers>::Execute(GfxDevice& device) const
{
    ConstantBuffer* real[kMaxComputeConstantBuffers];
    // A binding of 0 or more marks a client record, whose real buffer is needed. With -1, the
    // pointer goes on as it is.
    for (uint32_t i = 0; i < count; ++i)
        real[i] = buffers[i] && bindings[i] >= 0 ? static_cast<ClientConstantBuffer*>(buffers[i])->real : buffers[i];
    device.UpdateComputeConstantBuffers(count, real, dirtyMask, size, source, sizes, offsets, bindings);
}

// --- Graphics jobs ---

void GfxCommand<kGfxCmd_ExecuteDeviceJobs>::Execute(GfxDevice& device) const
{
    device.RestoreBuiltinParams(&params);
    device.SetSRGBWrite(isSRGBWrite);
    JobFence own = fence;
    device.ExecuteDeviceJobs(count, function, jobs, sharedData, &own);
    // The references kept the jobs alive in the queue and during the call, and are dropped only
    // now.
    for (int32_t i = 0; i < count; ++i)
        jobs[i]->Release();
    if (sharedData)
        sharedData->Release();
}

void GfxCommand<kGfxCmd_RunCommandQueue>::Execute(GfxDeviceWorker& worker) const
{
    worker.RunCommands(*queue);
}

void GfxCommand<kGfxCmd_ReleaseClientDevice>::Execute(GfxDeviceWorker&) const
{
    GetClientDevicePool().ReleaseClientDevice(*client);
}
