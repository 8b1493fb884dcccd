/*
 * Carries what the user does with the game window to the screen manager, the input manager and the
 * application delegate. PlayerWindow sees each event first, to spot presses outside the content;
 * the window's delegate gets the notices of moves, focus and full screen. Leaving full screen
 * takes several steps: ExitFullscreen notes the wanted size and toggles, WillResize offers that
 * size on the way, and DidExitFullScreen applies it and reports the new mode.
 */
#include "Platform/macOS/PlayerWindow.h"

#include "Host/Application.h"
#include "Platform/macOS/Player/PlayerAppDelegate.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/DisplayList.h"

#include <cmath>
#include <utility>

bool IsWindowResizable()
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    return settings && settings->resizableWindow;
}

void PlayerWindow::SendEvent(const Host::Event& event)
{
    const Host::Size size = GetContentRect().GetSize();
    // The content's lower left corner is taken as the origin here, so a press on the title bar
    // falls outside this rectangle.
    const bool isOnContent = Host::Rect{0, 0, size.width, size.height}.Contains(event.location);
    if (event.type == Host::kLeftMouseDown && !isOnContent)
    {
        m_IsPossiblyDragging = true;
        GetScreenManager().SetCursorLockSuspended(true, kWindowIsBeingDragged);
    }
    else if (event.type == Host::kLeftMouseUp && std::exchange(m_IsPossiblyDragging, false))
    {
        // The exchange clears the flag as it reads it, so only a release that follows a press
        // outside the content lifts the suspension.
        GetScreenManager().SetCursorLockSuspended(false, kWindowIsBeingDragged);
    }
    Window::SendEvent(event);
}

// --- Delegate ---

void PlayerWindowDelegate::CloseRequested()
{
    // The window stays while scripts are asked, which may refuse.
    InputManager& input = GetInputManager();
    input.ResetInputAxes();
    input.RequestQuit(0);
}

void PlayerWindowDelegate::DidMove()
{
    m_ScreenManager.SaveWindowPlacement();
}

void PlayerWindowDelegate::DidChangeScreen()
{
    // Empty while the window is on no screen; the last known display then stays in force.
    const std::optional<Host::Screen> screen = m_Window.GetScreen();
    if (!screen)
        return;
    m_ScreenManager.OnWindowDisplayChanged(screen->id);
    UpdateDisplayList();
}

void PlayerWindowDelegate::DidBecomeKey()
{
    m_ScreenManager.UpdateHDRDisplaySupport();
    const Host::Size size = m_Window.GetContentRect().GetSize();
    // The mouse may already be over the content when the window gains focus, so its place is
    // checked here instead of waiting for an enter event.
    if (Host::Rect{0, 0, size.width, size.height}.Contains(m_Window.GetMouseLocation()))
        m_ScreenManager.SetCursorInsideWindow(true);
}

static void UpdateActiveState()
{
    if (PlayerAppDelegate* delegate = PlayerAppDelegate::Get())
        delegate->ActiveChanged();
}

void PlayerWindowDelegate::DidMiniaturize()
{
    UpdateActiveState();
}

void PlayerWindowDelegate::DidDeminiaturize()
{
    UpdateActiveState();
}

// --- Full screen ---

void PlayerWindowDelegate::WillEnterFullScreen()
{
    m_IsEnteringFullscreen = true;
    m_Window.SetResizable(true); // or it could not fill the screen
}

void PlayerWindowDelegate::DidEnterFullScreen()
{
    m_IsEnteringFullscreen = false;
    m_ScreenManager.SetTargetModeFromWindow(kMaximizedWindow);
}

void PlayerWindowDelegate::WillExitFullScreen()
{
    m_IsExitingFullscreen = true;
}

Host::Size PlayerWindowDelegate::WillResize(Host::Size proposed)
{
    // Outside an exit, or without a noted size, the proposal stands.
    return m_IsExitingFullscreen ? m_SizeOnExit.value_or(proposed) : proposed;
}

void PlayerWindowDelegate::DidExitFullScreen()
{
    if (Host::Application* application = Host::Application::Get())
        application->presentationOptions = 0;
    m_IsExitingFullscreen = false;
    if (!IsWindowResizable())
        m_Window.SetResizable(false);
    // Taking the size also clears it, so a later exit that the user starts does not bring back an
    // old one.
    if (const std::optional<Host::Size> size = std::exchange(m_SizeOnExit, std::nullopt))
        Resize(*size);
    m_ScreenManager.SetTargetModeFromWindow(kWindowed);
}

void PlayerWindowDelegate::ExitFullscreen(Host::Size size)
{
    if (!m_Window.IsFullScreen())
        return Resize(size);
    // Has to be noted before the toggle, since WillResize and DidExitFullScreen read it once the
    // exit is under way.
    m_SizeOnExit = size;
    m_Window.ToggleFullScreen();
}

void PlayerWindowDelegate::Resize(Host::Size size)
{
    const Host::Rect old = m_Window.GetContentRect(), frame = m_Window.GetFrame();
    // Half of the growth goes below the old content and half above: y 100 and height 400 grown to
    // 600 give y 0.
    double y = std::floor(old.y - (size.height - old.height) * 0.5);
    if (const std::optional<Host::Screen> screen = m_Window.GetScreen()) // the title stays within reach
    {
        const double titleHeight = frame.y + frame.height - old.y - old.height;
        const Host::Rect& visible = screen->visibleFrame;
        // With a title of 28, a visible top of 900 and a height of 600, y can be at most 272. A
        // lower y is left as it is.
        y = std::min(y, visible.y + visible.height - titleHeight - size.height);
    }
    m_Window.SetContentRect({std::floor(old.x - (size.width - old.width) * 0.5), y, size.width, size.height});
}
