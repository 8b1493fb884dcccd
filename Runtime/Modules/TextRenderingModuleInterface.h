#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Modules/ModuleInterfaces.h"

class CachedText;
class Font;

/// Identifies a text. All fields count: another colour is another text.
struct TextRequest
{
    static constexpr int32_t kAnyAnchor = 9;
    static constexpr int32_t kAlignAsAnchor = 3;

    const uint16_t* text = nullptr; ///< in UTF-16
    uint32_t length = 0;
    Font* font = nullptr; ///< null: the built-in one
    /// Where the text stands in its rectangle: 0 to 8, from the upper left, row by row. With kAnyAnchor, any such text
    /// will do that exists already.
    int32_t anchor = 0;
    int32_t alignment = kAlignAsAnchor; ///< of its lines: 0 left, 1 center, 2 right
    bool richText = false;
    bool snapToPixels = false;
    ColorRGBA32 color = {255, 255, 255, 255};
    int32_t fontSize = 0;    ///< 0: the font's own. Fonts that are not dynamic have no other
    int32_t fontStyle = 0;   ///< 1 bold, 2 italic, 3 both
    uint32_t keepFrames = 0; ///< how many rendered frames it stays when nobody asks for it
    float width = 0.0F;      ///< at which lines are wrapped; 0: never
    float tabSize = 4.0F;    ///< in spaces
    float lineSpacing = 1.0F;
    float pixelDensity = 1.0F; ///< pixels a unit: letters are drawn as large as they will be seen
};

/// The functions of fonts and texts for the rest of the engine. Texts are laid out once, and kept while somebody goes
/// on asking for them.
///
///     CachedText* text = GetTextRenderingModuleInterface()->GetCachedText(request);
///
/// Use it at once: any other request may end it. Rectangles are those that the text stands in. Main thread only.
class TextRenderingModuleInterface
{
public:
    virtual CachedText* GetCachedText(const TextRequest& request) = 0; ///< never null
    /// The upper left corner of a character, which is counted in UTF-16 units.
    virtual Vector2f GetCursorPosition(const CachedText& text, const Rectf& rect, int32_t index) = 0;
    /// The character at a point, or the nearest one.
    virtual int32_t GetCursorIndex(const CachedText& text, const Rectf& rect, const Vector2f& point) = 0;
    virtual void ClearCachedTexts() = 0;
    virtual void ExpireCachedTexts() = 0; ///< once a frame: those that nobody asks for any more go
    /// The first character that would stick out, or else the text's length. -1 when a character has no width at all.
    virtual int32_t GetCharacterIndexAtWidth(Font& font, const uint16_t* text, uint32_t length, int32_t size,
                                             int32_t style, float width) = 0;
    /// The text that is seen between two characters, without markup.
    virtual core::string GetVisibleText(const CachedText& text, int32_t from, int32_t to) = 0;
    /// Where the links are. A link that is wrapped has a rectangle for each line.
    virtual dynamic_array<Rectf> GetLinkRects(const CachedText& text, const Rectf& rect) = 0;

protected:
    ~TextRenderingModuleInterface() = default;
};
