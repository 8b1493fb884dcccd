#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Rectf.h"

/// The controls of a script, a window or another container. They are no objects: each has a number, which it gets again
/// in every pass, and which stays the same as long as the script asks in the same order. Controls of other kinds may
/// come and go in between:
///
///     list.BeginPass();
///     int32_t id = list.GetControlID(hint, focusable, nextID);
///
/// Besides, the list notes which controls come before and after the one that has the keyboard. Main thread only.
class IDList
{
public:
    static constexpr int32_t kNoControl = -1;

    void BeginPass();

    /// The hint tells controls of different kinds apart. `nextID` is where new numbers come from.
    int32_t GetControlID(int32_t hint, bool focusable, uint32_t& nextID);
    /// Sets the rectangle of the control that has got its number last. Nobody in the player asks for it.
    void SetRectOfLastControl(const Rectf& rect);
    /// Call it after each GetControlID, in passes that look for the next control for the Tab key.
    void TrackKeyboardControl(int32_t id, bool focusable, int32_t keyboardControl);

    bool OwnsID(int32_t id) const;

    // These are about all passes, in the order in which the controls came.
    int32_t GetFirstFocusableID() const { return m_FirstFocusableID; }
    int32_t GetLastFocusableID() const { return m_LastFocusableID; }

    // These are about this pass, as far as it was tracked.
    bool HasKeyboardControl() const { return m_HasKeyboardControl; }
    int32_t GetFirstKeyControl() const { return m_FirstKeyControl; }
    int32_t GetLastKeyControl() const { return m_LastKeyControl; }
    int32_t GetPreviousKeyControl() const { return m_PreviousKeyControl; } ///< before the one that has the keyboard
    int32_t GetNextKeyControl() const { return m_NextKeyControl; }

private:
    struct Control
    {
        int32_t hint;
        int32_t id;
        uint32_t lastPass; ///< the last pass that asked for the control
        bool focusable;
        Rectf rect;
    };
    enum TabState
    {
        kBeforeKeyboardControl,
        kAtKeyboardControl,
        kBehindKeyboardControl,
    };

    dynamic_array<Control> m_Controls;
    uint32_t m_Pass = 0;
    size_t m_Index = 0; // where the search for the next control begins
    int32_t m_FirstFocusableID = kNoControl;
    int32_t m_LastFocusableID = kNoControl;

    TabState m_TabState = kBeforeKeyboardControl;
    bool m_HasKeyboardControl = false;
    int32_t m_FirstKeyControl = kNoControl;
    int32_t m_LastKeyControl = kNoControl;
    int32_t m_PreviousKeyControl = kNoControl;
    int32_t m_NextKeyControl = kNoControl;
};
