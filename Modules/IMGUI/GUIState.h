#pragma once

#include "Modules/IMGUI/GUIClipState.h"
#include "Runtime/Core/UTF16String.h"
#include "Runtime/GUI/IDList.h"
#include "Runtime/Input/InputEvent.h"
#include "Runtime/Math/ColorRGBAf.h"

#include <map>
#include <memory>
#include <optional>

class GUIWindowState;

constexpr int32_t kGUIDisplayCount = 8;

/// Says whether a control may have the keyboard. Scripts know the numbers.
enum GUIFocusType : int32_t
{
    kGUIFocusNever = 0,
    kGUIFocusKeyboard = 1,
    kGUIFocusPassive = 2,
};
constexpr bool IsFocusable(int32_t focusType)
{
    return focusType != kGUIFocusNever && focusType != kGUIFocusPassive;
}

/// The state that all displays share.
struct GUIGlobalState
{
    static GUIGlobalState& Get();

    uint32_t nextControlID = 1;
    int32_t hotControl = 0;          ///< the control that has the mouse, or 0 for none
    bool hasHotControlHeard = false; ///< that a mouse button was let go, in this event
    bool allowsHover = true;
    bool isSuspended = false; ///< true while there are no scripts
};

/// Controls that scripts have given a name.
class GUINamedControls
{
public:
    struct Control
    {
        int32_t id;
        int32_t windowID; ///< -1 if it is in no window
    };

    /// Names a control. A control has one name at most, and a name belongs to the control that got it last.
    void Set(const core::string& name, const Control& control);
    /// Returns an empty string if the control has no name.
    core::string GetName(int32_t id) const;
    /// Returns null if no control has that name.
    const Control* Find(const core::string& name) const;

private:
    std::map<core::string, Control> m_Controls;
};

/// What the controls of one display read and write while an event goes through them. Scripts reach it by the static
/// properties of GUI and GUIUtility:
///
///     GUIState& state = GetGUIState();
///     state.clip.Push(*state.event, rect, ...);
///
/// Main thread only.
struct GUIState
{
    explicit GUIState(int32_t display);
    GUIState(const GUIState&) = delete;
    ~GUIState();

    /// Begins a container of controls, such as a script's OnGUI or a window. It starts with the usual colours.
    void BeginOnGUI(std::shared_ptr<IDList> list);
    void EndOnGUI();

    /// Notes whether a control has changed. Scripts are told whenever this value changes.
    void SetChanged(bool value);
    void SetKeyboardControl(int32_t id) { keyboardControl = id == IDList::kNoControl ? 0 : id; }
    /// Sets the event that controls see. Null stands for the state's own.
    void SetEvent(InputEvent* newEvent) { event = newEvent ? newEvent : &m_OwnEvent; }

    /// Returns the type of the event as controls see it. A disabled GUI sees no input, nor does one that the mouse
    /// isn't in.
    uint64_t GetEventType(const InputEvent& seen) const;
    /// Does the same for one control. If it has the mouse, it sees it everywhere. If it has the keyboard, it sees all
    /// keys.
    uint64_t GetTypeForControl(const InputEvent& seen, int32_t id) const;

    int32_t GetControlID(int32_t hint, int32_t focusType, const Rectf* rect = nullptr);
    /// Returns the list of the window that has the focus, or else the current one. Returns null if there is none.
    IDList* GetFocusList() const;
    /// Moves the keyboard to the next control. Returns nothing if the event is no Tab key. Otherwise it returns the
    /// control that gets the keyboard, -1 behind the last one, and -2 before the first.
    std::optional<int32_t> CheckForTabEvent(InputEvent& seen);
    void FocusControl(const core::string& name);

    /// Returns the colour of texts and images. The one below is for what lies behind them. A disabled GUI is half
    /// transparent.
    ColorRGBAf GetContentTint(const ColorRGBAf& own) const { return Tint(own, contentColor); }
    ColorRGBAf GetBackgroundTint() const { return Tint(ColorRGBAf(1.0F, 1.0F, 1.0F, 1.0F), backgroundColor); }

    uint32_t GetDisplay() const { return m_OwnEvent.displayIndex; }

    int32_t keyboardControl = 0; ///< 0 if no control has it
    GUINamedControls namedControls;
    std::unique_ptr<GUIWindowState> windows; ///< made with the first window

    ColorRGBAf color = {1.0F, 1.0F, 1.0F, 1.0F};
    ColorRGBAf backgroundColor = {1.0F, 1.0F, 1.0F, 1.0F};
    ColorRGBAf contentColor = {1.0F, 1.0F, 1.0F, 1.0F};
    bool enabled = true;
    bool changed = false;
    int32_t depth = 0; ///< scripts with a larger depth lie behind
    bool isInsideList = false;
    bool hasKeyboardFocus = true; ///< whether the window that the controls are in has the focus

    std::optional<core::string> nextControlName;
    std::optional<UTF16String> mouseTooltip; ///< that of the control under the mouse
    std::optional<UTF16String> tooltip;

    std::shared_ptr<IDList> idList; ///< null outside of containers
    GUIClipState clip;
    InputEvent* event = &m_OwnEvent; ///< never null
    bool mouseUsed = false;          ///< the GUI has used the mouse for this event
    int32_t onGUIDepth = 0;          ///< how many containers lie around each other
    float pixelsPerPoint = 1.0F;
    Vector2f screenPointOffset = {0.0F, 0.0F}; ///< leads from the GUI to the screen

private:
    ColorRGBAf Tint(const ColorRGBAf& own, const ColorRGBAf& part) const
    {
        return ColorRGBAf(own.r * color.r * part.r, own.g * color.g * part.g, own.b * color.b * part.b,
                          own.a * color.a * part.a * (enabled ? 1.0F : 0.5F));
    }

    InputEvent m_OwnEvent;
};

/// Returns the state of the display whose event is being handled. If there is no event, it is that of the first
/// display.
GUIState& GetGUIState();
int32_t GetCurrentGUIDisplayIndex();
/// Returns the state of a display. If there is no such display, it is that of the first one.
GUIState& GetGUIStateOfDisplay(int32_t display);
/// Makes all states forget the event, which is about to be destroyed. It may also be called after the states are gone.
void ForgetGUIEvent(const InputEvent& event);

/// While it lives, GetGUIState gives the state of this display.
class CurrentGUIDisplay
{
public:
    explicit CurrentGUIDisplay(int32_t display);
    CurrentGUIDisplay(const CurrentGUIDisplay&) = delete;
    ~CurrentGUIDisplay();

private:
    int32_t m_Previous;
};

/// Gives the mouse to a control. 0 lets it go. Scripts are told, and keep the mouse while it is outside the game's
/// window.
void SetGUIHotControl(int32_t id);

/// Returns 1 for a Tab key, -1 with shift, and 0 for every other event.
int32_t GetTabDirection(const InputEvent& event);

// These are called when the module starts and ends.
void CreateGUIStates();
void DestroyGUIStates();
