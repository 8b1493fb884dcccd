#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <compare>
#include <set>

/// Finds places for the letters in a font's texture. The texture is cut into square blocks, which are filled one after
/// another; in each, a letter goes where one of those before has left a corner, as near to the upper left as it can.
///
///     packer.Reset(256, 256, 128);
///     GlyphPacker::Position position;
///     if (packer.Place(width, height, position) == GlyphPacker::kPlaced) ...
class GlyphPacker
{
public:
    enum Result
    {
        kPlaced,
        kFull,
        kTooLarge, ///< the letter fits into no block
    };
    struct Position
    {
        int32_t x, y;
    };

    /// Begins with an empty texture. A block must not be larger than the texture.
    void Reset(int32_t textureWidth, int32_t textureHeight, int32_t blockSize);
    Result Place(int32_t width, int32_t height, Position& position);

private:
    struct Cell
    {
        int32_t x, y, width, height;
    };
    /// A free corner. They are sorted: those near the upper left come first.
    struct Corner
    {
        int32_t x, y;
        std::strong_ordering operator<=>(const Corner& other) const
        {
            const std::strong_ordering order = x + y <=> other.x + other.y;
            return order != 0 ? order : x <=> other.x;
        }
        bool operator==(const Corner&) const = default;
    };

    void StartBlock();
    bool IsFree(const Cell& cell) const;
    std::set<Corner>::iterator FindCorner(int32_t width, int32_t height);
    void Slide(Cell& cell) const;

    int32_t m_BlocksPerRow = 0;
    int32_t m_BlockCount = 0;
    int32_t m_BlockSize = 0;

    // These belong to the block that is being filled.
    int32_t m_Block = 0;
    dynamic_array<Cell> m_Cells{kMemFont};
    std::set<Corner> m_Corners;
    std::set<Corner>::iterator m_Cursor = m_Corners.begin(); // where the next search begins
};
