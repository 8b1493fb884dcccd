#include "Host/SdlDesktop.h"

#include "Host/Application.h"
#include "Host/DisplayServerLoss.h"
#include "Host/EventTicks.h"
#include "Host/GLWindowSurface.h"
#include "Host/KeyboardLayout.h"
#include "Host/LongClipboardText.h"
#include "Host/LostReleases.h"
#include "Host/PictureSurface.h"
#include "Host/SdlKeys.h"
#include "Host/WindowBackground.h"
#include "Host/WindowManager.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <codecvt>
#include <cstdio>
#include <locale>
#include <utility>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace
{
using namespace Host;

// --- SDL counts from the upper left corner of the first display, downwards ---

SDL_Rect GetMainBounds()
{
    SDL_Rect main = {};
    SDL_GetDisplayBounds(0, &main);
    return main;
}

Rect FromSdl(const SDL_Rect& rect)
{
    const SDL_Rect main = GetMainBounds();
    return {double(rect.x - main.x), double(main.y + main.h - rect.y - rect.h), double(rect.w), double(rect.h)};
}

SDL_Rect ToSdl(const Rect& rect)
{
    const SDL_Rect main = GetMainBounds();
    return {int(rect.x) + main.x, main.y + main.h - int(rect.y) - int(rect.height), int(rect.width), int(rect.height)};
}

// A mouse points to a whole pixel, and the lowest row is 0.
Point FromSdl(int x, int y)
{
    const Rect pixel = FromSdl(SDL_Rect{x, y, 1, 1});
    return pixel.GetOrigin();
}

std::u16string ToUTF16(const char* text)
{
    return std::wstring_convert<std::codecvt_utf8_utf16<char16_t>, char16_t>("", u"").from_bytes(text);
}

class SdlCursor final : public Cursor
{
public:
    explicit SdlCursor(const CursorImage& image)
    {
        // SDL only reads them.
        void* pixels = const_cast<uint8_t*>(image.pixels.data());
        SDL_Surface* surface = SDL_CreateRGBSurfaceWithFormatFrom(pixels, image.width, image.height, 32,
                                                                  image.width * 4, SDL_PIXELFORMAT_RGBA32);
        cursor = SDL_CreateColorCursor(surface, image.hotSpotX, image.hotSpotY);
        SDL_FreeSurface(surface);
    }
    ~SdlCursor() override { SDL_FreeCursor(cursor); }

    SDL_Cursor* cursor;
};

class SdlWindow final : public NativeWindow
{
public:
    SdlWindow(Window& window, const Rect& contentRect, uint32_t style, std::function<void(WindowChange)> onChange)
        : m_Window(window)
        , m_OnChange(std::move(onChange))
        , m_ToldSize(contentRect.GetSize())
        , m_ToldPlace(contentRect.GetOrigin())
    {
        const SDL_Rect rect = ToSdl(contentRect);
        const uint32_t flags = SDL_WINDOW_HIDDEN | (style & kTitled ? 0 : SDL_WINDOW_BORDERLESS) |
                               (style & kResizable ? SDL_WINDOW_RESIZABLE : 0) |
                               (Application::Get() && Application::Get()->isAccessory ? SDL_WINDOW_SKIP_TASKBAR : 0);
        m_Sdl = SDL_CreateWindow("", rect.x, rect.y, std::max(rect.w, 1), std::max(rect.h, 1), flags);
        if (!m_Sdl)
            fprintf(stderr, "Failed to open a window: %s\n", SDL_GetError());
        SDL_SetWindowData(m_Sdl, kSelf, this);
        MakeBackgroundBlack(m_Sdl);
    }
    ~SdlWindow() override
    {
        m_GLSurface.reset();
        if (m_PictureSurface)
            m_PictureSurface->WindowWillGo();
        SDL_DestroyWindow(m_Sdl);
    }

    /// Returns null if the window is gone: SDL may still send events for it.
    static SdlWindow* Find(uint32_t id)
    {
        SDL_Window* window = SDL_GetWindowFromID(id);
        return window ? static_cast<SdlWindow*>(SDL_GetWindowData(window, kSelf)) : nullptr;
    }

    Window& GetWindow() const { return m_Window; }
    Point GetLocation(int x, int y) const
    {
        int height;
        SDL_GetWindowSize(m_Sdl, nullptr, &height);
        return {double(x), double(height - 1 - y)};
    }

    Rect GetContentRect() const override
    {
        if (m_RectWhenBack)
            return *m_RectWhenBack;
        SDL_Rect rect;
        SDL_GetWindowPosition(m_Sdl, &rect.x, &rect.y);
        SDL_GetWindowSize(m_Sdl, &rect.w, &rect.h);
        return FromSdl(rect);
    }
    Insets GetBorders() const override
    {
        int top = 0, left = 0, bottom = 0, right = 0;
        SDL_GetWindowBordersSize(m_Sdl, &top, &left, &bottom, &right);
        return {double(top), double(left), double(bottom), double(right)};
    }
    void SetContentRect(const Rect& contentRect) override
    {
        if (m_RectWhenBack)
        {
            m_RectWhenBack = contentRect;
        }
        else
        {
            const SDL_Rect rect = ToSdl(contentRect);
            SDL_SetWindowSize(m_Sdl, std::max(rect.w, 1), std::max(rect.h, 1));
            SDL_SetWindowPosition(m_Sdl, rect.x, rect.y);
        }
        TellSize();
        TellPlace();
    }
    void SetTitle(const std::string& title) override { SDL_SetWindowTitle(m_Sdl, title.c_str()); }
    void SetResizable(bool isResizable) override { SDL_SetWindowResizable(m_Sdl, SDL_bool(isResizable)); }
    void SetFullScreen(bool isFullScreen) override
    {
        m_RectWhenBack.reset();
        if (!isFullScreen && SDL_GetWindowFlags(m_Sdl) & SDL_WINDOW_MINIMIZED)
            m_RectWhenBack = GetContentRect();
        else
            SDL_SetWindowFullscreen(m_Sdl, isFullScreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
        TellSize();
    }
    /// Minimized no more.
    void ComeBack()
    {
        const std::optional<Rect> rect = std::exchange(m_RectWhenBack, std::nullopt);
        if (!rect)
            return;
        SDL_SetWindowFullscreen(m_Sdl, 0);
        SetContentRect(*rect);
    }
    void Show() override
    {
        SDL_ShowWindow(m_Sdl);
        SDL_RaiseWindow(m_Sdl);
    }
    void Miniaturize() override { SDL_MinimizeWindow(m_Sdl); }
    GLSurface* GetGLSurface() override
    {
        if (!m_GLSurface)
            m_GLSurface = MakeGLWindowSurface(m_Sdl);
        return m_GLSurface.get();
    }
    std::shared_ptr<PictureSurface> GetPictureSurface() override
    {
        if (!m_PictureSurface)
            m_PictureSurface = MakePictureSurface(m_Sdl);
        return m_PictureSurface;
    }

    void OnChange(WindowChange change) { m_OnChange(change); }

    /// SDL tells of a size late, and more than once.
    void TellSize()
    {
        const Size size = GetContentRect().GetSize();
        if (std::exchange(m_ToldSize, size) != size)
            m_OnChange(WindowChange::Resized);
    }
    /// Reports when the window's frame has moved. The next window opens at its place.
    void TellPlace()
    {
        const Rect content = GetContentRect();
        const Insets borders = GetBorders();
        const Point place = {content.x - borders.left, content.y - borders.bottom};
        if (std::exchange(m_ToldPlace, place) != place)
            m_OnChange(WindowChange::Moved);
    }

private:
    static constexpr char kSelf[] = "Host";

    SDL_Window* m_Sdl;
    std::unique_ptr<GLSurface> m_GLSurface;
    std::shared_ptr<PictureSurface> m_PictureSurface;
    Window& m_Window;
    const std::function<void(WindowChange)> m_OnChange;
    Size m_ToldSize;
    Point m_ToldPlace;
    /// The place for a minimized window that has to leave full screen. The window manager can only be told once the
    /// window is back.
    std::optional<Rect> m_RectWhenBack;
};
} // namespace

static bool StartSdl()
{
#ifdef __SANITIZE_ADDRESS__
    const __lsan::ScopedDisabler noLeak; // SDL never closes its connection to the session's message bus
#endif
    return SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
}

std::unique_ptr<Host::Desktop> Host::SdlDesktop::Connect()
{
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
    SDL_SetHint(SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS, "0");
    SDL_SetHint(SDL_HINT_IME_SUPPORT_EXTENDED_TEXT, "1"); // or it comes in pieces
    if (!StartSdl())
        return nullptr;
    // Without a display server SDL still draws into memory.
    const std::string_view driver = SDL_GetCurrentVideoDriver();
    if (driver == "offscreen" || driver == "dummy" || SDL_GetNumVideoDisplays() < 1)
    {
        SDL_QuitSubSystem(SDL_INIT_VIDEO);
        return nullptr;
    }
    if (driver == "x11")
        EndWithX11Server();
    SDL_EventState(SDL_SYSWMEVENT, SDL_ENABLE);
    SDL_EnableScreenSaver();
    return std::make_unique<SdlDesktop>();
}

// --- Events ---

void Host::SdlDesktop::DispatchEvents()
{
    SDL_Event event;
    while (SDL_PollEvent(&event))
        Dispatch(event);
    m_EventTicks = 0;
    m_ModifierFlags = GetModifierFlags();
}

void Host::SdlDesktop::Dispatch(const SDL_Event& event)
{
    switch (event.type)
    {
    case SDL_SYSWMEVENT: // what it means comes next
        m_EventTicks = GetEventTicks(event.syswm);
        return;
    case SDL_MOUSEMOTION:
        return OnMotion(event.motion);
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
        return OnButton(event.button);
    case SDL_MOUSEWHEEL:
        return OnWheel(event.wheel);
    case SDL_KEYDOWN:
    case SDL_KEYUP:
        return OnKey(event.key);
    case SDL_TEXTINPUT:
        return OnText(kKeyDown, event.text.windowID, event.text.text);
    case SDL_TEXTEDITING:
        return OnText(kTextComposed, event.edit.windowID, event.edit.text);
    case SDL_TEXTEDITING_EXT: // a long one
        OnText(kTextComposed, event.editExt.windowID, event.editExt.text);
        return SDL_free(event.editExt.text);
    case SDL_WINDOWEVENT:
        return OnWindowEvent(event.window);
    case SDL_DISPLAYEVENT:
        return ForgetScreens();
    case SDL_KEYMAPCHANGED:
        if (onKeyboardLayoutChanged)
            onKeyboardLayoutChanged();
        return;
    }
}

void Host::SdlDesktop::ForgetScreens()
{
    m_Screens.clear();
}

void Host::SdlDesktop::Send(Event event) const
{
    event.ticks = m_EventTicks;
    if (onEvent)
        onEvent(event);
    else
        event.window->SendEvent(event);
}

/// SDL moves its own cursor on while the mouse is captured.
Host::Point Host::SdlDesktop::GetCursorLocation(const Window& window, Point inSdl) const
{
    return m_CapturedAt ? window.GetMouseLocation() : inSdl;
}

void Host::SdlDesktop::OnMotion(const SDL_MouseMotionEvent& motion)
{
    const SdlWindow* window = SdlWindow::Find(motion.windowID);
    if (!window)
        return;
    Event event;
    event.type = motion.state & SDL_BUTTON_LMASK   ? kLeftMouseDragged
                 : motion.state & SDL_BUTTON_RMASK ? kRightMouseDragged
                 : motion.state                    ? kOtherMouseDragged
                                                   : kMouseMoved;
    event.window = &window->GetWindow();
    event.location = GetCursorLocation(*event.window, window->GetLocation(motion.x, motion.y));
    event.modifierFlags = m_ModifierFlags;
    const SDL_Point movement = m_Mouse.GetMovement(SDL_GetWindowFromID(motion.windowID), motion);
    event.delta = {double(movement.x), double(movement.y)};
    event.pressure = motion.state ? 1 : 0;
    Send(event);
}

void Host::SdlDesktop::OnButton(const SDL_MouseButtonEvent& button)
{
    const SdlWindow* window = SdlWindow::Find(button.windowID);
    if (!window)
        return;
    const bool isDown = button.type == SDL_MOUSEBUTTONDOWN;
    Event event;
    if (button.button == SDL_BUTTON_LEFT)
        event = {isDown ? kLeftMouseDown : kLeftMouseUp};
    else if (button.button == SDL_BUTTON_RIGHT)
        event = {isDown ? kRightMouseDown : kRightMouseUp};
    else
        event = {isDown ? kOtherMouseDown : kOtherMouseUp};
    event.window = &window->GetWindow();
    event.location = GetCursorLocation(*event.window, window->GetLocation(button.x, button.y));
    event.modifierFlags = m_ModifierFlags;
    event.buttonNumber = button.button == SDL_BUTTON_RIGHT    ? 1
                         : button.button == SDL_BUTTON_MIDDLE ? 2
                                                              : button.button - 1;
    event.clickCount = button.clicks;
    event.pressure = isDown;
    Send(event);
}

void Host::SdlDesktop::OnWheel(const SDL_MouseWheelEvent& wheel)
{
    const SdlWindow* window = SdlWindow::Find(wheel.windowID);
    if (!window)
        return;
    Event event;
    event.type = kScrollWheel;
    event.window = &window->GetWindow();
    event.location = GetCursorLocation(*event.window, window->GetLocation(wheel.mouseX, wheel.mouseY));
    event.modifierFlags = m_ModifierFlags;
    event.scrollingDelta = {-wheel.preciseX, wheel.preciseY}; // to the left, upwards
    Send(event);
}

void Host::SdlDesktop::OnKey(const SDL_KeyboardEvent& key)
{
    m_ModifierFlags = Host::GetModifierFlags(key.keysym.mod);
    const SdlWindow* window = SdlWindow::Find(key.windowID);
    if (!window)
        return;
    Event event;
    event.type = IsModifierKey(key.keysym.scancode) ? kFlagsChanged : key.type == SDL_KEYDOWN ? kKeyDown : kKeyUp;
    event.window = &window->GetWindow();
    event.location = window->GetWindow().GetMouseLocation();
    event.modifierFlags = m_ModifierFlags;
    event.keyCode = GetKeyCode(key.keysym.scancode);
    event.isRepeat = key.repeat;
    if (event.type != kFlagsChanged)
        event.characters = GetTextlessCharacters(key.keysym);

    // The text that the key types comes right behind it.
    SDL_Event next;
    if (event.type == kKeyDown && SDL_PeepEvents(&next, 1, SDL_PEEKEVENT, SDL_FIRSTEVENT, SDL_LASTEVENT) == 1 &&
        next.type == SDL_TEXTINPUT)
    {
        SDL_PollEvent(&next);
        event.characters = ToUTF16(next.text.text);
    }
    Send(event);
}

/// Text without a key: an input method makes it.
void Host::SdlDesktop::OnText(EventType type, uint32_t windowID, const char* text)
{
    const SdlWindow* window = SdlWindow::Find(windowID);
    if (!window)
        return;
    Event event;
    event.type = type;
    event.window = &window->GetWindow();
    event.location = window->GetWindow().GetMouseLocation();
    event.keyCode = kNoKeyCode;
    event.characters = ToUTF16(text);
    Send(event);
}

void Host::SdlDesktop::OnWindowEvent(const SDL_WindowEvent& change)
{
    SdlWindow* window = SdlWindow::Find(change.windowID);
    if (!window)
        return;
    window->TellPlace(); // also when the window manager has put borders around it, of which SDL says nothing
    switch (change.event)
    {
    case SDL_WINDOWEVENT_ENTER:
    case SDL_WINDOWEVENT_LEAVE:
    {
        Event event;
        event.window = &window->GetWindow();
        event.location = window->GetWindow().GetMouseLocation();
        event.modifierFlags = m_ModifierFlags;
        event.type = kMouseEntered;
        if (change.event == SDL_WINDOWEVENT_LEAVE)
        {
            event.type = kMouseMoved; // to SDL, the mouse that has left rests on the border
            Send(event);
            event.type = kMouseExited;
        }
        return Send(event);
    }
    case SDL_WINDOWEVENT_SIZE_CHANGED:
        return window->TellSize();
    case SDL_WINDOWEVENT_EXPOSED:
        return window->OnChange(WindowChange::Exposed);
    case SDL_WINDOWEVENT_CLOSE:
        return window->OnChange(WindowChange::CloseRequested);
    case SDL_WINDOWEVENT_FOCUS_GAINED:
        ForgetScreens(); // the user may have moved the dock meanwhile, of which SDL says nothing
        TellLostReleases(SDL_GetWindowFromID(change.windowID));
        return window->OnChange(WindowChange::FocusWon);
    case SDL_WINDOWEVENT_FOCUS_LOST:
        return window->OnChange(WindowChange::FocusLost);
    case SDL_WINDOWEVENT_MINIMIZED:
        return window->OnChange(WindowChange::Miniaturized);
    case SDL_WINDOWEVENT_RESTORED:
        window->ComeBack();
        return window->OnChange(WindowChange::Deminiaturized);
    }
}

// --- Screens and windows ---

static Host::Screen DescribeScreen(int index)
{
    using namespace Host;
    Screen screen;
    const char* name = SDL_GetDisplayName(index);
    screen.name = name ? name : "";
    SDL_Rect rect = {};
    SDL_GetDisplayBounds(index, &rect);
    screen.frame = FromSdl(rect);
    SDL_GetDisplayUsableBounds(index, &rect);
    screen.visibleFrame = FromSdl(rect);

    SDL_DisplayMode mode;
    if (SDL_GetCurrentDisplayMode(index, &mode) == 0 && mode.refresh_rate > 0)
        screen.refreshPeriod = {1, mode.refresh_rate};
    for (int i = 0, count = SDL_GetNumDisplayModes(index); i < count; ++i)
        if (SDL_GetDisplayMode(index, i, &mode) == 0 && SDL_BITSPERPIXEL(mode.format) >= 24)
            screen.modes.push_back({mode.w, mode.h});

    constexpr double kMillimetresPerInch = 25.4;
    float dotsPerInch = 0;
    if (SDL_GetDisplayDPI(index, nullptr, &dotsPerInch, nullptr) == 0 && dotsPerInch > 0)
        screen.width = screen.frame.width / dotsPerInch * kMillimetresPerInch;
    return screen;
}

const std::vector<Host::Screen>& Host::SdlDesktop::GetScreens()
{
    if (!m_Screens.empty())
        return m_Screens;
    for (int i = 0, count = SDL_GetNumVideoDisplays(); i < count; ++i)
    {
        Screen screen = DescribeScreen(i);
        // SDL renumbers the displays when one is gone. Their names stay, though two may have the same.
        screen.id = std::max(uint32_t(std::hash<std::string>()(screen.name)), 1U);
        const auto hasSameID = [&](const Screen& other) { return other.id == screen.id; };
        while (std::any_of(m_Screens.begin(), m_Screens.end(), hasSameID))
            ++screen.id;
        m_Screens.push_back(std::move(screen));
    }
    return m_Screens;
}

std::unique_ptr<Host::NativeWindow> Host::SdlDesktop::MakeWindow(Window& window, const Rect& contentRect,
                                                                 uint32_t style,
                                                                 std::function<void(WindowChange)> onChange)
{
    return std::make_unique<SdlWindow>(window, contentRect, style, std::move(onChange));
}

bool Host::SdlDesktop::ShowMessage(const char* header, const char* message)
{
    return HasWindowManager() && SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_INFORMATION, header, message, nullptr) == 0;
}

void Host::SdlDesktop::SetDisplaySleepAllowed(bool isAllowed)
{
    isAllowed ? SDL_EnableScreenSaver() : SDL_DisableScreenSaver();
}

// --- Mouse and keyboard ---

Host::Point Host::SdlDesktop::GetMouseLocation() const
{
    if (m_CapturedAt)
        return *m_CapturedAt;
    int x, y;
    // If something other than a mouse moves the pointer (a remote desktop, say), only the window below it knows the
    // place.
    if (SDL_Window* window = SDL_GetRelativeMouseMode() ? nullptr : SDL_GetMouseFocus())
    {
        int left, top;
        SDL_GetWindowPosition(window, &left, &top);
        const SDL_Point inWindow = m_Mouse.GetLocation(window);
        return FromSdl(left + inWindow.x, top + inWindow.y);
    }
    SDL_GetGlobalMouseState(&x, &y);
    return FromSdl(x, y);
}

void Host::SdlDesktop::WarpMouse(Point location)
{
    const SDL_Rect pixel = ToSdl({location.x, location.y, 1, 1});
    SDL_WarpMouseGlobal(pixel.x, pixel.y);
    m_Mouse.OnWarp();
    if (m_CapturedAt)
        m_CapturedAt = location;
}

void Host::SdlDesktop::SetMouseCaptured(bool isCaptured)
{
    if (isCaptured && !m_CapturedAt)
        m_CapturedAt = GetMouseLocation();
    else if (!isCaptured && m_CapturedAt)
    {
        // Until the mouse is free, this only tells SDL where the cursor has to appear then.
        SDL_Window* const window = SDL_GetMouseFocus();
        const SDL_Rect pixel = ToSdl({m_CapturedAt->x, m_CapturedAt->y, 1, 1});
        int x = 0, y = 0;
        SDL_GetWindowPosition(window, &x, &y);
        SDL_WarpMouseInWindow(window, pixel.x - x, pixel.y - y);
        m_CapturedAt.reset();
    }
    SDL_SetRelativeMouseMode(SDL_bool(isCaptured));
}

void Host::SdlDesktop::SetCursorVisible(bool isVisible)
{
    SDL_ShowCursor(isVisible ? SDL_ENABLE : SDL_DISABLE);
}

void Host::SdlDesktop::SetCursor(const Cursor* cursor)
{
    SDL_SetCursor(cursor ? static_cast<const SdlCursor*>(cursor)->cursor : SDL_GetDefaultCursor());
}

std::unique_ptr<Host::Cursor> Host::SdlDesktop::MakeCursor(const CursorImage& image)
{
    return std::make_unique<SdlCursor>(image);
}

uint32_t Host::SdlDesktop::GetMouseButtons() const
{
    const uint32_t held = SDL_GetGlobalMouseState(nullptr, nullptr);
    return uint32_t((held & SDL_BUTTON_LMASK) != 0) | uint32_t((held & SDL_BUTTON_RMASK) != 0) << 1 |
           uint32_t((held & SDL_BUTTON_MMASK) != 0) << 2;
}

uint32_t Host::SdlDesktop::GetModifierFlags() const
{
    return Host::GetModifierFlags(SDL_GetModState());
}

bool Host::SdlDesktop::IsKeyDown(uint16_t keyCode) const
{
    return SDL_GetKeyboardState(nullptr)[GetScancode(keyCode)] != 0;
}

bool Host::SdlDesktop::HasKeyboard() const
{
    return SDL_GetKeyboardFocus();
}

void Host::SdlDesktop::SetComposedTextLocation(Point location)
{
    SDL_Window* window = SDL_GetKeyboardFocus();
    if (!window)
        return;
    SDL_Rect rect = ToSdl({location.x, location.y, 0, 0});
    int x, y;
    SDL_GetWindowPosition(window, &x, &y);
    rect.x -= x;
    rect.y -= y;
    SDL_SetTextInputRect(&rect);
}

void Host::SdlDesktop::SetInputMethodsEnabled(bool isEnabled)
{
    isEnabled ? SDL_StartTextInput() : SDL_StopTextInput();
}

std::string Host::SdlDesktop::GetKeyboardLayout() const
{
    return GetX11KeyboardLayout();
}

char16_t Host::SdlDesktop::GetKeyCharacter(uint16_t keyCode) const
{
    const SDL_Keycode key = SDL_GetKeyFromScancode(GetScancode(keyCode));
    return key & SDLK_SCANCODE_MASK ? 0 : char16_t(key);
}

// --- Clipboard ---

std::string Host::SdlDesktop::GetClipboardText() const
{
    char* text = SDL_GetClipboardText();
    const std::string copy = text ? text : "";
    SDL_free(text);
    return copy.empty() ? GetLongX11ClipboardText() : copy;
}

void Host::SdlDesktop::SetClipboardText(const std::string& text)
{
    constexpr size_t kLongest = 15 << 20; // a longer one would cut the connection to the display server
    if (text.size() <= kLongest)
        SDL_SetClipboardText(text.c_str());
    else
        fprintf(stderr, "Nothing was copied: %zu MB are too much for the clipboard\n", text.size() >> 20);
}
