/*
 * Runs test scripts on the XR settings, first without a headset and then with a fake one, and
 * checks which loader gets the device names.
 */
#include "Modules/XR/Device/XRDeviceLoaderInterface.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct Headset : FakeVRDevice
{
    core::string GetLoadedDeviceName() override { return "Sphere"; }
    RenderTextureDesc GetEyeTextureDesc() override
    {
        RenderTextureDesc desc;
        desc.width = 1000;
        desc.antiAliasing = 4;
        return desc;
    }
    bool TryGetDroppedFrameCount(int32_t& count) override
    {
        count = 7;
        return true;
    }
    float GetRefreshRate() override { return 72; }
    // Takes one type and refuses the others, so that both results can occur.
    bool SetTrackingSpaceType(int32_t type) override { return type == 1; }
};

struct Loader : XRDeviceLoaderInterface
{
    void LoadDeviceByName(const dynamic_array<core::string>& names) override
    {
        // Joins the names in order, each with a space after it, so that a second load would show
        // as well.
        for (const core::string& name : names)
            loaded += std::string(name.c_str()) + " ";
    }
    dynamic_array<core::string> GetSupportedDevices() override { return {"Sphere", "Cube"}; }
    void SetEnabled(bool) override {}
    std::string loaded;
};

struct XRSettingsCallsTest : testing::Test, ScriptingSystem
{
};
} // namespace

TEST_F(XRSettingsCallsTest, ScriptsAskTheHeadset)
{
    RunScript("Game.XRSettings", "UseNone");
    Headset headset;
    Loader device, display;
    SetVRDeviceLoader(&device);
    SetXRDisplayLoader(&display);
    RunScript("Game.XRSettings", "UseHeadset");
    // The same script now has to reach the device loader. As each loader ends with the names just
    // once, the display loader must have been the only one served before.
    SetXRDisplayLoader(nullptr);
    RunScript("Game.XRSettings", "UseHeadset");
    SetVRDeviceLoader(nullptr);
    EXPECT_EQ(display.loaded, "Sphere Cube ");
    EXPECT_EQ(device.loaded, "Sphere Cube ");
}
