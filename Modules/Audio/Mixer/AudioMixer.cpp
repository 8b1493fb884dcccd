/*
 * Runs a mixer asset: its runtime is built from the saved constant data when it is first needed,
 * and thrown away when the data is read again or the object goes. Most public calls pass through
 * IsReady, which builds the runtime or reports that it can't. Routing links a mixer to a group of
 * another mixer or to the device output, and reconnects the sources and mixers that play into it.
 * Settings outlive a released runtime in m_KeptSettings, except when new data is read. Snapshots
 * and exposed parameters are looked up by name in the constant and then passed to the runtime by
 * index.
 */
#include "Modules/Audio/Mixer/AudioMixer.h"

#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/FastPower.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Mixer/AudioMixerSnapshot.h"
#include "Modules/Audio/Mixer/GroupSink.h"
#include "Modules/Audio/MixerRuntime/AudioMixerRuntime.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"

#include <algorithm>
#include <limits>

REGISTER_NATIVE_CLASS(AudioMixer, "Audio")

template <class TransferFunction>
void AudioMixer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_OutputGroup, "m_OutputGroup");
    transfer.Transfer(m_MasterGroup, "m_MasterGroup");
    transfer.Transfer(m_Snapshots, "m_Snapshots");
    transfer.Transfer(m_StartSnapshot, "m_StartSnapshot");
    transfer.Transfer(m_SuspendThreshold, "m_SuspendThreshold");
    transfer.Transfer(m_EnableSuspend, "m_EnableSuspend");
    transfer.Align();
    TransferEnum(transfer, m_UpdateMode, "m_UpdateMode");
    transfer.Align();

    if (TransferFunction::kIsReading)
    {
        ReleaseRuntime(); // it uses the old data
        // This has to follow ReleaseRuntime, which saves the settings of the old runtime. They
        // belong to the old data and must not be applied to the new.
        m_KeptSettings.reset();
    }
    // The error does not stop the writing; the empty constant is still saved, and such a mixer
    // cannot be initialized.
    if (TransferFunction::kIsWriting && m_MixerConstant.groups.empty())
        LogError("Unable to generate valid runtime data for serialization of AudioMixer: %s.", GetName());
    transfer.Transfer(m_MixerConstant, "m_MixerConstant");
    transfer.Align();
    // Data that does not hold together is replaced by an empty constant. EnsureInitialized then
    // refuses it, so no runtime works on it.
    if (TransferFunction::kIsReading && !m_MixerConstant.IsConsistent())
        m_MixerConstant = {};
}
IMPLEMENT_OBJECT_TRANSFER(AudioMixer)

AudioMixer::AudioMixer(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

AudioMixer::~AudioMixer() = default;

void AudioMixer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // This only puts the mixer on the manager's list. The runtime waits until something needs it.
    if (AudioManager* manager = GetAudioManagerPtr())
        manager->AddMixer(m_ListNode);
}

void AudioMixer::MainThreadCleanup()
{
    ReleaseRuntime();
    m_ListNode.Unlink();
    Super::MainThreadCleanup();
}

void AudioMixer::CheckConsistency()
{
    Super::CheckConsistency();
    // The cast yields null for a start snapshot that is unset or gone, and the first one in the
    // list takes its place.
    if (static_cast<AudioMixerSnapshot*>(m_StartSnapshot))
        return;
    m_StartSnapshot = m_Snapshots.empty() ? PPtr<AudioMixerSnapshot>() : m_Snapshots[0];
    ReportObjectChanged(this);
}

void AudioMixer::Reset()
{
    Super::Reset();
    m_SuspendThreshold = -80;
    m_EnableSuspend = true;
}

// --- Getting to work ---

bool AudioMixer::EnsureInitialized()
{
    // This early return also ends the recursion: the routing below calls IsReady, which comes back
    // here after m_Runtime has been set.
    if (m_Runtime)
        return true;
    SoundKit::System* system = IsAudioDisabled() ? nullptr : GetAudioManager().GetFMODSystem();
    if (!system || m_MixerConstant.groups.empty())
        return false;
    m_Runtime = std::make_unique<AudioMixerRuntime>(
        m_MixerConstant, *system, int32_t(GetSnapshotIndex(m_StartSnapshot)), m_EnableSuspend, GetName());
    // The settings come from the last runtime, so the mixer goes on as it was, for instance after
    // a new sound system.
    if (m_KeptSettings)
        m_Runtime->ApplySettings(*m_KeptSettings);
    UpdateGroupSinks();
    ApplyMuteAndSolo();
    // The mixer that this one plays into may not be running yet. Its RouteOutput starts it if need
    // be. Mixers that lead to each other in a ring do not loop here, as each has its runtime
    // before it routes.
    if (const AudioMixerGroup* output = m_OutputGroup)
        if (AudioMixer* mixer = output->GetAudioMixer(); mixer && mixer != this)
            mixer->RouteOutput();
    RouteOutput();
    m_Runtime->UpdateBypass();
    return true;
}

bool AudioMixer::IsReady()
{
    if (IsAudioDisabled())
        return false;
    const bool isReady = EnsureInitialized();
    // The instance ID goes with the message, and a disabled sound system has already returned
    // false above without one.
    if (!isReady)
        LogStringOnce(core::Format("Mixer is not initialized\nIt is '%s'", GetName()), kError,
                      GetInstanceID()); // it is asked in each frame
    return isReady;
}

void AudioMixer::ReleaseRuntime()
{
    // The sinks go while the runtime still exists, and the settings are read before it is
    // destroyed. Without a runtime, settings kept earlier stay as they are, so calling this twice
    // loses nothing.
    ReleaseGroupSinks();
    if (m_Runtime)
        m_KeptSettings = std::make_unique<AudioMixerSettings>(m_Runtime->GetSettings());
    m_Runtime.reset();
}

/// Solo makes all other groups silent, muted or not.
void AudioMixer::ApplyMuteAndSolo()
{
    using GroupConstant = AudioMixerConstant::GroupConstant;
    const auto& groups = m_MixerConstant.groups;
    const bool hasSolo = std::ranges::any_of(groups, &GroupConstant::solo);
    // Walks from the group up through its parents, so a flag counts for the whole branch below it.
    // The walk ends at a negative parent index, which the topmost group must have.
    const auto isInside = [&](size_t group, bool GroupConstant::*flag)
    {
        for (int32_t at = int32_t(group); at >= 0; at = groups[size_t(at)].parentConstantIndex)
            if (groups[size_t(at)].*flag)
                return true;
        return false;
    };
    // Take group 0 with child 1, which has child 2. A mute on 1 gives false, true, true; a solo on
    // 1 gives true, false, false, and then the mute flags are not looked at.
    for (size_t i = 0; i < groups.size(); ++i)
        m_Runtime->SetGroupMuteState(uint32_t(i),
                                     hasSolo ? !isInside(i, &GroupConstant::solo) : isInside(i, &GroupConstant::mute));
}

float AudioMixer::GetSuspendThreshold() const
{
    // Turns decibels into a power ratio, 10 to the power of a tenth of the threshold, by way of 2
    // to the power of 3.323, which is about 10. The default of -80 gives about 0.00000001. With
    // suspending switched off, the threshold is 0.
    return m_EnableSuspend ? FastExp2(m_SuspendThreshold * 0.1F * 3.3229959F) : 0;
}

void AudioMixer::Update()
{
    if (!IsReady())
        return;
    const TimeHolder& time = GetTimeManager().GetActiveTime();
    // In normal mode the mixer follows game time; otherwise its transitions get the time that goes
    // on during a pause.
    m_Runtime->UpdateMixer(m_UpdateMode == kNormal ? time.m_DeltaTime : time.GetUnpausedDeltaTime(),
                           GetSuspendThreshold());
}

// --- Where it plays ---

SoundKit::ChannelGroup* AudioMixer::GetGroupChannelGroup(const AudioMixerGroup& group)
{
    // The group must be one of this mixer's, since its ID is looked up in this runtime. Asking may
    // also start the mixer.
    return IsReady() ? m_Runtime->GetGroupChannelGroup(group.GetGroupID()) : nullptr;
}

/// Whether what the group plays comes to this mixer. Files may lead other mixers in a ring.
bool AudioMixer::IsCircularRouting(const AudioMixerGroup* group) const
{
    // Follows the outputs from mixer to mixer. If A is to play into B and B plays into A, the
    // second turn meets A and returns true. If B and C play into each other, B is met twice and
    // the answer for A is false; without the list the walk would not end.
    dynamic_array<const AudioMixer*> met(kMemTempAlloc);
    while (group)
    {
        const AudioMixer* mixer = group->GetAudioMixer();
        if (mixer == this)
            return true;
        if (!mixer || contains(met, mixer))
            return false;
        met.push_back(mixer);
        group = mixer->m_OutputGroup;
    }
    return false;
}

void AudioMixer::ConnectOutput()
{
    if (!IsReady())
        return;
    SoundKit::ChannelGroup* target = nullptr;
    if (const AudioMixerGroup* group = m_OutputGroup)
    {
        // A ring is treated like a missing target: both log the error and play to the device. A
        // mixer without an output group goes there too, but silently.
        AudioMixer* mixer = IsCircularRouting(group) ? nullptr : static_cast<AudioMixer*>(group->GetAudioMixer());
        target = mixer ? mixer->GetGroupChannelGroup(*group) : nullptr;
        if (!target)
            LogError("Invalid AudioMixerGroup output for mixer: %s, routing directly to device output.", GetName());
    }
    m_Runtime->AttachToOutput(target ? *target : *GetAudioManager().GetChannelGroup(false, false));
}

/// Connects the mixer's output, and then all that plays into the mixer.
void AudioMixer::RouteOutput()
{
    if (!IsReady())
        return;
    ConnectOutput();
    const auto comesHere = [this](const AudioMixerGroup* group)
    { return group && group->GetAudioMixer().GetInstanceID() == GetInstanceID(); };
    AudioManager& manager = GetAudioManager();
    for (AudioSource& source : manager.GetPlayingSources())
        if (comesHere(source.GetOutputAudioMixerGroup()))
            source.ConnectGroups();
    // Mixers without a runtime are skipped, as they connect when they are initialized. Only their
    // outputs are renewed, because whatever plays into them is still attached to their own groups.
    for (AudioMixer& mixer : manager.GetMixers())
        if (mixer.m_Runtime && comesHere(mixer.m_OutputGroup))
            mixer.ConnectOutput();
}

void AudioMixer::SetOutputAudioMixerGroup(PPtr<AudioMixerGroup> group)
{
    if (IsAudioDisabled() || group == m_OutputGroup)
        return;
    // The check comes before the change, so a refused group leaves the old output in place and
    // connected.
    if (IsCircularRouting(group))
    {
        LogError("Cannot set Output Mixer for AudioMixer: %s, creates curcular routing.", GetName());
        return;
    }
    m_OutputGroup = group;
    ReportObjectChanged(this);
    // ConnectOutput reads m_OutputGroup, so the routing has to come after the assignment.
    RouteOutput();
}

void AudioMixer::WakeUp()
{
    dynamic_array<const AudioMixer*> met(kMemTempAlloc);
    // Sound passes through each mixer down the chain, and one that stayed suspended would hold it
    // up, so all of them are woken. The walk ends at the device output, at a mixer that isn't
    // ready, or at one already met.
    for (AudioMixer* mixer = this; mixer && !contains(met, mixer) && mixer->IsReady();)
    {
        mixer->m_Runtime->SetSuspended(false);
        met.push_back(mixer);
        const AudioMixerGroup* output = mixer->m_OutputGroup;
        mixer = output ? static_cast<AudioMixer*>(output->GetAudioMixer()) : nullptr;
    }
}

// --- Groups ---

dynamic_array<PPtr<AudioMixerGroup>> AudioMixer::FindMatchingGroups(core::string_ref subPath)
{
    dynamic_array<PPtr<AudioMixerGroup>> found(kMemTempAlloc);
    const AudioMixerGroup* master = m_MasterGroup;
    // EnsureInitialized is used rather than IsReady, so a search in a mixer that cannot start
    // returns nothing and logs nothing.
    if (!master || !EnsureInitialized())
        return found;
    dynamic_array<GUID> wanted(kMemTempAlloc);
    // The constant knows paths but not objects, so the search first gets GUIDs and then collects
    // the group objects that bear them, starting from the master group.
    m_MixerConstant.FindGroupsByPath(subPath, wanted);
    master->CollectGroupsByGUID(wanted, found);
    return found;
}

float AudioMixer::GetAbsoluteAudibilityFromGroup(PPtr<AudioMixerGroup> group) const
{
    const AudioMixerGroup* found = group;
    // -1 stands for a missing group or runtime. Unlike most calls here, this one does not start
    // the mixer.
    return found && m_Runtime ? m_Runtime->GetGroupAudibility(found->GetGroupID()) : -1;
}

// --- Snapshots ---

AudioMixerSnapshot* AudioMixer::FindSnapshot(core::string_ref name) const
{
    // The list may hold empty entries. Among equal names the first one wins.
    for (AudioMixerSnapshot* snapshot : m_Snapshots)
        if (snapshot && name == snapshot->GetName())
            return snapshot;
    return nullptr;
}

/// The first one for those that it does not have.
uint32_t AudioMixer::GetSnapshotIndex(const AudioMixerSnapshot* snapshot) const
{
    const char* name = snapshot ? snapshot->GetName() : "";
    // A snapshot is matched by its name, not by the object, so the names within a mixer have to
    // differ.
    const uint32_t index = m_MixerConstant.FindSnapshotFromName(name);
    if (index != AudioMixerConstant::kNone)
        return index;
    LogError("Snapshot name does not exist: %s", name);
    return 0;
}

void AudioMixer::TransitionToSnapshot(const AudioMixerSnapshot* snapshot, float timeToReach)
{
    if (IsReady())
        m_Runtime->TransitionToSnapshot(GetSnapshotIndex(snapshot), timeToReach);
}

void AudioMixer::TransitionToSnapshots(std::span<AudioMixerSnapshot* const> snapshots, std::span<const float> weights,
                                       float timeToReach)
{
    if (!IsReady())
        return;
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    // All names are resolved before anything changes, and a single unknown one drops the whole
    // transition instead of falling back to the first snapshot. The entries must not be null. The
    // indices keep the order of the snapshots, so each weight stays with its own.
    for (const AudioMixerSnapshot* snapshot : snapshots)
    {
        const uint32_t index = m_MixerConstant.FindSnapshotFromName(snapshot->GetName());
        if (index == AudioMixerConstant::kNone)
        {
            LogError("Snapshot name does not exist: %s", snapshot->GetName());
            return;
        }
        indices.push_back(index);
    }
    m_Runtime->TransitionToSnapshots(indices, weights, timeToReach);
}

void AudioMixer::ResetToStartSnapshot()
{
    if (!IsReady())
        return;
    // Exposed values are cleared first, so that these parameters follow the snapshot again. The
    // update with no time passed follows at once, so the reset does not wait for the next frame.
    m_Runtime->ClearAllExposedParameters();
    m_Runtime->TransitionToSnapshot(GetSnapshotIndex(m_StartSnapshot), 0);
    m_Runtime->UpdateMixer(0, GetSuspendThreshold());
}

// --- Parameters ---

/// Returns -1 when it cannot be used, which the log says.
int32_t AudioMixer::FindExposedParameter(core::string_ref name)
{
    if (!IsReady())
        return -1;
    // Callers need only test the index: one that isn't negative also means that the runtime
    // exists.
    const int32_t index = m_MixerConstant.FindExposedParameter(name);
    if (index < 0)
        LogWarningObject(GetInstanceID(), "Exposed name does not exist: %s", core::string(name).c_str());
    return index;
}

bool AudioMixer::SetFloat(core::string_ref name, float value)
{
    const int32_t index = FindExposedParameter(name);
    if (index >= 0)
        m_Runtime->SetExposedParameter(index, value);
    return index >= 0;
}

bool AudioMixer::ClearFloat(core::string_ref name)
{
    const int32_t index = FindExposedParameter(name);
    // Clearing gives the parameter back to the snapshots, whereas setting it to some value would
    // keep hold of it.
    if (index >= 0)
        m_Runtime->ClearExposedParameter(index);
    return index >= 0;
}

bool AudioMixer::GetFloat(core::string_ref name, float& value)
{
    const int32_t index = FindExposedParameter(name);
    // Negative infinity stands for no value, both for an unknown name and when the runtime returns
    // it. The caller's variable is written only on success.
    const float found = index >= 0 ? m_Runtime->GetExposedParameter(index) : -std::numeric_limits<float>::infinity();
    if (found == -std::numeric_limits<float>::infinity())
        return false;
    value = found;
    return true;
}
