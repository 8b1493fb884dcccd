/*
 * Writes the reports of a limit that is reached and of one that is over, the times first.
 */
#include "Modules/Analytics/Events/LimitEvents.h"

void LimitReachedEvent::WriteFields(JSONWrite& writer) const
{
    EventRecord::WriteFields(writer);
    writer.Transfer(limit, "limit");
    writer.Transfer(timeRemainingInMsec, "time_remaining_in_msec");
    writer.Transfer(limitReachedInMsec, "limit_reached_in_msec");
    // An empty name is left out, so that the report has no "name" member at all.
    if (!limitedName.empty())
        writer.Transfer(limitedName, "name");
}

void LimitResumedEvent::WriteFields(JSONWrite& writer) const
{
    EventRecord::WriteFields(writer);
    writer.Transfer(droppedEvents, "dropped_events");
    if (!limitedName.empty())
        writer.Transfer(limitedName, "name");
}
