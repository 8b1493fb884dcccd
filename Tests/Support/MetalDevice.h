#pragma once

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Tests/Support/DeviceConnection.h"
#include "Tests/Support/GpuMachine.h"

/// The engine draws through Metal while it lives, with a graphics card that the processor plays:
///
///     MetalDevice metal;
///     GfxBuffer* buffer = metal.device.CreateBuffer(desc);
///
/// If it isn't told another one, the card has memory of its own, so that code that forgets to tell it of changes is
/// found out.
class MetalDevice
{
    GpuMachine m_Machine;
    DeviceConnection m_Connection;

public:
    explicit MetalDevice(Host::Gpu::DeviceDescriptor card = Host::Gpu::DescribeDiscreteDevice(),
                         GfxThreadingMode mode = kGfxThreadingModeDirect)
        : m_Machine(std::move(card))
        , m_Connection(kGfxDeviceMetal, mode)
        , device(static_cast<GfxDeviceMetal&>(*GetRealGfxDevice()))
    {
    }
    MetalDevice(const MetalDevice&) = delete;

    GfxDeviceMetal& device; ///< with a render thread, its own: the test has GetGfxDevice()
};
