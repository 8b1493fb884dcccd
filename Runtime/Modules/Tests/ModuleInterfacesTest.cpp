/*
 * Checks who answers for the XR settings when both a display and a VR device exist.
 */
#include "Tests/Support/FakeModules.h"

#include <gtest/gtest.h>

namespace
{
struct FakeSettings : XRSettingsInterface
{
    bool IsDeviceActive() override { return false; }
    bool ShouldRunInBackground() override { return false; }
};
} // namespace

TEST(ModuleInterfaces, TheDisplayTakesOverFromTheVRDevice)
{
    FakeSettings display;
    SetXRSettingsInterface(&display);
    {
        // Constructing it is enough to make it the capture interface, and the closing brace takes
        // that back.
        FakeVRDevice device;
        EXPECT_EQ(GetXRSettingsInterface(), &display);
        EXPECT_EQ(GetXRCaptureInterface(), &device);
    }
    EXPECT_EQ(GetXRSettingsInterface(), &display);
    EXPECT_EQ(GetXRCaptureInterface(), nullptr);

    SetXRSettingsInterface(nullptr);
    FakeVRDevice device;
    EXPECT_EQ(GetXRSettingsInterface(), &device);
}
