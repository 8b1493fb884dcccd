#include "Runtime/Graphics/Mesh/MeshUVDistribution.h"

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/Vector2f.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace
{
struct Distribution
{
    double mean;
    double deviation; ///< of the values on the asked side of the mean
};

Distribution GetDistribution(const float* values, size_t count, bool above)
{
    if (count == 0)
        return {};
    const double mean = std::accumulate(values, values + count, 0.0) / double(count);
    double sum = 0;
    size_t outliers = 0;
    for (const float* value = values; value < values + count; ++value)
        if (above ? *value > mean : *value < mean)
        {
            sum += (*value - mean) * (*value - mean);
            ++outliers;
        }
    return {mean, outliers ? std::sqrt(sum / double(outliers)) : 0};
}

/// Whether its edges don't vanish, and no corner is sharper than 5 degrees.
bool HasSoundShape(const Vector3f& a, const Vector3f& b, const Vector3f& c)
{
    constexpr float kShortestEdge = 0.001F, kSharpestCorner = 0.08726647F;
    const float edges[] = {Magnitude(b - c), Magnitude(c - a), Magnitude(a - b)};
    if (std::ranges::any_of(edges, [](float edge) { return edge < kShortestEdge; }))
        return false;
    for (int i = 0; i < 3; ++i)
    {
        const float opposite = edges[i], left = edges[(i + 1) % 3], right = edges[(i + 2) % 3];
        const float cosine = (left * left + right * right - opposite * opposite) / (2 * left * right);
        if (std::acos(std::clamp(cosine, -1.0F, 1.0F)) < kSharpestCorner)
            return false;
    }
    return true;
}
} // namespace

float ComputeMeshUVDistributionMetric(const Mesh& mesh, uint32_t uvSet, float leastTextureArea)
{
    constexpr float kLeast = 0.001F;
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    mesh.CollectTriangles(indices);
    dynamic_array<Vector3f> positions(kMemTempAlloc);
    positions.resize_uninitialized(mesh.GetVertexCount());
    dynamic_array<Vector2f> texCoords(kMemTempAlloc);
    texCoords.resize_uninitialized(mesh.GetVertexCount());
    if (indices.empty())
        return 1;
    mesh.ExtractVertexArray(positions.data());
    mesh.ExtractUvArray(uvSet, &texCoords[0].x, 2);

    const size_t triangleCount = indices.size() / 3;
    dynamic_array<float> areas(kMemTempAlloc);
    areas.resize_uninitialized(triangleCount);
    for (size_t i = 0; i < triangleCount; ++i)
    {
        const Vector3f& a = positions[indices[i * 3]];
        areas[i] = Magnitude(Cross(positions[indices[i * 3 + 1]] - a, positions[indices[i * 3 + 2]] - a)) * 0.5F;
    }
    dynamic_array<float> largest(areas, kMemTempAlloc);
    const size_t keptCount = triangleCount - indices.size() / 30;
    std::nth_element(largest.begin(), largest.begin() + keptCount - 1, largest.end(), std::greater<>());
    const Distribution area = GetDistribution(largest.data(), keptCount, false);
    const float leastArea = area.deviation < 0.1 ? kLeast : std::max(float(area.mean - area.deviation), kLeast);

    dynamic_array<float> ratios(kMemTempAlloc);
    for (size_t i = 0; i < triangleCount; ++i)
    {
        const uint32_t* corner = &indices[i * 3];
        const Vector2f u = texCoords[corner[1]] - texCoords[corner[0]], v = texCoords[corner[2]] - texCoords[corner[0]];
        const float textureArea = std::abs(Cross(u, v)) * 0.5F;
        if (areas[i] < leastArea || textureArea < leastTextureArea ||
            !HasSoundShape(positions[corner[0]], positions[corner[1]], positions[corner[2]]))
            continue;
        if (const float ratio = areas[i] / textureArea; ratio > kLeast && std::isfinite(ratio))
            ratios.push_back(ratio);
    }
    const Distribution ratio = GetDistribution(ratios.data(), ratios.size(), true);
    const auto metric = float(ratio.mean + ratio.deviation);
    return metric > kLeast ? metric : 1;
}
