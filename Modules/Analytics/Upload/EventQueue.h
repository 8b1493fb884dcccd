#pragma once

#include "Modules/Analytics/Upload/EventContainer.h"
#include "Modules/Analytics/Upload/QueuedEvent.h"

#include <atomic>
#include <map>
#include <optional>

class EventDispatcher;
class JSONWrite;

/// Gathers events in a container, and gives it to the dispatcher when it is full, has been open for long enough, or
/// doesn't suit the next event.
///
/// All of it runs as work of CloudJobs, but for what says otherwise.
class EventQueue
{
public:
    explicit EventQueue(EventDispatcher& dispatcher) : m_Dispatcher(dispatcher) {}

    void Reset(core::string_ref archiveFolder);

    /// Opens the queue. A container holds up to `maxEvents` events, and stays open for `timeout` seconds. 0 is for
    /// ever.
    void Begin(core::string_ref sessionHeader, uint32_t maxEvents, uint32_t timeout);
    /// Sets the header. The next event begins a new container.
    void SetSessionHeader(core::string_ref sessionHeader);

    void AddEvent(const QueuedEvent& event);
    /// Closes the container.
    void Flush();

    /// Returns whether the container has been open for too long. It tells so only once: call FlushTimedOut then. Called
    /// every frame, on the main thread.
    bool HasTimedOut(uint32_t now);
    void FlushTimedOut();

    void WriteStatistics(JSONWrite& parameters) const;

private:
    core::string GetGroupKey(const QueuedEvent& event) const;

    EventDispatcher& m_Dispatcher;
    core::string m_ArchiveFolder;
    core::string m_SessionHeader;
    uint32_t m_MaxEvents = 0;
    uint32_t m_Timeout = 0;
    std::optional<EventContainer> m_Current;

    // In whole seconds since the engine started; 0: none
    uint32_t m_End = 0; // when the container has to be closed
    std::atomic<uint32_t> m_Timer{0};

    uint64_t m_QueuedEvents = 0;
    uint64_t m_ClosedContainers = 0;
    std::map<core::string, uint64_t> m_EventCounts; // by name
};
