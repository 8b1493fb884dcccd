#include "Runtime/Modules/ModuleInterfaces.h"

#include <gtest/gtest.h>

// Stand-ins, for the addresses alone.
class XRSettingsInterface
{
    int m_Settings;
};
class XRDeviceInfoInterface
{
    int m_Info;
};
class XRStartupInterface
{
    int m_Startup;
};
class XRCaptureInterface
{
    int m_Capture;
};
class VRDeviceInterface : public XRSettingsInterface,
                          public XRDeviceInfoInterface,
                          public XRStartupInterface,
                          public XRCaptureInterface
{
};

TEST(ModuleInterfaces, TheDisplayTakesOverFromTheVRDevice)
{
    VRDeviceInterface device;
    XRSettingsInterface display;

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
