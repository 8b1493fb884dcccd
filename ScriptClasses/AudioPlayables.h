#pragma once

#include "ScriptClasses/Audio.h"
#include "ScriptClasses/Playables.h"

/// Sound in playable graphs:
///
///     AudioClipPlayable steps = AudioClipPlayable::Create(graph, clip, true);
///     AudioPlayableOutput::Create(graph, "steps", source).SetSourcePlayable(steps);
namespace QuarnEngine
{

#define AUDIO_PROPERTY(type, name)                                                                                     \
    type Get##name() const                                                                                             \
    {                                                                                                                  \
        return CallEngine<CALL "Get" #name "Internal", type>(*this);                                                   \
    }                                                                                                                  \
    void Set##name(type value) const                                                                                   \
    {                                                                                                                  \
        CallEngine<CALL "Set" #name "Internal">(*this, value);                                                         \
    }

#define CALL "QuarnEngine.Audio.AudioClipPlayable::"
struct AudioClipPlayable : PlayableHandle
{
    static AudioClipPlayable Create(PlayableGraph graph, AudioClip* clip, bool looping)
    {
        AudioClipPlayable playable;
        CallEngine<CALL "InternalCreateAudioClipPlayable", bool>(graph, clip, looping, &playable);
        return playable;
    }

    AUDIO_PROPERTY(AudioClip*, Clip)
    AUDIO_PROPERTY(bool, Looped)
    AUDIO_PROPERTY(float, Volume)
    AUDIO_PROPERTY(float, StereoPan)
    AUDIO_PROPERTY(float, SpatialBlend)
    AUDIO_PROPERTY(double, StartDelay) ///< in seconds from now
    AUDIO_PROPERTY(double, PauseDelay)
    bool IsChannelPlaying() const { return CallEngine<CALL "GetIsChannelPlayingInternal", bool>(*this); }
};
#undef CALL
#undef AUDIO_PROPERTY

/// Mixes its inputs.
struct AudioMixerPlayable : PlayableHandle
{
    static AudioMixerPlayable Create(PlayableGraph graph, int32_t inputCount = 0)
    {
        AudioMixerPlayable playable;
        CallEngine<"QuarnEngine.Audio.AudioMixerPlayable::CreateAudioMixerPlayableInternal", bool>(graph, false,
                                                                                                   &playable);
        playable.SetInputCount(inputCount);
        return playable;
    }
};

#define CALL "QuarnEngine.Audio.AudioPlayableOutput::"
struct AudioPlayableOutput : PlayableOutputHandle
{
    /// Without a target, the output plays straight into the mix.
    static AudioPlayableOutput Create(PlayableGraph graph, std::string_view name, AudioSource* target)
    {
        AudioPlayableOutput output;
        CallEngine<"QuarnEngine.Audio.AudioPlayableGraphExtensions::InternalCreateAudioOutput", bool>(graph, name,
                                                                                                      &output);
        output.SetTarget(target);
        return output;
    }

    AudioSource* GetTarget() const { return CallEngine<CALL "InternalGetTarget", AudioSource*>(*this); }
    void SetTarget(AudioSource* target) const { CallEngine<CALL "InternalSetTarget">(*this, target); }
    /// Returns whether something is heard when Evaluate moves the time.
    bool GetEvaluateOnSeek() const { return CallEngine<CALL "InternalGetEvaluateOnSeek", bool>(*this); }
    void SetEvaluateOnSeek(bool value) const { CallEngine<CALL "InternalSetEvaluateOnSeek">(*this, value); }
};
#undef CALL

} // namespace QuarnEngine
