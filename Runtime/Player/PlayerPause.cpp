/*
 * Keeps the pause state and the focus, and passes changes on. SetPlayerPause first sorts out
 * changes that don't apply, then adjusts audio, directors, time, cursor and input, and tells
 * scripts last. SetApplicationFocus works alike, with a state of its own. SendInitialPauseAndFocus
 * repeats both states to scripts without a change.
 */
#include "Runtime/Player/PlayerPause.h"

#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Screens/ScreenManager.h"

static MessageIdentifier kOnApplicationPause("OnApplicationPause", kMessageToScripts, "bool");
static MessageIdentifier kOnApplicationFocus("OnApplicationFocus", kMessageToScripts, "bool");

static PlayerPauseState s_PauseState = kPlayerRunning;
static bool s_IsFocused = true;

PlayerPauseState GetPlayerPauseState()
{
    return s_PauseState;
}

void SetPlayerPause(PlayerPauseState state, bool notify)
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    // The device is asked first and can refuse any change.
    if (vrDevice && !vrDevice->AllowsPauseChange(s_PauseState, state))
        return;
    // A real pause outranks a lost focus: going from 2 to 1 is ignored, while 1 to 2 goes through.
    if (state == s_PauseState || (state == kPlayerPausedByFocusLoss && s_PauseState == kPlayerPaused))
        return;
    // The state stays as it was, so the same call can still take effect later.
    if (!GetBuildSettingsPtr())
        return;

    if (AudioModuleInterface* audio = GetAudioModuleInterface())
        audio->SetPaused(state != kPlayerRunning);
    GetDirectorManager().SetPaused(state != kPlayerRunning);
    GetTimeManager().ResetDeltaAfterPause();
    // Pause and focus are separate reasons to suspend the lock; each call here touches only its
    // own.
    GetScreenManager().SetCursorLockSuspended(state != kPlayerRunning, kPlayerIsPaused);
    if (state == kPlayerRunning)
        ResetLegacyInputState();
    // Set before scripts are told, so that they read the new state when they ask.
    s_PauseState = state;
    if (state == kPlayerPausedByFocusLoss)
        return;
    const bool isPaused = state == kPlayerPaused;
    if (notify)
    {
        GlobalCallbacks::Get().pauseChanged.Invoke(isPaused);
        BroadcastMessageToAllGameObjects(kOnApplicationPause, MessageArgument(isPaused));
    }
}

void SetApplicationFocus(bool focused, bool force)
{
    // Comes before the early return: the cursor follows the focus even when scripts hear nothing.
    if (ScreenManager* screen = GetScreenManagerPtr())
        screen->SetCursorLockSuspended(!focused, kApplicationHasNoFocus);
    if (!GetBuildSettingsPtr() || (focused == s_IsFocused && !force))
        return;
    s_IsFocused = focused;
    if (!focused)
        ResetLegacyInputState();
    // The static event of the application comes first, then the message to each game object.
    ScriptingInvocation invocation(GetCoreScriptingClasses().Application_InvokeFocusChanged);
    invocation.AddBoolean(focused);
    invocation.InvokeChecked();
    BroadcastMessageToAllGameObjects(kOnApplicationFocus, MessageArgument(focused));
}

bool IsApplicationFocused()
{
    return s_IsFocused;
}

void SendInitialPauseAndFocus()
{
    // A pause for lost focus is reported as not paused. The focus needs force, since it is set to
    // its own value.
    BroadcastMessageToAllGameObjects(kOnApplicationPause, MessageArgument(s_PauseState == kPlayerPaused));
    SetApplicationFocus(s_IsFocused, true);
}

bool ShouldRunInBackground()
{
    // Without player settings the answer is no, even if a VR device would say yes.
    if (!GetPlayerSettingsPtr())
        return false;
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    XRSettingsInterface* xrSettings = GetXRSettingsInterface();
    return (vrDevice && vrDevice->ShouldRunInBackground()) || (xrSettings && xrSettings->ShouldRunInBackground()) ||
           GetRunInBackground();
}

bool GetRunInBackground()
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    return settings && settings->runInBackground;
}

void SetRunInBackground(bool value)
{
    PlayerSettings& settings = GetPlayerSettings();
    // Only a real change is reported.
    if (settings.runInBackground != value)
    {
        settings.runInBackground = value;
        ReportObjectChanged(&settings);
    }
    // Ends either kind of pause at once, even if the value was set before. Turning it off doesn't
    // pause the game.
    if (value)
        SetPlayerPause(kPlayerRunning, true);
}
