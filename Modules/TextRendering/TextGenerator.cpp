/*
 * Turns a text and its settings into the vertices, characters and lines that scripts read.
 * Populate lays the text out with a TextFormatter, again with other sizes while it searches for
 * the best fit, and then places the block by anchor and pivot. TakeResult copies the outcome into
 * the members and turns y round. Where the scaled size passes the font limit, Populate calls
 * itself with a smaller scale, and Enlarge stretches what that call has stored.
 */
#include "Modules/TextRendering/TextGenerator.h"

#include "Modules/TextRendering/FontImpl.h"
#include "Runtime/Core/UTF16String.h"

#include <algorithm>
#include <cmath>
#include <optional>

/// Scales a font size. The result is at least 1 for small sizes, since 0 stands for the font's own size.
static int32_t ScaleSize(int32_t size, float scale)
{
    // With size 10 and scale 0.05, 0.5 is floored to 0 and then raised to 1, while a size of 0
    // stays 0. The bounds are applied to the float, since converting one that is out of range for
    // int32_t is undefined.
    const float scaled = std::floor(float(size) * scale);
    return scaled < float(kMaxFontSize) ? int32_t(std::max(scaled, size > 0 ? 1.0F : -1e6F)) : kMaxFontSize;
}

namespace
{
/// The font sizes that a text may have.
struct SizeChoice
{
    // Text that may overflow both ways has no limit to fit, so nothing is searched. A maximum
    // below the minimum counts as the minimum.
    SizeChoice(const TextGenerationSettings& settings, int32_t ownSize)
        : searches(settings.bestFit && !(settings.overflowsHorizontally && settings.overflowsVertically))
        , smallest(ScaleSize(settings.bestFitMinSize, settings.scale))
        , largest(ScaleSize(std::max(settings.bestFitMinSize, settings.bestFitMaxSize), settings.scale))
    {
        const int32_t plain = settings.fontSize != 0 ? settings.fontSize : ownSize;
        wanted = searches ? std::max(settings.bestFitMinSize, settings.bestFitMaxSize) : plain;
        // A search begins at the plain size, moved into the range: between 10 and 40, a scaled
        // size of 60 begins at 40.
        start = ScaleSize(plain, settings.scale);
        if (searches)
            start = start < smallest ? smallest : std::min(start, largest);
    }

    bool searches; ///< for the largest one that fits
    int32_t smallest, largest;
    int32_t start;
    int32_t wanted; ///< the greatest, before it was scaled
};
} // namespace

uint32_t TextGenerator::Populate(core::string_ref text, FontImpl* font, const TextGenerationSettings& settings)
{
    // The arrays keep their old content on a null font, but it no longer counts as valid.
    m_IsValid = false;
    if (!font)
        return kFontMissing;

    // Keeps text that fits exactly from failing by a rounding error. It also makes the limit of a
    // zero width differ from 0, which would turn wrapping off.
    constexpr float kRoundingError = 0.0001F;
    const Vector2f extents = settings.extents * settings.scale + Vector2f(kRoundingError, kRoundingError);
    // Anchors count row by row from the upper left: 5 is column 2, row 1. Others give -1, which
    // aligns left and skips the placing below.
    const int32_t anchor = settings.anchor >= 0 && settings.anchor <= 8 ? settings.anchor : -1;
    const int32_t column = anchor >= 0 ? anchor % 3 : 0;

    const SizeChoice sizes(settings, font->IsDynamic() ? font->GetOwner().GetFontSize() : 0);

    const UTF16String units(text);
    uint32_t errorFlags = 0;
    dynamic_array<TextMeshVertex> vertices(kMemTempAlloc);
    std::optional<TextFormatter> formatter;
    const auto format = [&](int32_t size)
    {
        // Each pass keeps the font size of the first and varies only the ratio, so sizes named by
        // markup shrink and grow along with the rest. A start of 0 can't be divided by and gets
        // ratio 1.
        const TextSettings pass = {.color = settings.color,
                                   .fontSize = sizes.start,
                                   .fontStyle = settings.fontStyle,
                                   .widthLimit = settings.overflowsHorizontally ? TextSettings::kNoLimit : extents.x,
                                   .heightLimit = settings.overflowsVertically ? TextSettings::kNoLimit : extents.y,
                                   .richText = settings.richText,
                                   .alignment = column,
                                   .lineSpacing = settings.lineSpacing,
                                   .snapToPixels = true,
                                   .keepOverflowingLines = settings.keepOverflowingLines,
                                   .alignToGlyphEdges = settings.alignToGlyphEdges,
                                   .scale = settings.scale,
                                   .sizeRatio = sizes.start != 0 ? float(size) / float(sizes.start) : 1.0F};
        formatter.emplace(units.GetText(), units.GetLength(), *font, pass, vertices);
        formatter->Prepare();
        formatter->Format(&errorFlags);
    };
    int32_t size = sizes.start;
    format(size);
    for (int32_t smallest = sizes.smallest, largest = sizes.largest; sizes.searches && smallest < largest;)
    {
        if (formatter->FitsVertically() && !formatter->HasBrokenWord())
            smallest = size;
        else
            largest = size - 1;
        // Rounded up, so that 10 and 11 give 11; 10 would be tried forever. If even the smallest
        // size fails, largest drops below it and this gives the smallest again. The last pass thus
        // always has the final size.
        size = (smallest + largest + 1) / 2;
        format(size);
    }
    // Letters have a largest size. On fine screens, larger text is laid out as for a coarser screen, and enlarged.
    const bool isTooLarge =
        float(sizes.wanted) * settings.scale > float(kMaxFontSize) + 1 && sizes.wanted < kMaxFontSize;
    // The coarser scale brings the wanted size down to the limit itself, so the inner call doesn't
    // get here again.
    if (font->IsDynamic() && size == kMaxFontSize && isTooLarge)
    {
        TextGenerationSettings coarser = settings;
        coarser.scale = float(kMaxFontSize) / float(sizes.wanted);
        errorFlags = Populate(text, font, coarser);
        Enlarge(settings.scale / coarser.scale);
        return errorFlags;
    }
    m_FontSizeUsedForBestFit = size;
    if (formatter->FitsVertically())
        formatter->GroupByMaterial();
    else
        formatter->WriteAllPlaces();

    const Rectf bounds = formatter->GetBounds();
    m_RectExtents = Vector2f(settings.overflowsHorizontally && settings.fitRectToText ? bounds.width : extents.x,
                             settings.overflowsVertically && settings.fitRectToText ? bounds.height : extents.y);
    // With anchor 4, extents of 200 by 100 and bounds 40 high from y 0, this becomes (100, 30). A
    // pivot of (0.5, 0.5) then gives the offset (0, -20), rounded to whole pixels.
    Vector2f place = Vector2f::kZero;
    if (anchor >= 0)
        place = Vector2f(m_RectExtents.x * float(column) / 2.0F,
                         (m_RectExtents.y - bounds.height) * float(anchor / 3) / 2.0F - bounds.y);
    TakeResult(*formatter, vertices,
               Vector2f(std::floor(place.x - m_RectExtents.x * settings.pivot.x + 0.5F),
                        std::floor(place.y - (1.0F - settings.pivot.y) * m_RectExtents.y + 0.5F)));
    m_IsValid = true;
    return errorFlags;
}

void TextGenerator::Enlarge(float factor)
{
    for (UIVertex& vertex : m_Vertices)
        vertex.position *= factor;
    for (UICharInfo& character : m_Characters)
    {
        character.cursorPosition *= factor;
        character.advance *= factor;
    }
    for (UILineInfo& line : m_Lines)
    {
        // The height is an integer and loses its fraction: 25 times 1.5 gives 37.
        line.height = int32_t(float(line.height) * factor);
        line.top *= factor;
        line.leading *= factor;
    }
    m_RectExtents *= factor;
    m_FontSizeUsedForBestFit = int32_t(float(m_FontSizeUsedForBestFit) * factor);
}

/// Scripts have y upwards.
void TextGenerator::TakeResult(const TextFormatter& formatter, const dynamic_array<TextMeshVertex>& vertices,
                               const Vector2f& offset)
{
    constexpr Vector4f kNone(0.0F, 0.0F, 0.0F, 0.0F);
    m_Vertices.clear();
    m_Vertices.reserve(vertices.size());
    for (const TextMeshVertex& vertex : vertices)
        m_Vertices.push_back(
            {.position = Vector3f(vertex.position.x + offset.x, -(vertex.position.y + offset.y), vertex.position.z),
             .color = vertex.color,
             .uv0 = Vector4f(vertex.uv.x, vertex.uv.y, 0.0F, 0.0F),
             .uv1 = kNone,
             .uv2 = kNone,
             .uv3 = kNone});

    // Cursors and advances share one index per place, so hidden markup and the place behind the
    // end get entries too.
    const dynamic_array<Vector2f>& cursors = formatter.GetCursors();
    m_Characters.clear();
    for (size_t i = 0; i < cursors.size(); ++i)
        m_Characters.push_back(
            {Vector2f(cursors[i].x + offset.x, -(cursors[i].y + offset.y)), formatter.GetAdvances()[i]});

    // Only the top is a position to be moved and negated; height and leading are lengths.
    m_Lines = formatter.GetLines();
    for (UILineInfo& line : m_Lines)
        line.top = -(line.top + offset.y);
}
