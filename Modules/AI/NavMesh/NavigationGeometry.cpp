#include "Modules/AI/NavMesh/NavigationGeometry.h"

#include <bitset>
#include <cmath>

namespace
{
constexpr float kEpsilon = __FLT_EPSILON__;

/// Finds the point where the line through p along d crosses the edge.
bool IntersectLineEdge(const Vector2f& p, const Vector2f& d, const Vector2f& a, const Vector2f& b, Vector2f& crossing)
{
    const Vector2f edge = b - a;
    const float cross = Cross(d, edge);
    if (std::abs(cross) <= 1e-6F)
        return false;
    const float t = Cross(d, p - a) / cross;
    crossing = a + edge * t;
    return t >= -1e-5F && t <= 1 + 1e-5F;
}

/// The furthest polygon of the path that was visited, too.
bool FindFurthestCommon(const dynamic_array<NavMeshPolyRef>& path, const NavMeshPolyRef* visited, int count,
                        size_t& inPath, int& inVisited)
{
    // Paths are long, and most of their polygons were not visited: few of those share a place with one that was.
    constexpr size_t kPlaceCount = 1021;
    std::bitset<kPlaceCount> places;
    for (int i = 0; i < count; ++i)
        places.set(visited[i] % kPlaceCount);
    for (inPath = path.size(); inPath-- > 0;)
    {
        if (!places[path[inPath] % kPlaceCount])
            continue;
        for (inVisited = count; inVisited-- > 0;)
            if (path[inPath] == visited[inVisited])
                return true;
    }
    return false;
}

/// Makes room for other polygons in front of the path.
NavMeshPolyRef* ReplaceStart(dynamic_array<NavMeshPolyRef>& path, size_t removed, size_t added)
{
    if (added > removed)
        path.insert(path.begin(), added - removed, 0);
    else
        path.erase(path.begin(), path.begin() + (removed - added));
    return path.data();
}
} // namespace

bool ClosestHeightOnTriangle(const Vector3f& p, const Vector3f& a, const Vector3f& b, const Vector3f& c, float& height)
{
    const Vector2f e0(b.x - a.x, b.z - a.z), e1(c.x - a.x, c.z - a.z), w(p.x - a.x, p.z - a.z);
    const float dot00 = Dot(e0, e0), dot01 = Dot(e0, e1), dot11 = Dot(e1, e1);
    const float dot0w = Dot(e0, w), dot1w = Dot(e1, w);
    const float inverse = 1 / (dot00 * dot11 - dot01 * dot01);
    const float u = (dot11 * dot0w - dot01 * dot1w) * inverse;
    const float v = (dot00 * dot1w - dot01 * dot0w) * inverse;
    constexpr float kTolerance = 0.0001F;
    if (!(u >= -kTolerance && v >= -kTolerance && u + v <= 1 + kTolerance))
        return false;
    height = a.y + (b.y - a.y) * u + (c.y - a.y) * v;
    return std::isfinite(inverse);
}

bool IntersectSegmentPoly2D(const Vector3f& p0, const Vector3f& p1, const Vector3f* vertices, int count, float& tmin,
                            float& tmax, int& edgeMin, int& edgeMax)
{
    tmin = 0;
    tmax = 1;
    edgeMin = edgeMax = -1;
    const Vector3f direction = p1 - p0;
    for (int i = 0, j = count - 1; i < count; j = i++)
    {
        const Vector3f edge = vertices[i] - vertices[j], w = p0 - vertices[j];
        const float num = edge.z * w.x - edge.x * w.z;
        const float den = edge.x * direction.z - edge.z * direction.x;
        if (std::abs(den) < 0.0001F)
        {
            if (num < 0)
                return false; // beside the polygon
            continue;
        }
        const float t = num / den;
        if (den < 0 && t > tmin)
        {
            tmin = t;
            edgeMin = j;
        }
        else if (den > 0 && t < tmax)
        {
            tmax = t;
            edgeMax = j;
        }
        if (tmin > tmax)
            return false;
    }
    return true;
}

bool IntersectSegmentTriangle2D(const Vector2f& p, const Vector2f& q, const Vector2f& a, const Vector2f& b,
                                const Vector2f& c, float& tmin, float& tmax)
{
    const Vector2f d = q - p;
    const float length = Dot(d, d), area = Cross(b - a, c - a);
    tmin = 0;
    tmax = 1;
    if (length < kEpsilon)
        return area * area >= kEpsilon && Cross(b - a, p - a) * area >= 0 && Cross(c - b, p - b) * area >= 0 &&
               Cross(a - c, p - c) * area >= 0;
    if (area * area < kEpsilon)
        return false;
    const float sideA = Cross(d, a - p), sideB = Cross(d, b - p), sideC = Cross(d, c - p);
    if (sideA * sideB > 0 && sideC * sideA > 0 && sideC * sideB > 0)
        return false;

    float enter = __FLT_MAX__, exit = -__FLT_MAX__;
    const struct
    {
        const Vector2f &from, &to, &opposite;
    } edges[] = {{a, b, c}, {b, c, a}, {a, c, b}};
    for (const auto& edge : edges)
    {
        Vector2f crossing;
        if (!IntersectLineEdge(p, d, edge.from, edge.to, crossing))
            continue;
        const Vector2f along = edge.to - edge.from;
        const bool leadsIn = Cross(along, crossing + d - edge.from) * Cross(along, edge.opposite - edge.from) >= 0;
        (leadsIn ? enter : exit) = Dot(crossing - p, d) / length;
    }
    if (!(enter <= 1 && exit >= 0))
        return false;
    tmin = std::clamp(enter, 0.0F, 1.0F);
    tmax = std::min(exit, 1.0F);
    return true;
}

int ClipPolygonByPlane(const Vector3f* polygon, int count, Vector3f* clipped, const Vector3f& normal, float offset)
{
    int clippedCount = 0;
    const auto getDistance = [&](int i) { return Dot(normal, polygon[i]) + offset; };
    for (int i = 0, previous = count - 1; i < count; previous = i++)
    {
        const float distance = getDistance(i), previousDistance = getDistance(previous);
        if ((distance > 0 && previousDistance < 0) || (distance < 0 && previousDistance > 0))
            clipped[clippedCount++] =
                Lerp(polygon[previous], polygon[i], previousDistance / (previousDistance - distance));
        if (distance >= 0)
            clipped[clippedCount++] = polygon[i];
    }
    return clippedCount;
}

float SegmentPlaneVerticalDistanceSqr(const Vector3f& p0, const Vector3f& p1, const Vector3f& normal,
                                      const Vector3f& point)
{
    const auto heightAbove = [&](const Vector3f& p)
    { return point.y - (normal.x * (p.x - point.x) + normal.z * (p.z - point.z)) / normal.y - p.y; };
    const float h0 = heightAbove(p0), h1 = heightAbove(p1);
    return h0 * h1 <= 0 ? 0 : std::min(h0 * h0, h1 * h1);
}

bool IsAxisPermutationMatrix(const Vector3f (&rows)[3])
{
    int inColumn[3] = {};
    for (const Vector3f& row : rows)
    {
        int inRow = 0;
        for (int i = 0; i < 3; ++i)
            if (!(std::abs(row[i]) < 0.001F))
            {
                ++inRow;
                ++inColumn[i];
            }
        if (inRow != 1)
            return false;
    }
    return inColumn[0] == 1 && inColumn[1] == 1 && inColumn[2] == 1;
}

void ClosestPointOnSegmentList(const dynamic_array<Vector3f>& segments, const Vector3f& p, Vector3f& closest)
{
    const auto isBefore = [](const Vector3f& a, const Vector3f& b) {
        return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.z < b.z;
    };
    float best = __FLT_MAX__;
    for (size_t i = 0; i + 1 < segments.size(); i += 2)
    {
        const Vector3f &start = segments[i], &end = segments[i + 1];
        const Vector3f d = end - start;
        const float length = SqrMagnitude(d);
        const float t = length > 0 ? Dot(p - start, d) / length : 0;
        const Vector3f point = t <= 0 ? start : t >= 1 ? end : start * (1 - t) + end * t;
        const float distance = SqrMagnitude(point - p);
        if (distance < best || (distance == best && isBefore(point, closest)))
        {
            best = distance;
            closest = point;
        }
    }
}

bool MergePathStart(dynamic_array<NavMeshPolyRef>& path, const NavMeshPolyRef* visited, int count)
{
    size_t inPath;
    int inVisited;
    if (!FindFurthestCommon(path, visited, count, inPath, inVisited))
        return false;
    std::copy(visited, visited + inVisited, ReplaceStart(path, inPath, inVisited));
    return true;
}

bool MergePathStartReversed(dynamic_array<NavMeshPolyRef>& path, const NavMeshPolyRef* visited, int count)
{
    size_t inPath;
    int inVisited;
    if (!FindFurthestCommon(path, visited, count, inPath, inVisited))
        return false;
    std::reverse_copy(visited + inVisited + 1, visited + count, ReplaceStart(path, inPath, count - 1 - inVisited));
    return true;
}
