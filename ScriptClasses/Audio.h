#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

#include <functional>

namespace QuarnEngine
{

/// A sound. It comes with the game's data, or scripts make it:
///
///     AudioClip* beep = AudioClip::Create("Beep", 4800, 1, 48000);
///     beep->SetData(samples, 0);
struct AudioClip : Object
{
    using ReadSamples = std::function<void(Array<float>* samples)>;
    using SetPosition = std::function<void(int32_t frame)>;

    AudioClip() {}
    /// Makes an empty clip. If there are functions, they make the samples when they are needed. Those of a stream are
    /// made while it plays, on a thread of the player.
    static AudioClip* Create(std::string_view name, int32_t frames, int32_t channels, int32_t frequency,
                             bool stream = false, ReadSamples read = {}, SetPosition setPosition = {})
    {
        auto* clip = CallEngine<"QuarnEngine.AudioClip::Construct_Internal", AudioClip*>();
        clip->readSamples = std::move(read);
        clip->setPosition = std::move(setPosition);
        CallEngine<"QuarnEngine.AudioClip::CreateUserSound">(clip, name, frames, channels, frequency, stream);
        return clip;
    }

    float GetLength() { return CallEngine<"QuarnEngine.AudioClip::get_length", float>(this); } ///< in seconds
    int32_t GetSamples() { return CallEngine<"QuarnEngine.AudioClip::get_samples", int32_t>(this); }
    int32_t GetChannels() { return CallEngine<"QuarnEngine.AudioClip::get_channels", int32_t>(this); }
    int32_t GetFrequency() { return CallEngine<"QuarnEngine.AudioClip::get_frequency", int32_t>(this); }
    /// Returns 0 if the sound isn't loaded, 1 while it is loading, 2 when it is loaded, and 3 if that has failed.
    int32_t GetLoadState() { return CallEngine<"QuarnEngine.AudioClip::get_loadState", int32_t>(this); }
    bool LoadAudioData() { return CallEngine<"QuarnEngine.AudioClip::LoadAudioData", bool>(this); }
    bool UnloadAudioData() { return CallEngine<"QuarnEngine.AudioClip::UnloadAudioData", bool>(this); }

    /// Gets samples. The channels of a frame lie side by side.
    bool GetData(Array<float>* samples, int32_t offset)
    {
        return CallEngine<"QuarnEngine.AudioClip::GetData", bool>(this, samples, CountFrames(samples), offset);
    }
    bool SetData(Array<float>* samples, int32_t offset)
    {
        return CallEngine<"QuarnEngine.AudioClip::SetData", bool>(this, samples, CountFrames(samples), offset);
    }

    ReadSamples readSamples;
    SetPosition setPosition;

private:
    int32_t CountFrames(Array<float>* samples) { return samples->Length() / std::max(GetChannels(), 1); }
};

struct AudioMixer;

/// A part of a mixer, into which sources play.
struct AudioMixerGroup : Object
{
    AudioMixerGroup() {}

    AudioMixer* GetAudioMixer()
    {
        return CallEngine<"QuarnEngine.Audio.AudioMixerGroup::get_audioMixer", AudioMixer*>(this);
    }
};

/// A setting of all volumes and effects of a mixer.
struct AudioMixerSnapshot : Object
{
    AudioMixerSnapshot() {}

    AudioMixer* GetAudioMixer()
    {
        return CallEngine<"QuarnEngine.Audio.AudioMixerSnapshot::get_audioMixer", AudioMixer*>(this);
    }
    void TransitionTo(float seconds);
};

/// Groups with volumes and effects, from the game's data.
///
///     source->SetOutputAudioMixerGroup((*mixer->FindMatchingGroups("Music"))[0]);
///     mixer->FindSnapshot("Indoors")->TransitionTo(2);
///     mixer->SetFloat("MusicVolume", -12);
struct AudioMixer : Object
{
    AudioMixer() {}

    /// Returns null if there is no snapshot of this name.
    AudioMixerSnapshot* FindSnapshot(std::string_view name)
    {
        return CallEngine<"QuarnEngine.Audio.AudioMixer::FindSnapshot", AudioMixerSnapshot*>(this, name);
    }
    /// Changes to a blend of several snapshots.
    void TransitionToSnapshots(Array<AudioMixerSnapshot*>* snapshots, Array<float>* weights, float seconds)
    {
        CallEngine<"QuarnEngine.Audio.AudioMixer::TransitionToSnapshots">(this, snapshots, weights, seconds);
    }
    /// Finds the groups that have this in their path, such as "Music/Drums".
    Array<AudioMixerGroup*>* FindMatchingGroups(std::string_view subPath)
    {
        return CallEngine<"QuarnEngine.Audio.AudioMixer::FindMatchingGroups", Array<AudioMixerGroup*>*>(this, subPath);
    }

    // These are for parameters that the mixer shows to scripts. They return false if there is none of this name.
    bool SetFloat(std::string_view name, float value)
    {
        return CallEngine<"QuarnEngine.Audio.AudioMixer::SetFloat", bool>(this, name, value);
    }
    bool ClearFloat(std::string_view name) ///< lets snapshots decide again
    {
        return CallEngine<"QuarnEngine.Audio.AudioMixer::ClearFloat", bool>(this, name);
    }
    bool GetFloat(std::string_view name, float& value)
    {
        return CallEngine<"QuarnEngine.Audio.AudioMixer::GetFloat", bool>(this, name, &value);
    }

    /// With 1, transitions go on while the game's time stands still.
    int32_t GetUpdateMode() { return CallEngine<"QuarnEngine.Audio.AudioMixer::get_updateMode", int32_t>(this); }
    void SetUpdateMode(int32_t mode) { CallEngine<"QuarnEngine.Audio.AudioMixer::set_updateMode">(this, mode); }

    /// Returns the group into which the source plays. Null means that it plays straight into the mix.
    AudioMixerGroup* GetOutputAudioMixerGroup()
    {
        return CallEngine<"QuarnEngine.Audio.AudioMixer::get_outputAudioMixerGroup", AudioMixerGroup*>(this);
    }
    void SetOutputAudioMixerGroup(AudioMixerGroup* group)
    {
        CallEngine<"QuarnEngine.Audio.AudioMixer::set_outputAudioMixerGroup">(this, group);
    }
};

inline void AudioMixerSnapshot::TransitionTo(float seconds)
{
    CallEngine<"QuarnEngine.Audio.AudioMixer::TransitionToSnapshotInternal">(GetAudioMixer(), this, seconds);
}

/// Plays sounds where its game object is.
///
///     AudioSource* source = GetComponent<AudioSource>();
///     source->PlayOneShot(shout);
struct AudioSource : Behaviour
{
    AudioSource() {}

    void Play() { CallEngine<"QuarnEngine.AudioSource::PlayHelper">(this, uint64_t(0)); }
    void PlayDelayed(float seconds) { CallEngine<"QuarnEngine.AudioSource::Play">(this, -double(seconds)); }
    /// Plays the sound at a time of the mixer: see AudioSettings::GetDspTime.
    void PlayScheduled(double time) { CallEngine<"QuarnEngine.AudioSource::Play">(this, time); }
    /// Changes when a sound begins that has been scheduled, and is not heard yet.
    void SetScheduledStartTime(double time)
    {
        CallEngine<"QuarnEngine.AudioSource::SetScheduledStartTime">(this, time);
    }
    void SetScheduledEndTime(double time) { CallEngine<"QuarnEngine.AudioSource::SetScheduledEndTime">(this, time); }
    /// A clip that nobody has assigned is silent, with a warning: the script goes on.
    void PlayOneShot(AudioClip* clip, float volumeScale = 1)
    {
        if (!Exists(clip))
            return Debug::LogWarning("PlayOneShot has no clip to play.", this);
        CallEngine<"QuarnEngine.AudioSource::PlayOneShotHelper">(this, clip, volumeScale);
    }
    void Stop() { CallEngine<"QuarnEngine.AudioSource::Stop">(this, true); }
    void Pause() { CallEngine<"QuarnEngine.AudioSource::Pause">(this); }
    void UnPause() { CallEngine<"QuarnEngine.AudioSource::UnPause">(this); }
    bool IsPlaying() { return CallEngine<"QuarnEngine.AudioSource::get_isPlaying", bool>(this); }
    float GetTime() { return CallEngine<"QuarnEngine.AudioSource::get_time", float>(this); }
    void SetTime(float seconds) { CallEngine<"QuarnEngine.AudioSource::set_time">(this, seconds); }
    /// Returns the time as an exact number of samples.
    int32_t GetTimeSamples() { return CallEngine<"QuarnEngine.AudioSource::get_timeSamples", int32_t>(this); }
    void SetTimeSamples(int32_t sample) { CallEngine<"QuarnEngine.AudioSource::set_timeSamples">(this, sample); }

    AudioClip* GetClip() { return CallEngine<"QuarnEngine.AudioSource::get_clip", AudioClip*>(this); }
    void SetClip(AudioClip* clip) { CallEngine<"QuarnEngine.AudioSource::set_clip">(this, clip); }
    AudioMixerGroup* GetOutputAudioMixerGroup()
    {
        return CallEngine<"QuarnEngine.AudioSource::get_outputAudioMixerGroup", AudioMixerGroup*>(this);
    }
    void SetOutputAudioMixerGroup(AudioMixerGroup* group)
    {
        CallEngine<"QuarnEngine.AudioSource::set_outputAudioMixerGroup">(this, group);
    }
    bool GetLoop() { return CallEngine<"QuarnEngine.AudioSource::get_loop", bool>(this); }
    void SetLoop(bool loop) { CallEngine<"QuarnEngine.AudioSource::set_loop">(this, loop); }
    bool GetMute() { return CallEngine<"QuarnEngine.AudioSource::get_mute", bool>(this); }
    void SetMute(bool mute) { CallEngine<"QuarnEngine.AudioSource::set_mute">(this, mute); }
    float GetVolume() { return CallEngine<"QuarnEngine.AudioSource::get_volume", float>(this); }
    void SetVolume(float volume) { CallEngine<"QuarnEngine.AudioSource::set_volume">(this, volume); }
    float GetPitch() { return CallEngine<"QuarnEngine.AudioSource::GetPitch", float>(this); }
    void SetPitch(float pitch) { CallEngine<"QuarnEngine.AudioSource::SetPitch">(this, pitch); }
    /// Priorities go from 0 to 256. If there are more sounds than can be heard at once, those with the lowest numbers
    /// are heard.
    int32_t GetPriority() { return CallEngine<"QuarnEngine.AudioSource::get_priority", int32_t>(this); }
    void SetPriority(int32_t priority) { CallEngine<"QuarnEngine.AudioSource::set_priority">(this, priority); }
    /// Returns whether the source goes on while AudioListener::SetPause holds all others, as a menu's sounds have to.
    bool GetIgnoreListenerPause() { return CallEngine<"QuarnEngine.AudioSource::get_ignoreListenerPause", bool>(this); }
    void SetIgnoreListenerPause(bool ignore)
    {
        CallEngine<"QuarnEngine.AudioSource::set_ignoreListenerPause">(this, ignore);
    }
    float GetPanStereo() { return CallEngine<"QuarnEngine.AudioSource::get_panStereo", float>(this); }
    void SetPanStereo(float pan) { CallEngine<"QuarnEngine.AudioSource::set_panStereo">(this, pan); }
    /// With 0, the source sounds the same everywhere. With 1, it sounds from its place.
    float GetSpatialBlend() { return CallEngine<"QuarnEngine.AudioSource::get_spatialBlend", float>(this); }
    void SetSpatialBlend(float blend) { CallEngine<"QuarnEngine.AudioSource::set_spatialBlend">(this, blend); }
    float GetMinDistance() { return CallEngine<"QuarnEngine.AudioSource::get_minDistance", float>(this); }
    void SetMinDistance(float distance) { CallEngine<"QuarnEngine.AudioSource::set_minDistance">(this, distance); }
    float GetMaxDistance() { return CallEngine<"QuarnEngine.AudioSource::get_maxDistance", float>(this); }
    void SetMaxDistance(float distance) { CallEngine<"QuarnEngine.AudioSource::set_maxDistance">(this, distance); }

    void GetOutputData(Array<float>* samples, int32_t channel)
    {
        CallEngine<"QuarnEngine.AudioSource::GetOutputDataHelper">(this, samples, channel);
    }
    /// Gets how loud each pitch is. The number of levels has to be a power of two from 64 to 8192.
    void GetSpectrumData(Array<float>* levels, int32_t channel, int32_t window = 0)
    {
        CallEngine<"QuarnEngine.AudioSource::GetSpectrumDataHelper">(this, levels, channel, window);
    }
};

/// The player's ears.
struct AudioListener : Behaviour
{
    AudioListener() {}

    static float GetVolume() { return CallEngine<"QuarnEngine.AudioListener::get_volume", float>(); }
    static void SetVolume(float volume) { CallEngine<"QuarnEngine.AudioListener::set_volume">(volume); }
    static bool GetPause() { return CallEngine<"QuarnEngine.AudioListener::get_pause", bool>(); }
    static void SetPause(bool pause) { CallEngine<"QuarnEngine.AudioListener::set_pause">(pause); }

    // These are for everything that is heard. See AudioSource.
    static void GetOutputData(Array<float>* samples, int32_t channel)
    {
        CallEngine<"QuarnEngine.AudioListener::GetOutputDataHelper">(samples, channel);
    }
    static void GetSpectrumData(Array<float>* levels, int32_t channel, int32_t window = 0)
    {
        CallEngine<"QuarnEngine.AudioListener::GetSpectrumDataHelper">(levels, channel, window);
    }
};

struct AudioConfiguration
{
    int32_t speakerMode;
    int32_t dspBufferSize;
    int32_t sampleRate;
    int32_t numRealVoices;
    int32_t numVirtualVoices;
};

/// Tells and changes how all sound is mixed.
struct AudioSettings
{
    /// Returns the mixer's time, in seconds. It stands still while the listener is paused.
    static double GetDspTime() { return CallEngine<"QuarnEngine.AudioSettings::get_dspTime", double>(); }
    static int32_t GetOutputSampleRate() { return CallEngine<"QuarnEngine.AudioSettings::GetSampleRate", int32_t>(); }
    static AudioConfiguration GetConfiguration()
    {
        return CallEngine<"QuarnEngine.AudioSettings::GetConfiguration_Injected", AudioConfiguration>();
    }
    /// Restarts the mixer. Nothing plays afterwards.
    static bool Reset(const AudioConfiguration& configuration)
    {
        return CallEngine<"QuarnEngine.AudioSettings::SetConfiguration_Injected", bool>(configuration);
    }

    /// Called after Reset, and when there is another device, which the argument tells.
    static inline std::function<void(bool deviceWasChanged)> onAudioConfigurationChanged;
};

// Filters change what the sources and the listener on their game object play. So does a script with a method
// "OnAudioFilterRead", which gets the samples and the number of channels, on a thread of the player.

struct AudioLowPassFilter : Behaviour
{
    AudioLowPassFilter() {}

    float GetCutoffFrequency()
    {
        return CallEngine<"QuarnEngine.AudioLowPassFilter::get_cutoffFrequency", float>(this);
    }
    void SetCutoffFrequency(float frequency)
    {
        CallEngine<"QuarnEngine.AudioLowPassFilter::set_cutoffFrequency">(this, frequency);
    }
};

struct AudioHighPassFilter : Behaviour
{
    AudioHighPassFilter() {}

    float GetCutoffFrequency()
    {
        return CallEngine<"QuarnEngine.AudioHighPassFilter::get_cutoffFrequency", float>(this);
    }
    void SetCutoffFrequency(float frequency)
    {
        CallEngine<"QuarnEngine.AudioHighPassFilter::set_cutoffFrequency">(this, frequency);
    }
};

struct AudioEchoFilter : Behaviour
{
    AudioEchoFilter() {}

    float GetDelay() { return CallEngine<"QuarnEngine.AudioEchoFilter::get_delay", float>(this); } ///< milliseconds
    void SetDelay(float delay) { CallEngine<"QuarnEngine.AudioEchoFilter::set_delay">(this, delay); }
    float GetDecayRatio() { return CallEngine<"QuarnEngine.AudioEchoFilter::get_decayRatio", float>(this); }
    void SetDecayRatio(float ratio) { CallEngine<"QuarnEngine.AudioEchoFilter::set_decayRatio">(this, ratio); }
};

struct AudioDistortionFilter : Behaviour
{
    AudioDistortionFilter() {}

    float GetDistortionLevel()
    {
        return CallEngine<"QuarnEngine.AudioDistortionFilter::get_distortionLevel", float>(this);
    }
    void SetDistortionLevel(float level)
    {
        CallEngine<"QuarnEngine.AudioDistortionFilter::set_distortionLevel">(this, level);
    }
};

struct AudioChorusFilter : Behaviour
{
    AudioChorusFilter() {}

    float GetDepth() { return CallEngine<"QuarnEngine.AudioChorusFilter::get_depth", float>(this); }
    void SetDepth(float depth) { CallEngine<"QuarnEngine.AudioChorusFilter::set_depth">(this, depth); }
};

/// Makes sounds echo as in a room. There are several kinds of rooms, and 27 is the user's own.
struct AudioReverbFilter : Behaviour
{
    AudioReverbFilter() {}

    int32_t GetReverbPreset() { return CallEngine<"QuarnEngine.AudioReverbFilter::get_reverbPreset", int32_t>(this); }
    void SetReverbPreset(int32_t preset)
    {
        CallEngine<"QuarnEngine.AudioReverbFilter::set_reverbPreset">(this, preset);
    }
    float GetRoom() { return CallEngine<"QuarnEngine.AudioReverbFilter::get_room", float>(this); }
    void SetRoom(float room) { CallEngine<"QuarnEngine.AudioReverbFilter::set_room">(this, room); }
};

/// Makes everything that is heard around here sound as in such a room.
struct AudioReverbZone : Behaviour
{
    AudioReverbZone() {}

    int32_t GetReverbPreset() { return CallEngine<"QuarnEngine.AudioReverbZone::get_reverbPreset", int32_t>(this); }
    void SetReverbPreset(int32_t preset) { CallEngine<"QuarnEngine.AudioReverbZone::set_reverbPreset">(this, preset); }
    float GetMinDistance() { return CallEngine<"QuarnEngine.AudioReverbZone::get_minDistance", float>(this); }
    void SetMinDistance(float distance) { CallEngine<"QuarnEngine.AudioReverbZone::set_minDistance">(this, distance); }
    float GetMaxDistance() { return CallEngine<"QuarnEngine.AudioReverbZone::get_maxDistance", float>(this); }
    void SetMaxDistance(float distance) { CallEngine<"QuarnEngine.AudioReverbZone::set_maxDistance">(this, distance); }
    int32_t GetRoom() { return CallEngine<"QuarnEngine.AudioReverbZone::get_room", int32_t>(this); }
    void SetRoom(int32_t room) { CallEngine<"QuarnEngine.AudioReverbZone::set_room">(this, room); }
};

/// Records into clips.
///
///     AudioClip* voice = Microphone::Start("", false, 10, 44100);
///     ...
///     Microphone::End("");
struct Microphone
{
    static Array<System::String*>* GetDevices()
    {
        return CallEngine<"QuarnEngine.Microphone::get_devices", Array<System::String*>*>();
    }
    /// Starts to record. Without a name, it takes the default device.
    static AudioClip* Start(std::string_view device, bool loop, int32_t seconds, int32_t frequency)
    {
        return CallEngine<"QuarnEngine.Microphone::StartRecord", AudioClip*>(FindDevice(device), loop, float(seconds),
                                                                             frequency);
    }
    static void End(std::string_view device) { CallEngine<"QuarnEngine.Microphone::EndRecord">(FindDevice(device)); }
    static bool IsRecording(std::string_view device)
    {
        return CallEngine<"QuarnEngine.Microphone::IsRecording", bool>(FindDevice(device));
    }
    /// Returns the place in the clip, in samples, up to which it has been recorded. AudioClip::GetData has what lies
    /// before. A clip that loops begins again at 0.
    static int32_t GetPosition(std::string_view device)
    {
        return CallEngine<"QuarnEngine.Microphone::GetRecordPosition", int32_t>(FindDevice(device));
    }

private:
    static int32_t FindDevice(std::string_view name)
    {
        return CallEngine<"QuarnEngine.Microphone::GetMicrophoneDeviceIDFromName", int32_t>(name);
    }
};

/// Captures the mix, for films that are made frame by frame.
struct AudioRenderer
{
    static bool Start() { return CallEngine<"QuarnEngine.AudioRenderer::Internal_AudioRenderer_Start", bool>(); }
    static bool Stop() { return CallEngine<"QuarnEngine.AudioRenderer::Internal_AudioRenderer_Stop", bool>(); }
    static uint32_t GetSampleCountForCaptureFrame()
    {
        return CallEngine<"QuarnEngine.AudioRenderer::Internal_AudioRenderer_GetSampleCountForCaptureFrame",
                          uint32_t>();
    }
    static bool Render(float* samples, int32_t count)
    {
        return CallEngine<"QuarnEngine.AudioRenderer::Internal_AudioRenderer_Render", bool>(samples, count);
    }
};

} // namespace QuarnEngine
