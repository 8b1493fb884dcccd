#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/Mutex.h"

class GfxDeviceClient;

/// The devices into which graphics jobs record. They are many and large, so they are used again and again.
class GfxDeviceClientPool
{
public:
    /// Gives a device for one job. It shares the main client's render thread and real device.
    GfxDeviceClient& AcquireClientDevice(GfxDeviceClient& mainClient);

    /// Called on the render thread, once its commands have been carried out.
    void ReleaseClientDevice(GfxDeviceClient& client);

    /// Call it after the end of the render thread.
    void DestroyClientDevices();

private:
    Mutex m_Mutex; // guards both
    dynamic_array<GfxDeviceClient*> m_LiveClients;
    dynamic_array<GfxDeviceClient*> m_FreeClients; // the last one released is the next one to be used
};

GfxDeviceClientPool& GetClientDevicePool();
