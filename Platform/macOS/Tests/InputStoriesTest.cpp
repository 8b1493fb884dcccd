#include "Host/Window.h"
#include "Platform/macOS/InputSystemProvider.h"
#include "Platform/macOS/Tests/DisplayUser.h"
#include "Platform/macOS/Tests/FakeInputSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/LegacyInput.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace
{
/// What can be held, as the display server, the input manager and the input-system package know it.
struct Button
{
    const char* name;
    uint8_t onDisplay;
    int32_t key;
    uint32_t inPackage;
    enum Kind
    {
        kKey,
        kModifier,
        kMouse
    } kind;
};
constexpr Button kButtons[] = {
    {"a", 38, 'a', 15, Button::kKey},
    {"w", 25, 'w', 37, Button::kKey},
    {"space", 65, kKeySpace, 1, Button::kKey},
    {"return", 36, kKeyReturn, 2, Button::kKey},
    {"left shift", 50, kKeyLeftShift, 51, Button::kModifier},
    {"right shift", 62, kKeyRightShift, 52, Button::kModifier},
    {"left control", 37, kKeyLeftControl, 55, Button::kModifier},
    {"the left button", 1, kKeyMouse0, 0, Button::kMouse},
    {"the right button", 3, kKeyMouse0 + 1, 1, Button::kMouse},
    {"the middle button", 2, kKeyMouse0 + 2, 2, Button::kMouse},
};
constexpr size_t kButtonCount = std::size(kButtons);

/// What the player's window hears goes the way that it goes in a game.
struct InputStoriesTest : testing::Test, ObjectSystem, Host::View
{
    void SetUp() override
    {
        if (!StartDisplayServer())
            GTEST_SKIP() << "no Xvfb";
        ASSERT_TRUE(Host::Desktop::Connect());
        SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
        InitLegacyInput();
        StartInputSystemProvider();
        window = std::make_unique<Host::Window>(Host::Rect{100, 100, 400, 300}, Host::kBorderless);
        window->SetContentView(this);
        window->Show();
        user = std::make_unique<DisplayUser>();
        user->LeaveForOtherProgram();
        ComeBack();
    }
    void TearDown() override
    {
        if (!window)
            return;
        window = nullptr;
        GlobalCallbacks::Get().playerCleanup.Invoke();
        SetManagerPtrInContext(kInputManager, nullptr);
    }

    void HandleEvent(const Host::Event& event) override
    {
        if (event.type == Host::kMouseMoved)
            mouse = event.location;
        QueueInputSystemEvent(event);
        SendEventToInputManager(event);
    }
    void FocusLost() override { ResetLegacyInputState(); }

    void HearUser()
    {
        Host::Desktop::Get().DispatchEvents();
        for (std::string& event : std::exchange(system.events, {}))
            devices[event.substr(20, 4)] = std::move(event);
    }

    void ComeBack()
    {
        constexpr uint32_t kMicroseconds =
            12000; // a quicker click counts as the one that has brought the window to front
        user->ComeBack();
        HearUser();
        usleep(kMicroseconds);
    }

    bool IsHeldInPackage(const Button& button) const
    {
        const bool isMouse = button.kind == Button::kMouse;
        const auto device = devices.find(isMouse ? "SUOM" : "SYEK");
        const size_t offset = (isMouse ? 48 : 24) + button.inPackage / 8;
        return device != devices.end() && device->second[offset] >> button.inPackage % 8 & 1;
    }

    FakeInputSystem system;
    std::map<std::string, std::string> devices; ///< what they said last, by the format of it
    std::unique_ptr<Host::Window> window;
    std::unique_ptr<DisplayUser> user;
    Host::Point mouse; ///< where it was seen last
};

/// What the player should know of a button.
struct Known
{
    bool isPressed = false; ///< by the user, whoever hears it
    bool isHeld = false;
    bool isHeldInPackage = false;
    bool wentDown = false; ///< in this frame
    bool wentUp = false;

    void Press(bool isDown, bool isHeard, bool isForTextField)
    {
        isPressed = isDown;
        if (!isHeard)
            return;
        isHeldInPackage = isDown;
        if (isForTextField)
            return;
        wentDown |= isDown;
        wentUp |= !isDown && isHeld;
        isHeld = isDown;
    }
    /// The input manager forgets what is held.
    void Reset() { isHeld = wentDown = wentUp = false; }
};
} // namespace

TEST_F(InputStoriesTest, GamesHearWhatTheUserHolds)
{
    InputManager& input = GetInputManager();
    const auto tell = [&](ToldStory& story) -> std::string
    {
        Known known[kButtonCount];
        bool hasFocus = true, isTyping = false;
        user->MoveMouse(200, 800);
        HearUser();
        input.InputEndFrame();

        const auto press = [&](size_t index, bool isDown)
        {
            const Button& button = kButtons[index];
            if (button.kind == Button::kMouse)
                user->PressButton(button.onDisplay, isDown);
            else
                user->PressKey(button.onDisplay, isDown);
            const bool isMouse = button.kind == Button::kMouse;
            known[index].Press(isDown, hasFocus || isMouse, isTyping && !isMouse);
            // Each modifier key tells of all others, too.
            for (size_t i = 0; i < kButtonCount; ++i)
                if (button.kind == Button::kModifier && kButtons[i].kind == Button::kModifier && hasFocus && !isTyping)
                    known[i].isHeld = known[i].isPressed;
        };
        const auto findFault = [&]() -> std::string
        {
            for (size_t i = 0; i < kButtonCount; ++i)
            {
                const Button& button = kButtons[i];
                const std::string name = button.name;
                if (input.GetKey(button.key) != (known[i].isHeld || known[i].wentDown))
                    return name + (input.GetKey(button.key) ? " is held for the game" : " isn't held for the game");
                if (input.GetKeyDown(button.key) != known[i].wentDown)
                    return name + (known[i].wentDown ? " didn't go down" : " went down");
                if (input.GetKeyUp(button.key) != known[i].wentUp)
                    return name + (known[i].wentUp ? " didn't go up" : " went up");
                if (IsHeldInPackage(button) != known[i].isHeldInPackage)
                    return name +
                           (known[i].isHeldInPackage ? " isn't held for the package" : " is held for the package");
            }
            return "";
        };

        std::string fault;
        while (fault.empty() && story.NextStep())
        {
            const int what = story.Pick(12);
            if (what == 0)
            {
                story.Tell("the user %s", hasFocus ? "goes to another program" : "comes back");
                hasFocus = !hasFocus;
                hasFocus ? ComeBack() : user->LeaveForOtherProgram();
                for (size_t i = 0; i < kButtonCount; ++i)
                {
                    if (!hasFocus)
                        known[i].Reset();
                    if (!hasFocus && kButtons[i].kind != Button::kMouse)
                        known[i].isHeldInPackage = false;
                    // Other keys must be pressed again.
                    if (hasFocus && kButtons[i].kind == Button::kModifier && known[i].isPressed)
                        known[i].Press(true, true, isTyping);
                }
            }
            else if (what == 1)
            {
                isTyping = !isTyping;
                story.Tell("a text field %s the focus", isTyping ? "takes" : "loses");
                input.SetTextFieldInput(isTyping);
                if (isTyping) // the player loop does it
                    input.ResetInputAxes();
                for (Known& each : known)
                    if (isTyping)
                        each.Reset();
            }
            else if (what <= 4)
            {
                story.Tell("a frame ends");
                input.InputEndFrame();
                for (Known& each : known)
                    each.wentDown = each.wentUp = false;
            }
            else
            {
                const size_t index = size_t(story.Pick(int(kButtonCount)));
                const bool isQuick = story.Pick(4) == 0;
                story.Tell("%s is %s%s", kButtons[index].name, known[index].isPressed ? "let go" : "pressed",
                           isQuick ? ", and back" : "");
                press(index, !known[index].isPressed);
                if (isQuick)
                    press(index, !known[index].isPressed);
            }
            HearUser();
            fault = findFault();
        }

        for (size_t i = 0; i < kButtonCount; ++i)
            if (known[i].isPressed)
                press(i, false);
        if (!hasFocus)
            ComeBack();
        input.SetTextFieldInput(false);
        HearUser();
        ResetLegacyInputState();
        return fault;
    };
    TellStories({.count = 15, .length = 30}, tell);
}

TEST_F(InputStoriesTest, TheMouseIsSeenToLeave)
{
    const Host::Size size = window->GetContentRect().GetSize();
    const Host::Rect content = {0, 0, size.width, size.height};
    for (const bool isInside : {true, false, true, false})
    {
        user->MoveMouse(isInside ? 120 : 800, 800);
        HearUser();
        EXPECT_EQ(content.Contains(mouse), isInside) << mouse.x << ", " << mouse.y;
    }
}

TEST_F(InputStoriesTest, KeysThatGetAnotherNameAreLetGo)
{
    constexpr uint8_t kKey = 38;
    const InputManager& input = GetInputManager();
    user->PressKey(kKey, true);
    HearUser();
    EXPECT_TRUE(input.GetKey('a'));
    user->ChangeLayout(kKey, 'q');
    HearUser();
    EXPECT_TRUE(input.GetKeyUp('a')) << "or it would be held for ever";
    user->PressKey(kKey, false);
    user->PressKey(kKey, true);
    HearUser();
    EXPECT_TRUE(input.GetKeyDown('q'));
    user->PressKey(kKey, false);
    user->ChangeLayout(kKey, 'a');
    HearUser();
}
