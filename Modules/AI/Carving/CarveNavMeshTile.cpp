/*
 * Cuts the shapes of obstacles out of a baked tile and builds a new tile from what is left. Shapes
 * are moved into the surface's space, and CutBuilder turns each into cuts: groups of connected
 * polygons with upright planes around the ground that the shape covers. All cuts are collected
 * before ClipPolys applies them to a dynamic copy of the tile. Then heights, neighbours and detail
 * are made again from the copy and the baked source, which itself isn't changed.
 */
#include "Modules/AI/Carving/CarveNavMeshTile.h"

#include "Modules/AI/DynamicMesh/SourceDetailMesh.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>

namespace
{
/// The shapes of obstacles, as holes for the polygons below them.
class CutBuilder
{
public:
    // Keeps references, so `source` must outlive the builder. The bounds are taken once here, as
    // AddShape goes through them for each shape.
    CutBuilder(const SourceDetailMesh& source, float tolerance)
        : m_Source(source), m_Tile(source.GetTile()), m_Tolerance(tolerance)
    {
        for (int32_t i = 0; i < m_Tile.m_Header->polyCount; ++i)
            m_PolyBounds.push_back(source.GetPolyBounds(i));
    }

    /// The shape is in the tile's space.
    void AddShape(dynamic_array<CarveCut>& cuts, const NavMeshCarveShape& shape, float agentHeight, float agentRadius)
    {
        // Points are relative to the tile's centre from here on. ReachesBorder counts on that.
        const Vector3f center = m_Source.GetCenter(), slack(m_Tolerance, m_Tolerance, m_Tolerance);
        CalcCarveShapePoints(m_ShapePoints, shape, center);
        CarveHull hull;
        if (m_ShapePoints.empty() || !BuildCarveHull(hull, shape, center, m_ShapePoints, agentHeight, agentRadius))
            return;
        // Polygons that the hull misses by no more than the tolerance become candidates, too.
        hull.bounds.m_Min -= slack;
        hull.bounds.m_Max += slack;

        // Floors above each other that don't meet below the shape get a hole each.
        m_IsCandidate.clear();
        for (const MinMaxAABB& bounds : m_PolyBounds)
            m_IsCandidate.push_back(IntersectMinMaxAABB(bounds, hull.bounds));
        // CollectGroup clears the flags of what it takes, so a candidate ends up in one group and
        // this loop passes over it later.
        for (size_t i = 0; i < m_IsCandidate.size(); ++i)
            if (m_IsCandidate[i])
            {
                CarveCut cut;
                CollectGroup(cut.polygons, i);
                if (FitToSurface(cut, hull))
                    cuts.push_back(std::move(cut));
            }
    }

private:
    /// Takes a candidate, and all that hang together with it.
    void CollectGroup(dynamic_array<uint32_t>& group, uint32_t first)
    {
        m_IsCandidate[first] = false;
        group.push_back(first);
        // The group is its own queue: it grows while the loop runs, so the size must be read anew
        // each time.
        for (size_t i = 0; i < group.size(); ++i)
        {
            const NavMeshPoly& poly = m_Tile.m_Polys[group[i]];
            for (int edge = 0; edge < poly.m_VertCount; ++edge)
            {
                const uint16_t neighbour = poly.m_Neis[edge];
                // Neighbours are stored one higher than their index: 4 is polygon 3. From
                // kNavMeshBorder on they lead out of the tile.
                if (neighbour == 0 || neighbour >= kNavMeshBorder || !m_IsCandidate[neighbour - 1])
                    continue;
                // Cleared when the polygon is added, not when its turn comes, or two neighbours
                // could both add it.
                m_IsCandidate[neighbour - 1] = false;
                group.push_back(neighbour - 1);
            }
        }
    }

    /// The hole has upright walls around what the hull covers of the ground. Returns false when that is nothing.
    bool FitToSurface(CarveCut& cut, const CarveHull& hull) const
    {
        dynamic_array<Vector2f> points(kMemTempAlloc), outline(kMemTempAlloc);
        // The test also gathers: the surface points of all polygons pile up in `points`, and a
        // polygon that adds none is dropped from the cut.
        erase_if(cut.polygons,
                 [&](uint32_t poly)
                 {
                     const size_t before = points.size();
                     CollectClippedSurface(points, m_Source, poly, hull.bounds, hull.planes, m_Tolerance);
                     return points.size() == before;
                 });
        if (points.empty())
            return false;
        ConvexHull2D(outline, points);
        // At the border the outline stays exact. Each tile sees its own half of the hole, and
        // simplifying the halves apart could leave them not matching. The y of these 2D points is
        // the tile's z.
        if (outline.size() >= 3 && !ReachesBorder(outline))
            SimplifyHull2D(outline, m_Tolerance);
        // Asked again, since simplifying can leave less than a triangle, which encloses nothing.
        if (outline.size() < 3)
            return false;
        for (size_t i = 0; i < outline.size(); ++i)
        {
            constexpr float kMinLength = 0.00001F;
            const Vector2f &point = outline[i], edge = outline[(i + 1) % outline.size()] - point;
            const float length = Magnitude(edge);
            // Edges of almost no length have no usable direction, and dividing by the length would
            // blow up. For an edge from (2, 0) to (2, 4) the normal is (-1, 0, 0) and the distance
            // 2: the plane is 0 where x is 2.
            if (length > kMinLength)
                cut.planes.emplace_back(-edge.y / length, 0.0F, edge.x / length,
                                        (edge.y * point.x - edge.x * point.y) / length);
        }
        return true;
    }

    /// Whether the outline reaches the tile's border. The next tile then has the other half of the hole.
    bool ReachesBorder(const dynamic_array<Vector2f>& outline) const
    {
        constexpr float kNear = 0.01F;
        // Half the tile's size, as points count from its centre. With a half of 8, a point at
        // -7.995 is 0.005 from the border and reaches it.
        const Vector3f half = (m_Tile.m_Header->bmax - m_Tile.m_Header->bmin) * 0.5F;
        return std::any_of(outline.begin(), outline.end(),
                           [&](const Vector2f& point)
                           { return half.x - std::abs(point.x) < kNear || half.z - std::abs(point.y) < kNear; });
    }

    const SourceDetailMesh& m_Source;
    const NavMeshTileLayout& m_Tile;
    const float m_Tolerance;
    dynamic_array<MinMaxAABB> m_PolyBounds{kMemTempAlloc};
    dynamic_array<Vector3f> m_ShapePoints{kMemTempAlloc};
    // Belongs to the shape in hand, with one flag per polygon in the order of m_PolyBounds.
    dynamic_array<bool> m_IsCandidate{kMemTempAlloc};
};

/// Moves a shape from the world into the space of the tile's surface.
NavMeshCarveShape TransformShape(const NavMeshCarveShape& shape, const Matrix4x4f& worldToSurface)
{
    // The copy keeps the extents, which hold because the surface is moved and turned but not
    // scaled.
    NavMeshCarveShape result = shape;
    result.m_Center = worldToSurface.MultiplyPoint3(shape.m_Center);
    result.m_XAxis = worldToSurface.MultiplyVector3(shape.m_XAxis);
    result.m_YAxis = worldToSurface.MultiplyVector3(shape.m_YAxis);
    result.m_ZAxis = worldToSurface.MultiplyVector3(shape.m_ZAxis);
    // The box around the turned corners, so it can be larger than the shape needs.
    result.m_Bounds = TransformMinMaxAABBCorners(shape.m_Bounds, worldToSurface);
    return result;
}
} // namespace

CarveResult CarveNavMeshTile(uint8_t*& data, uint32_t& dataSize, const uint8_t* tileData,
                             const dynamic_array<NavMeshCarveShape>& shapes, const Vector3f& surfacePosition,
                             const Quaternionf& surfaceRotation, float agentHeight, float agentRadius,
                             float weldTolerance)
{
    // Set first, so that the early returns leave no data behind.
    data = nullptr;
    dataSize = 0;
    if (shapes.empty())
        return kCarveResultRestore;
    NavMeshTileLayout tile;
    if (!GetTileDataLayout(tileData, tile))
        return kCarveResultInvalid;

    const SourceDetailMesh source(tile);
    CutBuilder builder(source, weldTolerance);
    dynamic_array<CarveCut> cuts(kMemTempAlloc);
    Matrix4x4f worldToSurface;
    worldToSurface.SetTRInverse(surfacePosition, surfaceRotation);
    for (const NavMeshCarveShape& shape : shapes)
        builder.AddShape(cuts, TransformShape(shape, worldToSurface), agentHeight, agentRadius);

    DynamicMesh mesh(tile, weldTolerance);
    // No polygon was cut, so the baked tile can be used as it is.
    if (!ClipPolys(mesh, cuts))
        return kCarveResultRestore;
    ProjectVertices(mesh, source);
    mesh.FindNeighbors();
    // All ground is gone. The result is "carved" without data, which tells the caller to remove
    // the tile and put nothing in its place.
    if (mesh.m_Polys.empty())
        return kCarveResultCarved;
    dynamic_array<DetailMeshResult> details(kMemTempAlloc);
    ClipDetailMesh(details, mesh, source);
    data = DynamicMeshToTile(mesh, source, details, dataSize);
    return kCarveResultCarved;
}
