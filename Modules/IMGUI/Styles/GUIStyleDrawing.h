#pragma once

#include "Modules/IMGUI/GUIContent.h"
#include "Runtime/GUI/GUIStyle.h"
#include "Runtime/Math/Rectf.h"

class CachedText;
struct GUIState;

/// The state in which a control is drawn.
struct GUILook
{
    bool isHover = false;
    bool isActive = false;
    bool isOn = false;
    bool hasKeyboardFocus = false;
};

/// Draws controls in a style, during a repaint:
///
///     GUIStyleDrawing(style, GetGUIState()).Draw(rect, content, {.isHover = true});
///
/// Main thread only.
class GUIStyleDrawing
{
public:
    GUIStyleDrawing(const GUIStyle& style, GUIState& state) : m_Style(style), m_State(state) {}

    void Draw(const Rectf& position, const GUIContent& content, GUILook look) const;
    /// Draws the control as the mouse and the keyboard have it, and shows its tooltip.
    void DrawWithControlID(const Rectf& position, const GUIContent& content, int32_t controlID, bool isOn) const;

    // These are for text fields. Characters are counted in UTF-16 units.

    struct Selection
    {
        int32_t first;
        int32_t last; ///< where the cursor is. If it equals the first, nothing is selected.
        ColorRGBAf cursorColor;
        ColorRGBAf selectionColor;
        bool isComposition; ///< an input method is still composing the text: it is underlined instead of coloured
    };
    void DrawWithTextSelection(const Rectf& position, const GUIContent& content, const GUILook& look,
                               const Selection& selection) const;
    void DrawCursor(const Rectf& position, const GUIContent& content, int32_t index, const ColorRGBAf& color) const;

    /// Chooses the state of the style that is drawn. Except for the normal state, only those with a background are
    /// drawn.
    const GUIStyleState& ChooseState(const GUILook& look) const;

private:
    /// Returns the rectangle in the size that the style fixes, if any.
    Rectf GetRect(const Rectf& position) const;
    void DrawBackground(const Rectf& rect, const GUIStyleState& look) const;
    void DrawContent(const Rectf& rect, const GUIContent& content, const GUIStyleState& look) const;
    void DrawTextSelection(const Rectf& rect, const GUIContent& content, const Selection& selection) const;
    void DrawCompositionUnderline(const Rectf& rect, const GUIContent& content, const Selection& selection,
                                  const GUIStyleState& look) const;

    const GUIStyle& m_Style;
    GUIState& m_State;
};

/// Draws a text alone, in its rectangle, within the clip that is set.
void DrawGUIText(const Rectf& rect, CachedText& text);

/// The places of image and text in a rectangle. The image shrinks to fit.
struct GUIContentLayout
{
    GUIContentLayout(const GUIStyle& style, const Rectf& rect, Vector2f imageSize, const Vector2f& textSize);

    Vector2f size = {0.0F, 0.0F};           ///< that of image and text together
    Rectf image = {0.0F, 0.0F, 0.0F, 0.0F}; ///< empty if no image is shown
    Rectf text = {0.0F, 0.0F, 0.0F, 0.0F};
};
