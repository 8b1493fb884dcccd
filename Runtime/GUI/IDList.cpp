#include "Runtime/GUI/IDList.h"

#include <algorithm>

void IDList::BeginPass()
{
    m_Index = 0;
    m_TabState = kBeforeKeyboardControl;
    m_HasKeyboardControl = false;
    m_FirstKeyControl = m_LastKeyControl = m_PreviousKeyControl = m_NextKeyControl = kNoControl;
}

int32_t IDList::GetControlID(int32_t hint, bool focusable, uint32_t& nextID)
{
    const Control* found = std::find_if(m_Controls.begin() + m_Index, m_Controls.end(),
                                        [hint](const Control& control) { return control.hint == hint; });
    if (found != m_Controls.end())
    {
        m_Index = found - m_Controls.begin() + 1;
        if (found->id != 0)
            return found->id;
    }

    // Between its neighbours: who drags a slider, or types, goes on when another control appears above.
    const auto id = int32_t(nextID++);
    m_Controls.insert(m_Controls.begin() + m_Index, {hint, id, focusable, Rectf(-1.0F, -1.0F, -1.0F, -1.0F)});
    ++m_Index;
    if (focusable)
    {
        if (m_FirstFocusableID == kNoControl)
            m_FirstFocusableID = id;
        m_LastFocusableID = id;
    }
    return id;
}

void IDList::SetRectOfLastControl(const Rectf& rect)
{
    m_Controls[m_Index - 1].rect = rect;
}

void IDList::TrackKeyboardControl(int32_t id, bool focusable, int32_t keyboardControl)
{
    if (focusable)
    {
        if (m_TabState == kAtKeyboardControl)
        {
            m_NextKeyControl = id;
            m_TabState = kBehindKeyboardControl;
        }
        else if (m_TabState == kBeforeKeyboardControl)
        {
            if (m_FirstKeyControl == kNoControl)
                m_FirstKeyControl = id;
            if (id != keyboardControl)
                m_PreviousKeyControl = id;
        }
        m_LastKeyControl = id;
    }
    if (id == keyboardControl && m_TabState == kBeforeKeyboardControl)
    {
        m_TabState = kAtKeyboardControl;
        m_HasKeyboardControl = true;
    }
}

bool IDList::OwnsID(int32_t id) const
{
    return std::any_of(m_Controls.begin(), m_Controls.end(), [id](const Control& control) { return control.id == id; });
}
