/*
 * Turns box and capsule obstacles into the shapes needed to cut them out of a navigation mesh, and
 * measures how deep a round agent overlaps them. The slab functions take the part of an obstacle
 * between minY and maxY and flatten it to x and z: a box goes from corners to slab points to a
 * convex hull, a capsule becomes a thick line. For carving, CalcCarveShapePoints supplies points
 * relative to the tile center, and BuildCarveHull expects them in that same space. Flat vectors
 * hold z in their y. Hulls run clockwise, which the outward offsets and the inside test depend on.
 */
#include "Modules/AI/NavMesh/NavMeshCarveShape.h"

#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>

namespace
{
/// The direction to the left of another one. It leads out of a clockwise outline.
Vector2f Outwards(const Vector2f& direction)
{
    return Vector2f(-direction.y, direction.x);
}

// The projection is clamped, so a point beyond either end gets that end. Coinciding ends would
// mean a division by zero, so a is returned instead.
Vector2f ClosestPointOnSegment(const Vector2f& point, const Vector2f& a, const Vector2f& b)
{
    const Vector2f d = b - a;
    const float length = Dot(d, d);
    return length > 0 ? a + d * std::clamp(Dot(point - a, d) / length, 0.0F, 1.0F) : a;
}

struct Capsule
{
    Capsule(const Vector3f& extents)
        : radius(std::max(extents.x, extents.z)), halfLength(std::max(extents.y - radius, 0.0F))
    {
    }
    // Must be declared in this order, because halfLength is initialized from radius. Extents of
    // (0.5, 1, 0.5) give radius 0.5 and halfLength 0.5; if extents.y is no larger than the radius,
    // a sphere remains.
    float radius, halfLength; // of the cylinder
};

// Written as a comparison so that NaN becomes 0, while infinity becomes 1. CalcCapsuleSlab divides
// by the height of the axis, which is zero for a lying capsule.
float Limit01(float value)
{
    return value > 0 ? std::min(value, 1.0F) : 0;
}

// Replaces each corner by one mitred or two cut ones, keeping the clockwise order. A hull of two
// points reverses at both ends and so becomes a rectangle: (0, 0) and (1, 0) with radius 0.5 span
// -0.5 to 1.5 by -0.5 to 0.5.
dynamic_array<Vector2f> Inflate(const dynamic_array<Vector2f>& hull, float radius)
{
    dynamic_array<Vector2f> result(kMemTempAlloc);
    const size_t count = hull.size();
    for (size_t i = 0; i < count; ++i)
    {
        const Vector2f& point = hull[i];
        const Vector2f in = NormalizeSafe(point - hull[(i + count - 1) % count]);
        const Vector2f out = NormalizeSafe(hull[(i + 1) % count] - point);
        const float turn = Dot(in, out);
        // The dot product is the cosine of the change in direction. The limit is slightly below
        // zero, so that rounding does not turn the right angles of a box into cuts.
        if (turn < -0.00174542F)
        {
            // Sharper than a right angle: cut off.
            const Vector2f tip = point + in * ((std::abs(turn) * 0.75F + 0.25F) * radius);
            result.push_back(tip + Outwards(in) * radius);
            result.push_back(tip + Outwards(out) * radius);
        }
        else
        {
            // Dividing the mean normal by its squared length moves both adjoining edges out by
            // exactly the radius. Normals (0, 1) and (1, 0) average to (0.5, 0.5), squared length
            // 0.5, which gives (1, 1).
            Vector2f miter = (Outwards(in) + Outwards(out)) * 0.5F;
            if (const float length = SqrMagnitude(miter); length > 0)
                miter /= length;
            result.push_back(point + miter * radius);
        }
    }
    return result;
}
} // namespace

// The extents of the axis segment plus the radius in every direction. The axis must have unit
// length.
Vector3f CalcCapsuleWorldExtents(const Vector3f& extents, const Vector3f& yAxis)
{
    const Capsule capsule(extents);
    Vector3f result;
    for (int i = 0; i < 3; ++i)
        result[i] = std::abs(yAxis[i]) * capsule.halfLength + capsule.radius;
    return result;
}

Vector3f CalcBoxWorldExtents(const Vector3f& extents, const Vector3f& xAxis, const Vector3f& yAxis,
                             const Vector3f& zAxis)
{
    Vector3f result;
    for (int i = 0; i < 3; ++i)
        result[i] = std::abs(xAxis[i]) * extents.x + std::abs(yAxis[i]) * extents.y + std::abs(zAxis[i]) * extents.z;
    return result;
}

// Bits 0, 1 and 2 of the index choose the positive side along x, y and z, so corner 5 is +x, -y,
// +z. The edge table in CollectBoxSlabPoints relies on this numbering.
void CalcBoxCorners(Vector3f (&corners)[8], const Vector3f& center, const Vector3f& extents, const Vector3f& xAxis,
                    const Vector3f& yAxis, const Vector3f& zAxis)
{
    const Vector3f x = xAxis * extents.x, y = yAxis * extents.y, z = zAxis * extents.z;
    for (int i = 0; i < 8; ++i)
        corners[i] = center + (i & 1 ? x : -x) + (i & 2 ? y : -y) + (i & 4 ? z : -z);
}

bool ComparePoints2D(const Vector2f& a, const Vector2f& b)
{
    return a.x < b.x || (a.x == b.x && a.y < b.y);
}

// Builds one chain from left to right and the other one back. Sorts the input in place, so callers
// lose its order. Points on one line leave just two entries and a single point leaves none; a size
// below three means there is no area.
void ConvexHull2D(dynamic_array<Vector2f>& hull, dynamic_array<Vector2f>& points)
{
    hull.clear();
    std::sort(points.begin(), points.end(), ComparePoints2D);
    size_t chainStart = 1;
    const auto add = [&](const Vector2f& point)
    {
        // A cross product of zero also drops the last point, which removes corners in the middle
        // of a straight edge.
        while (hull.size() > chainStart &&
               Cross(point - hull[hull.size() - 2], hull.back() - hull[hull.size() - 2]) <= 0)
            hull.pop_back();
        hull.push_back(point);
    };
    for (const Vector2f& point : points)
        add(point);
    // The end of the first chain starts the second one. Raising the limit keeps the way back from
    // popping points of the finished chain.
    chainStart = hull.size();
    for (size_t i = points.size(); i-- > 1;)
        add(points[i - 1]);
    if (!hull.empty())
        hull.pop_back(); // the first point again
}

void CollectBoxSlabPoints(dynamic_array<Vector2f>& points, const Vector3f (&corners)[8], float minY, float maxY)
{
    points.clear();
    points.reserve(12);
    // Corners at the very edge of the slab belong to it, unless the whole box lies beyond: it may stand on the floor
    // and be just as high as the agent.
    float lowest = corners[0].y, highest = corners[0].y;
    for (const Vector3f& corner : corners)
    {
        lowest = std::min(lowest, corner.y);
        highest = std::max(highest, corner.y);
    }
    if (lowest >= maxY || highest <= minY)
        return;
    for (const Vector3f& corner : corners)
        if (minY <= corner.y && corner.y <= maxY)
            points.emplace_back(corner.x, corner.z);

    // The two corners of an edge differ in a single bit of their index.
    constexpr uint8_t kEdges[12][2] = {{0, 1}, {1, 3}, {3, 2}, {2, 0}, {4, 5}, {5, 7},
                                       {7, 6}, {6, 4}, {0, 4}, {1, 5}, {2, 6}, {3, 7}};
    for (const auto& edge : kEdges)
    {
        const bool isFirstHigher = corners[edge[0]].y > corners[edge[1]].y;
        const Vector3f &high = corners[edge[!isFirstHigher]], &low = corners[edge[isFirstHigher]];
        // Strict comparisons skip corners already collected above and level edges, for which the
        // division below would be by zero. An edge from y = 0 to y = 2 cut at 1.5 gives t = 0.75.
        for (const float y : {maxY, minY})
            if (high.y > y && y > low.y)
            {
                const float t = (y - low.y) / (high.y - low.y);
                points.emplace_back(low.x * (1 - t) + high.x * t, low.z * (1 - t) + high.z * t);
            }
    }
}

int CalcBoxSlabSegments(dynamic_array<Segment2D>& segments, dynamic_array<Vector2f>& hull, const Vector3f (&corners)[8],
                        float minY, float maxY, float radius)
{
    segments.clear();
    dynamic_array<Vector2f> points(kMemTempAlloc);
    CollectBoxSlabPoints(points, corners, minY, maxY);
    ConvexHull2D(hull, points);
    if (hull.size() < 3)
        hull.clear();
    for (size_t i = 0; i < hull.size(); ++i)
    {
        const Vector2f &start = hull[i], &end = hull[(i + 1) % hull.size()];
        // The hull itself stays as it is; only the segments move out. Neighboring segments
        // therefore no longer share end points when the radius is positive.
        const Vector2f offset = Outwards(NormalizeSafe(end - start)) * radius;
        segments.push_back({start + offset, end + offset});
    }
    return hull.size();
}

// Measures against the edge seen from the hull's center through the point, which need not be the
// nearest one. For a square from -1 to 1 and radius 0.25, the point (0.5, 0) gives 0.75 and (1.1,
// 0) gives 0.15. Merely touching is no hit.
bool HullPointPenetration(float& depth, const dynamic_array<Vector2f>& hull, const Vector2f& point, float radius)
{
    depth = 0;
    if (hull.empty())
        return false;
    Vector2f center = Vector2f::kZero;
    for (const Vector2f& corner : hull)
        center += corner;
    center /= float(hull.size());

    // The edge that lies in the point's direction.
    const Vector2f direction = point - center;
    const Vector2f *from = &hull.back(), *to = hull.begin();
    // Starts with the closing edge from the last corner to the first. A point right at the center
    // satisfies the test at once and takes that edge.
    while (to != hull.end() && !(Cross(*from - center, direction) <= 0 && Cross(*to - center, direction) >= 0))
        from = to++;
    if (to == hull.end())
        return false;

    const float distanceSqr = SqrMagnitude(point - ClosestPointOnSegment(point, *from, *to));
    // Clockwise edges have the inside on their right, where this cross product is negative.
    const bool isInside = (point.y - from->y) * (to->x - from->x) - (point.x - from->x) * (to->y - from->y) < 0;
    if (!isInside && distanceSqr >= radius * radius)
        return false;
    depth = isInside ? radius + std::sqrt(distanceSqr) : radius - std::sqrt(distanceSqr);
    return true;
}

bool BoxSlabPenetration(float& depth, const Vector3f (&corners)[8], const Vector3f& point, float radius, float minY,
                        float maxY)
{
    depth = 0;
    dynamic_array<Vector2f> points(kMemTempAlloc), hull(kMemTempAlloc);
    CollectBoxSlabPoints(points, corners, minY, maxY);
    ConvexHull2D(hull, points);
    // The height of the point plays no part; the caller expresses it through minY and maxY.
    return hull.size() >= 3 && HullPointPenetration(depth, hull, Vector2f(point.x, point.z), radius);
}

// Returns how many points are set: none if the capsule misses the slab, one for a circle, two for
// the ends of a thick line. With none, sectionRadius is not set either.
int CalcCapsuleSlab(Vector2f (&points)[2], float& sectionRadius, const Vector3f& center, const Vector3f& extents,
                    const Vector3f& yAxis, float minY, float maxY)
{
    const Capsule capsule(extents);
    const float radius = capsule.radius;
    // Flipping a downward axis keeps top at or above bottom, so length is not negative.
    const Vector3f half = (yAxis.y < 0 ? -yAxis : yAxis) * capsule.halfLength;
    const Vector2f bottom(center.x - half.x, center.z - half.z), top(center.x + half.x, center.z + half.z);
    const float bottomY = center.y - half.y, topY = center.y + half.y, length = topY - bottomY;
    const float uprightness = std::abs(yAxis.y);
    const float slack = radius * (1 - uprightness); // how far a turned cylinder reaches beyond its axis
    const auto pointAt = [&](float distance) { return Lerp(bottom, top, Limit01(distance / length)); };

    const float below = bottomY - maxY, above = minY - topY;
    if (below > 0 || above > 0)
    {
        // Only a cap reaches into the slab.
        const float depth = std::max(below, above);
        if (depth > radius)
            return 0;
        // The circle in which the slab's border cuts the cap: radius 0.5 at depth 0.3 leaves 0.4.
        sectionRadius = std::sqrt(radius * radius - depth * depth);
        points[0] = below > 0 ? bottom : top;
        if (uprightness > 0.99F)
            return 1;
        if (below > 0)
            points[1] = radius > topY - maxY ? top : pointAt(slack + depth);
        else
            points[1] = radius > minY - bottomY ? bottom : pointAt(minY - bottomY - slack);
        return 2;
    }
    sectionRadius = radius;
    // Cuts the axis at the slab's borders, widened by the slack. With the axis from 0 to 3, a slab
    // from 1 to 2 and slack 0.2, the line runs from 0.8 to 2.2; pointAt keeps it within the axis.
    points[0] = minY > bottomY ? pointAt(minY - bottomY - slack) : bottom;
    points[1] = topY > maxY ? pointAt(maxY - bottomY + slack) : top;
    return 2;
}

bool CapsuleSlabPenetration(float& depth, const Vector3f& center, const Vector3f& extents, const Vector3f& yAxis,
                            const Vector3f& point, float radius, float minY, float maxY)
{
    depth = 0;
    Vector2f points[2];
    float sectionRadius;
    const int section = CalcCapsuleSlab(points, sectionRadius, center, extents, yAxis, minY, maxY);
    if (section == 0)
        return false;
    const Vector2f flat(point.x, point.z);
    const Vector2f nearest = section == 1 ? points[0] : ClosestPointOnSegment(flat, points[0], points[1]);
    const float distance = Magnitude(flat - nearest) - sectionRadius - radius;
    // Unlike for boxes, mere touching counts as a hit here, with depth 0.
    if (distance > 0)
        return false;
    depth = -distance;
    return true;
}

// A box gives 8 points and a capsule 34: four rings of eight and two poles. For another shape the
// list stays empty, and BuildCarveHull then returns false.
void CalcCarveShapePoints(dynamic_array<Vector3f>& points, const NavMeshCarveShape& shape, const Vector3f& tileCenter)
{
    points.clear();
    const Vector3f center = shape.m_Center - tileCenter;
    if (shape.m_Shape == kObstacleShapeBox)
    {
        Vector3f corners[8];
        CalcBoxCorners(corners, center, shape.m_Extents, shape.m_XAxis, shape.m_YAxis, shape.m_ZAxis);
        points.assign(corners, corners + 8);
    }
    else if (shape.m_Shape == kObstacleShapeCapsule)
    {
        // Eight-sided, around the round one.
        constexpr float kOuter = 1.0823922F; // 1 / cos 22.5 degrees
        const Capsule capsule(shape.m_Extents);
        // With radius 1, the corners lie at 1.082 so that the flat sides just touch the circle.
        // The shoulder rings lie 0.765 out and 0.765 beyond the cylinder's end.
        const float outer = capsule.radius * kOuter, shoulder = capsule.radius * 0.70710677F * kOuter;
        const Vector3f& y = shape.m_YAxis;
        for (int i = 0; i < 8; ++i)
        {
            const float angle = float(i) * 0.125F * kPi * 2;
            const Vector3f direction = shape.m_XAxis * std::cos(angle) + shape.m_ZAxis * std::sin(angle);
            points.push_back(center + direction * outer - y * capsule.halfLength);
            points.push_back(center + direction * outer + y * capsule.halfLength);
            points.push_back(center + direction * shoulder - y * (shoulder + capsule.halfLength));
            points.push_back(center + direction * shoulder + y * (shoulder + capsule.halfLength));
        }
        points.push_back(center - y * (capsule.halfLength + outer));
        points.push_back(center + y * (capsule.halfLength + outer));
    }
}

// After a removal the index stays, as the next corner has moved into its place. Can leave two
// corners, which Inflate still widens into an outline.
void SimplifyHull2D(dynamic_array<Vector2f>& hull, float tolerance)
{
    for (size_t i = 0; i < hull.size() && hull.size() >= 3;)
    {
        const size_t count = hull.size();
        const Vector2f &previous = hull[(i + count - 1) % count], &next = hull[(i + 1) % count];
        if (SqrMagnitude(hull[i] - ClosestPointOnSegment(hull[i], previous, next)) < tolerance * tolerance)
            hull.erase(&hull[i]);
        else
            ++i;
    }
}

// A position p is inside when normal · p + distance is at most zero for every plane. On failure
// the planes are empty and the bounds untouched.
bool BuildCarveHull(CarveHull& hull, const NavMeshCarveShape& shape, const Vector3f& tileCenter,
                    const dynamic_array<Vector3f>& points, float agentHeight, float agentRadius)
{
    hull.planes.clear();
    dynamic_array<Vector2f> flat(kMemTempAlloc), footprint(kMemTempAlloc);
    for (const Vector3f& point : points)
        flat.emplace_back(point.x, point.z);
    ConvexHull2D(footprint, flat);
    SimplifyHull2D(footprint, 0.1F * agentRadius);
    const dynamic_array<Vector2f> outline = Inflate(footprint, agentRadius);
    if (outline.size() < 3)
        return false;

    MinMaxAABB& box = hull.bounds;
    box = {shape.m_Bounds.m_Min - tileCenter, shape.m_Bounds.m_Max - tileCenter};
    const float lowest = box.m_Min.y, highest = box.m_Max.y;
    for (size_t i = 0; i < outline.size(); ++i)
    {
        const Vector2f& point = outline[i];
        const Vector2f normal = Outwards(NormalizeSafe(outline[(i + 1) % outline.size()] - point));
        hull.planes.emplace_back(normal.x, 0.0F, normal.y, -Dot(normal, point));
        // Grows the box sideways only; its height still comes from the shape's bounds.
        box.m_Min = Min(box.m_Min, Vector3f(point.x, box.m_Min.y, point.y));
        box.m_Max = Max(box.m_Max, Vector3f(point.x, box.m_Max.y, point.y));
    }

    // Up is where the shape's broad sides look.
    const Vector3f& size = shape.m_Extents;
    // Multiplying by the axis's own height makes an axis and its opposite count the same, so the
    // result leans upwards.
    const auto upwards = [](const Vector3f& axis, float breadth) { return axis * (axis.y * breadth); };
    // Equal weights add up to straight up. A beam with extents (5, 0.5, 0.5), its x axis at (0.8,
    // 0.6, 0), weighs that axis by only 0.5 and gets about (-0.54, 0.84, 0), close to its upper
    // side.
    const Vector3f up = NormalizeSafe(upwards(shape.m_XAxis, std::max(size.y, size.z)) +
                                          upwards(shape.m_YAxis, std::max(size.x, size.z)) +
                                          upwards(shape.m_ZAxis, std::max(size.x, size.y)),
                                      Vector3f::kYAxis);
    float low = __FLT_MAX__, high = -__FLT_MAX__;
    for (const Vector3f& point : points)
    {
        low = std::min(low, Dot(up, point));
        high = std::max(high, Dot(up, point));
    }
    // Lowered by the agent's height, since an agent standing below the shape still hits it with
    // its head.
    hull.planes.emplace_back(-up.x, -up.y, -up.z, low - agentHeight);
    hull.planes.emplace_back(up.x, up.y, up.z, -high);

    constexpr float kCos10 = 0.9848077F, kTan10 = 0.17632698F;
    // A nearly level cap may rise above the shape's own box towards its rim, so the bounds get
    // room for a tilt of ten degrees over half the diagonal. A 6 by 8 base gives 5 * 0.176 = 0.88.
    if (std::abs(up.y) > kCos10)
    {
        const Vector2f diagonal(box.m_Max.x - box.m_Min.x, box.m_Max.z - box.m_Min.z);
        const float slack = Magnitude(diagonal) * 0.5F * kTan10;
        box.m_Min.y -= slack;
        box.m_Max.y += slack;
    }
    else
    {
        // Steeper caps would reach far up and down at the inflated sides, so level planes at the
        // shape's original height limits cut them off.
        hull.planes.emplace_back(0.0F, -1.0F, 0.0F, lowest - agentHeight);
        hull.planes.emplace_back(0.0F, 1.0F, 0.0F, -highest);
    }
    box.m_Min.y -= agentHeight;
    return true;
}
