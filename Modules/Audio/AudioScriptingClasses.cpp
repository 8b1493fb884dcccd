#include "Modules/Audio/AudioScriptingClasses.h"

static ScriptingMethodPtr FindAudioMethod(const char* className, const char* method)
{
    return FindScriptingMethodOrError("QuarnEngine.AudioModule.dll", "QuarnEngine", className, method);
}

void AudioScriptingClasses::Find()
{
    AudioClip_InvokePCMReaderCallback_Internal = FindAudioMethod("AudioClip", "InvokePCMReaderCallback_Internal");
    AudioClip_InvokePCMSetPositionCallback_Internal =
        FindAudioMethod("AudioClip", "InvokePCMSetPositionCallback_Internal");
    AudioSettings_InvokeOnAudioConfigurationChanged =
        FindAudioMethod("AudioSettings", "InvokeOnAudioConfigurationChanged");
    AudioSettings_InvokeOnAudioSystemShuttingDown = FindAudioMethod("AudioSettings", "InvokeOnAudioSystemShuttingDown");
    AudioSettings_InvokeOnAudioSystemStartedUp = FindAudioMethod("AudioSettings", "InvokeOnAudioSystemStartedUp");
}
