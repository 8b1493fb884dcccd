/*
 * Checks which renderer is chosen from the forced type, the build's list and the machine's
 * devices, and which card is selected from a stored index and name. Both tests put build settings
 * into an ObjectSystem, call ChooseRenderer and look at the result. The forced type and the device
 * list are global, so each test puts back what it changed.
 */
#include "Runtime/GfxDevice/ChosenRenderer.h"

#include "Host/Gpu/Device.h"
#include "Platform/macOS/GraphicsDeviceSelector.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

TEST(ChosenRenderer, IsWhatTheBuildAndTheMachineHave)
{
    ObjectSystem objects;
    ChooseRenderer();
    EXPECT_EQ(GetChosenRenderer(), kGfxDeviceNull) << "without build settings";

    BuildSettings& build = *MakeObject<BuildSettings>();
    SetManagerPtrInContext(kBuildSettings, &build);
    // kGfxDeviceNone forces nothing. A forced null device wins even over a build that lists 17,
    // whereas a forced Metal that cannot be had gives way to the build's list. Forcing OpenGL Core
    // does not help a build that lists only 16: the result is the null device.
    const struct
    {
        GfxDeviceType forced;
        dynamic_array<int32_t> inBuild;
        GfxDeviceType chosen;
    } cases[] = {
        {kGfxDeviceNone, {16, 17}, kGfxDeviceOpenGLCore},
        {kGfxDeviceNone, {21, 16}, kGfxDeviceNull},
        {kGfxDeviceNone, {}, kGfxDeviceNull},
        {kGfxDeviceNull, {17}, kGfxDeviceNull},
        {kGfxDeviceMetal, {17, 16}, kGfxDeviceOpenGLCore}, // this machine has none
        {kGfxDeviceOpenGLCore, {16}, kGfxDeviceNull},
        {kGfxDeviceMetal, {17}, kGfxDeviceOpenGLCore},
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        g_ForcedGfxDeviceType = test.forced;
        build.m_GraphicsAPIs = test.inBuild;
        ChooseRenderer();
        EXPECT_EQ(GetChosenRenderer(), test.chosen);
    }
    g_ForcedGfxDeviceType = kGfxDeviceNone;
}

TEST(GraphicsDeviceSelector, FindsTheChosenCardByItsName)
{
    ObjectSystem objects;
    const auto makeCard = [](const char* name, uint64_t registryID)
    {
        Host::Gpu::DeviceDescriptor card = Host::Gpu::DescribeDiscreteDevice();
        card.name = name;
        card.registryID = registryID;
        return card;
    };
    // The expected indices follow the registry IDs and not the order given here: Radeon 1, Iris 2
    // and Radeon 3 become 0, 1 and 2.
    Host::Gpu::SetDevices({makeCard("Iris", 2), makeCard("Radeon", 1), makeCard("Radeon", 3)});
    BuildSettings& build = *MakeObject<BuildSettings>();
    SetManagerPtrInContext(kBuildSettings, &build);
    build.m_GraphicsAPIs = {kGfxDeviceMetal, kGfxDeviceOpenGLCore};
    ChooseRenderer();
    EXPECT_EQ(GetChosenRenderer(), kGfxDeviceMetal);

    GraphicsDeviceSelector selector;
    const struct
    {
        int32_t index;
        const char* name;
        // Index 1 is the Iris, so asking for a Radeon there moves on to 2. The name also finds a
        // card when the index is out of range, and an unknown name gives -1. The last row leaves 2
        // selected, which the check after the loop relies on.
        int32_t selected;
    } cases[] = {{0, "Radeon", 0}, {1, "Radeon", 2}, {-1, "Iris", 1}, {9, "Arc", -1}, {2, "Radeon", 2}};
    for (const auto& test : cases)
    {
        selector.SelectDevice(test.index, test.name);
        EXPECT_EQ(selector.GetSelectedDeviceIndex(), test.selected) << test.index << test.name;
    }

    build.m_GraphicsAPIs = {kGfxDeviceOpenGLCore};
    ChooseRenderer();
    // Without Metal the selection stays as it was, and no names are offered.
    selector.SelectDevice(1, "Iris");
    EXPECT_EQ(selector.GetSelectedDeviceIndex(), 2);
    EXPECT_TRUE(selector.GetDeviceNames().empty());
    Host::Gpu::SetDevices({});
}
