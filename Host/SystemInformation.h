#pragma once

#include "Host/PropertyList.h"

namespace Host
{
struct OperatingSystemVersion
{
    int major;
    int minor;
    int patch;
};

struct Battery
{
    int currentCapacity; ///< in the unit of the maximum
    int maximumCapacity;
    bool isOnMainsPower;
    bool isCharged;
    bool isCharging;
};

/// A graphics card as the machine describes it: "IOName" is "display", "model" its name, "VRAM,totalMB" its memory;
/// "vendor-id" and "device-id" are its numbers on the bus.
struct DisplayAdapter
{
    PropertyMap properties;
    std::vector<PropertyMap> descendants;
};

/// What the machine says about itself. Whatever it does not tell is empty.
///
/// Each call asks anew; callers keep what they need often. Any thread may ask. Tests show the engine another machine:
///
///     FakeSystemInformation machine;
///     machine.internalBattery = {30, 100};
class SystemInformation
{
public:
    static const SystemInformation& Get();
    static void Override(const SystemInformation* other); ///< null ends that

    virtual ~SystemInformation() = default;

    /// The release of the target system that Host stands in for.
    virtual OperatingSystemVersion GetOperatingSystemVersion() const = 0;

    virtual std::optional<std::string> GetProcessorBrand() const = 0;
    virtual std::optional<uint64_t> GetProcessorFrequency() const = 0; ///< hertz
    virtual std::optional<int> GetProcessorCount() const = 0;          ///< logical ones

    /// The size of the memory, in bytes.
    virtual std::optional<uint64_t> GetPhysicalMemory() const = 0;
    virtual std::optional<uint64_t> GetUsedMemory() const = 0;       ///< by all processes and the system
    virtual std::optional<uint64_t> GetProcessFootprint() const = 0; ///< what would be free without this process

    virtual std::optional<Battery> GetInternalBattery() const = 0;
    virtual std::string GetPreferredLanguage() const = 0; ///< such as "de" or "zh-TW"

    /// Tells this machine from all others, in the form of a UUID.
    virtual std::string GetPlatformUUID() const = 0;
    virtual std::string GetComputerName() const = 0;
    virtual std::string GetComputerModel() const = 0;

    virtual std::vector<DisplayAdapter> GetDisplayAdapters() const = 0;
};
} // namespace Host
