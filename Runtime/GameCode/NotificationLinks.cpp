#include "Runtime/GameCode/NotificationLinks.h"

#include "Runtime/GameCode/GameObject.h"

#include <algorithm>
#include <utility>

void NotificationLinkNode::Attach(NotificationLinks& links)
{
    Detach();
    m_Links = &links;
    m_Index = int32_t(links.m_Entries.size());
    links.m_Entries.push_back({this, NotificationLinks::kIsNode});
}

NotificationLinks* NotificationLinkNode::Detach()
{
    if (m_Links)
        m_Links->RemoveAt(m_Index);
    m_Index = -1;
    return std::exchange(m_Links, nullptr);
}

void NotificationLinks::LinkMutually(NotificationLinks& other)
{
    const int32_t index = int32_t(m_Entries.size());
    m_Entries.push_back({&other, int32_t(other.m_Entries.size())});
    other.m_Entries.push_back({this, index});
}

void NotificationLinks::Move(int32_t from, int32_t to)
{
    if (from == to)
        return;
    const Entry moved = m_Entries[to] = m_Entries[from];
    if (moved.peerIndex == kIsNode)
        static_cast<NotificationLinkNode*>(moved.peer)->m_Index = to;
    else
        static_cast<NotificationLinks*>(moved.peer)->m_Entries[moved.peerIndex].peerIndex = to;
}

void NotificationLinks::RemoveAt(int32_t index)
{
    // The last entry takes the free place. But while a message is sent, entries that still wait for it come first: then
    // the last of those takes the place, and leaves its own to be filled.
    for (;;)
    {
        int32_t end = int32_t(m_Entries.size());
        for (const Sending* sending = m_Sending; sending; sending = sending->outer)
            if (sending->unsentCount > index)
                end = std::min(end, sending->unsentCount);
        for (Sending* sending = m_Sending; sending; sending = sending->outer)
            if (sending->unsentCount == end)
                --sending->unsentCount;
        Move(end - 1, index);
        index = end - 1;
        if (end == int32_t(m_Entries.size()))
            return m_Entries.pop_back();
    }
}

void NotificationLinks::Clear()
{
    while (!m_Entries.empty())
    {
        const Entry entry = m_Entries.back();
        if (entry.peerIndex == kIsNode)
        {
            static_cast<NotificationLinkNode*>(entry.peer)->Detach();
            continue;
        }
        static_cast<NotificationLinks*>(entry.peer)->RemoveAt(entry.peerIndex);
        RemoveAt(int32_t(m_Entries.size()) - 1);
    }
    m_Entries.clear_dealloc();
}

void NotificationLinks::SendMessage(const MessageIdentifier& message, MessageArgument argument)
{
    Sending sending(*this);
    while (sending.unsentCount > 0)
        SendMessageToObject(m_Entries[--sending.unsentCount].peer->owner, message, argument);
}
