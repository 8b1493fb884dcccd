#pragma once

#include "Modules/Tilemap/Tilemap.h"

/// The order in which tiles are drawn over each other. Data and scripts know these by number.
enum TilemapSortOrder : int32_t
{
    kTilesFromBottomLeft = 0, ///< the last one lies at the top right, over the others
    kTilesFromBottomRight = 1,
    kTilesFromTopLeft = 2,
    kTilesFromTopRight = 3
};

/// How a map is divided into chunks that are drawn one after the other, and how their tiles follow each other.
///
/// The rows of hexagons are shifted, so that tiles of one chunk never cover one that is drawn later.
struct TilemapChunkLayout
{
    bool IsFromRight() const { return order & 1; }
    bool IsFromTop() const { return order & 2; }

    int3_storage GetChunk(const int3_storage& cell) const;
    /// Returns the number of cells by which a row of the chunk begins farther right.
    int32_t GetShift(int32_t row) const;
    /// Returns all cells that may be in the chunk, both corners included.
    TilemapRegion GetRegion(const int3_storage& chunk) const;
    bool IsDrawnBefore(const int3_storage& a, const int3_storage& b) const;

    bool operator==(const TilemapChunkLayout&) const = default;

    int32_t width;
    int32_t height;
    TilemapSortOrder order;
    bool isHexagonal;
    bool isStacked; ///< layers lie on top of each other, in whichever order the cells are drawn
};
