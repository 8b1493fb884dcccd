/*
 * Draws a control in layers: background, then selection or composition underline for text fields,
 * then text and image. A GUILook is first turned into one of the style's states, which supplies
 * background and text colour; GUIContentLayout then places image and text in the padded rectangle.
 * The clip rectangle is shared state of the GUI's shaders: it is set before drawing and put back
 * to the visible rectangle afterwards. Sizes and cursor places come from the same cached texts
 * that are drawn, so that they agree with what is seen.
 */
#include "Modules/IMGUI/Styles/GUIStyleDrawing.h"

#include "Modules/IMGUI/GUIClipRect.h"
#include "Modules/IMGUI/GUIState.h"
#include "Modules/IMGUI/Styles/GUIMaterials.h"
#include "Modules/IMGUI/Styles/GUIStyleText.h"
#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/Font.h"
#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <cmath>

// Rectangles that do not meet give a size of zero, not a negative one: x from 0 to 10 and from 20
// to 30 gives x 20 and width 0. DrawContent relies on this when it tests for an empty clip.
static Rectf Intersect(const Rectf& a, const Rectf& b)
{
    const Vector2f begin = Max(a.GetPosition(), b.GetPosition());
    const Vector2f end = Min(Vector2f(a.GetRight(), a.GetBottom()), Vector2f(b.GetRight(), b.GetBottom()));
    return Rectf(begin.x, begin.y, std::max(end.x - begin.x, 0.0F), std::max(end.y - begin.y, 0.0F));
}

static Rectf Move(const Rectf& rect, const Vector2f& offset)
{
    return Rectf(rect.x + offset.x, rect.y + offset.y, rect.width, rect.height);
}

/// Limits drawing to a rectangle. When it ends, the whole GUI can be drawn on again.
class ScopedGUIClipRect
{
public:
    ScopedGUIClipRect(const GUIState& state, const Rectf& rect) : m_State(state) { SetGUIClipRect(rect); }
    ScopedGUIClipRect(const ScopedGUIClipRect&) = delete;
    // Sets the visible rectangle, not the clip that was there before, so these scopes must not be
    // nested.
    ~ScopedGUIClipRect() { SetGUIClipRect(m_State.clip.GetVisibleRect()); }

private:
    const GUIState& m_State;
};

// Stretches a white texture over the rectangle, so the colour alone decides what is seen.
static void DrawPlain(const Rectf& rect, const ColorRGBAf& color)
{
    DrawGUITexture({.rect = rect,
                    .texture = GetBuiltinWhiteTexture(),
                    .color = ColorRGBA32(color),
                    .material = GetGUIMaterial(kGUIBlendMaterial)});
}

/// Materials without a shader would leave the GUI's texture drawing to its own one, which has other colours.
static void DrawImage(const GUITexture& image)
{
    if (image.material)
        DrawGUITexture(image);
}

// --- States ---

static Texture* GetBackground(const GUIStyleState& state)
{
    return PPtr<Texture>(state.m_Background.instanceID);
}

// Active goes before focused, and focused before hover. A state without a background is passed
// over: a pressed control whose style has no active background may still show the focused or hover
// one. In a disabled GUI the choice stays with normal.
const GUIStyleState& GUIStyleDrawing::ChooseState(const GUILook& look) const
{
    const GUIStyle& s = m_Style;
    const GUIStyleState& normal = look.isOn ? s.m_OnNormal : s.m_Normal;
    const GUIStyleState& hover = look.isOn ? s.m_OnHover : s.m_Hover;
    const GUIStyleState& active = look.isOn ? s.m_OnActive : s.m_Active;
    const GUIStyleState& focused = look.isOn ? s.m_OnFocused : s.m_Focused;

    const GUIStyleState* chosen = &normal;
    if (m_State.enabled)
    {
        // Being active is not enough. While the mouse is held but has left the control, it is not
        // drawn as pressed.
        if (look.isHover && look.isActive && GetBackground(active))
            chosen = &active;
        else if (look.hasKeyboardFocus && GetBackground(focused))
            chosen = &focused;
        else if ((look.isHover || look.hasKeyboardFocus) && GetBackground(hover))
            chosen = &hover;
    }
    // This matters for controls that are on: if OnNormal has no background, Normal is used
    // instead, with its text colour too. The result may still lack a background, which
    // DrawBackground allows for.
    return GetBackground(*chosen) ? *chosen : s.m_Normal;
}

// --- Controls ---

Rectf GUIStyleDrawing::GetRect(const Rectf& position) const
{
    // Zero means that the style does not fix this side.
    return Rectf(position.x, position.y, m_Style.m_FixedWidth != 0.0F ? m_Style.m_FixedWidth : position.width,
                 m_Style.m_FixedHeight != 0.0F ? m_Style.m_FixedHeight : position.height);
}

void GUIStyleDrawing::Draw(const Rectf& position, const GUIContent& content, GUILook look) const
{
    look.isHover = look.isHover && GUIGlobalState::Get().allowsHover;
    // The background gets the rectangle as it is, the content gets it aligned to device pixels.
    const Rectf sized = GetRect(position), rect = GUIMoveRectToDevicePixel(sized);
    const GUIStyleState& state = ChooseState(look);
    DrawBackground(sized, state);
    DrawContent(rect, content, state);
}

void GUIStyleDrawing::DrawWithControlID(const Rectf& position, const GUIContent& content, int32_t controlID,
                                        bool isOn) const
{
    // The hot control is the one that holds the mouse; 0 means that none does. While another
    // control holds it, this one does not show hover.
    const int32_t hotControl = GUIGlobalState::Get().hotControl;
    const bool isInside = position.Contains(m_State.event->mousePosition.x, m_State.event->mousePosition.y);
    // A control may be scrolled partly out of its clip, so being inside its rectangle does not
    // suffice for the mouse to be on it.
    const bool isMouseHere = isInside && m_State.clip.IsMouseInside();
    const GUILook look = {.isHover = isMouseHere && (hotControl == 0 || hotControl == controlID),
                          .isActive = m_State.enabled && isInside && hotControl == controlID,
                          .isOn = isOn,
                          .hasKeyboardFocus =
                              m_State.keyboardControl == controlID && m_State.enabled && m_State.hasKeyboardFocus};
    // Gathered over the controls of a repaint: one under the mouse sets it, and the others leave
    // it set.
    m_State.mouseUsed = m_State.mouseUsed || isMouseHere;
    Draw(position, content, look);

    // Leaves alone what earlier controls have put into the tooltips.
    if (content.tooltip.GetLength() == 0)
        return;
    // The control that holds the mouse keeps its tooltip even after the mouse has left it. The
    // tooltip for the keyboard is kept apart, so both may be set at once.
    if (hotControl == controlID || isMouseHere)
        m_State.mouseTooltip.emplace(content.tooltip);
    if (look.hasKeyboardFocus)
        m_State.tooltip.emplace(content.tooltip);
}

void GUIStyleDrawing::DrawBackground(const Rectf& rect, const GUIStyleState& look) const
{
    // The clip is the whole visible rectangle, not the control's own, because the overflow below
    // draws outside the control.
    SetGUIClipRect(m_State.clip.GetVisibleRect());
    const Texture* background = GetBackground(look);
    if (!background)
        return;
    // The overflow pushes the edges outwards. With x 10, width 100, left 2 and right 3, the
    // background starts at 8 and is 105 wide.
    const RectOffset& border = m_Style.m_Border;
    const RectOffset& overflow = m_Style.m_Overflow;
    DrawImage({.rect = Rectf(rect.x - float(overflow.m_Left), rect.y - float(overflow.m_Top),
                             rect.width + float(overflow.m_Left + overflow.m_Right),
                             rect.height + float(overflow.m_Top + overflow.m_Bottom)),
               .texture = background,
               .borders = {border.m_Left, border.m_Right, border.m_Top, border.m_Bottom},
               .color = ColorRGBA32(m_State.GetBackgroundTint()),
               .material = GetGUIMaterial(kGUIBlendMaterial)});
}

// --- Image and text ---

GUIContentLayout::GUIContentLayout(const GUIStyle& style, const Rectf& rect, Vector2f imageSize,
                                   const Vector2f& textSize)
{
    // Callers pass a zero size when there is no image. The check also keeps fitImage from dividing
    // by a zero width.
    const bool hasImage = imageSize.x > 0.0F;
    const auto round = [](float value) { return std::floor(value + 0.5F); };
    const auto fitImage = [&](float width, float height)
    {
        if (!hasImage)
            return;
        // An image is never enlarged, and negative room counts as none. An image of 64 by 32 in a
        // room of 32 by 32 gets the scale 0.5 and becomes 32 by 16.
        const float scale = std::max(std::min({width / imageSize.x, height / imageSize.y, 1.0F}), 0.0F);
        imageSize = Vector2f(round(imageSize.x * scale), round(imageSize.y * scale));
    };
    switch (style.m_ImagePosition)
    {
    case kImageLeft:
        // The text takes its width first and the image gets the rest. If nothing is left, the
        // image shrinks to zero and is not shown.
        fitImage(rect.width - textSize.x, rect.height);
        size = Vector2f(imageSize.x + textSize.x, std::max(textSize.y, imageSize.y));
        break;
    case kImageAbove:
        fitImage(rect.width, rect.height - textSize.y);
        size = Vector2f(std::max(textSize.x, imageSize.x), imageSize.y + textSize.y);
        break;
    case kImageOnly:
        fitImage(rect.width, rect.height);
        size = imageSize;
        break;
    case kTextOnly:
        size = textSize;
        break;
    default:
        // With an unknown image position the size and both rectangles stay zero, so nothing is
        // drawn.
        return;
    }

    // The nine alignments run row by row: the remainder by 3 is the column, the quotient the row,
    // and anything out of range counts as upper left. Alignment 5 is column 2 and row 1, which
    // gives the factors 1 and 0.5: right, middle. Content 40 wide in a rectangle 100 wide then
    // moves by 60.
    const int32_t alignment = style.m_Alignment >= 0 && style.m_Alignment <= 8 ? style.m_Alignment : 0;
    const float x = float(alignment % 3) / 2.0F * (rect.width - size.x) + rect.x + style.m_ContentOffset.x;
    const float y = float(alignment / 3) / 2.0F * (rect.height - size.y) + rect.y + style.m_ContentOffset.y;
    const bool showsImage = imageSize.x > 0.0F && style.m_ImagePosition != kTextOnly;
    const bool showsText = textSize.x > 0.0F && style.m_ImagePosition != kImageOnly;
    if (style.m_ImagePosition == kImageLeft)
    {
        constexpr float kGap = 1.0F;
        // Image and text are each centred on the height of the taller one: an image 16 high beside
        // a text 20 high starts 2 lower.
        if (showsImage)
            image = Rectf(x, y + (size.y - imageSize.y) * 0.5F, imageSize.x, imageSize.y);
        if (showsText)
            text = Rectf(showsImage ? x + imageSize.x + kGap : x, y + (size.y - textSize.y) * 0.5F, textSize.x,
                         textSize.y);
        return;
    }
    // The image's x is rounded here because DrawContent draws this rectangle as it is, while it
    // aligns the text's rectangle itself.
    if (showsImage)
        image = Rectf(round(x + (size.x - imageSize.x) * 0.5F), y, imageSize.x, imageSize.y);
    if (showsText)
        text = Rectf(x + (size.x - textSize.x) * 0.5F, style.m_ImagePosition == kImageAbove ? y + imageSize.y : y,
                     textSize.x, textSize.y);
}

void DrawGUIText(const Rectf& rect, CachedText& text)
{
    static const FastPropertyName s_Color("_Color"), s_MainTex("_MainTex");
    Material* material = GetGUIMaterial(kGUITextMaterial);
    if (!material)
        return;
    // The material is shared by the GUI's texts, so colour and font texture are set for each one.
    // White leaves the text's own colour, which was part of its request, as it is.
    material->SetColor(s_Color, ColorRGBAf(1.0F, 1.0F, 1.0F, 1.0F));
    if (const Font* font = text.GetFont())
        material->SetTexture(s_MainTex, font->GetTexture());

    GfxDevice& device = *GetGfxDevice();
    // The translation below replaces the view matrix instead of adding to it, so both matrices are
    // kept and put back for whatever is drawn next.
    const Matrix4x4f view = device.GetViewMatrix();
    const Matrix4x4f world = device.GetWorldMatrix();
    const Vector2f place = GUIAlignToDevicePixel(text.GetOffset(rect));
    Matrix4x4f toPlace;
    toPlace.SetTranslate(Vector3f(place.x, place.y, 0.0F));
    device.SetViewMatrix(toPlace);
    // A pass that cannot be set is skipped, as there are no channels to draw it with.
    for (int32_t pass = 0; pass < material->GetPassCount(); ++pass)
        if (const uint32_t channels = material->SetPass(pass); channels != Material::kCannotBeSet)
            text.Draw(device, channels, uint32_t(pass));
    device.SetViewMatrix(view);
    device.SetWorldMatrix(world);
}

void GUIStyleDrawing::DrawContent(const Rectf& rect, const GUIContent& content, const GUIStyleState& look) const
{
    CachedText* text = nullptr;
    // The text stays null for empty content, for image-only styles and when no font is found. The
    // layout then gets a zero size for it.
    if (m_Style.m_ImagePosition != kImageOnly && content.text.GetLength() != 0)
        text = GetTextForDraw(m_Style, rect, content, ColorRGBA32(m_State.GetContentTint(look.m_TextColor)));
    const Texture* image = m_Style.m_ImagePosition != kTextOnly ? GetImage(content) : nullptr;
    const Rectf inner = GUIMoveRectToDevicePixel(GetPaddedRect(m_Style, rect));
    const GUIContentLayout layout(m_Style, inner, image ? GetImageSize(content) : Vector2f::kZero,
                                  text ? text->GetBounds().GetSize() : Vector2f::kZero);

    const Rectf& visible = m_State.clip.GetVisibleRect();
    Rectf clip = visible;
    // Content that fits is not clipped to its rectangle even if the style asks for clipping.
    if (m_Style.m_TextClipping != 0 && (layout.size.x > inner.width || layout.size.y > inner.height))
    {
        clip = Intersect(Move(inner, m_Style.m_ContentOffset + m_Style.m_ClipOffset), visible);
        // Nothing could be seen. No clip has been set yet, so there is none to put back.
        if (clip.width == 0.0F || clip.height == 0.0F)
            return;
        // At a fractional scale the clip is shifted and widened by half of it. At 1.5 the left
        // edge moves by 0.75 and the right one by 1.5, but not beyond the visible rectangle. Whole
        // scales such as 1 or 2 skip this.
        const float pixels = m_State.pixelsPerPoint;
        if (pixels != std::floor(pixels))
            clip = Intersect(Rectf(clip.x + pixels / 2.0F, clip.y + pixels / 2.0F, clip.width + pixels / 2.0F,
                                   clip.height + pixels / 2.0F),
                             visible);
    }
    const ScopedGUIClipRect scope(m_State, clip);
    if (text && layout.text.width != 0.0F)
        DrawGUIText(GUIMoveRectToDevicePixel(layout.text), *text);
    // The tint is applied to white, so the GUI's content colour reaches the image but the style's
    // text colour does not.
    if (image && layout.image.width != 0.0F)
        DrawImage({.rect = layout.image,
                   .texture = image,
                   .color = ColorRGBA32(m_State.GetContentTint(ColorRGBAf(1.0F, 1.0F, 1.0F, 1.0F))),
                   .material = GetGUIMaterial(kGUIBlendMaterial)});
}

// --- Text fields ---

void GUIStyleDrawing::DrawWithTextSelection(const Rectf& position, const GUIContent& content, const GUILook& look,
                                            const Selection& selection) const
{
    const Rectf sized = GetRect(position), rect = GUIMoveRectToDevicePixel(sized);
    const GUIStyleState& state = ChooseState(look);
    // The order matters: the selection covers the background, and the text must come last to stay
    // readable on the selection's colour.
    DrawBackground(sized, state);
    if (look.hasKeyboardFocus && m_State.enabled)
    {
        Selection shown = selection;
        // The underline stands in for the coloured selection. Making first equal to last leaves
        // DrawTextSelection with just the cursor to draw.
        if (selection.isComposition)
        {
            DrawCompositionUnderline(rect, content, selection, state);
            shown.first = shown.last;
        }
        DrawTextSelection(rect, content, shown);
    }
    DrawContent(rect, content, state);
}

void GUIStyleDrawing::DrawTextSelection(const Rectf& rect, const GUIContent& content, const Selection& selection) const
{
    const Rectf& visible = m_State.clip.GetVisibleRect();
    Rectf inner = GetPaddedRect(m_Style, rect);
    if (m_Style.m_TextClipping != 0)
        inner = Intersect(Move(inner, m_Style.m_ContentOffset + m_Style.m_ClipOffset), visible);
    const ScopedGUIClipRect scope(m_State, m_Style.m_TextClipping != 0 ? inner : visible);

    // GetCursorPixelPosition adds the clip offset, which is taken off again here. The content
    // offset stays in, as it does for the drawn text.
    const auto getPlace = [&](int32_t index)
    { return GetCursorPixelPosition(m_Style, rect, content, index) - m_Style.m_ClipOffset; };
    const float lineHeight = GetLineHeight(m_Style);
    if (selection.first == selection.last)
    {
        Vector2f place = getPlace(selection.first);
        // Behind the last character the cursor could fall just outside the control. If the right
        // edge is at 100, a cursor at 100 is drawn at 99.
        if (selection.first == int32_t(content.text.GetLength()) && place.x >= rect.GetRight())
            place.x -= 1.0F;
        DrawPlain(Rectf(place.x, place.y, 1.0F, lineHeight), selection.cursorColor * m_State.color);
        return;
    }
    const ColorRGBAf color = selection.selectionColor * m_State.color;
    // The cursor may stand before the other end, as when selecting backwards, so the two are put
    // in order.
    const Vector2f begin = getPlace(std::min(selection.first, selection.last));
    const Vector2f end = getPlace(std::max(selection.first, selection.last));
    if (begin.y == end.y)
    {
        DrawPlain(Rectf(begin.x, begin.y, end.x - begin.x + 1.0F, lineHeight), color);
        return;
    }
    DrawPlain(Rectf(begin.x, begin.y, inner.GetRight() - begin.x, lineHeight), color);
    DrawPlain(Rectf(inner.x, begin.y + lineHeight, inner.width, end.y - begin.y - lineHeight), color);
    // A selection that ends at the start of a line covers nothing there, and the extra unit of
    // width would show as a stray stroke.
    if (end.x != inner.x)
        DrawPlain(Rectf(inner.x, end.y, end.x - inner.x + 1.0F, lineHeight), color);
}

void GUIStyleDrawing::DrawCompositionUnderline(const Rectf& rect, const GUIContent& content, const Selection& selection,
                                               const GUIStyleState& look) const
{
    constexpr float kTolerance = 0.01F; // of what counts as one line
    const Rectf& visible = m_State.clip.GetVisibleRect();
    Rectf inner = GetPaddedRect(m_Style, rect);
    if (m_Style.m_TextClipping != 0)
        inner = Move(Intersect(inner, visible), m_Style.m_ContentOffset + m_Style.m_ClipOffset);
    const ScopedGUIClipRect scope(m_State, m_Style.m_TextClipping != 0 ? inner : visible);

    const auto getPlace = [&](int32_t index)
    { return GetCursorPixelPosition(m_Style, rect, content, index) - m_Style.m_ClipOffset; };
    // The underline has the text's colour, tinted by the GUI's colours.
    const ColorRGBAf color = look.m_TextColor * m_State.color * m_State.contentColor;
    const float lineHeight = GetLineHeight(m_Style);
    // The line is 3% of the line height, but at least 1, and its lower edge lies at 95%. At a
    // height of 20 it is 1 thick and starts 18 below the top.
    const float thickness = std::max(lineHeight * 0.03F, 1.0F);
    const float below = lineHeight * 0.95F - thickness;
    Vector2f place = getPlace(std::min(selection.first, selection.last));
    const Vector2f end = getPlace(std::max(selection.first, selection.last));
    // One full underline for each line before the last. The step is at least 1, since the line
    // height is 0 without a font and the loop would not end. The tolerance keeps rounding errors
    // from adding a line.
    for (const float step = std::max(std::ceil(lineHeight), 1.0F); place.y < end.y - kTolerance; place.y += step)
    {
        DrawPlain(Rectf(place.x, place.y + below, inner.GetRight() - place.x + 1.0F, thickness), color);
        // Lines after the first start at the left edge of the padded rectangle.
        place.x = inner.x;
    }
    // The last line, or the sole one, in which case it still starts at the first character.
    DrawPlain(Rectf(place.x, place.y + below, end.x - place.x + 1.0F, thickness), color);
}

void GUIStyleDrawing::DrawCursor(const Rectf& position, const GUIContent& content, int32_t index,
                                 const ColorRGBAf& color) const
{
    if (!m_State.enabled)
        return;
    // Sets no clip of its own, so the cursor is drawn within the clip that is in force.
    const Vector2f place = GetCursorPixelPosition(m_Style, position, content, index) - m_Style.m_ClipOffset;
    DrawPlain(Rectf(place.x, place.y, 1.0F, GetLineHeight(m_Style)), color * m_State.color);
}
