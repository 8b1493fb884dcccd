/*
 * Gives controls their numbers again by matching hints in the order of asking, and notes the
 * neighbours of the control with the keyboard. BeginPass must come first in each pass, since it
 * frees the old controls and puts the search back to the start.
 */
#include "Runtime/GUI/IDList.h"

#include <algorithm>

void IDList::BeginPass()
{
    // A new pass number frees every control at once, as isFree compares it with lastPass.
    ++m_Pass;
    m_Index = 0;
    m_TabState = kBeforeKeyboardControl;
    m_HasKeyboardControl = false;
    m_FirstKeyControl = m_LastKeyControl = m_PreviousKeyControl = m_NextKeyControl = kNoControl;
}

int32_t IDList::GetControlID(int32_t hint, bool focusable, uint32_t& nextID)
{
    const auto isFree = [&](const Control& control) { return control.hint == hint && control.lastPass != m_Pass; };
    Control* found = std::find_if(m_Controls.begin() + m_Index, m_Controls.end(), isFree);
    // The control may have been passed over: a new button above a slider takes the number of a button below the slider.
    if (found == m_Controls.end())
        found = std::find_if(m_Controls.begin(), m_Controls.end(), isFree);
    if (found != m_Controls.end())
    {
        // One past the match: the next search starts there, and SetRectOfLastControl steps back by
        // one.
        m_Index = found - m_Controls.begin() + 1;
        found->lastPass = m_Pass;
        return found->id;
    }

    const auto id = int32_t(nextID++);
    m_Controls.push_back({hint, id, m_Pass, focusable, Rectf(-1.0F, -1.0F, -1.0F, -1.0F)});
    m_Index = m_Controls.size();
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
    // Needs a GetControlID since BeginPass, otherwise m_Index is 0.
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
    // Comes after the block above, so that the control doesn't become its own next one.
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
