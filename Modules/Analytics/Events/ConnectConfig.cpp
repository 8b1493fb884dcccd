/*
 * Reads the service's configuration into the structures, from the section down to the limits of
 * single events. ReadConnectConfigValue enters the section, and each Transfer reads its own
 * members and hands nested objects on to theirs. Members are mostly read straight into the fields,
 * so what the text leaves out keeps its value; lists of seconds, the resume timeout and the event
 * priority go through a local variable first, because some of their values have a special meaning.
 */
#include "Modules/Analytics/Events/ConnectConfig.h"

#include "Modules/Analytics/Events/ReadNamedValues.h"

namespace
{
/// Reads the first twenty seconds that the member lists, and leaves out invalid ones. When nothing is left, the old
/// seconds stay.
void ReadSeconds(JSONRead& transfer, dynamic_array<uint32_t>& seconds, const char* name)
{
    constexpr size_t kMaxCount = 20;
    // The list is read aside, so the present seconds are replaced only once something usable is
    // known to remain.
    dynamic_array<uint32_t> read(kMemTempAlloc);
    transfer.Transfer(read, name);
    // The cut comes before the zeros go: of 25 entries with two zeros among the first twenty, 18
    // remain, and later entries don't fill the gap.
    if (read.size() > kMaxCount)
        read.resize(kMaxCount);
    erase(read, 0U);
    if (!read.empty())
        seconds.assign(read.begin(), read.end());
}
} // namespace

void EventDataConfig::Transfer(JSONRead& transfer)
{
    transfer.Transfer(collectorName, "collector_name");
    transfer.Transfer(interval, "interval");
    transfer.Transfer(period, "period");
    transfer.Transfer(isCustom, "custom");
    transfer.Transfer(histogramThresholds, "histogram_thresholds");
}

void LimitEventConfig::Transfer(JSONRead& transfer)
{
    transfer.Transfer(isEnabled, "enabled");
    // This "limits" is a number, the greatest length of a full name. The member of the same name
    // in EventsConfig holds the map of events.
    transfer.Transfer(maxNameSize, "limits");
    transfer.Transfer(maxEventPerHour, "max_event_per_hour");
    transfer.Transfer(maxNumOfItems, "max_num_of_items");
    transfer.Transfer(maxTotalItemsSize, "max_total_items_size");

    constexpr uint32_t kNone = UINT32_MAX; // -1 in the text
    // Reading starts from kNone rather than from the present priority, so a text without the
    // member clears it, just as -1 does. Zero is a priority like others.
    uint32_t priority = kNone;
    transfer.Transfer(priority, "event_priority");
    eventPriority = priority != kNone ? std::optional(priority) : std::nullopt;

    transfer.Transfer(endPoint, "end_point");
    transfer.Transfer(continuousEventConfig, "continuous_event_config");
}

void ReadNamedLimitEventConfig(JSONRead& transfer, NamedLimitEventConfig& map, const char* memberName)
{
    ReadNamedValues(transfer, map, memberName);
}

void EventsConfig::Transfer(JSONRead& transfer)
{
    ReadNamedLimitEventConfig(transfer, limits, "limits");
}

void GroupingConfig::Transfer(JSONRead& transfer)
{
    transfer.Transfer(maxNumInQueue, "max_num_in_queue");
    transfer.Transfer(maxNumInGroup, "max_num_in_group");
    transfer.Transfer(maxKBytesInGroup, "max_kbytes_in_group");
    transfer.Transfer(maxTimeoutInSec, "max_timeout_in_sec");
    transfer.Transfer(archivedSessionExpiryTimeInSec, "archived_session_expiry_time_in_sec");
    transfer.Transfer(maxContinuousRequest, "max_continuous_request");
    transfer.Transfer(maxContinuousRequestTimeoutInSec, "max_continuous_request_timeout_in_sec");
}

void SessionConfig::Transfer(JSONRead& transfer)
{
    // Zero stands for a missing member as well as for a written 0; both keep the present timeout.
    int32_t timeout = 0;
    transfer.Transfer(timeout, "resume_timeout_in_sec");
    if (timeout != 0)
        resumeTimeoutInSec = timeout;
    ReadSeconds(transfer, dispatchRetryInSec, "dispatch_retry_in_sec");
    transfer.Transfer(grouping, "grouping");
}

void ConnectConfigValue::Transfer(JSONRead& transfer)
{
    transfer.Transfer(isEnabled, "enabled");
    transfer.Transfer(limitUserTracking, "limit_user_tracking");
    transfer.Transfer(playerOptedOut, "player_opted_out");
    transfer.Transfer(configEndPoint, "config_end_point");
    transfer.Transfer(eventsEndPoint, "events_end_point");
    transfer.Transfer(eventsNewEndPoint, "events_new_end_point");
    ReadSeconds(transfer, appRunningTimeoutInSec, "app_running_timeout_in_sec");
    transfer.Transfer(session, "session");
    transfer.Transfer(events, "events");
}

void ReadConnectConfigValue(ConnectConfigValue& config, const char* section, JSONRead& transfer)
{
    transfer.Transfer(config, section);
}
