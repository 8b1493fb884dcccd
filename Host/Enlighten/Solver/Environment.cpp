/*
 * Averages cube maps down to a few cells that send light, and finds the texel that a direction
 * points to; both count texels face by face, then row by row.
 */
#include "Host/Enlighten/Solver/Environment.h"

#include <algorithm>
#include <cmath>

namespace Enlighten
{
void Environment::Set(uint32_t resolution, const float* texels)
{
    // A cell takes the texels that it touches.
    const auto begin = [resolution](uint32_t cell) { return cell * resolution / kEnvironmentFaceSize; };
    // Rounds up where begin rounds down, so neighbours share a texel that straddles them: at a
    // resolution of 6, cell 0 takes texels 0 and 1, and cell 1 takes 1 and 2.
    const auto end = [resolution](uint32_t cell)
    { return ((cell + 1) * resolution + kEnvironmentFaceSize - 1) / kEnvironmentFaceSize; };
    for (uint32_t cell = 0; cell < kEnvironmentCellCount; ++cell)
    {
        const uint32_t column = cell % kEnvironmentFaceSize;
        const uint32_t row = cell / kEnvironmentFaceSize % kEnvironmentFaceSize;
        const uint32_t face = cell / (kEnvironmentFaceSize * kEnvironmentFaceSize);
        Color sum = {};
        float count = 0;
        for (uint32_t y = begin(row); y < end(row); ++y)
            for (uint32_t x = begin(column); x < end(column); ++x, ++count)
            {
                const float* texel = texels + ((size_t(face) * resolution + y) * resolution + x) * 4;
                sum += Color{texel[0], texel[1], texel[2], 0};
            }
        // A resolution of 0 counts no texels, and Limit turns the NaN of 0 / 0 into black.
        cells[cell] = Limit(sum / count);
    }
}

uint32_t FindCubeTexel(const float (&direction)[3], uint32_t faceSize)
{
    const auto [x, y, z] = direction;
    const float larger = std::max({std::abs(x), std::abs(y), std::abs(z)});
    uint32_t face;
    float column, row; // from the middle of the face
    if (std::abs(x) == larger)
        face = x > 0 ? 0 : 1, column = x > 0 ? -z : z, row = -y;
    else if (std::abs(y) == larger)
        face = y > 0 ? 2 : 3, column = x, row = y > 0 ? z : -z;
    else
        face = z > 0 ? 4 : 5, column = z > 0 ? x : -x, row = -y;
    // An offset equal to `larger` lies on the far edge and would give faceSize, one texel too far,
    // so it is clamped: with 4 texels, 4 becomes 3.
    const auto place = [=](float offset)
    { return std::min(uint32_t((offset / larger + 1) / 2 * float(faceSize)), faceSize - 1); };
    return (face * faceSize + place(row)) * faceSize + place(column);
}
} // namespace Enlighten
