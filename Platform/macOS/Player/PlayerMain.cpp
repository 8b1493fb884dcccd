#include "Platform/macOS/Player/PlayerMain.h"

#include "Host/CrashReporter.h"
#include "Host/Preferences.h"
#include "Platform/macOS/Player/BatchModePlayerApplication.h"
#include "Platform/macOS/Player/PlayerApplication.h"
#include "Platform/macOS/Player/StartPlayer.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Allocator/NativeLeakDetection.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/GfxDevice/ChosenRenderer.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/DataFolder.h"
#include "Runtime/Player/EngineScope.h"
#include "Runtime/Player/PlayerLogSetup.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <csignal>
#include <cstdlib>
#include <unistd.h>

static void ReadBootConfig(int argumentCount, const char** arguments)
{
    const char* const* options = arguments + 1;
    const size_t optionCount = argumentCount > 0 ? argumentCount - 1 : 0;
    if (LoadBootConfig(options, optionCount, "%s/%s", GetDataFolder().c_str(), "boot.config"))
        return;
    LogWarning("no boot config - using default values");
    BootConfig::GetGlobalData()->AddCommandLineArgs(options, optionCount);
}

static void ApplyAutomationCommandLine()
{
    if (HasCommandLineArgument("automation-web"))
        PlayerPrefs::SetString("automation.fake-web-address", GetCommandLineArgumentValue("automation-web"));
}

int PlayerMain(int argumentCount, const char** arguments)
{
    GetTimeSinceStartup(); // counts from now on
    Host::CrashReporter::CatchCrashes();
    signal(SIGPIPE, SIG_IGN); // the game goes on when nobody reads its output any more
    RaiseOpenFileLimit();
    InitCommandLineFlags(argumentCount, arguments);
    EngineStartupScopeBegin();
    if (chdir(GetApplicationFolder().c_str()) != 0)
        PrintfConsole("Cannot use the application's folder as working directory\n");

    ReadBootConfig(argumentCount, arguments);
    GetMemoryManager().LateStaticInitialize();
    NativeLeakDetection::ApplyOption();
    Host::Preferences::GetStandard().RegisterDefaults({{"NSQuitAlwaysKeepsWindows", false}});
    ParseGraphicsCommandLine();
    SetupPlayerLogFile();
    PlayerPrefs::ReportProblem();
    ApplyAutomationCommandLine();

    const bool isBatchMode = IsBatchmode() || IsHeadless();
    if (!isBatchMode && IsNographics())
    {
        PrintfConsole("Bad command line arguments: -nographics requires -batchmode\n");
        exit(1);
    }
    if (IsHeadless())
        g_ForcedGfxDeviceType = kGfxDeviceNull;

    if (isBatchMode)
    {
        PlayerStartEngine(argumentCount, arguments);
        ChooseRenderer();
        PlayerInitScreenAndGraphics(true);
        BatchModePlayerApplication().StartPlayerLoop();
    }
    else
    {
        RunPlayerApplication(argumentCount, arguments);
    }
    EngineShutdownScopeEnd();
    return 0;
}
