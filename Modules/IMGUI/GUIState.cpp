/*
 * Keeps one GUIState for each display, and a single global state for what they share, such as the
 * hot control. CreateGUIStates must run before a state is asked for; CurrentGUIDisplay then
 * chooses the one that GetGUIState returns. Within a pass, from BeginOnGUI to EndOnGUI, controls
 * ask for their IDs and for the event type as it concerns them. The rest moves the keyboard focus,
 * by Tab or by the name of a control.
 */
#include "Modules/IMGUI/GUIState.h"

#include "Modules/IMGUI/GUIWindowState.h"
#include "Modules/IMGUI/IMGUIScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>

// --- Displays ---

static std::unique_ptr<GUIState> s_States[kGUIDisplayCount];
// Used as an index without a check, so it must stay in the range of s_States.
static int32_t s_CurrentDisplay = 0;
static GUIGlobalState s_GlobalState;

GUIGlobalState& GUIGlobalState::Get()
{
    return s_GlobalState;
}

void CreateGUIStates()
{
    // Starts afresh, so no hot control survives from an earlier set of states.
    s_GlobalState = GUIGlobalState();
    for (int32_t display = 0; display < kGUIDisplayCount; ++display)
        s_States[display] = std::make_unique<GUIState>(display);
}

void DestroyGUIStates()
{
    for (std::unique_ptr<GUIState>& state : s_States)
        state.reset();
}

void ForgetGUIEvent(const InputEvent& event)
{
    // Call this before the event is destroyed, as a state may still point to it.
    for (const std::unique_ptr<GUIState>& state : s_States)
        if (state && state->event == &event)
            state->SetEvent(nullptr);
}

int32_t GetCurrentGUIDisplayIndex()
{
    return s_CurrentDisplay;
}

GUIState& GetGUIStateOfDisplay(int32_t display)
{
    // An index out of range, such as -1, gives the state of display 0.
    return *s_States[display >= 0 && display < kGUIDisplayCount ? display : 0];
}

GUIState& GetGUIState()
{
    return *s_States[s_CurrentDisplay];
}

// Remembers the display from before, so that these objects can be nested.
CurrentGUIDisplay::CurrentGUIDisplay(int32_t display) : m_Previous(s_CurrentDisplay)
{
    s_CurrentDisplay = display;
}

CurrentGUIDisplay::~CurrentGUIDisplay()
{
    s_CurrentDisplay = m_Previous;
}

// --- Containers ---

GUIState::GUIState(int32_t display)
{
    m_OwnEvent.displayIndex = display;
}

GUIState::~GUIState() = default;

void GUIState::BeginOnGUI(std::shared_ptr<IDList> list)
{
    // The state shares the list for the length of the pass, so it lives on even if its script is
    // destroyed meanwhile. It may be null, and GetControlID then counts globally.
    idList = std::move(list);
    color = backgroundColor = contentColor = ColorRGBAf(1.0F, 1.0F, 1.0F, 1.0F);
    enabled = true;
    changed = false;
    isInsideList = false;
    depth = 1;
    if (idList)
        idList->BeginPass();
    // Counts instead of setting a flag, since passes can be nested. Each call needs one EndOnGUI.
    ++onGUIDepth;
}

void GUIState::EndOnGUI()
{
    // What is left here must not reach the next script. The depth stays, because GUIManager reads
    // it after the pass.
    nextControlName.reset();
    mouseTooltip.reset();
    tooltip.reset();
    idList.reset();
    --onGUIDepth;
}

void GUIState::SetChanged(bool value)
{
    // Scripts are told only when the value really changes, in either direction.
    if (std::exchange(changed, value) != value)
        ScriptingInvocation(GetIMGUIScriptingClasses().GUIUtility_MarkGUIChanged).Invoke();
}

// --- Events ---

static bool IsPointerInput(uint64_t type)
{
    // Moves and drags are not among these, so GetEventType lets them through even when the mouse
    // is outside the clip.
    return type == InputEvent::kMouseDown || type == InputEvent::kMouseUp || type == InputEvent::kDragUpdated ||
           type == InputEvent::kDragPerform || type == InputEvent::kContextClick;
}

uint64_t GUIState::GetEventType(const InputEvent& seen) const
{
    // A disabled GUI is still laid out and drawn, but gets no input.
    if (!enabled)
        return seen.type == InputEvent::kRepaint || seen.type == InputEvent::kLayout || seen.type == InputEvent::kUsed
                   ? seen.type
                   : InputEvent::kIgnore;
    return IsPointerInput(seen.type) && !clip.IsMouseInside() ? InputEvent::kIgnore : seen.type;
}

uint64_t GUIState::GetTypeForControl(const InputEvent& seen, int32_t id) const
{
    const int32_t hotControl = GUIGlobalState::Get().hotControl;
    // Without a hot control, all controls see the same type.
    if (hotControl == 0)
        return GetEventType(seen);
    // Types that aren't listed below, such as repaints and layouts, go through unchanged.
    bool isMeant = true;
    switch (seen.type)
    {
    case InputEvent::kMouseDown:
    case InputEvent::kMouseUp:
    case InputEvent::kMouseMove:
    case InputEvent::kMouseDrag:
    case InputEvent::kMouseEnterWindow:
    case InputEvent::kMouseLeaveWindow:
        // The hot control follows the mouse out of its clip. If 7 is hot and the mouse is dragged
        // outside, 7 still gets the drag, while 8 gets kIgnore.
        isMeant = enabled && (clip.IsMouseInside() || id == hotControl);
        break;
    case InputEvent::kKeyDown:
    case InputEvent::kKeyUp:
    case InputEvent::kScrollWheel:
        // Keys also reach the control that has the keyboard, wherever the mouse is.
        isMeant = enabled && (clip.IsMouseInside() || id == hotControl || id == keyboardControl);
        break;
    }
    return isMeant ? seen.type : InputEvent::kIgnore;
}

void SetGUIHotControl(int32_t id)
{
    const IMGUIScriptingClasses& classes = GetIMGUIScriptingClasses();
    ScriptingInvocation(id != 0 ? classes.GUIUtility_TakeCapture : classes.GUIUtility_RemoveCapture).Invoke();
    GUIGlobalState::Get().hotControl = id;
}

// --- Controls ---

int32_t GUIState::GetControlID(int32_t hint, int32_t focusType, const Rectf* rect)
{
    GUIGlobalState& global = GUIGlobalState::Get();
    if (!idList)
        return int32_t(global.nextControlID++);

    int32_t id = IDList::kNoControl;
    // After the event is used, controls get kNoControl and the list isn't asked.
    if (event->type != InputEvent::kUsed)
    {
        const bool focusable = IsFocusable(focusType);
        id = idList->GetControlID(hint, focusable, global.nextControlID);
        if (event->type == InputEvent::kKeyDown && enabled)
            idList->TrackKeyboardControl(id, focusable, keyboardControl);
        // During the layout the rectangles aren't final yet.
        if (rect && focusable && event->type != InputEvent::kLayout)
            idList->SetRectOfLastControl(*rect);
        // The window's ID is kept as well, so that FocusControl can bring the right window
        // forward. Here -1 means none.
        if (nextControlName)
            namedControls.Set(*nextControlName, {id, windows ? windows->GetCurrentWindowID() : -1});
        // Tells SendQueuedEvents that the hot control is still there, so it needn't release it.
        if (event->type == InputEvent::kMouseUp && id == global.hotControl && enabled)
            global.hasHotControlHeard = true;
    }
    // Done for used events as well, or the name would go to a later control.
    nextControlName.reset();
    return id;
}

IDList* GUIState::GetFocusList() const
{
    IDList* list = windows ? windows->GetFocusedList() : nullptr;
    return list ? list : idList.get();
}

int32_t GetTabDirection(const InputEvent& event)
{
    constexpr uint16_t kTab = 9;
    constexpr uint16_t kBackTab = 25;
    if (event.type != InputEvent::kKeyDown || (event.character != kTab && event.character != kBackTab))
        return 0;
    // Shift alone decides the direction, not which of the two characters came.
    return event.modifiers & InputEvent::kShift ? -1 : 1;
}

std::optional<int32_t> GUIState::CheckForTabEvent(InputEvent& seen)
{
    constexpr int32_t kNoneBefore = -2;
    constexpr int32_t kOtherModifiers = InputEvent::kControl | InputEvent::kAlt | InputEvent::kCommand;
    const int32_t direction = GetTabDirection(seen);
    const IDList* list = GetFocusList();
    // Tab with Control, Alt or Command is left to others.
    if (direction == 0 || seen.modifiers & kOtherModifiers || !list)
        return std::nullopt;
    int32_t target;
    if (list->HasKeyboardControl())
        target = direction > 0 ? list->GetNextKeyControl() : list->GetPreviousKeyControl();
    else
        target = direction > 0 ? list->GetFirstKeyControl() : list->GetLastKeyControl();
    // When there is no further control, this gives up the keyboard, and the caller learns from the
    // result on which side the list ended.
    SetKeyboardControl(target);
    seen.type = InputEvent::kUsed;
    return target == IDList::kNoControl && direction < 0 ? kNoneBefore : target;
}

void GUIState::FocusControl(const core::string& name)
{
    const GUINamedControls::Control* control = namedControls.Find(name);
    // An unknown name takes the keyboard focus away, and that of the window, too.
    SetKeyboardControl(control ? control->id : 0);
    if (windows)
        windows->FocusWindow(control ? control->windowID : -1);
}

void GUINamedControls::Set(const core::string& name, const Control& control)
{
    // A control has one name at most. If 5 was "a" and is now set as "b", "a" goes. A name that is
    // used again moves to the new control.
    const auto old = std::find_if(m_Controls.begin(), m_Controls.end(),
                                  [&](const auto& entry) { return entry.second.id == control.id; });
    if (old != m_Controls.end())
        m_Controls.erase(old);
    m_Controls[name] = control;
}

core::string GUINamedControls::GetName(int32_t id) const
{
    const auto found =
        std::find_if(m_Controls.begin(), m_Controls.end(), [&](const auto& entry) { return entry.second.id == id; });
    return found != m_Controls.end() ? found->first : core::string();
}

const GUINamedControls::Control* GUINamedControls::Find(const core::string& name) const
{
    const auto found = m_Controls.find(name);
    // Points into the map, so use it before the names change.
    return found != m_Controls.end() ? &found->second : nullptr;
}
