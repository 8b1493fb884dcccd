/*
 * Queues input events in the order of their arrival and hands them out from the oldest on, leaving
 * out kinds that need no handling.
 */
#include "Runtime/Input/GUIEventManager.h"

#include "Runtime/Core/LazyStaticObject.h"

static LazyStaticObject<GUIEventManager> s_GUIEventManager(kMemManager, "Managers", "GUIEventManager");

GUIEventManager& GetGUIEventManager()
{
    return *s_GUIEventManager;
}

void GUIEventManager::QueueEvent(const InputEvent& event)
{
    constexpr uint32_t kNothingToHandle = 1 << InputEvent::kDragUpdated | 1 << InputEvent::kDragPerform |
                                          1 << InputEvent::kIgnore | 1 << InputEvent::kDragExited |
                                          1 << InputEvent::kContextClick | 1 << InputEvent::kMouseEnterWindow |
                                          1 << InputEvent::kMouseLeaveWindow;
    // Shifting by 32 or more is undefined, so such types skip the mask and are kept. kIgnore (11)
    // hits a set bit and is dropped; kUsed (12) is kept.
    if (event.type >= 32 || !(kNothingToHandle >> event.type & 1))
        m_Events.push_back(event);
}

bool GUIEventManager::PopEvent(InputEvent& event)
{
    if (m_Events.empty())
        return false;
    event = std::move(m_Events.front());
    m_Events.pop_front();
    return true;
}

const InputEvent* GUIEventManager::FindLastEventForDisplay(int32_t display) const
{
    // The search runs from the newest event back. Don't keep the pointer once events are removed.
    for (size_t i = m_Events.size(); i-- > 0;)
        if (m_Events[i].displayIndex == display)
            return &m_Events[i];
    return nullptr;
}
