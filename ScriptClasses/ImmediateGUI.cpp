/*
 * Gives scripts buttons, toggles, sliders, labels and windows that are asked for again in every
 * event, so no control keeps an object of its own. The player first makes its event current; each
 * control then reads that event, reacts to the mouse or keyboard, and draws only when the event is
 * Repaint. What must last from one event to the next is the hot control, kept by the player, and
 * the slider's grip. The current skin is shared by all controls, and BeginGUI clears it. The
 * constants at the end tie these types and callbacks to the names the player uses.
 */
#include "ScriptClasses/ImmediateGUI.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.IMGUIModule.dll";

// --- Events ---

static Event* s_Current = nullptr;

// Null until the player has called MakeMasterEventCurrent for the first time. Later calls return
// the same object with new contents, so a script that keeps the pointer sees the next event in it.
Event* Event::GetCurrent()
{
    return s_Current;
}

/// The player writes the next event into this one.
static void MakeMasterEventCurrent(int32_t display)
{
    // Created once, so the constructor sees only the first display. That is why the display is set
    // again below on every call.
    static Event* s_Master = New<Event>(display);
    CallEngine<"QuarnEngine.Event::set_displayIndex">(s_Master, display);
    CallEngine<"QuarnEngine.Event::Internal_SetNativeEvent">(s_Master->native);
    s_Current = s_Master;
}

// --- Styles ---

/// A part of a style.
struct GUIStyleState : System::Object
{
    GUIStyleState() {}
    // Asks the player for the part of the style that belongs to one look. The pointer is borrowed:
    // there is no destructor here, so dropping a state frees nothing in the style.
    GUIStyleState(GUIStyle* style, GUILook look)
        : native(CallEngine<"QuarnEngine.GUIStyle::GetStyleStatePtr", void*>(style, look))
    {
    }
    void* native = nullptr; // the player's
};

void GUIStyle::SetBackground(GUILook look, Texture* texture)
{
    // The state is only a short-lived handle. The change is made through its native pointer, so
    // nothing has to be stored back into the style.
    CallEngine<"QuarnEngine.GUIStyleState::set_background">(New<GUIStyleState>(this, look), texture);
}

void GUIStyle::SetTextColor(GUILook look, const Color& color)
{
    CallEngine<"QuarnEngine.GUIStyleState::set_textColor_Injected">(New<GUIStyleState>(this, look), color);
}

// --- Controls ---

static GUISkin* s_Skin = nullptr;

// The depth check comes first, so a control called outside OnGUI throws even if a skin is already
// set. A skin that is null or no longer exists is replaced by the player's default one, which then
// stays until SetSkin or BeginGUI changes it.
GUISkin* GUI::GetSkin()
{
    if (CallEngine<"QuarnEngine.GUIUtility::get_guiDepth", int32_t>() == 0)
        Throw<System::ArgumentException>("You can only call GUI functions from inside OnGUI.");
    if (!Object::Exists(s_Skin))
        s_Skin = CallEngine<"QuarnEngine.GUIUtility::Internal_GetDefaultSkin", GUISkin*>();
    return s_Skin;
}

// Null is allowed: the next GetSkin then fetches the default skin.
void GUI::SetSkin(GUISkin* skin)
{
    s_Skin = skin;
}

static bool Contains(const Rect& rect, const Vector2& point)
{
    // The left and top edges belong to the rectangle, the right and bottom ones do not. With x =
    // 20 and width = 120, a point at 20 is inside and one at 140 is outside, so two controls that
    // touch never both get the same click.
    return point.x >= rect.x && point.x < rect.x + rect.width && point.y >= rect.y && point.y < rect.y + rect.height;
}

/// Fills a content that all callers share. It is valid until the next call.
static GUIContent* GetTemporaryContent(std::string_view text, std::string_view tooltip = "")
{
    static GUIContent* s_Content = New<GUIContent>();
    s_Content->m_Text = String::New(text);
    s_Content->m_Tooltip = tooltip.empty() ? nullptr : String::New(tooltip);
    return s_Content;
}

/// Draws what is no control, so that it is never pressed and never has the keyboard.
static void Draw(const Rect& position, std::string_view text, GUIStyle* style)
{
    // Takes no control ID, which is why the raw event type is asked for below instead of the type
    // for a control.
    constexpr bool kIsActive = false, kIsOn = false, kHasKeyboardFocus = false;
    Event* event = Event::GetCurrent();
    if (event->GetRawType() == EventType::Repaint)
        CallEngine<"QuarnEngine.GUIStyle::Internal_Draw_Injected">(style, position, GetTemporaryContent(text),
                                                                   Contains(position, event->GetMousePosition()),
                                                                   kIsActive, kIsOn, kHasKeyboardFocus);
}

void GUI::Label(const Rect& position, std::string_view text)
{
    // The skin is fetched in every event, not just in Repaint, so a call outside OnGUI throws at
    // once.
    Draw(position, text, GetSkin()->label);
}

void GUI::Box(const Rect& position, std::string_view text)
{
    Draw(position, text, GetSkin()->box);
}

/// Returns true when it is clicked.
static bool DoClickable(const Rect& position, std::string_view text, std::string_view tooltip, GUIStyle* style,
                        int32_t hint, bool isOn)
{
    constexpr int32_t kSpaceKey = 32;
    // The ID is requested before looking at the event, in every event. A press and its release
    // come in different events, and they are matched by this ID, so a script has to ask for the
    // same controls in the same order each time.
    const int32_t id = GUIUtility::GetControlID(hint, GUIUtility::kKeyboard, position);
    Event* event = Event::GetCurrent();
    switch (event->GetTypeForControl(id))
    {
    case EventType::MouseDown:
        // A press elsewhere is left unused, so that other controls can still take it.
        if (Contains(position, event->GetMousePosition()))
        {
            GUIUtility::SetHotControl(id);
            event->Use();
        }
        break;
    case EventType::MouseDrag:
        // While the button is held, its drags are used up here, even with the mouse outside the
        // rectangle.
        if (GUIUtility::GetHotControl() == id)
            event->Use();
        break;
    case EventType::MouseUp:
        if (GUIUtility::GetHotControl() == id)
        {
            // Let go before testing the position, so that a release outside also frees the mouse.
            // Such a release returns false, which lets the user cancel a click by moving away.
            GUIUtility::SetHotControl(0);
            event->Use();
            return Contains(position, event->GetMousePosition());
        }
        break;
    case EventType::KeyDown:
        if (GUIUtility::GetKeyboardControl() == id && event->GetKeyCode() == kSpaceKey)
        {
            event->Use();
            return true;
        }
        break;
    case EventType::Repaint:
        style->Draw(position, GetTemporaryContent(text, tooltip), id, isOn);
        break;
    default:
        break;
    }
    return false;
}

bool GUI::Button(const Rect& position, std::string_view text, std::string_view tooltip)
{
    return DoClickable(position, text, tooltip, GetSkin()->button, 'b', false);
}

bool GUI::Toggle(const Rect& position, bool isOn, std::string_view text)
{
    const bool isClicked = DoClickable(position, text, "", GetSkin()->toggle, 't', isOn);
    if (isClicked)
        CallEngine<"QuarnEngine.GUI::set_changed">(true);
    // A click flips the value: on and clicked gives off, on and not clicked stays on. Nothing is
    // remembered here, so the caller must store the result and pass it in next time.
    return isOn != isClicked;
}

float GUI::HorizontalSlider(const Rect& position, float value, float left, float right)
{
    constexpr float kThumb = 12, kTrack = 8;
    // One variable serves all sliders, because only the hot control uses it and there is one hot
    // control at a time.
    static float s_Grip; // where the mouse holds the thumb
    const int32_t id = GUIUtility::GetControlID('s', GUIUtility::kPassive, position);
    // The thumb's left edge can travel the width less the thumb: 108 for a width of 120. The
    // minimum of 1 keeps the division at the end valid for sliders no wider than the thumb.
    const float way = std::max(position.width - kThumb, 1.0F), middle = position.y + position.height / 2;
    // Works with left greater than right too: from 10 to 0, a value of 7.5 gives 0.25. Equal ends
    // would divide by zero, so they give 0. The clamp affects only the drawing; a value out of
    // range is returned as it came until the user moves the slider.
    const float part = left == right ? 0 : std::clamp((value - left) / (right - left), 0.0F, 1.0F);
    const Rect thumb = {position.x + part * way, middle - kThumb / 2, kThumb, kThumb};
    Event* event = Event::GetCurrent();
    const Vector2 mouse = event->GetMousePosition();
    switch (event->GetTypeForControl(id))
    {
    case EventType::MouseDown:
        if (!Contains(position, mouse))
            return value;
        GUIUtility::SetHotControl(id);
        // Grabbing the thumb keeps the distance to its left edge, so it does not jump. A press on
        // the bare track uses half the thumb, which centres it under the mouse.
        s_Grip = Contains(thumb, mouse) ? mouse.x - thumb.x : kThumb / 2;
        break;
    case EventType::MouseDrag:
        if (GUIUtility::GetHotControl() != id)
            return value;
        break;
    case EventType::MouseUp:
        if (GUIUtility::GetHotControl() == id)
        {
            GUIUtility::SetHotControl(0);
            event->Use();
        }
        return value;
    case EventType::Repaint:
        GetSkin()->horizontalSlider->Draw({position.x, middle - kTrack / 2, position.width, kTrack},
                                          GetTemporaryContent(""), id);
        GetSkin()->horizontalSliderThumb->Draw(thumb, GetTemporaryContent(""), id);
        return value;
    default:
        return value;
    }
    // Only a press inside or a drag of this slider gets here; all other cases have returned.
    event->Use();
    CallEngine<"QuarnEngine.GUI::set_changed">(true);
    // Turns the mouse position back into a value. With x = 20, width = 120, grip 6 and the mouse
    // at 107, the part is 81 / 108 = 0.75, so a range from 0 to 100 gives 75.
    return left + (right - left) * std::clamp((mouse.x - s_Grip - position.x) / way, 0.0F, 1.0F);
}

// --- Windows ---

struct WindowDelegate : System::Object
{
    WindowDelegate() {}
    // Wraps the plain function pointer in an object that can be passed through the player and
    // comes back in CallWindowDelegate.
    explicit WindowDelegate(GUI::WindowFunction inFunction) : function(inFunction) {}
    GUI::WindowFunction function = nullptr;
};

static void CallWindowDelegate(WindowDelegate* delegate, int32_t id, int32_t instanceID, GUISkin* skin,
                               int32_t forceRect, float width, float height, GUIStyle* style)
{
    // Set before the window's function runs, so that its controls use the skin handed over with
    // the window.
    GUI::SetSkin(skin);
    delegate->function(id);
}

Rect GUI::Window(int32_t id, const Rect& position, WindowFunction function, std::string_view title)
{
    return CallEngine<"QuarnEngine.GUI::Internal_DoWindow_Injected", Rect>(
        id, 0, position, New<WindowDelegate>(function), GetTemporaryContent(title), GetSkin()->window, GetSkin(), true);
}

Rect GUI::ModalWindow(int32_t id, const Rect& position, WindowFunction function, std::string_view title)
{
    return CallEngine<"QuarnEngine.GUI::Internal_DoModalWindow_Injected", Rect>(
        id, 0, position, New<WindowDelegate>(function), GetTemporaryContent(title), GetSkin()->window, GetSkin());
}

// Pushes a clip that EndGroup pops, so each call needs its own EndGroup, and nested groups close
// from the inside out.
void GUI::BeginGroup(const Rect& position, const Vector2& scroll)
{
    CallEngine<"QuarnEngine.GUIClip::Internal_Push_Injected">(position, scroll, Vector2(), false);
}

void GUI::EndGroup()
{
    CallEngine<"QuarnEngine.GUIClip::Internal_Pop">();
}

// --- What the player calls around OnGUI ---

/// Tells for which displays the method draws.
static int32_t GetDisplayMask(Type* script, String* method)
{
    constexpr int32_t kNoAttribute = -1;
    // The first matching attribute decides. An attribute made for display 1 gives the mask 1 << 1
    // = 2. An unknown method and one without the attribute both give -1.
    const TrenoxMethod* const found = Scripting::FindMethod(script->type->klass, method->Utf8());
    if (found)
        for (const Scripting::AttributeRecord& attribute : found->attributes.list)
            if (attribute.type() == TypeOf<GUITargetAttribute>())
                return static_cast<GUITargetAttribute*>(attribute.make())->displayMask;
    return kNoAttribute;
}

// Unwinds out of the script's OnGUI by an exception, so code after the call does not run.
// EndGUIFromException then recognises it by type.
void GUIUtility::ExitGUI()
{
    Throw<ExitGUIException>("");
}

static bool EndGUIFromException(System::Exception* exception)
{
    // True for ExitGUIException and types derived from it, false for other exceptions and for
    // null.
    return dynamic_cast<ExitGUIException*>(exception) != nullptr;
}

static const auto s_Event = Class<Event, System::Object>("QuarnEngine.Event", kAssembly)
                                .StaticMethod("Internal_MakeMasterEventCurrent", &MakeMasterEventCurrent);
static const auto s_GUIContent = Class<GUIContent, System::Object>("QuarnEngine.GUIContent", kAssembly)
                                     .Field("m_Text", &GUIContent::m_Text)
                                     .Field("m_Image", &GUIContent::m_Image)
                                     .Field("m_Tooltip", &GUIContent::m_Tooltip);
static const auto s_GUIStyleState = Class<GUIStyleState, System::Object>("QuarnEngine.GUIStyleState", kAssembly);
// The native pointer is kept out of stored data, since an address means nothing in a later run.
// Each style gets its own from its constructor.
static const auto s_GUIStyle = Class<GUIStyle, System::Object>("QuarnEngine.GUIStyle", kAssembly)
                                   .Serializable()
                                   .Field("m_Ptr", &GUIStyle::native, kPrivate | kNotSerialized)
                                   .Method("InternalOnAfterDeserialize", &GUIStyle::InternalOnAfterDeserialize);
static const auto s_GUISkin = Class<GUISkin, ScriptableObject>("QuarnEngine.GUISkin", kAssembly)
                                  .Field("font", &GUISkin::font)
                                  .Field("box", &GUISkin::box)
                                  .Field("button", &GUISkin::button)
                                  .Field("toggle", &GUISkin::toggle)
                                  .Field("label", &GUISkin::label)
                                  .Field("textField", &GUISkin::textField)
                                  .Field("window", &GUISkin::window)
                                  .Field("horizontalSlider", &GUISkin::horizontalSlider)
                                  .Field("horizontalSliderThumb", &GUISkin::horizontalSliderThumb);
static const auto s_ExitGUIException =
    Class<ExitGUIException, System::Exception>("QuarnEngine.ExitGUIException", kAssembly);
static const auto s_WindowDelegate = Class<WindowDelegate, System::Object>("QuarnEngine.GUI/WindowFunction", kAssembly);
static const auto s_GUI =
    Class<void>("QuarnEngine.GUI", kAssembly).StaticMethod("CallWindowDelegate", &CallWindowDelegate);
static const auto s_GUITargetAttribute =
    Class<GUITargetAttribute, System::Attribute>("QuarnEngine.GUITargetAttribute", kAssembly)
        .StaticMethod("GetGUITargetAttrValue", &GetDisplayMask);
// BeginGUI drops the skin, so that one set by a script does not carry over into the next GUI pass.
static const auto s_GUIUtility =
    Class<void>("QuarnEngine.GUIUtility", kAssembly)
        .StaticMethod("BeginGUI", [](int32_t skinMode, int32_t instanceID, int32_t layoutType) { s_Skin = nullptr; })
        .StaticMethod("EndGUI", [](int32_t layoutType) {})
        .StaticMethod("EndGUIFromException", &EndGUIFromException)
        .StaticMethod("MarkGUIChanged", [] {})
        .StaticMethod("RemoveCapture", [] {})
        .StaticMethod("TakeCapture", [] {});

} // namespace QuarnEngine
