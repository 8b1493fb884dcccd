#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/GUID.h"

class AudioMixer;

/// Names values for all parameters of a mixer, which finds them by this name.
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
