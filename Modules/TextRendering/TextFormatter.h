#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Float4.h"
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
static_assert(sizeof(TextMeshVertex) == 24); // the graphics device gets it like this

/// The look of the letters at some place of a text. Each tag of the markup lays a new format on top of the last.
struct TextFormat
{
    int32_t style = 0; ///< bits of FontStyle
    ColorRGBA32 color = {255, 255, 255, 255};
    int32_t size = 0; ///< in pixels. 0 is the font's own size.
    int32_t material = 0;
    Rectf quad = {0.0F, 0.0F, 1.0F, 1.0F}; ///< the part of the material's texture that a picture in the text shows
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

/// A part of a text that is a link: from the "<" of "<a>" to the ">" of "</a>".
struct MarkupLink
{
    int32_t start;
    int32_t end;
};

/// The formats that hold at some place of a text, the innermost on top.
class TextFormatStack
{
public:
    TextFormatStack(const TextFormat& format, MemLabelId label) : m_Formats(label) { m_Formats.push_back(format); }

    const TextFormat& GetTop() const { return m_Formats.back(); }
    /// Applies a tag. An opening tag lays a format on top, and a closing one takes it away. Markup has as many of one
    /// as of the other.
    void Apply(const MarkupTag& tag);

private:
    dynamic_array<TextFormat> m_Formats;
};

enum TextAlignment : int32_t
{
    kTextAlignLeft = 0,
    kTextAlignCenter = 1,
    kTextAlignRight = 2,
};

/// The settings by which a text is laid out.
struct TextSettings
{
    static constexpr float kNoLimit = std::numeric_limits<float>::max();

    ColorRGBA32 color = {255, 255, 255, 255};
    int32_t fontSize = 0;    ///< 0 is the font's own size
    int32_t fontStyle = 0;   ///< bits of FontStyle
    float widthLimit = 0.0F; ///< 0: lines are never wrapped
    float heightLimit = kNoLimit;
    bool richText = false;
    int32_t alignment = kTextAlignLeft;
    int32_t tabSize = 4; ///< in widths of a space
    float lineSpacing = 1.0F;
    bool snapToPixels = false;
    bool keepOverflowingLines = false; ///< lines below the height limit are kept
    bool alignToGlyphEdges = false;    ///< otherwise, texts are aligned to how far letters take the pen
    float scale = 1.0F;                ///< for sizes that markup names
    float pixelDensity = 1.0F;         ///< pixels in a unit: letters are drawn as large as they will be seen
    float sizeRatio = 1.0F;            ///< all sizes are multiplied by this
};

/// A line of a text that has been laid out. Scripts know its layout.
struct UILineInfo
{
    int32_t firstCharacter;
    int32_t height;
    float top;
    float leading; ///< the gap to the line before
};
static_assert(sizeof(UILineInfo) == 16);

/// Lays out a text once. Every UTF-16 unit has a place, those of the markup and one behind the last unit included. The
/// first line begins at (0, 0), and y goes down:
///
///     TextFormatter formatter(text, length, font, settings, vertices);
///     formatter.Prepare();
///     formatter.Format();
///     formatter.GroupByMaterial(); // leaves the letters that are seen
///
/// Prepare may rebuild the font's texture, which has other texts laid out and scripts called. Main thread only.
class TextFormatter
{
public:
    static constexpr int32_t kMaxMaterials = 8;

    /// `vertices` gets the letters that are seen in the end.
    TextFormatter(const uint16_t* text, size_t length, FontImpl& font, const TextSettings& settings,
                  dynamic_array<TextMeshVertex>& vertices);
    TextFormatter(const TextFormatter&) = delete;

    void Prepare();
    /// Lays out the text. Returns false if it is higher than its limit. The lines that don't fit are left out then.
    /// What the font can't do is added to the flags (FontErrorFlags).
    bool Format(uint32_t* errorFlags = nullptr);
    void GroupByMaterial();
    /// Call this instead to get all places in their order, also those where nothing is seen.
    void WriteAllPlaces();

    // These tell the result.

    Rectf GetBounds() const;
    bool FitsVertically() const { return m_FitsVertically; }
    bool HasBrokenWord() const { return m_HasBrokenWord; }                  ///< a word was too long for a line
    const dynamic_array<Vector2f>& GetCursors() const { return m_Cursors; } ///< the upper left corner of each place
    const dynamic_array<float>& GetAdvances() const { return m_Advances; }
    const dynamic_array<UILineInfo>& GetLines() const { return m_Lines; }
    const dynamic_array<uint32_t>& GetHiddenCharacters() const { return m_Hidden; } ///< sorted places of the markup
    void GetQuadCounts(dynamic_array<uint32_t>& counts) const;                      ///< gets a count for each material
    void GetLinkRects(dynamic_array<Rectf>& rects) const; ///< gets one for each line of a link

private:
    enum Step
    {
        kGoOn,
        kStop, ///< the text is higher than its limit
    };

    /// The quad that is drawn at a place.
    struct Quad
    {
        Float4 edges; ///< left, top, right, bottom
        Rectf uv;
        ColorRGBA32 color;
        bool isFlipped;
    };
    /// A character in the present format.
    struct Glyph
    {
        Float4 edges; ///< measured from the pen
        Rectf uv;
        float advance;
        bool isFlipped;
    };

    float Snap(float value) const;
    float SnapAlways(float value) const;
    void PlaceQuad(Float4 edges, const Rectf& uv, const ColorRGBA32& color, bool isFlipped);
    void PlaceFlatQuad(float left, float right);
    static void WriteVertices(const Quad& quad, TextMeshVertex* vertices);
    const Glyph& GetGlyph(uint16_t character, uint32_t* errorFlags)
    {
        const uint32_t place = character % kRecentCount;
        if (m_GlyphCharacters[place] != character)
            MeasureGlyph(character, errorFlags);
        return m_Glyphs[place];
    }
    void MeasureGlyph(uint16_t character, uint32_t* errorFlags);
    void BeginWordAfterSpace();

    int32_t PrepareTags();
    Step ApplyTags();
    Step PlacePicture();
    void MeasureFormat();
    void HideCharacter();
    Step PlaceGlyph(uint16_t character, uint32_t* errorFlags);
    void AddKerning(uint16_t character);
    void PlaceSpace();
    Step PlaceTab();
    Step PlaceNewline();
    Step WrapLine();
    void AlignLine(size_t first, ptrdiff_t last, ptrdiff_t lastShifted);
    Step FinishLine(size_t first, size_t end, float* offset = nullptr);
    void Move(size_t first, size_t end, float x, float y);

    const uint16_t* const m_Text;
    const size_t m_Length;
    FontImpl& m_Font;
    const TextSettings m_Settings;
    const int32_t m_Size; // that of text without markup
    dynamic_array<TextMeshVertex>& m_Vertices;

    dynamic_array<MarkupTag> m_Tags{kMemTempAlloc};
    dynamic_array<MarkupLink> m_Links{kMemTempAlloc};
    size_t m_NextTag = 0;
    TextFormatStack m_Formats;
    // These belong to the present format.
    static constexpr uint32_t kRecentCount = 128;
    float m_Ascent = 0.0F;
    Glyph m_Glyphs[kRecentCount];             // texts have few letters, over and over
    uint32_t m_GlyphCharacters[kRecentCount]; // the character of each of these glyphs

    dynamic_array<dynamic_array<uint32_t>> m_Materials{kMemTempAlloc}; // the places that each material draws

    // Where we are.
    size_t m_Index = 0;
    int32_t m_PreviousGlyph = -1; // for kerning
    float m_PenX = 0.0F;
    float m_PenY = 0.0F;
    int32_t m_TabSize = 0; // in pixels
    size_t m_LineStart = 0;
    size_t m_WordStart = 0;
    ptrdiff_t m_LastVisible = 0; // up to where the line counts when it is aligned
    float m_WordStartX = 0.0F;
    float m_WordWidth = 0.0F;
    float m_LineWidth = 0.0F;
    int32_t m_SpaceCount = 0; // since the last letter
    float m_PreviousDescent = 0.0F;

    float m_MaxLineWidth = 0.0F;
    float m_Top = std::numeric_limits<float>::max();
    float m_Bottom = 0.0F;
    bool m_FitsVertically = true;
    bool m_HasBrokenWord = false;

    // Of each place.
    dynamic_array<Quad> m_Quads{kMemTempAlloc};
    dynamic_array<Vector2f> m_Cursors{kMemTempAlloc};
    dynamic_array<float> m_Advances{kMemTempAlloc};
    dynamic_array<float> m_FontSizes{kMemTempAlloc};
    dynamic_array<uint32_t> m_Hidden{kMemTempAlloc};
    dynamic_array<UILineInfo> m_Lines{kMemTempAlloc};
};
