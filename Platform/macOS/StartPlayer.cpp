/*
 * Starts the engine in two stages and ends the process with code 1 as soon as a checked step
 * fails. PlayerStartEngine brings up scripting and then the engine without graphics;
 * PlayerInitScreenAndGraphics follows with graphics and the first scene. PlayerQuitAndExit cleans
 * up and leaves with the game's own exit code.
 */
#include "Platform/macOS/StartPlayer.h"

#include "Runtime/Core/PathName.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/TrenoxFunctions.h"
#include "Runtime/Player/DataFolder.h"
#include "Runtime/Player/EngineScope.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/PlayerQuit.h"
#include "Runtime/Player/PlayerStartup.h"

#include <cstdlib>

static void ExitUnless(bool succeeded, const char* message)
{
    if (succeeded)
        return;
    // The message is an argument and not the format, so a percent sign in it is printed as it
    // stands.
    PrintfConsole("%s", message);
    exit(1);
}

static void LoadScriptingRuntime(core::string_ref dataFolder, core::string_ref contentsFolder, int argumentCount,
                                 const char* const* arguments)
{
    ExitUnless(LoadTrenoxAPI(AppendPathName(contentsFolder, "Frameworks/GameAssembly.dylib")), "Failed to load trenox");
    // The runtime gets two folders: trenox_data inside the data folder, and etc inside that.
    const core::string runtimeFolder = AppendPathName(dataFolder, "trenox_data");
    InitializeScriptingRuntime(AppendPathName(runtimeFolder, "etc"), runtimeFolder, argumentCount, arguments);
}

void PlayerStartEngine(int argumentCount, const char* const* arguments)
{
    const core::string dataFolder = GetDataFolder();
    ExitUnless(!dataFolder.empty(), "Failed to locate data folder\n");
    const core::string contentsFolder = AppendPathName(GetApplicationPath(), "Contents");
    LoadScriptingRuntime(dataFolder, contentsFolder, argumentCount, arguments);
    ExitUnless(PlayerInitEngineNoGraphics(dataFolder, contentsFolder), "Failed to initialize engine\n");
}

void PlayerInitScreenAndGraphics(bool batchMode)
{
    ExitUnless(PlayerInitEngineGraphics(), "Failed to initialize engine graphics\n");
    PlayerStartFirstScene(false);
    SendInitialPauseAndFocus();
}

void PlayerQuitAndExit()
{
    const int32_t exitCode = GetInputManager().GetExitCode(); // the clean-up forgets it
    // When the clean-up returns false the process goes on running, so callers must expect this
    // function to return.
    if (!PlayerCleanup(false))
        return;
    EngineShutdownScopeEnd();
    exit(exitCode);
}
