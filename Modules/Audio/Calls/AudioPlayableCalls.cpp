/*
 * Lets scripts build and control the audio parts of a playable graph: clip playables, mixer
 * playables and audio outputs. The create functions make the object inside the graph and give the
 * script a handle to it. The later calls for clips and outputs are bound directly to the methods
 * of those classes, so a script creates first and then adjusts through the handle.
 */
#include "Modules/Audio/AudioScriptingClasses.h"
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Playables/AudioClipPlayable.h"
#include "Modules/Audio/Playables/AudioPlayableOutput.h"
#include "Runtime/Director/PlayableArguments.h"

// Both prefixes end with the separator, so a method name follows directly when the literals are
// joined.
#define CLIP "QuarnEngine.Audio.AudioClipPlayable::"
#define OUTPUT "QuarnEngine.Audio.AudioPlayableOutput::"

// Creates the playable in the graph and sets its clip and looping before the handle is written, so
// the script does not see it half set up. The result is true in every case.
static bool CreateAudioClipPlayable(PlayableGraph& graph, AudioClip* clip, bool looping, PlayableHandle* handle)
{
    auto& playable = graph.CreatePlayable<AudioClipPlayable>();
    playable.SetClip(clip);
    playable.SetLooped(looping);
    *handle = playable.GetHandle();
    return true;
}

// Gives back the handle of a new mixer playable. There are no further calls for this type here, so
// creation is the one thing bound for it.
static bool CreateAudioMixerPlayable(PlayableGraph& graph, bool normalizesVolumes, PlayableHandle* handle)
{
    *handle = graph.CreatePlayable<AudioMixerPlayable>().GetHandle();
    return true;
}

// Creates the output and writes its handle. No target is set here; the script does that separately
// through InternalSetTarget.
static bool CreateAudioOutput(PlayableGraph& graph, ScriptingStringPtr name, PlayableOutputHandle* handle)
{
    *handle = graph.CreateOutput<AudioPlayableOutput>().GetHandle();
    return true;
}

void BindAudioPlayableCalls()
{
    BindInternalCall<&CreateAudioClipPlayable>(CLIP "InternalCreateAudioClipPlayable");
    // Accepts any playable and compares its script type for equality, so a type derived from
    // AudioClipPlayable would not pass. The class is looked up at the time of the call, not while
    // binding.
    BindInternalCall(CLIP "ValidateType", [](Playable& playable)
                     { return playable.GetScriptingType() == GetAudioModuleScriptingClasses().AudioClipPlayable; });
    BindInternalCall<&AudioClipPlayable::GetClip>(CLIP "GetClipInternal");
    // The same setter that creation uses, so a clip changed later takes the same path as the first
    // one.
    BindInternalCall<&AudioClipPlayable::SetClip>(CLIP "SetClipInternal");
    BindInternalCall<&AudioClipPlayable::GetLooped>(CLIP "GetLoopedInternal");
    BindInternalCall<&AudioClipPlayable::SetLooped>(CLIP "SetLoopedInternal");
    BindInternalCall<&AudioClipPlayable::GetVolume>(CLIP "GetVolumeInternal");
    BindInternalCall<&AudioClipPlayable::SetVolume>(CLIP "SetVolumeInternal");
    BindInternalCall<&AudioClipPlayable::GetStereoPan>(CLIP "GetStereoPanInternal");
    BindInternalCall<&AudioClipPlayable::SetStereoPan>(CLIP "SetStereoPanInternal");
    BindInternalCall<&AudioClipPlayable::GetSpatialBlend>(CLIP "GetSpatialBlendInternal");
    BindInternalCall<&AudioClipPlayable::SetSpatialBlend>(CLIP "SetSpatialBlendInternal");
    BindInternalCall<&AudioClipPlayable::IsChannelPlaying>(CLIP "GetIsChannelPlayingInternal");
    BindInternalCall<&AudioClipPlayable::GetStartDelay>(CLIP "GetStartDelayInternal");
    BindInternalCall<&AudioClipPlayable::SetStartDelay>(CLIP "SetStartDelayInternal");
    BindInternalCall<&AudioClipPlayable::GetPauseDelay>(CLIP "GetPauseDelayInternal");
    BindInternalCall<&AudioClipPlayable::SetPauseDelay>(CLIP "SetPauseDelayInternal");

    BindInternalCall<&CreateAudioMixerPlayable>(
        "QuarnEngine.Audio.AudioMixerPlayable::CreateAudioMixerPlayableInternal");

    // The script method for creating an output sits on the graph extensions class, not on
    // AudioPlayableOutput like the calls after it.
    BindInternalCall<&CreateAudioOutput>("QuarnEngine.Audio.AudioPlayableGraphExtensions::InternalCreateAudioOutput");
    BindInternalCall<&AudioPlayableOutput::GetTarget>(OUTPUT "InternalGetTarget");
    BindInternalCall<&AudioPlayableOutput::SetTarget>(OUTPUT "InternalSetTarget");
    BindInternalCall<&AudioPlayableOutput::GetEvaluateOnSeek>(OUTPUT "InternalGetEvaluateOnSeek");
    BindInternalCall<&AudioPlayableOutput::SetEvaluateOnSeek>(OUTPUT "InternalSetEvaluateOnSeek");
}
