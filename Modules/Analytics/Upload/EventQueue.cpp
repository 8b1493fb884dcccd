#include "Modules/Analytics/Upload/EventQueue.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Events/EventRecord.h"
#include "Modules/Analytics/Upload/EventDispatcher.h"
#include "Runtime/Core/Format.h"

void EventQueue::Reset(core::string_ref archiveFolder)
{
    m_ArchiveFolder = archiveFolder;
    m_Current.reset();
    m_End = m_Timer = 0;
    m_QueuedEvents = m_ClosedContainers = 0;
    m_EventCounts.clear();
}

void EventQueue::Begin(core::string_ref sessionHeader, uint32_t maxEvents, uint32_t timeout)
{
    m_MaxEvents = maxEvents;
    m_Timeout = timeout;
    SetSessionHeader(sessionHeader);
}

void EventQueue::SetSessionHeader(core::string_ref sessionHeader)
{
    Flush();
    m_SessionHeader = sessionHeader;
}

/// Events with the same key may share a container.
core::string EventQueue::GetGroupKey(const QueuedEvent& event) const
{
    constexpr uint32_t kOfContainer = kEventHighPriority | kEventNeverSaved | kEventUploadedAtOnce;
    core::string key = core::IntToString(event.kind);
    if (event.flags & kOfContainer)
        key += core::Format("(%u)", event.flags);
    if (!event.url.empty())
        (key += '|') += event.url;
    return key;
}

void EventQueue::AddEvent(const QueuedEvent& event)
{
    const core::string key = GetGroupKey(event);
    if (m_Current && (event.kind == kUploadRaw || m_Current->GetGroupKey() != key))
        Flush();
    if (!m_Current)
        m_Current.emplace(m_ArchiveFolder, m_SessionHeader, key);

    ++m_QueuedEvents;
    ++m_EventCounts[event.name];
    m_Current->AddEvent(event.line, event.flags);
    if (m_Current->GetEvents().size() >= m_MaxEvents || (event.flags & kEventClosesContainer))
        return Flush();

    if (event.flags & kEventSavesContainer)
    {
        m_Current->Save();
        m_Dispatcher.ContainerOpened(m_Current->GetName());
    }
    if (m_End == 0 && m_Timeout != 0)
        m_Timer = m_End = AnalyticsClock::GetWholeSeconds() + m_Timeout;
}

void EventQueue::Flush()
{
    m_End = m_Timer = 0;
    if (!m_Current)
        return;
    ++m_ClosedContainers;
    m_Current->MakeName();
    if (m_Current->HasUnsavedEvents() && !(m_Current->GetPriorities() & kEventNeverSaved))
        m_Current->Save();
    m_Dispatcher.PostContainer(std::move(*m_Current));
    m_Current.reset();
}

bool EventQueue::HasTimedOut(uint32_t now)
{
    uint32_t end = m_Timer;
    return end != 0 && now >= end && m_Timer.compare_exchange_strong(end, 0);
}

void EventQueue::FlushTimedOut()
{
    if (m_End != 0 && AnalyticsClock::GetWholeSeconds() >= m_End) // another one may have been opened meanwhile
        Flush();
}

void EventQueue::WriteStatistics(JSONWrite& parameters) const
{
    parameters.Transfer(m_ClosedContainers, "archived_recent_containers");
    parameters.Transfer(m_QueuedEvents, "queued_events");
    parameters.BeginField("queued_event_names");
    for (const auto& [name, count] : m_EventCounts)
        parameters.Transfer(count, name.c_str());
    parameters.EndField();
}
