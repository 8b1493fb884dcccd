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

/// Whether a control may have the keyboard. Scripts know the numbers.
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
    int32_t hotControl = 0; ///< has the mouse; 0: none
    bool allowsHover = true;
    bool isSuspended = false; ///< while there are no scripts
};

/// Controls that scripts have given a name.
class GUINamedControls
{
public:
    struct Control
    {
        int32_t id;
        int32_t windowID; ///< -1: in no window
    };

    /// A control has one name at most, and a name goes to the control that got it last.
    void Set(const core::string& name, const Control& control);
    /// Empty when it has none.
    core::string GetName(int32_t id) const;
    /// Null when there is none.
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

    /// A container of controls begins: a script's OnGUI, a window. It starts with the usual colours.
    void BeginOnGUI(std::shared_ptr<IDList> list);
    void EndOnGUI();

    /// Scripts learn of a change.
    void SetChanged(bool value);
    void SetKeyboardControl(int32_t id) { keyboardControl = id == IDList::kNoControl ? 0 : id; }
    /// The script's own event. Null: ours again.
    void SetEvent(InputEvent* newEvent) { event = newEvent ? newEvent : &m_OwnEvent; }

    /// The event as the controls see it: a disabled GUI sees no input, nor does one that the mouse is not in.
    uint64_t GetEventType(const InputEvent& seen) const;
    /// The control that has the mouse sees it everywhere, and one that has the keyboard all keys.
    uint64_t GetTypeForControl(const InputEvent& seen, int32_t id) const;

    int32_t GetControlID(int32_t hint, int32_t focusType, const Rectf* rect = nullptr);
    /// The list of the window that has the focus, else the current one. Null when there is none.
    IDList* GetFocusList() const;
    /// Moves the keyboard on. Nothing when the event is no Tab key; else the control that gets it, -1 when there is
    /// none behind the last, and -2 when there is none before the first.
    std::optional<int32_t> CheckForTabEvent(InputEvent& seen);
    void FocusControl(const core::string& name);

    /// The colour of texts and images, and of what lies behind them: a disabled GUI is half transparent.
    ColorRGBAf GetContentTint(const ColorRGBAf& own) const { return Tint(own, contentColor); }
    ColorRGBAf GetBackgroundTint() const { return Tint(ColorRGBAf(1.0F, 1.0F, 1.0F, 1.0F), backgroundColor); }

    uint32_t GetDisplay() const { return m_OwnEvent.displayIndex; }

    int32_t keyboardControl = 0; ///< 0: none
    GUINamedControls namedControls;
    std::unique_ptr<GUIWindowState> windows; ///< made with the first window

    ColorRGBAf color = {1.0F, 1.0F, 1.0F, 1.0F};
    ColorRGBAf backgroundColor = {1.0F, 1.0F, 1.0F, 1.0F};
    ColorRGBAf contentColor = {1.0F, 1.0F, 1.0F, 1.0F};
    bool enabled = true;
    bool changed = false;
    int32_t depth = 0; ///< scripts with a larger one lie behind
    bool isInsideList = false;
    bool hasKeyboardFocus = true; ///< inside a window: whether it has the focus

    std::optional<core::string> nextControlName;
    std::optional<UTF16String> mouseTooltip; ///< of the control under the mouse
    std::optional<UTF16String> tooltip;

    std::shared_ptr<IDList> idList; ///< null outside of containers
    GUIClipState clip;
    InputEvent* event = &m_OwnEvent; ///< never null
    bool mouseUsed = false;          ///< the GUI has used the mouse for this event
    int32_t onGUIDepth = 0;          ///< containers in containers
    float pixelsPerPoint = 1.0F;
    Vector2f screenPointOffset = {0.0F, 0.0F}; ///< from the GUI to the screen

private:
    ColorRGBAf Tint(const ColorRGBAf& own, const ColorRGBAf& part) const
    {
        return ColorRGBAf(own.r * color.r * part.r, own.g * color.g * part.g, own.b * color.b * part.b,
                          own.a * color.a * part.a * (enabled ? 1.0F : 0.5F));
    }

    InputEvent m_OwnEvent;
};

/// The state of the display whose event is being handled, else of the first one.
GUIState& GetGUIState();
int32_t GetCurrentGUIDisplayIndex();
/// The state of a display. If there is no such display, it is that of the first one.
GUIState& GetGUIStateOfDisplay(int32_t display);
/// Keeps all states from going on with the event. The last events of scripts end when their states have gone.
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

/// 0 lets the mouse go. Scripts are told, and keep the mouse while it is outside the game's window.
void SetGUIHotControl(int32_t id);

/// The direction of a Tab key: 1, with shift -1. Every other event gives 0.
int32_t GetTabDirection(const InputEvent& event);

// With the module.
void CreateGUIStates();
void DestroyGUIStates();
