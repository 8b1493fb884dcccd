#include "Modules/ParticleSystem/Noise/NoiseField.h"

#include "Runtime/Math/Float4Functions.h"
#include "Runtime/Math/PerlinNoise.h"

#include <array>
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

/// The permutation of a number, and in the second byte that of the number after it.
using PermutedPair = uint16_t;
const auto s_PermutedPairs = []
{
    std::array<PermutedPair, 256> pairs;
    for (size_t i = 0; i < pairs.size(); ++i)
        pairs[i] = PermutedPair(kNoisePermutation[i] | kNoisePermutation[(i + 1) & 255] << 8);
    return pairs;
}();
PermutedPair Permute(uint32_t i)
{
    return s_PermutedPairs[uint8_t(i)];
}

/// One coordinate of 16 gradients. Each is twice as long as it should be, so that one byte of a float tells it.
struct alignas(16) GradientTable
{
    static constexpr uint8_t kUp = 0x40, kDown = 0xC0;

    /// `hashes`: in the upper byte, and nothing else.
    Float4 Get(Int4 hashes) const
    {
        const __m128i lanes = __m128i(hashes | 0x808080);
        return Float4(_mm_shuffle_epi8(*reinterpret_cast<const __m128i*>(bytes), lanes));
    }

    uint8_t bytes[16];
};
constexpr uint8_t kUp = GradientTable::kUp, kDown = GradientTable::kDown;

// Along the axes and diagonals, which are to be made as short.
constexpr GradientTable kGradientX2D = {{kUp, kDown, 0, 0, kUp, kDown, kUp, kDown}};
constexpr GradientTable kGradientY2D = {{0, 0, kUp, kDown, kUp, kUp, kDown, kDown}};
constexpr float kDiagonal = 0.70710677F;

constexpr GradientTable kGradientX3D = {{kUp, kDown, kUp, kDown, kUp, kDown, kUp, kDown, 0, 0, 0, 0, kUp, kDown, 0, 0}};
constexpr GradientTable kGradientY3D = {
    {kUp, kUp, kDown, kDown, 0, 0, 0, 0, kUp, kDown, kUp, kDown, kUp, kUp, kDown, kDown}};
constexpr GradientTable kGradientZ3D = {{0, 0, 0, 0, kUp, kUp, kDown, kDown, kUp, kUp, kDown, kDown, 0, 0, kUp, kDown}};

Float4 Lerp(Float4 a, Float4 b, Float4 t)
{
    return a + t * (b - a);
}

/// The height and the slopes that the corners of a cell give to a place in it.
struct Corner
{
    Float4 x, y;   ///< the gradient
    Float4 height; ///< how high it makes the field in that place
};
Corner Blend(const Corner& a, const Corner& b, Float4 t)
{
    return {Lerp(a.x, b.x, t), Lerp(a.y, b.y, t), Lerp(a.height, b.height, t)};
}

/// The slopes between the four corners of a square. The slopes of the fades add to the gradients.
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
        const PermutedPair pair = Permute(uint32_t(place.cell[lane]));
        low[lane] = pair & 1 ? -1 : 1;
        high[lane] = pair & 0x100 ? -1 : 1;
    }
    const Float4 rise = high * (place.fraction - 1) - low * place.fraction;
    return {(Lerp(low, high, place.fade) + place.fadeSlope * rise) * (2 * frequency), Splat(0)};
}

NoiseSlopes4 SampleNoiseGradient2D(Float4 x, Float4 y, float frequency)
{
    const Place4 placeX(x * frequency), placeY(y * frequency);
    PermutedPair columns[4];
    for (int lane = 0; lane < 4; ++lane)
        columns[lane] = Permute(uint32_t(placeX.cell[lane]));
    Corner corners[2][2];
    for (int i = 0; i < 2; ++i)
    {
        const auto getPair = [&](int lane)
        { return int32_t(Permute(uint32_t(columns[lane] >> (8 * i)) + uint32_t(placeY.cell[lane]))); };
        const Int4 pairs = {getPair(0), getPair(1), getPair(2), getPair(3)};
        for (int j = 0; j < 2; ++j)
        {
            const Int4 hashes = (pairs >> (8 * j) & 7) << 24;
            const Float4 length = (hashes & 4 << 24) != 0 ? Splat(kDiagonal / 2) : Splat(0.5F);
            Corner& corner = corners[i][j];
            corner.x = kGradientX2D.Get(hashes) * length;
            corner.y = kGradientY2D.Get(hashes) * length;
            corner.height = corner.x * (placeX.fraction - float(i)) + corner.y * (placeY.fraction - float(j));
        }
    }
    return GetSlopes(corners, placeX, placeY) * Splat(1.4142135F * frequency);
}

NoiseSlopes4 SampleNoiseGradient3D(Float4 x, Float4 y, Float4 z, float frequency)
{
    const Place4 placeX(x * frequency), placeY(y * frequency), placeZ(z * frequency);
    PermutedPair rows[2][4];
    for (int lane = 0; lane < 4; ++lane)
    {
        const uint32_t columns = Permute(uint32_t(placeX.cell[lane])), cellY = uint32_t(placeY.cell[lane]);
        rows[0][lane] = Permute(columns + cellY);
        rows[1][lane] = Permute((columns >> 8) + cellY);
    }
    Corner corners[2][2][2];
    for (int i = 0; i < 2; ++i)
        for (int j = 0; j < 2; ++j)
        {
            const auto getPair = [&](int lane)
            { return int32_t(Permute(uint32_t(rows[i][lane] >> (8 * j)) + uint32_t(placeZ.cell[lane]))); };
            const Int4 pairs = {getPair(0), getPair(1), getPair(2), getPair(3)};
            for (int k = 0; k < 2; ++k)
            {
                const Int4 hashes = (pairs >> (8 * k) & 15) << 24;
                Corner& corner = corners[k][i][j];
                corner.x = kGradientX3D.Get(hashes);
                corner.y = kGradientY3D.Get(hashes);
                corner.height = corner.x * (placeX.fraction - float(i)) + corner.y * (placeY.fraction - float(j)) +
                                kGradientZ3D.Get(hashes) * (placeZ.fraction - float(k));
            }
        }
    const NoiseSlopes4 near = GetSlopes(corners[0], placeX, placeY), far = GetSlopes(corners[1], placeX, placeY);
    return NoiseSlopes4{Lerp(near.x, far.x, placeZ.fade), Lerp(near.y, far.y, placeZ.fade)} * Splat(frequency / 2);
}
