#pragma once

#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Core/DynamicArray.h"

class NotificationLinks;

/// One end of a link between two objects.
struct NotificationLinkEnd
{
    explicit NotificationLinkEnd(Object& owner) : owner(owner) {}
    NotificationLinkEnd(const NotificationLinkEnd&) = delete;

    Object& owner;
};

/// For an object that depends on a single other one at a time, and wants to hear from it: see NotificationLinks.
class NotificationLinkNode : private NotificationLinkEnd
{
public:
    using NotificationLinkEnd::NotificationLinkEnd;
    ~NotificationLinkNode() { Detach(); }

    /// Joins the list, and leaves the one before.
    void Attach(NotificationLinks& links);
    /// Returns the list that it left, or null.
    NotificationLinks* Detach();

private:
    friend NotificationLinks;

    NotificationLinks* m_Links = nullptr;
    int32_t m_Index = -1; // in the list
};

/// The objects that hear from this one when it changes. Either side may go first: its links go with it.
///
///     NotificationLinks m_Users{*this};            // of a controller
///     NotificationLinkNode m_ControllerLink{*this}; // of an animator
///     ...
///     m_ControllerLink.Attach(controller.m_Users);
///     m_Users.SendMessage(kControllerChanged);
///
/// Links cost no search, neither to make nor to remove. Main thread only.
class NotificationLinks : private NotificationLinkEnd
{
public:
    using NotificationLinkEnd::NotificationLinkEnd;
    ~NotificationLinks() { Clear(); }

    /// Links the two so that each hears from the other.
    void LinkMutually(NotificationLinks& other);
    void Clear();
    void Reserve(size_t count) { m_Entries.reserve(count); }

    /// The last linked object hears the message first. Receivers may remove any links, and send another message. None
    /// hears a message twice, or after it has left.
    void SendMessage(const MessageIdentifier& message, MessageArgument argument = {});

private:
    friend NotificationLinkNode;

    static constexpr int32_t kIsNode = -1;
    struct Entry
    {
        NotificationLinkEnd* peer;
        int32_t peerIndex; // of the partner entry in the peer's list, unless it is a node
    };

    void RemoveAt(int32_t index);
    void Move(int32_t from, int32_t to);

    /// A message on its way.
    struct Sending
    {
        explicit Sending(NotificationLinks& links)
            : unsentCount(int32_t(links.m_Entries.size())), current(links.m_Sending), outer(current)
        {
            current = this;
        }
        ~Sending() { current = outer; }

        int32_t unsentCount; // the entries in front, whose turn is still to come
        Sending*& current;
        Sending* const outer;
    };

    dynamic_array<Entry> m_Entries;
    Sending* m_Sending = nullptr;
};
