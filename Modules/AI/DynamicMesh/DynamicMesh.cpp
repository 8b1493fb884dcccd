/*
 * Holds a tile's polygons while they are cut up, and then makes a connected mesh of them again.
 * The constructor takes over the tile, and AddPolygon and RemovePoly change the set while keeping
 * m_Polys and m_SourcePolys in step. FindNeighbors comes last: it collapses slivers, drops
 * repeated corners, renumbers the vertices and finally links the edges. Neighbours are stored as
 * positions in m_Polys, so adding or removing polygons afterwards makes them stale.
 */
#include "Modules/AI/DynamicMesh/DynamicMesh.h"

#include "Modules/AI/NavMesh/NavigationGeometry.h"

// Codes of neighbours are below kNavMeshBorder, and indices have 16 bits.
constexpr size_t kMaxPolys = kNavMeshBorder - 2;
// Leaves room for all corners of one more polygon, because AddPolygon checks before it welds them.
constexpr size_t kMaxVertices = 0xFFFF - kNavMeshVertsPerPoly;

DynamicMesh::DynamicMesh(const NavMeshTileLayout& tile, float tolerance)
    : m_Epsilon(tolerance), m_Welder(m_Verts, tolerance)
{
    // Near zero, floats are finer than far out in the world, so the cutting works with smaller
    // errors. DynamicMeshToTile adds the center again.
    const Vector3f center = GetTileCenter(tile);
    // Each vertex is added at its old place, even when it is near another, so the polygons'
    // indices can be copied unchanged below.
    for (int32_t i = 0; i < tile.m_Header->vertCount; ++i)
        m_Welder.AddVertex(tile.m_Verts[i] - center);
    for (int32_t i = 0; i < tile.m_Header->polyCount; ++i)
    {
        const NavMeshPoly& source = tile.m_Polys[i];
        DynamicPoly& poly = m_Polys.emplace_back();
        std::copy_n(source.m_Verts, source.m_VertCount, poly.m_Verts);
        poly.m_VertCount = source.m_VertCount;
        m_SourcePolys.push_back(i);
    }
}

void DynamicMesh::AddPolygon(const dynamic_array<Vector3f>& corners, uint32_t sourcePoly)
{
    if (m_Polys.size() >= kMaxPolys || m_Verts.size() >= kMaxVertices)
        return;
    DynamicPoly poly;
    poly.m_Clipped = true;
    // Near corners may get the same index here. RemoveDuplicateVerts sorts that out later. There
    // must be no more than kNavMeshVertsPerPoly corners, which TryMergePolys sees to for merged
    // pieces.
    for (const Vector3f& corner : corners)
        poly.m_Verts[poly.m_VertCount++] = m_Welder.Weld(corner, true);
    m_Polys.push_back(poly);
    m_SourcePolys.push_back(sourcePoly);
}

void DynamicMesh::RemovePoly(size_t index)
{
    // Both arrays have to move the same element. A loop that removes must look at the same index
    // again, as another polygon is there now.
    m_Polys.erase_swap_back(&m_Polys[index]);
    m_SourcePolys.erase_swap_back(&m_SourcePolys[index]);
}

void DynamicMesh::GetCorners(const DynamicPoly& poly, dynamic_array<Vector3f>& corners) const
{
    corners.clear();
    for (int i = 0; i < poly.m_VertCount; ++i)
        corners.push_back(m_Verts[poly.m_Verts[i]]);
}

void DynamicMesh::FindNeighbors()
{
    // Slivers go first, since collapsing them gives other polygons repeated corners. Linking has
    // to wait until no polygon or vertex changes its number any more.
    for (size_t i = 0; i < m_Polys.size();)
        if (IsDegenerate(m_Polys[i]))
            CollapseAndRemovePoly(i);
        else
            ++i;
    RemoveDuplicateVerts();
    CompactVertices();
    ConnectPolys();
}

/// Whether the polygon is turned around, or thinner than a hundredth of the tolerance.
bool DynamicMesh::IsDegenerate(const DynamicPoly& poly) const
{
    if (poly.m_VertCount < 3)
        return true;
    const Vector3f& first = m_Verts[poly.m_Verts[0]];
    Vector3f previous = m_Verts[poly.m_Verts[1]] - first;
    float area = 0, longest = SqrMagnitude(previous);
    for (int i = 2; i < poly.m_VertCount; ++i)
    {
        const Vector3f next = m_Verts[poly.m_Verts[i]] - first;
        // Adds up twice the area, which is positive for the proper winding.
        area += Cross2D(previous, next);
        longest = std::max(longest, SqrMagnitude(next));
        previous = next;
    }
    const float thinnest = 0.01F * m_Epsilon;
    // Twice the area divided by the length is about the thickness, squared here to avoid a root.
    // With a tolerance of 0.1, a triangle of length 1 must be thicker than 0.001. The negation
    // also catches values that are not numbers.
    return !(area > 0 && area * area > thinnest * thinnest * longest);
}

/// The polygons around a sliver meet where its short edges were.
void DynamicMesh::CollapseAndRemovePoly(size_t index)
{
    struct Edge
    {
        uint16_t vertex; // where it begins
        float lengthSqr;
    };
    const DynamicPoly poly = m_Polys[index];
    Edge edges[kNavMeshVertsPerPoly];
    int count = poly.m_VertCount;
    for (int i = 0; i < count; ++i)
        edges[i] = {poly.m_Verts[i], SqrMagnitude(m_Verts[poly.m_Verts[(i + 1) % count]] - m_Verts[poly.m_Verts[i]])};
    // With edges of 5, 5 and 0.01 and a tolerance of 0.1, the ends of the short edge become one
    // vertex, and the loop stops at two edges. A sliver with long edges alone is removed without
    // moving anything.
    while (count > 2)
    {
        Edge* shortest = std::min_element(edges, edges + count,
                                          [](const Edge& a, const Edge& b) { return a.lengthSqr < b.lengthSqr; });
        if (shortest->lengthSqr > m_Epsilon * m_Epsilon)
            break;
        const uint16_t from = shortest->vertex, to = edges[(shortest - edges + 1) % count].vertex;
        // All polygons change, not just the neighbours, because others may meet at this vertex
        // too. Otherwise they would come apart.
        if (from != to)
            for (DynamicPoly& other : m_Polys)
                std::replace(other.m_Verts, other.m_Verts + other.m_VertCount, from, to);
        std::copy(shortest + 1, edges + count, shortest);
        --count;
    }
    RemovePoly(index);
}

void DynamicMesh::RemoveDuplicateVerts()
{
    for (size_t i = 0; i < m_Polys.size();)
    {
        DynamicPoly& poly = m_Polys[i];
        uint16_t* const vertices = poly.m_Verts;
        int count = std::unique(vertices, vertices + poly.m_VertCount) - vertices;
        // The first and last corners are neighbours as well, which std::unique doesn't see: 7 7 8
        // 9 7 becomes 7 8 9 7 there, and 8 9 7 here.
        while (count > 1 && vertices[0] == vertices[count - 1])
            std::copy(vertices + 1, vertices + count--, vertices);
        // DynamicMeshToTile copies the unused places too, so they are cleared.
        std::fill(vertices + count, vertices + kNavMeshVertsPerPoly, 0);
        poly.m_VertCount = count;
        if (count < 3)
            RemovePoly(i);
        else
            ++i;
    }
}

void DynamicMesh::CompactVertices()
{
    dynamic_array<int32_t> newIndices(kMemTempAlloc);
    newIndices.resize(m_Verts.size(), -1);
    dynamic_array<Vector3f> used(kMemTempAlloc);
    for (DynamicPoly& poly : m_Polys)
        for (int i = 0; i < poly.m_VertCount; ++i)
        {
            int32_t& index = newIndices[poly.m_Verts[i]];
            // Vertices are numbered in the order of their first use, and those without a use are
            // left behind.
            if (index == -1)
            {
                index = used.size();
                used.push_back(m_Verts[poly.m_Verts[i]]);
            }
            poly.m_Verts[i] = index;
        }
    m_Verts = std::move(used);
}

/// An edge of one polygon is that of another one backwards.
void DynamicMesh::ConnectPolys()
{
    struct Edge
    {
        uint16_t to;
        uint16_t poly;
        uint8_t edge;
        int32_t next; // from the same vertex
    };
    dynamic_array<Edge> edges(kMemTempAlloc);
    dynamic_array<int32_t> firstEdges(kMemTempAlloc);
    firstEdges.resize(m_Verts.size(), -1);
    const auto forEachEdge = [&](const auto& visit)
    {
        for (size_t i = 0; i < m_Polys.size(); ++i)
            for (int j = 0; j < m_Polys[i].m_VertCount; ++j)
                visit(i, j, m_Polys[i].m_Verts[j], m_Polys[i].m_Verts[(j + 1) % m_Polys[i].m_VertCount]);
    };
    forEachEdge(
        [&](size_t poly, int edge, uint16_t from, uint16_t to)
        {
            // A shared edge runs upwards in one polygon and downwards in the other. The first pass
            // lists the upward ones by their lower vertex, and the second looks them up.
            if (from > to)
                return;
            edges.push_back({to, uint16_t(poly), uint8_t(edge), firstEdges[from]});
            firstEdges[from] = edges.size() - 1;
        });
    forEachEdge(
        [&](size_t poly, int edge, uint16_t from, uint16_t to)
        {
            if (from < to)
                return;
            int32_t i = firstEdges[to];
            while (i != -1 && edges[i].to != from)
                i = edges[i].next;
            if (i == -1)
                return;
            // If polygon 0 has the edge 3 to 8 and polygon 4 has 8 to 3, polygon 4 stores 1 and
            // polygon 0 stores 5. An edge without a partner keeps its 0.
            m_Polys[poly].m_Neis[edge] = edges[i].poly + 1;
            m_Polys[edges[i].poly].m_Neis[edges[i].edge] = poly + 1;
        });
}
