#pragma once

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Tests/Support/GpuMachine.h"

/// The engine draws through Metal while it lives, with a graphics card that the processor plays:
///
///     MetalDevice metal;
///     GfxBuffer* buffer = metal.device.CreateBuffer(desc);
///
/// If it isn't told another one, the card has memory of its own, so that whoever forgets to tell it of changes is found
/// out.
class MetalDevice
{
    struct Connection
    {
        explicit Connection(GfxThreadingMode mode)
        {
            const bool hasRenderThread = mode >= kGfxThreadingModeThreaded;
            InitializeCleanupRecord::InitializeAll(); // names of shader properties
            if (hasRenderThread)
                InitializeAsyncUploadManager(); // tells the thread when somebody waits
            g_GfxThreadingMode = mode;
            GfxDevice* const created =
                hasRenderThread ? CreateClientGfxDevice(kGfxDeviceMetal) : CreateRealGfxDevice(kGfxDeviceMetal);
            if (!hasRenderThread)
                SetRealGfxDevice(created);
            SetGfxDevice(created);
        }
        ~Connection()
        {
            GetGfxDevice()->FinishRendering();
            DestroyGfxDevice();
            if (g_GfxThreadingMode != kGfxThreadingModeDirect)
                CleanupAsyncUploadManager();
            g_GfxThreadingMode = kGfxThreadingModeDirect;
        }
    };
    GpuMachine m_Machine;
    Connection m_Connection;

public:
    explicit MetalDevice(Host::Gpu::DeviceDescriptor card = Host::Gpu::DescribeDiscreteDevice(),
                         GfxThreadingMode mode = kGfxThreadingModeDirect)
        : m_Machine(std::move(card))
        , m_Connection(mode)
        , device(static_cast<GfxDeviceMetal&>(*GetRealGfxDevice()))
    {
    }
    MetalDevice(const MetalDevice&) = delete;

    GfxDeviceMetal& device; ///< with a render thread, its own: the test has GetGfxDevice()
};
