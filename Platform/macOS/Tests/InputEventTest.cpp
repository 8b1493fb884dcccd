#include "Platform/macOS/EventTranslation.h"

#include "Platform/macOS/ScreenCoordinates.h"
#include "Runtime/Input/GUIEventManager.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

using Host::Event;

namespace
{
struct InputEventTest : testing::Test, ObjectSystem
{
    InputEventTest()
    {
        SetManagerPtrInContext(kInputManager, &input);
        SetScreenManager(&screen);
        window.SetContentView(&view);
    }
    ~InputEventTest() { SetScreenManager(nullptr); }

    InputEvent Translate(Event event)
    {
        event.window = &window;
        return CreateInputEventFromEvent(event, &view, true);
    }

    InputManager& input = *MakeObject<InputManager>();
    ScreenManager screen;
    FakeDesktop desktop;
    Host::Window window{{100, 50, 640, 480}, Host::kTitled};
    Host::View view;
};
} // namespace

TEST_F(InputEventTest, TellsTheGUIWhatTheUserDid)
{
    InputEvent event = Translate({.type = Host::kRightMouseDown,
                                  .location = {10, 100},
                                  .modifierFlags = Host::kShiftFlag | Host::kCapsLockFlag,
                                  .buttonNumber = 1,
                                  .clickCount = 2});
    EXPECT_EQ(event.type, InputEvent::kMouseDown);
    EXPECT_EQ(event.mousePosition, Vector2f(10, 379));
    EXPECT_EQ(event.modifiers, InputEvent::kShift | InputEvent::kCapsLock);
    EXPECT_EQ(event.button, 1);
    EXPECT_EQ(event.clickCount, 2);
    EXPECT_EQ(Translate({.type = Host::kLeftMouseDown, .location = {10, 490}}).type, InputEvent::kIgnore)
        << "on the title bar";

    event = Translate({.type = Host::kScrollWheel, .scrollingDelta = {30, 0}, .hasPreciseScrollingDeltas = true});
    EXPECT_EQ(event.delta, Vector2f(-1.5F, 0));
    EXPECT_EQ(Translate({.type = Host::kScrollWheel, .scrollingDelta = {1e-7, 0}}).type, InputEvent::kIgnore);

    // The pen's button goes on until the pen is lifted.
    Translate({.type = Host::kLeftMouseDown, .pointerKind = Host::kPenProximityEvent, .isEraser = true});
    event = Translate({.type = Host::kLeftMouseDown, .pointerKind = Host::kPenEvent, .penButtons = Host::kPenTip});
    EXPECT_EQ(event.penStatus, InputEvent::kPenContact | InputEvent::kPenInverted | InputEvent::kPenEraser);
    EXPECT_EQ(Translate({.type = Host::kMouseMoved, .pointerKind = Host::kPenEvent}).penStatus, event.penStatus);
    EXPECT_EQ(Translate({.type = Host::kLeftMouseUp, .pointerKind = Host::kPenEvent}).penStatus, 0);

    event =
        Translate({.type = Host::kKeyDown, .modifierFlags = Host::kFunctionFlag, .keyCode = 0x53, .characters = u"1"});
    EXPECT_EQ(event.keyCode, kKeyKeypad0 + 1);
    EXPECT_EQ(event.modifiers, 0);
    event = Translate({.type = Host::kKeyDown, .keyCode = 0x7E, .characters = u"\xF700"});
    EXPECT_EQ(event.keyCode, kKeyUpArrow);
    EXPECT_EQ(event.character, 0);
    EXPECT_EQ(event.modifiers, InputEvent::kFunctionKey);
}

TEST_F(InputEventTest, TellsTheInputManagerWhatTheUserDid)
{
    SendEventToInputManager({.type = Host::kOtherMouseDown, .buttonNumber = 2});
    EXPECT_TRUE(input.GetKeyDown(kKeyMouse0 + 2));
    SendEventToInputManager({.type = Host::kOtherMouseDown, .buttonNumber = 7});
    EXPECT_FALSE(input.GetKeyDown(kKeyJoystickButton0)) << "a mouse has seven buttons";

    SendEventToInputManager({.type = Host::kScrollWheel, .scrollingDelta = {0, 40}, .hasPreciseScrollingDeltas = true});
    SendEventToInputManager({.type = Host::kScrollWheel, .scrollingDelta = {0, 3}});
    EXPECT_EQ(input.GetMouseScrollDelta(), Vector2f(0, 5));

    SendEventToInputManager({.type = Host::kFlagsChanged, .modifierFlags = Host::kShiftFlag});
    EXPECT_TRUE(input.GetKey(kKeyLeftShift));
    SendEventToInputManager({.type = Host::kFlagsChanged, .modifierFlags = Host::kShiftFlag | Host::kRightShiftFlag});
    EXPECT_TRUE(input.GetKey(kKeyRightShift));

    SendEventToInputManager({.type = Host::kKeyDown, .keyCode = 0, .characters = u"a"});
    SendEventToInputManager({.type = Host::kKeyDown, .keyCode = 0x24, .characters = u"\r"});
    SendEventToInputManager({.type = Host::kKeyUp, .keyCode = 0, .characters = u"a"});
    SendEventToInputManager({.type = Host::kKeyDown, .keyCode = Host::kNoKeyCode, .characters = u"\U0001F56F"});
    EXPECT_TRUE(input.GetKeyUp('a'));
    EXPECT_EQ(input.GetInputString(), "a\n\xF0\x9F\x95\xAF");
    input.SetTextFieldInput(true);
    SendEventToInputManager({.type = Host::kKeyDown, .keyCode = 0x0B, .characters = u"b"});
    EXPECT_FALSE(input.GetKeyDown('b')) << "it goes into the text field";
    EXPECT_TRUE(input.GetInputString().ends_with("b"));
}

TEST(ScreenCoordinates, RoundToTheNextPixel)
{
    const DisplayViewGeometry geometry = {Vector2f(10, 0), Vector2f(100, 50), Vector2f(200, 100)};
    const struct
    {
        Host::Point point;
        Vector2f pixel;
    } kCases[] = {
        {{10, 0}, {0, 0}},
        {{11.25, 1.25}, {3, 3}}, // 2.5
        {{9.9, -0.35}, {0, -1}}, // -0.2, -0.7
    };
    for (const auto& test : kCases)
        EXPECT_EQ(ConvertViewPointToRenderPixel(geometry, test.point), test.pixel) << test.point.x;
    EXPECT_EQ(ConvertViewPointToRenderPixel({geometry.origin, Vector2f(0, 50), geometry.renderSize}, {50, 20}),
              Vector2f(0, 0));
}
