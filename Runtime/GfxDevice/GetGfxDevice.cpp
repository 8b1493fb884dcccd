/*
 * Keeps the main device, the real device and its thread for the whole process, and a current
 * device for each thread. GetGfxDevice looks at the thread's own pointer alone, while the
 * unchecked lookup falls back to the main device.
 */
#include "Runtime/GfxDevice/GetGfxDevice.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Logging/LogEntry.h"

#include <atomic>

GfxThreadingMode g_GfxThreadingMode = kGfxThreadingModeDirect;

namespace
{
GfxDevice* g_MainGfxDevice;
GfxDevice* g_RealGfxDevice;
std::atomic<CurrentThread::ThreadID> g_RealGfxDeviceThread;
thread_local GfxDevice* g_GfxDeviceTLS;
} // namespace

bool AreNativeGraphicsJobsActive()
{
    return g_GfxThreadingMode == kGfxThreadingModeNativeJobs && GetGraphicsCaps().m_HasNativeGraphicsJobs;
}

GfxDevice* GetGfxDevice()
{
    if (!g_GfxDeviceTLS)
        LogError("Graphics device is null.");
    return g_GfxDeviceTLS;
}

GfxDevice* GetUncheckedGfxDevice()
{
    return g_GfxDeviceTLS ? g_GfxDeviceTLS : g_MainGfxDevice;
}

bool IsGfxDevice()
{
    return g_MainGfxDevice != nullptr;
}

GfxDevice* GetRealGfxDevice()
{
    return g_RealGfxDevice;
}

bool IsRealGfxDeviceThread()
{
    return CurrentThread::IsCurrent(g_RealGfxDeviceThread);
}

GfxDeviceType GetGfxDeviceRendererType()
{
    // The unchecked lookup lets threads without a device ask, and logs no error.
    const GfxDevice* device = GetUncheckedGfxDevice();
    return device ? device->GetRenderer() : kGfxDeviceNull;
}

GfxDevice* GetGfxDeviceThreadLocal()
{
    return g_GfxDeviceTLS;
}

void SetGfxDeviceThreadLocal(GfxDevice* device)
{
    g_GfxDeviceTLS = device;
}

void SetGfxDevice(GfxDevice* device)
{
    g_MainGfxDevice = device;
    // Only the calling thread's pointer changes; other threads keep theirs.
    g_GfxDeviceTLS = device;
}

void SetRealGfxDevice(GfxDevice* device)
{
    g_RealGfxDevice = device;
}

void SetRealGfxDeviceThread(CurrentThread::ThreadID thread)
{
    g_RealGfxDeviceThread = thread;
    // Set the real device first: SetRealGfxDevice does not pass on a thread that was stored
    // earlier.
    if (g_RealGfxDevice)
        g_RealGfxDevice->SetRealGfxDeviceThreadId(thread);
}
