#pragma once

#include "Modules/Analytics/Continuous/CollectorSource.h"
#include "Modules/Analytics/Events/EventLimits.h"

namespace ContinuousEvent
{

/// Knows the values that can be gathered, and the events that gather them:
///
///     manager.AddSource("col_fps", std::make_unique<NativeCollectorSource<uint64_t>>(&GetFPS));
///     manager.ConfigureEventWithConfig("perf.fps.v1", true, {.collectorName = "col_fps", .period = 300});
///
/// An event may come before its value: it waits. The name of a value may also be that of a marker of the profiler,
/// whose time is gathered then. Main thread only.
class Manager final : EventSender
{
public:
    Manager(EventLimitsOwner& owner, EventLimits& limits) : m_Owner(owner), m_Limits(limits) {}
    Manager(const Manager&) = delete;

    /// Adds a value. If there is one of that name already, that one stays.
    void AddSource(const core::string& collectorName, std::unique_ptr<CollectorSource> source);
    /// Makes or changes the event's collector. Returns null while the event waits for its value.
    Collector* ConfigureEventWithConfig(const core::string& eventName, bool isEnabled, const EventDataConfig& config);
    /// Returns null if no event of the full name is gathering.
    Collector* FindCollector(const core::string& eventName) const;
    void SetEventEnabled(const core::string& eventName, bool isEnabled);
    /// Applies everything that the configuration says about events.
    void ApplyEventConfigs(const NamedLimitEventConfig& events);

    // These are for scripts.
    AnalyticsResult RegisterCollector(const core::string& typeName, const core::string& collectorName,
                                      ScriptingObjectPtr delegate);
    AnalyticsResult ConfigureEvent(const core::string& eventName, const core::string& collectorName, bool isEnabled,
                                   uint32_t version, const core::string& prefix, float interval, float period);
    AnalyticsResult ConfigureCustomEvent(const core::string& eventName, const core::string& collectorName,
                                         bool isEnabled, float interval, float period);
    AnalyticsResult SetEventHistogramThresholds(const core::string& typeName, const core::string& eventName,
                                                int32_t count, ScriptingArrayPtr thresholds, uint32_t version,
                                                const core::string& prefix);
    AnalyticsResult SetCustomEventHistogramThresholds(const core::string& typeName, const core::string& eventName,
                                                      int32_t count, ScriptingArrayPtr thresholds);

    void Update(float deltaTime); ///< called every frame
    void FlushAll();              ///< sends what has been gathered
    void ResetAll();              ///< drops what has been gathered
    /// Sends what has been gathered, and forgets all events and values.
    void Clear();

private:
    struct PendingEventConfig
    {
        core::string eventName;
        bool isEnabled;
        EventDataConfig config;
    };

    void SendCollectorEvent(const Collector& collector) override;

    EventLimitsOwner& m_Owner;
    EventLimits& m_Limits;
    std::map<core::string, std::unique_ptr<CollectorSource>> m_Sources;      // by the names of values
    std::map<core::string, std::unique_ptr<Collector>> m_Collectors;         // by the full names of events
    std::multimap<core::string, PendingEventConfig> m_PendingConfigurations; // by the names of values
};

} // namespace ContinuousEvent
