/*
 * Picks out the source triangles that lie close to the tiles and joins them into one mesh.
 * AddSourceMesh cleans and stores the triangles of a source, MarkTileTriangles sets a flag for
 * each that a tile's ground covers, and BuildHeightMesh gathers the flagged ones. The flags in
 * `covered` are all that passes from the second step to the third, so sources added after a tile
 * are not matched against it.
 */
#include "Modules/AI/Builder/HeightMeshBuilder.h"

#include "Modules/AI/Builder/MeshSimplifier.h"
#include "Modules/AI/DynamicMesh/VertexWelder.h"
#include "Modules/AI/NavMesh/NavMeshTileFormat.h"
#include "Modules/AI/World/HeightMeshQuery.h"
#include "Runtime/Math/Ray.h"

constexpr float kWeldDistance = 1e-4F;
using HeightMeshWelder = VertexWelder<4096>;

// Welds, simplifies and stores one source. The flags and bounds are made last because they must
// fit the simplified triangles.
void HeightMeshBuilder::AddSourceMesh(const dynamic_array<Vector3f>& vertices, const dynamic_array<int32_t>& triangles)
{
    HeightMeshSource source;
    HeightMeshWelder welder(source.vertices, kWeldDistance);
    dynamic_array<int32_t> welded(kMemTempAlloc);
    for (const Vector3f& vertex : vertices)
        welded.push_back(welder.Weld(vertex));
    for (size_t i = 0; i + 2 < triangles.size(); i += 3)
    {
        const int32_t a = welded[triangles[i]], b = welded[triangles[i + 1]], c = welded[triangles[i + 2]];
        // Welding can pull corners together; a triangle with two equal corners has no area and is
        // dropped.
        if (a != b && b != c && c != a)
            for (const int32_t index : {a, b, c})
                source.indices.push_back(index);
    }
    SimplifyWalkableSurface(source.vertices, source.indices);
    if (source.indices.empty())
        return;

    constexpr size_t kMinTriangles = 200;
    constexpr int32_t kTrianglesPerLeaf = 32;
    const size_t count = source.indices.size() / 3;
    // Small sources get no tree, and QueryTriangles then visits all their triangles.
    if (count > kMinTriangles)
        BuildHeightMeshBVTree(source.vertices, source.indices, source.nodes, kTrianglesPerLeaf);
    source.covered.resize(count, false);
    for (const Vector3f& vertex : source.vertices)
        source.bounds.Encapsulate(vertex);
    m_Sources.push_back(std::move(source));
}

/// Calls `visit(first, count)` for triangles that may meet the box.
template <class Visit>
void HeightMeshBuilder::HeightMeshSource::QueryTriangles(const MinMaxAABB& box, const Visit& visit) const
{
    // Without a tree, all triangles are offered at once and the loop below has nothing to do.
    if (nodes.empty())
        visit(0, int32_t(covered.size()));
    for (size_t i = 0; i < nodes.size();)
    {
        const HeightMeshBVNode& node = nodes[i];
        // The nodes lie depth first. A leaf holds its first triangle in `i`, while an inner node
        // holds the negated number of nodes below it: if node 4 has -6 and misses the box, the
        // walk goes on at 4 + 7 = 11.
        const bool isLeaf = node.i >= 0, isInside = IntersectMinMaxAABB(MinMaxAABB(node.min, node.max), box);
        if (isLeaf && isInside)
            visit(node.i, node.n);
        i += isInside || isLeaf ? 1 : 1 - node.i; // past the subtree
    }
}

namespace
{
struct Triangle
{
    Triangle(const Vector3f& a, const Vector3f& b, const Vector3f& c, float tolerance) : corners{a, b, c}
    {
        for (const Vector3f& corner : corners)
            bounds.Encapsulate(corner);
        reach = bounds;
        reach.m_Min.y -= tolerance;
        reach.m_Max.y += tolerance;
    }

    // Looks at corners only, so a large triangle that spans the box gives false. HasEdgeThrough is
    // there for such cases.
    bool HasCornerIn(const MinMaxAABB& box) const
    {
        return box.Contains(corners[0]) || box.Contains(corners[1]) || box.Contains(corners[2]);
    }
    /// Edges count as endless in their direction.
    bool HasEdgeThrough(const MinMaxAABB& box) const
    {
        const AABB aabb = box.ToAABB();
        for (int i = 0; i < 3; ++i)
        {
            float enter;
            const Vector3f edge = corners[(i + 1) % 3] - corners[i];
            if (IntersectRayAABB(Ray(corners[i], NormalizeSafe(edge)), aabb, enter) && enter >= 0)
                return true;
        }
        return false;
    }
    /// Whether one lies over the other, or under it, no farther away than the tolerance.
    bool Covers(const Triangle& other) const
    {
        // The cheap test of the bounds comes first. The others run both ways since either triangle
        // may be the larger: a small one can have a corner in the reach of a large one, but not
        // the reverse.
        return IntersectMinMaxAABB(other.bounds, reach) && (other.HasCornerIn(reach) || HasCornerIn(other.reach) ||
                                                            other.HasEdgeThrough(reach) || HasEdgeThrough(other.reach));
    }

    Vector3f corners[3];
    MinMaxAABB bounds;
    MinMaxAABB reach; // the bounds, with the tolerance above and below
};
} // namespace

template <class Ground>
void HeightMeshBuilder::HeightMeshSource::Cover(const Ground& ground, float tolerance)
{
    // The query uses the reach, which includes the tolerance, so that triangles just above or
    // below the ground are found.
    QueryTriangles(ground.reach,
                   [&](int32_t first, int32_t count)
                   {
                       for (int32_t i = first; i < first + count; ++i)
                       {
                           const int32_t* const corner = &indices[3 * i];
                           // A flag once set stays set, and spares the test for later ground
                           // triangles.
                           covered[i] = covered[i] || ground.Covers({vertices[corner[0]], vertices[corner[1]],
                                                                     vertices[corner[2]], tolerance});
                       }
                   });
}

// Flags the source triangles near the ground of one tile. Sources are sorted out by the box of the
// whole tile first, so that each ground triangle is compared with few of them.
void HeightMeshBuilder::MarkTileTriangles(const NavMeshTileLayout& tile)
{
    MinMaxAABB box(tile.m_Header->bmin, tile.m_Header->bmax);
    box.m_Min.y -= m_VerticalTolerance;
    box.m_Max.y += m_VerticalTolerance;
    dynamic_array<HeightMeshSource*> sources(kMemTempAlloc);
    for (HeightMeshSource& source : m_Sources)
        if (IntersectMinMaxAABB(source.bounds, box))
            sources.push_back(&source);

    for (int32_t poly = 0; poly < tile.m_Header->polyCount; ++poly)
        for (int32_t i = 0; i < tile.m_DetailMeshes[poly].m_TriCount; ++i)
        {
            Vector3f corners[3];
            tile.GetDetailTriangle(tile.m_Polys[poly], i, corners);
            const Triangle ground(corners[0], corners[1], corners[2], m_VerticalTolerance);
            for (HeightMeshSource* source : sources)
                if (IntersectMinMaxAABB(source->bounds, ground.reach))
                    source->Cover(ground, m_VerticalTolerance);
        }
}

void HeightMeshBuilder::BuildHeightMesh(dynamic_array<HeightMeshData>& meshes) const
{
    HeightMeshData mesh;
    // One welder serves all sources, so that triangles of different sources share the corners
    // where they meet.
    HeightMeshWelder welder(mesh.m_Vertices, kWeldDistance);
    for (const HeightMeshSource& source : m_Sources)
        for (size_t i = 0; i < source.covered.size(); ++i)
        {
            if (!source.covered[i])
                continue;
            int32_t welded[3];
            for (int corner = 0; corner < 3; ++corner)
                welded[corner] = welder.Weld(source.vertices[source.indices[3 * i + corner]]);
            if (welded[0] != welded[1] && welded[0] != welded[2])
                mesh.m_Indices.insert(mesh.m_Indices.end(), welded, welded + 3);
        }
    // If no triangle was covered, no mesh is added, and the caller's list stays as it was.
    if (mesh.m_Indices.empty())
        return;
    constexpr int32_t kTrianglesPerLeaf = 16;
    MinMaxAABB bounds;
    for (const Vector3f& vertex : mesh.m_Vertices)
        bounds.Encapsulate(vertex);
    mesh.m_Bounds = bounds.ToAABB();
    BuildHeightMeshBVTree(mesh.m_Vertices, mesh.m_Indices, mesh.m_Nodes, kTrianglesPerLeaf);
    meshes.push_back(std::move(mesh));
}
