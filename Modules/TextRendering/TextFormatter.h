#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector3f.h"

#include <limits>
#include <span>

class FontImpl;

/// A corner of a letter. Each letter has four: upper left, upper right, lower right, lower left.
struct TextMeshVertex
{
    Vector3f position;
    ColorRGBA32 color;
    Vector2f uv;
};
static_assert(sizeof(TextMeshVertex) == 24); // as the graphics device gets it

/// How the letters at some place of a text look. Markup changes it: a tag lays a new one on top of the last.
struct TextFormat
{
    int32_t style = 0; ///< FontStyle
    ColorRGBA32 color = {255, 255, 255, 255};
    int32_t size = 0; ///< in pixels; 0: the font's own
    int32_t material = 0;
    Rectf quad = {0.0F, 0.0F, 1.0F, 1.0F}; ///< what a picture in the text shows of its material's texture
};

/// A tag of the markup, such as "<b>" or "</size>".
struct MarkupTag
{
    enum Kind : uint32_t
    {
        kBold = 1,
        kItalic = 2,
        kColor = 4,
        kSize = 8,
        kMaterial = 16,
        kQuad = 32,
        kClosing = 0x8000,
    };

    int32_t start = 0;  ///< the index of its first character
    int32_t length = 0; ///< in characters
    TextFormat format;
    uint32_t kind = kClosing;

    bool IsClosing() const { return kind & kClosing; }
};

/// A line of a text that has been laid out.
struct UILineInfo
{
    int32_t firstCharacter;
    int32_t height;
    float top;
    float leading; ///< the gap to the line before
};

enum TextAlignment : int32_t
{
    kTextAlignLeft = 0,
    kTextAlignCenter = 1,
    kTextAlignRight = 2,
};

/// What a text is laid out by.
struct TextSettings
{
    static constexpr float kNoLimit = std::numeric_limits<float>::max();

    ColorRGBA32 color = {255, 255, 255, 255};
    int32_t fontSize = 0;
    int32_t fontStyle = 0;
    float widthLimit = 0.0F; ///< 0: lines are never wrapped
    float heightLimit = kNoLimit;
    bool richText = false;
    int32_t alignment = kTextAlignLeft;
    int32_t tabSize = 4; ///< in spaces
    float lineSpacing = 1.0F;
    bool snapToPixels = false;
    bool keepOverflowingLines = false; ///< those below the height limit
    bool alignToGlyphEdges = false;    ///< instead of to how far letters take the pen
    float scale = 1.0F;                ///< of sizes that markup names
    float pixelDensity = 1.0F;         ///< pixels a unit: letters are drawn as large as they will be seen
    float sizeRatio = 1.0F;            ///< of all sizes
};

/// The formats that hold at some place of a text, the innermost on top.
class TextFormatStack
{
public:
    TextFormatStack(const TextFormat& format, MemLabelId label) : m_Formats(label) { m_Formats.push_back(format); }

    const TextFormat& GetTop() const { return m_Formats.back(); }
    /// An opening tag lays one on top, a closing one takes it away. Markup has as many of one as of the other.
    void Apply(const MarkupTag& tag);

private:
    dynamic_array<TextFormat> m_Formats;
};
