#pragma once

#include "Host/Window.h"

class ScreenManagerOSXStandalone;

/// The game's window.
class PlayerWindow final : public Host::Window
{
public:
    using Window::Window;

    /// Frees the cursor while the user drags the title bar.
    void SendEvent(const Host::Event& event) override;

private:
    bool m_IsPossiblyDragging = false;
};

/// Tells the player what the user does with its window.
class PlayerWindowDelegate final : public Host::WindowDelegate
{
public:
    PlayerWindowDelegate(ScreenManagerOSXStandalone& screenManager, PlayerWindow& window)
        : m_ScreenManager(screenManager), m_Window(window)
    {
    }

    bool IsEnteringFullscreen() const { return m_IsEnteringFullscreen; }
    bool IsExitingFullscreen() const { return m_IsExitingFullscreen; }

    /// Leaves full screen if need be. The window keeps its middle; `size` is that of its content.
    void ExitFullscreen(Host::Size size);

    void CloseRequested() override;
    void DidMove() override;
    void DidChangeScreen() override;
    void DidBecomeKey() override;
    void DidMiniaturize() override;
    void DidDeminiaturize() override;
    void WillEnterFullScreen() override;
    void DidEnterFullScreen() override;
    void WillExitFullScreen() override;
    Host::Size WillResize(Host::Size proposed) override;
    void DidExitFullScreen() override;

private:
    void Resize(Host::Size size);

    ScreenManagerOSXStandalone& m_ScreenManager;
    PlayerWindow& m_Window;
    std::optional<Host::Size> m_SizeOnExit;
    bool m_IsEnteringFullscreen = false;
    bool m_IsExitingFullscreen = false;
};

/// Whether the player settings let users resize the window.
bool IsWindowResizable();
