/*
 * Declares the table of script handles that the audio code calls into, and the accessor that reads
 * the shared copy of it.
 */
#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes and methods of scripts that the audio module uses.
struct AudioScriptingClasses
{
    // Fills the fields below; a field added there needs its own lookup in Find.
    void Find();

    ScriptingClassPtr AudioClipPlayable;
    ScriptingClassPtr AudioMixerPlayable;
    ScriptingClassPtr AudioPlayableOutput;
    ScriptingClassPtr WebCamDevice;
    // Method fields are named after the script class and its method, joined by an underscore.
    ScriptingMethodPtr AudioClip_InvokePCMReaderCallback_Internal;
    ScriptingMethodPtr AudioClip_InvokePCMSetPositionCallback_Internal;
    ScriptingMethodPtr AudioSettings_InvokeOnAudioConfigurationChanged;
    ScriptingMethodPtr AudioSettings_InvokeOnAudioSystemShuttingDown;
    ScriptingMethodPtr AudioSettings_InvokeOnAudioSystemStartedUp;
    ScriptingMethodPtr AudioSampleProvider_InvokeSampleFramesAvailable;
    ScriptingMethodPtr AudioSampleProvider_InvokeSampleFramesOverflow;
};

inline const AudioScriptingClasses& GetAudioModuleScriptingClasses()
{
    return ScriptingClassTable<AudioScriptingClasses>::Get();
}
