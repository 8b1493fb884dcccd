/*
 * Keeps client devices between jobs: acquiring takes one from the free list or makes one, and
 * releasing puts it back. A device stays in the live list until it is released off the main thread
 * or the pool is destroyed.
 */
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClientPool.h"

#include "Runtime/GfxDevice/RenderThread/GfxCommandBlockPool.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

GfxDeviceClientPool& GetClientDevicePool()
{
    static GfxDeviceClientPool s_Pool;
    return s_Pool;
}

GfxDeviceClient& GfxDeviceClientPool::AcquireClientDevice(GfxDeviceClient& mainClient)
{
    GfxDeviceClient* client = nullptr;
    {
        Mutex::AutoLock lock(m_Mutex);
        if (!m_FreeClients.empty())
        {
            client = m_FreeClients.back();
            m_FreeClients.pop_back();
        }
    }
    // Made outside the lock, so that other threads can acquire and release meanwhile.
    if (!client)
        client = NewWithLabel<GfxDeviceClient>(kMemGfxDevice, mainClient);
    Mutex::AutoLock lock(m_Mutex);
    m_LiveClients.push_back(client);
    return *client;
}

void GfxDeviceClientPool::ReleaseClientDevice(GfxDeviceClient& client)
{
    if (CurrentThread::IsMainThread()) // it doesn't know whether the commands have been carried out
        return;
    // Comes before the move to the free list, as another thread may acquire the device once the
    // lock is gone.
    client.ResetCommandQueue();
    Mutex::AutoLock lock(m_Mutex);
    GfxDeviceClient** place = std::find(m_LiveClients.begin(), m_LiveClients.end(), &client);
    if (place == m_LiveClients.end())
    {
        LogError("Didn't find device in ReleaseClientDevice()");
        return;
    }
    m_LiveClients.erase(place);
    m_FreeClients.push_back(&client);
}

void GfxDeviceClientPool::DestroyClientDevices()
{
    Mutex::AutoLock lock(m_Mutex);
    // The live list matters too: devices released on the main thread are still in it.
    for (dynamic_array<GfxDeviceClient*>* clients : {&m_FreeClients, &m_LiveClients})
    {
        for (GfxDeviceClient* client : *clients)
            DeleteWithLabel(client, kMemGfxDevice);
        clients->clear_dealloc();
    }
    ReleaseFreeCommandBlocks();
}
