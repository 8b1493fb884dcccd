#pragma once

#include "Host/Application.h"

/// Starts the player once the application runs, and then drives it: a timer runs a frame in every pass of the main run
/// loop. Without the user's attention the player pauses, unless it may run in the background.
///
/// What the user does in the window comes by here, on its way to the input manager, the input-system package and the
/// immediate-mode GUI.
class PlayerAppDelegate final : public Host::ApplicationDelegate
{
public:
    /// Returns null without an application.
    static PlayerAppDelegate* Get() { return s_Instance; }

    PlayerAppDelegate(int argumentCount, const char* const* arguments);
    ~PlayerAppDelegate() override { s_Instance = nullptr; }

    void DidFinishLaunching() override;
    bool ShouldTerminate() override;
    void ActiveChanged() override;
    void VisibilityChanged(bool isVisible) override;

    /// Keeps the address that the player was asked to open, for scripts.
    void OpenURL(const std::string& url);
    void ToggleFullscreen();

    /// Runs a frame, or only a tick while the player is paused. Does nothing when called during a frame.
    void UpdatePlayer();
    void DidSendEvent(const Host::Event& event);

private:
    void SetupMenu();
    void ContinuePlayerSetup();
    void UpdateTimer();
    void RunFrame();

    static inline PlayerAppDelegate* s_Instance = nullptr;

    const int m_ArgumentCount;
    const char* const* const m_Arguments;
    std::string m_LaunchURL;             // until there are settings to take it
    bool m_IsWaitingForGraphics = false; // the engine runs, but not the game
    bool m_DidStart = false;
    bool m_IsUpdating = false;
    Host::RunLoop::Registration m_UpdateTimer;
    double m_SecondsBetweenUpdates = 0;
};
