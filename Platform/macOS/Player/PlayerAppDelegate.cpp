#include "Platform/macOS/Player/PlayerAppDelegate.h"

#include "Host/Bundle.h"
#include "Host/Exit.h"
#include "Host/Paths.h"
#include "Host/Preferences.h"
#include "Platform/Metal/DisplayLinkPacing.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/InputSystemProvider.h"
#include "Platform/macOS/Player/StartPlayer.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/ChosenRenderer.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Input/GUIEventManager.h"
#include "Runtime/Input/HIDInput.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"

PlayerAppDelegate::PlayerAppDelegate(int argumentCount, const char* const* arguments)
    : m_ArgumentCount(argumentCount), m_Arguments(arguments)
{
    s_Instance = this;
}

// --- Start and end ---

static void RegisterDefaultPreferences()
{
    const Host::Bundle bundle(Host::GetBundlePath());
    if (auto defaults = Host::ReadPropertyList(bundle.GetResourcePath("DefaultPreferences.plist")))
        Host::Preferences::GetStandard().RegisterDefaults(std::move(*defaults));
}

void PlayerAppDelegate::SetupMenu()
{
    Host::Application& application = *Host::Application::Get();
    const std::string name = GetApplicationName().c_str();
    application.hideItem.title = "Hide " + name;
    application.quitItem.title = "Quit " + name;
    application.fullScreenItem.action = [this] { ToggleFullscreen(); };
}

void PlayerAppDelegate::DidFinishLaunching()
{
    LoadGraphicsDriverAhead();
    RegisterDefaultPreferences();
    Host::Application::Get()->isAccessory = HasCommandLineArgument("hideWindow");
    SetupMenu();
    Host::Desktop::Get().onMaySleep = &MaySystemSleep;
    PlayerStartEngine(m_ArgumentCount, m_Arguments);
    m_IsWaitingForGraphics = true;
    ChooseRenderer();
    ContinuePlayerSetup();
}

void PlayerAppDelegate::ContinuePlayerSetup()
{
    m_IsWaitingForGraphics = false;
    PlayerInitScreenAndGraphics(false);
    if (!m_LaunchURL.empty())
        GetPlayerSettings().SetAbsoluteURL(std::exchange(m_LaunchURL, {}).c_str());
    VisibilityChanged(true);
    m_DidStart = true;
    Host::Application::Get()->fullScreenItem.isEnabled = GetPlayerSettings().allowFullscreenSwitch;
    UpdateTimer();
}

bool PlayerAppDelegate::ShouldTerminate()
{
    if (!m_DidStart)
        Host::Exit(0);
    PlayerQuitAndExit();
    return false; // scripts refuse
}

void PlayerAppDelegate::OpenURL(const std::string& url)
{
    if (PlayerSettings* settings = GetPlayerSettingsPtr())
        settings->SetAbsoluteURL(url.c_str());
    else
        m_LaunchURL = url;
}

void PlayerAppDelegate::ToggleFullscreen()
{
    if (!m_DidStart || !GetPlayerSettings().allowFullscreenSwitch)
        return;
    ScreenManagerOSXStandalone& screenManager = *ScreenManagerOSXStandalone::Get();
    if (!screenManager.HasActivatedDisplay())
        screenManager.SetIsFullscreenImmediate(!screenManager.IsFullscreen());
}

// --- Frames ---

/// Whether the user is elsewhere, and the game doesn't go on without him. Scripts may change that at any time.
static bool IsLeftAlone()
{
    return !Host::Application::Get()->IsActive() && !ShouldRunInBackground();
}

void PlayerAppDelegate::UpdateTimer()
{
    constexpr double kBetweenLooks = 0.5; // while there is nothing to do but to wait for the user
    const bool isWaiting = GetPlayerPauseState() == kPlayerPaused || IsLeftAlone();
    const double seconds = isWaiting ? kBetweenLooks : 0;
    if (m_UpdateTimer && m_SecondsBetweenUpdates == seconds)
        return;
    m_SecondsBetweenUpdates = seconds;
    m_UpdateTimer = Host::RunLoop::GetMain().AddTimer(seconds, [this] { UpdatePlayer(); });
}

void PlayerAppDelegate::ActiveChanged()
{
    if (!m_DidStart)
        return;
    const bool isActive = Host::Application::Get()->IsActive();
    if (isActive)
    {
        ScreenManagerOSXStandalone::Get()->ApplyFullscreenPresentationOptions();
        SetPlayerPause(kPlayerRunning, true);
    }
    SetApplicationFocus(isActive);
    UpdateTimer();
}

void PlayerAppDelegate::VisibilityChanged(bool isVisible)
{
    // A display that does not show the window would keep a frame waiting for long, and the null device waits for none.
    // The player then keeps time by itself.
    GetGraphicsCaps().m_MaxVSyncCount = isVisible && GetGfxDeviceRendererType() != kGfxDeviceNull ? 1 : 0;
}

void PlayerAppDelegate::UpdatePlayer()
{
    // A window that must be drawn again asks for a frame, too, perhaps in the middle of one.
    if (!m_DidStart || m_IsUpdating)
        return;
    m_IsUpdating = true;
    ScreenManagerOSXStandalone& screenManager = *ScreenManagerOSXStandalone::Get();
    screenManager.ApplyPendingRequests();
    screenManager.UpdateSurfaces();
    if (UpdateFirstScene())
    {
        if (GetPlayerPauseState() == kPlayerPaused)
            GlobalCallbacks::Get().pausedTick.Invoke();
        else
            RunFrame();
    }
    if (GetInputManager().ShouldQuit()) // the window of a paused game may be closed, too
        PlayerQuitAndExit();
    UpdateTimer();
    m_IsUpdating = false;
}

void PlayerAppDelegate::RunFrame()
{
    if (IsLeftAlone() && GetPlayerPauseState() == kPlayerRunning)
        SetPlayerPause(kPlayerPaused, true); // scripts see one more frame
    WaitForShortestFrame();
    BeginPlayerLoopFrame();
    UpdateMouseDelta();
    UpdateMousePosition();
    if (Host::Application::Get()->IsActive())
        PollJoysticks();
    UpdateInputSystemDevices();
    PlayerLoop();
    ScreenManagerOSXStandalone& screenManager = *ScreenManagerOSXStandalone::Get();
    screenManager.UpdateCursorLock();
    screenManager.KeepLockedCursorInMiddle();
    screenManager.GetMainView()->UpdateInputMethods();
    if (GetFramePacingMode() != FramePacingMode::VSync || WaitForDisplayLink())
        GetTimeManager().NotifyFramePhase(FramePhase::LoopEnd);
}

// --- What the user does ---

void PlayerAppDelegate::DidSendEvent(const Host::Event& event)
{
    if (!m_DidStart && !m_IsWaitingForGraphics)
        return;
    if (event.type == Host::kScrollWheel && IsLeftAlone())
        return; // or all of it would come at once when the game goes on
    QueueInputSystemEvent(event);
    if (m_IsWaitingForGraphics)
        return UpdateKeyStates(event);
    const bool isKey = event.type == Host::kKeyDown || event.type == Host::kKeyUp;
    if (!isKey) // the view queues those itself, character by character: see UnicodeInputView
        GetGUIEventManager().QueueEvent(CreateInputEventFromEvent(event, nullptr, false));
    if (GetPlayerSettings().UsesInputManager())
        SendEventToInputManager(event);
}
