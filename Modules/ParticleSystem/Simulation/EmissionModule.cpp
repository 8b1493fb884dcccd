#include "Modules/ParticleSystem/Simulation/EmissionModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

#include <algorithm>

void EmissionModule::Reset()
{
    enabled = true;
    rateOverTime.Reset(MinMaxCurve::kConstant, 10);
    rateOverDistance.Reset(MinMaxCurve::kConstant, 0);
    burstCount = 0;
    std::fill(bursts, bursts + kMaxBursts, ParticleSystemEmissionBurst());
}

void EmissionModule::CheckConsistency(float duration)
{
    for (ParticleSystemEmissionBurst& burst : bursts)
    {
        SettingRange<float>{0, duration}.Limit(burst.time);
        SettingRange<float>{0.01f, __builtin_inff()}.Limit(burst.repeatInterval);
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

template <class TransferFunction>
void ParticleSystemEmissionBurst::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    TransferInRange(transfer, time, "time", kNotNegative);
    TransferInRange(transfer, countCurve, "countCurve", kNotNegative);
    TransferInRange(transfer, cycleCount, "cycleCount", kAnyCount);
    TransferInRange(transfer, repeatInterval, "repeatInterval", kIntervalRange);
    TransferInRange(transfer, probability, "probability", kFactorRange);
    if (transfer.IsVersionSmallerOrEqual(1))
        countCurve = MakeCountCurve(float(TransferOld<uint32_t>(transfer, "minCount")),
                                    float(TransferOld<uint32_t>(transfer, "maxCount")));
}

template <class TransferFunction>
void EmissionModule::TransferBursts(TransferFunction& transfer)
{
    dynamic_array<ParticleSystemEmissionBurst> stored(bursts, bursts + burstCount, kMemTempAlloc);
    transfer.Transfer(stored, "m_Bursts");
    if constexpr (TransferFunction::kIsReading)
    {
        std::copy_n(stored.begin(), std::min(stored.size(), size_t(kMaxBursts)), bursts);
        for (int32_t i = burstCount; i < kMaxBursts; ++i)
            bursts[i].countCurve.Reset(MinMaxCurve::kConstant, 1);
    }
}

template <class TransferFunction>
void EmissionModule::ReadOldLayout(TransferFunction& transfer)
{
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        const bool isOverDistance = TransferOld<int32_t>(transfer, "m_Type") != 0;
        MinMaxCurve rate(0);
        TransferInRange(transfer, rate, "rate", kRateRange);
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

template <class TransferFunction>
void EmissionModule::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(4);
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, rateOverTime, "rateOverTime", kRateRange);
    TransferInRange(transfer, rateOverDistance, "rateOverDistance", kRateRange);
    TransferInRange(transfer, burstCount, "m_BurstCount", SettingRange<int32_t>{0, kMaxBursts});
    transfer.Align();
    TransferBursts(transfer);
    if (transfer.IsVersionSmallerOrEqual(3))
        ReadOldLayout(transfer);
}
IMPLEMENT_MODULE_TRANSFER(EmissionModule)
