#pragma once

#include "Modules/TextRendering/TextFormatter.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/Vector4f.h"

/// A corner of a letter, as scripts and canvases have it.
struct UIVertex
{
    Vector3f position;
    Vector3f normal = {0.0F, 0.0F, -1.0F};
    Vector4f tangent = {1.0F, 0.0F, 0.0F, -1.0F};
    ColorRGBA32 color = {255, 255, 255, 255};
    Vector4f uv0, uv1, uv2, uv3;
};
static_assert(sizeof(UIVertex) == 108);

struct UICharInfo
{
    Vector2f cursorPosition; ///< its upper left corner, y upwards
    float advance;
};
static_assert(sizeof(UICharInfo) == 12);

/// The wishes of scripts for a text in a rectangle.
struct TextGenerationSettings
{
    ColorRGBA32 color;
    int32_t fontSize; ///< 0: the font's own
    int32_t fontStyle;
    bool richText;
    bool bestFit; ///< the largest size between these two that fits
    int32_t bestFitMinSize;
    int32_t bestFitMaxSize;
    bool overflowsVertically;
    bool overflowsHorizontally; ///< lines are not wrapped
    bool fitRectToText;         ///< where it may overflow
    int32_t anchor;             ///< 0 to 8, from the upper left, row by row
    Vector2f extents;
    Vector2f pivot; ///< where the rectangle's origin lies in it, from the lower left: 0 to 1
    bool keepOverflowingLines;
    bool alignToGlyphEdges;
    float scale;
    float lineSpacing;
};

/// Lays out texts for scripts, and keeps the last one. Main thread only.
class TextGenerator
{
public:
    /// Returns FontErrorFlags. Without a font, what was there before stays, but no longer counts as valid.
    uint32_t Populate(core::string_ref text, FontImpl* font, const TextGenerationSettings& settings);

    bool IsValid() const { return m_IsValid; }
    const dynamic_array<UIVertex>& GetVertices() const { return m_Vertices; }
    const dynamic_array<UICharInfo>& GetCharacters() const { return m_Characters; } ///< with one behind the last
    const dynamic_array<UILineInfo>& GetLines() const { return m_Lines; }
    const Vector2f& GetRectExtents() const { return m_RectExtents; }
    int32_t GetFontSizeUsedForBestFit() const { return m_FontSizeUsedForBestFit; }

private:
    void Enlarge(float factor);
    void TakeResult(const TextFormatter& formatter, const dynamic_array<TextMeshVertex>& vertices,
                    const Vector2f& offset);

    dynamic_array<UIVertex> m_Vertices;
    dynamic_array<UICharInfo> m_Characters;
    dynamic_array<UILineInfo> m_Lines;
    bool m_IsValid = false;
    Vector2f m_RectExtents = {0.0F, 0.0F};
    int32_t m_FontSizeUsedForBestFit = 0;
};
