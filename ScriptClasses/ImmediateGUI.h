#pragma once

#include "ScriptClasses/TextRendering.h"
#include "ScriptClasses/Textures.h"

namespace QuarnEngine
{

enum class EventType : int32_t
{
    MouseDown = 0,
    MouseUp = 1,
    MouseMove = 2,
    MouseDrag = 3,
    KeyDown = 4,
    KeyUp = 5,
    ScrollWheel = 6,
    Repaint = 7,
    Layout = 8,
    Ignore = 11,
    Used = 12
};

/// What the user did, or that it is time to draw. OnGUI runs once for each.
#define CALL "QuarnEngine.Event::"
struct Event : System::Object
{
    explicit Event(int32_t display = 0) : native(CallEngine<CALL "Internal_Create", void*>(display)) {}
    ~Event() { CallEngine<CALL "Internal_Destroy">(native); }

    static Event* GetCurrent();

    EventType GetType() { return CallEngine<CALL "get_type", EventType>(this); }
    EventType GetRawType() { return CallEngine<CALL "get_rawType", EventType>(this); }
    void SetType(EventType type) { CallEngine<CALL "set_type">(this, type); }
    EventType GetTypeForControl(int32_t id) { return CallEngine<CALL "GetTypeForControl", EventType>(this, id); }
    /// Uses the event up, so that nobody else gets it.
    void Use() { CallEngine<CALL "Internal_Use">(this); }
    Vector2 GetMousePosition() { return CallEngine<CALL "get_mousePosition_Injected", Vector2>(this); }
    Vector2 GetDelta() { return CallEngine<CALL "get_delta_Injected", Vector2>(this); }
    char16_t GetCharacter() { return CallEngine<CALL "get_character", char16_t>(this); }
    int32_t GetKeyCode() { return CallEngine<CALL "get_keyCode", int32_t>(this); }

    void* native; // belongs to the player
};
#undef CALL

struct GUIContent : System::Object
{
    GUIContent() {}
    explicit GUIContent(std::string_view text) : m_Text(String::New(text)) {}
    GUIContent(std::string_view text, std::string_view tooltip)
        : m_Text(String::New(text)), m_Tooltip(String::New(tooltip))
    {
    }
    explicit GUIContent(Texture* image) : m_Image(image) {}

    String* m_Text = nullptr;
    Texture* m_Image = nullptr;
    String* m_Tooltip = nullptr;
};

/// The states in which a control can be drawn.
enum class GUILook : int32_t
{
    Normal,
    Hover,
    Active,
    Focused,
    OnNormal,
    OnHover,
    OnActive,
    OnFocused
};

/// How a control looks.
#define CALL "QuarnEngine.GUIStyle::"
struct GUIStyle : System::Object
{
    GUIStyle() : native(CallEngine<CALL "Internal_Create", void*>(this)) {}
    explicit GUIStyle(GUIStyle* other) : native(CallEngine<CALL "Internal_Copy", void*>(this, other)) {}
    ~GUIStyle() { CallEngine<CALL "Internal_Destroy">(native); }

    std::string GetName() { return CallEngine<CALL "get_rawName", std::string>(this); }
    void SetName(std::string_view name) { CallEngine<CALL "set_rawName">(this, name); }
    Font* GetFont() { return CallEngine<CALL "get_font", Font*>(this); }
    void SetFont(Font* font) { CallEngine<CALL "set_font">(this, font); }
    void SetFontSize(int32_t size) { CallEngine<CALL "set_fontSize">(this, size); }
    void SetAlignment(TextAnchor alignment) { CallEngine<CALL "set_alignment">(this, alignment); }
    void SetWordWrap(bool wraps) { CallEngine<CALL "set_wordWrap">(this, wraps); }
    void SetBackground(GUILook look, Texture* texture);
    void SetTextColor(GUILook look, const Color& color);

    /// Draws a control as it is: under the mouse, pressed, or with the keyboard.
    void Draw(const Rect& position, GUIContent* content, int32_t controlID, bool isOn = false)
    {
        CallEngine<CALL "Internal_Draw2_Injected">(this, position, content, controlID, isOn);
    }
    Vector2 CalcSize(GUIContent* content)
    {
        return CallEngine<CALL "Internal_CalcSize_Injected", Vector2>(this, content);
    }
    float CalcHeight(GUIContent* content, float width)
    {
        return CallEngine<CALL "Internal_CalcHeight", float>(this, content, width);
    }

    void InternalOnAfterDeserialize() { ++timesRead; }

    void* native;          // belongs to the player
    int32_t timesRead = 0; ///< counts reads from stored data
};
#undef CALL

/// Has a style for each kind of control.
struct GUISkin : ScriptableObject
{
    GUISkin() {}

    Font* font = nullptr;
    GUIStyle* box = New<GUIStyle>();
    GUIStyle* button = New<GUIStyle>();
    GUIStyle* toggle = New<GUIStyle>();
    GUIStyle* label = New<GUIStyle>();
    GUIStyle* textField = New<GUIStyle>();
    GUIStyle* window = New<GUIStyle>();
    GUIStyle* horizontalSlider = New<GUIStyle>();
    GUIStyle* horizontalSliderThumb = New<GUIStyle>();
};

/// Leaves the GUI at once, for this event. It is no error.
struct ExitGUIException : System::Exception
{
    using Exception::Exception;
};

/// On OnGUI: the display that shows it, instead of the main one. See Displays.h.
///
///     .Method("OnGUI", &Map::OnGUI).With<GUITargetAttribute>(1)
struct GUITargetAttribute : System::Attribute
{
    explicit GUITargetAttribute(int32_t display) : displayMask(1 << display) {}

    int32_t displayMask;
};

/// Controls, for OnGUI. They are no objects: a script asks for them again in every event.
///
///     void OnGUI()
///     {
///         if (GUI::Button({20, 20, 120, 30}, "Play"))
///             Debug::Log("Play");
///     }
#define CALL "QuarnEngine.GUI::"
struct GUI
{
    using WindowFunction = void (*)(int32_t id);

    static GUISkin* GetSkin();
    static void SetSkin(GUISkin* skin);

    static void Label(const Rect& position, std::string_view text);
    static void Box(const Rect& position, std::string_view text);
    static bool Button(const Rect& position, std::string_view text, std::string_view tooltip = "");
    static bool Toggle(const Rect& position, bool isOn, std::string_view text);
    /// Returns the value that the slider shows now: `m_Volume = GUI::HorizontalSlider({20, 60, 120, 20}, m_Volume, 0,
    /// 1);`
    static float HorizontalSlider(const Rect& position, float value, float left, float right);
    /// Shows a window, and returns where it is now.
    static Rect Window(int32_t id, const Rect& position, WindowFunction function, std::string_view title);
    static Rect ModalWindow(int32_t id, const Rect& position, WindowFunction function, std::string_view title);
    static void DragWindow(const Rect& handle) { CallEngine<CALL "DragWindow_Injected">(handle); }

    /// Begins a group. What is drawn up to EndGroup is relative to it, and seen only in there.
    static void BeginGroup(const Rect& position, const Vector2& scroll = {});
    static void EndGroup();

    static void SetColor(const Color& color) { CallEngine<CALL "set_color_Injected">(color); }
    static void SetEnabled(bool enabled) { CallEngine<CALL "set_enabled">(enabled); }
    static bool IsEnabled() { return CallEngine<CALL "get_enabled", bool>(); }
    static void SetDepth(int32_t depth) { CallEngine<CALL "set_depth">(depth); }
    static bool IsChanged() { return CallEngine<CALL "get_changed", bool>(); }
    static void SetMatrix(const Matrix4x4& matrix) { CallEngine<"QuarnEngine.GUIClip::SetMatrix_Injected">(matrix); }
    static std::string GetTooltip() { return CallEngine<CALL "Internal_GetTooltip", std::string>(); }
    static void SetNextControlName(std::string_view name) { CallEngine<CALL "SetNextControlName">(name); }
    static std::string GetNameOfFocusedControl() { return CallEngine<CALL "GetNameOfFocusedControl", std::string>(); }
    static void FocusControl(std::string_view name) { CallEngine<CALL "FocusControl">(name); }
};
#undef CALL

#define CALL "QuarnEngine.GUIUtility::"
struct GUIUtility
{
    enum FocusType : int32_t
    {
        kKeyboard = 1,
        kPassive = 2
    };
    static int32_t GetControlID(int32_t hint, FocusType focusType, const Rect& position)
    {
        return CallEngine<CALL "Internal_GetControlID_Injected", int32_t>(hint, focusType, position);
    }
    static int32_t GetHotControl() { return CallEngine<CALL "Internal_GetHotControl", int32_t>(); }
    static void SetHotControl(int32_t id) { CallEngine<CALL "Internal_SetHotControl">(id); }
    static int32_t GetKeyboardControl() { return CallEngine<CALL "Internal_GetKeyboardControl", int32_t>(); }
    static void SetKeyboardControl(int32_t id) { CallEngine<CALL "Internal_SetKeyboardControl">(id); }
    [[noreturn]] static void ExitGUI();
};
#undef CALL

} // namespace QuarnEngine
