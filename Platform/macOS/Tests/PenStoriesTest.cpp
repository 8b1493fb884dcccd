#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/InputSystemProvider.h"
#include "Platform/macOS/Tests/FakeInputSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

// Somebody draws with a pen, and takes the mouse now and then. The input manager, the input-system package and the GUI
// all know what is held.

namespace
{
struct Tool
{
    const char* name;
    Host::EventType down, up, dragged;
    int32_t button;
    uint32_t onPen; ///< 0: it is the mouse's
};
constexpr Tool kTools[] = {
    {"the pen's tip", Host::kLeftMouseDown, Host::kLeftMouseUp, Host::kLeftMouseDragged, 0, Host::kPenTip},
    {"its lower side", Host::kRightMouseDown, Host::kRightMouseUp, Host::kRightMouseDragged, 1, Host::kPenLowerSide},
    {"its upper side", Host::kOtherMouseDown, Host::kOtherMouseUp, Host::kOtherMouseDragged, 2, Host::kPenUpperSide},
    {"the left button", Host::kLeftMouseDown, Host::kLeftMouseUp, Host::kLeftMouseDragged, 0, 0},
    {"the right button", Host::kRightMouseDown, Host::kRightMouseUp, Host::kRightMouseDragged, 1, 0},
};

struct PenStoriesTest : testing::Test, ObjectSystem
{
    PenStoriesTest()
    {
        SetManagerPtrInContext(kInputManager, &input);
        SetScreenManager(&screen);
        InitLegacyInput();
        StartInputSystemProvider();
        window.SetContentView(&view);
    }
    ~PenStoriesTest() override
    {
        GlobalCallbacks::Get().playerCleanup.Invoke();
        SetScreenManager(nullptr);
        SetManagerPtrInContext(kInputManager, nullptr);
    }

    void Begin()
    {
        for (const auto& [type, device] : system.devices)
            device->IOCTL(MakeInputCode("RSET"), nullptr, 0);
        system.events.clear();
        held = nullptr;
        isNear = isEraser = false;
        said = 0;
    }
    void End() { held ? Press(*held, false) : void(); }

    void Send(Host::Event event)
    {
        event.window = &window;
        QueueInputSystemEvent(event);
        SendEventToInputManager(event);
        if (event.pointerKind != Host::kPenProximityEvent)
            said = CreateInputEventFromEvent(event, &view, true).penStatus;
        else
            CreateInputEventFromEvent(event, &view, true);
        input.InputEndFrame();
    }
    void Press(const Tool& tool, bool isDown)
    {
        held = isDown ? &tool : nullptr;
        Send({.type = isDown ? tool.down : tool.up,
              .location = {100, 100},
              .buttonNumber = tool.button,
              .pointerKind = tool.onPen ? Host::kPenEvent : Host::kMouseEvent,
              .penButtons = isDown ? tool.onPen : 0});
    }
    void Change(ToldStory& story)
    {
        const Tool& tool = story.Pick(kTools);
        const int what = story.Pick(4);
        if (what == 0 && held)
        {
            story.Tell("it moves");
            Send({.type = held->dragged,
                  .location = {120, 90},
                  .buttonNumber = held->button,
                  .pointerKind = held->onPen ? Host::kPenEvent : Host::kMouseEvent,
                  .penButtons = held->onPen});
        }
        else if (held)
        {
            story.Tell("%s is let go", held->name);
            Press(*held, false);
        }
        else if (what == 0)
        {
            isNear = !isNear;
            isEraser = isNear && story.Toss();
            story.Tell(isNear ? isEraser ? "the pen comes near, upside down" : "the pen comes near" : "the pen goes");
            Send({.type = Host::kMouseMoved,
                  .pointerKind = Host::kPenProximityEvent,
                  .isEraser = isEraser,
                  .hasLeft = !isNear});
        }
        else if (!tool.onPen || isNear)
        {
            story.Tell("%s is pressed", tool.name);
            Press(tool, true);
        }
    }
    std::string FindDifference()
    {
        const uint32_t onPen = held ? held->onPen : 0;
        const int32_t status = (onPen & Host::kPenTip ? InputEvent::kPenContact : 0) |
                               (onPen & ~Host::kPenTip ? InputEvent::kPenBarrel : 0) |
                               (onPen && isEraser ? InputEvent::kPenInverted | InputEvent::kPenEraser : 0);
        if (said != status)
            return "the GUI hears " + std::to_string(said) + " of the pen";
        for (int32_t button = 0; button < 3; ++button)
            if (input.GetKey(kKeyMouse0 + button) != (held && held->button == button))
                return "the game is wrong about button " + std::to_string(button);
        const uint32_t tip = isEraser ? 2 : 1;
        const uint32_t expected[] = {(onPen & Host::kPenTip ? tip : 0) | (onPen & ~Host::kPenTip) << 1 |
                                         (isNear ? 16U : 0),
                                     held && !onPen ? 1U << held->button : 0};
        uint32_t told[2] = {}; // by the last event of each
        for (const std::string& event : system.events)
            if (const bool isMouse = event.substr(20, 4) == "SUOM"; isMouse || event.substr(20, 4) == " NEP")
                told[isMouse] = uint8_t(event[isMouse ? 48 : 56]);
        for (const bool isMouse : {false, true})
            if (told[isMouse] != expected[isMouse])
                return std::string("the package hears ") + std::to_string(told[isMouse]) + " of the " +
                       (isMouse ? "mouse" : "pen");
        return "";
    }

    InputManager& input = *MakeObject<InputManager>();
    ScreenManager screen;
    FakeDesktop desktop;
    FakeInputSystem system;
    Host::Window window{{100, 50, 640, 480}, Host::kTitled};
    Host::View view;
    const Tool* held = nullptr;
    bool isNear = false, isEraser = false;
    int32_t said = 0; ///< of the pen, to the GUI
};
} // namespace

TEST_F(PenStoriesTest, AllKnowWhatIsHeld)
{
    TellStoriesOf(*this, {.count = 200, .length = 12});
}
