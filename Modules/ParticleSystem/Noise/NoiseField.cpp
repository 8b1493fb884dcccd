#include "Modules/ParticleSystem/Noise/NoiseField.h"

#include "Runtime/Math/Float4Functions.h"
#include "Runtime/Math/PerlinNoise.h"

#include <cstdint>

namespace
{
/// Four places between two lattice points along one axis.
struct Place4
{
    explicit Place4(Float4 coordinate)
    {
        const Float4 whole = Floor(coordinate);
        cell = __builtin_convertvector(whole, Int4) & 255;
        fraction = coordinate - whole;
        const Float4 t = fraction;
        fade = ((6 * t - 15) * t + 10) * (t * t * t);
        fadeSlope = ((t - 2) * t + 1) * (30 * t * t);
    }

    Int4 cell;
    Float4 fraction;
    Float4 fade; ///< from one point to the next: 0 to 1
    Float4 fadeSlope;
};

uint32_t Permute(uint32_t i)
{
    return kNoisePermutation[i & 255];
}

constexpr float kDiagonal = 0.70710677f;
constexpr float kGradients2D[8][2] = {{1, 0},
                                      {-1, 0},
                                      {0, 1},
                                      {0, -1},
                                      {kDiagonal, kDiagonal},
                                      {-kDiagonal, kDiagonal},
                                      {kDiagonal, -kDiagonal},
                                      {-kDiagonal, -kDiagonal}};
constexpr float kGradients3D[16][3] = {{1, 1, 0},  {-1, 1, 0},  {1, -1, 0}, {-1, -1, 0}, {1, 0, 1},  {-1, 0, 1},
                                       {1, 0, -1}, {-1, 0, -1}, {0, 1, 1},  {0, -1, 1},  {0, 1, -1}, {0, -1, -1},
                                       {1, 1, 0},  {-1, 1, 0},  {0, -1, 1}, {0, -1, -1}};

Float4 Lerp(Float4 a, Float4 b, Float4 t)
{
    return a + t * (b - a);
}

/// What the corners of a cell say about a place in it.
struct Corner
{
    Float4 x, y;   ///< the gradient
    Float4 height; ///< that it gives the place
};
Corner Blend(const Corner& a, const Corner& b, Float4 t)
{
    return {Lerp(a.x, b.x, t), Lerp(a.y, b.y, t), Lerp(a.height, b.height, t)};
}

/// Of the four corners of a square. The fades' own slopes add to the gradients.
NoiseSlopes4 GetSlopes(const Corner (&corners)[2][2], const Place4& x, const Place4& y)
{
    const Corner low = Blend(corners[0][0], corners[1][0], x.fade), high = Blend(corners[0][1], corners[1][1], x.fade);
    const Corner mean = Blend(low, high, y.fade);
    const Float4 rise =
        Lerp(corners[1][0].height - corners[0][0].height, corners[1][1].height - corners[0][1].height, y.fade);
    return {mean.x + x.fadeSlope * rise, mean.y + y.fadeSlope * (high.height - low.height)};
}
} // namespace

NoiseSlopes4 SampleNoiseGradient1D(Float4 x, float frequency)
{
    const Place4 place(x * frequency);
    Float4 low, high;
    for (int lane = 0; lane < 4; ++lane)
    {
        low[lane] = Permute(uint32_t(place.cell[lane])) & 1 ? -1 : 1;
        high[lane] = Permute(uint32_t(place.cell[lane]) + 1) & 1 ? -1 : 1;
    }
    const Float4 rise = high * (place.fraction - 1) - low * place.fraction;
    return {(Lerp(low, high, place.fade) + place.fadeSlope * rise) * (2 * frequency), Splat(0)};
}

NoiseSlopes4 SampleNoiseGradient2D(Float4 x, Float4 y, float frequency)
{
    const Place4 placeX(x * frequency), placeY(y * frequency);
    Corner corners[2][2];
    for (uint32_t i = 0; i < 2; ++i)
        for (uint32_t j = 0; j < 2; ++j)
        {
            Corner& corner = corners[i][j];
            for (int lane = 0; lane < 4; ++lane)
            {
                const uint32_t column = Permute(uint32_t(placeX.cell[lane]) + i);
                const float* const gradient = kGradients2D[Permute(column + uint32_t(placeY.cell[lane]) + j) & 7];
                corner.x[lane] = gradient[0];
                corner.y[lane] = gradient[1];
            }
            corner.height = corner.x * (placeX.fraction - float(i)) + corner.y * (placeY.fraction - float(j));
        }
    return GetSlopes(corners, placeX, placeY) * Splat(1.4142135f * frequency);
}

NoiseSlopes4 SampleNoiseGradient3D(Float4 x, Float4 y, Float4 z, float frequency)
{
    const Place4 placeX(x * frequency), placeY(y * frequency), placeZ(z * frequency);
    Corner corners[2][2][2];
    for (uint32_t k = 0; k < 2; ++k)
        for (uint32_t i = 0; i < 2; ++i)
            for (uint32_t j = 0; j < 2; ++j)
            {
                Corner& corner = corners[k][i][j];
                Float4 gradientZ;
                for (int lane = 0; lane < 4; ++lane)
                {
                    const uint32_t column = Permute(uint32_t(placeX.cell[lane]) + i);
                    const uint32_t row = Permute(column + uint32_t(placeY.cell[lane]) + j);
                    const float* const gradient = kGradients3D[Permute(row + uint32_t(placeZ.cell[lane]) + k) & 15];
                    corner.x[lane] = gradient[0];
                    corner.y[lane] = gradient[1];
                    gradientZ[lane] = gradient[2];
                }
                corner.height = corner.x * (placeX.fraction - float(i)) + corner.y * (placeY.fraction - float(j)) +
                                gradientZ * (placeZ.fraction - float(k));
            }
    const NoiseSlopes4 near = GetSlopes(corners[0], placeX, placeY), far = GetSlopes(corners[1], placeX, placeY);
    return NoiseSlopes4{Lerp(near.x, far.x, placeZ.fade), Lerp(near.y, far.y, placeZ.fade)} * Splat(frequency);
}
