#pragma once

#include "Host/Sound/SoundKit.h"
#include "Modules/Audio/Mixer/AudioMixerConstant.h"
#include "Modules/Audio/MixerRuntime/AudioMixerEffects.h"

#include <limits>
#include <memory>
#include <source_location>
#include <span>

struct AudioPluginEffectEntry;

/// The changes that the game has made to a mixer's parameters. They outlive the sound system.
struct AudioMixerSettings
{
    dynamic_array<float> exposedValues{kMemAudio}; // by exposed parameter

    // The transition, to one snapshot or to a blend of several
    uint32_t snapshotIndex = 0;
    bool isBlending = false;
    float position = 1;
    float duration = 0;
    dynamic_array<float> startValues{kMemAudio}; // by parameter
    dynamic_array<float> blendTargetValues{kMemAudio};
};

/// A mixer at work: groups and units of the sound system, as the constant describes them, and the present value of each
/// parameter.
///
///     AudioMixerRuntime runtime(constant, system, 0, true, "Main");
///     runtime.AttachToOutput(*group); // silent until then
///     runtime.TransitionToSnapshot(1, 2.5F);
///     ...
///     runtime.UpdateMixer(deltaTime, threshold); // in every frame
///
/// Parameters go from one snapshot, or a blend of several, to the next. What scripts set instead stays as it is.
///
/// Belongs to an AudioMixer, which keeps the constant. Main thread only.
class AudioMixerRuntime
{
public:
    AudioMixerRuntime(const AudioMixerConstant& constant, SoundKit::System& system, int32_t startSnapshotIndex,
                      bool enableSuspend, const char* name);
    /// Ends the mixer. Sounds that others play into it go straight to the output then, unless they find another place.
    ~AudioMixerRuntime();
    AudioMixerRuntime(const AudioMixerRuntime&) = delete;

    void AttachToOutput(SoundKit::ChannelGroup& target);
    /// Moves the transition on. The threshold is a power: a mixer into which nobody plays rests once it is more quiet
    /// than that.
    void UpdateMixer(float deltaTime, float suspendThreshold);
    void SetSuspended(bool suspended);

    // --- Groups ---

    /// The group for those who play into the mixer. Null when there is no such group.
    SoundKit::ChannelGroup* GetGroupChannelGroup(const GUID& group) const;
    float GetGroupAudibility(const GUID& group) const; ///< -1 when there is no such group
    void SetGroupMuteState(uint32_t group, bool muted);
    void UpdateBypass();

    // --- Snapshots. Negative weights count as 0. ---

    void TransitionToSnapshot(uint32_t snapshot, float duration);
    void TransitionToSnapshots(std::span<const uint32_t> snapshots, std::span<const float> weights, float duration);

    const AudioMixerSettings& GetSettings() const { return m_Settings; }
    /// Takes over the settings of an earlier runtime of the same constant.
    void ApplySettings(const AudioMixerSettings& settings);

    // --- Parameters that scripts may set, by their place in the constant ---

    void SetExposedParameter(int32_t index, float value) { m_Settings.exposedValues[size_t(index)] = value; }
    void ClearExposedParameter(int32_t index) { m_Settings.exposedValues[size_t(index)] = kNotSet; }
    void ClearAllExposedParameters();
    float GetExposedParameter(int32_t index) const;

private:
    using EffectConstant = AudioMixerConstant::EffectConstant;

    static constexpr float kNotSet = -std::numeric_limits<float>::infinity();
    static constexpr float kSuspendAtAnyLevel = 10000; // for UpdateMixer: a threshold above every level

    // Building
    void CreateGroups(const char* name);
    void CreateSideChainBuffers();
    void CreateEffects();
    SoundKit::DSP* CreateUnit(const EffectConstant& constant, AudioMixerEffect& effect);
    SoundKit::DSP* CreateEmbeddedFader(uint32_t group);
    void CreateVUFaders();
    void ConnectEffects();
    void ConnectWetMix(AudioMixerEffect& effect);
    const AudioPluginEffectEntry* FindPluginEffect(const EffectConstant& constant) const;
    void MoveForeignGroups();

    // Updating: AudioMixerUpdate.cpp
    void AdvanceTransition(float deltaTime);
    void EvaluateSnapshot();
    void EvaluateBlend();
    void ApplyExposedValues();
    void ApplyGroups();
    void ApplyEffects();
    void ApplyWetLevel(uint32_t effect);
    void ApplyBypass(uint32_t effect);
    void SuspendWhenSilent(float threshold);
    int32_t GetEchoDelay() const;
    void BeginTransition(float duration);
    bool HasChanged(uint32_t parameter) const { return !(m_CurrentValues[parameter] == m_AppliedValues[parameter]); }

    int32_t FindGroup(const GUID& group) const;
    static bool IsChannelGroupPlaying(const SoundKit::ChannelGroup& group);
    /// Logs a call of the sound kit that failed. The mixer goes on with what there is.
    static void Check(SoundKit::Result result, std::source_location place = std::source_location::current());

    const AudioMixerConstant& m_Constant;
    SoundKit::System& m_System;

    dynamic_array<SoundKit::ChannelGroup*> m_ChannelGroups{kMemAudio};
    SoundKit::ChannelGroup* m_MuteGroup = nullptr; // what plays into it is silent
    dynamic_array<bool> m_GroupMuted{kMemAudio};
    std::unique_ptr<AudioMixerFader[]> m_GroupFaders;
    std::unique_ptr<AudioMixerFader[]> m_EmbeddedFaders;
    std::unique_ptr<AudioMixerEffect[]> m_Effects;
    dynamic_array<float> m_SideChainBlock{kMemAudio};

    // These have an element for each parameter.
    dynamic_array<float> m_CurrentValues{kMemAudio};
    dynamic_array<float> m_AppliedValues{kMemAudio};

    AudioMixerSettings m_Settings;
};

/// Converts decibels to a factor of the amplitude, which is 0 from -80 down.
float GetMixerGain(float decibels);
