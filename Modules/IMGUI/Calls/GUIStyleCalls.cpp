/*
 * Registers the native side of the script classes named by STYLE and STYLE_STATE: their lifetime,
 * fields, drawing and text measuring. Styles made for scripts are entered in s_Styles, which lists
 * the font and images they refer to, and they leave it before they are freed. States and offsets
 * are handed out as pointers into the style itself, so they are valid only as long as that style.
 * Drawing wraps the style and the current GUIState in a short-lived GUIStyleDrawing, whereas
 * measuring calls free functions with the style alone. Both turn the script's content object into
 * a GUIContent on each call.
 */
#include "Modules/IMGUI/Calls/IMGUICalls.h"
#include "Modules/IMGUI/GUIManager.h"
#include "Modules/IMGUI/Styles/GUIStyleDrawing.h"
#include "Modules/IMGUI/Styles/GUIStyleText.h"
#include "Modules/TextRendering/Font.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/AssetHolders.h"

#include <iterator>

#define STYLE "QuarnEngine.GUIStyle"
#define STYLE_STATE "QuarnEngine.GUIStyleState"

using StyleReceiver = NativeReceiver<GUIStyle>;
using StateReceiver = NativeReceiver<GUIStyleState>;

// The position in this table is the number by which scripts ask for a state: 0 is m_Normal and 4
// is m_OnNormal. A new order would silently give scripts other states. The table also tells
// s_Styles which backgrounds to list, so a state left out here would not have its image kept.
static constexpr GUIStyleState GUIStyle::*kStyleStates[] = {
    &GUIStyle::m_Normal,   &GUIStyle::m_Hover,   &GUIStyle::m_Active,   &GUIStyle::m_Focused,
    &GUIStyle::m_OnNormal, &GUIStyle::m_OnHover, &GUIStyle::m_OnActive, &GUIStyle::m_OnFocused};

// --- The styles of scripts. Nobody else may know their images and fonts, which must stay as long as they do ---

static AssetHolders<GUIStyle> s_Styles(
    [](const GUIStyle& style, dynamic_array<int32_t>& instanceIDs)
    {
        // Each style reports nine IDs: its font and the backgrounds of its eight states. They are
        // read from the style at the time of asking, so setters need not tell s_Styles about a
        // change.
        instanceIDs.push_back(style.m_Font.instanceID);
        for (const auto state : kStyleStates)
            instanceIDs.push_back((style.*state).m_Background.instanceID);
    });

// --- The parts of a style, by number ---

/// Returns null when there is no such part.
static GUIStyleState* GetStyleState(StyleReceiver self, int32_t index)
{
    // The cast lets one comparison refuse both ends of the range: -1 becomes 4294967295, which is
    // not below 8. The result points into the style, so it must not be freed and ends with the
    // style.
    return uint32_t(index) < std::size(kStyleStates) ? &((*self).*kStyleStates[index]) : nullptr;
}

// Works like GetStyleState, with null for a number outside 0 to 3 and otherwise a pointer into the
// style.
static RectOffset* GetRectOffset(StyleReceiver self, int32_t index)
{
    // The order is the numbering that scripts use: 0 is the border, 1 the margin, 2 the padding
    // and 3 the overflow.
    static constexpr RectOffset GUIStyle::*kOffsets[] = {&GUIStyle::m_Border, &GUIStyle::m_Margin, &GUIStyle::m_Padding,
                                                         &GUIStyle::m_Overflow};
    return uint32_t(index) < std::size(kOffsets) ? &((*self).*kOffsets[index]) : nullptr;
}

// Copies a value into one part of a style. The getter is a template argument, so states and
// offsets share this code and the range check of their getters.
template <auto kGetPart, class Part>
static void AssignPart(StyleReceiver self, int32_t index, const Part* source)
{
    Part* part = kGetPart(self, index);
    // A part number out of range or a null source leaves the style unchanged.
    if (part && source)
        *part = *source;
}

static void BindRecordCalls()
{
    BindInternalCall(STYLE_STATE "::Init", [] { return new GUIStyleState; });
    // Meant for states from Init alone. A pointer from GetStyleStatePtr lies inside a style and
    // was never allocated by itself, so deleting it would corrupt the heap.
    BindInternalCall(STYLE_STATE "::Cleanup", [](StateReceiver self) { delete self.native; });
    // The state stores the texture's instance ID, not a pointer, and the getter builds a PPtr from
    // that ID each time.
    BindProperty<[](StateReceiver self) { return PPtr<Texture2D>(self->m_Background.instanceID); },
                 [](StateReceiver self, PPtr<Texture2D> texture)
                 { self->m_Background.instanceID = texture.GetInstanceID(); }>(STYLE_STATE, "background");
    BindProperty<[](StateReceiver self) { return ColorRGBAf(self->m_TextColor); },
                 [](StateReceiver self, const ColorRGBAf& color) { self->m_TextColor = color; }>(STYLE_STATE,
                                                                                                 "textColor");

    // The new style goes into s_Styles at once, so a font or image set later is listed from the
    // start. The script object passed in is not used.
    BindInternalCall(STYLE "::Internal_Create", [](ScriptingObjectPtr) { return s_Styles.Add(new GUIStyle); });
    // A null source gives a default style. The copy is entered in s_Styles by itself, so it keeps
    // its images and font even after the source is destroyed.
    BindInternalCall(STYLE "::Internal_Copy", [](ScriptingObjectPtr, Held<GUIStyle> other)
                     { return s_Styles.Add(other ? new GUIStyle(*other.native) : new GUIStyle); });
    BindInternalCall(STYLE "::Internal_Destroy",
                     [](GUIStyle* style)
                     {
                         // Must precede the delete: s_Styles reads the fonts and backgrounds out
                         // of its styles, and would otherwise read freed memory.
                         s_Styles.Remove(style);
                         delete style;
                     });
    BindInternalCall<&GetStyleState>(STYLE "::GetStyleStatePtr");
    BindInternalCall<&AssignPart<&GetStyleState, GUIStyleState>>(STYLE "::AssignStyleState");
    BindInternalCall<&GetRectOffset>(STYLE "::GetRectOffsetPtr");
    BindInternalCall<&AssignPart<&GetRectOffset, RectOffset>>(STYLE "::AssignRectOffset");
}

// --- Fields ---

template <auto kField>
static void BindField(const char* property)
{
    using Value = std::remove_reference_t<decltype(std::declval<GUIStyle>().*kField)>;
    // Value is the field's exact type, so nothing is narrowed on the way. ScriptArgument makes the
    // setter take a class such as a vector by reference and a number or enum by value.
    BindProperty<[](StyleReceiver self) { return Value((*self).*kField); },
                 [](StyleReceiver self, ScriptArgument<Value> value) { (*self).*kField = value; }>(STYLE, property);
}

static void BindFieldCalls()
{
    BindField<&GUIStyle::m_Name>("rawName");
    // Written out by hand because the field holds an instance ID while scripts deal in Font
    // objects; BindField would expose the field as it is.
    BindProperty<[](StyleReceiver self) { return PPtr<Font>(self->m_Font.instanceID); },
                 [](StyleReceiver self, PPtr<Font> font) { self->m_Font.instanceID = font.GetInstanceID(); }>(STYLE,
                                                                                                              "font");
    BindField<&GUIStyle::m_ImagePosition>("imagePosition");
    BindField<&GUIStyle::m_Alignment>("alignment");
    BindField<&GUIStyle::m_WordWrap>("wordWrap");
    BindField<&GUIStyle::m_TextClipping>("clipping");
    BindField<&GUIStyle::m_ContentOffset>("contentOffset");
    BindField<&GUIStyle::m_FixedWidth>("fixedWidth");
    BindField<&GUIStyle::m_FixedHeight>("fixedHeight");
    BindField<&GUIStyle::m_StretchWidth>("stretchWidth");
    BindField<&GUIStyle::m_StretchHeight>("stretchHeight");
    BindField<&GUIStyle::m_FontSize>("fontSize");
    BindField<&GUIStyle::m_FontStyle>("fontStyle");
    BindField<&GUIStyle::m_RichText>("richText");
    BindField<&GUIStyle::m_ClipOffset>("clipOffset");
    // A second name for the same field as the line above, so a write through either is seen
    // through both.
    BindField<&GUIStyle::m_ClipOffset>("Internal_clipOffset");
}

// --- Drawing and measuring ---

static void DrawWithTextSelection(StyleReceiver self, const Rectf& position, ScriptingObjectPtr content, bool isHover,
                                  bool isActive, bool isOn, bool hasKeyboardFocus, bool drawSelectionAsComposition,
                                  int32_t first, int32_t last, const ColorRGBAf& cursorColor,
                                  const ColorRGBAf& selectionColor)
{
    // The arguments are regrouped here: drawSelectionAsComposition comes before the indices in the
    // script's call but last in the selection's braces. The four flags must keep the order hover,
    // active, on, focus. They are all bool, so a swap would compile without a warning.
    GUIStyleDrawing(*self, GetGUIState())
        .DrawWithTextSelection(position, GUIContent::FromScript(content), {isHover, isActive, isOn, hasKeyboardFocus},
                               {first, last, cursorColor, selectionColor, drawSelectionAsComposition});
}

static void BindDrawingCalls()
{
    BindInternalCall(STYLE "::Internal_Draw_Injected",
                     [](StyleReceiver self, const Rectf& position, ScriptingObjectPtr content, bool isHover,
                        bool isActive, bool isOn, bool hasKeyboardFocus)
                     {
                         // GetGUIState is asked on each call, so the drawing goes to the state
                         // that is current then and not to the one at binding time.
                         GUIStyleDrawing(*self, GetGUIState())
                             .Draw(position, GUIContent::FromScript(content),
                                   {isHover, isActive, isOn, hasKeyboardFocus});
                     });
    BindInternalCall(
        STYLE "::Internal_Draw2_Injected",
        [](StyleReceiver self, const Rectf& position, ScriptingObjectPtr content, int32_t controlID, bool isOn)
        {
            // Passes a control ID where Internal_Draw passes ready flags for hover, active and
            // focus; only isOn still comes from the script.
            GUIStyleDrawing(*self, GetGUIState())
                .DrawWithControlID(position, GUIContent::FromScript(content), controlID, isOn);
        });
    BindInternalCall(
        STYLE "::Internal_DrawCursor_Injected", [](StyleReceiver self, const Rectf& position,
                                                   ScriptingObjectPtr content, int32_t index, const ColorRGBAf& color)
        { GUIStyleDrawing(*self, GetGUIState()).DrawCursor(position, GUIContent::FromScript(content), index, color); });
    BindInternalCall<&DrawWithTextSelection>(STYLE "::Internal_DrawWithTextSelection_Injected");

    // Tooltips
    BindInternalCall(STYLE "::SetMouseTooltip_Injected",
                     [](core::string_ref tooltip, const Rectf&) { GetGUIState().mouseTooltip.emplace(tooltip); });
    // Answers false for whatever text is asked about, even after SetMouseTooltip has stored one.
    BindInternalCall(STYLE "::IsTooltipActive", [](core::string_ref) { return false; });

    // The time is kept by the GUI manager per display, hence the index of the display whose GUI
    // runs now.
    BindInternalCall(STYLE "::Internal_GetCursorFlashOffset",
                     [] { return GetGUIManager().GetCursorFlashStart(GetCurrentGUIDisplayIndex()); });
    BindInternalCall(STYLE "::SetDefaultFont", [](PPtr<Font> font) { SetDefaultGUIFont(font.GetInstanceID()); });
}

static void BindMeasuringCalls()
{
    using Content = ScriptingObjectPtr;
    // Takes a plain pointer instead of a StyleReceiver so that a null style can be answered with a
    // height of 0.
    BindInternalCall(STYLE "::Internal_GetLineHeight",
                     [](const GUIStyle* style) { return style ? GetLineHeight(*style) : 0.0F; });
    BindInternalCall(STYLE "::Internal_GetCursorPixelPosition_Injected",
                     [](StyleReceiver self, const Rectf& position, Content content, int32_t index)
                     { return GetCursorPixelPosition(*self, position, GUIContent::FromScript(content), index); });
    // The reverse of the call above: it takes a point and gives an index in the text, for the same
    // style, rectangle and content.
    BindInternalCall(STYLE "::Internal_GetCursorStringIndex_Injected",
                     [](StyleReceiver self, const Rectf& position, Content content, const Vector2f& point)
                     { return GetCursorStringIndex(*self, position, GUIContent::FromScript(content), point); });
    BindInternalCall(
        STYLE "::Internal_GetSelectedRenderedText_Injected",
        [](StyleReceiver self, const Rectf& position, Content content, int32_t first, int32_t second)
        { return GetSelectedRenderedText(*self, position, GUIContent::FromScript(content), first, second); });
    BindInternalCall(STYLE "::Internal_GetHyperlinksRect_Injected",
                     [](StyleReceiver self, const Rectf& position, Content content)
                     { return GetHyperlinkRects(*self, position, GUIContent::FromScript(content)); });
    // The text is measured as UTF-16, in which a character beyond U+FFFF takes two units.
    BindInternalCall(STYLE "::Internal_GetNumCharactersThatFitWithinWidth",
                     [](StyleReceiver self, core::string_ref text, float width)
                     { return GetNumCharactersThatFitWithinWidth(*self, UTF16String(text), width); });
    BindInternalCall(STYLE "::Internal_CalcSize_Injected", [](StyleReceiver self, Content content)
                     { return CalcSize(*self, GUIContent::FromScript(content)); });
    // Uses the overload of CalcSize with a third argument, the upper limit that the script gives
    // for width and height.
    BindInternalCall(STYLE "::Internal_CalcSizeWithConstraints_Injected",
                     [](StyleReceiver self, Content content, const Vector2f& most)
                     { return CalcSize(*self, GUIContent::FromScript(content), most); });
    BindInternalCall(STYLE "::Internal_CalcHeight", [](StyleReceiver self, Content content, float width)
                     { return CalcHeight(*self, GUIContent::FromScript(content), width); });
    BindInternalCall(STYLE "::Internal_CalcMinMaxWidth_Injected", [](StyleReceiver self, Content content)
                     { return CalcMinMaxWidth(*self, GUIContent::FromScript(content)); });
}

// The entry point that IMGUICalls.h declares; nothing above is visible to scripts until it has
// run.
void BindGUIStyleCalls()
{
    BindRecordCalls();
    BindFieldCalls();
    BindDrawingCalls();
    BindMeasuringCalls();
}
