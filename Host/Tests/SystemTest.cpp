#include "Host/LinuxSystemInformation.h"
#include "Host/Paths.h"
#include "TestFolders.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstdlib>

TEST(Paths, FindTheBundleAroundTheExecutable)
{
    EXPECT_EQ(Host::GetExecutablePath(), TEST_BUILD_FOLDER "/bin/Host_Tests");
    EXPECT_EQ(Host::GetBundlePath(), TEST_BUILD_FOLDER "/bin");
    Host::OverrideExecutablePath("/Games/My Game.app/Contents/MacOS/My Game");
    EXPECT_EQ(Host::GetBundlePath(), "/Games/My Game.app");
    Host::OverrideExecutablePath("");
    EXPECT_EQ(Host::GetBundlePath(), TEST_BUILD_FOLDER "/bin");
}

TEST(SystemInformation, ReadsWhatLinuxTells)
{
    TemporaryFolder root;
    const Host::LinuxSystemInformation machine(root.GetPath());
    EXPECT_FALSE(machine.GetProcessorBrand());
    EXPECT_FALSE(machine.GetPhysicalMemory());
    EXPECT_FALSE(machine.GetInternalBattery());
    EXPECT_EQ(machine.GetPlatformUUID(), "");

    root.Write("proc/cpuinfo", "processor\t: 0\nmodel\t\t: 17\nmodel name\t: Quick  9000\ncpu MHz\t\t: 2596.5\n\n");
    root.Write("proc/meminfo", "MemTotal:       16000 kB\nMemFree:         1000 kB\nMemAvailable:    9000 kB\n");
    root.Write("proc/device-tree/model", std::string_view("Board 4\0", 8));
    EXPECT_EQ(machine.GetProcessorBrand(), "Quick  9000");
    EXPECT_EQ(machine.GetProcessorFrequency(), 2596500000u);
    EXPECT_EQ(machine.GetPhysicalMemory(), 16000u * 1024);
    EXPECT_EQ(machine.GetUsedMemory(), 7000u * 1024);
    EXPECT_EQ(machine.GetComputerModel(), "Board 4");

    root.Write("sys/class/power_supply/A/type", "Battery\n"); // a mouse
    root.Write("sys/class/power_supply/A/scope", "Device\n");
    root.Write("sys/class/power_supply/AC/type", "Mains\n");
    root.Write("sys/class/power_supply/BAT0/type", "Battery\n");
    root.Write("sys/class/power_supply/BAT0/capacity", "83\n");
    root.Write("sys/class/power_supply/BAT0/status", "Charging\n");
    const auto battery = machine.GetInternalBattery();
    ASSERT_TRUE(battery);
    EXPECT_EQ(battery->currentCapacity, 83);
    EXPECT_TRUE(battery->isOnMainsPower && battery->isCharging && !battery->isCharged);

    root.Write("etc/machine-id", "0123456789abcdef0123456789abcdef\n");
    EXPECT_EQ(machine.GetPlatformUUID(), "FCECAC50-4540-462D-AD82-A6BB99A7E4AF");

    root.Write("sys/bus/pci/devices/0000:00:01.0/class", "0x020000\n");
    root.Write("sys/bus/pci/devices/0000:00:02.0/class", "0x030000\n");
    root.Write("sys/bus/pci/devices/0000:00:02.0/mem_info_vram_total", "8589934592\n");
    root.Write("sys/bus/pci/devices/0000:00:02.0/vendor", "0x1002\n");
    ASSERT_EQ(machine.GetDisplayAdapters().size(), 1u);
    const Host::PropertyMap adapter = machine.GetDisplayAdapters()[0].properties;
    EXPECT_EQ(adapter.at("VRAM,totalMB"), Host::Property(int64_t(8192)));
    EXPECT_EQ(adapter.at("vendor-id"), Host::Property(int64_t(0x1002)));
}

TEST(SystemInformation, NamesTheUsersLanguage)
{
    for (const char* other : {"LANGUAGE", "LC_ALL", "LC_MESSAGES"})
        unsetenv(other);
    const std::pair<const char*, const char*> cases[] = {
        {"zh_TW.UTF-8", "zh-TW"}, {"de_DE@euro", "de-DE"}, {"fr", "fr"}, {"C.UTF-8", ""}, {"", ""}};
    for (const auto& [locale, language] : cases)
    {
        setenv("LANG", locale, 1);
        EXPECT_EQ(Host::SystemInformation::Get().GetPreferredLanguage(), language) << locale;
    }
    setenv("LANGUAGE", "pt_BR:en", 1);
    EXPECT_EQ(Host::SystemInformation::Get().GetPreferredLanguage(), "pt-BR");
}

TEST(SystemInformation, AnswersForThisMachine)
{
    const Host::SystemInformation& machine = Host::SystemInformation::Get();
    EXPECT_GE(machine.GetProcessorCount().value_or(0), 1);
    EXPECT_GT(machine.GetPhysicalMemory().value_or(0), machine.GetUsedMemory().value_or(0));
    EXPECT_GT(machine.GetProcessFootprint().value_or(0), 0u);
}
