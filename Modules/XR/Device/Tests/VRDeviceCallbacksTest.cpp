/*
 * Takes over two operations of a fake headset, removes and returns the headset meanwhile, then
 * gives the operations back. At each step it checks who answers: the callback, the headset or the
 * defaults.
 */
#include "Modules/XR/Device/VRDeviceCallbacks.h"
#include "Tests/Support/FakeModules.h"

#include <gtest/gtest.h>

namespace
{
struct Headset : FakeVRDevice
{
    float GetFieldOfView() override { return 90; }
    float GetRefreshRate() override { return 72; }
    core::string GetLoadedDeviceName() override { return "a headset whose name needs memory of its own"; }
    float GetEyeAspect(const Rectf& viewport, StereoEye eye, SinglePassStereo mode) override
    {
        // Each argument has a decimal place of its own, so one that gets lost or swapped on the
        // way shows in the result.
        return viewport.width + float(eye) * 10 + float(mode) * 100;
    }
};
} // namespace

TEST(VRDeviceCallbacks, TakeOverSingleOperations)
{
    Headset headset;
    VRDeviceCallbacks& callbacks = VRDeviceCallbacks::Get();
    // Resetting what was never set must not install anything.
    callbacks.ResetCallback<VRDeviceOperation::GetFieldOfView>();
    EXPECT_EQ(GetVRDeviceInterface(), &headset);

    float wide = 110;
    callbacks.SetCallback<VRDeviceOperation::GetFieldOfView>([](void* value) { return *static_cast<float*>(value); },
                                                             &wide);
    callbacks.SetCallback<VRDeviceOperation::ControlsVSync>([](void*) { return true; }, nullptr);
    VRDeviceInterface& device = *GetVRDeviceInterface();
    EXPECT_NE(&device, &headset);
    EXPECT_EQ(GetUnderlyingVRDevice(), &headset);
    EXPECT_EQ(device.GetFieldOfView(), 110);
    EXPECT_EQ(device.GetLoadedDeviceName(), headset.GetLoadedDeviceName());
    // 5 + 1 * 10 + 2 * 100.
    EXPECT_EQ(device.GetEyeAspect(Rectf(0, 0, 5, 6), StereoEye(1), SinglePassStereo(2)), 215);
    EXPECT_EQ(GetXRDeviceInfoInterface()->GetRefreshRate(), 72);
    EXPECT_TRUE(GetXRDeviceInfoInterface()->ControlsVSync());

    // The device may go meanwhile.
    SetUnderlyingVRDevice(nullptr);
    EXPECT_EQ(GetVRDeviceInterface(), &device);
    EXPECT_EQ(GetXRSettingsInterface()->GetOcclusionMaskScale(), 1);
    EXPECT_EQ(device.GetLoadedDeviceName(), "");
    SetUnderlyingVRDevice(&headset);

    callbacks.ResetCallback<VRDeviceOperation::GetFieldOfView>();
    EXPECT_EQ(device.GetFieldOfView(), 90);
    callbacks.ResetCallback<VRDeviceOperation::ControlsVSync>();
    EXPECT_EQ(GetVRDeviceInterface(), &headset);
    EXPECT_EQ(GetXRDeviceInfoInterface(), &headset);
    EXPECT_EQ(callbacks.GetSavedDevice(), nullptr);
}
