#include "Modules/Audio/AudioScriptingClasses.h"

static ScriptingMethodPtr FindAudioMethod(const char* className, const char* method,
                                          const char* nameSpace = "QuarnEngine")
{
    return FindScriptingMethodOrError("QuarnEngine.AudioModule.dll", nameSpace, className, method);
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
    constexpr char kExperimental[] = "QuarnEngine.Experimental.Audio";
    AudioSampleProvider_InvokeSampleFramesAvailable =
        FindAudioMethod("AudioSampleProvider", "InvokeSampleFramesAvailable", kExperimental);
    AudioSampleProvider_InvokeSampleFramesOverflow =
        FindAudioMethod("AudioSampleProvider", "InvokeSampleFramesOverflow", kExperimental);
}
