#pragma once

#include "Runtime/BaseClasses/Object.h"

#include <atomic>

/// One callback on one object. Entries live in a list that the object heads.
struct EventEntry
{
    void* userData;
    EventEntry* next;
    Object::EventCallback callback;  ///< null once the entry has left its list
    std::atomic<int32_t> references; ///< the list's, and one for each walk under way
};

/// The lists of event callbacks that objects carry. Callbacks may add and remove entries, themselves included, and may
/// cause the same list to be called again.
namespace EventManager
{
EventEntry* AddEvent(Object::EventCallback callback, void* userData, EventEntry* head);
EventEntry* RemoveEvent(EventEntry* head, Object::EventCallback callback, void* userData);
bool HasEvent(const EventEntry* head, Object::EventCallback callback, void* userData);
void InvokeEvent(EventEntry* head, Object* sender, int32_t event);
void ReleaseEventList(EventEntry* head);
} // namespace EventManager
