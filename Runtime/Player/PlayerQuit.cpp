/*
 * Ends the player in two stages. ConfirmPlayerQuit asks scripts and, once the answer is yes,
 * announces the end and stops audio and loading. PlayerCleanup pauses the game, asks through it,
 * and then takes the engine down in a fixed order, or resumes the game after a no.
 */
#include "Runtime/Player/PlayerQuit.h"

#include "Runtime/Allocator/NativeLeakDetection.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Player/InitializeEngine.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Serialize/PersistentManager.h"

static MessageIdentifier kOnApplicationQuit("OnApplicationQuit", kMessageToScripts);

/// Only a clear no counts: a script that fails must not keep the player open.
static bool DoScriptsWantToQuit()
{
    ScriptingInvocation invocation(GetCoreScriptingClasses().Application_Internal_ApplicationWantsToQuit);
    ScriptingExceptionPtr exception = nullptr;
    // A missing method, a yes and an exception all mean yes. The exception is looked at last
    // because the call has to fill it in first.
    return !invocation.method || invocation.InvokeBoolean(&exception) || exception;
}

bool ConfirmPlayerQuit(bool force)
{
    // Without player settings there is nobody to ask.
    if (!HasManagerInContext(kPlayerSettings))
        return true;

    InputManager& input = GetInputManager();
    // Must be read before RequestQuit changes it. A request that is pending without ShouldQuit
    // means an unload; anything else is a final quit.
    const bool isFinal = !input.IsQuitRequested() || input.ShouldQuit();
    input.RequestQuit(0);
    const MonoManager* scripts = GetMonoManager();
    // With force, scripts are still asked, but their no has no effect.
    if (scripts && !scripts->IsDestroying() && !DoScriptsWantToQuit() && !force)
        input.CancelQuit();
    BroadcastMessageToAllGameObjects(kOnApplicationQuit, MessageArgument());
    if (!force && !input.IsQuitRequested() && !input.ShouldQuit()) // the message's receivers may have cancelled, too
        return false;

    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    // From here on the answer is settled, so scripts can act on it.
    ScriptingInvocation(isFinal ? classes.Application_Internal_ApplicationQuit
                                : classes.Application_Internal_ApplicationUnload)
        .InvokeChecked();
    if (AudioModuleInterface* audio = GetAudioModuleInterface())
        audio->PlayerQuits();
    GetScreenManager().SetShowCursor(true);
    GetScreenManager().SetCursorLockState(kCursorFree);
    GetScreenManager().SetCursorLockSuspended(true, kPlayerIsPaused);
    StopPreloadManagerIfExists();
    GlobalCallbacks::Get().quitConfirmed.Invoke();
    GetSceneManager().CancelPendingSceneLoads();
    return true;
}

bool PlayerCleanup(bool force)
{
    // Remembered because the pause below hides whether the game was running.
    const PlayerPauseState before = GetPlayerPauseState();
    SetPlayerPause(kPlayerPaused, false);
    if (!ConfirmPlayerQuit(force))
    {
        if (before != kPlayerPaused) // scripts that know of a pause would miss its end
            SetPlayerPause(kPlayerRunning, false);
        return false;
    }
    GlobalCallbacks::Get().playerCleanup.Invoke();
    DestroyPreloadManager();
    // Saves what is there before the engine goes down, in case that doesn't get to its end.
    PlayerPrefs::Sync();
    CleanupEngine();
    PlayerPrefs::Sync(); // what scripts have set in OnDisable and OnDestroy
    CleanupPersistentManager();
    // Scripts may have used these to the last. The preload manager comes back when it is asked for.
    ShutdownPlayerLoop();
    DestroyPreloadManager();
    CleanupScriptingRuntime();
    // Comes after the runtime is gone, so that what it still frees isn't counted as a leak.
    NativeLeakDetection::CheckForLeaks();
    DestroyJobSystem();
    return true;
}
