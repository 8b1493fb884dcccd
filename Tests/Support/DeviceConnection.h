#pragma once

#include "Platform/OpenGL/GraphicsContext.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Tests/Support/GpuMachine.h"

#include <gtest/gtest.h>
#include <memory>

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

struct TestedDevice
{
    const char* name;
    GfxDeviceType type;
    GfxThreadingMode mode;
};

/// Tests that hold for all devices alike, and for the way of commands to the render thread:
///
///     struct DoorPictureTest : OnAllDevices {};
///     TEST_P(DoorPictureTest, ...)
///     INSTANTIATE_ON_ALL_DEVICES(DoorPictureTest);
class OnAllDevices : public testing::TestWithParam<TestedDevice>
{
    const std::unique_ptr<GpuMachine> m_Card =
        GetParam().type == kGfxDeviceMetal ? std::make_unique<GpuMachine>() : nullptr;
    const DeviceConnection m_Connection{GetParam().type, GetParam().mode};
};

#define INSTANTIATE_ON_ALL_DEVICES(test)                                                                               \
    INSTANTIATE_TEST_SUITE_P(                                                                                          \
        Devices, test,                                                                                                 \
        testing::Values(TestedDevice{"OpenGL", kGfxDeviceOpenGLCore, kGfxThreadingModeDirect},                         \
                        TestedDevice{"OpenGLOnItsThread", kGfxDeviceOpenGLCore, kGfxThreadingModeThreaded},            \
                        TestedDevice{"Metal", kGfxDeviceMetal, kGfxThreadingModeDirect},                               \
                        TestedDevice{"MetalOnItsThread", kGfxDeviceMetal, kGfxThreadingModeThreaded}),                 \
        [](const auto& device) { return device.param.name; })
