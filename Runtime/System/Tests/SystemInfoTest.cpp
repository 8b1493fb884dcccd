/*
 * Sets the properties of a fake machine one after another and checks what the system queries make
 * of them. The queries run again after each change, so a result that was remembered from an
 * earlier call would fail here.
 */
#include "Runtime/System/SystemInfo.h"

#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeSystemInformation.h"

#include <gtest/gtest.h>

TEST(SystemInfo, TellsWhatTheMachineDoes)
{
    FakeSystemInformation machine;
    machine.operatingSystemVersion = {10, 15, 7};
    EXPECT_STREQ(GetOperatingSystem().c_str(), "Mac OS X 10.15.7");
    // The parts share one decimal number: 10 * 10000 + 15 * 100 + 7.
    EXPECT_EQ(GetOperatingSystemVersionNumber(), 101507);

    EXPECT_STREQ(GetProcessorType().c_str(), "Unknown");
    machine.processorBrand = "Quick  CPU\t 3 \t9  ";
    // Of each run of white space the last character stays: " \t" before the 9 becomes a tab, the
    // two blanks at the end become one.
    EXPECT_STREQ(GetProcessorType().c_str(), "Quick CPU 3\t9 ");

    EXPECT_EQ(GetBatteryLevel(), -1);
    EXPECT_EQ(GetBatteryStatus(), kBatteryUnknown);
    machine.internalBattery = {.currentCapacity = 30, .maximumCapacity = 120, .isOnMainsPower = true};
    // 30 of 120 is a quarter.
    EXPECT_EQ(GetBatteryLevel(), 0.25F);
    EXPECT_EQ(GetBatteryStatus(), kBatteryNotCharging);
    machine.internalBattery->isOnMainsPower = false;
    EXPECT_EQ(GetBatteryStatus(), kBatteryDischarging);

    const CapturedLog log;
    EXPECT_EQ(GetPhysicalMemoryMB(), 1024U);
    EXPECT_EQ(log.GetText(), "Could not retrieve amount of RAM, using 1024MB. \n");
}

TEST(SystemInfo, FindsTheMemoryOfTheCardThatDraws)
{
    FakeSystemInformation machine;
    EXPECT_EQ(GetGraphicsMemoryMB("Radeon"), 1024);
    // Lowest byte first, this is 0x80, or 128.
    const std::vector<uint8_t> kBytes = {0x80, 0, 0, 0};
    machine.displayAdapters = {
        {{{"model", "Intel UHD Graphics 630"}}, {{{"IOClass", "IntelAccelerator"}, {"VRAM,totalMB", int64_t(1536)}}}},
        {{{"model", std::vector<uint8_t>{'R', 'a', 'd', 'e', 'o', 'n', ' ', '5'}}, {"VRAM,totalMB", kBytes}}},
    };
    // The name asked for need not equal the model: this one has to find "Radeon 5".
    EXPECT_EQ(GetGraphicsMemoryMB("AMD Radeon Pro 5"), 128);
    EXPECT_EQ(GetGraphicsMemoryMB("Intel UHD Graphics"), 1536);
}
