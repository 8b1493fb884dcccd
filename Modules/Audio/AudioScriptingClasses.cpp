/*
 * Looks up by name the script classes and methods that the audio code uses and stores them in the
 * fields of AudioScriptingClasses. Two helpers supply the assembly and a default namespace, and
 * Find calls one of them for each field.
 */
#include "Modules/Audio/AudioScriptingClasses.h"

// The default namespace here is the root one, whereas FindAudioClass defaults to the Audio one
// below it. Anything that lives elsewhere must name its namespace.
static ScriptingMethodPtr FindAudioMethod(const char* className, const char* method,
                                          const char* nameSpace = "QuarnEngine")
{
    return FindScriptingMethodOrError("QuarnEngine.AudioModule.dll", nameSpace, className, method);
}

static ScriptingClassPtr FindAudioClass(const char* name, const char* nameSpace = "QuarnEngine.Audio")
{
    return FindScriptingClassOrError("QuarnEngine.AudioModule.dll", nameSpace, name);
}

// The names are plain strings, so renaming something on the script side shows up only when this
// runs, not when it is compiled.
void AudioScriptingClasses::Find()
{
    AudioClipPlayable = FindAudioClass("AudioClipPlayable");
    AudioMixerPlayable = FindAudioClass("AudioMixerPlayable");
    AudioPlayableOutput = FindAudioClass("AudioPlayableOutput");
    WebCamDevice = FindAudioClass("WebCamDevice", "QuarnEngine");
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
