#include "Modules/Video/TimingAverage.h"

#include "Stavlex/Timer.h"

void TimingAverage::AddSample(uint64_t ticks)
{
    const auto ratio = Stavlex_Timer_GetTicksToNanosecondsConversionRatio();
    const float sample = float(double(ticks) * double(ratio.numerator) / double(ratio.denominator) / 1e9);
    float average = m_Seconds.load(std::memory_order_relaxed);
    float next;
    do
        next = average == 0 ? sample : m_Weight * sample + (1 - m_Weight) * average;
    while (!m_Seconds.compare_exchange_weak(average, next, std::memory_order_relaxed));
}
