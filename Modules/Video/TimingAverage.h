#pragma once

#include <atomic>
#include <cstdint>

/// How long something took recently, as an average: newer measurements count more. Any thread may add and ask.
///
///     const uint64_t start = Stavlex_Timer_GetHighPrecisionTimerTicks();
///     ...
///     average.AddSample(Stavlex_Timer_GetHighPrecisionTimerTicks() - start);
class TimingAverage
{
public:
    /// Makes an average. `weight` is the share of the newest measurement, up to 1.
    explicit TimingAverage(float weight) : m_Weight(weight) {}

    void AddSample(uint64_t ticks);
    float Get() const { return m_Seconds.load(std::memory_order_relaxed); } ///< 0 before the first

private:
    std::atomic<float> m_Seconds{0};
    const float m_Weight;
};
