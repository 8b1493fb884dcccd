#pragma once

#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Rectf.h"

#include <array>
#include <cstdint>

// These structs describe the shapes that scripts want.

/// Numbers that are copied into every vertex of a shape, for the toolkit's shader.
struct ShapeIds
{
    uint32_t isSet; ///< 0 if the shape has no such numbers
    uint8_t firstPageId;
    uint8_t secondPageId;
    uint8_t id;
    uint8_t unused;
};
static_assert(sizeof(ShapeIds) == 8);

/// The horizontal and vertical radii of the corners: top left, top right, bottom right, bottom left.
using CornerRadii = std::array<Vector2f, 4>;

/// The border of a rectangle. Its sides are in the order left, top, right, bottom.
struct BorderParams
{
    Rectf rect;
    std::array<ColorRGBAf, 4> colors;
    std::array<float, 4> widths;
    CornerRadii radii;
    std::array<ShapeIds, 4> ids;
};
static_assert(sizeof(BorderParams) == 160);

struct RectParams
{
    Rectf rect;
    Rectf subRect;  ///< the part of the sprite's frame that is there, from 0 to 1; only slices look at it
    Rectf uv;       ///< the part of the texture, whose y goes up
    Rectf uvRegion; ///< at last, a place in the texture is scaled by its size and moved by its corner
    ColorRGBAf color;
    uint32_t unused;
    CornerRadii radii;
    Vector2f spriteSize;           ///< the size of the sprite's frame, in texels
    Vector2f textureSize;          ///< in pixels
    float texelsPerSlice;          ///< what a slice of 1 takes of the texture
    std::array<int32_t, 4> slices; ///< left, top, right, bottom
    float sliceScale;              ///< what a slice of 1 takes of the rectangle
    ShapeIds ids;
};
static_assert(sizeof(RectParams) == 164);
