/*
 * Decides how many details stand in each cell of a patch, and where, how large and how turned they
 * are. DetailPatchSource gathers what this depends on, and DetailLayerPlacer works through one
 * prototype layer of it. CountInstances seeds the random numbers for the current cell and
 * DrawPlace goes on with the same sequence, so the count has to come first. GetDetailPlace then
 * turns a place on the terrain into size and position, or turns it down near a hole. The numbers
 * depend on the cell alone, not on which cells were done before.
 */
#include "Modules/Terrain/Details/DetailPlacement.h"

#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/PerlinNoise.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/Vector3fMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>
#include <cmath>

// Borrows pointers into the terrain, so the terrain has to outlive this. The size is read through
// the heightmap member, which must therefore stay declared before it.
DetailPatchSource::DetailPatchSource(const TerrainData& terrain, int32_t inPatchX, int32_t inPatchY,
                                     float inDensityScale)
    : heightmap(&terrain.GetHeightmap())
    , terrainSize(heightmap->GetSize())
    , patchX(inPatchX)
    , patchY(inPatchY)
    , densityScale(inDensityScale)
    , usesLegacyDistribution(GetQualitySettings().GetCurrent().useLegacyDetailDistribution)
{
    const DetailDatabase& details = terrain.GetDetailDatabase();
    // Patches are stored row by row: with 16 along each side, patch (3, 2) is number 35. The
    // coordinates aren't checked.
    patch = &details.m_Patches[size_t(patchY) * size_t(details.m_PatchCount) + size_t(patchX)];
    prototypes = &details.m_DetailPrototypes;
    patchCount = details.m_PatchCount;
    patchSamples = details.m_PatchSamples;
    scatterMode = details.m_DetailScatterMode;
}

// --- Holes ---

namespace
{
/// A range of places on the terrain, which goes from 0 to 1 along each side.
struct PlaceRange
{
    PlaceRange(const Vector2f& center, const Vector2f& halfExtent)
    {
        constexpr float kLeast = 1e-6F;
        for (int i = 0; i < 2; ++i)
        {
            // A range without any extent that lies right on a border between cells would otherwise
            // cover no cell at all.
            const float half = std::max(halfExtent[i], kLeast);
            min[i] = std::clamp(center[i] - half, 0.0F, 1.0F);
            max[i] = std::clamp(center[i] + half, 0.0F, 1.0F);
        }
    }

    Vector2f min, max;
};

bool ContainsHole(const Heightmap& heightmap, const PatchPlace& patch, const PlaceRange& range)
{
    const Heightmap::HoleSummary summary = heightmap.GetHolesLODValue(patch);
    if (summary == Heightmap::kNoHoles || summary == Heightmap::kAllHoles)
        return summary == Heightmap::kAllHoles;

    // Places become cells here, rounded outwards so that a cell that is only touched counts: with
    // 512 cells, 0.25 to 0.251 covers cell 128. The result is then cut to the patch.
    const auto cells = float(heightmap.GetResolution() - 1);
    const int32_t size = PatchTree::kCells << patch.level;
    const int32_t firstX = std::max(patch.x * size, int32_t(std::floor(range.min.x * cells)));
    const int32_t endX = std::min((patch.x + 1) * size, int32_t(std::ceil(range.max.x * cells)));
    const int32_t firstY = std::max(patch.y * size, int32_t(std::floor(range.min.y * cells)));
    const int32_t endY = std::min((patch.y + 1) * size, int32_t(std::ceil(range.max.y * cells)));
    if (firstX >= endX || firstY >= endY)
        return false;
    if (patch.level > 0)
    {
        for (int32_t i = 0; i < 4; ++i)
            if (ContainsHole(heightmap, PatchTree::GetChild(patch, i), range))
                return true;
        return false;
    }
    for (int32_t y = firstY; y < endY; ++y)
        for (int32_t x = firstX; x < endX; ++x)
            if (heightmap.IsHole(x, y))
                return true;
    return false;
}
} // namespace

bool DetailMesh::RectContainsHole(const Heightmap& heightmap, const Vector2f& center, const Vector2f& halfExtent)
{
    return ContainsHole(heightmap, heightmap.GetPatches().GetRoot(), PlaceRange(center, halfExtent));
}

// --- How many ---

int32_t DetailMesh::CountInstancesInCell(XorshiftRandom& random, int32_t column, int32_t row, float density,
                                         float cellWidth, float cellLength)
{
    // Written this way round to catch NaN as well. No random number is used up in this case.
    if (!(density > 0))
        return 0;
    // A braced list is evaluated from left to right. As arguments of one call, the two numbers
    // could be drawn in either order.
    const float numbers[] = {random.GetFloat(), random.GetFloat()};
    const auto countAlong = [density](float number, int32_t cell, float size)
    {
        const float jitter = std::clamp((number - 0.5F) * std::min(density, 1.0F) / size, -0.5F, 0.5F);
        // The small term keeps the divisor from being zero when density and jitter are equal, such
        // as 0.5 and 0.5.
        const float step = 1 / std::fabs(density - jitter + 0.000001F);
        // Counts the steps between the two rounded edges of the cell, so fractions even out over
        // neighbours. Without jitter, a density of 1.5 and a size of 1 give 2 for cell 0 and 1 for
        // cell 1.
        const float count = std::round(float(cell + 1) * size / step) - std::round(float(cell) * size / step);
        constexpr float kMost = 1024; // nobody wants so many, and a million in a cell are drawn in no time
        // Limited before the conversion, since a float that is too large for the integer has no
        // defined result.
        return count > 0 ? int32_t(std::min(count, kMost)) : 0;
    };
    return countAlong(numbers[0], column, cellWidth) * countAlong(numbers[1], row, cellLength);
}

/// A threshold for a cell, from an ordered pattern. A fraction of an instance thus becomes a whole one in some of the
/// cells.
static float GetDither(int32_t column, int32_t row)
{
    constexpr uint8_t kPattern[8][8] = {{1, 49, 13, 61, 4, 52, 16, 64}, {33, 17, 45, 29, 36, 20, 48, 32},
                                        {9, 57, 5, 53, 12, 60, 8, 56},  {41, 25, 37, 21, 44, 28, 40, 24},
                                        {3, 51, 15, 63, 2, 50, 14, 62}, {35, 19, 47, 31, 34, 18, 46, 30},
                                        {11, 59, 7, 55, 10, 58, 6, 54}, {43, 27, 39, 23, 42, 26, 38, 22}};
    // Lies strictly between 0 and 1, so whole amounts stay as they are. An amount of 2.25 becomes
    // 3 in 16 of 64 cells and 2 in the others.
    return (kPattern[column & 7][row & 7] - 0.5F) / 64;
}

Vector2f GetEvenPlace(uint32_t index)
{
    const auto getFraction = [index](float step)
    {
        // Depends on the index alone: 0 gives (0.5, 0.5) and 1 gives about (0.255, 0.070). Taking
        // off the floor keeps both below 1.
        const float value = 0.5F + float(index) * step;
        return value - std::floor(value);
    };
    return {getFraction(0.7548776F), getFraction(0.56984025F)};
}

// --- A layer ---

DetailLayerPlacer::DetailLayerPlacer(const DetailPatchSource& source, size_t slot)
    : m_Source(source)
    , m_Prototype((*source.prototypes)[source.patch->layerIndices[slot]])
    , m_Amounts(&source.patch->coverage[slot * size_t(source.patchSamples) * size_t(source.patchSamples)])
    , m_CellSize(1.0F / float(source.patchCount * source.patchSamples))
    , m_BaseSeed(m_Prototype.noiseSeed != 0 ? uint32_t(m_Prototype.noiseSeed)
                                            : uint32_t(source.patchSamples * source.patchSamples) * uint32_t(slot))
    , m_DensityScale(m_Prototype.useDensityScaling ? source.densityScale : 1)
{
    const MinMaxAABB& bounds = m_Prototype.bounds;
    // The mean width of a detail in metres. Widths of 1 and 2 with a mesh 0.5 wide give 0.75,
    // hence about 1.33 details per metre at a density of 1.
    const float footprint = (m_Prototype.maxWidth + m_Prototype.minWidth) * (bounds.m_Max.x - bounds.m_Min.x) * 0.5F;
    m_Density = bounds.IsEmpty() ? 0 : 1 / footprint * m_Prototype.density * m_DensityScale;

    const float reach = m_Prototype.GetHoleReach();
    m_HoleReach = {reach / source.terrainSize.x, reach / source.terrainSize.z};
    const float halfPatch = 0.5F / float(source.patchCount);
    // Tests the whole patch once, widened by the reach of the widest detail. If it is clear,
    // GetDetailPlace saves the test for each detail.
    m_IsNearHole =
        source.heightmap->HasHoles() &&
        DetailMesh::RectContainsHole(
            *source.heightmap, {float(2 * source.patchX + 1) * halfPatch, float(2 * source.patchY + 1) * halfPatch},
            m_HoleReach * m_Prototype.maxWidth + Vector2f(halfPatch, halfPatch));
}

uint32_t DetailLayerPlacer::GetSeed() const
{
    // Patch, cell and layer all take part, so a cell gets the same numbers in any order of work.
    // Changing a term would move the details of existing terrains.
    return uint32_t(m_Source.patchCount * m_Source.patchX + m_Source.patchY) * 1013 +
           uint32_t(m_Row * m_Source.patchSamples + m_Column) + m_BaseSeed;
}

int32_t DetailLayerPlacer::CountInstances()
{
    m_Random.SetSeed(GetSeed());
    if (m_Source.scatterMode == kDetailScatterInstanceCount)
    {
        constexpr float kMost = 65536;
        // The threshold decides about the fraction: an amount of 5 scaled by 0.5 gives 3 where it
        // is at least 0.5, else 2.
        const float count = GetDither(m_Column, m_Row) + m_DensityScale * GetAmount();
        return count > 0 ? int32_t(std::min(count, kMost)) : 0;
    }
    // The painted amount plays no part here; in coverage mode, DrawPlace thins out the details by
    // it.
    return DetailMesh::CountInstancesInCell(m_Random, m_Column, m_Row, m_Density, m_Source.terrainSize.x * m_CellSize,
                                            m_Source.terrainSize.z * m_CellSize);
}

bool DetailLayerPlacer::DrawPlace(Vector2f& inCell)
{
    const float coverage = float(GetAmount()) / 255;
    // The square makes thin cover sparser: an amount of 128 keeps about a quarter. Other modes
    // draw no number here, so their sequence isn't shifted.
    if (m_Source.scatterMode == kDetailScatterCoverage && m_Random.GetFloat() > coverage * coverage)
        return false;
    inCell.x = m_Random.GetFloat();
    inCell.y = m_Random.GetFloat();
    return true;
}

Vector2f DetailLayerPlacer::GetCorner() const
{
    const auto samples = float(m_Source.patchSamples), patches = float(m_Source.patchCount);
    // Column 2 of 8 in patch 1 of 4 gives (1 + 0.25) / 4, which is 0.3125.
    return {(float(m_Source.patchX) + float(m_Column) / samples) / patches,
            (float(m_Source.patchY) + float(m_Row) / samples) / patches};
}

bool DetailLayerPlacer::GetDetailPlace(const Vector2f& place, DetailPlace& result) const
{
    const DetailPrototype& p = m_Prototype;
    const float x = m_Source.terrainSize.x * place.x, z = m_Source.terrainSize.z * place.y;
    result.place = place;
    // The noise is sampled in metres across the terrain, so it runs on over patch borders. Values
    // of -0.69 and 0.793 give a health of 0 and 1, which blends between the smallest and largest
    // size.
    result.health = (PerlinNoise2D(x * p.noiseSpread, z * p.noiseSpread) + 0.69F) / 1.483F;
    result.width = p.minWidth * (1 - result.health) + p.maxWidth * result.health;
    result.height = p.minHeight * (1 - result.health) + p.maxHeight * result.health;
    // Needs the width from above. When this returns false, the result has no position yet.
    if (m_IsNearHole && DetailMesh::RectContainsHole(*m_Source.heightmap, place, m_HoleReach * result.width))
        return false;
    result.position = {x, m_Source.heightmap->GetInterpolatedHeight(place.x, place.y), z};
    return true;
}

Vector3f DetailLayerPlacer::GetGroundNormal(const Vector2f& place) const
{
    return m_Source.heightmap->GetInterpolatedNormal(place.x, place.y);
}

/// Turns a detail about itself first, then as far as it leans with the ground.
Quaternionf DetailLayerPlacer::GetRotation(const Vector3f& groundNormal, float turn) const
{
    // Quaternions take half the angle, so a turn of 1 is a full circle and 0.5 half of one.
    const Quaternionf yaw(0, std::sin(kPi * turn), 0, std::cos(kPi * turn));
    // At 0 the detail stays upright; at 1 it follows the ground fully.
    const Vector3f up = SlerpVector3(Vector3f::kYAxis, groundNormal, m_Prototype.alignToGround);
    return FromToQuaternionNormalized(Vector3f::kYAxis, up) * yaw;
}
