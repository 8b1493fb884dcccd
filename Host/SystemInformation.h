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

/// A graphics card as the machine describes it. "IOName" is "display", "model" is its name, and "VRAM,totalMB" the size
/// of its memory; "vendor-id" and "device-id" are its numbers on the bus.
struct DisplayAdapter
{
    PropertyMap properties;
    std::vector<PropertyMap> descendants;
};

/// What the machine says about itself. Values that it doesn't tell are missing or empty.
///
/// Each call asks the machine again, so keep what you need often. Any thread may ask. Tests can pretend to run on
/// another machine:
///
///     FakeSystemInformation machine;
///     machine.internalBattery = {30, 100};
class SystemInformation
{
public:
    static const SystemInformation& Get();
    static void Override(const SystemInformation* other); ///< null ends that

    virtual ~SystemInformation() = default;

    /// The version of macOS that this machine stands in for.
    virtual OperatingSystemVersion GetOperatingSystemVersion() const = 0;

    virtual std::optional<std::string> GetProcessorBrand() const = 0;
    virtual std::optional<uint64_t> GetProcessorFrequency() const = 0; ///< hertz
    virtual std::optional<int> GetProcessorCount() const = 0;          ///< logical ones

    /// The size of the memory, in bytes.
    virtual std::optional<uint64_t> GetPhysicalMemory() const = 0;
    virtual std::optional<uint64_t> GetUsedMemory() const = 0;       ///< by all processes and the system, in bytes
    virtual std::optional<uint64_t> GetProcessFootprint() const = 0; ///< what would be free without it, in bytes

    virtual std::optional<Battery> GetInternalBattery() const = 0;
    virtual std::string GetPreferredLanguage() const = 0; ///< such as "de" or "zh-TW"

    /// An identifier in the form of a UUID that no other machine has.
    virtual std::string GetPlatformUUID() const = 0;
    virtual std::string GetComputerName() const = 0;
    virtual std::string GetComputerModel() const = 0;

    virtual std::vector<DisplayAdapter> GetDisplayAdapters() const = 0;
};
} // namespace Host
