/*
 * Measures the content of styles and answers questions about its text, such as where a character
 * stands or which one is at a point. A style's font and size and the content become a TextRequest,
 * for which the text rendering module returns a cached text; drawing and queries both go through
 * GetTextForDraw, so they see the same layout. The size functions add image and padding to the
 * text's bounds and let the style's fixed sizes take precedence. Without a font or the module
 * there is no text, and the queries answer with zero or nothing.
 */
#include "Modules/IMGUI/Styles/GUIStyleText.h"

#include "Modules/IMGUI/GUIState.h"
#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/FontImpl.h"
#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>

static constexpr uint32_t kKeepFrames = 5;

// --- Fonts ---

static PPtr<Font> s_DefaultFont;

void SetDefaultGUIFont(int32_t instanceID)
{
    s_DefaultFont = PPtr<Font>(instanceID);
}

// Tries the style's own font, then the default one, then the built-in one. The result can still be
// null, and callers have to check it.
Font* GetFontOfStyle(const GUIStyle& style)
{
    if (Font* font = PPtr<Font>(style.m_Font.instanceID))
        return font;
    if (Font* font = s_DefaultFont)
        return font;
    Font* font = GetBuiltinFont();
    if (!font)
        LogMessage("Couldn't load default font or font material!");
    return font;
}

static int32_t GetFontSize(const GUIStyle& style, const Font& font)
{
    // Zero or less means that the font's own size is used.
    return style.m_FontSize > 0 ? style.m_FontSize : font.GetFontSize();
}

// --- Texts ---

Texture* GetImage(const GUIContent& content)
{
    return PPtr<Texture>(content.imageInstanceID);
}

Vector2f GetImageSize(const GUIContent& content)
{
    const Texture* image = GetImage(content);
    // No image gives a zero size, which the layout code reads as nothing to show.
    return image ? Vector2f(float(image->GetDataWidth()), float(image->GetDataHeight())) : Vector2f::kZero;
}

Rectf GetPaddedRect(const GUIStyle& style, const Rectf& rect)
{
    const RectOffset& padding = style.m_Padding;
    // The size is not limited: a width of 10 with a padding of 8 on both sides gives -6. Callers
    // must cope with negative sizes.
    return Rectf(rect.x + float(padding.m_Left), rect.y + float(padding.m_Top),
                 rect.width - float(padding.m_Left + padding.m_Right),
                 rect.height - float(padding.m_Top + padding.m_Bottom));
}

// Leaves the width and the pixel density to the caller, as they depend on where the text is shown.
static TextRequest MakeRequest(const GUIStyle& style, const GUIContent& content, Font& font, const ColorRGBA32& color)
{
    return {.text = content.text.GetText(),
            .length = content.text.GetLength(),
            .font = &font,
            .anchor = style.m_Alignment,
            .richText = style.m_RichText,
            .snapToPixels = true,
            .color = color,
            .fontSize = GetFontSize(style, font),
            .fontStyle = style.m_FontStyle,
            .keepFrames = kKeepFrames,
            .tabSize = 16.0F};
}

/// How wide the text may be beside the image. An image that is too large shrinks.
static float GetWrapWidth(const GUIStyle& style, const GUIContent& content, const Rectf& rect)
{
    float width = rect.width;
    const Vector2f image = style.m_ImagePosition == kImageLeft ? GetImageSize(content) : Vector2f::kZero;
    // Without a width and a height the divisions below would fail. Image positions other than left
    // leave the text the full width.
    if (image.x > 0.0F && image.y > 0.0F)
    {
        // For a rectangle of 100 by 32 and an image of 64 by 64 the scale is 0.5. The image takes
        // 32, which leaves 68 for the text.
        const float scale = std::clamp(std::min(rect.width / image.x, rect.height / image.y), 0.0F, 1.0F);
        width -= std::floor(scale * image.x + 0.5F);
    }
    return std::ceil(width);
}

CachedText* GetTextForDraw(const GUIStyle& style, const Rectf& rect, const GUIContent& content,
                           const ColorRGBA32& color)
{
    Font* font = GetFontOfStyle(style);
    TextRenderingModuleInterface* module = GetTextRenderingModuleInterface();
    if (!font || !module || (style.m_WordWrap && style.m_ImagePosition == kImageOnly))
        return nullptr;
    TextRequest request = MakeRequest(style, content, *font, color);
    // Without word wrap the rectangle does not enter the request, so controls of different sizes
    // can ask for the same text.
    if (style.m_WordWrap)
    {
        constexpr float kSteps = 128.0F; // rectangles that are all but equal share a text
        Rectf inner = GUIMoveRectToDevicePixel(GetPaddedRect(style, rect));
        inner.width = std::ceil(inner.width * kSteps) / kSteps;
        request.width = GetWrapWidth(style, content, inner);
    }
    const GUIState& state = GetGUIState();
    // Glyphs are wanted at the size they have on the screen: with 2 pixels per point and a clip
    // scaled by 1.5, the density is 3.
    request.pixelDensity = state.pixelsPerPoint * state.clip.GetScale();
    return module->GetCachedText(request);
}

CachedText* GetTextForQuery(const GUIStyle& style, const Rectf& rect, const GUIContent& content)
{
    // The colour is part of the request. With the normal state's colour a query asks for the same
    // text as the drawing of a control in that state, given the same rectangle.
    return GetTextForDraw(style, rect, content, ColorRGBA32(GetGUIState().GetContentTint(style.m_Normal.m_TextColor)));
}

float GetLineHeight(const GUIStyle& style)
{
    const Font* font = GetFontOfStyle(style);
    // The font's line spacing is scaled to the size in which the style shows it. Without a font
    // the result is 0, so loops that step by it need a lower limit.
    return font ? font->GetImpl().ScaleToSize(font->GetLineSpacing(), GetFontSize(style, *font)) : 0.0F;
}

// The result includes the content offset and the clip offset. Callers that want the place where
// the text is drawn take the clip offset off again.
Vector2f GetCursorPixelPosition(const GUIStyle& style, const Rectf& rect, const GUIContent& content, int32_t index)
{
    const CachedText* text = GetTextForQuery(style, rect, content);
    return text
               ? text->GetCursorPosition(GetPaddedRect(style, rect), index) + style.m_ContentOffset + style.m_ClipOffset
               : Vector2f::kZero;
}

int32_t GetCursorStringIndex(const GUIStyle& style, const Rectf& rect, const GUIContent& content, const Vector2f& point)
{
    // The reverse of GetCursorPixelPosition: both offsets are taken off the point before the text
    // is asked.
    const CachedText* text = GetTextForQuery(style, rect, content);
    return text ? text->GetCursorIndex(GetPaddedRect(style, rect), point - style.m_ContentOffset - style.m_ClipOffset)
                : 0;
}

core::string GetSelectedRenderedText(const GUIStyle& style, const Rectf& rect, const GUIContent& content, int32_t first,
                                     int32_t second)
{
    const CachedText* text = GetTextForQuery(style, rect, content);
    return text ? text->GetVisibleText(first, second) : core::string();
}

dynamic_array<Rectf> GetHyperlinkRects(const GUIStyle& style, const Rectf& rect, const GUIContent& content)
{
    const CachedText* text = GetTextForQuery(style, rect, content);
    return text ? text->GetLinkRects(rect) : dynamic_array<Rectf>();
}

int32_t GetNumCharactersThatFitWithinWidth(const GUIStyle& style, const UTF16String& text, float width)
{
    TextRenderingModuleInterface* module = GetTextRenderingModuleInterface();
    // The font is not looked up without the module, so the one check below covers both.
    Font* font = module ? GetFontOfStyle(style) : nullptr;
    if (!font)
        return 0;
    // The width is that of the whole control, hence the padding is taken off first. Image and word
    // wrap play no part.
    return module->GetCharacterIndexAtWidth(*font, text.GetText(), text.GetLength(), GetFontSize(style, *font),
                                            style.m_FontStyle,
                                            width - float(style.m_Padding.m_Left + style.m_Padding.m_Right));
}

// --- Sizes ---

/// Keeps the proportions of the image.
static void FitImageLeft(Vector2f& image, const Vector2f& text, const Vector2f& most)
{
    // A limit of zero means no limit. With an image of 100 by 50, a text 40 wide and a limit of
    // 100 by 0, the image gets the remaining 60 and becomes 30 high.
    const bool isTooWide = most.x > 0.0F && text.x + image.x > most.x;
    const bool isTooHigh = most.y > 0.0F && image.y > most.y;
    // If both sides are too large, the one with the smaller ratio of limit to image decides.
    if (isTooWide && (!isTooHigh || most.x / image.x <= most.y / image.y))
        image = Vector2f(most.x - text.x, image.y * (most.x - text.x) / image.x);
    else if (isTooHigh)
        image = Vector2f(image.x * most.y / image.y, most.y);
}

static void FitImageAbove(Vector2f& image, const Vector2f& text, const Vector2f& most)
{
    // Here text and image share the height. With an image of 100 by 50, a text 20 high and a limit
    // of 0 by 40, the image gets the remaining 20 and becomes 40 wide.
    const bool isTooHigh = most.y > 0.0F && text.y + image.y > most.y;
    // Without a limit of the height, the text decides whether there is room.
    const bool isTooWide = most.x > 0.0F && (isTooHigh ? image.x : text.x) > most.x;
    if (isTooWide && (!isTooHigh || most.x / image.x <= most.y / image.y))
        image = Vector2f(most.x, image.y * most.x / image.x);
    else if (isTooHigh)
        image = Vector2f(image.x * (most.y - text.y) / image.y, most.y - text.y);
}

Vector2f CalcSize(const GUIStyle& style, const GUIContent& content, const Vector2f& constraints)
{
    // With both sides fixed the content does not matter, which saves laying out the text.
    if (style.m_FixedWidth != 0.0F && style.m_FixedHeight != 0.0F)
        return Vector2f(style.m_FixedWidth, style.m_FixedHeight);
    const bool hasText = content.text.GetLength() != 0;
    Vector2f text = Vector2f::kZero;
    if (hasText && style.m_ImagePosition != kImageOnly)
        if (const CachedText* cached = GetTextForQuery(style, Rectf(0.0F, 0.0F, 0.0F, 0.0F), content))
            text = cached->GetBounds().GetSize();
    Vector2f image = style.m_ImagePosition != kTextOnly ? GetImageSize(content) : Vector2f::kZero;

    Vector2f size = Vector2f::kZero;
    switch (style.m_ImagePosition)
    {
    case kImageLeft:
        // FitImageLeft divides by the width of the image.
        if (image.x > 0.0F)
            FitImageLeft(image, text, constraints);
        size = Vector2f(image.x + text.x, std::max(image.y, text.y));
        break;
    case kImageAbove:
        if (image.y > 0.0F)
            FitImageAbove(image, text, constraints);
        size = Vector2f(std::max(image.x, text.x), image.y + text.y);
        break;
    case kImageOnly:
        size = image;
        break;
    case kTextOnly:
        size = text;
        break;
    }
    // A control without text and image keeps the height of one line, so that an empty text field
    // does not collapse to its padding.
    if (style.m_ImagePosition != kImageOnly && !hasText && !GetImage(content))
        size.y = GetLineHeight(style);
    const RectOffset& padding = style.m_Padding;
    // A fixed side is taken as it is. Padding is added just to a side that was measured.
    return Vector2f(style.m_FixedWidth != 0.0F ? style.m_FixedWidth : size.x + float(padding.m_Left + padding.m_Right),
                    style.m_FixedHeight != 0.0F ? style.m_FixedHeight
                                                : size.y + float(padding.m_Top + padding.m_Bottom));
}

float CalcHeight(const GUIStyle& style, const GUIContent& content, float width)
{
    // The height of the measuring rectangle reaches the text through the wrap width alone, where
    // it limits an image on the left. A large value lets the width decide in ordinary cases.
    constexpr float kHighEnough = 1000.0F;
    if (style.m_FixedHeight != 0.0F)
        return style.m_FixedHeight;
    const float image = GetImageSize(content).y;
    const CachedText* cached = GetTextForQuery(style, Rectf(0.0F, 0.0F, width, kHighEnough), content);
    const float text = cached ? cached->GetBounds().height : 0.0F;
    float height = 0.0F;
    switch (style.m_ImagePosition)
    {
    case kImageLeft:
        height = std::max(image, text);
        break;
    case kImageAbove:
        height = image + text;
        break;
    case kImageOnly:
        height = image;
        break;
    case kTextOnly:
        height = text;
        break;
    }
    return height + float(style.m_Padding.m_Top + style.m_Padding.m_Bottom);
}

// Returns the least width in x and the greatest in y. A wrapping text 200 wide with a padding of 4
// on both sides gives 40 and 208; without wrapping both are 208.
Vector2f CalcMinMaxWidth(const GUIStyle& style, const GUIContent& content)
{
    constexpr float kLeastWrappedWidth = 32.0F;
    if (style.m_FixedWidth != 0.0F)
        return Vector2f(style.m_FixedWidth, style.m_FixedWidth);
    TextRenderingModuleInterface* module = GetTextRenderingModuleInterface();
    if (!module)
        return Vector2f::kZero;
    float text = 0.0F;
    if (Font* font = GetFontOfStyle(style))
    {
        TextRequest request = MakeRequest(style, content, *font, ColorRGBA32(255, 255, 255, 255));
        // No width is set in the request, so the text is measured without wrapping.
        request.pixelDensity = GetGUIState().pixelsPerPoint;
        text = module->GetCachedText(request)->GetBounds().width;
    }
    Vector2f widths(style.m_WordWrap ? std::min(text, kLeastWrappedWidth) : text, text);
    if (const Vector2f image = GetImageSize(content); GetImage(content))
    {
        // A fixed height scales the image, and its width follows. An image of 64 by 32 at a fixed
        // height of 16 counts as 32 wide.
        const float width =
            image.y > 0.0F && style.m_FixedHeight != 0.0F ? style.m_FixedHeight * image.x / image.y : image.x;
        // An image alone replaces the text's widths, one above the text competes with them, and
        // one to the left adds to them. For text-only styles the image is ignored.
        if (style.m_ImagePosition == kImageOnly)
            widths = Vector2f(width, width);
        else if (style.m_ImagePosition == kImageAbove)
            widths = Max(widths, Vector2f(width, width));
        else if (style.m_ImagePosition == kImageLeft)
            widths += Vector2f(width, width);
    }
    const auto padding = float(style.m_Padding.m_Left + style.m_Padding.m_Right);
    return widths + Vector2f(padding, padding);
}
