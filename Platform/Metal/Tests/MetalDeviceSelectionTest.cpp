#include "Platform/Metal/MetalDeviceSelection.h"

#include "Runtime/Core/CommandLine.h"
#include "Tests/Support/FakeSystemInformation.h"

#include <gtest/gtest.h>

static Gpu::DeviceDescriptor MakeCard(const char* name, uint64_t registryID, bool isLowPower, bool isRemovable)
{
    Gpu::DeviceDescriptor card = Gpu::DescribeDiscreteDevice();
    card.name = name;
    card.registryID = registryID;
    card.isLowPower = isLowPower;
    card.isRemovable = isRemovable;
    card.displays = {};
    return card;
}

TEST(MetalDeviceSelection, TakesTheCardThatUserAndDisplayWant)
{
    const Gpu::DeviceDescriptor iris = MakeCard("Iris", 9, true, false), radeon = MakeCard("Radeon", 2, false, false),
                                vega = MakeCard("Vega", 3, false, false), box = MakeCard("Box", 1, false, true);
    const struct
    {
        std::vector<Gpu::DeviceDescriptor> cards;
        std::vector<const char*> arguments;
        const char* chosen;
    } cases[] = {
        {{}, {}, "(null)"},
        {{radeon, iris}, {}, "Radeon (high power)"},
        {{iris, radeon, vega, box}, {"-force-device-index"}, "Box (high power, removable)"},
        {{iris, radeon, vega, box}, {"-force-device-index", "1"}, "Vega (high power)"},
        {{iris, radeon, vega, box}, {"-force-device-index", "2"}, "Radeon (high power)"},
        {{radeon, iris}, {"-force-device-index", "7", "-force-low-power-device"}, "Iris (low power)"},
        {{radeon, vega}, {"-force-low-power-device"}, "Radeon (high power)"},
    };
    for (const auto& test : cases)
    {
        Gpu::SetDevices(test.cards);
        std::vector<const char*> arguments = {"player"};
        arguments.insert(arguments.end(), test.arguments.begin(), test.arguments.end());
        InitCommandLineFlags(int32_t(arguments.size()), arguments.data());
        EXPECT_EQ(DescribeMetalDevice(GetMetalDevice()), test.chosen);
        ReleaseMetalDevice();
    }
    InitCommandLineFlags(0, nullptr);
    Gpu::SetDevices({});
}

TEST(MetalDeviceSelection, LeavesOutTwoReleasesOfTheSystem)
{
    FakeSystemInformation machine;
    machine.operatingSystemVersion = {10, 12, 3};
    Gpu::SetDevices({Gpu::DescribeDiscreteDevice()});
    EXPECT_FALSE(IsMetalSupported());
    const char* const arguments[] = {"player", "-force-metal"};
    InitCommandLineFlags(2, arguments);
    EXPECT_TRUE(IsMetalSupported());
    InitCommandLineFlags(0, nullptr);
    machine.operatingSystemVersion = {10, 12, 4};
    EXPECT_TRUE(IsMetalSupported());
    Gpu::SetDevices({});
    EXPECT_FALSE(IsMetalSupported());
}
