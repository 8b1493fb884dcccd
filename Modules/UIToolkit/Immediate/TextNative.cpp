// Where the texts of elements go, and how large they are.

#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/Font.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/ColorRGBAf.h"

#include <algorithm>
#include <cstddef>

// Gives scripts the measurements and the mesh of a text without keeping any state here. Each bound
// call hands over a settings struct, which GetText turns into a request to the text rendering
// module for a CachedText; the size, cursor position, offset or vertices are then read from that
// object. Without the module there is no text, and the calls answer with zero vectors or a count
// of zero. BindTextCalls has to run before scripts can make these calls.
#define TEXT "QuarnEngine.UIElements.TextNative"

namespace
{
/// The layout in which scripts hand over the settings of a text.
struct TextNativeSettings
{
    // The field order and types are shared with the script side, so a change here needs the same
    // change there.
    ScriptingStringPtr text;
    ScriptingObjectPtr font;
    int32_t fontSize;
    float scaling;
    int32_t fontStyle;
    ColorRGBAf color;
    int32_t anchor;
    uint8_t wraps;
    float wrapWidth;
    uint8_t isRichText;
};
// Follows from 8-byte references and a color of four floats: anchor sits at 44, wraps at 48, and
// three bytes of padding bring wrapWidth to 52.
static_assert(offsetof(TextNativeSettings, wrapWidth) == 52 && offsetof(TextNativeSettings, isRichText) == 56);

Font* GetFont(const TextNativeSettings& settings)
{
    return settings.font ? static_cast<Font*>(GetCachedPtrFromScriptingWrapper(settings.font)) : nullptr;
}

/// Returns null if the game has no text module.
CachedText* GetText(const TextNativeSettings& settings)
{
    TextRenderingModuleInterface* const module = GetTextRenderingModuleInterface();
    if (!module)
        return nullptr;
    // This converted copy has to outlive the request below, which takes its pointer and length.
    const UTF16String text(ScriptingStringToCppString(settings.text));
    return module->GetCachedText({.text = text.GetText(),
                                  .length = text.GetLength(),
                                  .font = GetFont(settings),
                                  .anchor = settings.anchor,
                                  .richText = settings.isRichText != 0,
                                  .snapToPixels = true,
                                  .color = ColorRGBA32(settings.color),
                                  .fontSize = settings.fontSize,
                                  .fontStyle = settings.fontStyle,
                                  .keepFrames = 5,
                                  .width = settings.wraps ? settings.wrapWidth : 0.0F,
                                  .tabSize = 16.0F,
                                  .pixelDensity = settings.scaling});
}

Vector2f GetSize(const TextNativeSettings& settings)
{
    // Without a font the size is zero, and the module is not asked for a text.
    const CachedText* const text = GetFont(settings) ? GetText(settings) : nullptr;
    return text ? text->GetBounds().GetSize() : Vector2f::kZero;
}

Vector2f GetCursorPosition(const TextNativeSettings& settings, const Rectf& rect, int32_t index)
{
    const CachedText* const text = GetText(settings);
    return text ? text->GetCursorPosition(rect, index) : Vector2f::kZero;
}

Vector2f GetOffset(const TextNativeSettings& settings, const Rectf& rect)
{
    const CachedText* const text = GetText(settings);
    return text ? text->GetOffset(rect) : Vector2f::kZero;
}

/// Writes the vertices, or only counts them if `vertices` is null. Scripts then make room for that many. Until their
/// second call, the font may have changed, and the text with it.
void GetVertices(const TextNativeSettings& settings, TextMeshVertex* vertices, int32_t, int32_t& count)
{
    const CachedText* const text = GetText(settings);
    const int32_t available = text ? int32_t(text->GetVertices().size()) : 0;
    if (!vertices)
    {
        count = available;
        return;
    }
    // The buffer holds as many vertices as the caller passes in count. Room for 120 with 96
    // available gives 96, and a negative count gives 0.
    count = std::clamp(count, 0, available);
    // Without a text count is 0 by now, so nothing is read from the null pointer.
    std::copy_n(text ? text->GetVertices().data() : nullptr, count, vertices);
}
} // namespace

void BindTextCalls()
{
    BindInternalCall(TEXT "::DoComputeTextWidth_Injected",
                     [](const TextNativeSettings& settings) { return GetSize(settings).x; });
    BindInternalCall(TEXT "::DoComputeTextHeight_Injected",
                     [](const TextNativeSettings& settings) { return GetSize(settings).y; });
    BindInternalCall<&GetCursorPosition>(TEXT "::DoGetCursorPosition_Injected");
    BindInternalCall<&GetVertices>(TEXT "::GetVertices_Injected");
    BindInternalCall<&GetOffset>(TEXT "::DoGetOffset_Injected");
}
