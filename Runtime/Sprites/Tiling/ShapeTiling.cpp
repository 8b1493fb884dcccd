/*
 * Lays out a resized sprite as slices and answers, for points of its shape, which region they are
 * in and where they go. ShapeTiling is built first and holds the border lines and slices; a
 * TiledAxis then takes one slice and one axis and maps places within it.
 */
#include "Runtime/Sprites/Tiling/ShapeTiling.h"

#include <algorithm>

ShapeTiling::ShapeTiling(const SpriteTilingProperty& property)
    : rule{property.drawMode != kSpriteDrawSliced, property.adaptiveTiling, property.adaptiveTilingThreshold}
{
    Vector4f border = property.border;
    const Vector2f origin = -Scale(property.newSize, property.pivot);
    // Reads the border and the rule anew at each call, so the second call sees the changes made
    // below.
    const auto layOut = [&]
    { GetSourceAndDestinationRect(border, origin, property.newSize, property.oldSize, rule.isTiled, slices); };
    layOut();
    if (CountSpriteTiles(slices, rule) > kMostSpriteTiles)
    {
        border = Vector4f(0, 0, 0, 0);
        rule.isTiled = false;
        layOut();
    }
    for (int axis = 0; axis < 2; ++axis)
    {
        // Uses the border after a possible reset. With a pivot of 0, a size of 4 and borders of 1,
        // the lines are 0, 1, 3 and 4.
        const float edge = -property.pivot[axis] * property.oldSize[axis];
        const float otherEdge = property.oldSize[axis] + edge;
        const float places[] = {edge, edge + border[axis], otherEdge - border[axis + 2], otherEdge};
        std::copy_n(places, 4, lines[axis]);
    }
}

ShapeTiling::Band ShapeTiling::FindBand(float coordinate, int axis) const
{
    return coordinate >= lines[axis][kFarBorder] ? kFarBorder
           : coordinate >= lines[axis][kMiddle]  ? kMiddle
                                                 : kNearBorder;
}

const SpriteSlice* ShapeTiling::FindSlice(uint32_t region) const
{
    // Regions without a slice give null, so callers have to check.
    const SpriteSlice* found =
        std::find_if(slices.begin(), slices.end(), [=](const SpriteSlice& slice) { return slice.index == region; });
    return found != slices.end() ? found : nullptr;
}

TiledAxis::TiledAxis(const ShapeTiling& tiling, const SpriteSlice& slice, int axis)
    : band(ShapeTiling::GetBand(slice.index, axis))
    , sourceLength(axis == 0 ? slice.source.width : slice.source.height)
    , start(axis == 0 ? slice.destination.x : slice.destination.y)
    , length(axis == 0 ? slice.destination.width : slice.destination.height)
    , tiles(sourceLength, length, tiling.rule)
{
}

float TiledAxis::Map(float place, float tile) const
{
    if (place < 0)
        return IsOpenBelow() ? place : 0;
    if (place > sourceLength && IsOpenAbove())
        return place - sourceLength + std::min(length, tiles.length);
    // A cut tile ends early: with 2 units to a tile and half of it left, a place of 1.5 becomes 1.
    return std::min(place * (tiles.length / sourceLength), GetTileLength(tile));
}
