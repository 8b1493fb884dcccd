#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/GUID.h"

class AudioMixer;

/// A snapshot of a mixer's parameters. The object only has its name, by which the mixer finds the values.
class AudioMixerSnapshot final : public NamedObject
{
    DECLARE_NATIVE_CLASS(AudioMixerSnapshot, NamedObject, 272)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    PPtr<AudioMixer> GetAudioMixer() const { return m_AudioMixer; }

private:
    PPtr<AudioMixer> m_AudioMixer;
    GUID m_SnapshotID;
};
