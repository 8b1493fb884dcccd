#include "Modules/Analytics/Upload/EventUpload.h"

#include "Modules/Analytics/Events/EventRecord.h"
#include "Modules/Analytics/Upload/EventContainer.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/ParseNumber.h"

#include <algorithm>

UploadKind ParseGroupKey(core::string_ref key, uint32_t defaultKind, core::string& url)
{
    const size_t bar = key.find('|');
    if (bar != core::string_ref::npos && bar + 1 < key.size())
        url = key.substr(bar + 1);
    const int32_t kind = core::StringToInt(key);
    return UploadKind(key.empty() || kind < 0 || kind > int32_t(kUploadRaw) ? defaultKind : uint32_t(kind));
}

EventUpload::EventUpload(const DispatchConfig& config)
    : m_Config(&config), m_MaxEvents(std::max(config.maxNumInGroup, 1u)), m_MaxBytes(config.maxKBytesInGroup * 1024ull)
{
}

EventUpload EventUpload::ForAllEvents(const DispatchConfig& config)
{
    EventUpload upload(config);
    upload.m_MaxEvents = UINT32_MAX;
    upload.m_MaxBytes = 0;
    upload.m_IsAlwaysLines = true;
    return upload;
}

bool EventUpload::HasRoom()
{
    if (eventCount >= m_MaxEvents)
        end = kUploadHasAllEvents;
    else if (kind == kUploadRaw && eventCount > 0)
        end = kUploadHoldsRawEvent;
    else if (m_MaxBytes != 0 && m_Events.size() >= m_MaxBytes)
        end = kUploadIsFull;
    return end == kUploadIsOpen;
}

bool EventUpload::Fits(const EventContainer& container)
{
    const uint32_t hash = GetContainerNameHash(container.GetName());
    if (eventCount == 0)
    {
        sessionHash = hash;
        m_GroupKey = container.GetGroupKey();
        m_Header = container.GetSessionHeader();
        url.clear();
        kind = ParseGroupKey(m_GroupKey, m_Config->defaultKind, url);
        if (m_IsAlwaysLines)
            kind = kUploadNewLines;
    }
    else if (hash != sessionHash)
        end = kUploadEndsWithSession;
    else if (container.GetGroupKey() != m_GroupKey)
        end = kUploadEndsWithGroup;
    return end == kUploadIsOpen;
}

/// Returns false when it has to wait for the next upload. The first one always goes, however long it is.
bool EventUpload::TakeEvent(core::string_ref line)
{
    if (kind == kUploadRaw)
    {
        if (eventCount > 0)
            return false;
        m_Events += line;
        ++eventCount;
        return true;
    }
    if (!line.starts_with("{") || !line.ends_with("}"))
    {
        ++badLineCount;
        return true;
    }
    if (eventCount > 0 && m_MaxBytes != 0 && m_Events.size() + line.size() >= m_MaxBytes)
        return false;
    if (kind == kUploadObject && eventCount > 0)
        m_Events += ',';
    m_Events += line;
    if (kind != kUploadObject)
        m_Events += '\n';
    m_Sizes += core::Format(",%zu", line.size() + 1);
    ++eventCount;
    return true;
}

bool EventUpload::TakeFrom(EventContainer& container)
{
    const dynamic_array<EventContainer::Event>& events = container.GetEvents();
    const size_t first = std::min<uint64_t>(container.GetSentCount(), events.size());
    const uint32_t countBefore = eventCount;
    size_t next = first;
    while (next < events.size() && eventCount < m_MaxEvents && TakeEvent(events[next].text))
        ++next;

    container.SetSentCount(next);
    if (container.GetPriorities() & kEventHighPriority)
        highPriorityEventCount += eventCount - countBefore;
    lastContainer = container.GetName();
    if (next < events.size() && next == first)
        end = kUploadLacksSpace;
    return next == events.size();
}

void EventUpload::Finish()
{
    if (url.empty())
        url = kind == kUploadObject ? m_Config->eventsURL : m_Config->newEventsURL;
    if (kind == kUploadRaw)
    {
        body = m_Events;
    }
    else if (kind == kUploadObject)
    {
        // The servers know this form: the events have no brackets around them.
        const char* comma = m_Header.empty() || m_Events.empty() ? "" : ",";
        body = "{";
        if (!m_Header.empty())
            (body += "\"header\":") += m_Header;
        body += comma;
        if (!m_Events.empty())
            (body += "\"events\":") += m_Events;
        body += '}';
    }
    else
    {
        body.clear();
        if (!m_Header.empty())
            ((body += "{\"common\":") += m_Header) += "}\n";
        const size_t headerSize = body.size();
        body += m_Events;
        sizeInfo = core::Format("%zu,%zu%s", body.size(), headerSize, m_Sizes.c_str());
    }
}
