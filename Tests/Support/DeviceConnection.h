#pragma once

#include "Platform/OpenGL/GraphicsContext.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"

/// While it lives, the engine draws through a device of that type, with or without a render thread. Metal wants a
/// GpuMachine before.
class DeviceConnection
{
public:
    DeviceConnection(GfxDeviceType type, GfxThreadingMode mode) : m_HasRenderThread(mode >= kGfxThreadingModeThreaded)
    {
        InitializeCleanupRecord::InitializeAll(); // names of shader properties
        if (m_HasRenderThread)
            InitializeAsyncUploadManager(); // tells the thread when somebody waits
        g_GfxThreadingMode = mode;
        GfxDevice* const created = m_HasRenderThread ? CreateClientGfxDevice(type) : CreateRealGfxDevice(type);
        if (!m_HasRenderThread)
            SetRealGfxDevice(created);
        SetGfxDevice(created);
    }
    DeviceConnection(const DeviceConnection&) = delete;
    ~DeviceConnection()
    {
        GetGfxDevice()->FinishRendering();
        DestroyGfxDevice();
        DestroyMasterGraphicsContext();
        if (m_HasRenderThread)
            CleanupAsyncUploadManager();
        g_GfxThreadingMode = kGfxThreadingModeDirect;
    }

private:
    const bool m_HasRenderThread;
};
