#pragma once

#include "Modules/Tilemap/Tilemap.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Sprites/Polygon2D.h"

/// What collides of a tile, around its place: the shape of its sprite, or a whole cell. Each is found out once.
///
///     const int32_t outline = outlines.Find(tilemap, tile, 0);
///     outlines.Get(outline)
class TileOutlines
{
public:
    static constexpr int32_t kNothing = INT32_MIN;

    /// Returns the number by which the tile's outline is kept. `extrusion` is the distance by which outlines grow.
    int32_t Find(const Tilemap& tilemap, const Tile& tile, float extrusion);
    /// Returns the outline of that number. Any thread may call it, as long as nobody calls Find.
    const PathList2D& Get(int32_t outline) const { return m_Outlines.find(outline)->second; }
    /// Returns the outline cut into convex pieces.
    const PathList2D& GetPieces(int32_t outline, bool useDelaunay);

    void Clear();
    void ClearPieces() { m_Pieces.clear(); }
    void ClearCell(); ///< called when the grid has changed

private:
    static constexpr int32_t kCell = 0; // the number of a whole cell. All others are the instance IDs of sprites.
    using Cache = core::hash_map<int32_t, PathList2D>;

    Cache m_Outlines{kMemPhysics2D};
    Cache m_Pieces{kMemPhysics2D};
};
