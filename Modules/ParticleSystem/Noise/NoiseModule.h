#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Math/Float4.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

/// Stirs particles by a field of noise.
class NoiseModule final : public ParticleSystemModule
{
public:
    /// In how many dimensions the field changes.
    enum class Quality : int32_t
    {
        k1D,
        k2D,
        k3D
    };

    static constexpr SettingRange<float> kCurveRange = {-100000, 100000};
    static constexpr SettingRange<float> kFrequencyRange = {0.0001f, 100000};
    static constexpr SettingRange<int32_t> kOctaveRange = {1, 4};
    static constexpr SettingRange<float> kOctaveScaleRange = {1, 4};

    static const char* GetTypeString() { return "NoiseModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    NoiseModule() { Reset(); }

    void Reset() override;
    void ResetSeeds(uint32_t) { scrollOffset = 0; }

    /// `steps`: for each lane of a group. `scrolls`: the field moves on.
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end, Float4 steps, bool scrolls);
    /// Changes the present sizes. `isFirst`: no other module has written them in this step.
    void UpdateSizes(ParticleBuffer& particles, size_t first, size_t end, bool isFirst) const;

    MinMaxCurve strength; ///< of all axes, or with separateAxes of x
    MinMaxCurve strengthY;
    MinMaxCurve strengthZ;
    float frequency;
    bool separateAxes;
    bool damping; ///< the finer the noise, the weaker
    int32_t octaves;
    float octaveMultiplier; ///< of the strength, from one to the next
    float octaveScale;      ///< of the frequency
    Quality quality;
    MinMaxCurve scrollSpeed; ///< over the loop
    MinMaxCurve remap;
    MinMaxCurve remapY;
    MinMaxCurve remapZ;
    bool remapEnabled;
    MinMaxCurve positionAmount;
    MinMaxCurve rotationAmount;
    MinMaxCurve sizeAmount;

    // While the system runs
    double scrollOffset;

private:
    struct Range;
    template <Quality kQuality>
    void Apply(const Range& range) const;
};
