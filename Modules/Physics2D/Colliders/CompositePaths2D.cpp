/*
 * Converts paths between units and 64-bit whole numbers, and unites, grows and simplifies them
 * with Clipper, which works on such numbers. A merge unites the whole-number paths of the
 * colliders, closes gaps and drops slivers in SimplifyIntPaths, and goes back to units with
 * ToPaths. Simplifying first sets those paths aside that have nothing to close or drop, so that
 * their corners survive. Exceptions from Clipper end here: the caller gets fewer paths or none.
 */
#include "Modules/Physics2D/Colliders/CompositePaths2D.h"

#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>
#include <polyclipping/clipper.hpp>

// --- Between units and whole numbers ---

static float GetDeterminant2D(const Matrix4x4f& m)
{
    // The sign tells whether the transform mirrors. A scale of (-1, 1, 1) gives -1, while (-1, -1,
    // 1) is a half turn and gives 1.
    return m.Get(0, 0) * (m.Get(1, 1) * m.Get(2, 2) - m.Get(1, 2) * m.Get(2, 1)) -
           m.Get(0, 1) * (m.Get(1, 0) * m.Get(2, 2) - m.Get(1, 2) * m.Get(2, 0)) +
           m.Get(0, 2) * (m.Get(1, 0) * m.Get(2, 1) - m.Get(1, 1) * m.Get(2, 0));
}

// A path is dropped as a whole if one of its points is NaN, infinite or too far out, since NaN
// fails the comparison as well. The limit of 9e18 lies below the largest int64_t, about 9.22e18,
// so the casts can't overflow.
IntPathList2D ToIntPaths(const PathList2D& paths, const Matrix4x4f& transform, const Vector2f& offset)
{
    constexpr float kFarthest = 9e18F;
    const bool isMirrored = GetDeterminant2D(transform) < 0;
    IntPathList2D intPaths(kMemPhysics2D);
    intPaths.reserve(paths.size());
    for (const Path2D& path : paths)
    {
        IntPath2D& intPath = intPaths.emplace_back(kMemPhysics2D);
        intPath.reserve(path.size());
        bool isSomewhere = true;
        for (const Vector2f& point : path)
        {
            const Vector3f placed = transform.MultiplyPoint3(Vector3f(point.x + offset.x, point.y + offset.y, 0));
            const float x = placed.x * kIntsPerUnit, y = placed.y * kIntsPerUnit;
            isSomewhere &= std::abs(x) < kFarthest && std::abs(y) < kFarthest;
            if (!isSomewhere)
                break;
            intPath.push_back({int64_t(x), int64_t(y)});
        }
        // Mirroring turns the direction of a path round, and reversing restores it. Otherwise a
        // mirrored outline over a plain one would count 1 - 1 = 0 in a non-zero union, and their
        // overlap would become a hole.
        if (!isSomewhere)
            intPaths.pop_back();
        else if (isMirrored)
            std::reverse(intPath.begin(), intPath.end());
    }
    return intPaths;
}

void ToPaths(const IntPathList2D& intPaths, const Vector2f& offset, PathList2D& paths)
{
    // Has to be the inverse of kIntsPerUnit. A coordinate of 25000000 becomes 2.5, and the offset
    // is added after that, in units.
    constexpr float kUnitsPerInt = 1e-7F;
    paths.resize(intPaths.size());
    for (size_t i = 0; i < paths.size(); ++i)
    {
        paths[i].resize(intPaths[i].size());
        std::transform(intPaths[i].begin(), intPaths[i].end(), paths[i].begin(),
                       [&](const IntPoint2D& point)
                       { return Vector2f(float(point.X), float(point.Y)) * kUnitsPerInt + offset; });
    }
}

// --- Merging ---

namespace
{
void Copy(const IntPath2D& path, ClipperLib::Path& copy)
{
    copy.resize(path.size());
    std::transform(path.begin(), path.end(), copy.begin(),
                   [](const IntPoint2D& point) { return ClipperLib::IntPoint(point.X, point.Y); });
}

ClipperLib::Paths Copy(const IntPathList2D& list)
{
    ClipperLib::Paths copy(list.size());
    for (size_t i = 0; i < list.size(); ++i)
        Copy(list[i], copy[i]);
    return copy;
}

/// Copies paths, and leaves out those that have no points.
IntPathList2D Copy(const ClipperLib::Paths& paths)
{
    IntPathList2D list(kMemPhysics2D);
    list.reserve(paths.size());
    for (const ClipperLib::Path& path : paths)
    {
        if (path.empty())
            continue;
        IntPath2D& copy = list.emplace_back(kMemPhysics2D);
        copy.resize(path.size());
        std::transform(path.begin(), path.end(), copy.begin(),
                       [](const ClipperLib::IntPoint& point) {
                           return IntPoint2D{point.X, point.Y};
                       });
    }
    return list;
}

/// What lies too far out is left out, so that all else keeps its outline.
void AddPath(ClipperLib::Clipper& clipper, const ClipperLib::Path& path)
{
    // Clipper throws for coordinates beyond its hiRange, about 4.6e18, which ToIntPaths still lets
    // through. Catching here loses one path, not the whole union.
    try
    {
        clipper.AddPath(path, ClipperLib::ptSubject, true);
    }
    catch (const ClipperLib::clipperException&)
    {
    }
}

// A positive distance widens areas and narrows their holes, a negative one does the opposite. The
// offsetter copies its input, so the result may replace it.
void Offset(ClipperLib::Paths& paths, double distance)
{
    if (paths.empty())
        return;
    ClipperLib::ClipperOffset offset(2, 0.25);
    offset.AddPaths(paths, ClipperLib::jtSquare, ClipperLib::etClosedPolygon);
    offset.Execute(paths, distance);
}
} // namespace

IntPathList2D UniteIntPaths(std::span<const IntPathList2D* const> lists, PathFilling filling)
{
    try
    {
        ClipperLib::Clipper clipper;
        ClipperLib::Path path;
        for (const IntPathList2D* list : lists)
            for (const IntPath2D& intPath : *list)
            {
                Copy(intPath, path);
                AddPath(clipper, path);
            }
        // Where two outlines of the same direction overlap, the winding is 2: even-odd filling
        // leaves a hole there, non-zero filling doesn't.
        const ClipperLib::PolyFillType fill = filling == kFillEvenOdd ? ClipperLib::pftEvenOdd : ClipperLib::pftNonZero;
        ClipperLib::Paths united;
        clipper.Execute(ClipperLib::ctUnion, united, fill, fill);
        return Copy(united);
    }
    catch (const ClipperLib::clipperException&)
    {
        return IntPathList2D(kMemPhysics2D);
    }
}

void GrowIntPaths(IntPathList2D& paths, float distance)
{
    try
    {
        ClipperLib::Paths grown = Copy(paths);
        Offset(grown, double(distance) * kIntsPerUnit);
        paths = Copy(grown);
    }
    catch (const ClipperLib::clipperException&)
    {
        paths.clear();
    }
}

namespace
{
struct IntBox
{
    bool Overlaps(const IntBox& other) const
    {
        return left <= other.right && other.left <= right && bottom <= other.top && other.bottom <= top;
    }
    bool Contains(const IntBox& other) const
    {
        return left <= other.left && other.right <= right && bottom <= other.bottom && other.top <= top;
    }

    ClipperLib::cInt left, bottom, right, top;
};

/// The side of a path that begins at a point.
struct PathSide
{
    // Tests a box around the side, longer by the distance at both ends. Both tests are multiplied
    // by the length, which saves a division. For a side from (0, 0) to (10, 0) and a distance of
    // 2, the place (11, 1) is close, as 10 <= 20 and 110 <= 120, but (13, 0) is not, as 130 > 120.
    bool IsCloseTo(const ClipperLib::IntPoint& place, double distance) const
    {
        const double sideX = double(to.X - from.X), sideY = double(to.Y - from.Y);
        const double x = double(place.X - from.X), y = double(place.Y - from.Y);
        const double length = std::hypot(sideX, sideY), along = sideX * x + sideY * y;
        return std::abs(sideX * y - sideY * x) <= distance * length && along >= -distance * length &&
               along <= (length + distance) * length;
    }
    /// Sides don't cross, so one of them ends where they are closest.
    bool IsCloseTo(const PathSide& other, double distance) const
    {
        return IsCloseTo(other.from, distance) || IsCloseTo(other.to, distance) || other.IsCloseTo(from, distance) ||
               other.IsCloseTo(to, distance);
    }

    IntBox box;
    ClipperLib::IntPoint from, to;
    size_t path;
    size_t point;
};

IntBox GetBox(const ClipperLib::IntPoint& a, const ClipperLib::IntPoint& b)
{
    return {std::min(a.X, b.X), std::min(a.Y, b.Y), std::max(a.X, b.X), std::max(a.Y, b.Y)};
}

/// Finds out which paths gaps and slivers may belong to: all others stay as they are when these are closed and dropped.
class CrowdedPaths
{
public:
    CrowdedPaths(const ClipperLib::Paths& paths, ClipperLib::cInt distance)
        : m_Paths(paths), m_IsCrowded(paths.size(), false, kMemTempJobAlloc)
    {
        // The first two steps mark paths by themselves, and the last one needs their marks to find
        // what surrounds them.
        FindSharpCorners();
        FindCloseSides(distance);
        AddWhatLiesAround();
    }
    bool Contains(size_t path) const { return m_IsCrowded[path]; }

private:
    void FindSharpCorners()
    {
        // This is the cosine of the turn between two sides, so corners narrower than about 26
        // degrees count as sharp. Coming in along (10, 0) and leaving along (-10, 1) gives -100,
        // which is below -0.9 * 10 * 10.05 = -90.45.
        constexpr double kSharpest = -0.9;
        for (size_t i = 0; i < m_Paths.size(); ++i)
            for (size_t j = 0, count = m_Paths[i].size(); j < count; ++j)
            {
                const ClipperLib::IntPoint &point = m_Paths[i][j], &last = m_Paths[i][(j + count - 1) % count],
                                           &next = m_Paths[i][(j + 1) % count];
                const double inX = double(point.X - last.X), inY = double(point.Y - last.Y);
                const double outX = double(next.X - point.X), outY = double(next.Y - point.Y);
                m_IsCrowded[i] |= inX * outX + inY * outY < kSharpest * std::hypot(inX, inY) * std::hypot(outX, outY);
            }
    }

    void FindCloseSides(ClipperLib::cInt distance)
    {
        dynamic_array<PathSide> sides(kMemTempJobAlloc);
        for (size_t i = 0; i < m_Paths.size(); ++i)
            for (size_t j = 0; j < m_Paths[i].size(); ++j)
            {
                const ClipperLib::IntPoint &from = m_Paths[i][j], &to = m_Paths[i][(j + 1) % m_Paths[i].size()];
                sides.push_back({GetBox(from, to), from, to, i, j});
            }
        // Sorted by left edge, so the inner loop can stop at the first side that begins beyond the
        // widened box. Earlier sides have been compared with this one already. Neighbours share a
        // point and would always be close, so they are passed over, but other sides of the same
        // path count: it may have a narrow neck.
        std::sort(sides.begin(), sides.end(),
                  [](const PathSide& a, const PathSide& b) { return a.box.left < b.box.left; });
        for (size_t i = 0; i < sides.size(); ++i)
        {
            const IntBox& box = sides[i].box;
            const IntBox around = {box.left - distance, box.bottom - distance, box.right + distance,
                                   box.top + distance};
            for (size_t j = i + 1; j < sides.size() && sides[j].box.left <= around.right; ++j)
                if (around.Overlaps(sides[j].box) && !AreNeighbours(sides[i], sides[j]) &&
                    sides[i].IsCloseTo(sides[j], double(distance)))
                    m_IsCrowded[sides[i].path] = m_IsCrowded[sides[j].path] = true;
        }
    }

    bool AreNeighbours(const PathSide& a, const PathSide& b) const
    {
        // The remainder makes the last side and the first neighbours: with four points, (3 + 1) %
        // 4 is 0.
        const size_t count = m_Paths[a.path].size();
        return a.path == b.path && ((a.point + 1) % count == b.point || (b.point + 1) % count == a.point);
    }

    /// A hole means nothing without what it is in.
    void AddWhatLiesAround()
    {
        dynamic_array<IntBox> boxes(kMemTempJobAlloc), crowded(kMemTempJobAlloc);
        for (const ClipperLib::Path& path : m_Paths)
        {
            IntBox box = {ClipperLib::hiRange, ClipperLib::hiRange, -ClipperLib::hiRange, -ClipperLib::hiRange};
            for (const ClipperLib::IntPoint& point : path)
                box = {std::min(box.left, point.X), std::min(box.bottom, point.Y), std::max(box.right, point.X),
                       std::max(box.top, point.Y)};
            // The size of boxes is the index of this path, so this has to come before the
            // push_back.
            if (m_IsCrowded[boxes.size()])
                crowded.push_back(box);
            boxes.push_back(box);
        }
        // Boxes may take in more paths than really surround a crowded one, but can't miss any that
        // do. A path without points keeps its inverted box, which contains nothing.
        for (size_t i = 0; i < boxes.size(); ++i)
            m_IsCrowded[i] = m_IsCrowded[i] || std::ranges::any_of(crowded, [&](const IntBox& inner)
                                                                   { return boxes[i].Contains(inner); });
    }

    const ClipperLib::Paths& m_Paths;
    dynamic_array<bool> m_IsCrowded;
};

/// Takes those out that have nothing to simplify.
ClipperLib::Paths TakePlainPaths(ClipperLib::Paths& paths, ClipperLib::cInt distance)
{
    // The marks are complete after construction, so the paths may be moved out below.
    const CrowdedPaths crowded(paths, distance);
    ClipperLib::Paths plain, others;
    for (size_t i = 0; i < paths.size(); ++i)
        (crowded.Contains(i) ? others : plain).push_back(std::move(paths[i]));
    paths = std::move(others);
    return plain;
}
} // namespace

void SimplifyIntPaths(IntPathList2D& paths, float offsetDistance, float vertexDistance)
{
    constexpr float kShortest = 1e-6F;
    const float offset = offsetDistance * kIntsPerUnit, distance = vertexDistance * kIntsPerUnit;
    // With an offset of zero or NaN the paths stay untouched, and the vertex distance isn't
    // applied here either.
    if (paths.empty() || !(std::abs(offset) > kShortest))
        return;
    try
    {
        ClipperLib::Paths simplified = Copy(paths), plain;
        ClipperLib::CleanPolygons(simplified, distance);
        // With an offset of 0.0001 and a vertex distance of 0.0005, 0.0002 < 0.0005 holds and
        // plain paths are set aside. Sides within 0.0004 then count as close, twice the widest gap
        // that is closed.
        if (std::abs(offset) * 2 < distance) // else it takes the edge off all corners
            plain = TakePlainPaths(simplified, ClipperLib::cInt(std::abs(offset) * 4));
        // The three steps add up to zero. With an offset of 1, growing closes a gap of 1.5, and
        // shrinking by 2 removes a sliver 1.5 thick, as 1.5 + 2 - 4 is below zero. A part 3 thick
        // goes to 5, 1 and back to 3. Shrinking first would drop thin parts before they could join
        // across a gap.
        Offset(simplified, offset);
        Offset(simplified, -2 * offset);
        Offset(simplified, offset);
        ClipperLib::CleanPolygons(simplified, distance);
        simplified.insert(simplified.end(), plain.begin(), plain.end());
        paths = Copy(simplified);
    }
    catch (const ClipperLib::clipperException&)
    {
        paths.clear();
    }
}
