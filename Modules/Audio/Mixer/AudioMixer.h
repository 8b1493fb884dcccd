#pragma once

#include "Host/Sound/SoundKit.h"
#include "Modules/Audio/Mixer/AudioMixerConstant.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/IntrusiveList.h"

#include <memory>
#include <span>

class AudioMixerGroup;
class AudioMixerRuntime;
struct AudioMixerSettings;
class AudioMixerSnapshot;

/// A mixer: a tree of groups that have volumes and effects. Sources and other mixers play into its groups; it plays
/// into a group of another mixer, or to the listener.
///
///     source.SetOutputAudioMixerGroup(&music);
///     mixer.TransitionToSnapshot(&indoors, 2);
///     mixer.SetFloat("MusicVolume", -12);
///
/// It gets to work when it is first needed, and again after the sound system has restarted. What it consists of comes
/// from a file: without that it can do nothing, and says so in the log.
///
/// Main thread only.
class AudioMixer final : public NamedObject
{
    DECLARE_NATIVE_CLASS(AudioMixer, NamedObject, 240)
    DECLARE_OBJECT_TRANSFER()

public:
    /// The clock by which transitions go. Scripts know the numbers.
    enum AudioMixerUpdateMode : int32_t
    {
        kNormal = 0,
        kUnscaledTime = 1 ///< its transitions go on while the game's time stands still
    };

    AudioMixer(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;

    // --- Parameters that the mixer shows to scripts. False where there is no such parameter. ---

    bool SetFloat(core::string_ref name, float value); ///< in place of the snapshots' values
    bool ClearFloat(core::string_ref name);
    bool GetFloat(core::string_ref name, float& value);

    // --- Snapshots. Times are in seconds. ---

    AudioMixerSnapshot* FindSnapshot(core::string_ref name) const;
    void TransitionToSnapshot(const AudioMixerSnapshot* snapshot, float timeToReach);
    /// Changes to a blend of snapshots. There are as many weights as snapshots.
    void TransitionToSnapshots(std::span<AudioMixerSnapshot* const> snapshots, std::span<const float> weights,
                               float timeToReach);
    /// Goes back to the first snapshot at once, and forgets what scripts have set.
    void ResetToStartSnapshot();

    // --- Groups ---

    /// Finds the groups that have this in their path, such as "Music/Drums".
    dynamic_array<PPtr<AudioMixerGroup>> FindMatchingGroups(core::string_ref subPath);
    float GetAbsoluteAudibilityFromGroup(PPtr<AudioMixerGroup> group) const; ///< -1 when it is not at work

    PPtr<AudioMixerGroup> GetOutputAudioMixerGroup() const { return m_OutputGroup; }
    /// Sets the group into which the mixer plays. Groups that lead back to this mixer are refused.
    void SetOutputAudioMixerGroup(PPtr<AudioMixerGroup> group);
    AudioMixerUpdateMode GetUpdateMode() const { return m_UpdateMode; }
    void SetUpdateMode(AudioMixerUpdateMode mode) { m_UpdateMode = mode; }

    // --- For those who play into it ---

    /// The sound kit's group for a group of this mixer. Null when there is no such group.
    SoundKit::ChannelGroup* GetGroupChannelGroup(const AudioMixerGroup& group);
    /// Wakes a mixer that rests because nobody plays, and the mixers that it plays into.
    void WakeUp();

    // --- For the audio manager ---

    void Update();
    void ReleaseRuntime(); ///< called when the sound system stops. What the game has set stays, for the next one.

    // See AudioRenderer::AddMixerGroupSink
    bool AddGroupSink(const AudioMixerGroup& group, float* buffer, uint32_t length, bool isExcluded);
    void UpdateGroupSinks(); ///< called before a block is rendered
    void ClearGroupSinks();  ///< called after it: a sink is for one frame
    void ReleaseGroupSinks();

private:
    struct GroupSink;

    ~AudioMixer() override;

    bool EnsureInitialized();
    /// Like EnsureInitialized, but logs an error if the mixer isn't ready, for callers who cannot go on without it.
    bool IsReady();
    void ApplyMuteAndSolo();
    void ConnectOutput();
    void RouteOutput();
    bool IsCircularRouting(const AudioMixerGroup* group) const;
    int32_t FindExposedParameter(core::string_ref name);
    uint32_t GetSnapshotIndex(const AudioMixerSnapshot* snapshot) const;
    float GetSuspendThreshold() const;

    PPtr<AudioMixerGroup> m_OutputGroup;
    PPtr<AudioMixerGroup> m_MasterGroup;
    dynamic_array<PPtr<AudioMixerSnapshot>> m_Snapshots{kMemAudio};
    PPtr<AudioMixerSnapshot> m_StartSnapshot;
    float m_SuspendThreshold = -80; // in decibels
    bool m_EnableSuspend = true;
    AudioMixerUpdateMode m_UpdateMode = kNormal;
    AudioMixerConstant m_MixerConstant; // without groups, the mixer has none

    std::unique_ptr<AudioMixerRuntime> m_Runtime;
    std::unique_ptr<AudioMixerSettings> m_KeptSettings; // of the previous runtime
    dynamic_array<std::unique_ptr<GroupSink>> m_GroupSinks{kMemAudio};
    ListNode<AudioMixer> m_ListNode{this};
};
