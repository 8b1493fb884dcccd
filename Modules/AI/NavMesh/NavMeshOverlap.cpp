/*
 * Finds the polygons whose bounds touch a box and hands them to a callback in batches.
 * QueryPolygons picks the surfaces, brings the box from the world's space into that of each
 * surface, and walks the sorted tiles there; QueryPolygonsInTile then asks the tile's tree, or
 * goes through all polygons when there is none. Only bounds are compared, so a callback may get
 * polygons that the box itself misses. FindNearestPoly measures the detail triangles of what it
 * gets. The tiles must not change while a callback runs.
 */
#include "Modules/AI/NavMesh/NavMesh.h"

#include <algorithm>

namespace
{
/// Hands polygons on, 32 at a time.
class PolyBatch
{
public:
    PolyBatch(const NavMeshTile& tile, NavMeshPolyRef tileRef, PolyQueryCallback& callback)
        : m_Tile(tile), m_TileRef(tileRef), m_Callback(callback)
    {
    }
    // Hands on the last batch, which may be partly filled, whichever way QueryPolygonsInTile
    // returns.
    ~PolyBatch() { Flush(); }

    void Add(int32_t index)
    {
        // Makes room before it stores: the 33rd polygon sends off the first 32 and takes place 0.
        if (m_Count == kCapacity)
            Flush();
        // Needs a tile reference with zeros in the bits of the index.
        m_Refs[m_Count] = m_TileRef | uint32_t(index);
        m_Polys[m_Count++] = &m_Tile.m_Polys[index];
    }

private:
    static constexpr int kCapacity = 32;

    void Flush()
    {
        if (m_Count > 0)
            m_Callback.Process(m_Tile, m_Refs, m_Polys, m_Count);
        m_Count = 0;
    }

    const NavMeshTile& m_Tile;
    const NavMeshPolyRef m_TileRef;
    PolyQueryCallback& m_Callback;
    int m_Count = 0;
    NavMeshPolyRef m_Refs[kCapacity];
    const NavMeshPoly* m_Polys[kCapacity];
};

/// Returns the cell, rounded down. Numbers that no cell has, and none at all, end at the outermost ones.
int32_t GetCell(float value)
{
    constexpr float kOutermost = 1 << 30;
    // A NaN fails the comparison and ends at the lowest cell. The limit keeps the conversion to
    // int32_t defined, and leaves room for the `x + 1` in QueryPolygons.
    const float limited = value > -kOutermost ? std::min(value, kOutermost) : -kOutermost;
    // The conversion cuts towards zero, so negative numbers are first moved down by almost one:
    // -0.25 becomes about -1.25, and then cell -1.
    return int32_t(limited >= 0 ? limited : limited - 0.99999994F);
}

uint16_t Quantize(float value)
{
    // NaN and negative numbers give 0. The upper limit comes before the cast, which is undefined
    // for a number that doesn't fit.
    return value > 0 ? uint16_t(std::min(value, 65535.0F)) : 0;
}

/// Looks at the triangle's corners first, then at its edges, and then at its face.
Vector3f ClosestPointOnTriangle(const Vector3f& p, const Vector3f& a, const Vector3f& b, const Vector3f& c)
{
    const Vector3f ab = b - a, ac = c - a, ap = p - a;
    const float d1 = Dot(ab, ap), d2 = Dot(ac, ap);
    if (d1 <= 0 && d2 <= 0)
        return a;
    const Vector3f bp = p - b;
    const float d3 = Dot(ab, bp), d4 = Dot(ac, bp);
    if (d3 >= 0 && d4 <= d3)
        return b;
    // vc, vb and va are in proportion to the weights of c, b and a. If one isn't positive, p lies
    // on or beyond the edge opposite that corner.
    const float vc = d1 * d4 - d3 * d2;
    if (vc <= 0 && d1 >= 0 && d3 <= 0)
        return a + ab * (d1 / (d1 - d3));
    const Vector3f cp = p - c;
    const float d5 = Dot(ab, cp), d6 = Dot(ac, cp);
    if (d6 >= 0 && d5 <= d6)
        return c;
    const float vb = d5 * d2 - d1 * d6;
    if (vb <= 0 && d2 >= 0 && d6 <= 0)
        return a + ac * (d2 / (d2 - d6));
    const float va = d3 * d6 - d5 * d4;
    if (va <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0)
        return b + (c - b) * ((d4 - d3) / ((d4 - d3) + (d5 - d6)));
    // Inside, the weights give the point. With a = (0, 0, 0), b = (4, 0, 0), c = (0, 0, 4) and p =
    // (1, 5, 1), va is 128, vb and vc are 64, and the result is (1, 0, 1).
    const float scale = 1 / (va + vb + vc);
    return a + ab * (vb * scale) + ac * (vc * scale);
}

struct FindNearestPolyCallback : PolyQueryCallback
{
    explicit FindNearestPolyCallback(const Vector3f& center) : m_Center(center) {}

    void Process(const NavMeshTile& tile, const NavMeshPolyRef* refs, const NavMeshPoly* const* polys,
                 int count) override
    {
        const Vector3f center = tile.ToLocal(m_Center);
        for (int i = 0; i < count; ++i)
        {
            const NavMeshPoly& poly = *polys[i];
            for (int n = 0; n < tile.GetDetail(poly).m_TriCount; ++n)
            {
                Vector3f corners[3];
                tile.GetDetailTriangle(poly, n, corners);
                const Vector3f point = ClosestPointOnTriangle(center, corners[0], corners[1], corners[2]);
                const float distance = SqrMagnitude(point - center);
                // Of equally near polygons the first stays. The point is kept in the space of its
                // own tile, so it must be converted with the tile of m_NearestRef.
                if (distance < m_NearestDistance)
                {
                    m_NearestDistance = distance;
                    m_NearestRef = refs[i];
                    m_NearestPoint = point;
                }
            }
        }
    }

    const Vector3f m_Center;
    NavMeshPolyRef m_NearestRef = 0;
    float m_NearestDistance = __FLT_MAX__;
    Vector3f m_NearestPoint = Vector3f::kZero; // in the tile's space
};
} // namespace

const NavMeshTile* NavMesh::FindTileAt(const NavMeshSurfaceData& surface, int32_t x, int32_t y) const
{
    const TileLocation wanted = {x, y, 0};
    const auto found = std::ranges::lower_bound(surface.m_Tiles, wanted, &TileLocation::IsBefore);
    // The search gives the first tile that isn't before the wanted place, which may be a different
    // one.
    return found != surface.m_Tiles.end() && found->IsAtSamePlaceAs(wanted) ? &m_Tiles[found->tileIndex] : nullptr;
}

void NavMesh::QueryPolygons(int32_t agentTypeId, const Vector3f& center, const Vector3f& extents,
                            PolyQueryCallback& callback, int32_t surfaceId) const
{
    const MinMaxAABB box(center - extents, center + extents);
    if (box.IsEmpty())
        return; // also when something is NaN
    for (const NavMeshSurfaceData& surface : m_Surfaces)
    {
        MinMaxAABB shared;
        // A surface id of 0 stands for all surfaces, and an agent type of -1 for all types.
        if ((surfaceId != 0 && surface.m_Id != surfaceId) ||
            (agentTypeId != -1 && surface.m_Settings.agentTypeID != agentTypeId) || surface.m_WorldBounds.IsEmpty() ||
            !IntersectionOfMinMaxAABB(box, surface.m_WorldBounds, shared))
            continue;
        // On a turned surface this is the box around the turned box, and so larger than what was
        // asked for.
        const AABB local = InverseTransformAABBByPose(shared.ToAABB(), surface.m_Position, surface.m_Rotation);
        // With 64 cells of 0.25, a tile is 16 long, and a box from -8 to 24 covers the tiles -1 to
        // 1. The z axis counts as the tile's y.
        const float tileSize = float(surface.m_Settings.tileSize) * surface.m_Settings.cellSize;
        const Vector3f low = local.GetMin() * (1 / tileSize), high = local.GetMax() * (1 / tileSize);
        const int32_t xmin = GetCell(low.x), xmax = GetCell(high.x), ymin = GetCell(low.z), ymax = GetCell(high.z);

        // From tile to tile, however many empty cells lie between them.
        const auto end = surface.m_Tiles.end();
        const auto find = [&](int32_t x, int32_t y) {
            return std::ranges::lower_bound(surface.m_Tiles, TileLocation{x, y, 0}, &TileLocation::IsBefore);
        };
        // Tiles are sorted by x, then by y. For x from 0 to 1 and y from 2 to 3, the tile (0, 7)
        // makes the search jump to the first one from (1, 2) on. Both jumps lead forward, so the
        // loop ends.
        for (auto tile = find(xmin, ymin); tile != end && tile->x <= xmax;)
        {
            if (tile->y < ymin)
                tile = find(tile->x, ymin);
            else if (tile->y > ymax)
                tile = find(tile->x + 1, ymin);
            else
                QueryPolygonsInTile(m_Tiles[tile++->tileIndex], local.GetCenter(), local.GetExtent(), callback);
        }
    }
}

void NavMesh::QueryPolygonsInTile(const NavMeshTile& tile, const Vector3f& center, const Vector3f& extents,
                                  PolyQueryCallback& callback) const
{
    const NavMeshTileHeader& header = *tile.m_Header;
    const Vector3f qmin = center - extents, qmax = center + extents;
    PolyBatch batch(tile, GetTileRef(&tile), callback);
    if (!tile.m_BVTree)
    {
        for (int32_t i = 0; i < header.polyCount; ++i)
        {
            MinMaxAABB bounds;
            for (int vertex = 0; vertex < tile.m_Polys[i].m_VertCount; ++vertex)
                bounds.Encapsulate(tile.m_Verts[tile.m_Polys[i].m_Verts[vertex]]);
            const NavMeshPolyDetail& detail = tile.m_DetailMeshes[i]; // may lie higher, or lower
            for (int vertex = 0; vertex < detail.m_VertCount; ++vertex)
                bounds.Encapsulate(tile.m_DetailVerts[detail.m_VertBase + vertex]);
            if (IntersectMinMaxAABB(bounds, MinMaxAABB(qmin, qmax)))
                batch.Add(i);
        }
        return;
    }

    uint16_t low[3], high[3];
    for (int i = 0; i < 3; ++i)
    {
        // Limited to the tile's box first, as the tree's numbers count from its lower corner.
        const auto limit = [&](float value)
        { return (std::min(std::max(value, header.bmin[i]), header.bmax[i]) - header.bmin[i]) * header.bvQuantFactor; };
        // Rounding only widens the range: if both limits come to 7.3, low becomes 6 and high 9.
        // Thus no polygon is lost to it.
        low[i] = Quantize(limit(qmin[i])) & 0xFFFE;
        high[i] = Quantize(limit(qmax[i]) + 1) | 1;
    }
    const NavMeshBVNode* const end = tile.m_BVTree + header.bvNodeCount - 1;
    for (const NavMeshBVNode* node = tile.m_BVTree; node < end;)
    {
        const bool overlaps = node->m_BMin[0] <= high[0] && node->m_BMax[0] >= low[0] && node->m_BMin[1] <= high[1] &&
                              node->m_BMax[1] >= low[1] && node->m_BMin[2] <= high[2] && node->m_BMax[2] >= low[2];
        const bool isLeaf = node->m_Index >= 0;
        if (overlaps && isLeaf)
            batch.Add(node->m_Index);
        // Children follow their parent. An inner node that doesn't overlap holds the negated
        // number of nodes to its end: -5 skips five. After a leaf it is always one step.
        node += overlaps || isLeaf ? 1 : -node->m_Index;
    }
}

NavMeshPolyRef NavMesh::FindNearestPoly(int32_t agentTypeId, const Vector3f& center, const Vector3f& extents,
                                        Vector3f* point, int32_t surfaceId) const
{
    FindNearestPolyCallback nearest(center);
    QueryPolygons(agentTypeId, center, extents, nearest, surfaceId);
    // When nothing was found, the caller's point stays as it was. Otherwise it may lie outside the
    // box, since only the polygon's bounds had to touch that.
    if (point && nearest.m_NearestRef)
        *point = GetTileByRef(nearest.m_NearestRef)->ToWorld(nearest.m_NearestPoint);
    return nearest.m_NearestRef;
}
