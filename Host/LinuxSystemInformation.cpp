/*
 * Answers questions about the machine mostly by reading small text files below m_Root, through a
 * few helpers that return one line, one number or one named value. A file that is missing gives an
 * empty text or no value, which callers use to try another source or to leave a property out. The
 * number of processors, the page size, the computer's name and the language come from the running
 * system instead, whatever the root is.
 */
#include "Host/LinuxSystemInformation.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mbedtls/md.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace
{
std::string ReadFirstLine(const std::string& path)
{
    std::ifstream file(path);
    std::string line;
    std::getline(file, line, '\n');
    // Without a zero byte find gives npos, and the minimum keeps the line as it is.
    line.resize(std::min(line.size(), line.find('\0'))); // device trees end their texts with one
    return line;
}

std::optional<uint64_t> ReadNumber(const std::string& path)
{
    std::ifstream file(path);
    uint64_t number;
    if (file >> number)
        return number;
    return std::nullopt;
}

/// The value of the first line "name : value".
std::optional<std::string> FindValue(const std::string& path, std::string_view name)
{
    std::ifstream file(path);
    std::string line;
    while (std::getline(file, line))
    {
        const size_t colon = line.find(':');
        // Only blanks may stand between the name and the colon, so a longer name that merely
        // begins alike does not match.
        if (!line.starts_with(name) || line.find_first_not_of(" \t", name.size()) != colon)
            continue;
        const size_t value = line.find_first_not_of(" \t", colon + 1);
        return value == std::string::npos ? std::string() : line.substr(value);
    }
    return std::nullopt;
}

std::optional<uint64_t> FindBytes(const std::string& path, std::string_view name)
{
    const std::optional<std::string> kilobytes = FindValue(path, name);
    if (!kilobytes)
        return std::nullopt;
    // The number ends at the blank before the unit: "16384 kB" gives 16384 * 1024 = 16777216.
    return strtoull(kilobytes->c_str(), nullptr, 10) * 1024;
}

/// The entries of a folder, by name. None when it cannot be read.
std::vector<std::string> ListFolder(const std::string& path)
{
    std::vector<std::string> entries;
    std::error_code error;
    // With an error code, a folder that is missing or vanishes ends the loop instead of throwing.
    for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error))
        entries.push_back(entry->path().string());
    // Folders come in no particular order. Sorting keeps the choice of the battery and the order
    // of the adapters the same from call to call.
    std::sort(entries.begin(), entries.end());
    return entries;
}
} // namespace

std::optional<std::string> Host::LinuxSystemInformation::GetProcessorBrand() const
{
    return FindValue(m_Root + "/proc/cpuinfo", "model name");
}

std::optional<uint64_t> Host::LinuxSystemInformation::GetProcessorFrequency() const
{
    // This file counts in kilohertz: 3600000 becomes 3600000000 Hz.
    if (const auto kilohertz = ReadNumber(m_Root + "/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq"))
        return *kilohertz * 1000;
    // Not every machine has the file above. Here "2400.000" becomes 2400000000 Hz, which may be
    // the present speed rather than the highest.
    if (const auto megahertz = FindValue(m_Root + "/proc/cpuinfo", "cpu MHz"))
        return uint64_t(strtod(megahertz->c_str(), nullptr) * 1e6);
    return std::nullopt;
}

std::optional<int> Host::LinuxSystemInformation::GetProcessorCount() const
{
    const long count = sysconf(_SC_NPROCESSORS_ONLN);
    if (count < 1)
        return std::nullopt;
    return int(count);
}

std::optional<uint64_t> Host::LinuxSystemInformation::GetPhysicalMemory() const
{
    return FindBytes(m_Root + "/proc/meminfo", "MemTotal");
}

std::optional<uint64_t> Host::LinuxSystemInformation::GetUsedMemory() const
{
    const auto total = FindBytes(m_Root + "/proc/meminfo", "MemTotal");
    const auto available = FindBytes(m_Root + "/proc/meminfo", "MemAvailable");
    if (!total || !available)
        return std::nullopt;
    // The minimum keeps the unsigned difference from wrapping around, should more be available
    // than there is in total.
    return *total - std::min(*total, *available);
}

std::optional<uint64_t> Host::LinuxSystemInformation::GetProcessFootprint() const
{
    std::ifstream file(m_Root + "/proc/self/statm");
    uint64_t size, resident, shared;
    if (!(file >> size >> resident >> shared))
        return std::nullopt;
    // The file counts in pages. With 5000 resident and 2000 shared ones of 4096 bytes, the process
    // has 3000 * 4096 = 12288000 bytes to itself.
    return (resident - std::min(resident, shared)) * sysconf(_SC_PAGESIZE);
}

std::optional<Host::Battery> Host::LinuxSystemInformation::GetInternalBattery() const
{
    // The first battery by name is the answer, and further ones are not added to it.
    for (const std::string& supply : ListFolder(m_Root + "/sys/class/power_supply"))
    {
        // Scope "Device": the battery of a mouse or a headset.
        if (ReadFirstLine(supply + "/type") != "Battery" || ReadFirstLine(supply + "/scope") == "Device")
            continue;
        const std::string status = ReadFirstLine(supply + "/status");
        Battery battery;
        // The kernel gives a percentage, hence the maximum of 100. A charge that cannot be read
        // counts as 0.
        battery.currentCapacity = int(ReadNumber(supply + "/capacity").value_or(0));
        battery.maximumCapacity = 100;
        // A status that is missing or unknown counts as mains power, too.
        battery.isOnMainsPower = status != "Discharging";
        battery.isCharged = status == "Full";
        battery.isCharging = status == "Charging";
        return battery;
    }
    return std::nullopt;
}

std::string Host::LinuxSystemInformation::GetPreferredLanguage() const
{
    // In the order of precedence that gettext uses. The first variable that is not empty decides,
    // even if it names no language: with LC_ALL=C the result is empty, whatever LANG says.
    for (const char* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"})
    {
        const char* value = getenv(variable);
        if (!value || !*value)
            continue;
        // A list of locales such as "zh_TW.UTF-8:en"; "C" and "POSIX" name no language.
        std::string language(value);
        // Cuts off the encoding, the variant and the rest of the list: "zh_TW.UTF-8:en" becomes
        // "zh_TW", and then "zh-TW" below.
        language.resize(std::min(language.size(), language.find_first_of(".@:")));
        std::replace(language.begin(), language.end(), '_', '-');
        return language == "C" || language == "POSIX" ? std::string() : language;
    }
    return std::string();
}

std::string Host::LinuxSystemInformation::GetPlatformUUID() const
{
    const std::string machine = ReadFirstLine(m_Root + "/etc/machine-id");
    if (machine.empty())
        return machine;

    // The machine's own identifier is confidential: only what nobody can lead back to it may leave the process.
    static constexpr char kPurpose[] = "Quarn platform UUID";
    // The identifier is the key and the purpose is the message, so the same machine gets the same
    // UUID in each run. Another purpose text would change the UUID of every machine. Of the 32
    // bytes, the first 16 are used.
    unsigned char digest[32];
    if (mbedtls_md_hmac(mbedtls_md_info_from_type(MBEDTLS_MD_SHA256),
                        reinterpret_cast<const unsigned char*>(machine.data()), machine.size(),
                        reinterpret_cast<const unsigned char*>(kPurpose), sizeof(kPurpose) - 1, digest) != 0)
        return std::string();
    // Sets the version to 4 and the variant bits to binary 10, as a UUID needs them: 0xAB becomes
    // 0x4B here, and 0xFF becomes 0xBF below.
    digest[6] = (digest[6] & 0x0F) | 0x40;
    digest[8] = (digest[8] & 0x3F) | 0x80;

    std::string uuid;
    for (int i = 0; i < 16; ++i)
    {
        // Hyphens before these bytes make groups of 8, 4, 4, 4 and 12 digits.
        if (i == 4 || i == 6 || i == 8 || i == 10)
            uuid += '-';
        uuid += "0123456789ABCDEF"[digest[i] >> 4];
        uuid += "0123456789ABCDEF"[digest[i] & 15];
    }
    return uuid;
}

std::string Host::LinuxSystemInformation::GetComputerName() const
{
    utsname system;
    return uname(&system) == 0 ? system.nodename : "";
}

std::string Host::LinuxSystemInformation::GetComputerModel() const
{
    const std::string model = ReadFirstLine(m_Root + "/sys/class/dmi/id/product_name");
    // PCs describe themselves through DMI, many ARM boards through a device tree. With neither,
    // the model is empty.
    return model.empty() ? ReadFirstLine(m_Root + "/proc/device-tree/model") : model;
}

std::vector<Host::DisplayAdapter> Host::LinuxSystemInformation::GetDisplayAdapters() const
{
    std::vector<DisplayAdapter> adapters;
    for (const std::string& device : ListFolder(m_Root + "/sys/bus/pci/devices"))
    {
        // In PCI, the base class 03 stands for display controllers, whatever the subclass:
        // "0x030000" and "0x030200" both match.
        if (!ReadFirstLine(device + "/class").starts_with("0x03"))
            continue;
        DisplayAdapter& adapter = adapters.emplace_back();
        adapter.properties.emplace("IOName", "display");
        // Base 0 lets strtoul accept the "0x" in front: "0x1234" gives 4660. An identifier that
        // cannot be read is left out.
        for (const char* const id : {"vendor", "device"})
            if (const std::string number = ReadFirstLine(device + "/" + id); !number.empty())
                adapter.properties.emplace(std::string(id) + "-id", int64_t(strtoul(number.c_str(), nullptr, 0)));
        // Not every driver has this file. 8589934592 bytes become 8192 MB.
        if (const auto bytes = ReadNumber(device + "/mem_info_vram_total"))
            adapter.properties.emplace("VRAM,totalMB", int64_t(*bytes >> 20));
    }
    return adapters;
}
