/*
 * Connects events to the values they gather, and sends the results within the limits of each
 * event. Configuring an event makes its collector from a source or a profiler marker; if there is
 * neither, the configuration is parked under the value's name until a script registers it. Update
 * then drives the collectors, which call back SendCollectorEvent at the end of a period.
 * Collectors and limits share the full event name as their key, so callers with a version and
 * prefix must format it first.
 */
#include "Modules/Analytics/Continuous/ContinuousEventManager.h"

#include "Modules/Analytics/Continuous/MarkerCollector.h"
#include "Modules/Analytics/Events/CustomEventData.h"
#include "Runtime/Logging/Console.h"

#include <algorithm>
#include <cmath>

namespace ContinuousEvent
{

static bool IsSame(const EventDataConfig& a, const EventDataConfig& b)
{
    // The tolerance is absolute and tiny, about 0.00000012. From 2 upwards neighbouring floats lie
    // further apart than that, so only equal ones match there.
    const auto isNear = [](float x, float y) { return std::abs(x - y) <= std::numeric_limits<float>::epsilon(); };
    return a.collectorName == b.collectorName && a.histogramThresholds == b.histogramThresholds &&
           a.isCustom == b.isCustom && isNear(a.interval, b.interval) && isNear(a.period, b.period);
}

static const CollectorFactory* FindFactory(const core::string& typeName)
{
    const CollectorFactory* const factory = CollectorFactory::Find(typeName);
    if (!factory)
        PrintfConsole("ContinuousEvent::Manager : failed to find factory for mono type %s\n", typeName.c_str());
    return factory;
}

void Manager::AddSource(const core::string& collectorName, std::unique_ptr<CollectorSource> source)
{
    m_Sources.emplace(collectorName, std::move(source));
}

Collector* Manager::FindCollector(const core::string& eventName) const
{
    const auto found = m_Collectors.find(eventName);
    return found != m_Collectors.end() ? found->second.get() : nullptr;
}

Collector* Manager::ConfigureEventWithConfig(const core::string& eventName, bool isEnabled,
                                             const EventDataConfig& config)
{
    // An event that already has a collector keeps it, even if the configuration names another
    // value. Just the settings change.
    Collector* collector = FindCollector(eventName);
    if (!collector)
    {
        // A source takes precedence over a marker of the same name.
        const auto source = m_Sources.find(config.collectorName);
        std::unique_ptr<Collector> created =
            source != m_Sources.end() ? source->second->CreateCollector() : CreateMarkerCollector(config.collectorName);
        if (created)
            collector = (m_Collectors[eventName] = std::move(created)).get();
    }
    if (collector)
    {
        collector->Configure(eventName, isEnabled, config);
        m_Limits.RegisterDefaultLimit(eventName, isEnabled);
        return collector;
    }

    // Several events may wait for one value. Only an exact repeat is dropped; a different
    // configuration of the same event is added, and as equal keys keep their order of insertion,
    // the later one is applied last and wins.
    const auto [first, last] = m_PendingConfigurations.equal_range(config.collectorName);
    const bool isKnown = std::any_of(first, last,
                                     [&](const auto& entry)
                                     {
                                         const PendingEventConfig& pending = entry.second;
                                         return pending.eventName == eventName && pending.isEnabled == isEnabled &&
                                                IsSame(pending.config, config);
                                     });
    if (isKnown)
        PrintfConsole("ContinuousEvent::Manager : already have a pending event config for collector named %s\n",
                      config.collectorName.c_str());
    else
        m_PendingConfigurations.emplace(config.collectorName, PendingEventConfig{eventName, isEnabled, config});
    return nullptr;
}

void Manager::SetEventEnabled(const core::string& eventName, bool isEnabled)
{
    if (Collector* const collector = FindCollector(eventName))
        collector->SetEnabled(isEnabled);
}

void Manager::ApplyEventConfigs(const NamedLimitEventConfig& events)
{
    // Entries without a value or a positive period are skipped. A period of 0 would end in each
    // frame.
    for (const auto& [name, event] : events)
        if (const EventDataConfig& config = event.continuousEventConfig;
            !config.collectorName.empty() && config.period > 0)
            ConfigureEventWithConfig(name, event.isEnabled, config);
}

// --- Scripts ---

AnalyticsResult Manager::RegisterCollector(const core::string& typeName, const core::string& collectorName,
                                           ScriptingObjectPtr delegate)
{
    if (!m_Owner.AreEventsAllowed())
        return kAnalyticsDisabled;
    const CollectorFactory* const factory = FindFactory(typeName);
    if (!factory || !delegate)
        return kAnalyticsInvalidData;

    // A known name gets the new delegate, so that its first collector goes on with what it has
    // gathered. This needs the very same factory: System.Int32 can't replace System.Int64,
    // although both are gathered as int32_t.
    if (const auto source = m_Sources.find(collectorName); source != m_Sources.end())
    {
        auto* const managed = dynamic_cast<ManagedCollectorSource*>(source->second.get());
        if (!managed || &managed->factory != factory) // collectors that are there already read another type
            return kAnalyticsInvalidData;
        managed->RebindDelegate(delegate);
    }
    else
    {
        AddSource(collectorName, factory->createSource(*factory, delegate));
    }

    // Takes the waiting entries out before applying them, so that a later registration doesn't
    // apply them again and the loop below doesn't walk a container that ConfigureEventWithConfig
    // may change. The iterator advances before its entry is extracted, since it could not move on
    // afterwards.
    const auto [first, last] = m_PendingConfigurations.equal_range(collectorName);
    std::multimap<core::string, PendingEventConfig> waiting;
    for (auto entry = first; entry != last;)
        waiting.insert(m_PendingConfigurations.extract(entry++));
    for (const auto& [name, pending] : waiting)
        ConfigureEventWithConfig(pending.eventName, pending.isEnabled, pending.config);
    return kAnalyticsOk;
}

AnalyticsResult Manager::ConfigureEvent(const core::string& eventName, const core::string& collectorName,
                                        bool isEnabled, uint32_t version, const core::string& prefix, float interval,
                                        float period)
{
    const core::string fullName = EventLimits::FormatFullName(eventName, version, prefix);
    // Unlike a custom event, this one must already have a limit record under its full name.
    if (!m_Owner.AreEventsAllowed() || !m_Limits.FindLimitRecord(fullName))
        return kAnalyticsDisabled;
    // The thresholds are left empty, so those set earlier stay in force.
    ConfigureEventWithConfig(fullName, isEnabled,
                             {.collectorName = collectorName, .interval = interval, .period = period});
    return kAnalyticsOk;
}

AnalyticsResult Manager::ConfigureCustomEvent(const core::string& eventName, const core::string& collectorName,
                                              bool isEnabled, float interval, float period)
{
    if (!m_Owner.AreEventsAllowed())
        return kAnalyticsDisabled;
    ConfigureEventWithConfig(
        eventName, isEnabled,
        {.collectorName = collectorName, .interval = interval, .period = period, .isCustom = true});
    return kAnalyticsOk;
}

AnalyticsResult Manager::SetEventHistogramThresholds(const core::string& typeName, const core::string& eventName,
                                                     int32_t count, ScriptingArrayPtr thresholds, uint32_t version,
                                                     const core::string& prefix)
{
    const core::string fullName = EventLimits::FormatFullName(eventName, version, prefix);
    if (!m_Limits.FindLimitRecord(fullName))
        return kAnalyticsDisabled;
    return SetCustomEventHistogramThresholds(typeName, fullName, count, thresholds);
}

AnalyticsResult Manager::SetCustomEventHistogramThresholds(const core::string& typeName, const core::string& eventName,
                                                           int32_t count, ScriptingArrayPtr thresholds)
{
    if (!m_Owner.AreEventsAllowed())
        return kAnalyticsDisabled;
    Collector* const collector = FindCollector(eventName);
    // The type is looked up only if the event has a collector, so an unknown or still waiting
    // event gives invalid data without a message about the type.
    const CollectorFactory* const factory = collector ? FindFactory(typeName) : nullptr;
    return factory && factory->setHistogramThresholds(*collector, count, thresholds) ? kAnalyticsOk
                                                                                     : kAnalyticsInvalidData;
}

// --- Gathering ---

void Manager::Update(float deltaTime)
{
    // Sampling can run script code. If that configures a new event, the iterators of the map stay
    // valid; removing the current collector during the loop would break it.
    for (const auto& [name, collector] : m_Collectors)
        collector->Update(deltaTime, *this);
}

void Manager::FlushAll()
{
    for (const auto& [name, collector] : m_Collectors)
        collector->SendAndReset(*this);
}

void Manager::ResetAll()
{
    // Restarts the timers too, so that a full period follows.
    for (const auto& [name, collector] : m_Collectors)
        collector->Reset(true);
}

void Manager::Clear()
{
    // Must come first, as the samples go away with their collectors.
    FlushAll();
    m_Collectors.clear();
    m_Sources.clear();
    m_PendingConfigurations.clear();
}

void Manager::SendCollectorEvent(const Collector& collector)
{
    LimitEventConfig limits;
    // The caller resets the collector in either case, so the samples of a refused period are lost,
    // not sent later.
    if (m_Limits.CheckEventLimit(collector.GetEventName(), &limits, false) != kAnalyticsOk)
        return;
    core::string name, prefix;
    uint32_t version = 1;
    EventLimits::ParseFullName(collector.GetEventName(), name, version, prefix);
    if (collector.IsCustom())
    {
        CustomEventData event(name);
        collector.WriteParameters(event.GetParameters());
        // The limits found by the check travel with the event as a pointer to a local, which is
        // valid for the duration of this call.
        m_Owner.QueueEvent(event, {.limits = &limits});
    }
    else
    {
        ParamsEventRecord event(name, 0);
        collector.WriteParameters(event.GetParameters());
        m_Owner.QueueEvent(event, {.prefix = prefix.c_str(), .version = version, .limits = &limits});
    }
}

} // namespace ContinuousEvent
