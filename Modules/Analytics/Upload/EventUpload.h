#pragma once

#include "Modules/Analytics/Upload/QueuedEvent.h"
#include "Runtime/Core/DynamicArray.h"

class EventContainer;

/// How events are sent, and where to. The session fills it from the configuration.
struct DispatchConfig
{
    uint32_t defaultKind = kUploadObject; ///< an UploadKind, for containers that have none of their own
    uint32_t maxKBytesInGroup = 1;        ///< for one upload. 0: it may have any size.
    uint32_t maxNumInGroup = 1;
    uint32_t archivedSessionExpiryTimeInSec = 30 * 24 * 60 * 60; ///< 0: they never expire
    uint32_t maxContinuousRequest = 20;                          ///< so many requests may follow each other at once
    uint32_t maxContinuousRequestTimeoutInSec = 60;              ///< the rest that follows them, in seconds
    core::string eventsURL;
    core::string newEventsURL;
    dynamic_array<uint32_t> retryDelays; ///< in seconds. The last one is used again and again.
};

/// Why an upload takes no more events. The servers get the numbers.
enum UploadEnd : uint32_t
{
    kUploadIsOpen = 0,
    kUploadHasAllEvents = 3, ///< it has as many events as it may have
    kUploadHoldsRawEvent = 4,
    kUploadIsFull = 5,
    kUploadLacksContainers = 6,
    kUploadEndsWithSession = 7,
    kUploadEndsWithGroup = 8,
    kUploadLacksSpace = 9, ///< the next event doesn't fit
};

/// The body of a request: events out of one or more containers, and what the headers tell about them.
///
///     EventUpload upload(config);
///     while (EventContainer* container = ...; upload.HasRoom() && container && upload.Fits(*container))
///         upload.TakeFrom(*container);
///     upload.Finish();
class EventUpload
{
public:
    EventUpload() = default;
    explicit EventUpload(const DispatchConfig& config);
    /// Makes an upload for all events of one container, in one body of lines.
    static EventUpload ForAllEvents(const DispatchConfig& config);

    // When these return false, `end` tells why.

    bool HasRoom();
    bool Fits(const EventContainer& container);
    /// Takes events of a container that haven't been sent, and counts them as sent. Returns true if none is left.
    bool TakeFrom(EventContainer& container);

    /// Puts the body together.
    void Finish();

    UploadKind kind = kUploadLines;
    UploadEnd end = kUploadIsOpen;
    core::string url;
    core::string body;
    core::string sizeInfo;      ///< of the parts of a body of lines: "152,60,41,51"
    core::string lastContainer; ///< the name of the container whose events came last
    uint32_t eventCount = 0;
    uint32_t highPriorityEventCount = 0;
    uint32_t badLineCount = 0; ///< lines that are no events, and were skipped
    uint32_t sessionHash = 0;

private:
    bool TakeEvent(core::string_ref line);

    const DispatchConfig* m_Config = nullptr;
    uint32_t m_MaxEvents = 0;
    uint64_t m_MaxBytes = 0; // 0: it may have any size
    bool m_IsAlwaysLines = false;
    core::string m_GroupKey;
    core::string m_Header;
    core::string m_Events;
    core::string m_Sizes;
};

/// "2(8)|http://127.0.0.1/" is of kind 2 and goes there. `url` stays as it is when the key has none.
UploadKind ParseGroupKey(core::string_ref key, uint32_t defaultKind, core::string& url);
