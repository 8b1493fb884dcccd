/*
 * Cuts a sprite along its borders into up to nine parts and works out where each goes at another
 * size. Columns and rows are laid out separately by the same function, then crossed to give the
 * rectangles. SpriteTiles divides one length of a part into tiles, and CountSpriteTiles adds up
 * the tiles of the parts, for comparison with the limit.
 */
#include "Runtime/Sprites/SpriteSlice.h"

#include <algorithm>
#include <cmath>

namespace
{
/// A row or a column of the nine parts.
struct Band
{
    float sourceStart, sourceLength;
    float destinationStart, destinationLength;
    // Fails for a border of zero and for a middle whose length came out negative.
    bool IsUsed() const { return sourceLength > 0 && destinationLength > 0; }
};

struct Bands
{
    Band bands[3];
};

Bands LayOutBands(float nearBorder, float farBorder, float origin, float size, float spriteSize, bool dropsSlivers)
{
    constexpr float kSliver = 1e-5F;
    const float borders = nearBorder + farBorder;
    const float length = std::abs(size);
    // Borders that don't fit shrink in proportion. With borders of 1 and 1 and a size of 1, the
    // scale is 0.5: each border gets 0.5, and the middle gets 1 - 2 = -1, so it is unused. Without
    // borders nothing is divided, as a length is never below 0.
    const float scale = length < borders ? length / borders : 1;
    const float lengths[3][2] = {
        {nearBorder, nearBorder * scale}, {spriteSize - borders, length - borders}, {farBorder, farBorder * scale}};
    Bands result;
    // A negative size starts at its far end: origin 0 and size -4 cover -4 to 0.
    float sourceStart = 0, destinationStart = origin + std::min(size, 0.0F);
    for (uint32_t i = 0; i < 3; ++i)
    {
        const auto [source, destination] = lengths[i];
        result.bands[i] = {sourceStart, source, destinationStart, destination};
        if (dropsSlivers && source < spriteSize * kSliver)
            result.bands[i].sourceLength = 0;
        // A negative middle must not pull the far border back over the near one.
        sourceStart += std::max(source, 0.0F);
        destinationStart += std::max(destination, 0.0F);
    }
    return result;
}
} // namespace

void GetSourceAndDestinationRect(const Vector4f& border, const Vector2f& origin, const Vector2f& size,
                                 const Vector2f& spriteSize, bool dropsSlivers, SpriteSlices& slices)
{
    const Bands columns = LayOutBands(border.x, border.z, origin.x, size.x, spriteSize.x, dropsSlivers);
    const Bands rows = LayOutBands(border.y, border.w, origin.y, size.y, spriteSize.y, dropsSlivers);
    slices.count = 0;
    for (uint32_t i = 0; i < SpriteSlices::kMaxCount; ++i)
    {
        // Part 5, for example, is row 1 and column 2. Unused parts leave no gap in the array, so a
        // part's index can differ from its position there.
        const Band& row = rows.bands[i / 3];
        const Band& column = columns.bands[i % 3];
        if (row.IsUsed() && column.IsUsed())
            slices.slices[slices.count++] = {
                i, Rectf(column.sourceStart, row.sourceStart, column.sourceLength, row.sourceLength),
                Rectf(column.destinationStart, row.destinationStart, column.destinationLength, row.destinationLength)};
    }
}

SpriteTiles::SpriteTiles(float sourceLength, float destinationLength, const SpriteTilingRule& rule)
    : length(destinationLength)
{
    if (!rule.isTiled)
        return;
    // A source of 2 and a destination of 5 give 2.5 tiles. The source length must not be 0, which
    // IsUsed ensures for the slices above.
    m_Count = destinationLength / sourceLength;
    length = sourceLength;
    if (!rule.isAdaptive)
        return;
    const float whole = std::floor(m_Count);
    // With 2.5 tiles of length 2, a threshold of 0.5 compares 1 with the remaining 0.5 and keeps 2
    // tiles, each 2.5 long; 0.2 compares 0.4 and makes 3. At least one tile remains, which also
    // keeps the next division from being by zero.
    m_Count = std::max(whole + float(rule.adaptiveThreshold * sourceLength < m_Count - whole), 1.0F);
    length = destinationLength / m_Count;
}

float SpriteTiles::GetCount() const
{
    return std::ceil(m_Count);
}

float SpriteTiles::GetFraction(float index) const
{
    // Of 2.5 tiles, index 0 gives 1 and index 2 gives 0.5.
    return std::min(m_Count - index, 1.0F);
}

double CountSpriteTiles(const SpriteSlices& slices, const SpriteTilingRule& rule)
{
    double count = 0;
    for (const SpriteSlice& slice : slices)
        count += double(SpriteTiles(slice.source.width, slice.destination.width, rule).GetCount()) *
                 SpriteTiles(slice.source.height, slice.destination.height, rule).GetCount();
    return count;
}
