/*
 * Writes a cut mesh as a new tile in one block of memory. MakeHeader first counts what the tile
 * will hold, which gives the size of the block, and then the polygons are written with their
 * neighbours, areas and detail. A polygon's detail is copied from the source tile if it is
 * unchanged, taken from its result if there is one, and otherwise made as a plain fan. Counting
 * and writing must choose alike, or the data would not fit the block. The mesh has to be connected
 * by FindNeighbors before, and the results follow the order of its polygons.
 */
#include "Modules/AI/DynamicMesh/SourceDetailMesh.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"
#include "Runtime/Allocator/Allocate.h"

#include <cmath>
#include <cstring>

namespace
{
// Which edges of a triangle lie on the outline of its polygon.
constexpr uint16_t kFirstEdge = 1, kSecondEdge = 4, kThirdEdge = 16;

/// An edge along the tile's border leads to the next tile.
uint16_t GetBorderCode(const Vector3f& a, const Vector3f& b, const NavMeshTileHeader& header)
{
    constexpr float kTolerance = 0.01F;
    const auto liesAt = [&](int axis, float border)
    { return std::abs(a[axis] - border) < kTolerance && std::abs(b[axis] - border) < kTolerance; };
    const float dx = b.x - a.x, dz = b.z - a.z;
    // A clockwise polygon inside the tile runs along the +X border towards smaller z, and so on
    // around. Checking the direction keeps the opposite edge of a very thin polygon from counting
    // as border too. With bmax.x at 10, the edge from (10, 0, 4) to (10, 0, 2) leads to +X.
    return dz < 0 && liesAt(0, header.bmax.x)   ? kNavMeshBorder | kSidePlusX
           : dx > 0 && liesAt(2, header.bmax.z) ? kNavMeshBorder | kSidePlusZ
           : dz > 0 && liesAt(0, header.bmin.x) ? kNavMeshBorder | kSideMinusX
           : dx < 0 && liesAt(2, header.bmin.z) ? kNavMeshBorder | kSideMinusZ
                                                : 0;
}

/// Writes one polygon's detail behind another's.
struct DetailWriter
{
    void AddCopy(const NavMeshTileLayout& source, uint32_t poly)
    {
        const NavMeshPolyDetail& detail = source.m_DetailMeshes[poly];
        *record++ = {vertCount, triCount, detail.m_VertCount, detail.m_TriCount};
        std::copy_n(source.m_DetailVerts + detail.m_VertBase, detail.m_VertCount, vertices + vertCount);
        // The triangles count their vertices from the polygon's own start, so they stay right at
        // another place in the arrays. They also refer to the polygon's corners, which is why
        // IsCopy compares the number of corners.
        std::copy_n(source.m_DetailTris + detail.m_TriBase, detail.m_TriCount, triangles + triCount);
        vertCount += detail.m_VertCount;
        triCount += detail.m_TriCount;
    }

    void AddResult(const DetailMeshResult& result, const Vector3f* polyCorners, uint16_t cornerCount)
    {
        const uint16_t count = result.m_Indices.size() / 3;
        *record++ = {vertCount, triCount, uint16_t(result.m_Verts.size()), count};
        std::copy_n(result.m_Verts.data(), result.m_Verts.size(), vertices + vertCount);
        vertCount += result.m_Verts.size();

        dynamic_array<uint8_t> edges(kMemTempAlloc); // on which each vertex lies, a bit for each
        for (const Vector3f& vertex : result.m_Verts)
        {
            // The square of 0.01. Height is ignored, as the detail may lie above or below the
            // straight edge.
            constexpr float kToleranceSqr = 0.0001F;
            uint8_t& mask = edges.emplace_back(0);
            float t;
            for (int i = 0; i < cornerCount; ++i)
                if (DistancePointSegmentSqr2D(vertex, polyCorners[i], polyCorners[(i + 1) % cornerCount], t) <
                    kToleranceSqr)
                    mask |= 1 << i;
        }
        for (size_t i = 0; i + 2 < result.m_Indices.size(); i += 3)
        {
            const uint16_t a = result.m_Indices[i], b = result.m_Indices[i + 1], c = result.m_Indices[i + 2];
            // Numbers below cornerCount mean the polygon's corners, so the result's own vertices
            // come behind them. A side is on the outline if both its ends lie on the same edge: in
            // a quad, a vertex at corner 0 has the bits 1 and 8, one along edge 0 has 1, and they
            // share 1.
            triangles[triCount++] = {{uint16_t(cornerCount + a), uint16_t(cornerCount + b), uint16_t(cornerCount + c)},
                                     uint16_t((edges[a] & edges[b] ? kFirstEdge : 0) |
                                              (edges[b] & edges[c] ? kSecondEdge : 0) |
                                              (edges[c] & edges[a] ? kThirdEdge : 0))};
        }
    }

    void AddFan(uint16_t cornerCount)
    {
        *record++ = {0, triCount, 0, uint16_t(cornerCount - 2)};
        // Five corners give the triangles 0 1 2, 0 2 3 and 0 3 4. The middle side is on the
        // outline in each, the first side just in the first triangle and the last side just in the
        // last. No vertices are needed besides the corners.
        for (uint16_t i = 2; i < cornerCount; ++i)
            triangles[triCount++] = {
                {0, uint16_t(i - 1), i},
                uint16_t((i == 2 ? kFirstEdge : 0) | kSecondEdge | (i == cornerCount - 1 ? kThirdEdge : 0))};
    }

    NavMeshPolyDetail* record;
    Vector3f* vertices;
    NavMeshDetailTriangle* triangles;
    // These are both the totals so far and the places where the next polygon's detail begins. The
    // record pointer moves on, while the other two stay at the start of their arrays.
    uint32_t vertCount = 0;
    uint32_t triCount = 0;
};

/// Whether a polygon is still the one of the source tile. Even if no hole has clipped it, it may have lost a corner to
/// a neighbour that has shrunk to nothing.
bool IsCopy(const DynamicMesh& mesh, const NavMeshTileLayout& source, size_t poly)
{
    // A corner that was merely swapped for a nearby one by CollapseAndRemovePoly leaves the
    // polygon a copy.
    return !mesh.m_Polys[poly].m_Clipped &&
           mesh.m_Polys[poly].m_VertCount == source.m_Polys[mesh.m_SourcePolys[poly]].m_VertCount;
}

/// Counts all that the tile will hold.
NavMeshTileHeader MakeHeader(const DynamicMesh& mesh, const NavMeshTileLayout& source,
                             const dynamic_array<DetailMeshResult>& results)
{
    // The bounds and whatever isn't counted below are those of the source tile.
    NavMeshTileHeader header = *source.m_Header;
    header.polyCount = header.detailMeshCount = mesh.m_Polys.size();
    header.vertCount = mesh.m_Verts.size();
    // The new tile gets no nodes, since those of the source belong to its old polygons.
    header.detailVertCount = header.detailTriCount = header.bvNodeCount = 0;
    for (size_t i = 0; i < mesh.m_Polys.size(); ++i)
    {
        const NavMeshPolyDetail& detail = source.m_DetailMeshes[mesh.m_SourcePolys[i]];
        const bool isCopy = IsCopy(mesh, source, i);
        header.detailVertCount += isCopy ? detail.m_VertCount : results[i].m_Verts.size();
        // The same three cases as in DynamicMeshToTile. A fan has two triangles fewer than the
        // polygon has corners.
        header.detailTriCount += isCopy                         ? detail.m_TriCount
                                 : results[i].m_Indices.empty() ? mesh.m_Polys[i].m_VertCount - 2
                                                                : results[i].m_Indices.size() / 3;
    }
    return header;
}
} // namespace

uint8_t* DynamicMeshToTile(const DynamicMesh& mesh, const SourceDetailMesh& source,
                           const dynamic_array<DetailMeshResult>& results, uint32_t& size)
{
    const NavMeshTileLayout& sourceTile = source.GetTile();
    const NavMeshTileHeader header = MakeHeader(mesh, sourceTile, results);
    size = GetTileDataSize(header);
    // Failure is expected and leads to null, though the size is already set then. On success the
    // block passes to the caller.
    auto* data = static_cast<uint8_t*>(AllocateWithLabel(size, 16, kMemAI, kMemoryFailureExpected));
    if (!data)
        return nullptr;
    // Places that aren't written later, such as the neighbours of missing corners, must be 0.
    memset(data, 0, size);
    // The layout is worked out from the counts in the header, so the header has to be in the block
    // first.
    memcpy(data, &header, sizeof(header));
    NavMeshTileLayout tile;
    GetTileDataLayout(data, tile);

    auto* vertices = const_cast<Vector3f*>(tile.m_Verts);
    // Back from positions relative to the middle to those of the tile. The border check below
    // compares them with the header's bounds.
    for (size_t i = 0; i < mesh.m_Verts.size(); ++i)
        vertices[i] = mesh.m_Verts[i] + source.GetCenter();
    DetailWriter details = {const_cast<NavMeshPolyDetail*>(tile.m_DetailMeshes),
                            const_cast<Vector3f*>(tile.m_DetailVerts),
                            const_cast<NavMeshDetailTriangle*>(tile.m_DetailTris)};
    for (size_t i = 0; i < mesh.m_Polys.size(); ++i)
    {
        const DynamicPoly& from = mesh.m_Polys[i];
        const uint8_t count = from.m_VertCount;
        NavMeshPoly& poly = const_cast<NavMeshPoly&>(tile.m_Polys[i]);
        std::copy_n(from.m_Verts, kNavMeshVertsPerPoly, poly.m_Verts);
        poly.m_VertCount = count;
        poly.m_Area = sourceTile.m_Polys[mesh.m_SourcePolys[i]].m_Area;
        // One bit for each area, so area 3 gives 8. The mask keeps the shift below 32.
        poly.m_Flags = 1u << (poly.m_Area & 31);
        Vector3f corners[kNavMeshVertsPerPoly];
        for (int j = 0; j < count; ++j)
            corners[j] = vertices[from.m_Verts[j]];
        // A neighbour within the tile comes first. Without one, the edge leads across the border
        // or is a wall, which is 0.
        for (int j = 0; j < count; ++j)
            poly.m_Neis[j] =
                from.m_Neis[j] ? from.m_Neis[j] : GetBorderCode(corners[j], corners[(j + 1) % count], header);

        if (IsCopy(mesh, sourceTile, i))
            details.AddCopy(sourceTile, mesh.m_SourcePolys[i]);
        else if (!results[i].m_Indices.empty())
            details.AddResult(results[i], corners, count);
        else
            details.AddFan(count);
    }
    return data;
}
