#include "Modules/Terrain/Heightmap/Heightmap.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace
{
constexpr float kUnknownError = std::numeric_limits<float>::infinity();

ProfilerMarker s_RecomputeInvalidPatches("Terrain.RecomputeInvalidPatches", kProfilerOther);

/// How far samples are from straight lines at most. Several are looked at side by side, as a change of a single one
/// makes the coarsest patches look at all that they cover.
class LargestDistance
{
public:
    void AddRow(const int16_t* samples, int32_t count, float start, float slope)
    {
        int32_t i = 0;
        for (; i + kLanes <= count; i += kLanes)
            for (int32_t lane = 0; lane < kLanes; ++lane)
                Add(lane, samples[i + lane], start + float(i + lane) * slope);
        for (; i < count; ++i)
            Add(0, samples[i], start + float(i) * slope);
    }
    float Get() const { return *std::ranges::max_element(m_Largest); }

private:
    static constexpr int32_t kLanes = 8;

    void Add(int32_t lane, float sample, float line)
    {
        const float distance = std::fabs(sample - line);
        m_Largest[lane] = m_Largest[lane] < distance ? distance : m_Largest[lane];
    }

    float m_Largest[kLanes] = {};
};
} // namespace

// --- One patch ---

/// How far the patch is from the true heights at most. It is bilinear between the corners of its 16 by 16 squares.
float Heightmap::ComputeMaximumHeightError(const PatchPlace& patch) const
{
    if (patch.level == 0)
        return 0;
    const int32_t step = 1 << patch.level;
    const float toSquare = 1.0F / float(step);
    LargestDistance error;
    for (int32_t row = 0; row < PatchTree::kCells; ++row)
        for (int32_t column = 0; column < PatchTree::kCells; ++column)
        {
            const int16_t* corner = &m_Heights[GetSampleIndex((patch.x * PatchTree::kCells + column) * step,
                                                              (patch.y * PatchTree::kCells + row) * step)];
            const int16_t* farCorner = corner + size_t(step) * size_t(m_Resolution);
            const float base = corner[0], alongZ = (farCorner[0] - base) * toSquare,
                        alongX = (corner[step] - base) * toSquare,
                        alongBoth = ((farCorner[step] - corner[step]) - (farCorner[0] - base)) * toSquare * toSquare;
            // Squares share their borders: the far ones are looked at here only where the patch ends.
            const int32_t columns = column == PatchTree::kCells - 1 ? step + 1 : step;
            const int32_t rows = row == PatchTree::kCells - 1 ? step + 1 : step;
            for (int32_t v = 0; v < rows; ++v)
                error.AddRow(corner + size_t(v) * size_t(m_Resolution), columns, base + float(v) * alongZ,
                             alongX + float(v) * alongBoth);
        }
    return error.Get() / kMaxHeight;
}

void Heightmap::UpdatePatchMinMax(const PatchPlace& patch)
{
    const PatchTree tree = GetPatches();
    float* minMax = &m_MinMaxPatchHeights[2 * size_t(tree.GetIndex(patch))];
    if (patch.level > 0)
    {
        minMax[0] = std::numeric_limits<float>::infinity();
        minMax[1] = -std::numeric_limits<float>::infinity();
        for (int32_t i = 0; i < 4; ++i)
        {
            const float* child = &m_MinMaxPatchHeights[2 * size_t(tree.GetIndex(PatchTree::GetChild(patch, i)))];
            minMax[0] = std::min(minMax[0], child[0]);
            minMax[1] = std::max(minMax[1], child[1]);
        }
        return;
    }
    int16_t lowest = INT16_MAX, highest = INT16_MIN;
    for (int32_t row = 0; row < PatchTree::kSamples; ++row)
    {
        const int16_t* samples =
            &m_Heights[GetSampleIndex(patch.x * PatchTree::kCells, patch.y * PatchTree::kCells + row)];
        for (int32_t i = 0; i < PatchTree::kSamples; ++i)
        {
            lowest = std::min(lowest, samples[i]);
            highest = std::max(highest, samples[i]);
        }
    }
    minMax[0] = float(lowest) / kMaxHeight;
    minMax[1] = float(highest) / kMaxHeight;
}

// --- Many ---

/// Calls the function for all patches in which the samples lie, or next to which they lie. Children come before their
/// parents.
template <class Function>
void Heightmap::ForEachTouchedPatch(const RectInt& samples, Function function) const
{
    const PatchTree tree = GetPatches();
    for (int32_t level = 0; level <= m_Levels; ++level)
    {
        const int64_t distance = int64_t(PatchTree::kCells) << level, size = int64_t(PatchTree::kSamples) << level;
        const auto isTouched = [&](int32_t patch, int64_t start, int64_t length)
        { return patch * distance <= start + length && start <= patch * distance + size; };
        for (int32_t y = 0; y < tree.GetSide(level); ++y)
        {
            if (!isTouched(y, samples.y, samples.height))
                continue;
            for (int32_t x = 0; x < tree.GetSide(level); ++x)
                if (isTouched(x, samples.x, samples.width))
                    function(PatchPlace{x, y, level});
        }
    }
}

void Heightmap::UpdatePatchErrors(const RectInt& samples, bool delayLOD)
{
    const PatchTree tree = GetPatches();
    ForEachTouchedPatch(samples,
                        [&](const PatchPlace& patch)
                        {
                            m_PrecomputedError[size_t(tree.GetIndex(patch))] =
                                delayLOD ? kUnknownError : ComputeMaximumHeightError(patch);
                            UpdatePatchMinMax(patch);
                        });
}

void Heightmap::ForgetPatchErrors(const RectInt& samples)
{
    const PatchTree tree = GetPatches();
    ForEachTouchedPatch(samples, [&](const PatchPlace& patch)
                        { m_PrecomputedError[size_t(tree.GetIndex(patch))] = kUnknownError; });
}

template <class Function>
Heightmap::DirtyPatches Heightmap::CollectPatches(int32_t areaSize, Function isDirty) const
{
    DirtyPatches patches;
    RectInt& area = patches.area;
    if (m_PrecomputedError.empty()) // there is no ground yet
        return patches;
    for (int32_t index = 0; index < GetPatches().GetCount(); ++index)
    {
        if (!isDirty(size_t(index)))
            continue;
        const PatchPlace patch = GetPatches().GetPlace(index);
        patches.places.push_back(patch);
        if (patch.level > 0)
            continue;
        const RectInt own(patch.x * PatchTree::kCells, patch.y * PatchTree::kCells, areaSize, areaSize);
        if (area.width == 0)
            area = own;
        const int32_t right = std::max(area.GetRight(), own.GetRight());
        const int32_t bottom = std::max(area.GetBottom(), own.GetBottom());
        area.x = std::min(area.x, own.x);
        area.y = std::min(area.y, own.y);
        area.width = right - area.x;
        area.height = bottom - area.y;
    }
    return patches;
}

Heightmap::DirtyPatches Heightmap::GetPatchesWithoutError() const
{
    return CollectPatches(PatchTree::kSamples, [&](size_t index)
                          { return !m_PrecomputedError.empty() && m_PrecomputedError[index] >= kUnknownError; });
}

Heightmap::DirtyPatches Heightmap::GetPatchesWithDirtyHoles() const
{
    return CollectPatches(PatchTree::kCells,
                          [&](size_t index) { return !m_HolesLOD.empty() && m_HolesLOD[index] == kHolesDirty; });
}

void Heightmap::SyncHeightmap()
{
    ProfilerMarker::AutoSample sample(s_RecomputeInvalidPatches);
    const DirtyPatches dirty = GetPatchesWithoutError();
    if (dirty.places.empty())
        return;
    if (m_AreHeightsAwaitingReadback)
        ReadPendingHeights(dirty.area);
    for (const PatchPlace& patch : dirty.places)
        m_PrecomputedError[size_t(GetPatches().GetIndex(patch))] = ComputeMaximumHeightError(patch);
    m_Owner.AnnounceGroundChange({.flags = kHeightsChanged, .heights = dirty.area});
}

/// Reads what was painted on the texture. How far patches are from the truth isn't known afterwards.
void Heightmap::ReadPendingHeights(const RectInt& samples)
{
    ReadbackHeightmapRegion(samples);
    ForEachTouchedPatch(samples, [&](const PatchPlace& patch) { UpdatePatchMinMax(patch); });
    UpdatePhysicsRegion(samples);
    m_AreHeightsAwaitingReadback = false;
}

// --- What others ask ---

float Heightmap::GetPatchError(const PatchPlace& patch) const
{
    return (m_ErrorOverride.empty() ? m_PrecomputedError : m_ErrorOverride)[size_t(GetPatches().GetIndex(patch))];
}

AABB Heightmap::GetPatchBounds(const PatchPlace& patch) const
{
    const dynamic_array<float>& heights = m_MinMaxOverride.empty() ? m_MinMaxPatchHeights : m_MinMaxOverride;
    const size_t index = 2 * size_t(GetPatches().GetIndex(patch));
    if (index + 1 >= heights.size())
        return AABB::kZero;
    const float size = float(PatchTree::kCells << patch.level);
    const Vector3f min = Scale({float(patch.x) * size, heights[index], float(patch.y) * size}, m_Scale);
    const Vector3f max = Scale({float(patch.x + 1) * size, heights[index + 1], float(patch.y + 1) * size}, m_Scale);
    constexpr float kLeastHeight = 0.0001F;
    Vector3f extent = (max - min) * 0.5F;
    extent.y = std::max(extent.y, kLeastHeight);
    return {(min + max) * 0.5F, Scale(extent, m_Owner.GetPatchBoundsMultiplier())};
}

void Heightmap::OverrideMaximumHeightError(std::span<const float> errors)
{
    Override(m_ErrorOverride, m_PrecomputedError, errors,
             "Override maximum height error array size %lld not equal to patchCount of %lld bytes");
}

void Heightmap::OverrideMinMaxPatchHeights(std::span<const float> heights)
{
    Override(m_MinMaxOverride, m_MinMaxPatchHeights, heights,
             "Override patch heights array size %lld not equal to patchCount of %lld bytes");
}

void Heightmap::Override(dynamic_array<float>& table, const dynamic_array<float>& original,
                         std::span<const float> values, const char* refusal)
{
    if (values.size() != original.size())
    {
        LogErrorObject(m_Owner.GetInstanceID(), refusal, static_cast<long long>(values.size()),
                       static_cast<long long>(original.size()));
        return;
    }
    table.assign(values.data(), values.data() + values.size());
    m_Owner.NotifyUsers(kHeightsChanged);
}
