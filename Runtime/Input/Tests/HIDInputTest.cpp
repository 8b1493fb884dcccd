#include "Runtime/Input/HIDInput.h"

#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/KeyCodes.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Input/VirtualJoysticks.h"
#include "Tests/Support/ObjectSystem.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>

namespace
{
/// A machine with a joystick that nobody holds.
struct HIDInputTest : testing::Test, ObjectSystem
{
    HIDInputTest()
    {
        SetManagerPtrInContext(kInputManager, &input);
        input.Reset();
        StartHIDInput();
        device = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 2, 25, 1);
        Poll();
        joystick = SDL_JoystickOpen(device);
    }
    ~HIDInputTest()
    {
        SDL_JoystickClose(joystick);
        if (SDL_NumJoysticks() > 0)
            SDL_JoystickDetachVirtual(device);
        PollJoysticks();
        SetManagerPtrInContext(kInputManager, nullptr);
    }

    void Poll()
    {
        input.InputEndFrame();
        PollJoysticks();
    }
    /// As two characters for each: of all joysticks, and of the first.
    std::string GetButton(int32_t button)
    {
        std::string state;
        for (int32_t number : {0, 1})
        {
            const int32_t key = GetJoystickButtonKeyCode(number, button);
            state += input.GetKeyDown(key) ? 'v' : input.GetKeyUp(key) ? '^' : input.GetKey(key) ? '_' : '.';
        }
        return state;
    }
    void Press(int button, bool isDown)
    {
        SDL_JoystickSetVirtualButton(joystick, button, isDown);
        SDL_JoystickUpdate();
    }

    InputManager& input = *MakeObject<InputManager>();
    int device;
    SDL_Joystick* joystick;
};
} // namespace

TEST_F(HIDInputTest, AxesFollowTheStickAndThenTheHat)
{
    SDL_JoystickSetVirtualAxis(joystick, 1, SDL_JOYSTICK_AXIS_MIN);
    SDL_JoystickSetVirtualHat(joystick, 0, SDL_HAT_RIGHTUP);
    Poll();
    EXPECT_EQ(input.GetJoystickPosition(1, 0), 0);
    EXPECT_EQ(input.GetJoystickPosition(1, 1), -1);
    EXPECT_EQ(input.GetJoystickPosition(1, 2), 1);
    EXPECT_EQ(input.GetJoystickPosition(1, 3), -1);
    SDL_JoystickSetVirtualAxis(joystick, 1, SDL_JOYSTICK_AXIS_MAX);
    SDL_JoystickSetVirtualHat(joystick, 0, SDL_HAT_CENTERED);
    Poll();
    EXPECT_EQ(input.GetJoystickPosition(1, 1), 1);
    EXPECT_EQ(input.GetJoystickPosition(1, 2), 0);
}

TEST_F(HIDInputTest, AButtonIsDownForAFrameAtLeast)
{
    Press(3, true);
    Press(3, false);
    Press(22, true); // there are no names for so many
    Poll();
    EXPECT_EQ(GetButton(3), "vv");
    Poll();
    EXPECT_EQ(GetButton(3), "^^");
    Press(3, true);
    Poll();
    EXPECT_EQ(GetButton(3), "vv");
    Poll();
    EXPECT_EQ(GetButton(3), "__");

    // In a long frame, while another scene is loaded, say
    ResetLegacyInputState();
    Poll();
    EXPECT_EQ(GetButton(3), "..") << "it is still the old press";
    Press(3, false);
    Press(3, true);
    Poll();
    EXPECT_EQ(GetButton(3), "vv");
    Press(3, false);
    Press(3, true);
    Poll();
    EXPECT_EQ(GetButton(3), "vv") << "as often as it was pressed";
}

TEST_F(HIDInputTest, UnpluggingLetsGoOfEverything)
{
    dynamic_array<core::string> names;
    GetJoystickNames(names);
    EXPECT_EQ(names.size(), 1U);
    EXPECT_EQ(GetVirtualJoystickIndex("left hand"), 1) << "behind those of the machine";
    Press(0, true);
    Poll();
    SDL_JoystickDetachVirtual(device);
    Poll();
    EXPECT_EQ(GetButton(0), "..");
    GetJoystickNames(names);
    EXPECT_TRUE(names.empty());
    EXPECT_EQ(GetVirtualJoystickIndex("left hand"), 0) << "at once: their keys are let go of only now";
}

/// Another scene begins, say.
TEST_F(HIDInputTest, AStickThatIsHeldStillOutlivesAReset)
{
    SDL_JoystickSetVirtualAxis(joystick, 0, SDL_JOYSTICK_AXIS_MAX);
    Poll();
    ResetLegacyInputState();
    EXPECT_EQ(input.GetJoystickPosition(1, 0), 0);
    Poll();
    EXPECT_EQ(input.GetJoystickPosition(1, 0), 1);
}

/// Two players; the second one's joystick comes while the first one is playing.
TEST_F(HIDInputTest, PlayersDontDisturbEachOther)
{
    SDL_JoystickSetVirtualAxis(joystick, 0, SDL_JOYSTICK_AXIS_MAX);
    Poll();
    const int otherDevice = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 2, 25, 1);
    Poll();
    EXPECT_EQ(input.GetJoystickPosition(1, 0), 1);

    SDL_Joystick* const other = SDL_JoystickOpen(otherDevice);
    Press(0, true);
    SDL_JoystickSetVirtualButton(other, 0, true);
    Poll();
    EXPECT_EQ(GetButton(0), "vv");
    SDL_JoystickSetVirtualButton(other, 0, false);
    Poll();
    EXPECT_EQ(GetButton(0), "__") << "the first player still holds it";
    Press(0, false);
    Poll();
    EXPECT_EQ(GetButton(0), "^^") << "at once";
    SDL_JoystickClose(other);
    SDL_JoystickDetachVirtual(otherDevice);
}
