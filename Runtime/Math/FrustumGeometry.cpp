/*
 * Turns the corners of a view volume into bounding spheres and into the points that enclose its
 * shadow casters. The corners come from unprojecting the cube of clip space, may be narrowed to a
 * slice, and then go to the sphere functions or to the clipping against a box. All of this relies
 * on one order of the eight corners: 0 to 3 form the near side, and corner i + 4 is the far end of
 * the edge that starts at corner i. Nothing is kept between calls.
 */
#include "Runtime/Math/FrustumGeometry.h"

#include <algorithm>
#include <cmath>
#include <limits>

bool UnprojectPoint(const Matrix4x4f& clipToSpace, const Vector3f& point, Vector3f& out)
{
    if (clipToSpace.PerspectiveMultiplyPoint3(point, out))
        return true;
    // Relative to the terms of the sum, since w is only rounding noise where they cancel. With
    // terms of 5 and -5 the limit is 3e-7, but a small w that comes from small terms still counts.
    constexpr float kRounding = 3e-8F;
    const Vector4f toW = clipToSpace.GetRow(3);
    const float w = Dot(toW.GetXYZ(), point) + toW.w;
    const Vector3f parts = Scale(toW.GetXYZ(), point);
    if (std::abs(w) <= kRounding * (std::abs(parts.x) + std::abs(parts.y) + std::abs(parts.z) + std::abs(toW.w)))
        return false;
    out = clipToSpace.MultiplyPoint3(point) / w;
    return true;
}

FrustumCorners ExtractFrustumCorners(const Matrix4x4f& clipToWorld)
{
    constexpr float kSides[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    FrustumCorners result;
    // Index 6, for example, takes side 2 and the far depth, which is (1, 1, 1) in clip space. A
    // corner that lies endlessly far away becomes the origin.
    for (int i = 0; i < 8; ++i)
        if (!UnprojectPoint(clipToWorld, {kSides[i % 4][0], kSides[i % 4][1], i < 4 ? -1.0F : 1.0F}, result.points[i]))
            result.points[i] = Vector3f::kZero;
    return result;
}

FrustumCorners InterpolateFrustumSlice(const FrustumCorners& corners, float nearPart, float farPart)
{
    FrustumCorners result;
    for (int i = 0; i < 4; ++i)
    {
        // Both ends are measured from the original corners, not from each other. An edge from
        // depth 1 to 101 with parts 0.1 and 0.5 gives 11 and 51.
        const Vector3f &nearCorner = corners.points[i], &farCorner = corners.points[i + 4];
        result.points[i] = nearCorner * (1 - nearPart) + farCorner * nearPart;
        result.points[i + 4] = nearCorner * (1 - farPart) + farCorner * farPart;
    }
    return result;
}

// --- Spheres ---

static bool HoldsCorners(const Sphere& sphere, const FrustumCorners& corners)
{
    // A sphere that was built through some of the corners can miss them by rounding. Without this
    // margin, it would be rejected for that.
    constexpr float kRounding = 1.001F;
    return std::ranges::all_of(corners.points, [&](const Vector3f& point)
                               { return Magnitude(point - sphere.center) <= kRounding * sphere.radius; });
}

/// A sphere around four of the corners. It holds the others in views that are the same to the left and right, above and
/// below.
static Sphere CalculateCentredSliceSphere(const FrustumCorners& corners)
{
    const auto& points = corners.points;
    // Corners 5 and 7 lie diagonally opposite on the far side, so this is its middle, and the
    // radius is half its diagonal. In wide views and thin slices, that sphere already reaches
    // around the near side.
    const Vector3f center = (points[5] + points[7]) * 0.5F;
    const float squaredRadius = SqrMagnitude(points[5] - center);
    if (SqrMagnitude(points[0] - center) <= squaredRadius && SqrMagnitude(points[3] - center) <= squaredRadius)
        return {center, std::sqrt(squaredRadius)};
    // Otherwise the sphere has to pass through both sides. Two near corners on one edge and two
    // opposite far ones don't share a plane, which the circumsphere needs.
    return CalculateCircumsphere({points[0], points[3], points[5], points[7]});
}

Sphere CalculateFrustumSliceSphere(const FrustumCorners& corners)
{
    constexpr int kIterations = 16;
    const Sphere sphere = CalculateCentredSliceSphere(corners);
    // The first sphere is only tested against a few corners while it is built. Here all eight
    // decide, so that off-centre views go on to the search.
    return HoldsCorners(sphere, corners) ? sphere : CalculateCornersSphere(corners, kIterations);
}

static double GetDeterminant(const double (&m)[3][3])
{
    return m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) - m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
           m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
}

Sphere CalculateCircumsphere(const Vector3f (&points)[4])
{
    // The centre c is as far from the first point as from each other one: (p - first) * c = half their squared
    // distance, seen from the first.
    double rows[3][3], distances[3];
    for (int i = 0; i < 3; ++i)
    {
        distances[i] = 0;
        for (int axis = 0; axis < 3; ++axis)
        {
            // Widened before the subtraction, so that little is lost in the differences that the
            // determinants multiply.
            rows[i][axis] = double(points[i + 1][axis]) - points[0][axis];
            distances[i] += rows[i][axis] * rows[i][axis] / 2;
        }
    }
    // Cramer's rule: each coordinate of the centre is the determinant with that column replaced by
    // the distances, divided by this one. The points must not lie in one plane, where this is 0.
    // For the origin and a point at 2 on each axis, the distances are 2 and all determinants 8, so
    // the centre is (1, 1, 1).
    const double determinant = GetDeterminant(rows);
    Vector3f offset;
    for (int axis = 0; axis < 3; ++axis)
    {
        double replaced[3][3];
        for (int i = 0; i < 3; ++i)
            for (int column = 0; column < 3; ++column)
                replaced[i][column] = column == axis ? distances[i] : rows[i][column];
        offset[axis] = float(GetDeterminant(replaced) / determinant);
    }
    return {points[0] + offset, Magnitude(offset)};
}

Sphere CalculateCornersSphere(const FrustumCorners& corners, int iterations)
{
    // Starts at the average of the corners with a radius that reaches the farthest, so that even
    // without iterations the result holds them all.
    Sphere sphere = {Vector3f::kZero, 0};
    for (const Vector3f& point : corners.points)
        sphere.center += point / 8;
    for (const Vector3f& point : corners.points)
        sphere.radius = std::max(sphere.radius, Magnitude(point - sphere.center));
    Sphere best = sphere;
    for (int iteration = 0; iteration < iterations; ++iteration)
    {
        // Shrinks, and grows again to hold each point, beginning with another one every time.
        sphere.radius *= iterations > 1 ? 0.7F + 0.3F * float(iteration) / float(iterations - 1) : 0.7F;
        for (int i = 0; i < 8; ++i)
        {
            const Vector3f toPoint = corners.points[(iteration + i) % 8] - sphere.center;
            const float distance = Magnitude(toPoint);
            if (distance <= sphere.radius)
                continue;
            // Moves just far enough that the new sphere touches the point and still holds the old
            // sphere, and with it the points already visited. With radius 2 and a point at
            // distance 4, the centre moves by 1 and the radius becomes 3, covering -2 to 4 on that
            // line.
            sphere.center += toPoint * ((distance - sphere.radius) / (2 * distance));
            sphere.radius = (sphere.radius + distance) / 2;
        }
        // Each pass ends with a sphere around all points, but not always a smaller one.
        if (sphere.radius < best.radius)
            best = sphere;
    }
    return best;
}

// --- Casters ---

namespace
{
using Polygon = dynamic_array<Vector3f>;

/// Keeps what lies on the side of the plane to which it faces. Points on the cut are also collected.
Polygon ClipPolygon(const Polygon& polygon, int axis, float limit, bool keepsAbove, Polygon& cut)
{
    // Positive on the side that is kept. A point exactly on the limit counts as inside.
    const auto getDistance = [&](const Vector3f& point)
    { return keepsAbove ? point[axis] - limit : limit - point[axis]; };
    Polygon result(kMemTempAlloc);
    if (polygon.size() < 3)
        return result;
    for (size_t i = 0; i < polygon.size(); ++i)
    {
        const Vector3f &previous = polygon[i], &current = polygon[(i + 1) % polygon.size()];
        const float previousDistance = getDistance(previous), distance = getDistance(current);
        if ((previousDistance < 0) != (distance < 0))
        {
            // The signs differ, so the divisor can't be 0. From -1 to 3 the cut lies at -1 / -4, a
            // quarter of the way.
            Vector3f point = previous + (current - previous) * (previousDistance / (previousDistance - distance));
            // Puts the point exactly on the plane, which the interpolation may miss by rounding.
            point[axis] = limit;
            result.push_back(point);
            // Collected face by face, not in order around the rim, and an edge shared by two faces
            // gives its point twice.
            cut.push_back(point);
        }
        if (distance >= 0)
            result.push_back(current);
    }
    return result;
}

/// How far a ray from a point goes until it has left the box; below 0 when it misses the box.
float FindExit(const Vector3f& point, const Vector3f& direction, const MinMaxAABB& box)
{
    constexpr float kParallel = 1e-10F;
    float enter = 0, exit = 1e30F;
    for (int axis = 0; axis < 3; ++axis)
    {
        // Dividing by next to nothing would give useless distances. Such a ray never crosses these
        // two sides, so the point has to lie between them already.
        if (std::abs(direction[axis]) <= kParallel)
        {
            if (point[axis] < box.m_Min[axis] || point[axis] > box.m_Max[axis])
                return -1;
            continue;
        }
        const float a = (box.m_Min[axis] - point[axis]) / direction[axis];
        const float b = (box.m_Max[axis] - point[axis]) / direction[axis];
        // The ray is inside the box where it is between the sides of all three axes at once.
        // Taking the smaller and the larger distance makes this work for negative directions too:
        // between 0 and 10, from 4 with direction -1, the distances are 4 and -6, so the exit is
        // at 4.
        enter = std::max(enter, std::min(a, b));
        exit = std::min(exit, std::max(a, b));
    }
    return enter <= exit ? exit : -1;
}
} // namespace

dynamic_array<Vector3f> CalculateShadowCasterPoints(const FrustumCorners& corners, const Vector3f& direction,
                                                    const MinMaxAABB& box)
{
    // Each row goes around its face, since the clipping takes neighbouring entries as edges.
    constexpr int kFaces[6][4] = {{0, 1, 2, 3}, {7, 6, 5, 4}, {0, 3, 7, 4}, {1, 5, 6, 2}, {4, 5, 1, 0}, {6, 7, 3, 2}};
    dynamic_array<Polygon> polygons(kMemTempAlloc);
    for (const auto& face : kFaces)
    {
        Polygon& polygon = polygons.emplace_back(kMemTempAlloc);
        for (const int corner : face)
            polygon.push_back(corners.points[corner]);
    }
    for (const int axis : {1, 0, 2})
        for (const bool keepsAbove : {true, false})
        {
            dynamic_array<Polygon> clipped(kMemTempAlloc);
            Polygon cut(kMemTempAlloc);
            for (const Polygon& polygon : polygons)
                if (Polygon rest =
                        ClipPolygon(polygon, axis, keepsAbove ? box.m_Min[axis] : box.m_Max[axis], keepsAbove, cut);
                    !rest.empty())
                    clipped.push_back(std::move(rest));
            // The later cuts need this new face to find the corners where sides of the box meet.
            // If the whole box lies within the frustum, every original face is clipped away and
            // only such faces remain.
            if (!cut.empty())
                clipped.push_back(std::move(cut)); // closes the solid again
            polygons = std::move(clipped);
        }

    dynamic_array<Vector3f> points(kMemTempAlloc);
    for (const Polygon& polygon : polygons)
        for (const Vector3f& point : polygon)
        {
            points.push_back(point);
            // Goes against the direction, to where a caster may still stand. The distance counts
            // in lengths of the direction, which therefore needn't be normalized. Corners shared
            // by several faces appear repeatedly, so the result is a set of points and not an
            // outline.
            const float distance = FindExit(point, -direction, box);
            if (distance >= 0)
                points.push_back(point - direction * distance);
        }
    return points;
}
