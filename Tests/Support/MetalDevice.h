#pragma once

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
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
        Connection()
        {
            InitializeCleanupRecord::InitializeAll(); // names of shader properties
            GfxDevice* const created = CreateRealGfxDevice(kGfxDeviceMetal);
            SetRealGfxDevice(created);
            SetGfxDevice(created);
        }
        ~Connection() { DestroyGfxDevice(); }
    };
    GpuMachine m_Machine;
    Connection m_Connection;

public:
    explicit MetalDevice(Host::Gpu::DeviceDescriptor card = Host::Gpu::DescribeDiscreteDevice())
        : m_Machine(std::move(card)), device(static_cast<GfxDeviceMetal&>(*GetRealGfxDevice()))
    {
    }
    MetalDevice(const MetalDevice&) = delete;
    ~MetalDevice() { device.GetContext().Commit(MetalWait::Completed); }

    GfxDeviceMetal& device;
};
