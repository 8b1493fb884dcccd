/*
 * Sends input events and repaints to the scripts with an OnGUI method, for one display at a time.
 * Both kinds end in DoGUIEvent, which loads what the display keeps into its GUIState and calls the
 * scripts without layout. The others then get a layout pass, which also finds their depths, and an
 * input or repaint pass in the order of these depths. DoOnGUI runs a single script's method
 * between the begin and the end of the clips, the state and the script side. The type kUsed in the
 * state's event tells all of them that the event is used up.
 */
#include "Modules/IMGUI/GUIManager.h"

#include "Modules/IMGUI/IMGUIScriptingClasses.h"
#include "Runtime/Input/GUIEventManager.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>

static ProfilerMarker s_Repaint("GUI.Repaint", kProfilerGui), s_ProcessEvents("GUI.ProcessEvents", kProfilerGui);

static constexpr int32_t kWithLayout = 1; // a layout type, as scripts know it
// Stands in for the mouse position when nothing may look hovered: the mouse is on another display,
// or the cursor is locked.
static const Vector2f kNowhere(-10000.0F, -10000.0F);

GUIManager::GUIManager()
{
    for (int32_t display = 0; display < kGUIDisplayCount; ++display)
        m_Displays[display].lastEvent.displayIndex = display;
}

bool IsGUIExit(ScriptingExceptionPtr exception)
{
    // The script method that answers this also ends the GUI on its side, so ask once for each
    // exception.
    ScriptingInvocation invocation(GetIMGUIScriptingClasses().GUIUtility_EndGUIFromException);
    invocation.AddObject(exception);
    return invocation.InvokeBoolean();
}

// --- Where events come from ---

void GUIManager::SendQueuedEvents()
{
    const ProfilerMarker::AutoSample sample(s_ProcessEvents);
    GUIEventManager& queue = GetGUIEventManager();
    // Repaints have no event of their own and start from this one, with its mouse position. A
    // display without new events keeps its old one.
    for (int32_t display = 0; display < kGUIDisplayCount; ++display)
        if (const InputEvent* last = queue.FindLastEventForDisplay(display))
            m_Displays[display].lastEvent = *last;

    std::vector<int32_t> used;
    for (int32_t i = 0; i < queue.GetEventCount(); ++i)
    {
        InputEvent event = queue.GetEventAt(i);
        // This relies on the order of the event types. It comes before the events are sorted out
        // below, so the mouse can also go to a display that we don't serve, and then none of ours
        // looks hovered.
        if (event.type <= InputEvent::kMouseDrag)
            m_DisplayOfMouse = event.displayIndex;
        if (event.type == InputEvent::kMouseMove || event.displayIndex < 0 || event.displayIndex >= kGUIDisplayCount)
            continue;
        if (event.type == InputEvent::kMouseDown || event.type == InputEvent::kMouseUp ||
            event.type == InputEvent::kKeyDown)
            m_Displays[event.displayIndex].cursorFlashStart = float(GetTimeManager().GetRealtimeSinceStartup());
        // Remembered here because DoGUIEvent writes a new type into the event.
        const bool isMouseUp = event.type == InputEvent::kMouseUp;
        GUIGlobalState& global = GUIGlobalState::Get();
        // GUIState::GetControlID sets this again when the hot control asks for its ID during a
        // mouse up.
        global.hasHotControlHeard = false;
        DoGUIEvent(event);
        if (event.type == InputEvent::kUsed)
            used.push_back(i);
        else if (isMouseUp && global.hotControl != 0 && !global.hasHotControlHeard)
            SetGUIHotControl(0); // it has gone, or can't be reached, since it was pressed
    }
    // Goes from the back, so that the indices still to come stay right: with 1 and 3 used,
    // removing 1 first would move the event at 3 to 2.
    for (auto index = used.rbegin(); index != used.rend(); ++index) // scripts may have taken some out
        if (*index < queue.GetEventCount())
            queue.RemoveEventAt(*index);
}

void GUIManager::RepaintDisplay(int32_t display)
{
    if (display < 0 || display >= kGUIDisplayCount)
        return;
    const ProfilerMarker::AutoSample sample(s_Repaint);
    if (display == GetMainDisplayIndex()) // it comes first in each frame, and the others add to its answer
        GetInputManager().SetTextFieldInput(false);
    if (!m_Scripts.IsEmpty())
        BeginOverlay();
    InputEvent event = m_Displays[display].lastEvent;
    event.type = InputEvent::kRepaint;
    if (display != m_DisplayOfMouse)
        event.mousePosition = kNowhere; // so that nothing here looks hovered
    event.displayIndex = display;
    DoGUIEvent(event);
}

// --- Scripts ---

bool GUIManager::Script::Call(int32_t display) const
{
    // The ID is looked up for each call, as a script that ran before may have destroyed this one.
    // A script that is gone counts as not having used the event.
    auto* script = static_cast<MonoBehaviour*>(Object::FindLoaded(instanceID));
    return script && script->CallOnGUI(display, kWithLayout, 0);
}

IDList* GUIManager::Script::GetIDList() const
{
    auto* script = static_cast<MonoBehaviour*>(Object::FindLoaded(instanceID));
    return script ? script->GetGUIState().idList.get() : nullptr;
}

bool GUIManager::DoOnGUI(int32_t display, const ObjectGUIState& object, int32_t layoutType, int32_t skinMode,
                         ScriptingMethodPtr method, int32_t instanceID)
{
    // Does nothing while the GUI is suspended or when the script is gone. Otherwise each begin
    // below has its end on both ways out, with and without an exception.
    auto* script = static_cast<MonoBehaviour*>(Object::IDToPointer(instanceID));
    if (GUIGlobalState::Get().isSuspended || !script)
        return false;
    const ScriptingObjectPtr instance = script->GetScriptHost().GetInstance();
    const IMGUIScriptingClasses& classes = GetIMGUIScriptingClasses();
    GUIState& state = GetGUIStateOfDisplay(display);
    state.clip.BeginOnGUI(*state.event);
    state.BeginOnGUI(object.idList);
    ScriptingInvocation begin(classes.GUIUtility_BeginGUI);
    begin.AddInt(skinMode);
    begin.AddInt(instanceID);
    begin.AddInt(layoutType);
    begin.Invoke();

    ScriptingInvocation onGUI(instance, method);
    // Exceptions are caught here instead, since the one for leaving the GUI early must not be
    // logged.
    onGUI.logExceptions = false;
    ScriptingExceptionPtr exception = nullptr;
    onGUI.Invoke(&exception);
    if (exception)
    {
        // Comes before the state is ended, so that the script side closes first, as it does in the
        // normal case. AbortOnGUI then takes the place of EndOnGUI, as the script may not have
        // popped its clips.
        const bool isExit = IsGUIExit(exception);
        state.EndOnGUI();
        state.clip.AbortOnGUI(*state.event);
        // After an early exit the event can still count as used. After a real error it doesn't,
        // whatever the script did with it.
        if (!isExit)
        {
            LogScriptingException(exception, instanceID);
            return false;
        }
    }
    else
    {
        ScriptingInvocation end(classes.GUIUtility_EndGUI);
        end.AddInt(layoutType);
        end.Invoke();
        state.EndOnGUI();
        state.clip.EndOnGUI(*state.event);
    }
    return state.event->type == InputEvent::kUsed;
}

/// Calls the scripts that don't use the layout. They come before all others, or behind them when they draw. Returns
/// whether one of them has used the event.
bool GUIManager::CallScriptsWithoutLayout(int32_t display, std::vector<Script>& others)
{
    bool isUsed = false;
    IntrusiveList<MonoBehaviour> waiting; // they may leave, and others join, while they run
    // Each node goes back to m_Scripts before its script runs. A script can thus unlink itself
    // safely, and one that is added meanwhile lands in m_Scripts, not in this list, and waits for
    // the next event.
    waiting.Append(m_Scripts);
    while (!waiting.IsEmpty())
    {
        ListNode<MonoBehaviour>& node = waiting.GetFirstNode();
        m_Scripts.PushBack(node);
        MonoBehaviour& script = *node.GetOwner();
        // The mask has one bit for each display: display 2 is tested with 1 << 2, which is 4.
        if (!(script.GetGUIDisplayMask() & 1U << display))
            continue;
        // These are collected even when the event is used, because they still need their layout
        // pass. The depth is filled in there.
        if (script.GetUseGUILayout())
            others.push_back({script.GetInstanceID(), 0});
        else if (!isUsed)
            isUsed = script.CallOnGUI(display, 0, 0);
    }
    return isUsed;
}

// --- One event ---

/// Restores the state that a display keeps from one event to the next. Scripts may read the plain values in between.
void GUIManager::LoadState(GUIState& state, Display& display)
{
    state.keyboardControl = display.keyboardControl;
    state.hasKeyboardFocus = display.hasKeyboardFocus;
    // Swapping hands the windows and names over without copying. Each load needs its SaveState, or
    // the display would lose them.
    std::swap(state.windows, display.windows);
    std::swap(state.namedControls, display.namedControls);
}

void GUIManager::SaveState(GUIState& state, Display& display)
{
    display.keyboardControl = state.keyboardControl;
    display.hasKeyboardFocus = state.hasKeyboardFocus;
    std::swap(state.windows, display.windows);
    std::swap(state.namedControls, display.namedControls);
}

void GUIManager::DoLayoutPass(GUIState& state, std::vector<Script>& scripts, bool hasModal)
{
    // The type may already be kUsed here, from a script without layout. It is put back at the end,
    // so that this isn't forgotten.
    const uint64_t type = std::exchange(state.event->type, InputEvent::kLayout);
    if (state.windows)
        state.windows->BeginWindows(state, true, !hasModal);
    for (Script& script : scripts)
    {
        script.Call(state.GetDisplay());
        // BeginOnGUI sets the depth to 1 and the script may change it. EndOnGUI leaves it alone,
        // so it can be read after the call.
        script.depth = state.depth;
    }
    if (state.windows)
    {
        state.clip.BeginOnGUI(*state.event);
        state.windows->EndWindows(state, !hasModal);
        state.clip.EndOnGUI(*state.event);
    }
    // The smallest depth, which is in front, comes first. Scripts of equal depth keep their order,
    // so they don't change places between events.
    std::stable_sort(scripts.begin(), scripts.end(),
                     [](const Script& a, const Script& b) { return a.depth < b.depth; });
    state.event->type = type;
}

void GUIManager::DoInputPass(GUIState& state, uint64_t type, const std::vector<Script>& scripts, bool hasModal,
                             bool isUsed)
{
    // Carries the flag on from the event before, so that a used click still counts until the next
    // repaint clears it.
    state.mouseUsed = m_WasMouseUsed;
    bool didWindows = false;
    for (size_t i = 0; i < scripts.size() && !isUsed; ++i)
    {
        // The windows get their turn once, around the first script of depth 1 or more. With depths
        // 0, 0, 1 that is the third script, with 0, 0 the last one. A modal window moves them to
        // the very first.
        const bool areWindowsNext = !didWindows && (hasModal || i + 1 == scripts.size() || scripts[i].depth >= 1);
        if (areWindowsNext && state.windows)
            state.windows->BeginWindows(state, true, !hasModal);
        isUsed = scripts[i].Call(state.GetDisplay());
        if (areWindowsNext && state.windows)
            state.windows->EndWindows(state, !hasModal);
        didWindows = didWindows || areWindowsNext;
    }
    // A click that nobody wanted takes the keyboard away from its control.
    if (type == InputEvent::kMouseDown && !isUsed)
        state.keyboardControl = 0;
    if (type == InputEvent::kMouseDown || type == InputEvent::kMouseUp)
        state.mouseUsed = state.mouseUsed || isUsed;
}

void GUIManager::DoRepaintPass(GUIState& state, const std::vector<Script>& scripts, bool hasModal)
{
    m_WasMouseUsed = state.mouseUsed = false;
    if (state.windows)
        state.windows->BeginWindows(state, true, !hasModal);
    bool didWindows = false;
    // Draws from the largest depth to the smallest, so that the front script covers the others.
    for (size_t i = scripts.size(); i-- > 0;)
    {
        scripts[i].Call(state.GetDisplay());
        // The windows are drawn as soon as the next script has a depth of 0 or less, or none is
        // left. With depths 0, 1, 2 the order is 2, 1, windows, 0.
        if (didWindows || (i != 0 && scripts[i - 1].depth > 0))
            continue;
        didWindows = true;
        if (!state.windows)
            continue;
        state.clip.BeginOnGUI(*state.event);
        state.windows->EndWindows(state, !hasModal);
        state.clip.EndOnGUI(*state.event);
    }
    // Drawn after all scripts, so that it lies on top of them.
    if (hasModal && state.windows)
    {
        state.clip.BeginOnGUI(*state.event);
        state.windows->RepaintModalWindow(state);
        state.clip.EndOnGUI(*state.event);
    }
}

/// Finds the next container of controls that the keyboard can reach, and begins again behind the last one. Returns 0
/// when none has a control.
static int32_t FindKeyControl(const std::vector<IDList*>& lists, int32_t direction)
{
    // There must be at least one list, as the count is a divisor below.
    const auto count = int32_t(lists.size());
    const auto current = int32_t(
        std::find_if(lists.begin(), lists.end(), [](const IDList* list) { return list->HasKeyboardControl(); }) -
        lists.begin());
    if (current < count)
    {
        const IDList& list = *lists[current];
        const int32_t control = direction > 0 ? list.GetNextKeyControl() : list.GetPreviousKeyControl();
        if (control != IDList::kNoControl)
            return control;
    }
    // When no list has the keyboard, the search starts at the first list, or at the last one when
    // going backward.
    const int32_t first = current < count ? current + direction : direction > 0 ? 0 : count - 1;
    for (int32_t i = 0; i < count; ++i)
    {
        // Adding twice the count keeps the dividend positive. With 3 lists, going backward from
        // list 0, first is -1, and the indices are 2, 1, 0. The current list is thus tried again
        // last, from its other end.
        const IDList& list = *lists[(first + direction * i + 2 * count) % count];
        const int32_t control = direction > 0 ? list.GetFirstKeyControl() : list.GetLastKeyControl();
        if (control != IDList::kNoControl)
            return control;
    }
    return 0;
}

void GUIManager::DoGUIEvent(InputEvent& event)
{
    if (m_Scripts.IsEmpty())
    {
        m_WasMouseUsed = false;
        return;
    }
    const int32_t display = event.displayIndex;
    GUIState& state = GetGUIStateOfDisplay(display);
    state.pixelsPerPoint = 1.0F;
    const IMGUIScriptingClasses& classes = GetIMGUIScriptingClasses();
    ScriptingInvocation makeCurrent(classes.Event_Internal_MakeMasterEventCurrent);
    makeCurrent.AddInt(display);
    makeCurrent.Invoke();
    *state.event = event;
    // Makes GetGUIState return this display's state until the function ends, and then the former
    // one.
    const CurrentGUIDisplay current(display);
    LoadState(state, m_Displays[display]);
    if (event.pointerType == InputEvent::kMouse && GetScreenManager().GetCursorLockState() == kCursorLocked)
        state.event->mousePosition = kNowhere;

    std::vector<Script> scripts;
    const bool isUsedWithoutLayout = CallScriptsWithoutLayout(display, scripts);
    // Asked once, so that all passes of this event agree even if a script opens or closes a modal
    // window meanwhile.
    const bool hasModal = state.windows && state.windows->HasModalWindow();
    if (!scripts.empty())
        DoLayoutPass(state, scripts, hasModal);
    // Uses the caller's event, which still has the type that was sent. The state's may be kUsed by
    // now.
    if (event.type == InputEvent::kRepaint)
        DoRepaintPass(state, scripts, hasModal);
    else
        DoInputPass(state, event.type, scripts, hasModal, isUsedWithoutLayout);

    const int32_t direction = GetTabDirection(event);
    if (direction != 0 && state.event->type != InputEvent::kUsed)
    {
        std::vector<IDList*> lists;
        // A focused window keeps Tab among its own controls. Otherwise it goes through the scripts
        // in the order of their depths.
        if (IDList* focused = state.windows ? state.windows->GetFocusedList() : nullptr)
            lists.push_back(focused);
        else
            for (const Script& script : scripts)
                if (IDList* list = script.GetIDList())
                    lists.push_back(list);
        if (!lists.empty())
            state.keyboardControl = FindKeyControl(lists, direction);
    }

    m_WasMouseUsed = state.mouseUsed;
    if (m_WasMouseUsed && classes.SendMouseEvents_SetMouseMoved)
        ScriptingInvocation(classes.SendMouseEvents_SetMouseMoved).Invoke();
    // Only the type goes back to the caller. Other changes to the state's event stay there.
    event.type = state.event->type;
    // Must come before SaveState, which takes the windows out of the state.
    if (state.windows)
        state.windows->ReleaseFunctions();
    SaveState(state, m_Displays[display]);
}
