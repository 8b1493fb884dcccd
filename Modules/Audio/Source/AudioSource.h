#pragma once

#include "Modules/Audio/Effects/AudioPluginEffect.h"
#include "Modules/Audio/Sound/SoundChannel.h"
#include "Modules/Audio/SoundErrors.h"
#include "Modules/Audio/Source/AudioBehaviour.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Math/AnimationCurve.h"

#include <memory>

class AudioClip;
class AudioCustomFilter;
class AudioMixerGroup;

/// Plays sound where its game object is: a clip on its main channel, and any number of one-shots beside it.
///
///     source.SetClip(&steps);
///     source.Play();
///     source.PlayOneShot(shout, 0.8F);
///
/// What it plays begins in the audio manager's next update, or at a time of the mixer's clock. Settings reach the
/// channels in each update; while nothing plays there are none.
///
/// Channels play into the source's dry group. That lies in its wet group, which has the units of all filters on the
/// game object, and leads to the output. The sound of a spatializer's plug-in comes from the loudspeakers as the
/// plug-in makes it, so that the distance to the listener counts before or behind it, not in the channels.
///
/// Main thread only.
class AudioSource final : public AudioBehaviour
{
    DECLARE_NATIVE_CLASS(AudioSource, AudioBehaviour, 82)
    DECLARE_OBJECT_TRANSFER()

public:
    /// The way in which sounds fade with the distance. Scripts know the numbers.
    enum RolloffMode : int32_t
    {
        kLogarithmicRolloff = 0,
        kLinearRolloff = 1,
        kCustomRolloff = 2
    };
    enum CurveType : int32_t
    {
        kRolloffCurve = 0,      ///< how loud it is, with kCustomRolloff
        kSpatialBlendCurve = 1, ///< 0: from the loudspeakers as it is, 1: from its place
        kReverbZoneMixCurve = 2,
        kSpreadCurve = 3, ///< 1: 360 degrees
        kCurveTypeCount
    };

    AudioSource(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Update() override;
    void FixedUpdate() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- Playing ---

    /// Plays from the beginning, or goes on if the source is paused. A time of 0 is at once; above 0 it is a time of
    /// AudioManager::GetDSPTime; below 0 it is a delay in seconds.
    void Play(double playTime = 0);
    void PlayOneShot(AudioClip& clip, float volumeScale);
    void Stop(bool stopOneShots = true);
    void Pause() { SetPaused(true); }
    void UnPause() { SetPaused(false); }
    bool IsPlaying() const; ///< also while it waits for its time
    bool IsVirtual() const; ///< it plays, but others are so much more important that nothing of it is mixed

    // These are for a sound that Play has started, and that has not begun or ended yet.
    void SetScheduledStartTime(double time) { SetScheduledTime(SoundChannelInstance::kDSPClockStart, time); }
    void SetScheduledEndTime(double time) { SetScheduledTime(SoundChannelInstance::kDSPClockEnd, time); }

    // The position in the clip. What is set while nothing plays holds for the next Play.
    float GetTime() const;
    void SetTime(float seconds);
    uint32_t GetTimeSamples() const;
    void SetTimeSamples(uint32_t frame);

    // --- Settings ---

    AudioClip* GetClip() const;
    void SetClip(AudioClip* clip);
    PPtr<AudioMixerGroup> GetOutputAudioMixerGroup() const { return m_OutputGroup; }
    void SetOutputAudioMixerGroup(PPtr<AudioMixerGroup> group);
    bool GetPlayOnAwake() const { return m_PlayOnAwake; }
    void SetPlayOnAwake(bool play) { Set(m_PlayOnAwake, play); }
    bool GetLoop() const { return m_Loop; }
    void SetLoop(bool loop);
    bool GetMute() const { return m_Mute; }
    void SetMute(bool mute) { Set(m_Mute, mute); }
    float GetVolume() const { return m_Volume; }
    void SetVolume(float volume);
    float GetPitch() const { return m_Pitch; }
    /// Sets the pitch. Below 0, the source plays backwards, if the clip's samples lie in memory.
    void SetPitch(float pitch);
    int32_t GetPriority() const { return m_Priority; } ///< 0 is the most important, 256 the least
    void SetPriority(int32_t priority);
    float GetStereoPan() const { return m_Pan2D; }
    void SetStereoPan(float pan);
    float GetDopplerLevel() const { return m_DopplerLevel; }
    void SetDopplerLevel(float level);
    float GetMinDistance() const { return m_MinDistance; }
    void SetMinDistance(float distance);
    float GetMaxDistance() const { return m_MaxDistance; }
    void SetMaxDistance(float distance);
    int32_t GetRolloffMode() const { return m_RolloffMode; }
    void SetRolloffMode(int32_t mode) { Set(m_RolloffMode, mode); }

    const AnimationCurve& GetCustomCurve(CurveType type) const { return m_Curves[type]; }
    void SetCustomCurve(CurveType type, const AnimationCurve& curve);
    // The first values of the curves. Setting one makes it the same at any distance.
    float GetSpatialBlend() const { return GetFirstValue(kSpatialBlendCurve); }
    void SetSpatialBlend(float blend) { SetConstantCurve(kSpatialBlendCurve, blend, 1); }
    float GetReverbZoneMix() const { return GetFirstValue(kReverbZoneMixCurve); }
    void SetReverbZoneMix(float mix) { SetConstantCurve(kReverbZoneMixCurve, mix, kMaxReverbZoneMix); }
    float GetSpread() const { return GetFirstValue(kSpreadCurve) * 360; } ///< in degrees
    void SetSpread(float degrees) { SetConstantCurve(kSpreadCurve, degrees / 360, 1); }

    bool GetBypassEffects() const { return m_BypassEffects; }
    void SetBypassEffects(bool bypass) { SetRouting(m_BypassEffects, bypass); }
    bool GetBypassListenerEffects() const { return m_BypassListenerEffects; }
    void SetBypassListenerEffects(bool bypass) { SetRouting(m_BypassListenerEffects, bypass); }
    bool GetBypassReverbZones() const { return m_BypassReverbZones; }
    void SetBypassReverbZones(bool bypass) { Set(m_BypassReverbZones, bypass); }
    bool GetIgnoreListenerVolume() const { return m_IgnoreListenerVolume; }
    void SetIgnoreListenerVolume(bool ignore);
    bool GetIgnoreListenerPause() const { return m_IgnoreListenerPause; }
    void SetIgnoreListenerPause(bool ignore);

    // --- Plug-ins. The parameters' functions are false where there is no such parameter. ---

    bool GetSpatialize() const { return m_Spatialize; }
    void SetSpatialize(bool spatialize);
    bool GetSpatializePostEffects() const { return m_SpatializePostEffects; }
    void SetSpatializePostEffects(bool postEffects);
    bool SetSpatializerFloat(int32_t index, float value);
    bool GetSpatializerFloat(int32_t index, float& value);
    bool SetAmbisonicDecoderFloat(int32_t index, float value); ///< also counts for decoders that are made later
    bool GetAmbisonicDecoderFloat(int32_t index, float& value) const;

    // --- What left its filters last. Silence while it has played nothing. ---

    void GetOutputData(float* samples, int32_t count, int32_t channel);
    void GetSpectrumData(float* levels, int32_t count, int32_t channel, int32_t window);

    // --- For others who play through it ---

    /// Has the source play a channel until it is unregistered.
    void RegisterSampleProviderChannel(const SoundChannel& channel);
    void UnregisterSampleProviderChannel(const SoundChannel& channel);
    /// Has the source take a channel over in its next update. The caller adds it in each frame.
    void AddPlayableChannel(const SoundChannel& channel);
    /// The groups into which others play. Null without a sound system.
    SoundKit::ChannelGroup* GetDryGroup() { return SetupGroups() ? m_DryGroup : nullptr; }
    /// Called when an output of a graph begins to play clips through the source, or has none any more.
    void CountPlayableOutput(bool isPlaying) { m_PlayableOutputCount += isPlaying ? 1 : -1; }

    // --- For the audio manager, and for filters ---

    ListNode<AudioSource>& GetPlayingNode() { return m_PlayingNode; }
    void StartScheduled(); ///< called when its turn has come
    void UpdatePauseState();
    void ConnectGroups(); ///< connects the groups to where they lead now
    void Cleanup();       ///< called when the sound system stops
    void CollectOneShotClips(dynamic_array<int32_t>& instanceIDs) const;
    void MarkEffectsChanged(); ///< called when there are other filters, or another order
    void ForgetPlayedFilter(const AudioCustomFilter& filter);

private:
    static constexpr float kMaxReverbZoneMix = 1.1F;

    struct OneShot
    {
        SoundChannel channel;
        int32_t clip; // an instance ID
    };

    /// The parameters that all channels get, as of the last update.
    struct Parameters
    {
        Vector3f position = Vector3f(0, 0, 0);
        Vector3f velocity = Vector3f(0, 0, 0);
        float distance = 0;
        float distanceGain = 0;
        float spatialBlend = 0;
        float spread = 0; // in degrees
        float stereoPan = 0;
        float reverbZoneMix = 0;
        int32_t reverbRoom = 0;
        float dopplerPitch = 1;
        float dopplerLevel = 0; // counts in the next update
        float volume = 0;
    };

    struct AmbisonicDecoder
    {
        dynamic_array<float> parameters{kMemAudio}; // infinite: as the decoder has it
    };

    ~AudioSource() override = default;

    static bool CheckCall(SoundKit::Result result, const char* call,
                          std::source_location place = std::source_location::current())
    {
        return CheckSoundCall(result, "./Modules/Audio/Public/AudioSource", call, place);
    }

    template <class T>
    bool Set(T& field, const T& value)
    {
        if (field == value)
            return false;
        field = value;
        ReportObjectChanged(this);
        return true;
    }
    void SetRouting(bool& field, bool value);
    float GetFirstValue(CurveType type) const;
    void SetConstantCurve(CurveType type, float value, float maximum);
    template <class Function>
    void ForEachOwnChannel(Function function) const
    {
        if (m_MainChannel)
            function(*m_MainChannel.Get());
        for (const OneShot& oneShot : m_OneShots)
            if (oneShot.channel)
                function(*oneShot.channel.Get());
    }

    void ConvertOldRolloff(float factor, float minimum, float maximum);

    // AudioSourcePlayback.cpp
    SoundChannel PlayCustomFilter();
    void Connect(const SoundChannel& channel);
    void SetPaused(bool paused);
    void SetScheduledTime(SoundChannelInstance::DelayType type, double time);
    void SetScheduledClock(SoundChannelInstance::DelayType type, uint64_t clock);
    void MoveScheduledClocks(uint64_t before, uint64_t now);
    uint64_t GetOwnClock() const;
    bool IsIdle() const;
    void StopIfIdle();

    // AudioSourceParameters.cpp
    void ValidateAndApply();
    void UpdateVelocity();
    void AppearHere();
    void UpdateParameters();
    float GetDistanceGain() const;
    void ComputeVolume();
    bool ApplyToChannel(SoundChannelInstance& channel);
    void UpdateChannels();
    void ApplyLowPassCurve();

    // AudioSourceEffects.cpp
    bool SetupGroups();
    void KeepMixerAwake();
    void ReleaseGroups();
    SoundKit::ChannelGroup* GetOutputChannelGroup() const;
    void OnNeighbourChanged(Component* neighbour); ///< called when a neighbour has come or gone
    void RebuildDSPChain();
    void SetEffectsAsleep(bool asleep);
    float GetTailLength() const;
    void CreateSpatializer();
    void DetachSpatializer();
    void ReleaseSpatializer();
    void SetSpatializerMix(float gain);
    AmbisonicDecoder& PrepareAmbisonicDecoder();
    void SetupAmbisonicDecoder(SoundChannelInstance& channel);
    void CopyPluginData();

    // Stored
    PPtr<AudioMixerGroup> m_OutputGroup;
    PPtr<AudioClip> m_Clip;
    float m_Volume = 1;
    float m_Pitch = 1;
    int32_t m_Priority = 128;
    float m_DopplerLevel = 1;
    float m_MinDistance = 1;
    float m_MaxDistance = 500;
    float m_Pan2D = 0;
    int32_t m_RolloffMode = kLogarithmicRolloff;
    AnimationCurve m_Curves[kCurveTypeCount];
    bool m_PlayOnAwake = true;
    bool m_Loop = false;
    bool m_Mute = false;
    bool m_Spatialize = false;
    bool m_SpatializePostEffects = false;
    bool m_BypassEffects = false;
    bool m_BypassListenerEffects = false;
    bool m_BypassReverbZones = false;

    bool m_IgnoreListenerVolume = false;
    bool m_IgnoreListenerPause = false;
    bool m_WasStoredByOldVersion = false;

    // The channels that play
    SoundChannel m_MainChannel;
    dynamic_array<OneShot> m_OneShots{kMemAudio};
    dynamic_array<SoundChannel> m_ProviderChannels{kMemAudio};
    dynamic_array<SoundChannel> m_PlayableChannels{kMemAudio}; // of this frame
    AudioCustomFilter* m_PlayedFilter = nullptr;               // plays on the main channel, without a clip
    ListNode<AudioSource> m_PlayingNode{this};                 // in the audio manager: gets updates
    ListNode<AudioSource> m_ScheduledNode{this};               // waits for its first update
    double m_PlayTime = 0;
    uint64_t m_ScheduledClocks[2] = {}; // start and end; 0: none
    uint64_t m_PauseClock = 0;          // when it paused, for whatever reason; 0: it runs
    uint32_t m_TimeSamples = 0;
    bool m_IsPaused = true;
    bool m_IsWaitingForListener = false; // to play on awake
    int32_t m_PlayableOutputCount = 0;   // that play through it now

    // The way of the sound to the listener
    Parameters m_Parameters;
    SoundKit::ChannelGroup* m_DryGroup = nullptr;
    SoundKit::ChannelGroup* m_WetGroup = nullptr;
    dynamic_array<SoundKit::DSP*> m_FilterDSPs{kMemAudio}; // in the wet group; the filters own them
    bool m_IsChainDirty = true;
    bool m_AreEffectsAsleep = false; // since nothing is heard
    double m_LastSoundTime = 0;      // after which only its filters are heard
    SoundKit::DSP* m_Spatializer = nullptr;
    std::unique_ptr<AmbisonicDecoder> m_AmbisonicDecoder;
};
