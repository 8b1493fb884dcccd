#include "Modules/Audio/AudioScriptingClasses.h"

static ScriptingMethodPtr FindAudioMethod(const char* className, const char* method)
{
    return FindScriptingMethodOrError("QuarnEngine.AudioModule.dll", "QuarnEngine", className, method);
}

static ScriptingClassPtr FindPlayableClass(const char* name)
{
    return FindScriptingClassOrError("QuarnEngine.AudioModule.dll", "QuarnEngine.Audio", name);
}

void AudioScriptingClasses::Find()
{
    AudioClipPlayable = FindPlayableClass("AudioClipPlayable");
    AudioMixerPlayable = FindPlayableClass("AudioMixerPlayable");
    AudioPlayableOutput = FindPlayableClass("AudioPlayableOutput");
    AudioClip_InvokePCMReaderCallback_Internal = FindAudioMethod("AudioClip", "InvokePCMReaderCallback_Internal");
    AudioClip_InvokePCMSetPositionCallback_Internal =
        FindAudioMethod("AudioClip", "InvokePCMSetPositionCallback_Internal");
    AudioSettings_InvokeOnAudioConfigurationChanged =
        FindAudioMethod("AudioSettings", "InvokeOnAudioConfigurationChanged");
    AudioSettings_InvokeOnAudioSystemShuttingDown = FindAudioMethod("AudioSettings", "InvokeOnAudioSystemShuttingDown");
    AudioSettings_InvokeOnAudioSystemStartedUp = FindAudioMethod("AudioSettings", "InvokeOnAudioSystemStartedUp");
}
