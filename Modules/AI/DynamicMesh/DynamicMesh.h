#pragma once

#include "Modules/AI/DynamicMesh/VertexWelder.h"
#include "Modules/AI/NavMesh/NavMeshTileFormat.h"

/// A polygon, convex and clockwise as seen from above.
struct DynamicPoly
{
    uint16_t m_Neis[kNavMeshVertsPerPoly] = {}; ///< for each edge the neighbour + 1, or 0
    uint16_t m_Verts[kNavMeshVertsPerPoly] = {};
    uint8_t m_VertCount = 0;
    bool m_Clipped = false; ///< a piece that was cut off a polygon
};

/// A tile's polygons, while holes are cut into them. Positions are relative to the tile's middle.
///
///     DynamicMesh mesh(tile, tolerance);
///     ClipPolys(mesh, cuts);
///     mesh.FindNeighbors();
///
/// For one job.
class DynamicMesh
{
public:
    /// Makes a mesh. The tile's vertices and polygons keep their places. Vertices that are nearer to each other than
    /// the tolerance count as one.
    DynamicMesh(const NavMeshTileLayout& tile, float tolerance);

    /// Adds a polygon of three to six corners. Once there are more than a tile can have, they are left out.
    void AddPolygon(const dynamic_array<Vector3f>& corners, uint32_t sourcePoly);
    /// Removes a polygon. The last one takes its place.
    void RemovePoly(size_t index);
    void GetCorners(const DynamicPoly& poly, dynamic_array<Vector3f>& corners) const;

    /// Drops invalid polygons and vertices that nobody uses, and joins the others.
    void FindNeighbors();

    dynamic_array<DynamicPoly> m_Polys{kMemTempAlloc};
    dynamic_array<uint32_t> m_SourcePolys{kMemTempAlloc}; ///< for each the tile's polygon from which it was cut
    dynamic_array<Vector3f> m_Verts{kMemTempAlloc};
    float m_Epsilon;

private:
    bool IsDegenerate(const DynamicPoly& poly) const;
    void CollapseAndRemovePoly(size_t index);
    void RemoveDuplicateVerts();
    void CompactVertices();
    void ConnectPolys();

    VertexWelder<2048> m_Welder;
};

inline Vector3f GetTileCenter(const NavMeshTileLayout& tile)
{
    return (tile.m_Header->bmin + tile.m_Header->bmax) * 0.5F;
}
