#include "Host/Gpu/Device.h"

#include "Host/Gpu/SoftwareDevice.h"
#include "Host/SystemInformation.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>

namespace Host::Gpu
{
namespace
{
/// The cards of this process.
struct Devices
{
    std::mutex mutex; // guards the list
    std::vector<Ref<Device>> all;

    static Devices& Get()
    {
        static Devices s_Devices = []
        {
            const char* value = getenv("HOST_GPU_DEVICES");
            const bool isWanted = value && atoi(value);
            return isWanted ? Make({DescribeDiscreteDevice()}) : std::vector<Ref<Device>>();
        }();
        return s_Devices;
    }
    static std::vector<Ref<Device>> Make(const std::vector<DeviceDescriptor>& descriptors)
    {
        std::vector<Ref<Device>> devices;
        for (const DeviceDescriptor& descriptor : descriptors)
            devices.emplace_back(new SoftwareDevice(descriptor));
        return devices;
    }

    Devices(std::vector<Ref<Device>> devices) : all(std::move(devices)) {}
};
} // namespace

std::vector<Ref<Device>> CopyAllDevices()
{
    Devices& devices = Devices::Get();
    const std::lock_guard lock(devices.mutex);
    return devices.all;
}

void SetDevices(std::vector<DeviceDescriptor> descriptors)
{
    Devices& devices = Devices::Get();
    const std::lock_guard lock(devices.mutex);
    devices.all = Devices::Make(descriptors);
}

Ref<Device> CreateSystemDefaultDevice()
{
    const std::vector<Ref<Device>> devices = CopyAllDevices();
    const auto isStrong = [](const Ref<Device>& device) { return !device->GetDescriptor().isLowPower; };
    const auto strong = std::ranges::find_if(devices, isStrong);
    return strong != devices.end() ? *strong : devices.empty() ? Ref<Device>() : devices.front();
}

Ref<Device> CopyDeviceOfDisplay(uint32_t display)
{
    for (const Ref<Device>& device : CopyAllDevices())
        if (std::ranges::count(device->GetDescriptor().displays, display))
            return device;
    return {};
}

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
