/*
 * Checks the two other ways by which XR devices reach a game. In the first, controllers appear as
 * named joysticks, whose axes and buttons are read through an InputManager. In the second, a fake
 * input system writes down what is registered, queued and removed. Both tests change device states
 * in a FakeXRInput and then run an update; which update it is matters, since the one before
 * rendering passes on less than the one at the start of a frame.
 */
#include "Modules/XR/Tracking/Tests/FakeXRInput.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/InputSystemInterface.h"
#include "Runtime/Input/KeyCodes.h"
#include "Runtime/Input/VirtualJoysticks.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gmock/gmock.h>

#include <bit>
#include <cstring>

// Games that know nothing of XR devices have them, too: as joysticks of the input manager, or in the input-system
// package.

namespace
{
struct XRControllersElsewhereTest : testing::Test, GameObjectSystem
{
    XRControllersElsewhereTest()
    {
        // The managers are members and so exist already. They have to be in place before a test
        // connects devices.
        SetManagerPtrInContext(kInputManager, &inputManager);
        SetManagerPtrInContext(kPlayerSettings, &settings);
    }
    ~XRControllersElsewhereTest()
    {
        // Takes the pointers back, so that no later test finds the managers of this one.
        SetManagerPtrInContext(kInputManager, nullptr);
        SetManagerPtrInContext(kPlayerSettings, nullptr);
    }

    float GetAxis(const char* name, int32_t axis) const
    {
        // Joysticks count from 1 here, while the virtual index counts from 0.
        return inputManager.GetJoystickPosition(GetVirtualJoystickIndex(name) + 1, axis);
    }
    bool GetButton(const char* name, int32_t button) const
    {
        // Joystick 0 means any of them, which is what a null name asks for.
        return inputManager.GetKey(GetJoystickButtonKeyCode(name ? GetVirtualJoystickIndex(name) + 1 : 0, button));
    }
    /// Keys that are let go within the frame still count for it.
    void NextFrame()
    {
        inputManager.InputEndFrame();
        FakeXRInput::StartFrame();
    }

    InputManager& inputManager = *MakeObject<InputManager>();
    PlayerSettings& settings = *MakeObject<PlayerSettings>();
};

struct FakeInputSystem : InputSystemInterface
{
    // The fake is the input system for as long as it lives, so a test makes it before it connects
    // devices.
    FakeInputSystem() { SetInputSystemInterface(this); }
    ~FakeInputSystem() override { SetInputSystemInterface(nullptr); }

    void Initialize() override {}
    void Shutdown() override {}
    uint16_t RegisterDevice(const InputDeviceDescription& description, InputDeviceCallbacks* newCallbacks) override
    {
        // Writes "+ " and the seven texts, each with a bar after it, so that empty ones show as
        // well.
        trace += "+ ";
        for (const core::string* text :
             {&description.interface, &description.type, &description.product, &description.manufacturer,
              &description.serial, &description.version, &description.capabilities})
            trace += std::string(text->c_str()) + "|";
        callbacks = newCallbacks;
        // Removal reports this ID as 4660, and events carry it as the bytes 34 12.
        return 0x1234;
    }
    uint16_t RegisterDeviceJSON(const core::string&, InputDeviceCallbacks*) override { return 0; }
    void ReportDeviceRemoved(uint32_t deviceID, double time) override
    {
        trace += "- " + std::to_string(deviceID) + " " + std::to_string(int(time));
    }
    void ReportDeviceConfigurationChanged(uint32_t, double) override {}
    bool QueueEvent(NativeInputEvent& event) override
    {
        // Copies the whole event, header and state, since the reference needn't outlive the call.
        last.assign(reinterpret_cast<char*>(&event), event.size);
        trace += "event ";
        return true;
    }
    void QueueTextEvent(uint32_t, uint32_t, double) override {}
    void QueueCompositionEvent(uint32_t, const char16_t*, uint32_t, double) override {}

    // Empties the trace, so that the next check sees only what came after this one.
    std::string TakeTrace() { return std::exchange(trace, ""); }

    InputDeviceCallbacks* callbacks = nullptr;
    std::string trace;
    std::string last;
};
} // namespace

TEST_F(XRControllersElsewhereTest, ControllersAreJoysticks)
{
    FakeXRInput input;
    XRInputDevice& left = input.Connect("left", 0x164,
                                        {{"Trigger", kXRInputAxis1D},
                                         {"Primary2DAxis", kXRInputAxis2D},
                                         {"PrimaryButton", kXRInputBinary},
                                         {"Grip", kXRInputBinary}}); // of another type than grips are
    XRInputDevice& right =
        input.Connect("right", 0x264, {{"Trigger", kXRInputAxis1D}, {"SecondaryTouch", kXRInputBinary}});
    // Its usages name button and axis numbers outright, and its characteristics have neither 0x100
    // nor 0x200, which tell left from right.
    XRInputDevice& plain = input.Connect(
        "plain", 0x040, {{"ButtonId2", kXRInputBinary}, {"AxisId1", kXRInputAxis2D}, {"AxisId28", kXRInputAxis2D}});
    // This has 0x124, which is the left controller's 0x164 without 0x040. So it doesn't become a
    // joystick, in spite of its trigger.
    input.Connect("glove", 0x124, {{"Trigger", kXRInputAxis1D}});
    dynamic_array<core::string> names;
    GetVirtualJoystickNames(names);
    EXPECT_THAT(names, testing::ElementsAre("left", "right", "plain"));

    left.state.Set(0, 1.0F);
    left.state.Set(1, Vector2f(0.5F, 0.25F));
    left.state.Set(2, true);
    right.state.Set(0, 0.25F);
    right.state.Set(1, true);
    plain.state.Set(1, Vector2f(0.1F, 0.2F));
    plain.state.Set(2, Vector2f(0.3F, 0.4F));
    // Joysticks don't change just before rendering. The trigger is at 1 already, but the axis
    // stays 0 until the next frame.
    XRInputManager::Get().UpdateAll(kXRInputUpdateBeforeRender);
    EXPECT_EQ(GetAxis("left", 8), 0);
    NextFrame();
    EXPECT_EQ(GetAxis("left", 8), 1);
    EXPECT_EQ(GetAxis("right", 9), 0.25F);
    // Both triggers share axis 2, as right minus left: 0.25 - 1 = -0.75. Either controller reports
    // it.
    EXPECT_EQ(GetAxis("left", 2), -0.75F);
    EXPECT_EQ(GetAxis("right", 2), -0.75F);
    EXPECT_EQ(GetAxis("left", 0), 0.5F);
    // The y axis of a controller's stick is turned round: 0.25 becomes -0.25. The plain device
    // below keeps its sign.
    EXPECT_EQ(GetAxis("left", 1), -0.25F);
    EXPECT_EQ(GetAxis("plain", 0), 0.1F);
    EXPECT_EQ(GetAxis("plain", 1), 0.2F);
    // AxisId28 starts at axis 27, as AxisId1 starts at axis 0: the usages count from 1.
    EXPECT_EQ(GetAxis("plain", 27), 0.3F);
    EXPECT_TRUE(GetButton("left", 2));
    EXPECT_TRUE(GetButton("right", 11));
    EXPECT_FALSE(GetButton("plain", 2));
    EXPECT_TRUE(GetButton(nullptr, 2)) << "one of them has it down";

    // A pad has that button down, too.
    const int32_t pad = GetJoystickButtonKeyCode(9, 2);
    // A pad sets its own key and the one for any joystick. The latter is shared with the XR
    // controllers, so neither side may release it while the other holds the button.
    inputManager.SetKeyState(pad, true);
    inputManager.SetAnyJoystickButton(2, true);
    left.state.Set(2, false);
    NextFrame();
    EXPECT_TRUE(GetButton(nullptr, 2)) << "the pad still has";
    // Now the other way round: the controller presses again before the pad lets go.
    left.state.Set(2, true);
    NextFrame();
    inputManager.SetKeyState(pad, false);
    inputManager.SetAnyJoystickButton(2, false);
    EXPECT_TRUE(GetButton(nullptr, 2)) << "the controller still has";

    // Nothing stays pressed when they go.
    input.Disconnect(left);
    input.Disconnect(right);
    NextFrame();
    // The release happens in the frame just begun and still counts for it. Only after another end
    // of frame are the keys up.
    inputManager.InputEndFrame();
    EXPECT_FALSE(GetButton("left", 2));
    EXPECT_FALSE(GetButton(nullptr, 2));
    EXPECT_FALSE(GetButton(nullptr, 11));
    EXPECT_EQ(GetAxis("left", 8), 0);
    input.Disconnect(plain);
    GetVirtualJoystickNames(names);
    // The place in the list stays when its device goes, with an empty name.
    EXPECT_EQ(names[0], "");
}

TEST_F(XRControllersElsewhereTest, TheInputSystemPackageHasThem)
{
    FakeInputSystem inputSystem;
    FakeXRInput input;
    // One feature for each way a value is treated: an ordinary axis, two that belong to the pose,
    // and a custom one of 3 bytes (type 0).
    const std::vector<FakeXRInput::Feature> features = {
        {"Grip", kXRInputAxis1D}, {"DevicePosition", kXRInputAxis3D}, {"IsTracked", kXRInputBinary}, {"c", 0}};
    input.Connect("d", 1, features);
    EXPECT_EQ(inputSystem.TakeTrace(), "") << "the game doesn't use it";

    // From here on devices are reported. The one connected before stays unknown to the input
    // system.
    settings.activeInputHandler = 2;
    // The quotes must be escaped within the JSON but not in the product's name. The highest bit
    // makes the characteristics negative, since they are written as a signed number: 0x80000001 is
    // -2147483647.
    XRInputDevice& device = input.Connect("a \"b\"", 0x80000001, features);
    const uint32_t slot = input.slot;
    // Features without a custom size say 4294967295, which is 0xFFFFFFFF. The device's local ID is
    // 2, as it is the second one.
    EXPECT_EQ(
        inputSystem.TakeTrace(),
        R"(+ XRInputV1||a "b"||1a||{"deviceName":"a \"b\"","manufacturer":"","serialNumber":"1a",)"
        R"("characteristics":-2147483647,"deviceId":)" +
            std::to_string(uint64_t(slot) << 32 | 2) +
            R"(,"inputFeatures":[{"name":"f","usageHints":[{"content":"Grip","id":)" +
            std::to_string(MakeUsageHint("Grip").id) +
            R"(}],"featureType":3,"customSize":4294967295},{"name":"f","usageHints":[{"content":"DevicePosition","id":)" +
            std::to_string(MakeUsageHint("DevicePosition").id) +
            R"(}],"featureType":5,"customSize":4294967295},{"name":"f","usageHints":[{"content":"IsTracked","id":)" +
            std::to_string(MakeUsageHint("IsTracked").id) +
            R"(}],"featureType":1,"customSize":4294967295},{"name":"f","usageHints":[{"content":"c","id":)" +
            std::to_string(MakeUsageHint("c").id) +
            R"(}],"featureType":0,"customSize":3}],"CanQueryForDeviceStateAtTime":true}|)");

    FakeXRInput::StartFrame();
    EXPECT_EQ(inputSystem.TakeTrace(), "") << "all is as it was";
    device.state.Set(0, 1.0F);
    device.state.Set(1, Vector3f(1, 1, 1));
    FakeXRInput::StartFrame();
    // The second frame brings no change and so no event.
    FakeXRInput::StartFrame();
    EXPECT_EQ(inputSystem.TakeTrace(), "event ");
    // Floats as they lie in memory, lowest byte first: 1.0 is 0x3F800000 and 2.0 is 0x40000000.
    const std::string one("\0\0\x80\x3F", 4), two("\0\0\0\x40", 4), none(4, '\0');
    // The code is STAT backwards, for the same reason. The size is 0x2C = 44: 20 bytes of header,
    // 4 of format and 20 of state.
    EXPECT_EQ(inputSystem.last.substr(0, 8), std::string("TATS\x2C\0\x34\x12", 8));
    // The state has the grip, three parts of the position and IsTracked, which takes 4 bytes. The
    // custom feature isn't in it.
    EXPECT_EQ(inputSystem.last.substr(20), "0SRX" + one + one + one + one + none);

    // Just before the frame is drawn, only poses are new.
    device.state.Set(0, 2.0F);
    device.state.Set(1, Vector3f(2, 2, 2));
    device.state.Set(2, true);
    XRInputManager::Get().UpdateAll(kXRInputUpdateBeforeRender);
    // The grip is still 1, though the device has it at 2 by now. Position and IsTracked are new.
    EXPECT_EQ(inputSystem.last.substr(24), one + two + two + two + std::string("\1\0\0\0", 4));
    XRInputManager::Get().UpdateAll(kXRInputUpdateBeforeRender);
    // Before rendering an event is sent even if nothing has changed since the last, unlike at the
    // start of a frame.
    EXPECT_EQ(inputSystem.TakeTrace(), "event event ");

    uint8_t answer[2] = {};
    // The size of the buffer must fit: 2 bytes are refused, 1 is accepted.
    EXPECT_EQ(inputSystem.callbacks->IOCTL(MakeInputCode("QRIB"), answer, 2), -1);
    EXPECT_EQ(inputSystem.callbacks->IOCTL(MakeInputCode("QRIB"), answer, 1), 1);
    EXPECT_EQ(answer[0], 1);
    EXPECT_EQ(inputSystem.callbacks->IOCTL(MakeInputCode("SYNC"), nullptr, 0), 1);
    EXPECT_EQ(inputSystem.callbacks->IOCTL(MakeInputCode("XHST"), nullptr, 0), 1);
    // A refusal by the subsystem comes back as -1.
    input.eventResult = kXRNotSupported;
    EXPECT_EQ(inputSystem.callbacks->IOCTL(MakeInputCode("XHST"), nullptr, 0), -1);
    // Only XHST went to the subsystem, both times with the local device ID; the other two commands
    // were answered before it.
    EXPECT_EQ(input.events, "XHST 2 0\nXHST 2 0\n");
    inputSystem.TakeTrace();

    input.Disconnect(device);
    // 4660 is 0x1234, the ID from registration. The time given is -1.
    EXPECT_EQ(inputSystem.TakeTrace(), "- 4660 -1");
}
