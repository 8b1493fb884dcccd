/*
 * Finds the outlines of the solid parts of an image and of the holes in them, one with each call
 * of TraceNext. The constructor turns pixels into a grid with a bit for each pixel corner, after
 * letting the solid parts grow if asked to. TraceNext takes the lowest corner that is left, walks
 * around its contour and inverts what lies inside, so that a hole becomes a set region which a
 * later search finds like a solid part. m_Solid stays unchanged to tell the two apart, while
 * m_Left is used up on the way.
 */
#include "Runtime/Sprites/Outline/ContourTracer.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <emmintrin.h>

// --- The grid ---

ContourTracer::Grid::Grid(int32_t width, int32_t inHeight)
    : rowSize(DivideUp(uint32_t(width) + 2, 64) + 1) // GetThree reads a word from any byte on
    , height(inHeight)
{
    // One empty row below and one above let neighbors be read at the edges without a check.
    m_Words.resize(size_t(rowSize) * (uint32_t(height) + 2));
}

// Flips the columns after the smaller value up to and including the larger one. Column x is bit x
// + 1, so 1 and 4 flip bits 3 to 5, which are columns 2 to 4. Equal values flip nothing.
void ContourTracer::Grid::Toggle(int32_t y, int32_t after, int32_t last)
{
    if (after > last)
        std::swap(after, last);
    const uint32_t first = uint32_t(after + 2), end = uint32_t(last + 2);
    if (first == end)
        return;
    Word* const row = GetRow(y);
    // The head keeps the bits from the first on, the tail those up to the last. Within a single
    // word both apply at once.
    const Word head = ~Word(0) << first % 64, tail = ~Word(0) >> (63 - (end - 1) % 64);
    const uint32_t firstWord = first / 64, lastWord = (end - 1) / 64;
    if (firstWord == lastWord)
    {
        row[firstWord] ^= head & tail;
        return;
    }
    row[firstWord] ^= head;
    for (uint32_t i = firstWord + 1; i < lastWord; ++i)
        row[i] = ~row[i];
    row[lastWord] ^= tail;
}

/// The corner itself is the one in the middle.
uint32_t ContourTracer::Grid::GetThree(int32_t x, int32_t y) const
{
    Word word;
    // Bit x is the column to the left of x, because of the shift by one. For x = 9 this reads from
    // byte 1 on and shifts by 1, which gives the columns 8, 9 and 10.
    memcpy(&word, reinterpret_cast<const uint8_t*>(GetRow(y)) + x / 8, sizeof(word));
    return uint32_t(word >> x % 8 & 7);
}

uint8_t ContourTracer::Grid::GetNeighbors(const PixelCorner& corner) const
{
    const uint32_t below = GetThree(corner.x, corner.y - 1);
    const uint32_t beside = GetThree(corner.x, corner.y);
    const uint32_t above = GetThree(corner.x, corner.y + 1);
    // Bit n stands for the neighbor in direction n of kSteps in Walk: left, lower left, below,
    // lower right, right, upper right, above, upper left. The two have to be changed together.
    return uint8_t((beside & 1) | below << 1 | (beside & 4) << 2 | (above & 4) << 3 | (above & 2) << 5 |
                   (above & 1) << 7);
}

// --- What is solid ---

/// A bit for each pixel of a row.
static void ReadSolidBits(const ColorRGBA32* pixels, int32_t count, uint8_t alphaTolerance, uint64_t* words)
{
    const __m128i tolerance = _mm_set1_epi8(char(alphaTolerance));
    int32_t i = 0;
    for (; i + 16 <= count; i += 16)
    {
        const auto getAlphas = [&](int32_t first)
        { return _mm_srli_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels + i + first)), 24); };
        const __m128i alphas =
            _mm_packus_epi16(_mm_packs_epi32(getAlphas(0), getAlphas(4)), _mm_packs_epi32(getAlphas(8), getAlphas(12)));
        // The subtraction stops at 0, so a byte is 0 exactly when alpha is not above the
        // tolerance. With a tolerance of 10, an alpha of 10 is clear and 11 is solid, as in the
        // loop for the rest.
        const __m128i clear = _mm_cmpeq_epi8(_mm_subs_epu8(alphas, tolerance), _mm_setzero_si128());
        words[i / 64] |= uint64_t(uint16_t(~_mm_movemask_epi8(clear))) << i % 64;
    }
    for (; i < count; ++i)
        words[i / 64] |= uint64_t(pixels[i].a > alphaTolerance) << i % 64;
}

// Each bit of a row next to the others: the last word of a row is always empty.
static uint64_t FromLeft(const uint64_t* row, uint32_t word)
{
    return row[word] << 1 | (word > 0 ? row[word - 1] >> 63 : 0);
}
// Reads the word after the given one, so it must not be called for the last word of a row.
static uint64_t FromRight(const uint64_t* row, uint32_t word)
{
    return row[word] >> 1 | row[word + 1] << 63;
}

ContourTracer::Grid ContourTracer::MarkSolidCorners(const ColorRGBA32* pixels, int32_t width, int32_t height,
                                                    uint8_t alphaTolerance, uint32_t extrude)
{
    Grid grid(width + 1, height + 1); // first of pixels, by their lower left corners
    const uint32_t wordCount = grid.rowSize - 1;
    dynamic_array<Word> bits(grid.rowSize, kMemTempAlloc), below(grid.rowSize, kMemTempAlloc);
    for (int32_t y = 0; y < height; ++y)
    {
        std::fill(bits.begin(), bits.end(), 0);
        ReadSolidBits(pixels + size_t(y) * width, width, alphaTolerance, bits.data());
        // Moves pixel x from bit x to bit x + 1, where the grid keeps column x.
        for (uint32_t i = 0; i < wordCount; ++i)
            grid.GetRow(y)[i] = FromLeft(bits.data(), i);
    }

    std::fill(bits.begin(), bits.end(), 0); // a row that is solid from end to end
    for (int32_t x = 1; x <= width; ++x)
        bits[x / 64] |= Word(1) << x % 64;
    // Each step adds the four direct neighbors of every solid pixel, in place. That works because
    // left and below keep the old words, while those to the right and above haven't been changed
    // yet.
    for (uint32_t step = 0; step < extrude; ++step)
    {
        std::fill(below.begin(), below.end(), 0);
        for (int32_t y = 0; y < height; ++y)
        {
            Word* const row = grid.GetRow(y);
            const Word* const above = y + 1 < height ? grid.GetRow(y + 1) : nullptr;
            Word left = 0; // the word before this one, as it was before it grew
            for (uint32_t i = 0; i < wordCount; ++i)
            {
                const Word old = row[i];
                const Word grown = old | old << 1 | left >> 63 | FromRight(row, i) | below[i] | (above ? above[i] : 0);
                // The mask keeps the growth within the image.
                row[i] = grown & bits[i];
                below[i] = left = old;
            }
        }
    }

    // From pixels to their corners
    for (int32_t y = height; y >= 0; --y)
    {
        Word* const row = grid.GetRow(y);
        for (uint32_t i = 0; i < wordCount; ++i)
            row[i] |= grid.GetRow(y - 1)[i];
        for (uint32_t i = wordCount; i-- > 0;)
            row[i] |= FromLeft(row, i);
    }
    return grid;
}

// m_Left is copied from m_Solid, so the class has to declare m_Solid first.
ContourTracer::ContourTracer(const ColorRGBA32* pixels, int32_t width, int32_t height, uint8_t alphaTolerance,
                             uint32_t extrude)
    : m_Solid(MarkSolidCorners(pixels, width, height, alphaTolerance, extrude)), m_Left(m_Solid)
{
}

// --- Going around it ---

bool ContourTracer::FindStart(PixelCorner& start)
{
    // m_Row never goes back: a contour has no corner below its start, so the rows that were passed
    // stay empty.
    for (; m_Row < m_Left.height; ++m_Row)
        for (uint32_t i = 0; i < m_Left.rowSize; ++i)
            if (const Word word = m_Left.GetRow(m_Row)[i])
            {
                start = {int32_t(i * 64) + std::countr_zero(word) - 1, m_Row};
                return true;
            }
    return false;
}

/// Clockwise around each corner, from where it came. Returns twice the area.
int64_t ContourTracer::Walk(const PixelCorner& start)
{
    constexpr PixelCorner kSteps[8] = {{-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}};
    int64_t area = 0;
    // The start is the leftmost corner of the lowest row, so its left neighbor is empty and can
    // stand for the one before.
    uint32_t back = 0; // the direction of the corner before
    PixelCorner corner = start;
    m_Corners.clear();
    do
    {
        m_Corners.push_back(corner);
        const uint8_t neighbors = m_Left.GetNeighbors(corner);
        // A single corner has nowhere to go. It stays the only one in the list, with an area of 0.
        if (neighbors == 0)
            break;
        const uint32_t first = (back + 1) % 8;
        // The corner it came from is looked at last, so a dead end leads back. After a step to the
        // right, direction 4, back is 0 and the search begins at 1, the lower left.
        const uint32_t direction = (first + std::countr_zero(std::rotr(neighbors, int(first)))) % 8;
        const PixelCorner next = {corner.x + kSteps[direction].x, corner.y + kSteps[direction].y};
        area += int64_t(corner.x) * next.y - int64_t(corner.y) * next.x;
        back = (direction + 4) % 8;
        corner = next;
    } while (corner != start);
    return area;
}

/// Inverts the pixels within the contour: solid parts are done with, and holes come up.
void ContourTracer::Erase()
{
    // Starting with the last corner closes the contour.
    PixelCorner before = m_Corners.back();
    for (const PixelCorner& corner : m_Corners)
    {
        if (corner.y != before.y)
        {
            const PixelCorner& lower = corner.y < before.y ? corner : before;
            // Each edge that changes rows flips its lower row from there to a common column.
            // Outside the contour the flips cancel out, inside an odd number remains.
            m_Left.Toggle(lower.y, lower.x, m_Corners[0].x);
        }
        before = corner;
    }
    // Must come after the flips, which hit some corners of the contour too. Clearing the start
    // also makes sure that the search gets on.
    for (const PixelCorner& corner : m_Corners)
        m_Left.Clear(corner);
}

bool ContourTracer::TraceNext()
{
    constexpr int64_t kLeastArea = 4;
    PixelCorner start;
    while (FindStart(start))
    {
        m_IsHole = !m_Solid.Get(start.x, start.y);
        const int64_t area = Walk(start);
        // Comes before the check of the size, or a contour that is too small would be found again
        // forever.
        Erase();
        // The area is still doubled here: a block of 2 * 2 pixels gives 8 and stays, a single
        // pixel gives 2 and is skipped.
        if (std::abs(area) < 2 * kLeastArea)
            continue;
        // Solid parts end up with a positive area and holes with a negative one, so the direction
        // of the corners tells them apart.
        if ((area < 0) != m_IsHole)
            std::reverse(m_Corners.begin(), m_Corners.end());
        m_Area = float(std::abs(area)) * 0.5F;
        return true;
    }
    return false;
}
