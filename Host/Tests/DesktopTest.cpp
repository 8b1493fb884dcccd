/*
 * Drives one application on a real X server from its first window to the clipboard. Recorder is
 * view, window delegate and application delegate at once, and the test compares the events and the
 * trace it gathers. What has to travel through the server is awaited with WaitFor; other input is
 * pushed into SDL's queue and delivered by a single DispatchEvents. The steps build on each other:
 * the window's place, the pointer and the held modifiers carry over, so they can't be reordered
 * freely.
 */
#include "Host/Application.h"
#include "Tests/Support/DisplayServer.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>
#include <unistd.h>

using namespace Host;

namespace
{
// Each traced call ends in a space, so that a trace can be compared as a whole or by its last
// word. Drawing only sets a flag, as it may happen any number of times.
struct Recorder final : View, WindowDelegate, ApplicationDelegate
{
    void HandleEvent(const Event& event) override { events.push_back(event); }
    void SizeChanged() override { trace += "size "; }
    void Draw() override { isDrawn = true; }
    void CloseRequested() override { trace += "close "; }
    void DidBecomeKey() override { trace += "key "; }
    void DidMove() override { trace += "move "; }
    void DidEnterFullScreen() override { trace += "entered "; }
    void DidExitFullScreen() override { trace += "exited "; }
    // Once set it stays set, so that even a short loss of activity is still known at the end of
    // the test.
    void ActiveChanged() override { wasInactive |= !Application::Get()->IsActive(); }

    std::string TakeTrace() { return std::exchange(trace, {}); }

    std::vector<Event> events;
    std::string trace;
    bool isDrawn = false;
    bool wasInactive = false;
};

/// Dispatches events until the condition holds, for ten seconds at most.
template <class Condition>
bool WaitFor(Condition condition)
{
    // 2000 passes with 5 ms of sleep make the ten seconds. The sleep is skipped as soon as the
    // condition holds.
    for (int i = 0; i < 2000 && !condition(); ++i)
    {
        Desktop::Get().DispatchEvents();
        RunLoop::GetMain().Stop(); // a single pass
        RunLoop::GetMain().Run();
        usleep(condition() ? 0 : 5000);
    }
    return condition();
}
} // namespace

TEST(Desktop, ShowsWindowsAndTellsWhatTheUserDoes)
{
    // Get() can be used before Connect() and then has no screens.
    EXPECT_TRUE(Desktop::Get().GetScreens().empty()) << "not connected";
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    ASSERT_TRUE(Desktop::Connect());
    Desktop& desktop = Desktop::Get();
    ASSERT_EQ(desktop.GetScreens().size(), 1U);
    const Rect screen = {0, 0, 1280, 1024};
    EXPECT_EQ(desktop.GetScreens()[0].frame, screen);
    EXPECT_EQ(desktop.GetKeyboardLayout(), "us");

    Recorder recorder;
    Application application(recorder);
    Window window({100, 200, 640, 480}, kTitled | kClosable);
    window.SetDelegate(&recorder);
    window.SetContentView(&recorder);
    window.Show();
    EXPECT_TRUE(WaitFor([&] { return window.IsKey() && recorder.isDrawn; }));
    EXPECT_EQ(recorder.TakeTrace(), "size key ");
    EXPECT_EQ(window.GetContentRect(), (Rect{100, 200, 640, 480}));
    EXPECT_EQ(application.GetMainWindow(), &window);

    const Rect moved = {10, 20, 800, 600};
    window.SetContentRect(moved);
    EXPECT_EQ(recorder.TakeTrace(), "size move ") << "at once";
    window.ToggleFullScreen();
    // The new rectangle is reported at once, but the delegate hears of it only when events arrive.
    // Other calls may come before that, so just the end of the trace is compared.
    EXPECT_EQ(window.GetContentRect(), screen);
    EXPECT_TRUE(WaitFor([&] { return recorder.trace.ends_with("entered "); })) << recorder.trace;
    window.ToggleFullScreen();
    EXPECT_TRUE(WaitFor([&] { return recorder.trace.ends_with("exited "); })) << recorder.trace;
    EXPECT_EQ(window.GetContentRect(), moved);
    recorder.TakeTrace();

    recorder.events.clear();
    desktop.WarpMouse({110, 30});
    EXPECT_TRUE(WaitFor([&] { return !recorder.events.empty() && recorder.events.back().type == kMouseMoved; }));
    // Event locations are relative to the window, with y pointing up: 110 - 10 = 100 and 30 - 20 =
    // 10.
    EXPECT_EQ(recorder.events.back().location, (Point{100, 10}));
    EXPECT_EQ(window.GetMouseLocation(), (Point{100, 10}));
    // Moves the window under a resting pointer, to (5, 22). The pointer is now at (105, 8) in the
    // window but must still be at (110, 30) on the screen.
    window.SetContentRect({moved.x - 5, moved.y + 2, moved.width, moved.height});
    EXPECT_EQ(desktop.GetMouseLocation(), (Point{110, 30})) << "where it rests";
    recorder.events.clear();
    desktop.WarpMouse({113, 30});
    EXPECT_TRUE(WaitFor([&] { return !recorder.events.empty() && recorder.events.back().type == kMouseMoved; }));
    EXPECT_EQ(recorder.events.back().delta, Point()) << "or the game's camera would jump";
    window.SetContentRect(moved);
    EXPECT_EQ(desktop.GetMouseLocation(), (Point{113, 30}));
    for (const int x : {200, 118}) // away, and to where SDL has seen it in the window all the time
    {
        recorder.events.clear();
        // SDL counts y from the top: 1024 - 1 - 28 = 995 has to come back as 28. The second place,
        // (118, 28), is (108, 8) in the window at (10, 20), just as (113, 30) was while the window
        // stood at (5, 22). A position relative to the window can't tell these two apart.
        SDL_WarpMouseGlobal(x, int(screen.height) - 1 - 28);
        EXPECT_TRUE(WaitFor([&] { return !recorder.events.empty() && recorder.events.back().type == kMouseMoved; }));
        EXPECT_EQ(desktop.GetMouseLocation(), (Point{double(x), 28}));
    }
    recorder.TakeTrace();

    // SDL numbers its windows from 1, so the events below reach the recorder only if its window
    // was the first one made.
    const uint32_t id = 1;
    SDL_Event key = {.key = {.type = SDL_KEYDOWN, .windowID = id}};
    key.key.keysym = {SDL_SCANCODE_Q, SDLK_q, KMOD_RSHIFT};
    SDL_Event text = {.text = {.type = SDL_TEXTINPUT, .windowID = id, .text = "Q"}};
    SDL_PushEvent(&key);
    SDL_PushEvent(&text);
    key.key.keysym = {SDL_SCANCODE_UP, SDLK_UP, 0};
    SDL_PushEvent(&key);
    recorder.events.clear();
    desktop.DispatchEvents();
    // Three SDL events become two: the text is joined to the key press queued before it. The arrow
    // key has no text, and its character comes from the key itself.
    ASSERT_EQ(recorder.events.size(), 2U);
    EXPECT_EQ(recorder.events[0].keyCode, 0x0C);
    EXPECT_EQ(recorder.events[0].characters, u"Q");
    EXPECT_EQ(recorder.events[0].modifierFlags, uint32_t(kShiftFlag | kRightShiftFlag));
    EXPECT_EQ(recorder.events[1].characters, u"\xF700");

    // Shift is released before anybody looks.
    key.key.keysym = {SDL_SCANCODE_LSHIFT, SDLK_LSHIFT, KMOD_LSHIFT};
    // The click is queued between a press with shift and one without. It carries no modifiers of
    // its own, so it must get those in force at its place in the queue, not the ones left when the
    // queue is read.
    SDL_PushEvent(&key);
    SDL_Event click = {.button = {.type = SDL_MOUSEBUTTONDOWN, .windowID = id, .button = SDL_BUTTON_LEFT}};
    SDL_PushEvent(&click);
    key.key.keysym.mod = 0;
    SDL_PushEvent(&key);
    recorder.events.clear();
    desktop.DispatchEvents();
    ASSERT_EQ(recorder.events.size(), 3U);
    EXPECT_EQ(recorder.events[1].modifierFlags, uint32_t(kShiftFlag | kLeftShiftFlag));
    recorder.events.clear();

    // An accent was pressed before.
    key.key.keysym = {SDL_SCANCODE_E, SDLK_e, 0};
    // Dispatched while no text is queued, so the key event has no characters. The text that
    // follows then has no key to join and arrives as an event of its own, with the bytes C3 A9
    // turned into U+00E9.
    SDL_PushEvent(&key);
    desktop.DispatchEvents();
    text = {.text = {.type = SDL_TEXTINPUT, .windowID = id, .text = "\xC3\xA9"}};
    SDL_PushEvent(&text);
    desktop.DispatchEvents();
    ASSERT_EQ(recorder.events.size(), 2U);
    EXPECT_EQ(recorder.events[0].characters, u"");
    EXPECT_EQ(recorder.events[1].characters, u"\u00E9");

    const std::string longText(40, 'n');
    SDL_Event composed = {.edit = {.type = SDL_TEXTEDITING, .windowID = id, .text = "ni"}};
    SDL_PushEvent(&composed);
    // The plain editing event has room for 32 bytes, so SDL sends longer compositions by pointer.
    // Whoever takes the event frees the text with SDL_free, hence the copy from SDL_strdup.
    composed.editExt = {.type = SDL_TEXTEDITING_EXT, .windowID = id, .text = SDL_strdup(longText.c_str())};
    SDL_PushEvent(&composed);
    recorder.events.clear();
    desktop.DispatchEvents();
    ASSERT_EQ(recorder.events.size(), 2U);
    EXPECT_EQ(recorder.events[0].type, kTextComposed);
    EXPECT_EQ(recorder.events[0].characters, u"ni");
    EXPECT_EQ(recorder.events[1].characters.size(), longText.size());

    SDL_Event close = {.window = {.type = SDL_WINDOWEVENT, .windowID = id, .event = SDL_WINDOWEVENT_CLOSE}};
    SDL_PushEvent(&close);
    desktop.DispatchEvents();
    EXPECT_EQ(recorder.TakeTrace(), "close ");

    Window further({900, 100, 200, 200}, kBorderless);
    further.Show();
    // The focus passes between two windows of the same application, which must not count as
    // leaving it.
    EXPECT_TRUE(WaitFor([&] { return further.IsKey() && !window.IsKey(); }));
    EXPECT_FALSE(recorder.wasInactive) << "the user is still with the application";

    desktop.WarpMouse({400, 300});
    desktop.SetMouseCaptured(true);
    // Read without dispatching anything after the warp, so the new place has to be known before
    // the server tells of it.
    EXPECT_EQ(desktop.GetMouseLocation(), (Point{400, 300})) << "captured where it has just been put";
    desktop.SetMouseCaptured(false);

    desktop.SetClipboardText("\xC3\xA4");
    EXPECT_EQ(desktop.GetClipboardText(), "\xC3\xA4");
}
