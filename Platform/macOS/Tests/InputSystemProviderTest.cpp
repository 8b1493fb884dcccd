#include "Platform/macOS/InputSystemProvider.h"

#include "Host/Clock.h"
#include "Platform/macOS/Tests/FakeInputSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/ObjectSystem.h"

#include <SDL2/SDL.h>
#include <chrono>
#include <gmock/gmock.h>
#include <thread>

using testing::ElementsAre;

namespace
{
struct InputSystemProviderTest : testing::Test, ObjectSystem
{
    InputSystemProviderTest()
    {
        SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
        StartInputSystemProvider();
    }
    ~InputSystemProviderTest()
    {
        for (auto& [type, device] : system.devices)
            device->IOCTL(MakeInputCode("RSET"), nullptr, 0);
        GlobalCallbacks::Get().playerCleanup.Invoke();
        SetManagerPtrInContext(kInputManager, nullptr);
    }

    /// The numbers of those that are down, after each event.
    std::vector<std::string> TakeKeys()
    {
        std::vector<std::string> result;
        for (const std::string& event : std::exchange(system.events, {}))
        {
            std::string& keys = result.emplace_back();
            for (size_t key = 0; key < 128; ++key)
                if (event[24 + key / 8] >> key % 8 & 1)
                    keys += std::to_string(key) + " ";
        }
        return result;
    }

    FakeDesktop desktop;
    FakeInputSystem system;
};
} // namespace

TEST_F(InputSystemProviderTest, KeyboardTellsAllKeysEachTime)
{
    QueueInputSystemEvent({.type = Host::kKeyDown, .keyCode = 0});
    QueueInputSystemEvent({.type = Host::kKeyDown, .keyCode = 0, .isRepeat = true});
    QueueInputSystemEvent({.type = Host::kKeyDown, .keyCode = 49});
    QueueInputSystemEvent({.type = Host::kKeyDown, .keyCode = Host::kNoKeyCode});
    QueueInputSystemEvent({.type = Host::kKeyUp, .keyCode = 0});
    EXPECT_EQ(system.events[0].substr(0, 8), std::string("TATS\x28\0\1\0", 8));
    EXPECT_EQ(system.events[0].substr(20, 4), "SYEK");
    EXPECT_THAT(TakeKeys(), ElementsAre("15 ", "1 15 ", "1 "));

    const uint32_t both = Host::kLeftShiftFlag | Host::kLeftCommandFlag;
    QueueInputSystemEvent({.type = Host::kFlagsChanged, .modifierFlags = both, .keyCode = 0});
    QueueInputSystemEvent({.type = Host::kFlagsChanged, .modifierFlags = Host::kLeftCommandFlag, .keyCode = 56});
    EXPECT_THAT(TakeKeys(), ElementsAre("1 51 ", "1 51 57 ", "1 57 "));

    GetInputManager().SetIMEIsSelected(true);
    QueueIMECompositionForEvent(u"ni");
    QueueTextInput(u"ok");
    EXPECT_EQ(system.text, "<2>ok");
    EXPECT_EQ(system.events.size(), 2U);
    EXPECT_EQ(system.events[1].size(), 152U);
    desktop.onKeyboardLayoutChanged();
    EXPECT_EQ(system.changedDevice, 1U);
}

/// However late the frame comes that hears of them.
TEST_F(InputSystemProviderTest, KeysHaveTheTimeAtWhichTheyWerePressed)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(60)); // after all that others have done
    constexpr uint64_t kMillisecond = 1'000'000;
    const uint64_t ticks = Host::GetClockTicks();
    const double now = GetTimeSinceStartup();
    QueueInputSystemEvent({.type = Host::kKeyDown, .ticks = ticks - 50 * kMillisecond, .keyCode = 0});
    QueueInputSystemEvent({.type = Host::kKeyUp, .ticks = ticks - 20 * kMillisecond, .keyCode = 0});
    QueueInputSystemEvent({.type = Host::kKeyDown, .ticks = ticks - 30 * kMillisecond, .keyCode = 0}); // never back
    const double inaccuracy = double(Host::GetClockTicks() - ticks) * 1e-9 + 1e-6; // the two clocks are read in turns
    const double ages[] = {0.05, 0.02, 0.02};
    for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(system.Get<double>(i, 8), now - ages[i], inaccuracy) << i;
}

TEST_F(InputSystemProviderTest, KeyboardNamesItsKeys)
{
    InputDeviceCallbacks& keyboard = *system.devices["Keyboard"];
    const auto describe = [&](uint32_t key, int32_t size)
    {
        char buffer[32] = {};
        memcpy(buffer, &key, sizeof(key));
        if (keyboard.IOCTL(MakeInputCode("KYCF"), buffer, size) < 0)
            return std::string("none");
        std::string text = std::to_string(buffer[0]) + " ";
        for (int i = 0; i < buffer[4]; ++i)
            text += buffer[6 + 2 * i];
        return text;
    };
    EXPECT_EQ(describe(1, 32), "49 Space");
    EXPECT_EQ(describe(1, 12), "49 Sp");
    EXPECT_EQ(describe(15, 32), "0 ") << "the desktop has no layout";
    EXPECT_EQ(describe(59, 32), "none");
    EXPECT_EQ(describe(112, 32), "none");
    EXPECT_EQ(describe(1, 7), "none");
    EXPECT_EQ(keyboard.IOCTL(MakeInputCode("WHAT"), nullptr, 0), -1);
}

TEST_F(InputSystemProviderTest, InputMethodsStayOnUntilTheKeyboardIsToldOtherwise)
{
    for (uint8_t isWanted : {1, 0})
    {
        EXPECT_EQ(system.devices["Keyboard"]->IOCTL(MakeInputCode("IMEM"), &isWanted, 1), 1);
        GetInputManager().SetTextFieldInput(false); // the immediate GUI has no text field
        EXPECT_EQ(GetInputManager().IsIMECompositionEnabled(), isWanted != 0);
    }
}

TEST_F(InputSystemProviderTest, MouseAndPenTellTheirOwnMovements)
{
    constexpr size_t kDelta = 32, kScroll = 40, kMouseButtons = 48, kPenButtons = 56;
    QueueInputSystemEvent({.type = Host::kMouseMoved, .location = {30, 40}, .delta = {8, 4}});
    QueueInputSystemEvent({.type = Host::kRightMouseDown, .buttonNumber = 1, .clickCount = 2});
    QueueInputSystemEvent({.type = Host::kScrollWheel, .scrollingDelta = {1, 2}});
    EXPECT_EQ(system.events[0].size(), 56U);
    EXPECT_EQ(system.Get<Vector2f>(0, 24), Vector2f(30, 40));
    EXPECT_EQ(system.Get<Vector2f>(0, kDelta), Vector2f(2, -1));
    EXPECT_EQ(system.Get<Vector2f>(1, kDelta), Vector2f(0, 0));
    EXPECT_EQ(system.Get<uint16_t>(1, kMouseButtons), 2);
    EXPECT_EQ(system.Get<Vector2f>(2, kScroll), Vector2f(-20, 40));

    QueueInputSystemEvent({.type = Host::kMouseMoved, .pointerKind = Host::kPenProximityEvent, .isEraser = true});
    QueueInputSystemEvent({.type = Host::kLeftMouseDown,
                           .pointerKind = Host::kPenEvent,
                           .penButtons = Host::kPenTip | Host::kPenUpperSide,
                           .rotation = 90});
    EXPECT_EQ(system.events[4].size(), 60U);
    EXPECT_EQ(system.Get<float>(4, 52), 0.25F);
    EXPECT_EQ(system.Get<uint16_t>(4, kPenButtons), 2 + 8 + 16);
    QueueInputSystemEvent({.type = Host::kMouseMoved, .pointerKind = Host::kPenProximityEvent, .hasLeft = true});
    EXPECT_EQ(system.Get<uint16_t>(5, kPenButtons), 2 + 8);
}

TEST_F(InputSystemProviderTest, GamePadsComeTellWhatChangesAndGo)
{
    UpdateInputSystemDevices();
    const int stick = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, SDL_CONTROLLER_AXIS_MAX,
                                                SDL_CONTROLLER_BUTTON_MAX, 0);
    SDL_Joystick* const joystick = SDL_JoystickOpen(stick);
    SDL_JoystickUpdate();
    UpdateInputSystemDevices();
    ASSERT_TRUE(system.devices.contains("ExtendedGamepad"));
    InputDeviceCallbacks& gamepad = *system.devices["ExtendedGamepad"];
    EXPECT_TRUE(gamepad.NeedsPolling());
    gamepad.Poll();
    system.events.clear();
    SDL_JoystickSetVirtualButton(joystick, SDL_CONTROLLER_BUTTON_RIGHTSHOULDER, 1);
    SDL_JoystickSetVirtualAxis(joystick, SDL_CONTROLLER_AXIS_LEFTY, SDL_JOYSTICK_AXIS_MIN);
    SDL_JoystickUpdate();
    gamepad.Poll();
    gamepad.Poll();
    EXPECT_EQ(system.events.size(), 1U);
    EXPECT_EQ(system.events[0].size(), 104U);
    EXPECT_EQ(system.Get<uint32_t>(0, 24), 1U << 11);
    EXPECT_EQ(system.Get<Vector2f>(0, 28), Vector2f(0, 1));
    EXPECT_EQ(gamepad.IOCTL(MakeInputCode("RSET"), nullptr, 0), -1);
    gamepad.Poll();
    gamepad.Poll();
    ASSERT_EQ(system.events.size(), 2U) << "it is held still";
    EXPECT_EQ(system.Get<Vector2f>(1, 28), Vector2f(0, 1));

    system.devices.erase("ExtendedGamepad");
    system.devices.erase("HID"); // which it is, too
    SDL_JoystickClose(joystick);
    SDL_JoystickDetachVirtual(stick);
    SDL_JoystickUpdate();
    UpdateInputSystemDevices();
    EXPECT_EQ(system.removedDevice, 5U);
}

TEST_F(InputSystemProviderTest, JoysticksSendTheirReports)
{
    constexpr size_t kReport = 24;
    const int stick = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_FLIGHT_STICK, 2, 9, 0);
    SDL_Joystick* const joystick = SDL_JoystickOpen(stick);
    UpdateInputSystemDevices();
    ASSERT_TRUE(system.devices.contains("HID"));
    EXPECT_EQ(system.capabilities, R"({ "vendorId" : 0, "productId" : 0, "usage" : 4, "usagePage" : 1, )"
                                   R"("inputReportSize" : 6, "outputReportSize" : 0, "featureReportSize" : 0})");
    SDL_JoystickSetVirtualButton(joystick, 8, 1);
    SDL_JoystickSetVirtualAxis(joystick, 1, SDL_JOYSTICK_AXIS_MIN);
    UpdateInputSystemDevices();
    UpdateInputSystemDevices();
    ASSERT_EQ(system.events.size(), 1U);
    EXPECT_EQ(system.events[0].substr(20), std::string(" DIH\0\1\0\0\1\x80", 10));

    InputDeviceCallbacks& device = *system.devices["HID"];
    EXPECT_EQ(device.IOCTL(MakeInputCode("RSET"), nullptr, 0), 1);
    EXPECT_EQ(device.IOCTL(MakeInputCode("SYNC"), nullptr, 0), 1);
    EXPECT_EQ(system.events[2].substr(kReport), std::string(6, '\0'));
    UpdateInputSystemDevices();
    EXPECT_EQ(system.events.back().substr(kReport), system.events[0].substr(kReport)) << "it is held still";
    const auto press = [&](bool isDown)
    {
        SDL_JoystickSetVirtualButton(joystick, 0, isDown);
        SDL_JoystickUpdate();
    };
    size_t told = system.events.size();
    const auto update = [&]
    {
        UpdateInputSystemDevices();
        std::string states;
        for (; told < system.events.size(); ++told)
            states += system.events[told][kReport] ? 'v' : '^';
        return states;
    };
    press(true);
    press(false);
    EXPECT_EQ(update(), "v^") << "quick as it was";
    press(true);
    EXPECT_EQ(update(), "v");
    press(false);
    press(true);
    press(false);
    EXPECT_EQ(update(), "^v^");
    const int64_t size = device.IOCTL(MakeInputCode("HIDS"), nullptr, 0);
    std::string descriptor(size_t(size), '\0');
    EXPECT_EQ(device.IOCTL(MakeInputCode("HIDD"), descriptor.data(), int32_t(size - 1)), -1);
    EXPECT_EQ(device.IOCTL(MakeInputCode("HIDD"), descriptor.data(), int32_t(size)), size);
    EXPECT_EQ(descriptor, std::string("\x05\x01\x09\x04\xA1\x01"                         // a joystick
                                      "\x05\x09\x19\x01\x29\x09\x15\x00\x25\x01\x75\x01" // with 9 buttons
                                      "\x95\x09\x81\x02\x95\x07\x81\x01"                 // in 2 bytes
                                      "\x05\x01\x09\x30\x09\x31\x16\x01\x80\x26\xFF\x7F" // and 2 axes
                                      "\x75\x10\x95\x02\x81\x02\xC0",
                                      45));
    EXPECT_EQ(device.IOCTL(MakeInputCode("HIDO"), descriptor.data(), 1), -1);

    system.devices.erase("HID");
    SDL_JoystickClose(joystick);
    SDL_JoystickDetachVirtual(stick);
    UpdateInputSystemDevices();
    EXPECT_EQ(system.removedDevice, 4U);
}

TEST_F(InputSystemProviderTest, WhatIsHeldStaysHeldWhenAnotherJoystickComesAndGoes)
{
    const int stick = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_FLIGHT_STICK, 2, 9, 0);
    SDL_Joystick* const joystick = SDL_JoystickOpen(stick);
    UpdateInputSystemDevices();
    SDL_JoystickSetVirtualButton(joystick, 8, 1);
    UpdateInputSystemDevices();
    UpdateInputSystemDevices();
    EXPECT_EQ(system.events.size(), 1U);

    const int other = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_FLIGHT_STICK, 2, 9, 0);
    UpdateInputSystemDevices();
    EXPECT_EQ(system.events.size(), 1U);
    SDL_JoystickDetachVirtual(other);
    UpdateInputSystemDevices();
    EXPECT_EQ(system.events.size(), 1U);
    SDL_JoystickClose(joystick);
    SDL_JoystickDetachVirtual(stick);
    system.devices.clear();
    UpdateInputSystemDevices();
}
