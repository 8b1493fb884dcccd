/*
 * Reduces a stream of numbers to one summary per period, without storing the samples. Update
 * drives two timers: one takes samples, which AddSample folds into running totals, and the other
 * ends the period. SendAndReset then completes the totals, hands the collector to the sender,
 * which can read them through WriteParameters, and starts over. Completing divides the totals in
 * place, so it must happen once per period, just before the reset.
 */
#include "Modules/Analytics/Continuous/Collector.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Serialize/JSONWrite.h"
#include "Stavlex/Timer.h"

#include <algorithm>
#include <limits>

namespace ContinuousEvent
{
namespace
{
template <class T>
T Parse(const core::string& text)
{
    if constexpr (std::is_floating_point_v<T>)
        return core::StringToFloat(text.c_str());
    else if constexpr (std::is_same_v<T, int32_t>)
        return core::StringToInt(text);
    else if constexpr (std::is_signed_v<T>)
        return core::StringToInt64(text);
    else
        return core::StringToUInt64(text);
}

/// The name of a threshold.
template <class T>
core::string ToText(T value)
{
    // Six digits follow the point, so 16.5 becomes "16.500000".
    if constexpr (std::is_floating_point_v<T>)
        return core::Format("%6.6f", double(value));
    else if constexpr (std::is_signed_v<T>)
        return core::Int64ToString(value);
    else
        return core::UInt64ToString(value);
}

/// Whole numbers are cut off, and end where their type does.
template <class T, class Statistic>
T ToWritten(Statistic value)
{
    using Limits = std::numeric_limits<T>;
    // The first comparison is negated so that NaN, which fails it, ends at the lowest value
    // instead of reaching the cast. For int32_t, 2.7 is written as 2.
    if constexpr (std::is_floating_point_v<T>)
        return value;
    else if (!(value > Statistic(Limits::lowest())))
        return Limits::lowest();
    else
        return value < Statistic(Limits::max()) ? T(value) : Limits::max();
}

/// The smallest number that a value can have. For types with a sign, it is as far from 0 as the largest one.
template <class T>
constexpr T kSmallest = std::is_unsigned_v<T> ? 0 : -std::numeric_limits<T>::max();
} // namespace

void Collector::Configure(const core::string& eventName, bool isEnabled, const EventDataConfig& config)
{
    m_EventName = eventName;
    m_IsEnabled = isEnabled;
    m_Interval = config.interval;
    m_Period = config.period;
    m_IsCustom = config.isCustom;
    if (!config.histogramThresholds.empty())
        SetHistogramThresholds(config.histogramThresholds);
}

void Collector::Update(float deltaTime, EventSender& sender)
{
    // While disabled, both timers stand still and the samples so far are kept.
    if (!m_IsEnabled)
        return;
    m_IntervalTimer += deltaTime;
    m_PeriodTimer += deltaTime;
    if (m_IntervalTimer >= m_Interval) // after a long frame, the next ones catch up
    {
        TakeSample();
        // With an interval of 1 and a frame of 3.5 seconds, one sample is taken and 2.5 seconds
        // remain for later frames. An interval of 0 gives a sample in each frame.
        m_IntervalTimer = m_Interval > 0 ? m_IntervalTimer - m_Interval : 0;
    }
    // Comes after the sampling, so that a sample due in this frame still belongs to the ending
    // period. The timer is reduced only after sending, because the event reports it as the elapsed
    // time.
    if (m_PeriodTimer >= m_Period)
    {
        SendAndReset(sender);
        m_PeriodTimer = m_Period > 0 ? m_PeriodTimer - m_Period : 0;
    }
}

void Collector::SendAndReset(EventSender& sender)
{
    if (m_Count != 0)
    {
        FinishStatistics();
        sender.SendCollectorEvent(*this);
    }
    Reset(false);
}

void Collector::Reset(bool resetTimers)
{
    m_Count = 0;
    if (resetTimers)
        m_IntervalTimer = m_PeriodTimer = 0;
}

template <class T>
ValueCollector<T>::ValueCollector(std::shared_ptr<ValueProvider<T>> provider) : m_Provider(std::move(provider))
{
    // Gives the statistics their first values, as they have no initialisers.
    ValueCollector::Reset(false);
}

template <class T>
void ValueCollector<T>::Reset(bool resetTimers)
{
    Collector::Reset(resetTimers);
    m_Minimum = Statistic(std::numeric_limits<T>::max());
    m_Maximum = Statistic(kSmallest<T>);
    m_Mean = m_Variance = 0;
    m_ProviderTime = 0;
    std::fill(m_BucketCounts.begin(), m_BucketCounts.end(), 0);
}

template <class T>
void ValueCollector<T>::TakeSample()
{
    if (!m_Provider)
        return;
    const uint64_t begin = Stavlex_Timer_GetHighPrecisionTimerTicks(); // nanoseconds here
    const T sample = m_Provider->Sample();
    m_ProviderTime += Stavlex_Timer_GetHighPrecisionTimerTicks() - begin;
    AddSample(sample);
}

template <class T>
void ValueCollector<T>::AddSample(T sample)
{
    const Statistic value = Statistic(sample);
    if (value < m_Minimum)
        m_Minimum = value;
    if (value > m_Maximum)
        m_Maximum = value;
    ++m_Count;
    // Updates mean and squared deviations in one pass. The second factor must use the new mean:
    // for the samples 2 and 4, the mean goes from 2 to 3, and the sum grows by 2 * 1 = 2.
    const Statistic delta = value - m_Mean;
    m_Mean += delta / Statistic(m_Count);
    m_Variance += delta * (value - m_Mean);

    if (m_Thresholds.empty())
        return;
    // Finds the first threshold that is not below the sample. Thresholds 10 and 20 are stored with
    // the smallest number before them, so 10 goes to bucket 1, 15 to bucket 2, and 25 also to
    // bucket 2, where the search stops.
    const size_t last = m_Thresholds.size() - 1;
    size_t bucket = 0;
    while (bucket < last && sample > m_Thresholds[bucket])
        ++bucket;
    ++m_BucketCounts[bucket];
}

template <class T>
void ValueCollector<T>::FinishStatistics()
{
    // SendAndReset calls this with at least one sample, so the count is not 0 here.
    m_ProviderTime /= uint32_t(m_Count);
    // For one sample the sum is 0 and the divisor would be 0 too; for two the divisor would be 1.
    // Both can be left as they are.
    if (m_Count > 2)
        m_Variance /= Statistic(m_Count - 1);
}

template <class T>
void ValueCollector<T>::SetHistogramThresholds(const T* thresholds, size_t count)
{
    m_Thresholds.clear_dealloc();
    m_BucketCounts.clear_dealloc();
    // Leaves both arrays empty, which turns the histogram off.
    if (count == 0)
        return;
    m_Thresholds.push_back(kSmallest<T>);
    m_Thresholds.insert(m_Thresholds.end(), thresholds, thresholds + count);
    std::sort(m_Thresholds.begin(), m_Thresholds.end());
    m_BucketCounts.resize(m_Thresholds.size());
}

template <class T>
void ValueCollector<T>::SetHistogramThresholds(core::string_ref text)
{
    dynamic_array<core::string_ref> parts(kMemTempAlloc);
    core::SplitToRefs(text, ',', parts);
    dynamic_array<T> thresholds(kMemTempAlloc);
    for (const core::string_ref part : parts)
        if (!part.empty())
            thresholds.push_back(Parse<T>(core::string(core::Trim(part, " \t"))));
    SetHistogramThresholds(thresholds.data(), thresholds.size());
}

template <class T>
void ValueCollector<T>::WriteParameters(JSONWrite& parameters) const
{
    const auto write = [&](Statistic value, const char* name)
    {
        const T written = ToWritten<T>(value);
        parameters.Transfer(written, name);
    };
    write(m_Minimum, "min");
    write(m_Maximum, "max");
    write(m_Mean, "mean");
    write(m_Variance, "variance");
    parameters.Transfer(m_Count, "count");
    const uint64_t elapsed = ToWritten<uint64_t>(m_PeriodTimer * 1000);
    parameters.Transfer(elapsed, "elapsed_time_ms");
    if (m_Provider)
        parameters.Transfer(m_ProviderTime, "collector_perf_ns");
    if (m_Thresholds.empty())
        return;
    // Buckets without samples are left out. The keys are ordered as text, so "10" comes before
    // "5".
    std::map<core::string, uint32_t> histogram;
    for (size_t i = 0; i < m_Thresholds.size(); ++i)
        if (m_BucketCounts[i] != 0)
            histogram.emplace(ToText(m_Thresholds[i]), m_BucketCounts[i]);
    WriteHistogramObject(parameters, "histogram", histogram);
}

// The member templates are defined in this source file, so a collector of another type needs a
// line here to link.
template class ValueCollector<float>;
template class ValueCollector<double>;
template class ValueCollector<int32_t>;
template class ValueCollector<int64_t>;
template class ValueCollector<uint64_t>;

void WriteHistogramObject(JSONWrite& parameters, const char* name, const std::map<core::string, uint32_t>& histogram)
{
    parameters.BeginField(name);
    for (const auto& [text, count] : histogram)
        parameters.Transfer(count, text.c_str());
    parameters.EndField();
}

} // namespace ContinuousEvent
