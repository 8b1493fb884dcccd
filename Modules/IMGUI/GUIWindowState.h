#pragma once

#include "Modules/IMGUI/GUIContent.h"
#include "Modules/IMGUI/GUIState.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

#include <vector>

/// The arguments with which a script shows a window.
struct GUIWindowRequest
{
    int32_t id;
    int32_t instanceID; ///< that of the script
    Rectf rect;
    ScriptingObjectPtr function; ///< draws the inside of the window
    GUIContent title;
    ScriptingObjectPtr style;
    ScriptingObjectPtr skin;
    bool forceRect; ///< automatic layout leaves the size alone
    bool isModal;
};

/// The windows of a display, from the front to the back. A window stays as long as scripts ask for it in every layout
/// pass. One may be modal: it takes all input, and lies on top.
///
/// During each event, BeginWindows hands input to the window that is meant, and EndWindows draws them all, or lays them
/// out. Main thread only.
class GUIWindowState
{
public:
    static constexpr int32_t kNoWindow = -1;

    GUIWindowState() = default;
    GUIWindowState(const GUIWindowState&) = delete;
    ~GUIWindowState();

    /// Makes the display's windows when there are none. Returns where the window is now: the user may have moved it.
    static Rectf DoWindow(GUIState& state, GUIWindowRequest request);

    void BeginWindows(GUIState& state, bool resetClip, bool ignoreModal);
    void EndWindows(GUIState& state, bool ignoreModal);
    void RepaintModalWindow(GUIState& state);
    /// Lets go of styles and skins. Scripts give them for one event alone.
    void ReleaseHandles();
    /// Lets go of the windows' functions after each event. The next event begins with a layout pass, in which scripts
    /// ask for their windows again.
    void ReleaseFunctions();

    /// Lets the mouse drag the current window by a part of it.
    void DragWindow(GUIState& state, const Rectf& rect);
    void BringToFront(int32_t id);
    void BringToBack(int32_t id);
    void FocusWindow(int32_t id);
    void MoveWindow(int32_t id, const Rectf& rect);

    bool HasModalWindow() const { return m_ModalWindow != nullptr; }
    Rectf GetWindowRect(int32_t id) const; ///< empty if there is no such window
    Rectf GetWindowsBounds() const;
    int32_t GetCurrentWindowID() const; ///< the window whose function runs
    IDList* GetFocusedList() const;     ///< null when no window has the focus

private:
    struct Window;
    using WindowPtr = std::shared_ptr<Window>; // shared, as a window's function may make the window go

    WindowPtr FindWindow(int32_t id) const;
    WindowPtr FindOrAddWindow(int32_t id, int32_t instanceID, bool isModal);
    WindowPtr FindWindowUnderMouse(GUIState& state) const;
    WindowPtr FindWindowForEvent(GUIState& state, bool ignoreModal);
    void DoWindowGUI(const WindowPtr& window, GUIState& state);
    void DrawFrame(const Window& window, GUIState& state, bool isFocused) const;
    void CallWindowFunction(const Window& window, GUIState& state);
    void RemoveUnusedWindows(bool ignoreModal);
    void Sort();

    std::vector<WindowPtr> m_Windows; // from the front to the back
    WindowPtr m_ModalWindow;          // isn't in the list
    WindowPtr m_CurrentWindow;
    int32_t m_FocusedWindowID = kNoWindow;
    bool m_IsOrderDirty = false; // the list must be sorted
};
