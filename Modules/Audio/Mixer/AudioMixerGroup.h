#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GUID.h"

class AudioMixer;

/// A group of a mixer, into which sources and other mixers play. The object only names it: what it does is the
/// mixer's.
///
///     source.SetOutputAudioMixerGroup(&music);
class AudioMixerGroup final : public NamedObject
{
    DECLARE_NATIVE_CLASS(AudioMixerGroup, NamedObject, 273)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    PPtr<AudioMixer> GetAudioMixer() const { return m_AudioMixer; }
    const GUID& GetGroupID() const { return m_GroupID; } ///< by which the mixer knows it

    /// Collects this group and those below it that have one of the identifiers. Parents come before their children.
    void CollectGroupsByGUID(const dynamic_array<GUID>& wanted, dynamic_array<PPtr<AudioMixerGroup>>& found) const;

    /// See AudioRenderer::AddMixerGroupSink.
    bool AddSink(float* buffer, uint32_t length, bool isExcluded) const;

private:
    PPtr<AudioMixer> m_AudioMixer;
    GUID m_GroupID;
    dynamic_array<PPtr<AudioMixerGroup>> m_Children{kMemAudio};
};
