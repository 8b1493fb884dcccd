#pragma once

#include "Modules/Analytics/Events/ConnectConfig.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Threads/Mutex.h"

class EventRecord;

/// What scripts and modules are told about an event. Scripts know the numbers.
enum AnalyticsResult : uint32_t
{
    kAnalyticsOk = 0,
    kAnalyticsNotInProject = 1, ///< the project has no statistics
    kAnalyticsDisabled = 2,     ///< the statistics or the event are off, or nobody knows the event
    kAnalyticsTooManyItems = 3,
    kAnalyticsSizeLimit = 4, ///< the name is too long, or there is too much of something else
    kAnalyticsRateLimit = 5, ///< the event has been sent too often in this hour
    kAnalyticsInvalidData = 6,
};

/// Counts how often an event came in the present hour.
struct EventWindow
{
    uint32_t count = 0;
    uint32_t dropped = 0;
    uint64_t start = 0; ///< milliseconds since the engine started
};

/// How an event is sent. The prefix and the version belong to its full name.
struct EventDelivery
{
    const char* prefix = ""; ///< an empty one stands for the service's own
    uint32_t version = 1;
    bool isImmediate = false; ///< it doesn't wait for the session to run
    /// With limits, their priority and address hold, and nothing is checked. Without, the event's name is checked, and
    /// registered if nobody knows it.
    const LimitEventConfig* limits = nullptr;
};

/// The service that sends the events, as event limits need it.
class EventLimitsOwner
{
public:
    /// Returns false while the project, the configuration or a script has switched the statistics off.
    virtual bool AreEventsAllowed() const = 0;

    virtual bool QueueEvent(EventRecord& event, const EventDelivery& delivery) = 0;

    /// Switches the collecting event of this name on or off, if there is one.
    virtual void SetContinuousEventEnabled(const core::string& name, bool isEnabled) = 0;

    /// Milliseconds since the engine started.
    virtual uint64_t GetTime() const;

protected:
    ~EventLimitsOwner() = default;
};

/// Who may send which events, and how many in an hour. What goes beyond is dropped; one event tells so, and another one
/// in the next hour how many were lost.
///
/// Events are known by their full names, "analytics.levelDone.v1". What the section "connect" of the configuration says
/// about a name holds over its registration: that section lives here, behind the same lock.
///
/// Any thread. No lock is held while an event is queued.
class EventLimits
{
public:
    explicit EventLimits(EventLimitsOwner& owner) : m_Owner(owner) {}

    // --- Events that scripts and modules register ---

    /// Registers an event. The vendor's key has to begin with "quarn.".
    AnalyticsResult RegisterEventWithLimit(const core::string& name, uint32_t maxEventPerHour, uint32_t maxItems,
                                           const core::string& vendorKey, uint32_t version, const core::string& prefix,
                                           const core::string& assemblyInfo);
    /// Sends an event with the fields of a script's object, which may be null. Its thread is attached to the scripting
    /// runtime.
    AnalyticsResult SendEventWithLimit(const core::string& name, ScriptingObjectPtr parameters, uint32_t version,
                                       const core::string& prefix);
    AnalyticsResult SetEventWithLimitEndPoint(const core::string& name, const core::string& endPoint, uint32_t version,
                                              const core::string& prefix);
    AnalyticsResult SetEventWithLimitPriority(const core::string& name, uint32_t priority, uint32_t version,
                                              const core::string& prefix);
    AnalyticsResult EnableEventWithLimit(const core::string& name, bool isEnabled, uint32_t version,
                                         const core::string& prefix);
    AnalyticsResult IsEventWithLimitEnabled(const core::string& name, uint32_t version, const core::string& prefix);

    // --- By the full name ---

    /// Counts the event, if it may be sent. `limits` gets what holds for the name, unless it is null. A name that
    /// nobody knows is refused, or with `autoRegister` registered for very many events.
    AnalyticsResult CheckEventLimit(const core::string& fullName, LimitEventConfig* limits, bool autoRegister);

    /// Registers the name, or changes its registration: very many events and items.
    void RegisterDefaultLimit(const core::string& fullName, bool isEnabled);
    /// Returns a copy of the registration.
    std::optional<LimitEventConfig> FindLimitRecord(core::string_ref fullName) const;
    /// Returns whether the configuration has the name, and allows it.
    bool IsEnabledByConfig(core::string_ref fullName) const;

    /// Counts an event in a window that lies elsewhere, and is guarded there. Returns false when the hour is full.
    bool AdmitToWindow(uint32_t limit, EventWindow& window, const core::string& fullName, bool isCustom);

    static core::string FormatFullName(core::string_ref name, uint32_t version, core::string_ref prefix);
    /// Splits a full name. Without a dot, all of it is the name, and the other results stay as they are.
    static void ParseFullName(core::string_ref fullName, core::string& name, uint32_t& version, core::string& prefix);

    // --- The configuration ---

    void ReadConnectConfig(const char* section, JSONRead& transfer);
    ConnectConfigValue GetConnectConfig() const; ///< returns a copy

private:
    /// What every event of the name tells of its origin.
    struct Extras
    {
        core::string assemblyInfo;
        core::string package;
        core::string packageVersion;
    };

    AnalyticsResult ChangeRegistration(const core::string& fullName,
                                       const std::function<void(LimitEventConfig&)>& change);
    void QueueReport(EventRecord* report); ///< does nothing for null

    EventLimitsOwner& m_Owner;

    mutable Mutex m_Mutex; // guards all below
    ConnectConfigValue m_ConnectConfig;
    NamedLimitEventConfig m_Registry;
    std::map<core::string, EventWindow, std::less<>> m_Windows;
    core::hash_map<core::string, Extras> m_Extras;
};
