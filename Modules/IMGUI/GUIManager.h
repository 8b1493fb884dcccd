#pragma once

#include "Modules/IMGUI/GUIWindowState.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GUI/ObjectGUIState.h"
#include "Runtime/Mono/ScriptingException.h"

#include <vector>

class MonoBehaviour;

/// Takes events to the scripts that have an OnGUI method. Each event goes through all of them twice: first they lay out
/// what they show, then the one in front gets the event first, or, when it is a repaint, the one behind draws first.
/// Windows lie between the scripts of depth 1 and above, and those before them. Main thread only.
class GUIManager
{
public:
    GUIManager();

    /// Adds a script. It takes part until the node is unlinked.
    void AddScript(ListNode<MonoBehaviour>& node) { m_Scripts.PushBack(node); }

    /// Sends the events of the queue, and removes those that were used.
    void SendQueuedEvents();
    void RepaintDisplay(int32_t display);
    /// Sends the event. It comes back with the type kUsed if somebody has used it.
    void DoGUIEvent(InputEvent& event);
    /// Calls a script's OnGUI for the present event. Returns true if the event is used up.
    bool DoOnGUI(int32_t display, const ObjectGUIState& object, int32_t layoutType, int32_t skinMode,
                 ScriptingMethodPtr method, int32_t instanceID);

    /// Returns when the text cursor began to flash, in real time. It restarts after each key and each click.
    float GetCursorFlashStart(int32_t display) const { return m_Displays[display].cursorFlashStart; }

private:
    /// A script with automatic layout. It may be destroyed while others run.
    struct Script
    {
        bool Call(int32_t display) const;
        IDList* GetIDList() const; ///< null if the script is gone

        int32_t instanceID;
        int32_t depth;
    };
    /// The state of a display that stays from one event to the next.
    struct Display
    {
        InputEvent lastEvent;
        float cursorFlashStart = 0.0F;
        int32_t keyboardControl = 0;
        bool hasKeyboardFocus = true;
        std::unique_ptr<GUIWindowState> windows;
        GUINamedControls namedControls;
    };

    static void LoadState(GUIState& state, Display& display);
    static void SaveState(GUIState& state, Display& display);
    bool CallScriptsWithoutLayout(int32_t display, std::vector<Script>& others);
    void DoLayoutPass(GUIState& state, std::vector<Script>& scripts, bool hasModal);
    void DoInputPass(GUIState& state, uint64_t type, const std::vector<Script>& scripts, bool hasModal, bool isUsed);
    void DoRepaintPass(GUIState& state, const std::vector<Script>& scripts, bool hasModal);

    IntrusiveList<MonoBehaviour> m_Scripts; // the oldest first
    bool m_WasMouseUsed = false;            // during the last event
    Display m_Displays[kGUIDisplayCount];
    int32_t m_DisplayOfMouse = 0;
};

GUIManager& GetGUIManager();

/// Says whether this is the exception by which scripts leave the GUI early. That is no error. The GUI is ended either
/// way.
bool IsGUIExit(ScriptingExceptionPtr exception);
