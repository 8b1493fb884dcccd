#include "Host/Gpu/Device.h"

#include "Host/SystemInformation.h"

#include <algorithm>

namespace Host::Gpu
{
// Provisional: no card is played yet.
std::vector<Ref<Device>> CopyAllDevices()
{
    return {};
}
Ref<Device> CreateSystemDefaultDevice()
{
    return {};
}
Ref<Device> CopyDeviceOfDisplay(uint32_t display)
{
    return {};
}
void SetDevices(std::vector<DeviceDescriptor> devices) {}

bool Device::SupportsFamily(uint32_t family) const
{
    return (family > 1000 && family <= 1000 + m_Descriptor.appleFamily) ||
           (family > 2000 && family <= 2000 + m_Descriptor.macFamily);
}

bool Device::SupportsFeatureSet(uint32_t featureSet) const
{
    return (featureSet == 10000 && m_Descriptor.macFamily >= 1) || (featureSet == 10005 && m_Descriptor.macFamily >= 2);
}

bool Device::SupportsTextureSampleCount(uint32_t count) const
{
    return m_Descriptor.sampleCounts & count && (count & (count - 1)) == 0;
}

bool Device::SupportsCounterSampling(CounterSamplingPoint point) const
{
    return m_Descriptor.counterSamplingPoints & uint32_t(point);
}

bool HasSymbol(std::string_view name)
{
    struct Symbol
    {
        std::string_view name;
        int since; // major × 10000 + minor × 100 + patch
    };
    constexpr Symbol kSymbols[] = {
        {"MTLCaptureDescriptor", 101500},
        {"MTLCounterSampleBufferDescriptor", 101500},
        {"MTLCommonCounterSetTimestamp", 101500},
        {"CAEDRMetadata", 101500},
        {"MTLRasterizationRateMapDescriptor", 101504},
        {"MTLRasterizationRateLayerDescriptor", 101504},
        {"MTLRenderPassSampleBufferAttachmentDescriptor", 110000},
        {"MTLCommandBufferDescriptor", 110000},
    };
    const OperatingSystemVersion version = SystemInformation::Get().GetOperatingSystemVersion();
    const int number = version.major * 10000 + version.minor * 100 + version.patch;
    return std::ranges::any_of(kSymbols, [&](const Symbol& s) { return s.name == name && number >= s.since; });
}

DeviceDescriptor DescribeAppleDevice()
{
    DeviceDescriptor device;
    device.name = "Apple Family 7";
    device.registryID = 0x100000701;
    device.displays = {1};
    device.appleFamily = 7;
    device.macFamily = 2;
    device.areProgrammableSamplePositionsSupported = true;
    return device;
}

DeviceDescriptor DescribeDiscreteDevice()
{
    DeviceDescriptor device;
    device.name = "AMD Discrete";
    device.registryID = 0x100000a01;
    device.displays = {1};
    device.macFamily = 2;
    device.sampleCounts = 1 | 2 | 4 | 8;
    device.counterSamplingPoints = uint32_t(CounterSamplingPoint::DrawBoundary) |
                                   uint32_t(CounterSamplingPoint::DispatchBoundary) |
                                   uint32_t(CounterSamplingPoint::BlitBoundary);
    device.areProgrammableSamplePositionsSupported = true;
    return device;
}
} // namespace Host::Gpu
