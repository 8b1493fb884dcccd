/*
 * Checks the stored layout of a mixer and answers lookups in it. IsConsistent has to have passed
 * before FindGroupsByPath is used, which follows parent numbers without checking them again. Group
 * and effect names are found by counting zeros in a buffer, snapshots and exposed parameters by
 * the hash of their name.
 */
#include "Modules/Audio/Mixer/AudioMixerConstant.h"

#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/String.h"

#include <algorithm>

namespace
{
bool AreAllBelow(const dynamic_array<uint32_t>& indices, size_t limit)
{
    return std::ranges::all_of(indices, [&](uint32_t index) { return index < limit; });
}
} // namespace

bool AudioMixerConstant::IsTree() const
{
    if (groups.empty() || groups[0].parentConstantIndex >= 0)
        return false;
    for (const GroupConstant& group : groups)
    {
        size_t steps = 0;
        // In a tree of n groups the way up takes at most n - 1 steps, so the nth step proves a
        // loop. If groups 1 and 2 of three are each other's parent, the third step from group 1
        // gives false.
        for (const GroupConstant* at = &group; at != &groups[0]; at = &groups[size_t(at->parentConstantIndex)])
            if (at->parentConstantIndex < 0 || size_t(at->parentConstantIndex) >= groups.size() ||
                ++steps == groups.size())
                return false;
    }
    return true;
}

bool AudioMixerConstant::IsConsistent() const
{
    // An empty snapshot list has to be refused here, because GetParameterCount reads the first
    // snapshot.
    if (!IsTree() || groupGUIDs.size() != groups.size() || snapshots.empty() ||
        exposedParameterNames.size() != exposedParameterIndices.size())
        return false;
    const size_t count = GetParameterCount();
    const auto isGroupSound = [&](const GroupConstant& group)
    { return group.volumeIndex < count && group.pitchIndex < count; };
    const auto isEffectSound = [&](const EffectConstant& effect)
    {
        // The wet mix level and the send target may be kNone; the group and the parameters may
        // not.
        return effect.groupConstantIndex < groups.size() && AreAllBelow(effect.parameterIndices, count) &&
               (effect.wetMixLevelIndex == kNone || effect.wetMixLevelIndex < count) &&
               (effect.sendTargetEffectIndex == kNone || effect.sendTargetEffectIndex < effects.size());
    };
    const auto isSnapshotSound = [&](const SnapshotConstant& snapshot)
    {
        return snapshot.values.size() == count && AreAllBelow(snapshot.transitionIndices, count) &&
               snapshot.transitionTypes.size() == snapshot.transitionIndices.size();
    };
    return AreAllBelow(exposedParameterIndices, count) && std::ranges::all_of(groups, isGroupSound) &&
           std::ranges::all_of(effects, isEffectSound) && std::ranges::all_of(snapshots, isSnapshotSound);
}

// --- Names ---

core::string_ref AudioMixerConstant::GetName(const dynamic_array<char>& names, uint32_t index)
{
    const char* name = names.begin();
    const char* end = std::find(name, names.end(), '\0');
    // Each round skips one name. With A and B stored, number 1 gives B, while number 3 reaches the
    // end with one still to count and gives an empty result.
    for (; index > 0 && end != names.end(); --index)
    {
        name = end + 1;
        end = std::find(name, names.end(), '\0');
    }
    return index == 0 ? core::string_ref(name, size_t(end - name)) : core::string_ref();
}

core::string_ref AudioMixerConstant::GetPluginEffectName(const EffectConstant& effect) const
{
    // Type 1000 takes the first name in the buffer, 1001 the second.
    return effect.type >= kFirstPluginEffect
               ? GetName(pluginEffectNameBuffer, uint32_t(effect.type - kFirstPluginEffect))
               : core::string_ref();
}

uint32_t AudioMixerConstant::FindSnapshotFromName(core::string_ref name) const
{
    const auto found = std::ranges::find(snapshots, HashName(name), &SnapshotConstant::nameHash);
    return found != snapshots.end() ? uint32_t(found - snapshots.begin()) : kNone;
}

int32_t AudioMixerConstant::FindExposedParameter(core::string_ref name) const
{
    const auto found = std::ranges::find(exposedParameterNames, HashName(name));
    return found != exposedParameterNames.end() ? int32_t(found - exposedParameterNames.begin()) : -1;
}

void AudioMixerConstant::FindGroupsByPath(core::string_ref subPath, dynamic_array<GUID>& found) const
{
    found.clear();
    for (uint32_t group = 0; group < groups.size(); ++group)
    {
        core::string path(kMemTempAlloc);
        // Each parent goes in front: /Drums, /Music/Drums, /Master/Music/Drums. So a search for
        // Music also finds the groups below it. The walk ends at the first group's negative
        // parent.
        for (int32_t at = int32_t(group); at >= 0; at = groups[size_t(at)].parentConstantIndex)
            path = core::string("/") + GetGroupName(uint32_t(at)) + path;
        if (path.find(subPath) != core::string::npos)
            found.push_back(groupGUIDs[group]);
    }
}
