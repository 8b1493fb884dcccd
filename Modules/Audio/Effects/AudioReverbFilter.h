/*
 * Declares the reverb filter, whose settings are public floats that a static table ties to names,
 * defaults and limits. Code that writes a member directly has to call Update for it to reach the
 * unit, while SetReverbPreset does so itself.
 */
#pragma once

#include "Modules/Audio/Effects/AudioFilter.h"
#include "Modules/Audio/Effects/AudioFilterFields.h"
#include "Modules/Audio/Effects/ReverbPresets.h"

/// Adds the sound of a room. With a preset, most fields follow that, whatever is set. Levels are in hundredths of a
/// decibel.
class AudioReverbFilter final : public AudioFilter
{
    DECLARE_NATIVE_CLASS(AudioReverbFilter, AudioFilter, 164)
    DECLARE_OBJECT_TRANSFER()

public:
    AudioReverbFilter(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, SoundKit::kReverbUnit)
    {
        // The floats have no initializers of their own, so this gives them their first values.
        ResetFields(*this);
    }
    void Reset() override;
    void CheckConsistency() override
    {
        Super::CheckConsistency();
        ClampFields(*this);
    }
    void Update() override;
    // The delays come before the decay, so the times add up: 0 + 0.04 + 1 gives 1.04.
    float GetTailLength() const override { return m_ReflectionsDelay + m_ReverbDelay + m_DecayTime; }

    int32_t GetReverbPreset() const { return m_ReverbPreset; }
    void SetReverbPreset(int32_t preset);

    float m_DryLevel;
    float m_Room;
    float m_RoomHF;
    float m_DecayTime;
    float m_DecayHFRatio;
    float m_ReflectionsLevel;
    float m_ReflectionsDelay;
    float m_ReverbLevel;
    float m_ReverbDelay;
    float m_Diffusion;
    float m_Density;
    float m_HFReference;
    float m_RoomLF;
    float m_LFReference;

    static const AudioFilterField<AudioReverbFilter> kFields[14];

private:
    int32_t m_ReverbPreset = kUserReverbPreset;
};
