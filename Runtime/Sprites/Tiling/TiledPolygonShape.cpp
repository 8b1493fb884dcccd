/*
 * Cuts a sprite's polygon shape along the border lines and repeats the parts in the tiles of each
 * slice. The cutting runs at once on the calling thread and fills one list of parts per region.
 * Then one job index per slice reads its region's parts and puts them into the tiles, each into
 * its own list, so no lock is needed. A last step moves these lists into the output and frees the
 * job data that all steps share.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Sprites/TiledSpriteShape.h"
#include "Runtime/Sprites/Tiling/ShapeTiling.h"

#include <algorithm>
#include <cmath>

namespace
{
ProfilerMarker s_Cut("Physics2D.PrepareTilingSegment", kProfilerPhysics);
ProfilerMarker s_Tile("Physics2D.GenerateTilingArea", kProfilerPhysics);

struct TiledPolygonJob
{
    explicit TiledPolygonJob(const SpriteTilingProperty& property) : tiling(property) {}

    const ShapeTiling tiling;
    PathList2D regions[SpriteSlices::kMaxCount]; ///< the shape's parts, each from its region's origin on
    PathList2D tiled[SpriteSlices::kMaxCount];   ///< for each slice
    PathList2D* output = nullptr;
};

bool AreNear(const Vector2f& a, const Vector2f& b, float distance)
{
    return SqrMagnitude(a - b) <= distance * distance;
}

void SortByDistance(Vector2f* points, uint32_t count, const Vector2f& from)
{
    std::sort(points, points + count,
              [&](const Vector2f& a, const Vector2f& b) { return SqrMagnitude(a - from) < SqrMagnitude(b - from); });
}

/// Where a segment meets a line across one axis.
bool Intersect(const Vector2f& from, const Vector2f& to, int axis, float line, Vector2f& hit)
{
    constexpr float kParallel = 1e-6F, kTolerance = 1e-5F;
    const float length = to[axis] - from[axis];
    if (std::abs(length) <= kParallel)
        return false;
    const float t = (line - from[axis]) / length;
    // Written as a negated range so that a NaN is rejected as well. The tolerance accepts a
    // segment whose end misses the line by rounding.
    if (!(t >= -kTolerance && t <= 1 + kTolerance))
        return false;
    hit = Lerp(from, to, t);
    // Lerp can miss the line by rounding; setting it gives the regions on both sides the same
    // coordinate.
    hit[axis] = line;
    return true;
}

// --- Cutting the shape along the sprite's borders ---

/// Where a segment crosses a border line.
struct Crossing
{
    Vector2f point;
    int axis;
    uint32_t line; ///< the band that begins there
};

uint32_t FindCrossings(const ShapeTiling& tiling, const Vector2f& from, const Vector2f& to, Crossing (&crossings)[4])
{
    uint32_t count = 0;
    for (int axis = 0; axis < 2; ++axis)
    {
        const auto [first, last] =
            std::minmax<uint32_t>({tiling.FindBand(from[axis], axis), tiling.FindBand(to[axis], axis)});
        for (uint32_t line = first + 1; line <= last; ++line)
            if (Vector2f point; Intersect(from, to, axis, tiling.lines[axis][line], point))
                crossings[count++] = {point, axis, line};
    }
    return count;
}

/// Cuts a path into its parts in each region. Where it leaves a region, the region's part goes on along the border,
/// since the place where the path crosses a border line is moved to the nearest one that the region has.
void CutPath(const ShapeTiling& tiling, const Path2D& path, Path2D* (&parts)[SpriteSlices::kMaxCount])
{
    const auto add = [&](uint32_t region, const Vector2f& point)
    {
        constexpr float kSame = 1e-5F;
        const Vector2f place = point - tiling.GetOrigin(region);
        Path2D& part = *parts[region];
        // Clamping can move crossings onto a corner that the part already ends or begins with;
        // these are left out.
        if (part.empty() || !(AreNear(place, part.back(), kSame) || AreNear(place, part.front(), kSame)))
            part.push_back(place);
    };
    const auto clamp = [&](uint32_t region, Vector2f point)
    {
        for (int axis = 0; axis < 2; ++axis)
        {
            const ShapeTiling::Band band = ShapeTiling::GetBand(region, axis);
            // The outer side of a border stays unbounded, so points beyond the sprite keep their
            // place.
            if (band != ShapeTiling::kNearBorder)
                point[axis] = std::max(point[axis], tiling.lines[axis][band]);
            if (band != ShapeTiling::kFarBorder)
                point[axis] = std::min(point[axis], tiling.lines[axis][band + 1]);
        }
        return point;
    };

    // Starting at the last point closes the path: the first segment leads from it to the first
    // point. The path must not be empty.
    Vector2f from = path.back();
    for (const Vector2f& to : path)
    {
        Crossing crossings[4];
        const uint32_t crossingCount = FindCrossings(tiling, from, to, crossings);
        add(tiling.FindRegion(from), from);
        for (uint32_t region = 0; crossingCount > 0 && region < SpriteSlices::kMaxCount; ++region)
        {
            Vector2f points[4];
            uint32_t count = 0;
            // A crossing concerns the regions on both sides of its line, in every row or column.
            // With lines at 1 and 3 on both axes, a segment that crosses x = 1 at y = 0.5 also
            // gives the middle region the point (1, 1), so that its part can turn at that corner.
            for (const Crossing* crossing = crossings; crossing < crossings + crossingCount; ++crossing)
                if (const uint32_t band = ShapeTiling::GetBand(region, crossing->axis);
                    band == crossing->line || band + 1 == crossing->line)
                    points[count++] = clamp(region, crossing->point);
            // Crossings were found axis by axis; the part needs them in the segment's direction.
            SortByDistance(points, count, from);
            for (uint32_t i = 0; i < count; ++i)
                add(region, points[i]);
        }
        from = to;
    }
}

void PrepareTilingSegment(const ShapeTiling& tiling, const PathList2D& shape,
                          PathList2D (&regions)[SpriteSlices::kMaxCount])
{
    const ProfilerMarker::AutoSample sample(s_Cut);
    for (const Path2D& path : shape)
    {
        if (path.empty())
            continue;
        Path2D* parts[SpriteSlices::kMaxCount];
        // Each list gets exactly one new element per path, so these pointers stay valid while the
        // path is cut.
        for (uint32_t i = 0; i < SpriteSlices::kMaxCount; ++i)
            parts[i] = &regions[i].emplace_back();
        CutPath(tiling, path, parts);
    }
    for (PathList2D& region : regions) // corners that a path only touches
        erase_if(region, [](const Path2D& part) { return part.size() < 2; });
}

// --- Filling the tiles ---

/// Puts a part of the shape into one tile.
class TileWriter
{
public:
    TileWriter(const TiledAxis (&axes)[2], float column, float row)
        : m_Axes(axes)
        , m_Start(axes[0].GetTileStart(column), axes[1].GetTileStart(row))
        , m_Length(axes[0].GetTileLength(column), axes[1].GetTileLength(row))
        , m_Tile(column, row)
        , m_IsCutOff(axes[0].tiles.GetFraction(column) < 1 || axes[1].tiles.GetFraction(row) < 1)
    {
    }

    // Gathers up to three points for each segment before it appends them, since a cut-off tile may
    // need them in another order than they are found.
    void Write(const Path2D& part, Path2D& result)
    {
        Vector2f previous = part.back();
        for (const Vector2f& point : part)
        {
            m_PointCount = 0;
            if (m_IsCutOff)
                CutOff(point, previous, result);
            else
                Add(Map(point), result);
            for (uint32_t i = 0; i < m_PointCount; ++i)
                result.push_back(m_Points[i]);
            previous = point;
        }
    }

private:
    Vector2f Map(const Vector2f& point) const
    {
        return Vector2f(m_Axes[0].Map(point.x, m_Tile.x), m_Axes[1].Map(point.y, m_Tile.y));
    }

    void Add(const Vector2f& place, const Path2D& result)
    {
        constexpr float kTolerance = 0.0025F;
        const Vector2f point = m_Start + place;
        const auto isNear = [&](const Vector2f& other) { return AreNear(point, other, kTolerance); };
        // Compares with every point so far, those not yet appended included, so a place that the
        // path visits twice appears once.
        if (std::none_of(result.begin(), result.end(), isNear) &&
            std::none_of(m_Points, m_Points + m_PointCount, isNear))
            m_Points[m_PointCount++] = point;
    }

    void CutOff(const Vector2f& point, Vector2f previous, const Path2D& result)
    {
        Vector2f to = point;
        const bool isInside = point.x <= m_Length.x && point.y <= m_Length.y;
        const bool isOpen = m_Axes[0].IsOpenAbove() || m_Axes[1].IsOpenAbove();
        // A point beyond the tile is dropped only if both axes are closed above. Otherwise Map
        // moves it first, and the crossings below are measured from the moved point.
        if (isInside || isOpen)
            Add(to = Map(point), result);
        if (!isInside && isOpen)
        {
            const Vector2f moved = Map(previous);
            for (int axis = 0; axis < 2; ++axis)
                if (previous[axis] > m_Length[axis])
                    previous[axis] = moved[axis];
        }
        for (int axis = 0; axis < 2; ++axis)
        {
            Vector2f hit;
            if (m_Axes[axis].IsOpenAbove() || !Intersect(to, previous, axis, m_Length[axis], hit))
                continue;
            for (int i = 0; i < 2; ++i)
                if (!m_Axes[i].IsOpenAbove())
                    hit[i] = std::min(hit[i], m_Length[i]);
            Add(hit, result);
        }
        // In a tile closed and cut at x = 0.5, a segment from (0.8, 0.4) back to (0.2, 0.4) yields
        // the inner point first and then the cut at 0.5. Sorting from the previous point puts the
        // cut first, which keeps the outline's direction.
        SortByDistance(m_Points, m_PointCount, m_Start + previous);
    }

    const TiledAxis (&m_Axes)[2];
    const Vector2f m_Start;
    const Vector2f m_Length;
    const Vector2f m_Tile; // its column and row
    const bool m_IsCutOff;
    Vector2f m_Points[3]; // that come next
    uint32_t m_PointCount = 0;
};

void GenerateTilingArea(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_Tile);
    auto& job = *static_cast<TiledPolygonJob*>(userData);
    // The index counts slices, while slice.index is the region that the slice covers.
    const SpriteSlice& slice = job.tiling.slices[index];
    const PathList2D& parts = job.regions[slice.index];
    if (parts.empty())
        return;
    const TiledAxis axes[2] = {{job.tiling, slice, 0}, {job.tiling, slice, 1}};
    for (float row = 0; row < axes[1].tiles.GetCount(); ++row)
        for (float column = 0; column < axes[0].tiles.GetCount(); ++column)
            for (const Path2D& part : parts)
            {
                Path2D result;
                TileWriter(axes, column, row).Write(part, result);
                if (result.size() >= 3)
                    job.tiled[index].push_back(std::move(result));
            }
}

void GatherTilingAreas(void* userData)
{
    auto* const job = static_cast<TiledPolygonJob*>(userData);
    // Adds to what the output already holds; it is not cleared.
    for (PathList2D& paths : job->tiled)
        for (Path2D& path : paths)
            job->output->push_back(std::move(path));
    DeleteWithLabel(job, kMemTempJobAlloc);
}
} // namespace

void ScheduleTiledPolygonShape(JobFence& fence, const SpriteTilingProperty& property, const PathList2D& shape,
                               PathList2D& tiled)
{
    auto* const job = NewWithLabel<TiledPolygonJob>(kMemTempJobAlloc, property);
    job->output = &tiled;
    // The shape is read only here, before the jobs start, so it may go away after the call. The
    // output has to live until the fence is done.
    PrepareTilingSegment(job->tiling, shape, job->regions);
    ScheduleJobForEach(fence, &GenerateTilingArea, job, job->tiling.slices.count, &GatherTilingAreas);
}
