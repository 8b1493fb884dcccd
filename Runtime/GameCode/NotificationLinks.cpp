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

/// The last entry takes the place, and its partner must know.
void NotificationLinks::RemoveAt(int32_t index)
{
    const Entry moved = m_Entries.back();
    m_Entries.pop_back();
    if (size_t(index) == m_Entries.size())
        return;
    m_Entries[index] = moved;
    if (moved.peerIndex == kIsNode)
        static_cast<NotificationLinkNode*>(moved.peer)->m_Index = index;
    else
        static_cast<NotificationLinks*>(moved.peer)->m_Entries[moved.peerIndex].peerIndex = index;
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
        m_Entries.pop_back();
        static_cast<NotificationLinks*>(entry.peer)->RemoveAt(entry.peerIndex);
    }
    m_Entries.clear_dealloc();
}

void NotificationLinks::SendMessage(const MessageIdentifier& message, MessageArgument argument)
{
    for (size_t left = m_Entries.size(); left > 0; left = std::min(left - 1, m_Entries.size()))
        SendMessageToObject(m_Entries[left - 1].peer->owner, message, argument);
}
