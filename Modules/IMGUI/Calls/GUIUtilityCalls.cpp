/*
 * Registers the script class named by UTILITY, through which scripts reach the keyboard focus,
 * control IDs, containers, skins and pixel alignment. Nearly all of it reads or changes the
 * current GUIState, fetched anew on each call; the hot control and the permanent IDs live in
 * GUIGlobalState instead, and text input goes to the input manager. The focus calls share
 * GetFocusList, which gives null when no ID list is active, and they then do nothing or answer
 * with false. A container opened by one of the two begin calls is closed by Internal_EndContainer.
 */
#include "Modules/IMGUI/Calls/IMGUICalls.h"
#include "Modules/IMGUI/GUIManager.h"
#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/BuiltinResourceManager.h"

#include <cmath>

#define UTILITY "QuarnEngine.GUIUtility"

// --- Containers that scripts open ---

static void BeginContainer(const ObjectGUIState* object)
{
    // Without an object no container is opened, and the current one stays in place.
    if (object)
        GetGUIState().BeginOnGUI(object->idList);
}

// --- The keyboard ---

/// The container with the controls that can have the focus. Null when there is none.
static IDList* GetFocusList()
{
    const GUIState& state = GetGUIState();
    // The state is asked for its focus list only while it has a current ID list, so callers need
    // to check just the returned pointer.
    return state.idList ? state.GetFocusList() : nullptr;
}

static bool OwnsId(int32_t id)
{
    const IDList* list = GetFocusList();
    // Without a list the answer is false for every ID.
    return list && list->OwnsID(id);
}

static void SetKeyboardControlToFirstControlId()
{
    // With a list that has no focusable control, the ID is kNoControl and the focus is cleared.
    // Without a list the focus stays as it is.
    if (const IDList* list = GetFocusList())
        GetGUIState().SetKeyboardControl(list->GetFirstFocusableID());
}

static void SetKeyboardControlToLastControlId()
{
    if (const IDList* list = GetFocusList())
        GetGUIState().SetKeyboardControl(list->GetLastFocusableID());
}

static bool HasFocusableControls()
{
    const IDList* list = GetFocusList();
    // Compares with the ID that stands for no control, so a list that holds only unfocusable
    // controls counts as having none.
    return list && list->GetFirstFocusableID() != IDList::kNoControl;
}

static void BindFocusCalls()
{
    // Gives 0 in three cases: there is no event, no ID list is active, or CheckForTabEvent returns
    // no value.
    BindInternalCall(
        UTILITY "::CheckForTabEvent", [](Held<InputEvent> event)
        { return event && GetGUIState().idList ? GetGUIState().CheckForTabEvent(*event.native).value_or(0) : 0; });
    BindInternalCall<&SetKeyboardControlToFirstControlId>(UTILITY "::SetKeyboardControlToFirstControlId");
    BindInternalCall<&SetKeyboardControlToLastControlId>(UTILITY "::SetKeyboardControlToLastControlId");
    BindInternalCall<&HasFocusableControls>(UTILITY "::HasFocusableControls");
    BindInternalCall<&OwnsId>(UTILITY "::OwnsId");
    BindInternalCall(UTILITY "::Internal_GetKeyboardControl", [] { return GetGUIState().keyboardControl; });
    // Goes through SetKeyboardControl, as the first and last control calls do, while the getter
    // reads the field directly.
    BindInternalCall(UTILITY "::Internal_SetKeyboardControl", [](int32_t id) { GetGUIState().SetKeyboardControl(id); });
    // The hot control is shared by all GUIStates, unlike the keyboard control above, which belongs
    // to the current one.
    BindInternalCall(UTILITY "::Internal_GetHotControl", [] { return GUIGlobalState::Get().hotControl; });
    BindInternalCall<&SetGUIHotControl>(UTILITY "::Internal_SetHotControl");

    BindProperty<[] { return GetInputManager().GetTextFieldInput(); },
                 [](bool hasFocus) { GetInputManager().SetTextFieldInput(hasFocus); }>(UTILITY, "textFieldInput");
    // Copied into a string for the script; there is no setter, as the input manager alone decides
    // this text.
    BindProperty<[] { return core::string(GetInputManager().GetCompositionString()); }>(UTILITY, "compositionString");
    BindProperty<[] { return GetInputManager().GetIMECompositionMode(); },
                 [](int32_t mode) { GetInputManager().SetIMECompositionMode(mode); }>(UTILITY, "imeCompositionMode");
    BindProperty<[] { return Vector2f(GetInputManager().GetCompositionCursorPos()); }, [](const Vector2f& position)
                 { GetInputManager().SetCompositionCursorPos(position); }>(UTILITY, "compositionCursorPos");
}

// --- Skins ---

/// The built-in skin. Players only have the one for games.
static MonoBehaviour* GetBuiltinSkin(int32_t skin)
{
    // Any other number gives null without a look at the resources.
    constexpr int32_t kGameSkin = 0;
    return skin == kGameSkin ? GetBuiltinResourceManager().GetResource<MonoBehaviour>("GameSkin/GameSkin.guiskin")
                             : nullptr;
}

static MonoBehaviour* GetDefaultSkin()
{
    // A missing skin is logged but still returned as null, so callers have to cope with that.
    MonoBehaviour* skin = GetBuiltinSkin(0);
    if (!skin)
        LogError("Failed to find default skin in editor resources!");
    return skin;
}

// --- Places ---

/// `width` and `height` are those on the screen, in pixels.
static Rectf AlignRectToDevice(const Rectf& rect, int32_t& width, int32_t& height)
{
    // Both corners are aligned on their own and the size is taken between them, so edges shared by
    // neighbouring rectangles land on the same pixel. Corners aligned to 10 and 25 give a width of
    // 15.
    Vector2f begin, end;
    GUIAlignToDevicePixel(rect.GetPosition(), &begin);
    GUIAlignToDevicePixel(Vector2f(rect.GetRight(), rect.GetBottom()), &end);
    // A mirroring matrix can put the right corner left of the left one, hence the absolute value.
    // The cast drops any fraction.
    width = int32_t(std::abs(end.x - begin.x));
    height = int32_t(std::abs(end.y - begin.y));
    return GUIAlignRectToDevicePixel(rect);
}

static void BindPlaceCalls()
{
    BindProperty<[] { return GetGUIState().pixelsPerPoint; }>(UTILITY, "pixelsPerPoint");
    BindProperty<[] { return Vector2f(GetGUIState().screenPointOffset); }, [](const Vector2f& offset)
                 { GetGUIState().screenPointOffset = offset; }>(UTILITY, "s_EditorScreenPointOffset");
    // Adds the offset that the next call takes away again. With an offset of (100, 50), the window
    // point (10, 20) is (110, 70) on the screen.
    BindInternalCall(UTILITY "::InternalWindowToScreenPoint_Injected",
                     [](const Vector2f& point) { return point + GetGUIState().screenPointOffset; });
    BindInternalCall(UTILITY "::InternalScreenToWindowPoint_Injected",
                     [](const Vector2f& point) { return point - GetGUIState().screenPointOffset; });
    BindInternalCall<&AlignRectToDevice>(UTILITY "::AlignRectToDevice_Injected");
    // Applies the matrix without a perspective divide, so it suits affine transforms.
    BindInternalCall(UTILITY "::Internal_MultiplyPoint_Injected", [](const Vector3f& point, const Matrix4x4f& transform)
                     { return transform.MultiplyPoint3(point); });
}

void BindGUIUtilityCalls()
{
    BindFocusCalls();
    BindPlaceCalls();
    BindProperty<[]
                 {
                     // A state without a window list has no modal window, and the pointer must be
                     // tested before it is followed.
                     const GUIState& state = GetGUIState();
                     return state.windows && state.windows->HasModalWindow();
                 }>(UTILITY, "hasModalWindow");
    BindProperty<[] { return GetGUIState().onGUIDepth; }>(UTILITY, "guiDepth");
    BindProperty<[] { return GetGUIState().mouseUsed; }, [](bool used) { GetGUIState().mouseUsed = used; }>(
        UTILITY, "mouseUsed");
    BindProperty<&GetManualTex2SRGBEnabled, &SetManualTex2SRGBEnabled>(UTILITY, "manualTex2SRGBEnabled");
    BindInternalCall(UTILITY "::GetChanged", [] { return GetGUIState().changed; });
    // Writes through SetChanged although GetChanged reads the field directly, so whatever else
    // that method does also happens for scripts.
    BindInternalCall(UTILITY "::SetChanged", [](bool changed) { GetGUIState().SetChanged(changed); });

    BindInternalCall(UTILITY "::Internal_GetControlID_Injected", [](int32_t hint, int32_t focusType, const Rectf& rect)
                     { return GetGUIState().GetControlID(hint, focusType, &rect); });
    // Hands out the counter's value and then advances it: at 7, the caller gets 7 and the next one
    // 8. The counter is global, so two GUIStates can't receive the same ID from it.
    BindInternalCall(UTILITY "::GetPermanentControlID", [] { return int32_t(GUIGlobalState::Get().nextControlID++); });
    BindInternalCall(UTILITY "::BeginContainer", [](Held<ObjectGUIState> object) { BeginContainer(object); });
    // A null owner is passed on as a null object, which BeginContainer ignores.
    BindInternalCall(UTILITY "::BeginContainerFromOwner",
                     [](MonoBehaviour* owner) { BeginContainer(owner ? &owner->GetGUIState() : nullptr); });
    BindInternalCall(UTILITY "::Internal_EndContainer", [] { GetGUIState().EndOnGUI(); });
    BindInternalCall("QuarnEngine.ObjectGUIState::Internal_Create", [] { return new ObjectGUIState; });
    // Deleting null does nothing, so an object whose native part is already gone causes no harm.
    BindInternalCall("QuarnEngine.ObjectGUIState::Internal_Destroy", [](ObjectGUIState* state) { delete state; });

    BindInternalCall<&GetDefaultSkin>(UTILITY "::Internal_GetDefaultSkin");
    BindInternalCall<&GetBuiltinSkin>(UTILITY "::Internal_GetBuiltinSkin");
    BindInternalCall(UTILITY "::Internal_ExitGUI", [] {});                   // an exception does it
    BindInternalCall(UTILITY "::SetDidGUIWindowsEatLastEvent", [](bool) {}); // nobody asks
}
