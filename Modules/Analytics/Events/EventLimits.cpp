/*
 * Decides whether an event may be sent, and counts it within its hour. Registrations, the
 * configuration and the windows are all looked up by full name under one mutex; the
 * configuration's entry replaces the registration's numbers as a whole, but either of them can
 * switch the event off. SendEventWithLimit first has the event admitted, then fills it and queues
 * it with the limits that were found. When a limit is reached, or an hour with losses is over,
 * Admit makes a report, which is queued after the mutex is released because queueing leads back
 * into these checks.
 */
#include "Modules/Analytics/Events/EventLimits.h"

#include "Modules/Analytics/Events/LimitEvents.h"
#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <memory>

namespace
{
constexpr char kServiceName[] = "analytics";
// In milliseconds, like EventLimitsOwner::GetTime and the start of a window.
constexpr uint64_t kHour = 60 * 60 * 1000;
constexpr uint32_t kMostEventsPerHour = 10000;
constexpr uint32_t kMostItems = 1000;

// Leaves the greatest name length, the address and the priority as they are.
void AllowMost(LimitEventConfig& registration, bool isEnabled)
{
    registration.isEnabled = isEnabled;
    registration.maxEventPerHour = kMostEventsPerHour;
    registration.maxNumOfItems = kMostItems;
}

struct Admission
{
    bool isAdmitted;
    std::unique_ptr<EventRecord> report; ///< to be queued first, outside of all locks
};

/// The window is up to date before anybody hears of it: the report may run into a limit of its own.
Admission Admit(uint64_t now, uint32_t limit, EventWindow& window, const core::string& fullName, bool isCustom)
{
    // A new window starts at 0, the start of the engine. An event that first comes after ten
    // minutes therefore has only the other fifty until its window ends. The subtraction is
    // unsigned, so `start` must not lie after `now`.
    const uint64_t elapsed = now - window.start;
    if (elapsed >= kHour)
    {
        // Kept before the window is overwritten, as the report needs it. The new hour begins with
        // this event, not at a multiple of an hour, and the event is already counted in it.
        const uint32_t dropped = window.dropped;
        window = {.count = 1, .dropped = 0, .start = now};
        if (dropped == 0)
            return {true, nullptr};
        return {true, std::make_unique<LimitResumedEvent>(dropped, fullName, isCustom)};
    }
    if (window.count < limit)
    {
        ++window.count;
        return {true, nullptr};
    }
    // Only the first loss of an hour is reported. With a limit of 100, event 101 brings the report
    // and event 102 is dropped silently; the next hour's report then tells of 2.
    if (window.dropped++ > 0)
        return {false, nullptr};
    return {false, std::make_unique<LimitReachedEvent>(limit, elapsed, kHour - elapsed, fullName, isCustom)};
}

// Finds without adding an entry, as operator[] would. The pointer leads into the map, so it may be
// used only while the lock is held.
template <class Map>
auto* FindIn(Map& map, core::string_ref name)
{
    const auto found = map.find(name);
    return found != map.end() ? &found->second : nullptr;
}
} // namespace

uint64_t EventLimitsOwner::GetTime() const
{
    return uint64_t(GetTimeSinceStartup() * 1000);
}

AnalyticsResult EventLimits::RegisterEventWithLimit(const core::string& name, uint32_t maxEventPerHour,
                                                    uint32_t maxItems, const core::string& vendorKey, uint32_t version,
                                                    const core::string& prefix, const core::string& assemblyInfo)
{
    // Registering doesn't ask whether events are allowed, so it also works while the statistics
    // are off. Both upper limits are inclusive: 10000 events pass, 10001 don't.
    if (maxItems == 0 || maxEventPerHour == 0 || !vendorKey.starts_with("quarn."))
        return kAnalyticsInvalidData;
    if (maxEventPerHour > kMostEventsPerHour)
        return kAnalyticsSizeLimit;
    if (maxItems > kMostItems)
        return kAnalyticsTooManyItems;

    const core::string fullName = FormatFullName(name, version, prefix);
    Mutex::AutoLock lock(m_Mutex);
    // A second registration of the name changes only these two limits. Whether the event is
    // enabled, its address and its priority stay, as does the count of the present hour.
    LimitEventConfig& registration = m_Registry[fullName];
    registration.maxEventPerHour = maxEventPerHour;
    registration.maxNumOfItems = maxItems;
    m_Extras[fullName] = {.assemblyInfo = assemblyInfo};
    return kAnalyticsOk;
}

AnalyticsResult EventLimits::SendEventWithLimit(const core::string& name, ScriptingObjectPtr parameters,
                                                uint32_t version, const core::string& prefix)
{
    if (!m_Owner.AreEventsAllowed())
        return kAnalyticsDisabled;
    const core::string fullName = FormatFullName(name, version, prefix);
    LimitEventConfig limits;
    // Any result but kAnalyticsOk, which is 0, ends the sending. From here on the event is
    // counted.
    if (const AnalyticsResult result = CheckEventLimit(fullName, &limits, false))
        return result;

    ParamsEventRecord event(name, 0);
    JSONWrite& writer = event.GetParameters();
    ParamsEventRecord::FillFromScriptingObject(writer, parameters);
    Extras extras;
    {
        // Copied under the lock, since another thread may register the name again while the event
        // is being written.
        Mutex::AutoLock lock(m_Mutex);
        if (const Extras* const found = FindIn(m_Extras, fullName))
            extras = *found;
    }
    const auto write = [&](const core::string& text, const char* member)
    {
        if (!text.empty())
            writer.Transfer(text, member);
    };
    write(extras.assemblyInfo, "assembly_info");
    write(extras.package, "package");
    write(extras.packageVersion, "package_ver");
    // Passing the limits tells the owner that the check is done; without them, the event would be
    // checked and counted a second time. The pointers lead to local values and arguments, and hold
    // only during this call.
    m_Owner.QueueEvent(event, {.prefix = prefix.c_str(), .version = version, .limits = &limits});
    return kAnalyticsOk;
}

// Runs `change` while the mutex is held, so it should do no more than set fields. An unknown name
// is refused rather than registered.
AnalyticsResult EventLimits::ChangeRegistration(const core::string& fullName,
                                                const std::function<void(LimitEventConfig&)>& change)
{
    if (!m_Owner.AreEventsAllowed())
        return kAnalyticsDisabled;
    Mutex::AutoLock lock(m_Mutex);
    LimitEventConfig* const registration = FindIn(m_Registry, fullName);
    if (!registration)
        return kAnalyticsDisabled;
    change(*registration);
    return kAnalyticsOk;
}

AnalyticsResult EventLimits::SetEventWithLimitEndPoint(const core::string& name, const core::string& endPoint,
                                                       uint32_t version, const core::string& prefix)
{
    // The address takes effect only for names that the configuration doesn't list, since its entry
    // is used in place of the whole registration. The same holds for the priority.
    return ChangeRegistration(FormatFullName(name, version, prefix),
                              [&](LimitEventConfig& registration) { registration.endPoint = endPoint; });
}

AnalyticsResult EventLimits::SetEventWithLimitPriority(const core::string& name, uint32_t priority, uint32_t version,
                                                       const core::string& prefix)
{
    return ChangeRegistration(FormatFullName(name, version, prefix),
                              [&](LimitEventConfig& registration) { registration.eventPriority = priority; });
}

AnalyticsResult EventLimits::EnableEventWithLimit(const core::string& name, bool isEnabled, uint32_t version,
                                                  const core::string& prefix)
{
    const core::string fullName = FormatFullName(name, version, prefix);
    const AnalyticsResult result =
        ChangeRegistration(fullName, [&](LimitEventConfig& registration) { registration.isEnabled = isEnabled; });
    // Called after ChangeRegistration has released the mutex, and only for names that are
    // registered.
    if (result == kAnalyticsOk)
        m_Owner.SetContinuousEventEnabled(fullName, isEnabled);
    return result;
}

AnalyticsResult EventLimits::IsEventWithLimitEnabled(const core::string& name, uint32_t version,
                                                     const core::string& prefix)
{
    if (!m_Owner.AreEventsAllowed())
        return kAnalyticsDisabled;
    const core::string fullName = FormatFullName(name, version, prefix);
    Mutex::AutoLock lock(m_Mutex);
    const LimitEventConfig* const registration = FindIn(m_Registry, fullName);
    const LimitEventConfig* const configured = FindIn(m_ConnectConfig.events.limits, fullName);
    // A name has to be registered, and nothing may forbid it: a configuration that doesn't list it
    // has no say. Asking doesn't count as an event.
    const bool isEnabled = registration && registration->isEnabled && (!configured || configured->isEnabled);
    return isEnabled ? kAnalyticsOk : kAnalyticsDisabled;
}

AnalyticsResult EventLimits::CheckEventLimit(const core::string& fullName, LimitEventConfig* limits, bool autoRegister)
{
    // Lives outside the locked block, so that the report can be queued once the mutex is free.
    Admission admission;
    {
        Mutex::AutoLock lock(m_Mutex);
        LimitEventConfig* registration = FindIn(m_Registry, fullName);
        if (!registration)
        {
            if (!autoRegister)
                return kAnalyticsDisabled;
            registration = &m_Registry[fullName];
            // The new entry allows 10000 events an hour, but names keep their usual greatest
            // length.
            AllowMost(*registration, true);
        }
        const LimitEventConfig* const configured = FindIn(m_ConnectConfig.events.limits, fullName);
        const LimitEventConfig& effective = configured ? *configured : *registration;
        // Filled before the checks below, so a caller also gets the limits of an event that is
        // refused for its switch, length or rate. For an unknown name that isn't registered here,
        // they stay untouched.
        if (limits)
            *limits = effective;
        // The configuration can raise or lower the numbers, but it can't switch on what the
        // registration has switched off.
        if (!effective.isEnabled || !registration->isEnabled)
            return kAnalyticsDisabled;
        // The whole name counts, with prefix and version: "analytics.levelDone.v1" has 22
        // characters.
        if (fullName.size() > effective.maxNameSize)
            return kAnalyticsSizeLimit;
        admission = Admit(m_Owner.GetTime(), effective.maxEventPerHour, m_Windows[fullName], fullName, false);
    }
    // The owner checks the report's own name too, which comes back to CheckEventLimit and takes
    // the mutex again.
    QueueReport(admission.report.get());
    return admission.isAdmitted ? kAnalyticsOk : kAnalyticsRateLimit;
}

void EventLimits::RegisterDefaultLimit(const core::string& fullName, bool isEnabled)
{
    Mutex::AutoLock lock(m_Mutex);
    // Applies to known names as well, and overwrites their limits and switch. Their present window
    // goes on counting.
    AllowMost(m_Registry[fullName], isEnabled);
}

std::optional<LimitEventConfig> EventLimits::FindLimitRecord(core::string_ref fullName) const
{
    Mutex::AutoLock lock(m_Mutex);
    const LimitEventConfig* const registration = FindIn(m_Registry, fullName);
    // Tells only what was registered; the configuration's entry, which may override it, is not
    // looked at.
    return registration ? std::optional(*registration) : std::nullopt;
}

bool EventLimits::IsEnabledByConfig(core::string_ref fullName) const
{
    Mutex::AutoLock lock(m_Mutex);
    const LimitEventConfig* const configured = FindIn(m_ConnectConfig.events.limits, fullName);
    // A name that the configuration doesn't list gives false here, whereas IsEventWithLimitEnabled
    // takes it as not forbidden.
    return configured && configured->isEnabled;
}

bool EventLimits::AdmitToWindow(uint32_t limit, EventWindow& window, const core::string& fullName, bool isCustom)
{
    // The mutex isn't taken, since the window isn't one of m_Windows. The caller has to keep other
    // threads away from it.
    const Admission admission = Admit(m_Owner.GetTime(), limit, window, fullName, isCustom);
    QueueReport(admission.report.get());
    return admission.isAdmitted;
}

void EventLimits::QueueReport(EventRecord* report)
{
    // No limits are passed, so reports are counted under their own names, with the service's
    // prefix and version 1.
    if (report)
        m_Owner.QueueEvent(*report, {.prefix = kServiceName});
}

core::string EventLimits::FormatFullName(core::string_ref name, uint32_t version, core::string_ref prefix)
{
    // "levelDone" with version 1 and an empty prefix becomes "analytics.levelDone.v1". An empty
    // prefix and "analytics" thus mean the same event.
    return core::FormatIndexed("{0}.{1}.v{2}", prefix.empty() ? core::string_ref(kServiceName) : prefix, name, version);
}

void EventLimits::ParseFullName(core::string_ref fullName, core::string& name, uint32_t& version, core::string& prefix)
{
    dynamic_array<core::string_ref> parts(kMemTempAlloc);
    core::SplitToRefs(fullName, '.', parts);
    // "analytics.levelDone.v1" gives the prefix "analytics", the name "levelDone" and the version
    // 1. With just two parts, the version keeps the caller's value, so callers should set it
    // beforehand.
    if (parts.size() < 2)
    {
        name = fullName;
        return;
    }
    prefix = parts[0];
    name = parts[1];
    if (parts.size() < 3)
        return;
    core::string digits(parts[2], kMemTempAlloc);
    core::ReplaceString(digits, "v", "");
    version = uint32_t(core::StringToInt(digits));
}

void EventLimits::ReadConnectConfig(const char* section, JSONRead& transfer)
{
    Mutex::AutoLock lock(m_Mutex);
    // Reads into the present configuration, so members that the text lacks can keep their values.
    // The lock keeps other threads from seeing it half read. Registrations and windows aren't
    // touched.
    ReadConnectConfigValue(m_ConnectConfig, section, transfer);
}

ConnectConfigValue EventLimits::GetConnectConfig() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_ConnectConfig;
}
