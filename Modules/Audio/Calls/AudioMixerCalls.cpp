/*
 * Lets scripts drive an audio mixer: its output group and update mode, its snapshots, its groups
 * and its named float parameters. Most calls check their arguments and hand over to the mixer.
 * Names arrive as pointers that may be null, and are tested before they are dereferenced. Blending
 * several snapshots takes the most work, since script wrappers must first be turned into snapshots
 * that belong to this very mixer.
 */
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Mixer/AudioMixer.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Mixer/AudioMixerSnapshot.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/LogEntry.h"

#define MIXER "QuarnEngine.Audio.AudioMixer"

namespace
{
// Logs a null name and returns false, so that callers can put it before the dereference in the
// same expression. An empty name counts as given.
bool IsGiven(const core::string* name, const char* method)
{
    if (!name)
        LogError("Passed null argument to '%s'.", method);
    return name != nullptr;
}

// Checks all snapshots and the number of weights before it touches the mixer, so a bad argument
// starts no transition. The first bad snapshot ends the loop, and its exception is the one the
// script gets.
void TransitionToSnapshots(AudioMixer& self, std::span<const ScriptingObjectPtr> wrappers,
                           std::span<const float> weights, float timeToReach, ScriptingExceptionPtr* exception)
{
    dynamic_array<AudioMixerSnapshot*> snapshots(kMemTempAlloc);
    for (const ScriptingObjectPtr wrapper : wrappers)
    {
        AudioMixerSnapshot* snapshot = PPtr<AudioMixerSnapshot>(GetInstanceIDFromScriptingWrapper(wrapper));
        // The null case comes first, because the other branch asks the snapshot for its mixer and
        // name.
        if (!snapshot)
            *exception = CreateArgumentException(
                "null Snapshot passed to AudioMixer.TransitionToSnapshots of AudioMixer '%s'", self.GetName());
        else if (snapshot->GetAudioMixer() != PPtr<AudioMixer>(&self))
            *exception = CreateArgumentException(
                "Snapshot '%s' passed to AudioMixer.TransitionToSnapshots is not a snapshot from AudioMixer '%s'",
                snapshot->GetName(), self.GetName());
        // Reads the caller's exception slot, which must therefore be null on entry; otherwise even
        // a valid snapshot would end the call here.
        if (*exception)
            return;
        snapshots.push_back(snapshot);
    }
    // Weights pair with snapshots by position: 3 snapshots with 2 weights raise the exception. Two
    // empty lists match and are passed on.
    if (snapshots.size() == weights.size())
        self.TransitionToSnapshots(snapshots, weights, timeToReach);
    else
        *exception = CreateArgumentException("Number of items in name and weight lists don't match!");
}
} // namespace

void BindAudioMixerCalls()
{
    BindProperty<&AudioMixer::GetOutputAudioMixerGroup, &AudioMixer::SetOutputAudioMixerGroup>(MIXER,
                                                                                               "outputAudioMixerGroup");
    BindProperty<&AudioMixer::GetUpdateMode, &AudioMixer::SetUpdateMode>(MIXER, "updateMode");

    // A null name logs an error and finds nothing.
    BindInternalCall(MIXER "::FindSnapshot", [](AudioMixer& self, const core::string* name)
                     { return IsGiven(name, "FindSnapshot") ? self.FindSnapshot(*name) : nullptr; });
    BindInternalCall(MIXER "::TransitionToSnapshotInternal",
                     [](AudioMixer& self, AudioMixerSnapshot* snapshot, float timeToReach)
                     { self.TransitionToSnapshot(snapshot, timeToReach); });
    BindInternalCall<&TransitionToSnapshots>(MIXER "::TransitionToSnapshots");

    BindInternalCall(MIXER "::FindMatchingGroups",
                     [](AudioMixer& self, core::string_ref subPath) { return self.FindMatchingGroups(subPath); });
    BindInternalCall<&AudioMixer::GetAbsoluteAudibilityFromGroup>(MIXER "::GetAbsoluteAudibilityFromGroup");

    BindInternalCall(MIXER "::SetFloat", [](AudioMixer& self, const core::string* name, float value)
                     { return IsGiven(name, "SetFloat") && self.SetFloat(*name, value); });
    // Unlike SetFloat, a null name gives false here without a log entry. GetFloat does the same
    // and leaves the value as it was.
    BindInternalCall(MIXER "::ClearFloat",
                     [](AudioMixer& self, const core::string* name) { return name && self.ClearFloat(*name); });
    BindInternalCall(MIXER "::GetFloat", [](AudioMixer& self, const core::string* name, float& value)
                     { return name && self.GetFloat(*name, value); });

    BindProperty<&AudioMixerGroup::GetAudioMixer>("QuarnEngine.Audio.AudioMixerGroup", "audioMixer");
    BindProperty<&AudioMixerSnapshot::GetAudioMixer>("QuarnEngine.Audio.AudioMixerSnapshot", "audioMixer");
}
