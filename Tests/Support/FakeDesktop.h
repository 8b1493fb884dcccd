/*
 * Replaces the desktop of the platform with one in memory, so that tests can play the user and
 * look at what the engine asked for. The engine's requests end in public fields, such as clipboard
 * or isCursorVisible, which a test reads or sets directly. In the other direction, a test calls a
 * window's onChange or passes an event to Send(). FakeWindow enters itself in its desktop when it
 * is made and takes itself out at its end, so the desktop must outlive its windows.
 */
#pragma once

#include "Host/Window.h"

#include <algorithm>
#include <cstdio>
#include <utility>

// The window's methods that need the whole class are defined at the end, after it.
class FakeDesktop;

/// A window with a title bar, that goes where it is told.
class FakeWindow final : public Host::NativeWindow
{
public:
    static constexpr double kTitleBar = 20;

    FakeWindow(FakeDesktop& desktop, Host::Window& window, const Host::Rect& rect, uint32_t style,
               std::function<void(Host::WindowChange)> onChange);
    ~FakeWindow() override;

    Host::Rect GetContentRect() const override { return rect; }
    Host::Insets GetBorders() const override { return {isTitled ? kTitleBar : 0, 0, 0, 0}; }
    void SetContentRect(const Host::Rect& changed) override;
    void SetTitle(const std::string& text) override { title = text; }
    void SetResizable(bool resizable) override { isResizable = resizable; }
    void SetFullScreen(bool isFullScreen) override;
    // Reports the focus before it returns, as there is no system that would answer later.
    void Show() override { onChange(Host::WindowChange::FocusWon); }
    void Miniaturize() override { onChange(Host::WindowChange::Miniaturized); }

    FakeDesktop& desktop;
    Host::Window& window;
    // The owner's callback. The window calls it from within its own methods, and a test calls it
    // for what a user would do.
    std::function<void(Host::WindowChange)> onChange;
    std::string title;
    Host::Rect rect;
    bool isTitled;
    bool isResizable;
};

struct FakeCursor final : Host::Cursor
{
    explicit FakeCursor(const Host::CursorImage& image) : image(image) {}
    Host::CursorImage image;
};

/// Shows the engine these screens while it lives. A test is the user:
///
///     FakeDesktop desktop;
///     desktop.AddScreen({0, 0, 1440, 900});
///     ...
///     desktop.window->onChange(Host::WindowChange::CloseRequested);
///     desktop.Send({.type = Host::kLeftMouseDown, .location = {10, 20}});
class FakeDesktop final : public Host::Desktop
{
public:
    FakeDesktop() { Override(this); }
    // From here on the engine no longer gets this object, whose screens are about to go.
    ~FakeDesktop() override { Override(nullptr); }

    Host::Screen& AddScreen(const Host::Rect& frame)
    {
        Host::Screen& screen = screens.emplace_back();
        // The screen is already in the list, so the first gets 101 and the second 102. The
        // returned reference holds only until the next AddScreen(), which may move the list.
        screen.id = uint32_t(100 + screens.size());
        screen.frame = screen.visibleFrame = frame;
        return screen;
    }
    /// Sends the event to the window, unless the event belongs to no window.
    void Send(Host::Event event) const
    {
        // Overwrites whatever window the event names, and needs an open one, since the address is
        // taken from it.
        event.window = &window->window;
        // A handler in onEvent takes the event in place of the window, which then sees it only if
        // the handler passes it on.
        onEvent ? onEvent(event) : event.window->SendEvent(event);
    }

    const std::vector<Host::Screen>& GetScreens() override { return screens; }
    std::unique_ptr<Host::NativeWindow> MakeWindow(Host::Window& owner, const Host::Rect& rect, uint32_t style,
                                                   std::function<void(Host::WindowChange)> onChange) override
    {
        return std::make_unique<FakeWindow>(*this, owner, rect, style, std::move(onChange));
    }
    bool ShowMessage(const char* header, const char* message) override
    {
        // Nobody is there to press a button, so the text goes to the error output and the answer
        // is true at once.
        fprintf(stderr, "Message: %s\n%s\n", header, message);
        return true;
    }
    void SetDisplaySleepAllowed(bool isAllowed) override { isSleepAllowed = isAllowed; }
    Host::Point GetMouseLocation() const override { return mouse; }
    // Only moves the stored location. A test that wants the engine to see a movement sends the
    // event itself.
    void WarpMouse(Host::Point location) override { mouse = location; }
    void SetMouseCaptured(bool isCaptured) override { isMouseCaptured = isCaptured; }
    void SetCursorVisible(bool isVisible) override { isCursorVisible = isVisible; }
    // The cast relies on cursors coming from MakeCursor(), and null stays null. Only the pointer
    // is kept; whoever made the cursor owns it.
    void SetCursor(const Host::Cursor* shown) override { cursor = static_cast<const FakeCursor*>(shown); }
    std::unique_ptr<Host::Cursor> MakeCursor(const Host::CursorImage& image) override
    {
        return std::make_unique<FakeCursor>(image);
    }
    void SetComposedTextLocation(Host::Point location) override { composedTextLocation = location; }
    void SetInputMethodsEnabled(bool isEnabled) override
    {
        hasInputMethods = isEnabled;
        // Counts each call that disables them, also when they were disabled already.
        abandonedTexts += !isEnabled;
    }
    std::string GetClipboardText() const override { return clipboard; }
    void SetClipboardText(const std::string& text) override { clipboard = text; }

    std::vector<Host::Screen> screens;
    FakeWindow* window = nullptr; ///< the last that was opened
    Host::Point mouse;
    bool isMouseCaptured = false;
    bool isCursorVisible = true;
    const FakeCursor* cursor = nullptr;
    bool isSleepAllowed = true;
    Host::Point composedTextLocation;
    bool hasInputMethods = true;
    int abandonedTexts = 0;
    std::string clipboard;
};

inline FakeWindow::FakeWindow(FakeDesktop& desktop, Host::Window& window, const Host::Rect& rect, uint32_t style,
                              std::function<void(Host::WindowChange)> onChange)
    : desktop(desktop)
    , window(window)
    , onChange(std::move(onChange))
    , rect(rect)
    , isTitled(style & Host::kTitled)
    , isResizable(style & Host::kResizable)
{
    desktop.window = this;
}

inline FakeWindow::~FakeWindow()
{
    desktop.window = nullptr;
}

inline void FakeWindow::SetContentRect(const Host::Rect& changed)
{
    // The new rect is in place before the callbacks run, so GetContentRect() already returns it
    // there.
    const Host::Rect old = std::exchange(rect, changed);
    // Setting the same rect again reports nothing. One that changes in both ways reports the size
    // first: from {0, 0, 100, 50} to {10, 0, 200, 50} comes Resized, then Moved.
    if (old.GetSize() != changed.GetSize())
        onChange(Host::WindowChange::Resized);
    if (old.GetOrigin() != changed.GetOrigin())
        onChange(Host::WindowChange::Moved);
}

inline void FakeWindow::SetFullScreen(bool isFullScreen)
{
    // Takes the frame of the window's screen, so there must be one, and reports through
    // SetContentRect(). Leaving full screen keeps the rect until somebody sets another.
    if (isFullScreen)
        SetContentRect(window.GetScreen()->frame);
}
