#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Math/Float4.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

struct NoiseSettings
{
    /// The number of dimensions in which the field changes.
    enum class Quality : int32_t
    {
        k1D,
        k2D,
        k3D
    };

    static constexpr SettingRange<float> kCurveRange = {-100000, 100000};
    static constexpr SettingRange<float> kFrequencyRange = {0.0001F, 100000};
    static constexpr SettingRange<int32_t> kOctaveRange = {1, 4};
    static constexpr SettingRange<float> kOctaveScaleRange = {1, 4};

    bool enabled = false;
    MinMaxCurve strength{1}; ///< of all axes, or with separateAxes of x
    MinMaxCurve strengthY{1};
    MinMaxCurve strengthZ{1};
    float frequency = 0.5F;
    bool separateAxes = false;
    bool damping = true; ///< the finer the noise, the weaker
    int32_t octaves = 1;
    float octaveMultiplier = 0.5F; ///< the strength of an octave, as a part of the one before
    float octaveScale = 2;         ///< the frequency of an octave, in that of the one before
    Quality quality = Quality::k2D;
    MinMaxCurve scrollSpeed{0}; ///< over the loop
    MinMaxCurve remap{MinMaxCurve::kCurve, 1, -1, 1};
    MinMaxCurve remapY{MinMaxCurve::kCurve, 1, -1, 1};
    MinMaxCurve remapZ{MinMaxCurve::kCurve, 1, -1, 1};
    bool remapEnabled = false;
    MinMaxCurve positionAmount{1};
    MinMaxCurve rotationAmount{0};
    MinMaxCurve sizeAmount{0};
};

/// Stirs particles by a field of noise.
class NoiseModule final : public ParticleSystemModule<NoiseModule, NoiseSettings>
{
public:
    static const char* GetTypeString() { return "NoiseModule"; }

    void Reset();

    void ResetSeeds(uint32_t) { scrollOffset = 0; }

    /// Moves the particles of a step. `steps` has a time step for each lane of a group. With `scrolls`, the field
    /// itself moves on.
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end, Float4 steps, bool scrolls);
    /// Changes the present sizes. `isFirst` tells that no other module has written them in this step.
    void UpdateSizes(ParticleBuffer& particles, size_t first, size_t end, bool isFirst) const;

    // These are only used while the system runs.
    double scrollOffset = 0;

private:
    struct Range;
    template <Quality kQuality>
    void Apply(const Range& range) const;
};
