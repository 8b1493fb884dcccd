#pragma once

#include "Modules/Analytics/Events/EventRecord.h"

/// Tells that the events of a name have reached the limit of the hour. Those that follow are dropped.
class LimitReachedEvent final : public EventRecord
{
public:
    /// Milliseconds of the hour that are over, and that are left. The members have each other's names: so the servers
    /// expect them.
    LimitReachedEvent(uint32_t limit, uint64_t elapsed, uint64_t left, const core::string& limitedName, bool isCustom)
        : EventRecord(isCustom ? "customLimitReached" : "eventLimitReached", 0)
        , limit(limit)
        , timeRemainingInMsec(elapsed)
        , limitReachedInMsec(left)
        , limitedName(limitedName)
    {
    }

    void WriteFields(JSONWrite& writer) const override;

    uint32_t limit;
    uint64_t timeRemainingInMsec;
    uint64_t limitReachedInMsec;
    core::string limitedName;
};

/// Tells that a new hour has begun, and how many events were dropped in the one before.
class LimitResumedEvent final : public EventRecord
{
public:
    LimitResumedEvent(uint32_t droppedEvents, const core::string& limitedName, bool isCustom)
        : EventRecord(isCustom ? "customLimitResumed" : "eventLimitResumed", 0)
        , droppedEvents(droppedEvents)
        , limitedName(limitedName)
    {
    }

    void WriteFields(JSONWrite& writer) const override;

    uint32_t droppedEvents;
    core::string limitedName;
};
