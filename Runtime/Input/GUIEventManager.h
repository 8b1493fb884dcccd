#pragma once

#include "Runtime/Input/InputEvent.h"

#include <deque>

/// The user's input since the last frame, in its order, for the immediate-mode GUI and for scripts.
///
/// The platform adds; the GUI takes out what it has used, and scripts may take the rest. The end of the frame empties
/// it. Main thread only.
class GUIEventManager
{
public:
    /// Keeps a copy of the event, unless it is of a kind that nobody handles.
    void QueueEvent(const InputEvent& event);
    /// Takes out the oldest event. Returns false when there is none.
    bool PopEvent(InputEvent& event);

    // Events count from the oldest, which is 0.
    int32_t GetEventCount() const { return int32_t(m_Events.size()); }
    const InputEvent& GetEventAt(int32_t index) const { return m_Events[index]; }
    void RemoveEventAt(int32_t index) { m_Events.erase(m_Events.begin() + index); }

    /// Returns null when the display has none.
    const InputEvent* FindLastEventForDisplay(int32_t display) const;
    void Clear() { m_Events.clear(); }

private:
    std::deque<InputEvent> m_Events;
};

GUIEventManager& GetGUIEventManager();
