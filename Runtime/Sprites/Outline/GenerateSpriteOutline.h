#pragma once

#include "Runtime/Sprites/Outline/SpriteMeshGenerator.h"

class SharedMeshData;
class Texture2D;

/// Where a sprite lies in its texture, in pixels.
struct SpriteOutlineSource
{
    const Texture2D* texture = nullptr;
    Rectf rect;
    Vector2f offset;                      ///< from the rectangle's centre to the pivot
    const PathList2D* outlines = nullptr; ///< around its centre, instead of what the pixels show. May be empty.
};

/// Makes closed paths around what the sprite shows, counted from its pivot, in pixels. There are none if its pixels
/// can't be read.
PathList2D GenerateSpriteOutline(const SpriteOutlineSource& source, const SpriteMeshOptions& options);

/// Triangles that cover the sprite, with the same origin.
struct SpriteOutlineMesh
{
    dynamic_array<Vector2f> vertices{kMemTempAlloc};
    dynamic_array<uint16_t> indices{kMemTempAlloc}; ///< none: there is nothing to cover, or too much
    Rectf bounds;                                   ///< of the paths, from the rectangle's corner on
    Vector2f origin;                                ///< in the texture
};
SpriteOutlineMesh GenerateSpriteMesh(const SpriteOutlineSource& source, const SpriteMeshOptions& options,
                                     bool roundsToPixels);

/// The edges of a sprite's mesh that belong to a single triangle, as points one after the other. Several loops follow
/// each other.
Path2D GetMeshBoundaryOutline(const SharedMeshData& mesh);
