#pragma once

#include "Host/SystemInformation.h"

namespace Host
{
/// What Linux tells of the machine, in files below /proc and /sys. The version is that of a target system.
class LinuxSystemInformation final : public SystemInformation
{
public:
    /// Reads the system's files below another root than "/" for tests.
    explicit LinuxSystemInformation(std::string root = "") : m_Root(std::move(root)) {}

    OperatingSystemVersion GetOperatingSystemVersion() const override { return {12, 0, 0}; }
    std::optional<std::string> GetProcessorBrand() const override;
    std::optional<uint64_t> GetProcessorFrequency() const override;
    std::optional<int> GetProcessorCount() const override;
    std::optional<uint64_t> GetPhysicalMemory() const override;
    std::optional<uint64_t> GetUsedMemory() const override;
    std::optional<uint64_t> GetProcessFootprint() const override;
    std::optional<Battery> GetInternalBattery() const override;
    std::string GetPreferredLanguage() const override;
    std::string GetPlatformUUID() const override;
    std::string GetComputerName() const override;
    std::string GetComputerModel() const override;
    std::vector<DisplayAdapter> GetDisplayAdapters() const override;

private:
    const std::string m_Root;
};
} // namespace Host
