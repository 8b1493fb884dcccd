/*
 * Builds the shape of a sprite as a list of paths and splits it into triangles. Paths are either
 * added as they are or made from pixels: traced corner by corner, straightened, pushed outwards,
 * simplified, clipped and rounded, in that order. The paths stay as stored; superfluous points are
 * dropped from the copy that GetPath returns, which is also what Decompose hands to the
 * tesselator. Bounds are kept with each path and limited to the image. Paths must therefore be
 * there before bounds or triangles are asked for.
 */
#include "Runtime/Sprites/Outline/SpriteMeshGenerator.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Sprites/Outline/ContourTracer.h"
#include "Runtime/Sprites/Outline/OutlineSimplifier.h"

#include <tesselator.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <utility>

namespace
{
// Halves go up on both sides of zero: 2.5 becomes 3 and -2.5 becomes -2.
Vector2f RoundToPixel(const Vector2f& point)
{
    return Vector2f(std::floor(point.x + 0.5F), std::floor(point.y + 0.5F));
}

// --- Straight lines in place of steps ---

/// Finds where the direction changes for good: each time, a straight line may begin.
void FindTurns(const dynamic_array<PixelCorner>& corners, dynamic_array<uint32_t>& turns)
{
    // Numbered around the circle, so that directions an eighth of a turn apart differ by 1, modulo
    // 8. Corners that follow each other must be one step apart, the last and the first as well: a
    // step of (0, 0) has no direction.
    constexpr int8_t kDirections[9] = {1, 2, 3, 0, -1, 4, 7, 6, 5}; // of a step (-1, -1), (0, -1) and so on
    turns.clear();
    turns.push_back(0);
    uint32_t seen = 0;
    int first = -1;
    for (uint32_t i = 0; i < corners.size(); ++i)
    {
        const PixelCorner& corner = corners[i];
        const PixelCorner& next = corners[i + 1 < corners.size() ? i + 1 : 0];
        const int direction = kDirections[(next.y - corner.y + 1) * 3 + next.x - corner.x + 1];
        seen |= 1U << direction;
        if (first < 0)
        {
            first = direction;
        }
        else if (((direction - first + 1) & 7) > 2 || std::popcount(seen) > 2)
        {
            turns.push_back(i);
            seen = 0;
            first = -1;
        }
    }
}

/// Keeps the corners between two that are more than half a pixel away from the line, and the second one.
class Straightener
{
public:
    Straightener(const dynamic_array<PixelCorner>& corners, Path2D& result) : m_Corners(corners), m_Result(result) {}

    // Splits recursively, with a stack of ends in place of calls. The farthest corner becomes a
    // nearer end; once nothing between is far away, the end on top is written and the next stretch
    // begins there. The first corner is not written, because the call before has ended with it.
    void Add(uint32_t first, uint32_t last)
    {
        m_Ends.push_back(last);
        while (!m_Ends.empty())
        {
            const uint32_t farthest = FindFarthest(first, m_Ends.back());
            if (farthest != first)
            {
                m_Ends.push_back(farthest);
                continue;
            }
            first = m_Ends.back();
            m_Ends.pop_back();
            const PixelCorner& corner = Get(first);
            m_Result.emplace_back(float(corner.x), float(corner.y));
        }
    }

private:
    // The index behind the last corner means the first one, which closes the contour.
    const PixelCorner& Get(uint32_t index) const { return m_Corners[index < m_Corners.size() ? index : 0]; }

    /// The first one itself if none is far away.
    uint32_t FindFarthest(uint32_t first, uint32_t last) const
    {
        const PixelCorner &from = Get(first), &to = Get(last);
        const int32_t across = to.x - from.x, up = to.y - from.y;
        uint32_t farthest = first;
        // The cross product is the distance times the length. Divided by the longer extent, it is
        // the distance along the other axis, so half that extent stands for half a pixel. On the
        // way to (5, 2) the limit is 2: the corner (2, 0) has 4 and is kept, (3, 1) has 1 and is
        // not. Rounding down changes nothing for whole numbers.
        int32_t greatest = std::max(std::abs(across), std::abs(up)) / 2; // at half a pixel
        for (uint32_t i = first + 1; i < last; ++i)
        {
            const int32_t distance = std::abs(across * (m_Corners[i].y - from.y) - up * (m_Corners[i].x - from.x));
            if (distance > greatest)
            {
                greatest = distance;
                farthest = i;
            }
        }
        return farthest;
    }

    const dynamic_array<PixelCorner>& m_Corners;
    Path2D& m_Result;
    dynamic_array<uint32_t> m_Ends{kMemTempAlloc};
};

/// Moves a path outwards, so that what lies on a line, up to half a pixel beyond it, stays within.
void PushOutwards(Path2D& path, float distance)
{
    // Normals must come from points that haven't moved yet, so the first and the previous one are
    // remembered.
    const Vector2f first = path[0];
    Vector2f before = path.back();
    for (size_t i = 0; i < path.size(); ++i)
    {
        const Vector2f vertex = path[i];
        path[i] += ComputeOutlineNormal(before, vertex, i + 1 < path.size() ? path[i + 1] : first) * distance;
        before = vertex;
    }
}

// --- Clean-up ---

/// Keeps the part to one side of a line across an axis.
void Clip(Path2D& path, int axis, float line, bool keepsGreater)
{
    const auto isInside = [&](const Vector2f& point)
    { return keepsGreater ? point[axis] >= line : point[axis] <= line; };
    if (std::all_of(path.begin(), path.end(), isInside))
    {
        std::rotate(path.begin(), path.begin() + 1, path.end()); // the loop below would leave this order, too
        return;
    }
    Path2D result(kMemTempAlloc);
    for (size_t i = 0; i < path.size(); ++i)
    {
        const Vector2f &from = path[i], &to = path[i + 1 < path.size() ? i + 1 : 0];
        if (isInside(from) != isInside(to))
        {
            // The ends lie on different sides, so the divisor can't be zero. From -1 to 3 across
            // 0, the place is 1 / 4.
            Vector2f crossing = Lerp(from, to, (line - from[axis]) / (to[axis] - from[axis]));
            // Set exactly, because the interpolation may round to just beside the line.
            crossing[axis] = line;
            result.push_back(crossing);
        }
        if (isInside(to))
            result.push_back(to);
    }
    path = std::move(result);
}

float GetDistanceToSegment(const Vector2f& point, const Vector2f& from, const Vector2f& to)
{
    const Vector2f line = to - from;
    // Both values carry the squared length, so their quotient is the place from 0 to 1. A segment
    // without length gives a place of 0 and returns before the division.
    const float place = Dot(point - from, line), length = SqrMagnitude(line);
    if (place <= 0)
        return Magnitude(point - from);
    return place >= length ? Magnitude(point - to) : Magnitude(point - Lerp(from, to, place / length));
}

// Drops points that lie on the segment between their neighbours, repeated ones included. The tip
// of a spike stays, because the distance is to the segment and not to the endless line. Works in
// place and compares with the last point that was kept; both ends of the array are tested
// afterwards, across the seam.
void RemoveNeedlessVertices(Path2D& path)
{
    const auto isNeedless = [](const Vector2f& before, const Vector2f& vertex, const Vector2f& after)
    { return GetDistanceToSegment(vertex, before, after) <= 1e-4F; };
    if (path.size() < 3)
        return;
    size_t count = 1;
    for (size_t i = 1; i + 1 < path.size(); ++i)
        if (!isNeedless(path[count - 1], path[i], path[i + 1]))
            path[count++] = path[i];
    path[count++] = path.back();
    path.resize(count);
    if (path.size() > 2 && isNeedless(path.back(), path[0], path[1]))
        path.erase(path.begin());
    if (path.size() > 2 && isNeedless(path[path.size() - 2], path.back(), path[0]))
        path.pop_back();
}
} // namespace

// --- Paths ---

void SpriteMeshGenerator::ComputeBounds(Path& path) const
{
    // Starts inside out, so that the first vertex sets both. The limits below cut off what was
    // pushed beyond the image: -0.7 becomes 0. A path without vertices keeps its minimum above its
    // maximum.
    path.min = m_Size;
    path.max = Vector2f::kZero;
    for (const Vector2f& vertex : path.vertices)
    {
        path.min = Min(path.min, vertex);
        path.max = Max(path.max, vertex);
    }
    path.min = Max(path.min, Vector2f::kZero);
    path.max = Min(path.max, m_Size);
}

void SpriteMeshGenerator::AddPath(const Path2D& vertices)
{
    Path& path = m_Paths.emplace_back();
    path.vertices = vertices;
    ComputeBounds(path);
}

// Traces the image, then simplifies in a second pass, because the automatic share of corners
// depends on the area and corners of all contours together. A negative detail selects that
// automatic share.
void SpriteMeshGenerator::MakeShape(const ColorRGBA32* pixels, const SpriteMeshOptions& options)
{
    constexpr uint32_t kMostExtrusion = 32;
    constexpr float kLeastHole = 0.25F; // of the image, when the area decides
    const auto width = int32_t(m_Size.x), height = int32_t(m_Size.y);
    ContourTracer tracer(pixels, width, height, options.alphaTolerance,
                         std::clamp(options.extrude, 1U, kMostExtrusion));
    dynamic_array<uint32_t> turns(kMemTempAlloc);
    float area = 0, cornerCount = 0;
    while (tracer.TraceNext())
    {
        const bool isHole = tracer.IsHole();
        // With automatic detail, a hole must cover a quarter of the image to count: in 64 by 64
        // pixels, at least 1024.
        if (isHole &&
            (!options.holeDetection || (options.detail < 0 && tracer.GetArea() < kLeastHole * m_Size.x * m_Size.y)))
            continue;
        Path& path = m_Paths.emplace_back();
        path.isHole = isHole;
        FindTurns(tracer.GetCorners(), turns);
        Straightener straightener(tracer.GetCorners(), path.vertices);
        // Each run ends where the next begins, and the last one at the number of corners, which
        // stands for the first corner again.
        for (size_t i = 0; i < turns.size(); ++i)
            straightener.Add(turns[i], i + 1 < turns.size() ? turns[i + 1] : uint32_t(tracer.GetCorners().size()));
        PushOutwards(path.vertices, 1);
        ComputeBounds(path);
        area += isHole ? -tracer.GetArea() : tracer.GetArea();
        cornerCount += isHole ? 2 : float(path.vertices.size()) - 2;
    }

    constexpr float kCornersPerPixel = 5.0F / 12288;
    constexpr float kLeastCorners = 5;
    // An area of 49152 allows 20. A single outline with 42 corners counts as 40, so the share is
    // 0.5 and Simplify is given 21. Without contours this is no number, but then the loop doesn't
    // run.
    const float share = options.detail < 0 ? area * kCornersPerPixel / cornerCount : options.detail;
    OutlineSimplifier simplifier;
    for (Path& path : m_Paths)
    {
        if (const auto count = float(path.vertices.size()); count >= kLeastCorners)
            simplifier.Simplify(path.vertices, size_t(std::max(std::min(share, 1.0F) * count, kLeastCorners)), path.min,
                                path.max);
        // Simplifying may have pushed corners beyond the bounds that were taken before it, so
        // outer paths are cut back to them.
        for (int axis = 0; axis < 2 && !path.isHole; ++axis)
        {
            Clip(path.vertices, axis, path.min[axis], true);
            Clip(path.vertices, axis, path.max[axis], false);
        }
        std::transform(path.vertices.begin(), path.vertices.end(), path.vertices.begin(), &RoundToPixel);
    }
}

// Rounding can put points on top of each other or in one line, so the clean-up comes last, on a
// copy. The index must be below the number of paths.
Path2D SpriteMeshGenerator::GetPath(int32_t index) const
{
    Path2D path = m_Paths[index].vertices;
    RemoveNeedlessVertices(path);
    return path;
}

// Joins the bounds stored with the paths. Without paths it leaves the argument alone, and
// GenerateSpriteMesh counts on that to keep its default.
bool SpriteMeshGenerator::GetBounds(Rectf& bounds) const
{
    if (m_Paths.empty())
        return false;
    Vector2f min = m_Paths[0].min, max = m_Paths[0].max;
    for (const Path& path : m_Paths)
    {
        min = Min(min, path.min);
        max = Max(max, path.max);
    }
    bounds = Rectf(min.x, min.y, max.x - min.x, max.y - min.y);
    return true;
}

// --- Triangles ---

namespace
{
/// Gives vertices at one place the same number.
class VertexMerger
{
public:
    explicit VertexMerger(dynamic_array<Vector2f>& vertices) : m_Vertices(vertices) {}

    // Looks in the cells that the tolerance reaches, up to four. The point (3.5, 2) lies on a
    // border, so the cells around 3 and 4 are both searched. The lowest number wins if several
    // vertices are near enough.
    uint32_t FindOrAdd(const Vector2f& point)
    {
        constexpr float kSame = 1e-5F;
        uint32_t found = kNone;
        const auto search = [&](uint64_t cell)
        {
            const auto entry = m_Cells.find(cell);
            for (uint32_t i = entry != m_Cells.end() ? entry->second : kNone; i != kNone; i = m_NextInCell[i])
                if (std::abs(m_Vertices[i].x - point.x) <= kSame && std::abs(m_Vertices[i].y - point.y) <= kSame)
                    found = std::min(found, i);
        };
        const Vector2f reach(kSame, kSame);
        const uint64_t corners[4] = {GetCell(point - reach), GetCell(point + reach),
                                     GetCell(Vector2f(point.x - kSame, point.y + kSame)),
                                     GetCell(Vector2f(point.x + kSame, point.y - kSame))};
        // Mostly all four are the same cell; each one is searched at its first place in the list.
        for (const uint64_t* cell = corners; cell < std::end(corners); ++cell)
            if (std::find(corners, cell, *cell) == cell)
                search(*cell);
        if (found != kNone)
            return found;
        const auto index = uint32_t(m_Vertices.size());
        m_Vertices.push_back(point);
        const auto [entry, isNew] = m_Cells.insert(GetCell(point), index);
        // The new vertex becomes the head of its cell's list and points to the old head. One entry
        // is added per vertex, so this array runs parallel to the vertices, which must be empty at
        // the start.
        m_NextInCell.push_back(isNew ? kNone : std::exchange(entry->second, index));
        return index;
    }

private:
    static constexpr uint32_t kNone = ~0U;

    /// The cell lies around a whole pixel, where most vertices are.
    static uint64_t GetCell(const Vector2f& point)
    {
        const Vector2f cell = RoundToPixel(point);
        return uint64_t(std::bit_cast<uint32_t>(cell.x)) << 32 | std::bit_cast<uint32_t>(cell.y);
    }

    dynamic_array<Vector2f>& m_Vertices;
    core::hash_map<uint64_t, uint32_t> m_Cells; // the last vertex in each
    dynamic_array<uint32_t> m_NextInCell{kMemTempAlloc};
};
} // namespace

// Returns false if there are more vertices than the limit. The arrays are then incomplete and of
// no use to the caller.
bool SpriteMeshGenerator::Decompose(bool roundsToPixels, dynamic_array<Vector2f>& vertices,
                                    dynamic_array<uint16_t>& indices) const
{
    constexpr int kCorners = 3, kDimensions = 2;
    constexpr size_t kMostVertices = 65535;
    vertices.clear();
    indices.clear();
    TESStesselator* const tesselator = tessNewTess(nullptr);
    for (int32_t i = 0; i < GetPathCount(); ++i)
    {
        const Path2D path = GetPath(i);
        const bool isFinite =
            std::all_of(path.begin(), path.end(),
                        [](const Vector2f& point) { return std::isfinite(point.x) && std::isfinite(point.y); });
        // One coordinate that isn't finite leaves out its whole path; the others are still filled.
        if (!path.empty() && isFinite)
            tessAddContour(tesselator, kDimensions, path.data(), sizeof(Vector2f), int(path.size()));
    }
    // Nonzero winding fills overlapping outlines once, while a hole, which runs the other way,
    // brings the sum back to 0.
    if (tessTesselate(tesselator, TESS_WINDING_NONZERO, TESS_POLYGONS, kCorners, kDimensions, nullptr))
    {
        const auto* const points = reinterpret_cast<const Vector2f*>(tessGetVertices(tesselator));
        const TESSindex* const corners = tessGetElements(tesselator);
        VertexMerger merger(vertices);
        // Stops after vertex 65536, whose number 65535 still fits into 16 bits, so no index is cut
        // short.
        for (int i = 0; i < tessGetElementCount(tesselator) * kCorners && vertices.size() <= kMostVertices; ++i)
            indices.push_back(uint16_t(merger.FindOrAdd(points[corners[i]])));
    }
    tessDeleteTess(tesselator);
    // Done after merging: vertices that only meet through rounding keep their own numbers.
    if (roundsToPixels)
        std::transform(vertices.begin(), vertices.end(), vertices.begin(), &RoundToPixel);
    return vertices.size() <= kMostVertices;
}
