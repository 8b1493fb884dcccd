#pragma once

#include "Host/Gpu/Device.h"
#include "Host/Gpu/Trace.h"

#include <gtest/gtest.h>

/// Puts a graphics card into the machine while it lives. A test fails when somebody uses the card wrongly, unless it
/// looks for that itself:
///
///     GpuMachine machine(Host::Gpu::DescribeAppleDevice());
///     machine.device->NewBuffer(0, {});
///     EXPECT_EQ(machine.TakeFaults().size(), 1);
class GpuMachine
{
public:
    explicit GpuMachine(Host::Gpu::DeviceDescriptor descriptor = Host::Gpu::DescribeDiscreteDevice())
    {
        Host::Gpu::SetFaultHandler([this](const std::string& fault) { m_Faults.push_back(fault); });
        Host::Gpu::SetDevices({std::move(descriptor)});
        device = Host::Gpu::CreateSystemDefaultDevice();
        queue = device->NewCommandQueue(64);
    }
    ~GpuMachine()
    {
        Flush();
        Host::Gpu::SetFaultHandler(nullptr);
        for (const std::string& fault : m_Faults)
            ADD_FAILURE() << fault;
        Host::Gpu::SetDevices({});
    }
    GpuMachine(const GpuMachine&) = delete;

    /// Runs what an encoder of that kind is told, and waits for it.
    template <class Function>
    void Blit(const Function& function)
    {
        const auto commands = queue->NewCommandBuffer();
        const auto encoder = commands->NewBlitCommandEncoder();
        function(*encoder);
        Finish(*commands, *encoder);
    }
    template <class Function>
    void Render(const Host::Gpu::RenderPassDescriptor& pass, const Function& function)
    {
        const auto commands = queue->NewCommandBuffer();
        const auto encoder = commands->NewRenderCommandEncoder(pass);
        function(*encoder);
        Finish(*commands, *encoder);
    }

    std::vector<std::string> TakeFaults()
    {
        Flush();
        return std::exchange(m_Faults, {});
    }

    Host::Gpu::Ref<Host::Gpu::Device> device;
    Host::Gpu::Ref<Host::Gpu::CommandQueue> queue;

private:
    static void Finish(Host::Gpu::CommandBuffer& commands, Host::Gpu::CommandEncoder& encoder)
    {
        encoder.EndEncoding();
        commands.Commit();
        commands.WaitUntilCompleted();
    }
    void Flush()
    {
        const auto last = queue->NewCommandBuffer();
        last->Commit();
        last->WaitUntilCompleted();
    }

    std::vector<std::string> m_Faults; // written under the layer's lock, read when the queue is empty
};
