#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <cstdint>

/// Events that were told in one session and go to one place, in their order.
///
/// Stored as a folder of small files below the archive's: "e" has the events, a line each, "s" the session's header,
/// "g" where they go, "c" how many there are, "p" how many of them have been sent. "d" says that all have.
class EventContainer
{
public:
    struct Event
    {
        using bitwise_movable = Event;

        core::string text;
        uint32_t priority; ///< bits of EventPriority
    };

    EventContainer() = default;
    EventContainer(core::string_ref archiveFolder, core::string_ref sessionHeader, core::string_ref groupKey);

    void AddEvent(core::string_ref text, uint32_t priority);

    const dynamic_array<Event>& GetEvents() const { return m_Events; }
    /// Returns the bits of all events together.
    uint32_t GetPriorities() const { return m_Priorities; }
    // These return what was set, or else what the file of events has.
    const core::string& GetSessionHeader() const { return m_SessionHeader.empty() ? m_HeaderLine : m_SessionHeader; }
    const core::string& GetGroupKey() const { return m_GroupKey.empty() ? m_GroupLine : m_GroupKey; }

    /// "170000000000042.0a1b2c3d": when it began, a number that counts on, and the hash of the header.
    const core::string& GetName() const { return m_Name; }
    /// Gives the container a name, unless it has one already. Saving does that, too.
    void MakeName();

    /// Events that were sent already come first. The count may be higher than that of the events.
    uint64_t GetSentCount() const { return m_SentCount; }
    void SetSentCount(uint64_t count) { m_SentCount = count; }
    void SaveSentCount() const;

    bool HasUnsavedEvents() const { return m_HasUnsavedEvents; }
    /// Saves the container. Returns false if there is no folder for it. The next call writes what could not be written.
    bool Save();
    /// Returns false if neither events nor a header can be read.
    bool Load(core::string_ref archiveFolder, core::string_ref name);

private:
    core::string GetFolder() const;
    void AssignID();
    bool LoadEvents();
    void ParseLine(core::string_ref line);

    core::string m_ArchiveFolder;
    core::string m_Name;
    core::string m_GroupKey;
    core::string m_SessionHeader;
    core::string m_HeaderLine;
    core::string m_GroupLine;
    dynamic_array<Event> m_Events;
    uint32_t m_Priorities = 0;
    uint64_t m_ID = 0;
    uint64_t m_SentCount = 0;
    bool m_HasUnsavedEvents = false;
    bool m_IsHeaderNew = false;
};

// These read the name of a container.

uint64_t GetContainerID(core::string_ref name);
uint32_t GetContainerSeconds(core::string_ref name); ///< in seconds since 1970
uint32_t GetContainerNameHash(core::string_ref name);

/// Marks a container whose events have arrived. They never go out again, even when its folder can't be deleted.
void MarkContainerDelivered(core::string_ref archiveFolder, core::string_ref name);
bool IsContainerDelivered(core::string_ref archiveFolder, core::string_ref name);
