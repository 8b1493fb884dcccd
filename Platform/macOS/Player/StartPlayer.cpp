#include "Platform/macOS/Player/StartPlayer.h"

#include "Host/Desktop.h"
#include "Host/Exit.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Platform/macOS/InputSystemProvider.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Input/HIDInput.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/TrenoxFunctions.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/Player/AsyncOperation.h"
#include "Runtime/Player/DataFolder.h"
#include "Runtime/Player/EngineScope.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/PlayerQuit.h"
#include "Runtime/Player/PlayerStartup.h"
#include "Runtime/Player/ScreenPreferences.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/SplashScreen.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Screens/ScreenManager.h"

#include <optional>
#include <utility>

static constexpr char kInstallAgain[] = "The game may be damaged: installing it again may help.";

/// A player who has started the game with a click doesn't see its log: a message tells the same, with what may help.
static void ExitUnless(bool succeeded, const char* message, const char* advice = "")
{
    if (succeeded)
        return;
    PrintfConsole("%s", message);
    if (!IsAutomated())
        Host::Desktop::Get().ShowMessage((GetApplicationName() + " cannot start").c_str(),
                                         core::Format("%s\n%s", message, advice).c_str());
    Host::Exit(1);
}

static void LoadScriptingRuntime(core::string_ref dataFolder, core::string_ref contentsFolder, int argumentCount,
                                 const char* const* arguments)
{
    ExitUnless(LoadTrenoxAPI(AppendPathName(contentsFolder, "Frameworks/GameAssembly.dylib")), "Failed to load trenox",
               kInstallAgain);
    const core::string runtimeFolder = AppendPathName(dataFolder, "trenox_data");
    InitializeScriptingRuntime(AppendPathName(runtimeFolder, "etc"), runtimeFolder, argumentCount, arguments);
}

/// Returns nothing without the option, or without a number behind it.
static std::optional<int32_t> GetNumberArgument(const char* option)
{
    const core::string value = GetCommandLineArgumentValue(option);
    return value.empty() ? std::nullopt : std::optional(core::StringToInt(value));
}

static void ReadDisplayOption()
{
    const std::optional<int32_t> number = GetNumberArgument("monitor");
    if (!number)
        return;
    g_ScreenStartupOverrides.display = *number - 1;
    PlayerPrefs::SetInt("QuarnSelectMonitor", *number - 1);
}

static void ReadScreenOptions()
{
    ScreenStartupOverrides& overrides = g_ScreenStartupOverrides;
    if (const std::optional<int32_t> isFullscreen = GetNumberArgument("screen-fullscreen"))
    {
        overrides.fullscreenMode = *isFullscreen == 1 ? kFullscreenWindow : kWindowed;
        overrides.hasFullscreenMode = true;
        PlayerPrefs::SetInt("Screenmanager Fullscreen mode", overrides.fullscreenMode);
    }

    constexpr int32_t kSmallestWidth = 300;
    constexpr int32_t kSmallestHeight = 200;
    const int32_t width = GetNumberArgument("screen-width").value_or(0);
    const int32_t height = GetNumberArgument("screen-height").value_or(0);
    if (width >= kSmallestWidth && height >= kSmallestHeight)
    {
        overrides.width = width;
        overrides.height = height;
        overrides.hasResolution = true;
        PlayerPrefs::SetInt("Screenmanager Resolution Width", width);
        PlayerPrefs::SetInt("Screenmanager Resolution Height", height);
    }

    const core::string quality = GetCommandLineArgumentValue("screen-quality");
    if (!quality.empty())
        overrides.qualityLevel = GetPlayerSettings().GetQualitySettingsIndex(quality);
}

void PlayerStartEngine(int argumentCount, const char* const* arguments)
{
    const core::string dataFolder = GetDataFolder();
    ExitUnless(!dataFolder.empty(), "Failed to locate data folder\n");
    const core::string contentsFolder = AppendPathName(GetApplicationPath(), "Contents");
    LoadScriptingRuntime(dataFolder, contentsFolder, argumentCount, arguments);
    ReadDisplayOption();
    ExitUnless(PlayerInitEngineNoGraphics(dataFolder, contentsFolder), "Failed to initialize engine\n", kInstallAgain);
    UpdateDisplayList();
    if (GetPlayerSettings().UsesInputManager())
        InitLegacyInput();
}

// --- The first scene ---

static AsyncOperation* s_FirstSceneOperation; // it loads behind the splash screen

static void ForgetFirstSceneOperation()
{
    if (AsyncOperation* operation = std::exchange(s_FirstSceneOperation, nullptr))
        operation->Release();
}

static void StartFirstScene(bool batchMode)
{
    if (!batchMode && GetPlayerSettings().splashScreen.GetShowSplashScreen())
    {
        s_FirstSceneOperation = PlayerStartFirstScene(true);
        if (!s_FirstSceneOperation)
            return;                                                                // somebody else begins the game
        GlobalCallbacks::Get().playerCleanup.Register(&ForgetFirstSceneOperation); // the player may end before
        s_FirstSceneOperation->SetAllowSceneActivation(false);
        return BeginSplashScreen(false);
    }
    CancelSplashScreen();
    PlayerStartFirstScene(false);
    SendInitialPauseAndFocus();
}

static void ShowSplashScreenFrame()
{
    constexpr int32_t kNoCopy = -1;
    GfxDevice& device = *GetGfxDevice();
    DrawSplashScreen(true);
    device.PresentFrameWithParam(kNoCopy);
    device.PutAllGeometryJobFences();
    SetFrameAwaitingPresent(false);
}

bool UpdateFirstScene()
{
    if (!s_FirstSceneOperation)
        return true;
    GetPreloadManager().UpdatePreloading();
    if (!IsSplashScreenFadingOrDone())
    {
        ShowSplashScreenFrame();
        return false;
    }
    s_FirstSceneOperation->SetAllowSceneActivation(true);
    GetPreloadManager().WaitForAllOfThisFrame();
    ForgetFirstSceneOperation();
    SendInitialPauseAndFocus();
    return true;
}

// --- Screen and graphics ---

void PlayerInitScreenAndGraphics(bool batchMode)
{
    if (GetPlayerSettings().UsesInputManager())
        StartHIDInput();
    if (GetPlayerSettings().UsesInputSystemPackage())
        StartInputSystemProvider();
    if (!batchMode)
        ReadScreenOptions();
    ExitUnless(PlayerInitEngineGraphics(), "Failed to initialize engine graphics\n",
               "The graphics driver may be missing or too old, or the game damaged.");
    RecreateScriptDisplayList();
    if (batchMode)
    {
        ApplyBatchModeScreenSettings();
    }
    else
    {
        if (const std::optional<int32_t> isReady = GetNumberArgument("screen-retina-ready"))
            PlayerPrefs::SetInt("Screenmanager Is Retina Ready", *isReady);
        ExitUnless(ReadScreenPreferences(g_ScreenStartupOverrides), "Quarn could not switch resolutions\n");
        GetScreenManager().GetLowerResBlitTexture();
    }
    ExitUnless(PlayerHasFirstScene(), "Failed to load the first scene\n", kInstallAgain);
    StartFirstScene(batchMode);
}

void PlayerQuitAndExit()
{
    const int32_t exitCode = GetInputManager().GetExitCode(); // the clean-up forgets it
    if (!PlayerCleanup(false))
        return;
    DestroyMasterGraphicsContext();
    EngineShutdownScopeEnd();
    Host::Exit(exitCode);
}
