#pragma once

#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Sprites/Polygon2D.h"
#include "Runtime/Sprites/SpriteTilingProperty.h"

// The shape of a 2D collider that follows its sprite, where that is sliced or tiled. Shapes are in the sprite's own
// size, around its pivot; what comes out covers what the renderer draws, a path for each tile and each path.
//
//     ScheduleTiledPolygonShape(fence, property, polygon.GetPaths(), tiled);
//     SyncFence(fence);                         // until then, all of them must stay where they are
//
// Parts that lie outside of the sprite are moved with its border there; without a border they are left out. Where the
// renderer gives up, and draws a single stretched sprite, the shape is stretched, too.

/// Adds to the paths that there are.
void ScheduleTiledPolygonShape(JobFence& fence, const SpriteTilingProperty& property, const PathList2D& shape,
                               PathList2D& tiled);
/// Gives the corners of rectangles, which replace the paths. When nothing of the box is left, the paths stay.
void ScheduleTiledBoxShape(JobFence& fence, const SpriteTilingProperty& property, const Vector2f& min,
                           const Vector2f& max, PathList2D& tiled);
