/*
 * Keeps the amounts of details in a grid of patches, with one block of byte samples for each
 * prototype in a patch. Reads and writes by rectangle go through ForEachPatch, which clips the
 * rectangle and splits it by patch, and ForEachSample, which walks the block and the caller's rows
 * together. SetLayers marks changed patches as dirty and then tells the owner's users, while
 * GroundChanged raises version numbers instead. Blocks are indexed without checks, so coverage
 * must hold one full block for each layer; CheckConsistency restores this for stored data.
 */
#include "Modules/Terrain/Details/DetailMesh.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Vector3fMath.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// Along each side
constexpr int32_t kMostPatches = 512;
// At both limits a side has 512 * 4096 = 2097152 samples, which fits the int32_t of GetResolution.
// The square of that doesn't, so areas are computed in size_t.
constexpr int32_t kMostSamples = 4096;

void DetailDatabase::CheckConsistency()
{
    // One bad number resets both. The patch count of zero then makes the size check below drop any
    // stored patches.
    if (m_PatchCount < 0 || m_PatchCount > kMostPatches || m_PatchSamples < 1 || m_PatchSamples > kMostSamples)
    {
        m_PatchCount = 0;
        m_PatchSamples = 32;
    }
    const size_t patchCount = size_t(m_PatchCount) * size_t(m_PatchCount);
    const size_t sampleCount = size_t(m_PatchSamples) * size_t(m_PatchSamples);
    if (m_Patches.size() != patchCount)
    {
        m_Patches.clear();
        m_Patches.resize(patchCount);
    }

    dynamic_array<uint8_t> missing(kMemTempAlloc);
    for (DetailPatch& patch : m_Patches)
    {
        // Bytes that don't match the list can't be assigned to layers, so the patch loses
        // everything.
        if (patch.coverage.size() != patch.layerIndices.size() * sampleCount)
        {
            patch.layerIndices.clear();
            patch.coverage.clear();
        }
        // Runs backwards, so that an erase moves just the layers that were already checked. The
        // test comes before the decrement, which lets the unsigned counter end at zero and copes
        // with an empty list.
        for (size_t layer = patch.layerIndices.size(); layer-- > 0;)
        {
            if (patch.layerIndices[layer] < m_DetailPrototypes.size())
                continue;
            // Noted before the erase overwrites it. List and coverage must lose the same slot, or
            // later layers would read their neighbour's block.
            missing.push_back(patch.layerIndices[layer]);
            patch.layerIndices.erase(patch.layerIndices.begin() + layer);
            const uint8_t* slice = patch.coverage.begin() + layer * sampleCount;
            patch.coverage.erase(slice, slice + sampleCount);
        }
    }
    // Many patches may hold the same bad index. Sorting puts equal ones side by side for
    // std::unique, so 7, 3, 7 gives one message for 3 and one for 7.
    std::sort(missing.begin(), missing.end());
    const uint8_t* end = std::unique(missing.begin(), missing.end());
    for (const uint8_t* layer = missing.begin(); layer != end; ++layer)
        LogErrorObject(m_Owner.GetInstanceID(), "Detail removed: invalid detail layer %d", int32_t(*layer));
}

void DetailDatabase::UpdateWavingTime()
{
    const double now = GetTimeManager().GetCurTime();
    // The first call passes no time, as value_or yields now. Later calls add the difference: 2
    // units of game time at strength 0.5 add 2 * 0.5 * 0.05 = 0.05. A second call at the same time
    // adds nothing.
    const double passed = (now - m_LastTime.value_or(now)) * double(m_WavingGrassStrength) * 0.05;
    constexpr double kLongest = 1e6; // no grass comes back from an endless time
    // NaN fails this comparison as well. The last time still moves on below, so a jump that was
    // left out isn't added later.
    if (std::abs(passed) < kLongest)
        m_WavingTime += passed;
    m_LastTime = now;
}

// --- Amounts ---

void DetailDatabase::ClearPatches()
{
    // Resizing alone would keep the old contents of patches that remain.
    m_Patches.clear();
    m_Patches.resize(size_t(m_PatchCount) * size_t(m_PatchCount));
    ReportObjectChanged(&m_Owner);
}

void DetailDatabase::SetDetailResolution(int32_t patchCount, int32_t patchSamples)
{
    m_PatchCount = std::clamp(patchCount, 0, kMostPatches);
    // At least 1, because ForEachPatch divides by it.
    m_PatchSamples = std::clamp(patchSamples, 1, kMostSamples);
    ClearPatches();
}

void DetailDatabase::SetDetailScatterMode(DetailScatterMode mode)
{
    // The same byte means a share of ground in one mode and a number of things in the other, so
    // old amounts can't be kept.
    if (std::exchange(m_DetailScatterMode, mode) != mode)
        ClearPatches();
}

/// Calls `function(patchIndex, inPatch, offset)` for each patch that the rectangle touches. `inPatch` is the part
/// inside the patch, and `offset` tells where its first sample lies in the rectangle's rows.
template <class Function>
void DetailDatabase::ForEachPatch(const RectInt& samples, Function function) const
{
    if (m_PatchCount < 1)
        return LogError("Terrain has zero detail resolution");
    // Ends are added up in 64 bits, since x + width could overflow before it is clamped. With x =
    // -5 and width 20, the columns 0 to 14 remain.
    const auto limit = [this](int64_t place) { return int32_t(std::clamp<int64_t>(place, 0, GetResolution())); };
    const int32_t left = limit(samples.x), right = limit(int64_t(samples.x) + samples.width);
    const int32_t bottom = limit(samples.y), top = limit(int64_t(samples.y) + samples.height);
    if (left >= right || bottom >= top)
        return;
    // The upper ends are exclusive, hence the - 1: with 32 samples a patch, rows 30 to 63 touch
    // patches 0 and 1, but not 2.
    for (int32_t patchY = bottom / m_PatchSamples; patchY <= (top - 1) / m_PatchSamples; ++patchY)
        for (int32_t patchX = left / m_PatchSamples; patchX <= (right - 1) / m_PatchSamples; ++patchX)
        {
            const int32_t firstX = patchX * m_PatchSamples, firstY = patchY * m_PatchSamples;
            const int32_t x = std::max(left, firstX), y = std::max(bottom, firstY);
            const RectInt inPatch = {x - firstX, y - firstY, std::min(right, firstX + m_PatchSamples) - x,
                                     std::min(top, firstY + m_PatchSamples) - y};
            // Counted from the caller's corner before clipping, so the amounts stay aligned. For x
            // = -5 and width 20, the first row starts at offset 5.
            const size_t offset =
                size_t(int64_t(y) - samples.y) * size_t(samples.width) + size_t(int64_t(x) - samples.x);
            function(size_t(patchY) * size_t(m_PatchCount) + size_t(patchX), inPatch, offset);
        }
}

dynamic_array<int32_t> DetailDatabase::GetSupportedLayers(const RectInt& samples) const
{
    // One flag for each prototype removes duplicates across patches and gives the ascending order
    // without sorting.
    dynamic_array<bool> isThere(m_DetailPrototypes.size(), false, kMemTempAlloc);
    ForEachPatch(samples,
                 [&](size_t patchIndex, const RectInt&, size_t)
                 {
                     for (const uint8_t layer : m_Patches[patchIndex].layerIndices)
                         if (layer < isThere.size())
                             isThere[layer] = true;
                 });
    dynamic_array<int32_t> layers(kMemTempAlloc);
    for (size_t i = 0; i < isThere.size(); ++i)
        if (isThere[i])
            layers.push_back(int32_t(i));
    return layers;
}

/// Calls `function(sample, amount)` for the part of a patch, with the amount of the caller's rows.
template <class Sample, class Amount, class Function>
static void ForEachSample(Sample* slice, int32_t patchSamples, const RectInt& inPatch, Amount* amounts, int32_t stride,
                          Function function)
{
    // The rows differ in length: patchSamples in the block, stride in the caller's array.
    for (int32_t row = 0; row < inPatch.height; ++row)
        for (int32_t column = 0; column < inPatch.width; ++column)
            function(slice[size_t(inPatch.y + row) * size_t(patchSamples) + size_t(inPatch.x + column)],
                     amounts[size_t(row) * size_t(stride) + size_t(column)]);
}

void DetailDatabase::GetLayer(const RectInt& samples, int32_t prototype, int32_t* amounts) const
{
    const size_t sliceSize = size_t(m_PatchSamples) * size_t(m_PatchSamples);
    ForEachPatch(samples,
                 [&](size_t patchIndex, const RectInt& inPatch, size_t offset)
                 {
                     const DetailPatch& patch = m_Patches[patchIndex];
                     // Compares as integers, so a negative prototype or one above 255 is simply
                     // not found.
                     const uint8_t* const slot = std::ranges::find(patch.layerIndices, prototype);
                     if (slot == patch.layerIndices.end())
                         return;
                     // The place in the list is also the number of the block. For layers {4, 1}
                     // and 32 samples a side, prototype 1 starts at byte 1024.
                     const uint8_t* slice =
                         patch.coverage.data() + size_t(slot - patch.layerIndices.begin()) * sliceSize;
                     ForEachSample(slice, m_PatchSamples, inPatch, amounts + offset, samples.width,
                                   [](uint8_t sample, int32_t& amount) { amount = sample; });
                 });
}

void DetailDatabase::SetLayers(const RectInt& samples, int32_t prototype, const int32_t* amounts)
{
    constexpr size_t kMostLayers = 256; // patches name them in a byte
    // The cast turns negative indices into huge ones, so one comparison rejects both ends.
    if (uint32_t(prototype) >= std::min(m_DetailPrototypes.size(), kMostLayers))
        return LogError("Detail index out of bounds in DetailDatabase.SetLayers");
    // ForEachPatch checks this too, but would return just from itself, and the notices below would
    // still go out.
    if (m_PatchCount < 1)
        return LogError("Terrain has zero detail resolution");
    const size_t sliceSize = size_t(m_PatchSamples) * size_t(m_PatchSamples);
    ForEachPatch(samples,
                 [&](size_t patchIndex, const RectInt& inPatch, size_t offset)
                 {
                     DetailPatch& patch = m_Patches[patchIndex];
                     const auto slot =
                         size_t(std::ranges::find(patch.layerIndices, prototype) - patch.layerIndices.begin());
                     // A prototype that is new here gets an entry and a zeroed block at the end,
                     // which is where slot already points.
                     if (slot == patch.layerIndices.size())
                     {
                         patch.layerIndices.push_back(uint8_t(prototype));
                         patch.coverage.resize(patch.coverage.size() + sliceSize, 0);
                     }
                     // Taken after the resize, which may move the bytes.
                     uint8_t* const slice = patch.coverage.data() + slot * sliceSize;
                     ForEachSample(slice, m_PatchSamples, inPatch, amounts + offset, samples.width,
                                   [&](uint8_t& sample, int32_t amount)
                                   {
                                       // In coverage mode 300 becomes 255, in count mode 16;
                                       // negative amounts become 0.
                                       const auto limited = uint8_t(std::clamp(amount, 0, GetLargestAmount()));
                                       if (std::exchange(sample, limited) != limited)
                                           patch.isDirty = true;
                                   });
                     // Blocks of zeros are removed again, including one just added. Writing zeros
                     // where the prototype was absent thus leaves the patch as it was.
                     if (std::any_of(slice, slice + sliceSize, [](uint8_t sample) { return sample != 0; }))
                         return;
                     patch.coverage.erase(slice, slice + sliceSize);
                     patch.layerIndices.erase(patch.layerIndices.begin() + slot);
                 });
    ReportObjectChanged(&m_Owner);
    // Scripts may destroy the owner during the notice. The pointer is made before and looked up
    // after it, so the patches are touched only if the owner is still there.
    const PPtr<TerrainData> owner(&m_Owner);
    m_Owner.NotifyUsers(kDetailLayerChanged);
    if (static_cast<TerrainData*>(owner)) // scripts have run
        ResetDirtyDetails();
}

// SetLayers calls this after its notice, so that users can still see the marks while they are
// being told.
void DetailDatabase::ResetDirtyDetails()
{
    for (DetailPatch& patch : m_Patches)
        patch.isDirty = false;
}

float DetailPrototype::GetHoleReach() const
{
    if (bounds.IsEmpty())
        return 0;
    // Measures the farthest corner from the y axis, so the result holds for any turn about it.
    // With x up to 0.5 and z up to 1.2 either way, the reach is 1.3 times the radius.
    const float reachX = std::max(std::fabs(bounds.m_Min.x), std::fabs(bounds.m_Max.x));
    const float reachZ = std::max(std::fabs(bounds.m_Min.z), std::fabs(bounds.m_Max.z));
    return std::max(holeTestRadius, 0.0F) * std::hypot(reachX, reachZ);
}

void DetailDatabase::GroundChanged(const RectInt* samples)
{
    const Heightmap& ground = m_Owner.GetHeightmap();
    // With fewer than two height samples, the division by resolution - 1 below would have no valid
    // divisor.
    if (m_PatchCount < 1 || ground.GetResolution() < 2)
        return;
    if (!samples)
    {
        for (DetailPatch& patch : m_Patches)
            ++patch.groundVersion;
        return;
    }
    // A changed hole also affects details that stand beside it, so the widest reach of all
    // prototypes enlarges the rectangle.
    float holeReach = 0; // in metres
    for (const DetailPrototype& prototype : m_DetailPrototypes)
        holeReach = std::max(holeReach, prototype.GetHoleReach() * prototype.maxWidth);

    // Delayed changes of the ground's patches around count as known from now on, too.
    constexpr float kMargin = PatchTree::kSamples + 1;
    // N height samples have N - 1 gaps: 512 detail samples over 513 height samples make one for
    // each gap.
    const float toDetails = float(GetResolution()) / float(ground.GetResolution() - 1);
    const auto getRange = [&](int32_t start, int32_t length, float sampleDistance)
    {
        const float margin = kMargin + (sampleDistance > 0 ? holeReach / sampleDistance : 0);
        const auto limit = [&](float place) { return int32_t(std::clamp(place, 0.0F, float(GetResolution()))); };
        // The extra - 1 and + 2 make up for the cut fractions. If the margin were 20 and toDetails
        // 0.5, start 100 and length 10 would give 39 to 67.
        return std::pair(limit((float(start) - margin) * toDetails - 1),
                         limit((float(start) + float(length) + margin) * toDetails + 2));
    };
    const auto [left, right] = getRange(samples->x, samples->width, ground.GetScale().x);
    const auto [bottom, top] = getRange(samples->y, samples->height, ground.GetScale().z);
    ForEachPatch({left, bottom, right - left, top - bottom},
                 [this](size_t patchIndex, const RectInt&, size_t) { ++m_Patches[patchIndex].groundVersion; });
}

// --- Questions about single things ---

static DetailInstanceTransform GetInstanceTransform(const Matrix4x4f& matrix)
{
    const Vector3f right = matrix.GetAxis(0);
    const float scale = Magnitude(right);
    // right.x / scale is the cosine of the turn, and the half-angle formula gives an angle from 0
    // to pi. The clamp catches rounding errors. The sign of right.z then picks the half circle:
    // (0, 0, -1) gives pi / 2, and (0, 0, 1) gives 3 * pi / 2.
    const float turn = 2 * std::asin(std::sqrt(std::clamp((1 - right.x / scale) * 0.5F, 0.0F, 1.0F)));
    return {matrix.GetPosition(), scale, Magnitude(matrix.GetAxis(1)),
            right.z > 0 ? 2 * std::numbers::pi_v<float> - turn : turn};
}

AABB DetailDatabase::ComputeDetailInstanceTransforms(int32_t patchX, int32_t patchY, int32_t prototype, float density,
                                                     dynamic_array<DetailInstanceTransform>& transforms) const
{
    // Emptied first, so the early returns leave no old entries beside their zero box.
    transforms.clear();
    if (uint32_t(patchX) >= uint32_t(m_PatchCount) || uint32_t(patchY) >= uint32_t(m_PatchCount) || prototype < 0)
        return AABB::kZero;
    DetailInstances instances;
    // The job function is called directly, not scheduled, so the instances are there when the next
    // line reads them.
    DetailMesh::InstanceGenerationJob(NewWithLabel<DetailInstanceJobData>(
        kMemTempJobAlloc, DetailPatchSource(m_Owner, patchX, patchY, density), Vector3f::kZero, prototype, &instances));
    if (instances.groups.empty())
        return AABB::kZero;
    for (const Matrix4x4f& matrix : instances.matrices)
        transforms.push_back(GetInstanceTransform(matrix));
    return instances.groups[0].bounds;
}

float DetailDatabase::ComputeDetailCoverage(int32_t index) const
{
    if (uint32_t(index) >= m_DetailPrototypes.size())
    {
        LogError("Invalid detail prototype index");
        return 0;
    }
    if (m_DetailScatterMode == kDetailScatterInstanceCount)
    {
        LogError("Detail coverage unsupported when terrain is set to InstanceCount scattering mode.");
        return 0;
    }
    const DetailPrototype& prototype = m_DetailPrototypes[size_t(index)];
    // The mean width times the extent of the geometry: widths 1 and 2 with an extent of 1 give
    // 1.5, so a density of 3 yields 2. For empty bounds this value is computed, but not used.
    const float width =
        (prototype.minWidth + prototype.maxWidth) / 2 * (prototype.bounds.m_Max.x - prototype.bounds.m_Min.x);
    return prototype.bounds.IsEmpty() ? 0 : prototype.density / width;
}
