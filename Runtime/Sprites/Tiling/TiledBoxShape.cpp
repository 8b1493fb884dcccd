/*
 * Repeats a box over the tiles of a tiled sprite and writes the resulting rectangles as paths.
 * Scheduling packs the tiling, the box and the output's address into a job that frees itself when
 * done. The job finds a slice for each of the box's two corners, places the corners in the tiles
 * along each axis and pairs them into intervals. Crossing the intervals of x with those of y gives
 * the rectangles, row by row.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Sprites/TiledSpriteShape.h"
#include "Runtime/Sprites/Tiling/ShapeTiling.h"

#include <algorithm>
#include <cmath>

namespace
{
ProfilerMarker s_Marker("Physics2D.GenerateBoxTilingShape", kProfilerPhysics);

constexpr float kSame = 1e-6F;

struct TiledBoxJob
{
    ShapeTiling tiling;
    Vector2f min;
    Vector2f max;
    PathList2D* output;
};

/// The row or column of a corner. Borders without width have none.
ShapeTiling::Band FindBandOfCorner(const ShapeTiling& tiling, float coordinate, int axis)
{
    const float* const lines = tiling.lines[axis];
    const auto areSame = [](float a, float b) { return std::abs(a - b) <= kSame; };
    if (coordinate >= lines[ShapeTiling::kFarBorder] && !areSame(lines[2], lines[3]))
        return ShapeTiling::kFarBorder;
    const bool isNear = coordinate < lines[ShapeTiling::kMiddle] || areSame(lines[1], lines[3]);
    return isNear && !areSame(lines[0], lines[1]) ? ShapeTiling::kNearBorder : ShapeTiling::kMiddle;
}

/// Returns the slice of the region. If it has none, the first of its neighbours on both sides.
const SpriteSlice* FindSliceForCorner(const ShapeTiling& tiling, uint32_t region)
{
    if (const SpriteSlice* found = tiling.FindSlice(region))
        return found;
    // Bit n stands for region n, where regions count as 3 * row + column. Region 1 has 0 and 2
    // beside it; the corner regions have no neighbours here, so a missing corner slice gives null.
    constexpr uint32_t kNeighbors[SpriteSlices::kMaxCount] = {
        0, 1 << 0 | 1 << 2, 0, 1 << 0 | 1 << 6, 1 << 1 | 1 << 3 | 1 << 5 | 1 << 7, 1 << 2 | 1 << 8,
        0, 1 << 6 | 1 << 8, 0};
    const SpriteSlice* const neighbor =
        std::find_if(tiling.slices.begin(), tiling.slices.end(),
                     [=](const SpriteSlice& slice) { return kNeighbors[region] >> slice.index & 1; });
    return neighbor != tiling.slices.end() ? neighbor : nullptr;
}

/// A corner of the box along one axis. It is in every tile of its slice, or only in the first or last one.
struct TiledCorner
{
    TiledCorner(const ShapeTiling& tiling, const SpriteSlice& slice, int axis, float coordinate)
        : slice(tiling, slice, axis), count(this->slice.tiles.GetCount())
    {
        const float* const lines = tiling.lines[axis];
        if (this->slice.band == ShapeTiling::kMiddle)
            coordinate = std::min(std::max(coordinate, lines[1]), lines[2]);
        place = coordinate - lines[this->slice.band];
    }
    void KeepOnly(float tile)
    {
        first = tile;
        count = 1;
    }
    float Get(float i) const
    {
        // Indices beyond the count stay at the last tile, so a corner kept in one tile answers for
        // every i.
        const float tile = first + std::min(i, count - 1);
        return slice.GetTileStart(tile) + slice.Map(place, tile);
    }

    TiledAxis slice;
    float place;
    float first = 0;
    float count;
};

struct Interval
{
    float min;
    float max;
};

void GenerateBoxTilingShape(const ShapeTiling& tiling, const Vector2f& min, const Vector2f& max, PathList2D& output)
{
    uint32_t minRegion = 0, maxRegion = 0;
    bool repeatsMin = false, repeatsMax = false; // corners within the middle
    bool endsInMiddle[2];
    for (const int axis : {1, 0})
    {
        const ShapeTiling::Band minBand = FindBandOfCorner(tiling, min[axis], axis);
        const ShapeTiling::Band maxBand = FindBandOfCorner(tiling, max[axis], axis);
        minRegion = 3 * minRegion + minBand;
        maxRegion = 3 * maxRegion + maxBand;
        const float first = tiling.lines[axis][1], last = tiling.lines[axis][2];
        if (minBand == ShapeTiling::kMiddle && maxBand == ShapeTiling::kMiddle &&
            (max[axis] < first || min[axis] > last))
            return; // outside of the sprite, where there is no border
        const bool hasMiddle = std::abs(last - first) > kSame;
        // A minimum at first or a maximum at last sets no flag, so a box that fills the whole
        // middle is not cut. Without borders and with three tiles on each axis, a box from 0 to 1
        // becomes one rectangle across all of them, while 0.25 to 0.75 on both axes gives nine.
        repeatsMin |= hasMiddle && first < min[axis] && min[axis] <= last;
        endsInMiddle[axis] = hasMiddle && first <= max[axis] && max[axis] < last;
        repeatsMax |= endsInMiddle[axis];
    }
    const SpriteSlice* minSlice = FindSliceForCorner(tiling, minRegion);
    const SpriteSlice* maxSlice = FindSliceForCorner(tiling, maxRegion);
    if (!minSlice && !maxSlice)
        return;
    minSlice = minSlice ? minSlice : maxSlice;
    maxSlice = maxSlice ? maxSlice : minSlice;

    dynamic_array<Interval> intervals[2];
    for (int axis = 0; axis < 2; ++axis)
    {
        TiledCorner from(tiling, *minSlice, axis, min[axis]), to(tiling, *maxSlice, axis, max[axis]);
        if (!repeatsMin)
            from.KeepOnly(0);
        if (!repeatsMax)
            to.KeepOnly(to.count - 1);
        // Where one corner has no place in a tile, the tile's edge takes over. With three tiles, a
        // box from 0.5 to 1 runs from its minimum in tile 0 to the start of tile 1, likewise in
        // tile 1, and ends in tile 2 at its maximum.
        for (float i = 0; i < std::max(from.count, to.count); ++i)
            intervals[axis].push_back(
                {i < from.count ? from.Get(i) : to.slice.GetTileStart(i),
                 i >= from.count - 1 || endsInMiddle[axis] ? to.Get(i) : from.slice.GetTileStart(i + 1)});
    }
    output.clear();
    for (const Interval& y : intervals[1])
        for (const Interval& x : intervals[0])
        {
            Path2D& path = output.emplace_back();
            for (const Vector2f corner :
                 {Vector2f(x.min, y.min), Vector2f(x.min, y.max), Vector2f(x.max, y.max), Vector2f(x.max, y.min)})
                path.push_back(corner);
        }
}
} // namespace

// The output has to outlive the fence, since the job writes to it through a pointer; the box is
// copied.
void ScheduleTiledBoxShape(JobFence& fence, const SpriteTilingProperty& property, const Vector2f& min,
                           const Vector2f& max, PathList2D& tiled)
{
    auto* const job = NewWithLabel<TiledBoxJob>(kMemTempJobAlloc, ShapeTiling(property), min, max, &tiled);
    ScheduleJob(
        fence,
        [](void* userData)
        {
            const ProfilerMarker::AutoSample sample(s_Marker);
            auto* const job = static_cast<TiledBoxJob*>(userData);
            GenerateBoxTilingShape(job->tiling, job->min, job->max, *job->output);
            DeleteWithLabel(job, kMemTempJobAlloc);
        },
        job);
}
