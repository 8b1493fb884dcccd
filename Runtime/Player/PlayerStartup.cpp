/*
 * Brings the engine up in two stages and then begins the first scene. The first stage sets the
 * data folder, mounts the data and loads the settings; the second starts the graphics and loads
 * the other global managers from the same file. Both give up at the first failed step, since later
 * steps build on earlier ones. The first scene comes from the build's level file or, when the
 * build names none, from scripts, and a startup scene stands in until then.
 */
#include "Runtime/Player/PlayerStartup.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/XRStartupInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/DebuggerWait.h"
#include "Runtime/Player/GlobalManagers.h"
#include "Runtime/Player/InitializeEngine.h"
#include "Runtime/Player/Loading/LoadSceneOperation.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeInitializeOnLoadManagerInitializer.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Shaders/TimeShaderParameters.h"

static void RegisterBuiltinResourceFiles(core::string_ref contentsFolder)
{
    PersistentManager& files = *GetPersistentManager();
    files.SetPathRemap("library/quarn default resources",
                       AppendPathName(contentsFolder, "Resources/quarn default resources"));
    // Relative, unlike the path above: it resolves against the data folder, which has to be the
    // current directory by then.
    files.SetPathRemap("resources/quarn_builtin_extra", "Resources/quarn_builtin_extra");
}

bool PlayerInitEngineNoGraphics(core::string_ref dataFolder, core::string_ref contentsFolder)
{
    WaitForNativeDebugger();
    GetFileSystem()->SetCurrentDirectory(dataFolder);
    // Must come before the remapping below, which uses the persistent manager without a null
    // check.
    CreatePersistentManager();
    RegisterBuiltinResourceFiles(contentsFolder);
    InitializeEngine();
    if (!RuntimeInitializeOnLoadManagerInitializer::AreScriptingAssembliesKnown())
        return false;

    // Mounted before the managers file is looked up and read, so that both go through the mounted
    // data.
    GetFileSystem()->MountPlayerData(dataFolder, AppendPathName(dataFolder, "data.quarn3d"));
    const core::string managersFile = AppendPathName(dataFolder, "globalgamemanagers");
    if (!IsFileCreated(managersFile))
    {
        PrintfConsole("No GlobalGameManagers file was found at %s, quitting player!\n",
                      core::string(dataFolder).c_str());
        return false;
    }
    // The loaders and the graphics check report by string: an empty one means success, anything
    // else is the reason to print.
    const core::string error = LoadGlobalManagerSettings("globalgamemanagers");
    if (!error.empty())
    {
        PrintfConsole("PlayerInitEngineNoGraphics settings: %s\n", error.c_str());
        return false;
    }
    // Sent only after the settings are in, so listeners can read them. The graphics are not up yet
    // at this point.
    GlobalCallbacks::Get().globalManagersLoaded.Invoke();
    return true;
}

bool PlayerInitEngineGraphics()
{
    if (!InitializeEngineGraphics())
    {
        PrintfConsole("PlayerInitEngineGraphics: InitializeEngineGraphics failed\n");
        return false;
    }
    // The capabilities can be judged only once the graphics have started, and the managers are not
    // loaded for a GPU that fails here.
    core::string error = CheckGraphicsRequirements(GetGraphicsCaps());
    if (!error.empty())
    {
        PrintfConsole("PlayerInitEngineGraphics: GPU not supported; %s\n", error.c_str());
        return false;
    }
    WaitForManagedDebugger();
    error = LoadGlobalManagers("globalgamemanagers", "globalgamemanagers.assets");
    if (!error.empty())
    {
        PrintfConsole("PlayerInitEngineGraphics: %s\n", error.c_str());
        return false;
    }
    SetTimeShaderParameters(-1);
    // In linear colour space the device has to convert to sRGB when it writes; in gamma space the
    // colours are written as they are.
    GetGfxDevice()->SetSRGBWrite(GetActiveColorSpace() == kLinearColorSpace);
    GlobalCallbacks::Get().engineGraphicsInitialized.Invoke();
    return true;
}

static constexpr char kFirstSceneFile[] = "level0";

bool PlayerHasFirstScene()
{
    core::string path;
    // A build without a scene has no file to miss, so the answer is true, and PlayerLoadFirstScene
    // leaves the choice to scripts.
    return !GetBuildSettings().GetFirstScenePath(path) || GetPersistentManager()->OpenFile(kFirstSceneFile);
}

AsyncOperation* PlayerStartFirstScene(bool async)
{
    // Made before the callback and before scripts can run on it, so that there is an active scene
    // for game objects they create.
    GetSceneManager().CreateStartupScene();
    GlobalCallbacks::Get().firstSceneStarting.Invoke();
    XRStartupInterface* xrStartup = GetXRStartupInterface();
    if (!xrStartup || !xrStartup->HandlesSplashScreen())
        return PlayerLoadFirstScene(async);
    xrStartup->BeginSplashScreen();
    // Null also follows a load that was waited for, so the result alone does not tell the caller
    // that XR has taken over.
    return nullptr;
}

/// The build has no scene: scripts choose one.
static AsyncOperation* LetScriptsLoadFirstScene(bool async)
{
    ScriptingInvocation invocation(GetCoreScriptingClasses().SceneManager_LoadFirstScene_Internal);
    invocation.AddBoolean(async);
    const ScriptingObjectPtr wrapper = invocation.InvokeChecked();
    if (!async)
        return nullptr;
    // The scripts may return nothing, so the wrapper is tested before it is unpacked.
    AsyncOperation* operation = wrapper ? GetScriptingObjectData<AsyncOperation*>(wrapper) : nullptr;
    // The caller gets a reference of its own, just as from LoadScene on the other path, and must
    // release it.
    if (operation)
        operation->Retain();
    else
        LogError("First scene is required to be loaded asynchronously, but no AsyncOperation was returned.");
    return operation;
}

AsyncOperation* PlayerLoadFirstScene(bool async)
{
    // Done on both paths before a scene is loaded, so that game time begins with the first scene.
    GetTimeManager().ResetTime(true);
    core::string path;
    if (!GetBuildSettings().GetFirstScenePath(path))
        return LetScriptsLoadFirstScene(async);

    // The first scene has build index 0, which matches the 0 in both file names.
    const SceneBuildLocation location = {path, kFirstSceneFile, "sharedassets0.assets", 0};
    const SceneLoadParameters parameters = {.loadMode = kLoadSceneFirst};
    if (async)
        return GetSceneManager().LoadScene(location, parameters);
    GetSceneManager().LoadSceneImmediate(location, parameters);
    return nullptr;
}
