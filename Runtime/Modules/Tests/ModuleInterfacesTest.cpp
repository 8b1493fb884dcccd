#include "Runtime/Graphics/Image.h"
#include "Runtime/Modules/VRDeviceInterface.h"

#include <gtest/gtest.h>

namespace
{
struct FakeSettings : XRSettingsInterface
{
    bool IsDeviceActive() override { return false; }
    bool ShouldRunInBackground() override { return false; }
};

struct FakeDevice final : VRDeviceInterface
{
    bool IsDeviceActive() override { return false; }
    bool ShouldRunInBackground() override { return false; }
    bool HandlesPresent() override { return false; }
    bool ControlsVSync() override { return false; }
    bool HandlesSplashScreen() override { return false; }
    void BeginSplashScreen() override {}
    bool IsActive() override { return false; }
    void SetCaptureParameters(int32_t, int32_t, int32_t) override {}
    std::unique_ptr<Image> Capture() override { return nullptr; }
    bool HasEyeTexture() override { return false; }
    void MarkEyeTexturesDirty() override {}
    bool AllowsPauseChange(PlayerPauseState, PlayerPauseState) override { return true; }
    void SetPaused(bool) override {}
};
} // namespace

TEST(ModuleInterfaces, TheDisplayTakesOverFromTheVRDevice)
{
    FakeDevice device;
    FakeSettings display;

    SetXRSettingsInterface(&display);
    SetVRDeviceInterface(&device);
    EXPECT_EQ(GetXRSettingsInterface(), &display);
    EXPECT_EQ(GetXRCaptureInterface(), &device);
    SetVRDeviceInterface(nullptr);
    EXPECT_EQ(GetXRSettingsInterface(), &display);
    EXPECT_EQ(GetXRCaptureInterface(), nullptr);

    SetXRSettingsInterface(nullptr);
    SetVRDeviceInterface(&device);
    EXPECT_EQ(GetXRSettingsInterface(), &device);
    SetVRDeviceInterface(nullptr);
}
