#include "Modules/Terrain/Heightmap/Heightmap.h"
#include "Modules/Terrain/Patches/TerrainRenderer.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/Vector2f.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr float kSampleHeight = 1.0F / Heightmap::kMaxHeight;

/// A place on the grid, along one side: a sample, and the way to the next.
struct GridPlace
{
    /// Places outside of the grid, and NaN, are moved to its border.
    GridPlace(float place, int32_t resolution)
    {
        const float last = float(resolution - 1), onGrid = place > 0 ? std::min(place * last, last) : 0;
        sample = int32_t(onGrid);
        weight = onGrid - float(sample);
    }

    int32_t sample;
    float weight;
};

Vector3f NormalizeSafely(const Vector3f& vector)
{
    const float length = Magnitude(vector);
    return length > 0 ? vector / length : Vector3f::kZero;
}

int16_t ToSample(float height)
{
    const float sample = height * Heightmap::kMaxHeight + 0.5F;
    return sample > 0 ? int16_t(std::min(sample, float(Heightmap::kMaxHeight))) : 0; // NaN, too, is 0
}

/// Computes the normal from the heights around a sample, weighted by their distance from it.
template <class Function>
Vector3f GetSobelNormal(const Vector3f& scale, Function getHeight)
{
    const float corners[4] = {getHeight(-1, -1), getHeight(1, -1), getHeight(-1, 1), getHeight(1, 1)};
    const float x = corners[1] + 2 * getHeight(1, 0) + corners[3] - (corners[0] + 2 * getHeight(-1, 0) + corners[2]);
    const float z = corners[2] + 2 * getHeight(0, 1) + corners[3] - (corners[0] + 2 * getHeight(0, -1) + corners[1]);
    constexpr float kWeights = 8; // 4 differences over 2 samples
    return NormalizeSafely({-x / scale.x, kWeights, -z / scale.z});
}
} // namespace

int16_t Heightmap::GetClampedSample(int32_t x, int32_t y) const
{
    if (m_Heights.empty())
        return 0;
    return m_Heights[GetSampleIndex(std::clamp(x, 0, m_Resolution - 1), std::clamp(y, 0, m_Resolution - 1))];
}

float Heightmap::GetHeight(int32_t x, int32_t y) const
{
    return GetClampedSample(x, y) * (m_Scale.y * kSampleHeight);
}

float Heightmap::GetInterpolatedHeight(float x, float y) const
{
    const GridPlace column(x, m_Resolution), row(y, m_Resolution);
    const float near = GetHeight(column.sample, row.sample), far = GetHeight(column.sample + 1, row.sample + 1);
    if (column.weight <= row.weight)
    {
        const float side = GetHeight(column.sample, row.sample + 1);
        return near + column.weight * (far - side) + row.weight * (side - near);
    }
    const float side = GetHeight(column.sample + 1, row.sample);
    return near + column.weight * (side - near) + row.weight * (far - side);
}

void Heightmap::GetInterpolatedHeights(float* heights, int32_t stride, int32_t columns, int32_t rows,
                                       const Vector2f& origin, const Vector2f& step) const
{
    for (int32_t j = 0; j < rows; ++j)
    {
        const GridPlace row(origin.y + float(j) * step.y, m_Resolution);
        for (int32_t i = 0; i < columns; ++i)
        {
            const GridPlace column(origin.x + float(i) * step.x, m_Resolution);
            const auto getRowHeight = [&](int32_t y)
            {
                return GetClampedSample(column.sample, y) * (1 - column.weight) +
                       GetClampedSample(column.sample + 1, y) * column.weight;
            };
            heights[size_t(j) * size_t(stride) + size_t(i)] =
                (getRowHeight(row.sample) * (1 - row.weight) + getRowHeight(row.sample + 1) * row.weight) *
                (m_Scale.y * kSampleHeight);
        }
    }
}

Vector3f Heightmap::CalculateNormalSobel(int32_t x, int32_t y) const
{
    return GetSobelNormal(m_Scale, [&](int32_t right, int32_t up) { return GetHeight(x + right, y + up); });
}

Vector3f Heightmap::GetInterpolatedNormal(float x, float y) const
{
    const GridPlace column(x, m_Resolution), row(y, m_Resolution);
    const auto getRowNormal = [&](int32_t sample)
    {
        return Lerp(CalculateNormalSobel(column.sample, sample), CalculateNormalSobel(column.sample + 1, sample),
                    column.weight);
    };
    return NormalizeSafely(Lerp(getRowNormal(row.sample), getRowNormal(row.sample + 1), row.weight));
}

float Heightmap::GetSteepness(float x, float y) const
{
    constexpr float kDegrees = 180 / kPi;
    return std::acos(std::min(GetInterpolatedNormal(x, y).y, 1.0F)) * kDegrees;
}

void Heightmap::SetHeights(const RectInt& samples, const float* heights, bool delayLOD)
{
    if (m_AreHeightsAwaitingReadback) // else what was painted into the texture would be lost
        ReadPendingHeights(GetPatchesWithoutError().area);
    for (int32_t row = 0; row < samples.height; ++row)
        for (int32_t column = 0; column < samples.width; ++column)
        {
            const size_t index = GetSampleIndex(samples.x + column, samples.y + row);
            m_Heights[std::min(index, m_Heights.size() - 1)] = ToSample(*heights++);
        }
    UpdatePhysicsRegion(samples);
    UpdatePatchErrors(samples, delayLOD);
    DestroyHeightmapTexture();
    m_Owner.AnnounceGroundChange(
        {.flags = delayLOD ? kHeightsChangedLodDeferred : kHeightsChanged, .heights = samples, .isSynched = !delayLOD});
}

// --- Across borders ---

/// The height of a sample that may lie on a neighbour's terrain. Both terrains have the samples on their border.
float Heightmap::GetHeightWithNeighbors(int32_t x, int32_t z, const TerrainRenderer* context) const
{
    const Heightmap* heightmap = this;
    const auto enter = [&](const TerrainRenderer* neighbor)
    {
        const TerrainData* data = neighbor ? neighbor->GetTerrainData() : nullptr;
        if (!data)
            return false;
        context = neighbor;
        heightmap = &data->GetHeightmap();
        return true;
    };
    if (x < 0 && context && enter(context->GetNeighbors().left))
        x += heightmap->m_Resolution - 1;
    if (const int32_t size = heightmap->m_Resolution; x >= size && context && enter(context->GetNeighbors().right))
        x -= size - 1;
    if (z < 0 && context && enter(context->GetNeighbors().bottom))
        z += heightmap->m_Resolution - 1;
    if (const int32_t size = heightmap->m_Resolution; z >= size && context && enter(context->GetNeighbors().top))
        z -= size - 1;
    return heightmap->GetHeight(x, z) + (context ? context->GetPosition().y : 0);
}

Vector3f Heightmap::ComputeSampleNormalWithNeighbors(int32_t x, int32_t z, const TerrainRenderer* context) const
{
    return GetSobelNormal(m_Scale, [&](int32_t right, int32_t up)
                          { return GetHeightWithNeighbors(x + right, z + up, context); });
}

void Heightmap::FillPatchVertices(const PatchVertices& vertices, const PatchPlace& patch,
                                  const TerrainRenderer* context) const
{
    const int32_t step = 1 << patch.level;
    const float toUV = 1.0F / float(m_Resolution - 1);
    size_t vertex = 0;
    for (int32_t row = 0; row < PatchTree::kSamples; ++row)
        for (int32_t column = 0; column < PatchTree::kSamples; ++column, ++vertex)
        {
            const int32_t x = (patch.x * PatchTree::kCells + column) * step;
            const int32_t z = (patch.y * PatchTree::kCells + row) * step;
            vertices.positions[vertex] = {float(x) * m_Scale.x, GetHeight(x, z), float(z) * m_Scale.z};
            vertices.normals[vertex] = ComputeSampleNormalWithNeighbors(x, z, context);
            vertices.uvs[vertex] = {float(x) * toUV, float(z) * toUV};
        }
}
