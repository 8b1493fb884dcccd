#include "Modules/ParticleSystem/Simulation/EmissionModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"

#include <algorithm>

void EmissionModule::CheckConsistency(float duration)
{
    for (ParticleSystemEmissionBurst& burst : bursts)
    {
        SettingRange<float>{0, duration}.Limit(burst.time);
        SettingRange<float>{0.01F, __builtin_inff()}.Limit(burst.repeatInterval);
    }
}

namespace
{
/// Old files have one or two counts in place of a curve.
MinMaxCurve MakeCountCurve(float min, float max)
{
    MinMaxCurve curve(max);
    if (min != max)
    {
        curve.Reset(MinMaxCurve::kTwoConstants, max);
        curve.SetMinScalar(min);
    }
    return curve;
}
} // namespace

using Burst = ParticleSystemEmissionBurst;
template <>
constexpr auto kSettings<Burst> = ParticleSettings{
    nullptr, // scripts have whole ones
    Animated<&Burst::time, kNotNegative>{"time"},
    Animated<&Burst::countCurve, kNotNegative>{"countCurve"},
    Animated<&Burst::cycleCount, kAnyCount>{"cycleCount"},
    Animated<&Burst::repeatInterval, Burst::kIntervalRange>{"repeatInterval"},
    Animated<&Burst::probability, kFactorRange>{"probability"},
};

template <class TransferFunction>
void ParticleSystemEmissionBurst::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    kSettings<Burst>.Transfer(*this, transfer);
    if (transfer.IsVersionSmallerOrEqual(1))
        countCurve = MakeCountCurve(float(TransferOld<uint32_t>(transfer, "minCount")),
                                    float(TransferOld<uint32_t>(transfer, "maxCount")));
}

template <class TransferFunction>
void EmissionModule::ReadOldLayout(TransferFunction& transfer)
{
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        const bool isOverDistance = TransferOld<int32_t>(transfer, "m_Type") != 0;
        MinMaxCurve rate(0);
        TransferSetting<kRateRange>(transfer, rate, "rate");
        rateOverTime = isOverDistance ? MinMaxCurve(0) : rate;
        rateOverDistance = isOverDistance ? rate : MinMaxCurve(0);
        if (isOverDistance)
            burstCount = 0;
    }
    struct Names
    {
        const char* count;
        const char* maxCount;
        const char* time;
    };
    static constexpr Names kNames[] = {{"cnt0", "cntmax0", "time0"},
                                       {"cnt1", "cntmax1", "time1"},
                                       {"cnt2", "cntmax2", "time2"},
                                       {"cnt3", "cntmax3", "time3"}};
    for (int i = 0; i < 4; ++i)
    {
        ParticleSystemEmissionBurst& burst = bursts[i];
        const auto count = float(TransferOld<int32_t>(transfer, kNames[i].count));
        burst.countCurve = transfer.IsVersionSmallerOrEqual(1)
                               ? MinMaxCurve(count)
                               : MakeCountCurve(count, float(TransferOld<int32_t>(transfer, kNames[i].maxCount)));
        burst.time = TransferOld<float>(transfer, kNames[i].time);
        kNotNegative.Limit(burst.time);
    }
}

namespace
{
using M = EmissionModule;

/// A row for all of them. Files have those that are in use.
struct Bursts
{
    template <size_t kIndex>
    static constexpr auto kBurst = [](EmissionSettings& settings) -> Burst& { return settings.bursts[kIndex]; };

    template <class TransferFunction>
    void Transfer(M& module, TransferFunction& transfer) const
    {
        auto* const bursts = module.bursts.data();
        dynamic_array<Burst> stored(bursts, bursts + module.burstCount, kMemTempAlloc);
        transfer.Transfer(stored, "m_Bursts");
        if constexpr (TransferFunction::kIsReading)
        {
            std::copy_n(stored.begin(), std::min(stored.size(), module.bursts.size()), bursts);
            for (int32_t i = module.burstCount; i < M::kMaxBursts; ++i)
                bursts[i].countCurve.Reset(MinMaxCurve::kConstant, 1);
        }
    }
    template <class Clips>
    void AddAnimated(const Clips& clips) const
    {
        const auto getName = [](size_t index)
        { return core::string("m_Bursts.Array.data[") + core::string(1, char('0' + index)) + "]"; };
        [&]<size_t... kIndices>(std::index_sequence<kIndices...>)
        {
            (kSettings<Burst>.AddAnimated(clips.template For<kBurst<kIndices>>(getName(kIndices))), ...);
        }
        (std::make_index_sequence<M::kMaxBursts>());
    }
};
} // namespace

template <>
constexpr auto kSettings<M> = ParticleSettings{
    "EmissionModule",
    Switch<M>(),
    Animated<&M::rateOverTime, M::kRateRange>{"rateOverTime"},
    Animated<&M::rateOverDistance, M::kRateRange>{"rateOverDistance"},
    Animated<&M::burstCount, SettingRange<int32_t>{0, M::kMaxBursts}>{"m_BurstCount", "burstCount"},
    Align(),
    Bursts(),
};
IMPLEMENT_PARTICLE_MODULE(EmissionModule)
