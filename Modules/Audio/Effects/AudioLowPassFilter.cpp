#include "Modules/Audio/Effects/AudioLowPassFilter.h"

#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Audio/Source/DistanceCurves.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(AudioLowPassFilter, "Audio")

constexpr float kLowestCutoff = 10;
constexpr float kCutoffRange = 21990;
constexpr float kDefaultLevel = 0.22727273F; // 5007.7 Hz

template <class TransferFunction>
void AudioLowPassFilter::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Transfer(m_LowpassResonanceQ, "m_LowpassResonanceQ");
    transfer.Transfer(m_LevelCurve, "lowpassLevelCustomCurve");
    if (transfer.IsVersionSmallerOrEqual(2))
        m_HasOldCurve = true;
}
IMPLEMENT_OBJECT_TRANSFER(AudioLowPassFilter)

void AudioLowPassFilter::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    const GameObject* gameObject = GetGameObjectPtr();
    const AudioSource* source = m_HasOldCurve && gameObject ? gameObject->GetComponent<AudioSource>() : nullptr;
    if (!source)
        return;
    m_LevelCurve.ScaleTime(1 / source->GetMaxDistance());
    m_HasOldCurve = false;
}

void AudioLowPassFilter::CheckConsistency()
{
    Super::CheckConsistency();
    m_LowpassResonanceQ = m_LowpassResonanceQ >= 1 ? std::min(m_LowpassResonanceQ, 10.0F) : 1;
    if (m_LevelCurve.GetKeyCount() == 0)
        SetConstant(m_LevelCurve, kDefaultLevel);
}

void AudioLowPassFilter::Reset()
{
    m_LowpassResonanceQ = 1;
    m_HasOldCurve = false;
    SetConstant(m_LevelCurve, kDefaultLevel);
}

static float GetCutoff(float level)
{
    return level > 0 ? kLowestCutoff + kCutoffRange * std::min(level, 1.0F) : kLowestCutoff;
}

void AudioLowPassFilter::ApplyCutoff(const Component& owner, float normalizedDistance)
{
    if (SoundKit::DSP* unit = FindDSP(owner))
        unit->SetParameter(0, GetCutoff(m_LevelCurve.Evaluate(normalizedDistance)));
}

float AudioLowPassFilter::GetCutoffFrequency() const
{
    return GetCutoff(m_LevelCurve.GetKeyCount() == 0 ? kDefaultLevel : m_LevelCurve.GetKey(0).value);
}

void AudioLowPassFilter::SetCutoffFrequency(float frequency)
{
    const float level = (frequency - kLowestCutoff) / kCutoffRange;
    SetConstant(m_LevelCurve, level > 0 ? std::min(level, 1.0F) : 0);
    ReportObjectChanged(this);
}

void AudioLowPassFilter::SetCustomLowpassLevelCurve(const AnimationCurve& curve)
{
    if (SetDistanceCurve(m_LevelCurve, curve))
        ReportObjectChanged(this);
}
