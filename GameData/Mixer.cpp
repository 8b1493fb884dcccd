/*
 * Describes an audio mixer as serialized objects: the mixer itself and one object for each group
 * and snapshot, which refer back to it. Groups, effects and exposed parameters point by index into
 * one shared list of values, whose entries hold numbers by snapshot. AddTo is the last step: it
 * checks the indices, reserves places so that objects can refer to each other, and writes the
 * mixer when the rest is there. DescribeConstant puts the same data into flat lists, where links
 * are indices and many names are hashes.
 */
#include "GameData/Mixer.h"

#include "GameData/AnimatorController.h"

#include <algorithm>
#include <stdexcept>

namespace GameData
{

namespace
{
// Clears the alignment of the first child in a copy of the field, so the field must have a child,
// as those made by Vector do.
Field Unpadded(Field sequence)
{
    sequence.children[0].aligned = false;
    return sequence;
}

// Lists in the mixer's constant go through here, so that they bring no padding of their own. Where
// it is wanted, the caller adds it, as Names does.
template <class Value, class Describe>
Field List(std::string name, const std::vector<Value>& values, Describe describe)
{
    return Unpadded(Vector(std::move(name), values, describe));
}

Field Numbers(std::string name, const std::vector<uint32_t>& values)
{
    return List(std::move(name), values, [](uint32_t value) { return UInt("data", value); });
}

// The same owner and index give the same GUID again. That is how the IDs AddTo writes into groups
// and snapshots match the lists in DescribeConstant, so both places must pass the same owner text.
Hash128 MakeGUID(const std::string& owner, size_t index)
{
    return {NameID(owner), uint32_t(index), 3, 4};
}

Field GUIDs(std::string name, const std::string& owner, size_t count)
{
    std::vector<Hash128> guids;
    for (size_t i = 0; i < count; ++i)
        guids.push_back(MakeGUID(owner, i));
    return List(std::move(name), guids, [](const Hash128& guid) { return Guid("data", guid); });
}

// Joins the names into one run of characters, each name closed by a zero: "Master" and "SFX" take
// 7 + 4 = 11. Going through uint8_t keeps characters above 127 from turning negative.
Field Names(std::string name, const std::vector<std::string>& names)
{
    std::vector<char> buffer;
    for (const std::string& text : names)
        buffer.insert(buffer.end(), text.c_str(), text.c_str() + text.size() + 1);
    return List(std::move(name), buffer, [](char c) { return Number("char", "data", uint8_t(c), 1); }).Align();
}
} // namespace

// The master is group 0 and the only one without a parent. Check and DescribeMixer rely on its
// place.
StoredMixer::StoredMixer(std::string name) : name(std::move(name))
{
    AddGroup("Master", -1);
}

// A group brings two values along, each with one number that holds for all snapshots. The index
// returned can be the parent of groups added later.
uint32_t StoredMixer::AddGroup(std::string groupName, int32_t parent)
{
    groups.push_back({.name = std::move(groupName), .parent = parent});
    values.push_back({0});
    values.push_back({1});
    return uint32_t(groups.size()) - 1;
}

// Takes one number for each snapshot, or fewer, in which case the last one holds for the remaining
// snapshots. The index returned is what effects and exposed parameters refer to.
uint32_t StoredMixer::AddValue(std::vector<float> bySnapshot)
{
    values.push_back(std::move(bySnapshot));
    return uint32_t(values.size()) - 1;
}

Field StoredMixer::DescribeConstant() const
{
    // List passes on just the element, but describing a group takes its position too, for its
    // volume and pitch. So the list is made of positions, as it is for the snapshots below.
    std::vector<uint32_t> groupIndices(groups.size());
    for (uint32_t i = 0; i < groups.size(); ++i)
        groupIndices[i] = i;
    const auto describeGroup = [&](uint32_t index)
    {
        const Group& group = groups[index];
        return Struct("data", "GroupConstant",
                      {Int("parentConstantIndex", group.parent), UInt("volumeIndex", Volume(index)),
                       UInt("pitchIndex", Pitch(index)), Bool("mute", group.mute), Bool("solo", group.solo),
                       Bool("bypassEffects", group.bypassEffects).Align()});
    };
    const auto describeEffect = [](const Effect& effect)
    {
        return Struct("data", "EffectConstant",
                      {Int("type", effect.type), UInt("groupConstantIndex", effect.group),
                       UInt("sendTargetEffectIndex", effect.sendTarget), UInt("wetMixLevelIndex", effect.wetMixLevel),
                       UInt("prevEffectIndex", kNone), Bool("bypass", effect.bypass).Align(),
                       Numbers("parameterIndices", effect.parameters)});
    };
    std::vector<uint32_t> snapshotIndices(snapshots.size());
    for (uint32_t i = 0; i < snapshots.size(); ++i)
        snapshotIndices[i] = i;
    // Two parallel lists: entry i of both belongs to the same transition. All snapshots get the
    // same ones.
    std::vector<uint32_t> transitionIndices, transitionTypes;
    for (const auto& [index, type] : transitions)
    {
        transitionIndices.push_back(index);
        transitionTypes.push_back(type);
    }
    const auto describeSnapshot = [&](uint32_t index) // without any it is asked for the first, to see its layout
    {
        // Picks this snapshot's number from each value, or the last one there is. For snapshot 2,
        // {0, -10} gives min(2, 1) = 1 and so -10, and {0.5} gives 0.5.
        std::vector<float> snapshotValues;
        for (const std::vector<float>& value : values)
            snapshotValues.push_back(value[std::min(size_t(index), value.size() - 1)]);
        return Struct("data", "SnapshotConstant",
                      {UInt("nameHash", snapshots.empty() ? 0 : NameID(snapshots[index])),
                       List("values", snapshotValues, [](float value) { return Float("data", value); }),
                       Numbers("transitionTypes", transitionTypes), Numbers("transitionIndices", transitionIndices)});
    };
    std::vector<std::string> groupNames;
    for (const Group& group : groups)
        groupNames.push_back(group.name);
    // Parallel again: the hash of a parameter's name and the index of its value stand at the same
    // position.
    std::vector<uint32_t> exposedNames, exposedIndices;
    for (const auto& [parameter, index] : exposed)
    {
        exposedNames.push_back(NameID(parameter));
        exposedIndices.push_back(index);
    }
    // GUIDs and names belong to their groups, effects or snapshots by position, so these lists
    // have to keep the order of the originals.
    return Struct("m_MixerConstant", "AudioMixerConstant",
                  {List("groups", groupIndices, describeGroup), GUIDs("groupGUIDs", name, groups.size()),
                   List("effects", effects, describeEffect), GUIDs("effectGUIDs", name + "'s effects", effects.size()),
                   UInt("numSideChainBuffers", 0), List("snapshots", snapshotIndices, describeSnapshot),
                   GUIDs("snapshotGUIDs", name + "'s snapshots", snapshots.size()),
                   Names("groupNameBuffer", groupNames), Names("snapshotNameBuffer", snapshots),
                   Names("pluginEffectNameBuffer", plugins), Numbers("exposedParameterNames", exposedNames),
                   Numbers("exposedParameterIndices", exposedIndices)});
}

// Needs the references that AddTo fills in, so it can't be called sooner. The pathID is the one
// reserved there, which groups and snapshots already point to. The first snapshot is the one to
// start with, and without any the reference stays empty.
StoredObject StoredMixer::DescribeMixer() const
{
    return {.classID = 240,
            .className = "AudioMixer",
            .fields = {String("m_Name", name, 0x80001), Reference("m_OutputGroup", "AudioMixerGroup", output),
                       Reference("m_MasterGroup", "AudioMixerGroup", groups[0].object),
                       References("m_Snapshots", "AudioMixerSnapshot", snapshotObjects),
                       Reference("m_StartSnapshot", "AudioMixerSnapshot",
                                 snapshotObjects.empty() ? ObjectRef() : snapshotObjects[0]),
                       Float("m_SuspendThreshold", -80), Bool("m_EnableSuspend", true).Align(),
                       Int("m_UpdateMode", 0).Align(), DescribeConstant().Align()},
            .pathID = object.pathID};
}

/// With a faulty mixer, the engine would play everything as if there were none.
void StoredMixer::Check() const
{
    const auto expect = [&](bool isGood, const std::string& fault)
    {
        if (!isGood)
            throw std::invalid_argument("mixer \"" + name + "\": " + fault);
    };
    const auto expectValue = [&](uint32_t index, const std::string& owner)
    { expect(index < values.size(), owner + " has value " + std::to_string(index) + ", which isn't there"); };
    // The master is skipped, as its parent is -1. For the others, a parent with a smaller index
    // rules out circles and a second root.
    for (size_t i = 1; i < groups.size(); ++i)
        expect(groups[i].parent >= 0 && size_t(groups[i].parent) < i,
               "the parent of group \"" + groups[i].name + "\" doesn't stand before it");
    for (const Effect& effect : effects)
    {
        const std::string owner = "an effect of type " + std::to_string(effect.type);
        expect(effect.group < groups.size(), owner + " has no group");
        for (const uint32_t index : effect.parameters)
            expectValue(index, owner);
    }
    for (const auto& [parameter, index] : exposed)
        expectValue(index, "\"" + parameter + "\"");
    // DescribeConstant takes size() - 1 of each value, which would wrap around for an empty one.
    for (size_t i = 0; i < values.size(); ++i)
        expect(!values[i].empty(), "value " + std::to_string(i) + " is empty");
}

void StoredMixer::AddTo(SerializedFile& file)
{
    Check();
    // Groups refer to the mixer, to their children and are referred to by the mixer, so all of
    // them need their places before the first is written.
    object = file.Reserve();
    for (Group& group : groups)
        group.object = file.Reserve();
    for (size_t i = 0; i < groups.size(); ++i)
    {
        // Children aren't stored but found by their parent's index, in the order in which the
        // groups were added.
        std::vector<ObjectRef> children;
        for (const Group& group : groups)
            if (group.parent == int32_t(i))
                children.push_back(group.object);
        file.Add(
            {.classID = 273,
             .className = "AudioMixerGroup",
             .fields = {String("m_Name", groups[i].name, 0x80001), Reference("m_AudioMixer", "AudioMixer", object),
                        Guid("m_GroupID", MakeGUID(name, i)), References("m_Children", "AudioMixerGroup", children)},
             .pathID = groups[i].object.pathID});
    }
    // Snapshots need no reserved places, since nothing refers to them until the mixer is written.
    for (size_t i = 0; i < snapshots.size(); ++i)
        snapshotObjects.push_back(file.Add(
            {.classID = 272,
             .className = "AudioMixerSnapshot",
             .fields = {String("m_Name", snapshots[i], 0x80001), Reference("m_AudioMixer", "AudioMixer", object),
                        Guid("m_SnapshotID", MakeGUID(name + "'s snapshots", i))}}));
    // The mixer comes last because it lists the snapshot objects that the loop above has just
    // collected.
    file.Add(DescribeMixer());
}

} // namespace GameData
