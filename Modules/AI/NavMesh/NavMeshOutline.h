#pragma once

#include "Modules/AI/NavMesh/NavMeshTileFormat.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Vector2f.h"

/// The outline of a polygon, taken from its triangles, with four edges side by side: searches ask every polygon that
/// they come across which of its points is nearest. Everything is in the tile's space.
struct alignas(64) NavMeshOutline
{
    /// Makes an outline for each polygon of a tile, in one block of the AI's memory. Returns null when there is no
    /// memory.
    static NavMeshOutline* MakeAll(const NavMeshTileLayout& tile);

    /// Whether the polygon may lie above or below the position. False only where it surely doesn't.
    bool MayLieOver(const Vector3f& position) const
    {
        return position.x >= min.x && position.x <= max.x && position.z >= min.y && position.z <= max.y;
    }
    /// Finds the nearest point of the outline. Returns false when it has no edge.
    bool FindNearestPoint(const Vector3f& position, Vector3f& nearest) const;

    struct FourEdges
    {
        /// Replaces the nearest point if one of these edges has a nearer one.
        void FindNearerPoint(const Vector3f& position, float& distanceSqr, Vector3f& nearest) const;

        Float4 x, y, z;    // where the edges begin. Missing ones are infinitely far away
        Float4 dx, dy, dz; // from the begin of each edge to its end
    };
    FourEdges edges;
    const FourEdges* moreEdges; // those beyond the first four
    uint32_t moreCount;
    bool hasArea;      // false: the corners lie on one line, and no ray enters the polygon
    Vector2f min, max; // a little more than the polygon covers, seen from above
};
static_assert(sizeof(NavMeshOutline) == 128); // two cache lines
