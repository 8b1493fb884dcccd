#include "Modules/AI/DynamicMesh/SourceDetailMesh.h"

#include "Modules/AI/NavMesh/NavigationGeometry.h"

#include <algorithm>

SourceDetailMesh::SourceDetailMesh(const NavMeshTileLayout& tile) : m_Tile(tile), m_Center(GetTileCenter(tile))
{
    constexpr int32_t kMinTriangles = 7; // fewer are tried one by one
    dynamic_array<DetailBVNode> triangles(kMemTempAlloc);
    for (int32_t poly = 0; poly < tile.m_Header->polyCount; ++poly)
    {
        Tree& tree = m_Trees.emplace_back();
        const int32_t count = tile.m_DetailMeshes[poly].m_TriCount;
        if (count < kMinTriangles)
            continue;
        triangles.clear();
        for (int32_t i = 0; i < count; ++i)
        {
            Vector3f corners[3];
            GetTriangle(poly, i, corners);
            DetailBVNode& node = triangles.emplace_back();
            node.m_Index = i;
            for (const Vector3f& corner : corners)
                node.m_Bounds.Encapsulate(corner);
        }
        tree.first = m_BVNodes.size();
        BuildDetailBVTree(triangles.begin(), triangles.end());
        tree.count = m_BVNodes.size() - tree.first;
    }
}

void SourceDetailMesh::BuildDetailBVTree(DetailBVNode* first, DetailBVNode* last)
{
    const size_t index = m_BVNodes.size();
    m_BVNodes.push_back(*first);
    if (last - first == 1)
        return;
    MinMaxAABB bounds;
    for (const DetailBVNode* node = first; node != last; ++node)
        bounds.Encapsulate(node->m_Bounds);
    const Vector3f size = bounds.m_Max - bounds.m_Min;
    const int axis = size.z > std::max(size.x, size.y) ? 2 : size.y > size.x ? 1 : 0;
    std::sort(
        first, last,
        [=](const DetailBVNode& a, const DetailBVNode& b)
        { return a.m_Bounds.m_Min[axis] + a.m_Bounds.m_Max[axis] < b.m_Bounds.m_Min[axis] + b.m_Bounds.m_Max[axis]; });
    DetailBVNode* middle = first + (last - first) / 2;
    BuildDetailBVTree(first, middle);
    BuildDetailBVTree(middle, last);
    m_BVNodes[index] = {bounds, -int32_t(m_BVNodes.size() - index - 1)};
}

MinMaxAABB SourceDetailMesh::GetPolyBounds(uint32_t poly) const
{
    MinMaxAABB bounds;
    const NavMeshPoly& polygon = m_Tile.m_Polys[poly];
    for (int i = 0; i < polygon.m_VertCount; ++i)
        bounds.Encapsulate(m_Tile.m_Verts[polygon.m_Verts[i]] - m_Center);
    const NavMeshPolyDetail& detail = m_Tile.m_DetailMeshes[poly];
    for (int i = 0; i < detail.m_VertCount; ++i)
        bounds.Encapsulate(m_Tile.m_DetailVerts[detail.m_VertBase + i] - m_Center);
    return bounds;
}

// --- Heights ---

namespace
{
/// The ground below or above a point; beside it, that of the nearest edge.
struct DetailHeightSampler
{
    void operator()(const Vector3f (&corners)[3])
    {
        if (ClosestHeightOnTriangle(point, corners[0], corners[1], corners[2], height))
            best = 0;
        for (int i = 0; i < 3 && best > 0; ++i)
        {
            const Vector3f &start = corners[i], &end = corners[(i + 1) % 3];
            float t;
            const float distance = DistancePointSegmentSqr2D(point, start, end, t);
            if (distance < best)
            {
                best = distance;
                height = start.y + (end.y - start.y) * t;
            }
        }
    }

    const Vector3f point;
    float height = point.y;
    float best = __FLT_MAX__;
};
} // namespace

void ProjectVertices(DynamicMesh& mesh, const SourceDetailMesh& source)
{
    constexpr int32_t kNone = -1;
    dynamic_array<int32_t> sources(kMemTempAlloc);
    sources.resize(mesh.m_Verts.size(), kNone);
    for (size_t i = 0; i < mesh.m_Polys.size(); ++i)
        if (mesh.m_Polys[i].m_Clipped)
            for (int j = 0; j < mesh.m_Polys[i].m_VertCount; ++j)
                sources[mesh.m_Polys[i].m_Verts[j]] = mesh.m_SourcePolys[i];
    const Vector3f reach(0.1F, 0, 0.1F);
    for (size_t i = 0; i < sources.size(); ++i)
    {
        if (sources[i] == kNone)
            continue;
        Vector3f& vertex = mesh.m_Verts[i];
        DetailHeightSampler sampler{vertex};
        source.QueryDetailTriangles(sources[i], vertex - reach, vertex + reach,
                                    [&](const Vector3f(&corners)[3]) { sampler(corners); });
        vertex.y = sampler.height;
    }
}

// --- Pieces of the surface ---

/// Calls `visit(polygon)` for what the planes leave of each triangle.
template <class Visit>
static void ForEachClippedTriangle(const SourceDetailMesh& source, uint32_t poly, const Vector3f& min,
                                   const Vector3f& max, const dynamic_array<Vector4f>& planes, float epsilon,
                                   const Visit& visit)
{
    PolygonCorners polygon(kMemTempAlloc), scratch(kMemTempAlloc);
    source.QueryDetailTriangles(poly, min, max,
                                [&](const Vector3f(&corners)[3])
                                {
                                    polygon.assign(corners, corners + 3);
                                    ClipPolyByPlanes(polygon, scratch, planes, epsilon);
                                    if (!polygon.empty())
                                        visit(polygon);
                                });
}

void CollectClippedSurface(dynamic_array<Vector2f>& points, const SourceDetailMesh& source, uint32_t poly,
                           const MinMaxAABB& box, const dynamic_array<Vector4f>& planes, float epsilon)
{
    ForEachClippedTriangle(source, poly, box.m_Min, box.m_Max, planes, epsilon,
                           [&](const PolygonCorners& polygon)
                           {
                               for (const Vector3f& corner : polygon)
                                   points.emplace_back(corner.x, corner.z);
                           });
}

static void ClipDetailMeshOfPoly(DetailMeshResult& result, const DynamicMesh& mesh, const SourceDetailMesh& source,
                                 uint32_t sourcePoly, const PolygonCorners& corners)
{
    dynamic_array<Vector4f> planes(kMemTempAlloc);
    MinMaxAABB bounds;
    for (size_t i = 0; i < corners.size(); ++i)
    {
        const Vector3f edge = corners[(i + 1) % corners.size()] - corners[i];
        const Vector3f normal = NormalizeSafe(Vector3f(-edge.z, 0, edge.x));
        planes.emplace_back(normal, -Dot(normal, corners[i]));
        bounds.Encapsulate(corners[i]);
    }
    const Vector3f reach(2 * mesh.m_Epsilon, 0, 2 * mesh.m_Epsilon);
    VertexWelder<64> welder(result.m_Verts, mesh.m_Epsilon);
    ForEachClippedTriangle(source, sourcePoly, bounds.m_Min - reach, bounds.m_Max + reach, planes, mesh.m_Epsilon,
                           [&](const PolygonCorners& polygon)
                           {
                               if (polygon.size() < 3)
                                   return;
                               constexpr float kMinArea = 0.000001F;
                               const uint16_t first = welder.Weld(polygon[0], true);
                               uint16_t previous = welder.Weld(polygon[1], true);
                               for (size_t i = 2; i < polygon.size(); ++i)
                               {
                                   const uint16_t next = welder.Weld(polygon[i], true);
                                   if (Cross2D(polygon[i - 1] - polygon[0], polygon[i] - polygon[0]) >= kMinArea &&
                                       first != previous && previous != next && next != first)
                                       for (const uint16_t index : {first, previous, next})
                                           result.m_Indices.push_back(index);
                                   previous = next;
                               }
                           });
    for (Vector3f& vertex : result.m_Verts)
        vertex += source.GetCenter();
    if (result.m_Indices.empty())
        result.m_Verts.clear();
}

void ClipDetailMesh(dynamic_array<DetailMeshResult>& results, const DynamicMesh& mesh, const SourceDetailMesh& source)
{
    PolygonCorners corners(kMemTempAlloc);
    results.resize(mesh.m_Polys.size());
    for (size_t i = 0; i < results.size(); ++i)
    {
        if (!mesh.m_Polys[i].m_Clipped)
            continue;
        mesh.GetCorners(mesh.m_Polys[i], corners);
        ClipDetailMeshOfPoly(results[i], mesh, source, mesh.m_SourcePolys[i], corners);
    }
}
