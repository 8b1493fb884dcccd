/*
 * Runs script methods against fake devices to test the calls from scripts into XR input. The first
 * test gives one device a feature of each type and has a script read them, then checks which
 * events reached the subsystem. The second has a script listen and compares the log after each
 * update, which shows when device and node messages are sent and in what order.
 */
#include "Modules/XR/Tracking/Tests/FakeXRInput.h"
#include "Modules/XR/XRScriptingClasses.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gmock/gmock.h>

namespace
{
struct XRInputCallsTest : testing::Test, ScriptingSystem
{
    // A member, so it is made after the scripting system and goes before it.
    FakeXRInput input;
};
} // namespace

TEST_F(XRInputCallsTest, ScriptsReadAllThatADeviceHas)
{
    XRInputDevice& device = input.Connect("glove", 0x12C,
                                          {{"Custom", kXRInputCustom},
                                           {"TriggerButton", kXRInputBinary},
                                           {"Count", kXRInputDiscreteStates},
                                           {"Trigger", kXRInputAxis1D},
                                           {"Stick", kXRInputAxis2D},
                                           {"DevicePosition", kXRInputAxis3D},
                                           {"DeviceRotation", kXRInputRotation},
                                           {"Hand", kXRInputHand},
                                           {"Root", kXRInputBone},
                                           {"Finger", kXRInputBone},
                                           {"Eyes", kXRInputEyes}});
    // The last feature gets a second usage, so that one feature can be found by two names.
    device.definition.inputFeatures[10].usageHints.push_back(MakeUsageHint("Looks"));
    // Most values repeat the index of their feature, which makes a mix-up show. The custom one
    // fills its 3 bytes exactly.
    device.state.SetCustom(0, "abc", 3);
    device.state.Set(1, true);
    device.state.Set(2, 2U);
    device.state.Set(3, 3.0F);
    device.state.Set(4, Vector2f(4, 4));
    device.state.Set(5, Vector3f(5, 5, 5));
    XRHand hand;
    // Bones are named by feature index: Root is 8, and Finger is 9 with Root as its parent.
    hand.rootBone = 8;
    hand.fingerBones[4][2] = 9;
    device.state.Set(7, hand);
    device.state.Set(8, XRBone{.position = {8, 8, 8}});
    device.state.Set(9, XRBone{.parentBone = 8});
    device.state.Set(10, XREyes{.rightPosition = {10, 10, 10}, .rightOpenAmount = 0.5F});
    FakeXRInput::StartFrame();
    RunScript("Game.XRInput", "ReadAll");
    // Events for the device carry its ID 1 and the size of their buffer. The last is for no device
    // in particular, hence 4294967295.
    EXPECT_EQ(input.events, "XHI0 1 12\nXHU0 1 4104\nXHC0 1 20\nXHST 1 0\nXRC0 4294967295 0\n");
}

TEST_F(XRInputCallsTest, ScriptsHearOfDevices)
{
    RunScript("Game.XRInput", "Listen");
    // Called before the log is captured, so that its messages don't mix with those compared below.
    GetXRModuleScriptingClasses(); // logs what is missing
    CapturedLog log;
    XRInputDevice& device = input.Connect("hat", 0x020, {{"DeviceRotation", kXRInputRotation}});
    // Nodes are announced even by the update before rendering; the device itself only at the start
    // of the next frame.
    XRInputManager::Get().UpdateAll(kXRInputUpdateBeforeRender);
    EXPECT_EQ(log.TakeText(), "added 8 of hat\nfound 8 of hat, tracked\n");
    FakeXRInput::StartFrame();
    EXPECT_EQ(log.TakeText(), "hat is there\n");
    XRInputManager::Get().OnDeviceConfigurationChanged(device);
    input.Disconnect(device);
    FakeXRInput::StartFrame();
    // Device messages come first, then those of nodes. The changed configuration counts as a
    // removal and a new addition, so the node is removed twice.
    EXPECT_EQ(log.TakeText(), "hat has changed\nhat has gone\nlost 8 of hat, tracked\nremoved 8 of hat, tracked\n"
                              "added 8 of hat\nremoved 8 of hat\n");
}
