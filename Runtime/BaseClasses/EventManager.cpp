/*
 * Keeps singly linked lists of callbacks whose heads the callers hold, so the head that AddEvent
 * or RemoveEvent returns must replace the old one. New entries go to the front, and InvokeEvent
 * therefore calls the newest first. An entry counts its list and the walks that hold it, and its
 * memory goes back to the pool when the last of them lets go.
 */
#include "Runtime/BaseClasses/EventManager.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/MemoryPool.h"

namespace
{
struct EventPool : MemoryPool
{
    explicit EventPool(MemLabelId label) : MemoryPool(label, sizeof(EventEntry), 4096, 16) {}
};

LazyStaticObject<EventPool> s_Pool(kMemManager, "Managers", "EventManager");

void DropReference(EventEntry* entry)
{
    if (entry->references.fetch_sub(1) == 1)
        s_Pool->Deallocate(entry);
}

/// A walk that still holds the entry passes over it.
void Bury(EventEntry* entry)
{
    entry->callback = nullptr;
    DropReference(entry);
}
} // namespace

EventEntry* EventManager::AddEvent(Object::EventCallback callback, void* userData, EventEntry* head)
{
    return new (s_Pool->AllocateBlock()) EventEntry{userData, head, callback, 1};
}

EventEntry* EventManager::RemoveEvent(EventEntry* head, Object::EventCallback callback, void* userData)
{
    // Walking by the address of each link lets the head be unlinked like any other entry. Of two
    // equal entries only the newer goes.
    for (EventEntry** link = &head; *link; link = &(*link)->next)
    {
        EventEntry* entry = *link;
        if (entry->callback == callback && entry->userData == userData)
        {
            *link = entry->next;
            Bury(entry);
            break;
        }
    }
    return head;
}

bool EventManager::HasEvent(const EventEntry* head, Object::EventCallback callback, void* userData)
{
    for (; head; head = head->next)
        if (head->callback == callback && head->userData == userData)
            return true;
    return false;
}

void EventManager::InvokeEvent(EventEntry* head, Object* sender, int32_t event)
{
    dynamic_array<EventEntry*> entries(kMemTempAlloc); // the list may change under the callbacks
    for (EventEntry* entry = head; entry; entry = entry->next)
    {
        // The extra reference keeps the entry's memory until its turn, even when a callback
        // removes it from the list.
        entry->references.fetch_add(1);
        entries.push_back(entry);
    }
    for (EventEntry* entry : entries)
    {
        if (entry->callback)
            entry->callback(entry->userData, sender, event);
        DropReference(entry);
    }
}

void EventManager::ReleaseEventList(EventEntry* head)
{
    while (head)
    {
        // Bury may free the entry, so its link is read first.
        EventEntry* next = head->next;
        Bury(head);
        head = next;
    }
}
