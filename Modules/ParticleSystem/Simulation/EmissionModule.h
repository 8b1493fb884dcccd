#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"

#include <array>

struct ParticleSystemEmissionState;

/// A burst of particles at one moment of the loop. It may come again and again.
struct ParticleSystemEmissionBurst
{
    static constexpr SettingRange<float> kIntervalRange = kPositive;

    static const char* GetTypeString() { return "ParticleSystemEmissionBurst"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    float time = 0;
    MinMaxCurve countCurve{30};
    int32_t cycleCount = 1; ///< 0: without end
    float repeatInterval = 0.01F;
    float probability = 1;
};

struct EmissionSettings
{
    static constexpr int32_t kMaxBursts = 8;
    static constexpr SettingRange<float> kRateRange = {0, 10000000};

    bool enabled = true;
    MinMaxCurve rateOverTime{10};    ///< a second
    MinMaxCurve rateOverDistance{0}; ///< for each unit that the emitter moves
    int32_t burstCount = 0;
    std::array<ParticleSystemEmissionBurst, kMaxBursts> bursts;
};

/// Decides how many particles a system emits, and when.
class EmissionModule final : public ParticleSystemModule<EmissionModule, EmissionSettings>
{
public:
    static const char* GetTypeString() { return "EmissionModule"; }
    static constexpr int16_t kVersion = 4;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    void CheckConsistency(float duration);

    // These tell how many particles are due. Times are in seconds, within the loop.

    /// The number of all particles, with bursts. Those of the rate alone come as `rateCount`.
    uint64_t EmitOverTime(ParticleSystemEmissionState& state, uint64_t& rateCount, float from, float to,
                          float duration) const;
    uint64_t EmitOverDistance(ParticleSystemEmissionState& state, const Vector3f& velocity, float time, float step,
                              float duration) const;
    /// The number of particles in one firing. `time` goes from 0 to 1.
    static uint64_t CalculateBurstCount(ParticleSystemEmissionState& state, const ParticleSystemEmissionBurst& burst,
                                        float time);
};
