#include "Modules/AI/NavMesh/NavMeshOutline.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/Float4Functions.h"

#include <bit>
#include <cmath>
#include <span>

namespace
{
/// Whether its corners span anything.
bool HasArea(const NavMeshTileLayout& tile, const NavMeshPoly& poly)
{
    if (poly.m_VertCount < 3)
        return false;
    const auto edge = [&](int i) { return tile.m_Verts[poly.m_Verts[i + 1]] - tile.m_Verts[poly.m_Verts[i]]; };
    const Vector3f first = edge(0);
    for (int i = 1; i < poly.m_VertCount - 1; ++i)
    {
        const Vector3f other = edge(i);
        if (std::abs(other.x * first.z - other.z * first.x) > 1e-6F)
            return true;
    }
    return false;
}

int CountOutlineEdges(const NavMeshTileLayout& tile, const NavMeshPoly& poly)
{
    const NavMeshPolyDetail& detail = tile.GetDetail(poly);
    int count = 0;
    for (const NavMeshDetailTriangle& triangle : std::span(tile.m_DetailTris + detail.m_TriBase, detail.m_TriCount))
        for (int edge = 0; edge < 3; ++edge)
            count += triangle.IsOutline(edge);
    return count;
}
} // namespace

NavMeshOutline* NavMeshOutline::MakeAll(const NavMeshTileLayout& tile)
{
    const int32_t polyCount = tile.m_Header->polyCount;
    size_t allCount = 0;
    for (int32_t i = 0; i < polyCount; ++i)
        allCount += (CountOutlineEdges(tile, tile.m_Polys[i]) + 3) / 4;
    static_assert(sizeof(NavMeshOutline) % alignof(FourEdges) == 0); // the edges lie behind them
    auto* const outlines = static_cast<NavMeshOutline*>(
        AllocateWithLabel(polyCount * sizeof(NavMeshOutline) + allCount * sizeof(FourEdges), alignof(FourEdges), kMemAI,
                          kMemoryFailureExpected));
    if (!outlines)
        return nullptr;

    auto* next = reinterpret_cast<FourEdges*>(outlines + polyCount);
    for (int32_t i = 0; i < polyCount; ++i)
    {
        const NavMeshPoly& poly = tile.m_Polys[i];
        Vector3f min = Vector3f::kInfinity, max = -min;
        for (int corner = 0; corner < poly.m_VertCount; ++corner)
        {
            min = Min(min, tile.m_Verts[poly.m_Verts[corner]]);
            max = Max(max, tile.m_Verts[poly.m_Verts[corner]]);
        }
        constexpr float kMargin = 0.001F;
        outlines[i] = {
            {min.x - kMargin, min.z - kMargin}, {max.x + kMargin, max.z + kMargin}, next, 0, HasArea(tile, poly)};

        int count = 0;
        tile.ForEachDetailEdge(poly,
                               [&](const NavMeshTileLayout::DetailEdge& edge)
                               {
                                   if (!edge.isOutline)
                                       return;
                                   const int lane = count++ % 4;
                                   if (lane == 0)
                                   {
                                       const Float4 nowhere = Splat(__builtin_inff());
                                       *next++ = FourEdges{nowhere, nowhere, nowhere, {}, {}, {}};
                                   }
                                   FourEdges& edges = next[-1];
                                   const Vector3f way = edge.end - edge.start;
                                   edges.x[lane] = edge.start.x;
                                   edges.y[lane] = edge.start.y;
                                   edges.z[lane] = edge.start.z;
                                   edges.dx[lane] = way.x;
                                   edges.dy[lane] = way.y;
                                   edges.dz[lane] = way.z;
                               });
        outlines[i].fourCount = next - outlines[i].edges;
    }
    return outlines;
}

bool NavMeshOutline::FindNearestPoint(const Vector3f& position, Vector3f& nearest) const
{
    float nearestDistance = __FLT_MAX__;
    for (const FourEdges& four : std::span(edges, fourCount))
    {
        const Float4 &dx = four.dx, &dy = four.dy, &dz = four.dz;
        const Float4 x = position.x - four.x, y = position.y - four.y, z = position.z - four.z;
        const Float4 along = (dx * x + dy * y + dz * z) / (dx * dx + dy * dy + dz * dz);
        const Float4 t = Min(Max(along, Float4{}), Splat(1)); // 0 on an edge without length
        const Float4 pointX = four.x + dx * t, pointY = four.y + dy * t, pointZ = four.z + dz * t;
        const Float4 besideX = dx * t - x, besideY = dy * t - y, besideZ = dz * t - z;
        const Float4 distance = Min(besideX * besideX + besideY * besideY + besideZ * besideZ, Splat(nearestDistance));

        Float4 least = Min(distance, Swizzle<2, 3, 0, 1>(distance));
        least = Min(least, Swizzle<1, 0, 3, 2>(least));
        if (least[0] == nearestDistance)
            continue;
        nearestDistance = least[0];
        const int first = std::countr_zero(GetSetLanes(distance == least));
        nearest = Vector3f(pointX[first], pointY[first], pointZ[first]);
    }
    return nearestDistance < __FLT_MAX__;
}
