#pragma once

#include "Modules/Analytics/Events/ConnectConfig.h"
#include "Runtime/Core/DynamicArray.h"

#include <map>
#include <memory>

class JSONWrite;

// Events that sum up a value: it is sampled again and again, and told once in a period.
namespace ContinuousEvent
{

class Collector;

/// Makes and sends an event from what a collector has gathered.
class EventSender
{
public:
    virtual void SendCollectorEvent(const Collector& collector) = 0;

protected:
    ~EventSender() = default;
};

/// Gathers one value for one event. Main thread only.
class Collector
{
public:
    virtual ~Collector() = default;

    /// Changes the settings. Those that the configuration leaves out, such as thresholds, stay, and so does what has
    /// been gathered.
    void Configure(const core::string& eventName, bool isEnabled, const EventDataConfig& config);

    /// Called every frame, with its length in seconds. A disabled collector does nothing.
    virtual void Update(float deltaTime, EventSender& sender);
    /// Sends the samples, if there are any, and starts over.
    void SendAndReset(EventSender& sender);
    virtual void Reset(bool resetTimers);

    virtual void WriteParameters(JSONWrite& parameters) const = 0;

    const core::string& GetEventName() const { return m_EventName; }
    bool IsCustom() const { return m_IsCustom; }
    void SetEnabled(bool isEnabled) { m_IsEnabled = isEnabled; }

protected:
    virtual void TakeSample() = 0;
    /// Called at the end of the period.
    virtual void FinishStatistics() = 0;
    /// Sets the thresholds from numbers with commas between them.
    virtual void SetHistogramThresholds(core::string_ref text) = 0;

    bool m_IsEnabled = true;
    float m_PeriodTimer = 0;
    int32_t m_Count = 0; ///< of this period

private:
    core::string m_EventName;
    bool m_IsCustom = false;
    float m_Interval = 0;
    float m_Period = 0;
    float m_IntervalTimer = 0;
};

/// Gives a value whenever a collector asks for it.
template <class T>
class ValueProvider
{
public:
    virtual ~ValueProvider() = default;
    virtual T Sample() = 0;
};

/// Gathers values of the type T, which is float, double, int32_t, int64_t or uint64_t.
template <class T>
class ValueCollector : public Collector
{
public:
    /// Without a provider, samples are added by hand.
    explicit ValueCollector(std::shared_ptr<ValueProvider<T>> provider = nullptr);

    void AddSample(T sample);

    /// Sets the thresholds. The event tells how many samples lay between each two neighbouring ones; without any, it
    /// doesn't.
    void SetHistogramThresholds(const T* thresholds, size_t count);

    void Reset(bool resetTimers) override;
    void WriteParameters(JSONWrite& parameters) const override;

protected:
    void TakeSample() override;
    void FinishStatistics() override;
    void SetHistogramThresholds(core::string_ref text) override;

private:
    using Statistic = std::conditional_t<std::is_same_v<T, float>, float, double>;

    Statistic m_Minimum;
    Statistic m_Maximum;
    Statistic m_Mean;
    Statistic m_Variance;    // the sum of all squared deviations, until the period is over
    uint64_t m_ProviderTime; // nanoseconds for all samples, and in the end for one
    std::shared_ptr<ValueProvider<T>> m_Provider;
    dynamic_array<T> m_Thresholds;          // sorted. The smallest number there is comes first.
    dynamic_array<uint32_t> m_BucketCounts; // one for each: samples up to it. The last has those above, too
};

/// Writes a member that has a member of its own for each text.
void WriteHistogramObject(JSONWrite& parameters, const char* name, const std::map<core::string, uint32_t>& histogram);

} // namespace ContinuousEvent
