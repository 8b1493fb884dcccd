#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <functional>
#include <map>
#include <optional>

class JSONRead;

// What a service's configuration tells the statistics. Until one arrives, and for all that it leaves out, the values
// here hold, or those of the configuration before.

/// Describes an event that collects something over a time, rather than telling each time that it happens.
struct EventDataConfig
{
    static const char* GetTypeString() { return "EventDataConfig"; }
    void Transfer(JSONRead& transfer);

    core::string collectorName;
    core::string histogramThresholds;
    float interval = 0; ///< seconds, as is the period
    float period = 0;
    bool isCustom = false;
};

/// The limits of events with one name, and how they are sent.
struct LimitEventConfig
{
    static const char* GetTypeString() { return "LimitEventConfig"; }
    void Transfer(JSONRead& transfer);

    bool isEnabled = true;
    uint32_t maxNameSize = 100;
    uint32_t maxEventPerHour = 100;
    uint32_t maxNumOfItems = 10;
    uint32_t maxTotalItemsSize = 500;
    std::optional<uint32_t> eventPriority; ///< takes the place of the event's own
    core::string endPoint;                 ///< takes the place of the usual address
    EventDataConfig continuousEventConfig;
};

/// The limits, sorted by the names of events.
using NamedLimitEventConfig = std::map<core::string, LimitEventConfig, std::less<>>;

/// Reads the limits in either form that ReadNamedValues.h describes.
void ReadNamedLimitEventConfig(JSONRead& transfer, NamedLimitEventConfig& map, const char* memberName);

struct EventsConfig
{
    static const char* GetTypeString() { return "EventsConfig"; }
    void Transfer(JSONRead& transfer);

    NamedLimitEventConfig limits;
};

/// How events are put into uploads.
struct GroupingConfig
{
    static const char* GetTypeString() { return "GroupingConfig"; }
    void Transfer(JSONRead& transfer);

    uint32_t maxNumInQueue = 300;
    uint32_t maxNumInGroup = 30;
    uint32_t maxKBytesInGroup = 300;
    uint32_t maxTimeoutInSec = 300;
    uint32_t archivedSessionExpiryTimeInSec = 30 * 24 * 60 * 60;
    uint32_t maxContinuousRequest = 20;
    uint32_t maxContinuousRequestTimeoutInSec = 60;
};

struct SessionConfig
{
    static const char* GetTypeString() { return "SessionConfig"; }
    void Transfer(JSONRead& transfer);

    int32_t resumeTimeoutInSec = 1800;
    dynamic_array<uint32_t> dispatchRetryInSec = {1, 2, 30, 60, 120, 300};
    GroupingConfig grouping;
};

/// The section "connect".
struct ConnectConfigValue
{
    static const char* GetTypeString() { return "ConfigValue"; }
    void Transfer(JSONRead& transfer);

    bool isEnabled = true;
    core::string eventsEndPoint;
    core::string eventsNewEndPoint;
    core::string configEndPoint;
    bool limitUserTracking = false;
    bool playerOptedOut = false;
    dynamic_array<uint32_t> appRunningTimeoutInSec = {300, 600, 900};
    SessionConfig session;
    EventsConfig events;
};

// Reads the section from the reader's present object.
void ReadConnectConfigValue(ConnectConfigValue& config, const char* section, JSONRead& transfer);
