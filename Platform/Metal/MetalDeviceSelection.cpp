#include "Platform/Metal/MetalDeviceSelection.h"

bool s_DisplayLinkBlit = true;

// Provisional: the first one is taken.

Gpu::Device* GetMetalDevice()
{
    static Gpu::Ref<Gpu::Device> s_Device;
    if (!s_Device)
        s_Device = Gpu::CreateSystemDefaultDevice();
    return s_Device;
}

Gpu::CommandQueue* GetGlobalCommandQueue()
{
    constexpr uint32_t kMaxCommandBufferCount = 256;
    static const Gpu::Ref<Gpu::CommandQueue> s_Queue = GetMetalDevice()->NewCommandQueue(kMaxCommandBufferCount);
    return s_Queue;
}

bool IsMetalSupported()
{
    return GetMetalDevice() != nullptr;
}

dynamic_array<Gpu::Ref<Gpu::Device>> CopySortedMetalDevices()
{
    return {};
}

core::string DescribeMetalDevice(const Gpu::Device* device)
{
    return device->GetName().c_str();
}
