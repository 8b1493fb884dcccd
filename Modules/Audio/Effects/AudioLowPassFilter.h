#pragma once

#include "Modules/Audio/Effects/AudioFilter.h"
#include "Runtime/Math/AnimationCurve.h"

/// Takes away high frequencies, and more of them the farther away the listener is: the cutoff is a curve, from 10 Hz at
/// value 0 to 22000 Hz at 1, over the distance in parts of the source's maximum distance.
///
/// The source or the listener sets the cutoff in each update.
class AudioLowPassFilter final : public AudioFilter
{
    DECLARE_NATIVE_CLASS(AudioLowPassFilter, AudioFilter, 169)
    DECLARE_OBJECT_TRANSFER()

public:
    AudioLowPassFilter(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, SoundKit::kLowPassUnit) {}

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Update() override { SetParameter(1, m_LowpassResonanceQ); }

    /// Sets the cutoff of the owner's unit.
    void ApplyCutoff(const Component& owner, float normalizedDistance);

    /// The cutoff at the source. Setting it makes it the same everywhere.
    float GetCutoffFrequency() const;
    void SetCutoffFrequency(float frequency);
    const AnimationCurve& GetCustomLowpassLevelCurve() const { return m_LevelCurve; }
    void SetCustomLowpassLevelCurve(const AnimationCurve& curve);

    float m_LowpassResonanceQ = 1;

private:
    AnimationCurve m_LevelCurve;
    bool m_HasOldCurve = false; // over plain distances
};
