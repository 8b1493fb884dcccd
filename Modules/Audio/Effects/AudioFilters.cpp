#include "Modules/Audio/Effects/AudioFilters.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cmath>

#define IMPLEMENT_AUDIO_FILTER(Class)                                                                                  \
    template <class TransferFunction>                                                                                  \
    void Class::Transfer(TransferFunction& transfer)                                                                   \
    {                                                                                                                  \
        Super::Transfer(transfer);                                                                                     \
        TransferFields(*this, transfer);                                                                               \
    }                                                                                                                  \
    IMPLEMENT_OBJECT_TRANSFER(Class)                                                                                   \
    REGISTER_NATIVE_CLASS(Class, "Audio")

IMPLEMENT_AUDIO_FILTER(AudioHighPassFilter)
IMPLEMENT_AUDIO_FILTER(AudioChorusFilter)
IMPLEMENT_AUDIO_FILTER(AudioDistortionFilter)

REGISTER_NATIVE_CLASS(AudioEchoFilter, "Audio")

template <class TransferFunction>
void AudioEchoFilter::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    TransferFields(*this, transfer);
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        uint32_t delay = 0;
        transfer.Transfer(delay, "m_Delay");
        m_Delay = float(delay);
    }
}
IMPLEMENT_OBJECT_TRANSFER(AudioEchoFilter)

float AudioEchoFilter::GetTailLength() const
{
    constexpr float kSilence = 0.001F;
    constexpr float kLongest = 20; // for those that hardly fade, or never
    if (m_DecayRatio >= 1)
        return kLongest;
    const float repetitions = m_DecayRatio > 0 ? std::log(kSilence) / std::log(m_DecayRatio) : 0;
    return std::min(m_Delay / 1000 * (1 + repetitions) + 0.1F, kLongest);
}

const AudioFilterField<AudioHighPassFilter> AudioHighPassFilter::kFields[] = {
    {"m_CutoffFrequency", &AudioHighPassFilter::m_CutoffFrequency, 0, 5000, 10, 22000},
    {"m_HighpassResonanceQ", &AudioHighPassFilter::m_HighpassResonanceQ, 1, 1, 1, 10}};

const AudioFilterField<AudioChorusFilter> AudioChorusFilter::kFields[] = {
    {"m_DryMix", &AudioChorusFilter::m_DryMix, 0, 0.5F, 0, 1},
    {"m_WetMix1", &AudioChorusFilter::m_WetMix1, 1, 0.5F, 0, 1},
    {"m_WetMix2", &AudioChorusFilter::m_WetMix2, 2, 0.5F, 0, 1},
    {"m_WetMix3", &AudioChorusFilter::m_WetMix3, 3, 0.5F, 0, 1},
    {"m_Delay", &AudioChorusFilter::m_Delay, 4, 40, 0.1F, 100},
    {"m_Rate", &AudioChorusFilter::m_Rate, 5, 0.8F, 0, 20},
    {"m_Depth", &AudioChorusFilter::m_Depth, 6, 0.03F, 0, 1}};

const AudioFilterField<AudioDistortionFilter> AudioDistortionFilter::kFields[] = {
    {"m_DistortionLevel", &AudioDistortionFilter::m_DistortionLevel, 0, 0.5F, 0, 1}};

const AudioFilterField<AudioEchoFilter> AudioEchoFilter::kFields[] = {
    {"m_Delay", &AudioEchoFilter::m_Delay, 0, 500, 10, 5000, true},
    {"m_DecayRatio", &AudioEchoFilter::m_DecayRatio, 1, 0.5F, 0, 1},
    {"m_WetMix", &AudioEchoFilter::m_WetMix, 4, 1, 0, 1},
    {"m_DryMix", &AudioEchoFilter::m_DryMix, 3, 1, 0, 1}};
