#pragma once

#include "Modules/Audio/Effects/AudioFilter.h"
#include "Modules/Audio/Effects/AudioFilterFields.h"

// The filters that are nothing but numbers for a unit of the sound kit. Scripts may set any number: the unit takes the
// nearest that it can. Call ApplyChange after changing a field.

/// Stands in the class of such a filter, with its number in files and its unit.
#define DECLARE_AUDIO_FILTER(Class, id, type)                                                                          \
    DECLARE_NATIVE_CLASS(Class, AudioFilter, id)                                                                       \
    DECLARE_OBJECT_TRANSFER()                                                                                          \
                                                                                                                       \
public:                                                                                                                \
    Class(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, type)                                        \
    {                                                                                                                  \
        ResetFields(*this);                                                                                            \
    }                                                                                                                  \
    void Reset() override                                                                                              \
    {                                                                                                                  \
        ResetFields(*this);                                                                                            \
    }                                                                                                                  \
    void CheckConsistency() override                                                                                   \
    {                                                                                                                  \
        Super::CheckConsistency();                                                                                     \
        ClampFields(*this);                                                                                            \
    }                                                                                                                  \
    void Update() override                                                                                             \
    {                                                                                                                  \
        ApplyFields(*this);                                                                                            \
    }

class AudioHighPassFilter final : public AudioFilter
{
    DECLARE_AUDIO_FILTER(AudioHighPassFilter, 165, SoundKit::kHighPassUnit)

    float m_CutoffFrequency;
    float m_HighpassResonanceQ;

    static const AudioFilterField<AudioHighPassFilter> kFields[2];
};

class AudioChorusFilter final : public AudioFilter
{
    DECLARE_AUDIO_FILTER(AudioChorusFilter, 166, SoundKit::kChorusUnit)

    float m_DryMix;
    float m_WetMix1;
    float m_WetMix2;
    float m_WetMix3;
    float m_Delay; ///< in milliseconds
    float m_Rate;  ///< in hertz
    float m_Depth;

    static const AudioFilterField<AudioChorusFilter> kFields[7];
};

class AudioDistortionFilter final : public AudioFilter
{
    DECLARE_AUDIO_FILTER(AudioDistortionFilter, 170, SoundKit::kDistortionUnit)

    float m_DistortionLevel;

    static const AudioFilterField<AudioDistortionFilter> kFields[1];
};

class AudioEchoFilter final : public AudioFilter
{
    DECLARE_AUDIO_FILTER(AudioEchoFilter, 168, SoundKit::kEchoUnit)
    float GetTailLength() const override;

    float m_Delay; ///< whole milliseconds
    float m_DecayRatio;
    float m_DryMix;
    float m_WetMix;

    static const AudioFilterField<AudioEchoFilter> kFields[4];
};
