#pragma once

#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/StringRef.h"

/// An array that is stored without padding behind it.
template <class T>
struct UnpaddedArray : dynamic_array<T>
{
    UnpaddedArray() : dynamic_array<T>(kMemAudio) {}

    static const char* GetTypeString() { return CommonTypeTreeString("vector"); }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.TransferArray(static_cast<dynamic_array<T>&>(*this));
    }
};

/// What a mixer consists of, as it is stored: a tree of groups, their effects, snapshots, and the parameters that
/// scripts may set. All refer to each other by their places in the arrays.
///
/// Whatever can change while the mixer plays is a parameter: a group's volume, say, is the number of one. Each snapshot
/// has a value for every parameter.
struct AudioMixerConstant
{
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    enum EffectType : int32_t
    {
        // The engine's own effects: see AudioMixerEffects.h
        kDuckVolume = -5,
        kReceive = -4,
        kSend = -3,
        kEmbeddedFader = -2,
        // From 1 on there are the effects of the sound kit, and then those of plug-ins, by the place of their name
        kFirstPluginEffect = 1000
    };

    struct GroupConstant
    {
        int32_t parentConstantIndex = -1; ///< -1 for the first group, which all others are in
        uint32_t volumeIndex = 0;         ///< in decibels
        uint32_t pitchIndex = 0;
        bool mute = false;
        bool solo = false;
        bool bypassEffects = false;

        static const char* GetTypeString() { return "GroupConstant"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);
    };

    struct EffectConstant
    {
        int32_t type = -1;
        uint32_t groupConstantIndex = kNone;
        uint32_t sendTargetEffectIndex = kNone;
        uint32_t wetMixLevelIndex = kNone; ///< in decibels
        uint32_t prevEffectIndex = kNone;
        bool bypass = false;
        UnpaddedArray<uint32_t> parameterIndices; ///< for each parameter of the effect

        bool IsPlugin() const { return type == 0 || type >= kFirstPluginEffect; }

        static const char* GetTypeString() { return "EffectConstant"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);
    };

    struct SnapshotConstant
    {
        uint32_t nameHash = 0;
        UnpaddedArray<float> values;
        // How some parameters get there, if not in a straight line
        UnpaddedArray<uint32_t> transitionTypes;
        UnpaddedArray<uint32_t> transitionIndices;

        static const char* GetTypeString() { return "SnapshotConstant"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);
    };

    /// Whether all references lead somewhere, and the groups form a tree. Nobody checks them again.
    bool IsConsistent() const;

    size_t GetParameterCount() const { return snapshots[0].values.size(); }
    uint32_t FindSnapshotFromName(core::string_ref name) const; ///< kNone when there is none
    int32_t FindExposedParameter(core::string_ref name) const;  ///< -1 when there is none
    /// Finds the groups whose path ("/Master/Music/Drums") has this in it.
    void FindGroupsByPath(core::string_ref subPath, dynamic_array<GUID>& found) const;
    core::string_ref GetGroupName(uint32_t group) const { return GetName(groupNameBuffer, group); }
    /// The name of a plug-in's effect. Empty when there is none.
    core::string_ref GetPluginEffectName(const EffectConstant& effect) const;

    static const char* GetTypeString() { return "AudioMixerConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    UnpaddedArray<GroupConstant> groups;
    UnpaddedArray<GUID> groupGUIDs;
    UnpaddedArray<EffectConstant> effects; ///< in the order in which they are applied
    UnpaddedArray<GUID> effectGUIDs;
    uint32_t numSideChainBuffers = 0;
    UnpaddedArray<SnapshotConstant> snapshots;
    UnpaddedArray<GUID> snapshotGUIDs;
    // Names, each with a zero behind it
    UnpaddedArray<char> groupNameBuffer;
    UnpaddedArray<char> snapshotNameBuffer;
    UnpaddedArray<char> pluginEffectNameBuffer;
    UnpaddedArray<uint32_t> exposedParameterNames; ///< hashed
    UnpaddedArray<uint32_t> exposedParameterIndices;

private:
    static core::string_ref GetName(const dynamic_array<char>& names, uint32_t index);
    bool IsTree() const;
};

template <class TransferFunction>
void AudioMixerConstant::GroupConstant::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(parentConstantIndex, "parentConstantIndex");
    transfer.Transfer(volumeIndex, "volumeIndex");
    transfer.Transfer(pitchIndex, "pitchIndex");
    transfer.Transfer(mute, "mute");
    transfer.Transfer(solo, "solo");
    transfer.Transfer(bypassEffects, "bypassEffects");
    transfer.Align();
}

template <class TransferFunction>
void AudioMixerConstant::EffectConstant::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(type, "type");
    transfer.Transfer(groupConstantIndex, "groupConstantIndex");
    transfer.Transfer(sendTargetEffectIndex, "sendTargetEffectIndex");
    transfer.Transfer(wetMixLevelIndex, "wetMixLevelIndex");
    transfer.Transfer(prevEffectIndex, "prevEffectIndex");
    transfer.Transfer(bypass, "bypass");
    transfer.Align();
    transfer.Transfer(parameterIndices, "parameterIndices");
}

template <class TransferFunction>
void AudioMixerConstant::SnapshotConstant::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(nameHash, "nameHash");
    transfer.Transfer(values, "values");
    transfer.Transfer(transitionTypes, "transitionTypes");
    transfer.Transfer(transitionIndices, "transitionIndices");
}

template <class TransferFunction>
void AudioMixerConstant::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(groups, "groups");
    transfer.Transfer(groupGUIDs, "groupGUIDs");
    transfer.Transfer(effects, "effects");
    transfer.Transfer(effectGUIDs, "effectGUIDs");
    transfer.Transfer(numSideChainBuffers, "numSideChainBuffers");
    transfer.Transfer(snapshots, "snapshots");
    transfer.Transfer(snapshotGUIDs, "snapshotGUIDs");
    transfer.Transfer(groupNameBuffer, "groupNameBuffer");
    transfer.Align();
    transfer.Transfer(snapshotNameBuffer, "snapshotNameBuffer");
    transfer.Align();
    transfer.Transfer(pluginEffectNameBuffer, "pluginEffectNameBuffer");
    transfer.Align();
    transfer.Transfer(exposedParameterNames, "exposedParameterNames");
    transfer.Transfer(exposedParameterIndices, "exposedParameterIndices");
}
