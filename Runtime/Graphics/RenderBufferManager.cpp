#include "Runtime/Graphics/RenderBufferManager.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Threads/Mutex.h"

namespace
{
Mutex s_ReleasedMutex;
dynamic_array<GfxBuffer*> s_Released{kMemGfxDevice}; // guarded by the mutex

void DeleteBuffer(GfxDevice& device, GfxBuffer* buffer)
{
    const GfxBufferID id = buffer->GetDesc().id;
    device.DeleteBuffer(buffer);
    FreeGfxResourceID(id);
}
} // namespace

void RenderBufferManager::ReleaseGraphicsBufferDeferred(GfxBuffer* buffer)
{
    if (!buffer)
        return;
    if (GfxDevice* device = GetGfxDeviceThreadLocal())
        return DeleteBuffer(*device, buffer);
    const Mutex::AutoLock lock(s_ReleasedMutex);
    s_Released.push_back(buffer);
}

void RenderBufferManager::DeleteReleasedBuffers()
{
    GfxDevice* device = GetGfxDeviceThreadLocal();
    if (!device)
        return;
    const Mutex::AutoLock lock(s_ReleasedMutex);
    for (GfxBuffer* buffer : s_Released)
        DeleteBuffer(*device, buffer);
    s_Released.clear_dealloc();
}
