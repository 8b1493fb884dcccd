#include "Runtime/GUI/IDList.h"

#include <algorithm>

void IDList::BeginPass(std::initializer_list<int32_t*> heldIDs)
{
    if (m_Controls.size() > m_KnownCount)
        Realign(heldIDs);
    m_KnownCount = m_Controls.size();
    m_Requests.clear();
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
        m_Requests.push_back(*found);
        return found->id;
    }

    const auto id = int32_t(nextID++);
    m_Controls.push_back({hint, id, focusable, Rectf(-1.0F, -1.0F, -1.0F, -1.0F)});
    m_Index = m_Controls.size();
    m_Requests.push_back(m_Controls.back());
    if (focusable)
    {
        if (m_FirstFocusableID == kNoControl)
            m_FirstFocusableID = id;
        m_LastFocusableID = id;
    }
    return id;
}

/// Puts the controls that came in the last pass between their neighbours, so that these keep their numbers: who drags a
/// slider, or types, goes on when another control appears above.
void IDList::Realign(std::initializer_list<int32_t*> heldIDs)
{
    constexpr size_t kMostPairs = 1 << 20;
    const size_t known = m_KnownCount, asked = m_Requests.size(), row = asked + 1;
    if ((known + 1) * row > kMostPairs)
        return;
    // How many of the known controls from i on can be found again among the requests from k on
    dynamic_array<uint32_t> counts((known + 1) * row, 0, kMemTempAlloc);
    for (size_t i = known; i-- > 0;)
        for (size_t k = asked; k-- > 0;)
            counts[i * row + k] = m_Controls[i].hint == m_Requests[k].hint
                                      ? counts[(i + 1) * row + k + 1] + 1
                                      : std::max(counts[(i + 1) * row + k], counts[i * row + k + 1]);
    if (counts[0] + (m_Controls.size() - known) == asked)
        return; // the pass itself has found as many

    dynamic_array<Control> aligned;
    dynamic_array<int32_t> spareIDs(kMemTempAlloc); // new ones that went to known controls
    dynamic_array<size_t> places(kMemTempAlloc);    // of new controls that went by the number of a known one
    size_t i = 0;
    for (size_t k = 0; k < asked; ++k)
    {
        const Control& request = m_Requests[k];
        while (i < known && m_Controls[i].hint != request.hint && counts[(i + 1) * row + k] > counts[i * row + k + 1])
            aligned.push_back(m_Controls[i++]);
        const bool isKnown = i < known && m_Controls[i].hint == request.hint;
        const bool hasNewID = request.id >= m_Controls[known].id;
        if (isKnown && hasNewID)
        {
            spareIDs.push_back(request.id);
            for (int32_t* const held : heldIDs)
                if (*held == request.id)
                    *held = m_Controls[i].id;
        }
        else if (!isKnown && !hasNewID)
        {
            places.push_back(aligned.size());
        }
        aligned.push_back(isKnown ? m_Controls[i++] : request);
    }
    for (size_t n = 0; n < places.size(); ++n)
        aligned[places[n]].id = spareIDs[n];
    aligned.insert(aligned.end(), m_Controls.begin() + i, m_Controls.begin() + known);
    m_Controls = std::move(aligned);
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
