#include "Modules/AI/NavMesh/NavMeshOutline.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/Float4Functions.h"

#include <algorithm>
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
    size_t moreCount = 0;
    for (int32_t i = 0; i < polyCount; ++i)
        moreCount += std::max(CountOutlineEdges(tile, tile.m_Polys[i]) - 1, 0) / 4;
    auto* const outlines = static_cast<NavMeshOutline*>(
        AllocateWithLabel(polyCount * sizeof(NavMeshOutline) + moreCount * sizeof(FourEdges), alignof(NavMeshOutline),
                          kMemAI, kMemoryFailureExpected));
    if (!outlines)
        return nullptr;

    auto* next = reinterpret_cast<FourEdges*>(outlines + polyCount);
    const Float4 nowhere = Splat(__builtin_inff());
    const FourEdges noEdges = {nowhere, nowhere, nowhere, {}, {}, {}};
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
        NavMeshOutline& outline = outlines[i];
        outline = {.edges = noEdges,
                   .moreEdges = next,
                   .moreCount = 0,
                   .hasArea = HasArea(tile, poly),
                   .min = {min.x - kMargin, min.z - kMargin},
                   .max = {max.x + kMargin, max.z + kMargin}};

        int count = 0;
        tile.ForEachDetailEdge(poly,
                               [&](const NavMeshTileLayout::DetailEdge& edge)
                               {
                                   if (!edge.isOutline)
                                       return;
                                   const int lane = count % 4;
                                   if (lane == 0 && count > 0)
                                       *next++ = noEdges;
                                   FourEdges& edges = count++ < 4 ? outline.edges : next[-1];
                                   const Vector3f way = edge.end - edge.start;
                                   edges.x[lane] = edge.start.x;
                                   edges.y[lane] = edge.start.y;
                                   edges.z[lane] = edge.start.z;
                                   edges.dx[lane] = way.x;
                                   edges.dy[lane] = way.y;
                                   edges.dz[lane] = way.z;
                               });
        outline.moreCount = next - outline.moreEdges;
    }
    return outlines;
}

inline void NavMeshOutline::FourEdges::FindNearerPoint(const Vector3f& position, float& distanceSqr,
                                                       Vector3f& nearest) const
{
    const Float4 fromX = position.x - x, fromY = position.y - y, fromZ = position.z - z;
    const Float4 along = (dx * fromX + dy * fromY + dz * fromZ) / (dx * dx + dy * dy + dz * dz);
    const Float4 t = Min(Max(along, Float4{}), Splat(1)); // 0 on an edge without length
    const Float4 pointX = x + dx * t, pointY = y + dy * t, pointZ = z + dz * t;
    const Float4 besideX = dx * t - fromX, besideY = dy * t - fromY, besideZ = dz * t - fromZ;
    const Float4 distance = Min(besideX * besideX + besideY * besideY + besideZ * besideZ, Splat(distanceSqr));

    Float4 least = Min(distance, Swizzle<2, 3, 0, 1>(distance));
    least = Min(least, Swizzle<1, 0, 3, 2>(least));
    if (least[0] == distanceSqr)
        return;
    distanceSqr = least[0];
    const int first = std::countr_zero(GetSetLanes(distance == least));
    nearest = Vector3f(pointX[first], pointY[first], pointZ[first]);
}

bool NavMeshOutline::FindNearestPoint(const Vector3f& position, Vector3f& nearest) const
{
    float distanceSqr = __FLT_MAX__;
    edges.FindNearerPoint(position, distanceSqr, nearest);
    for (const FourEdges& others : std::span(moreEdges, moreCount))
        others.FindNearerPoint(position, distanceSqr, nearest);
    return distanceSqr < __FLT_MAX__;
}
