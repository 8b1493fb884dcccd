#pragma once

#include "GameData/SerializedFile.h"

#include <map>
#include <string>
#include <vector>

namespace GameData
{

/// Describes a mixer, and writes its objects into a file.
///
///     StoredMixer mixer;
///     const uint32_t music = mixer.AddGroup("Music");
///     mixer.values[mixer.Volume(music)] = {-6, -20}; // in the first snapshot, and in the second
///     mixer.snapshots = {"Day", "Night"};
///     mixer.AddTo(scene);
///     ... Reference("OutputAudioMixerGroup", "AudioMixerGroup", mixer.groups[music].object)
struct StoredMixer
{
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    struct Group
    {
        std::string name;
        int32_t parent = 0;
        bool mute = false;
        bool solo = false;
        bool bypassEffects = false;
        ObjectRef object = {}; // once it is in a file
    };
    struct Effect
    {
        int32_t type;
        uint32_t group;
        uint32_t sendTarget = kNone;
        uint32_t wetMixLevel = kNone; // a value's place
        std::vector<uint32_t> parameters = {};
        bool bypass = false;
    };

    explicit StoredMixer(std::string name = "Mixer");

    uint32_t AddGroup(std::string name, int32_t parent = 0);
    uint32_t AddValue(std::vector<float> bySnapshot); ///< the last one holds for the rest
    static uint32_t Volume(uint32_t group) { return 2 * group; }
    static uint32_t Pitch(uint32_t group) { return 2 * group + 1; }

    /// The name of the constant's fields is that of the type tree.
    Field DescribeConstant() const;
    StoredObject DescribeMixer() const;
    void AddTo(SerializedFile& file); ///< throws where it speaks of a group or a value that it hasn't

    std::string name;
    std::vector<Group> groups; // the first one is the master
    std::vector<Effect> effects;
    std::vector<std::string> snapshots = {"Start"};
    std::vector<std::vector<float>> values; // all groups come before other values
    std::map<std::string, uint32_t> exposed;
    std::vector<std::string> plugins;
    std::map<uint32_t, uint32_t> transitions; // the curves of some values, in all snapshots
    ObjectRef output;
    ObjectRef object;
    std::vector<ObjectRef> snapshotObjects;

private:
    void Check() const;
};

} // namespace GameData
