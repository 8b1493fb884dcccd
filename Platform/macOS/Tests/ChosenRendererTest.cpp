#include "Platform/macOS/ChosenRenderer.h"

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
        {kGfxDeviceMetal, {17, 16}, kGfxDeviceMetal},
        {kGfxDeviceOpenGLCore, {16}, kGfxDeviceNull},
        {kGfxDeviceMetal, {17}, kGfxDeviceOpenGLCore},
    };
    for (const auto& test : cases)
    {
        g_ForcedGfxDeviceType = test.forced;
        build.m_GraphicsAPIs = test.inBuild;
        ChooseRenderer();
        EXPECT_EQ(GetChosenRenderer(), test.chosen);
    }
    g_ForcedGfxDeviceType = kGfxDeviceNone;
}
