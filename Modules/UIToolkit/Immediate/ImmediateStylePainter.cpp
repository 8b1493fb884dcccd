// For elements that draw at once, as the immediate-mode GUI does.

#include "Modules/IMGUI/GUIClipRect.h"
#include "Modules/IMGUI/GUIState.h"
#include "Modules/IMGUI/Styles/GUIMaterials.h"
#include "Modules/IMGUI/Styles/GUIStyleDrawing.h"
#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/Font.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"

#include <algorithm>

// Stands before each method name below, where the compiler joins the neighbouring string literals
// into one.
#define PAINTER "QuarnEngine.UIElements.ImmediateStylePainter"

namespace
{
/// Makes thin borders a pixel wide, so that they are seen. Those of width 0 stay.
Vector4f WidenToPixel(Vector4f widths)
{
    const float scale = GetGUIState().clip.GetScale();
    // At a scale of 0.5 a width of 1 would cover half a pixel, so it becomes 1 / 0.5 = 2. A width
    // of 3 covers 1.5 pixels and stays.
    for (float* width : {&widths.x, &widths.y, &widths.z, &widths.w})
        if (*width > 0.0F && *width * scale < 1.0F)
            *width = 1.0F / scale;
    return widths;
}

// Fills in what rectangles and textures have in common. The image comes by value, so the changes
// stay in here.
void Draw(GUITexture image, GUIMaterialKind material, const Vector4f& borderWidths)
{
    image.material = GetGUIMaterial(material);
    image.borderWidths = WidenToPixel(borderWidths);
    image.smoothCorners = image.material != nullptr;
    DrawGUITexture(image);
}

void DrawRect(const Rectf& rect, const ColorRGBAf& color, const Vector4f& borderWidths, const Vector4f& cornerRadii)
{
    // A plain rectangle is a white texture tinted with the colour, so it gets its borders and
    // round corners in the same way as a picture.
    Draw({.rect = rect, .texture = GetBuiltinWhiteTexture(), .color = ColorRGBA32(color), .cornerRadii = cornerRadii},
         kGUIRoundedRectMaterial, borderWidths);
}

void DrawTexture(const Rectf& rect, Texture* texture, const Rectf& sourceRect, const ColorRGBAf& color,
                 const Vector4f& borderWidths, const Vector4f& cornerRadii, int32_t left, int32_t top, int32_t right,
                 int32_t bottom, bool isPremultiplied)
{
    if (!texture)
        return;
    // The borders are stored as left, right, top, bottom, while the parameters come as left, top,
    // right, bottom.
    Draw({.rect = rect,
          .texture = texture,
          .sourceRect = sourceRect,
          .borders = {left, right, top, bottom},
          .color = ColorRGBA32(color),
          .cornerRadii = cornerRadii},
         isPremultiplied ? kGUIRoundedRectPremultipliedMaterial : kGUIRoundedRectMaterial, borderWidths);
}

/// The intersection of two rectangles. It is empty if one of them is all but empty, and has a negative size if they are
/// apart.
Rectf Intersect(const Rectf& a, const Rectf& b)
{
    constexpr float kLeast = 1e-5F;
    if (!(std::min({a.width, a.height, b.width, b.height}) > kLeast))
        return Rectf(0.0F, 0.0F, 0.0F, 0.0F);
    const float x = std::max(a.x, b.x);
    const float y = std::max(a.y, b.y);
    // Spans from 0 to 10 and from 20 to 30 give x = 20 and a width of 10 - 20 = -10.
    return Rectf(x, y, std::min(a.GetRight(), b.GetRight()) - x, std::min(a.GetBottom(), b.GetBottom()) - y);
}

void DrawText(const Rectf& rect, const core::string& text, Font* font, int32_t fontSize, int32_t fontStyle,
              const ColorRGBAf& color, int32_t anchor, bool wraps, bool isRichText, int32_t clipping, float wrapWidth)
{
    TextRenderingModuleInterface* const module = GetTextRenderingModuleInterface();
    // This has to come before the clip rectangle is changed, as nothing would put it back after an
    // early return.
    if (!font || !module)
        return;
    const GUIState& state = GetGUIState();
    // A copy of the clip rectangle as it was, with which the end of the function restores it. Text
    // that clips is cut to the part of its own rectangle that was visible already, so it can't
    // reach beyond its surroundings.
    const Rectf visible = state.clip.GetVisibleRect();
    const bool isClipped = clipping == 1;
    if (isClipped)
        SetGUIClipRect(Intersect(visible, rect));
    const UTF16String characters(text);
    // A width of 0 stands for text that does not wrap. The density joins both scales, so 2 pixels
    // per point under a clip scale of 1.5 ask for glyphs at 3.
    CachedText* const cached = module->GetCachedText({.text = characters.GetText(),
                                                      .length = characters.GetLength(),
                                                      .font = font,
                                                      .anchor = anchor,
                                                      .richText = isRichText,
                                                      .snapToPixels = true,
                                                      .color = ColorRGBA32(color),
                                                      .fontSize = fontSize,
                                                      .fontStyle = fontStyle,
                                                      .keepFrames = 5,
                                                      .width = wraps ? wrapWidth : 0.0F,
                                                      .pixelDensity = state.pixelsPerPoint * state.clip.GetScale()});
    DrawGUIText(rect, *cached);
    if (isClipped)
        SetGUIClipRect(visible);
}
} // namespace

void BindImmediatePainterCalls()
{
    // The signatures of the functions above are what scripts call, so a change to their parameters
    // has to be made on both sides.
    BindInternalCall<&DrawRect>(PAINTER "::DrawRect_Injected");
    BindInternalCall<&DrawTexture>(PAINTER "::DrawTexture_Injected");
    BindInternalCall<&DrawText>(PAINTER "::DrawText_Injected");
}
