#pragma once

#include "Runtime/Sprites/SpriteSlice.h"
#include "Runtime/Sprites/SpriteTilingProperty.h"

#include <optional>

/// How shapes follow a sprite that is drawn in another size. Its borders cut the sprite into three columns and three
/// rows, and so into nine regions, which go on outside of it: number 3 * row + column, as slices count.
struct ShapeTiling
{
    enum Band : uint32_t
    {
        kNearBorder,
        kMiddle,
        kFarBorder
    };

    explicit ShapeTiling(const SpriteTilingProperty& property);

    static Band GetBand(uint32_t region, int axis) { return Band(axis == 0 ? region % 3 : region / 3); }
    Band FindBand(float coordinate, int axis) const;
    uint32_t FindRegion(const Vector2f& point) const { return 3 * FindBand(point.y, 1) + FindBand(point.x, 0); }
    Vector2f GetOrigin(uint32_t region) const
    {
        return Vector2f(lines[0][GetBand(region, 0)], lines[1][GetBand(region, 1)]);
    }

    const SpriteSlice* FindSlice(uint32_t region) const;

    float lines[2][4]; ///< around the pivot, for each axis: the sprite's edge, the two borders, and the other edge
    SpriteSlices slices;
    SpriteTilingRule rule;
};

/// The tiles of a slice along one axis, and where points of its region go. Their places count from the region's origin.
struct TiledAxis
{
    TiledAxis(const ShapeTiling& tiling, const SpriteSlice& slice, int axis);

    bool IsOpenBelow() const { return band == ShapeTiling::kNearBorder; }
    bool IsOpenAbove() const { return band == ShapeTiling::kFarBorder; }

    float GetTileStart(float tile) const { return start + tile * tiles.length; }
    float GetTileLength(float tile) const { return tiles.length * tiles.GetFraction(tile); }
    /// Counts from the tile's start. What lies beyond the sprite's edge keeps its distance from it.
    float Map(float place, float tile) const;

    ShapeTiling::Band band;
    float sourceLength;
    float start;
    float length;
    SpriteTiles tiles;
};
