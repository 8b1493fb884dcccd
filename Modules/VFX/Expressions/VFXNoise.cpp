/*
 * Computes value, Perlin and cellular noise in one to three dimensions, the curls of these, and a
 * blend of cells and smooth noise. A public function passes a kernel to AddOctaves, which sums it
 * at rising or falling frequencies. The kernel splits the place into cell and offset, hashes the
 * cell's corners, and weights or compares them. Its result holds the noise first and then the
 * slope along each axis; the curl functions use just those slopes. One dimension is a line through
 * the flat noise, and VoroNoise2D stands apart with its own hash and no octaves. Nothing is stored
 * between calls, so equal arguments give equal noise.
 */
#include "Modules/VFX/Expressions/VFXNoise.h"

#include "Runtime/Math/Float4Functions.h"
#include "Runtime/Math/Vector2f.h"

#include <cmath>

// Each kernel looks at the corners of the cell in which a place lies, side by side in four lanes: (0, 0), (1, 0),
// (0, 1), (1, 1). In three dimensions there are four below and four above.

namespace
{
// --- Random numbers of a corner, from 0 to 1. They repeat after 71 cells, and after 69 in three dimensions. ---

Float4 Fraction(Float4 v)
{
    // Rounding down keeps negative numbers in range too: -0.25 gives 0.75.
    return v - Floor(v);
}

/// `cells` are x and y of the cell, and of the next one.
Float4 MixCells(Float4 cells, Float4 offsets)
{
    Float4 p = cells + offsets;
    p *= p;
    // The lanes become x, next x, x, next x times y, y, next y, next y, which is the order of
    // corners that the weights expect.
    return Swizzle<0, 2, 0, 2>(p) * Swizzle<1, 1, 3, 3>(p);
}

Float4 MixCorners2D(float x, float y)
{
    const Float4 cells = {x, y, x + 1, y + 1};
    // Wraps cells into one period, also below zero: -1 becomes 70. The next cell is wrapped by the
    // same formula, so two neighbours agree on the corners they share and the noise has no seam.
    return MixCells(cells - Floor(cells * (1.0F / 71)) * 71.0F, Float4{26, 161, 26, 161});
}
Float4 GetFirstHash(Float4 corners)
{
    return Fraction(corners * 0.00105137471F);
}
Float4 GetSecondHash(Float4 corners)
{
    return Fraction(corners * 0.00155533117F);
}

// Hashes for the eight corners of a cell. x and y are mixed once for both layers; z enters only
// through the factors, so each further number costs one multiplication and a fraction.
struct Corners3D
{
    explicit Corners3D(Float4 cell)
    {
        constexpr Float4 kScales = {635.298706F, 682.357483F, 668.926514F, 1};
        constexpr Float4 kSteps = {48.5003891F, 65.2941208F, 63.9346008F, 0};
        cell = cell - Floor(cell * (1.0F / 69)) * 69.0F;
        // The cells are whole numbers from 0 to 68, so 67 goes on to 68, and 68 back to 0.
        const Float4 next = cell <= 67.5F ? cell + 1.0F : Splat(0);
        mixed = MixCells(Shuffle<0, 1, 4, 5>(cell, next), Float4{50, 161, 50, 161});
        // Dividing by a number that depends on z sets the layers apart. The high factors of one
        // cell equal the low factors of the cell above, which keeps the noise continuous along z.
        lowFactors = 1.0F / (kScales + cell[2] * kSteps);
        highFactors = 1.0F / (kScales + next[2] * kSteps);
    }

    // Of three numbers
    Float4 GetLow(int number) const { return Fraction(mixed * lowFactors[number]); }
    // `number` runs from 0 to 2. The fourth lane only fills the vector.
    Float4 GetHigh(int number) const { return Fraction(mixed * highFactors[number]); }

    Float4 mixed;
    Float4 lowFactors, highFactors;
};

// --- Between corners ---

template <class T>
T Mix(T a, T b, float t)
{
    return (b - a) * t + a;
}
// Runs from 0 at 0 to 1 at 1, through 0.5 at 0.5. Its first and second derivatives are 0 at both
// ends, so neighbouring cells join without a crease.
template <class T>
T Fade(T t)
{
    return ((6.0F * t - 15.0F) * t + 10.0F) * t * (t * t);
}
// The derivative of Fade, for the chain rule in the kernels: 0 at both ends and 1.875 at 0.5.
template <class T>
T FadeSlope(T t)
{
    return ((30.0F * t - 60.0F) * t + 30.0F) * (t * t);
}

/// A place in its cell.
struct CellPlace
{
    // Each of these members is computed from earlier ones, so they must stay declared in this
    // order.
    explicit CellPlace(Float4 place)
        : cell(Floor(place)), offset(place - cell), fade(Fade(offset)), slope(FadeSlope(offset))
    {
        const Float4 x = {1 - fade[0], fade[0], 1 - fade[0], fade[0]};
        const Float4 y = {1 - fade[1], 1 - fade[1], fade[1], fade[1]};
        // The weights add up to 1. Offset (0.5, 0) gives 0.5, 0.5, 0, 0: halfway between the two
        // lower corners.
        weights = x * y;
        // The derivative by the faded offset, not by the place; the kernels still multiply by
        // `slope`. For offset (0.5, 0) this is -1, 1, 0, 0, the right corner less the left one.
        weightsAlongX = Float4{-1, 1, -1, 1} * y;
        weightsAlongY = Float4{-1, -1, 1, 1} * x;
    }

    Float4 cell, offset; ///< by axis, as the next two
    Float4 fade, slope;
    // Of the corners: for what lies between them, and for how it rises.
    Float4 weights;
    Float4 weightsAlongX, weightsAlongY;
};

/// The sums of the lanes of each vector.
Float4 GetSums(Float4 a, Float4 b, Float4 c, Float4 d)
{
    const Float4 ab = Shuffle<0, 2, 4, 6>(a, b) + Shuffle<1, 3, 5, 7>(a, b);
    const Float4 cd = Shuffle<0, 2, 4, 6>(c, d) + Shuffle<1, 3, 5, 7>(c, d);
    // Adding neighbours twice leaves the sum of `a` in lane 0, that of `b` in lane 1, and so on.
    return Shuffle<0, 2, 4, 6>(ab, cd) + Shuffle<1, 3, 5, 7>(ab, cd);
}

Vector4f ToVector(Float4 v)
{
    return {v[0], v[1], v[2], v[3]};
}

const Float4 kCornerX = {0, 1, 0, 1};
const Float4 kCornerY = {0, 0, 1, 1};

// --- Values ---

Vector3f ValueKernel(const Vector2f& p)
{
    const CellPlace place(Float4{p.x, p.y, 0, 0});
    const Float4 hash = GetFirstHash(MixCorners2D(place.cell[0], place.cell[1]));
    const Float4 sums = GetSums(hash * place.weights, hash * place.weightsAlongX, hash * place.weightsAlongY, Splat(0));
    return {sums[0], sums[1] * place.slope[0], sums[2] * place.slope[1]};
}

Vector4f ValueKernel(const Vector3f& p)
{
    const CellPlace place(Float4{p.x, p.y, p.z, 0});
    const Corners3D corners(place.cell);
    // Blending the two layers along z first leaves a flat problem, solved with the same four
    // weights as in two dimensions.
    const Float4 low = corners.GetLow(0), high = corners.GetHigh(0), middle = Mix(low, high, place.fade[2]);
    const Float4 sums = GetSums(middle * place.weights, middle * place.weightsAlongX, middle * place.weightsAlongY,
                                (high - low) * place.weights);
    // The shuffle gives 1 and then the slopes of x, y and z, so the noise itself passes unchanged
    // while each rise gets its chain-rule factor.
    return ToVector(sums * Shuffle<4, 0, 1, 2>(place.slope, Splat(1)));
}

// --- Slopes ---

constexpr float kMiddle = 0.49999F;

Vector3f PerlinKernel(const Vector2f& p)
{
    const CellPlace place(Float4{p.x, p.y, 0, 0});
    const Float4 corners = MixCorners2D(place.cell[0], place.cell[1]);
    // With kMiddle just under a half, a hash of exactly 0.5 leaves a small remainder instead of 0,
    // which the division by the length below relies on.
    Float4 x = GetFirstHash(corners) - kMiddle, y = GetSecondHash(corners) - kMiddle;
    const Float4 toUnit = ReciprocalSquareRoot(x * x + y * y);
    x *= toUnit;
    y *= toUnit;
    // Each corner has a plane that is 0 at the corner and rises along its unit direction; this is
    // the plane's height at the place.
    const Float4 height = x * (place.offset[0] - kCornerX) + y * (place.offset[1] - kCornerY);
    // The slope follows the product rule: the corners' own directions, weighted, are in `mixed`,
    // and the change of the weights themselves is in `rises`. Lane 0 of `rises` is 0, so the noise
    // gets no share of it.
    const Float4 mixed = GetSums(height * place.weights, x * place.weights, y * place.weights, Splat(0));
    const Float4 rises = GetSums(Splat(0), height * place.weightsAlongX, height * place.weightsAlongY, Splat(0));
    // In the middle of a cell the corners are 0.7071 away, so directions that all point there give
    // 0.7071; this factor brings that to 1.
    constexpr float kToOne = 1.41421354F;
    const Float4 noise = (mixed + rises * Shuffle<4, 0, 1, 2>(place.slope, Splat(1))) * kToOne;
    return {noise[0], noise[1], noise[2]};
}

// The four corners at one z, with their unit directions and the heights of their planes at the
// place.
struct PerlinLayer
{
    PerlinLayer(Float4 hashX, Float4 hashY, Float4 hashZ, Float4 offset, float offsetZ)
        : x(hashX - kMiddle), y(hashY - kMiddle), z(hashZ - kMiddle)
    {
        const Float4 toUnit = ReciprocalSquareRoot(x * x + y * y + z * z);
        x *= toUnit;
        y *= toUnit;
        z *= toUnit;
        // `offsetZ` is measured from this layer: with the place at 0.25 in its cell, the low layer
        // gets 0.25 and the high one -0.75. The directions must have unit length by now.
        height = x * (offset[0] - kCornerX) + y * (offset[1] - kCornerY) + z * offsetZ;
    }

    Float4 x, y, z;
    Float4 height;
};

Vector4f PerlinKernel(const Vector3f& p)
{
    const CellPlace place(Float4{p.x, p.y, p.z, 0});
    const Corners3D c(place.cell);
    const PerlinLayer low(c.GetLow(0), c.GetLow(1), c.GetLow(2), place.offset, place.offset[2]);
    const PerlinLayer high(c.GetHigh(0), c.GetHigh(1), c.GetHigh(2), place.offset, place.offset[2] - 1);
    const float w = place.fade[2];
    const Float4 height = Mix(low.height, high.height, w);
    const Float4 mixed = GetSums(height * place.weights, Mix(low.x, high.x, w) * place.weights,
                                 Mix(low.y, high.y, w) * place.weights, Mix(low.z, high.z, w) * place.weights);
    // Along z the weights shift from the low layer to the high one, so their rise is the
    // difference of the heights.
    const Float4 rises = GetSums(Splat(0), height * place.weightsAlongX, height * place.weightsAlongY,
                                 (high.height - low.height) * place.weights);
    // The inverse of 0.8660, the distance from the middle of a cube to its corners.
    constexpr float kToOne = 1.15470052F;
    return ToVector((mixed + rises * Shuffle<4, 0, 1, 2>(place.slope, Splat(1))) * kToOne);
}

// --- Cells ---

/// The way from a cell's corner to its point, for a window of 1.
Float4 GetJitter(Float4 hash)
{
    // Cubing and then taking away the sign pushes points outwards: 0.75 gives 0.125 - 1 = -0.875,
    // and 0.25 gives 0.875. Only 0 and 0.5 give exactly 0.
    const Float4 s = 2.0F * hash - 1.0F;
    return s * s * s - (s > 0 ? Splat(1) : s < 0 ? Splat(-1) : Splat(0));
}

/// Finds the nearest of four points. Of equally near ones, the last one counts.
int FindNearest(Float4 squaredDistances)
{
    int nearest = 0;
    for (int i = 1; i < 4; ++i)
        if (squaredDistances[i] <= squaredDistances[nearest])
            nearest = i;
    return nearest;
}

Vector3f CellularKernel(const Vector2f& p)
{
    const CellPlace place(Float4{p.x, p.y, 0, 0});
    const Float4 corners = MixCorners2D(place.cell[0], place.cell[1]);
    // Points stay within 0.25 of their corner on each axis, close enough that a point outside
    // these four can't be nearer. The largest squared distance is then 0.75 * 0.75 * 2 = 1.125,
    // hence the factor.
    constexpr float kWindow = 0.25F, kToOne = 1 / 1.125F;
    const Float4 x = place.offset[0] - (kCornerX + GetJitter(GetFirstHash(corners)) * kWindow);
    const Float4 y = place.offset[1] - (kCornerY + GetJitter(GetSecondHash(corners)) * kWindow);
    const Float4 distance = x * x + y * y;
    const int i = FindNearest(distance);
    // The noise is the squared distance, so its slope is twice the way from the point to the
    // place, scaled alike.
    return Vector3f(distance[i], 2 * x[i], 2 * y[i]) * kToOne;
}

Vector4f FindNearestInLayer(Float4 hashX, Float4 hashY, Float4 hashZ, Float4 offset, float offsetZ)
{
    constexpr float kWindow = 1.0F / 6;
    const Float4 x = offset[0] - (kCornerX + GetJitter(hashX) * kWindow);
    const Float4 y = offset[1] - (kCornerY + GetJitter(hashY) * kWindow);
    const Float4 z = offsetZ - GetJitter(hashZ) * kWindow;
    const Float4 distance = x * x + y * y + z * z;
    const int i = FindNearest(distance);
    return Vector4f(distance[i], 2 * x[i], 2 * y[i], 2 * z[i]);
}

Vector4f CellularKernel(const Vector3f& p)
{
    const CellPlace place(Float4{p.x, p.y, p.z, 0});
    const Corners3D c(place.cell);
    const Vector4f low = FindNearestInLayer(c.GetLow(0), c.GetLow(1), c.GetLow(2), place.offset, place.offset[2]);
    const Vector4f high =
        FindNearestInLayer(c.GetHigh(0), c.GetHigh(1), c.GetHigh(2), place.offset, place.offset[2] - 1);
    // Equal distances go to the high layer, as FindNearest prefers the later point. With a window
    // of 1/6 the largest squared distance is 3 * (2/3) * (2/3) = 4/3, which 0.75 brings to 1.
    return (high.x <= low.x ? high : low) * 0.75F;
}

// --- Octaves ---

template <class Result, class Place>
Result AddOctaves(Result (*kernel)(const Place&), const Place& place, const VFXNoiseOctaves& octaves)
{
    // Needs a count of at least 1, because `total` is the divisor. Dividing keeps the range of a
    // single octave: three with a roughness of 0.5 add up to 1.75. Slopes are weighted like the
    // noise but not multiplied by the frequency, so they count per cell of each octave.
    Result sum = Result::kZero;
    float strength = 1, frequency = octaves.frequency, total = 0;
    for (int32_t i = 0; i < octaves.count; ++i)
    {
        sum += kernel(place * frequency) * strength;
        total += strength;
        strength *= octaves.roughness;
        frequency *= octaves.lacunarity;
    }
    return sum / total;
}

using Kernel2D = Vector3f (*)(const Vector2f&);

Vector2f AddCurlOctaves(Kernel2D kernel, const Vector2f& place, const VFXNoiseOctaves& octaves)
{
    const Vector3f noise = AddOctaves(kernel, place, octaves);
    // The slope turned by a quarter: the flow runs along lines of equal noise and so neither
    // gathers nor spreads.
    return {noise.z, -noise.y};
}

/// Builds the curl from three flat fields, each of which lies across one axis.
Vector3f AddCurlOctaves(Kernel2D kernel, const Vector3f& place, const VFXNoiseOctaves& octaves)
{
    // In each result, y is the slope along the first coordinate passed and z along the second;
    // here these are z and y. Swapping the coordinates would mix up the differences below.
    const Vector3f byZY = AddOctaves(kernel, Vector2f(place.z, place.y), octaves);
    // The shifts of 100 and 200 let the three fields read different parts of the same noise. They
    // are added before the frequency is applied.
    const Vector3f byXZ = AddOctaves(kernel, Vector2f(place.x + 100, place.z + 100), octaves);
    const Vector3f byYX = AddOctaves(kernel, Vector2f(place.y + 200, place.x + 200), octaves);
    return {byYX.y - byXZ.z, byZY.y - byYX.z, byXZ.y - byZY.z};
}

Vector2f DropLast(const Vector3f& noise)
{
    return {noise.x, noise.y};
}
} // namespace

Vector2f ValueNoise1D(float x, const VFXNoiseOctaves& octaves)
{
    return DropLast(ValueNoise2D({x, 0}, octaves));
}
Vector3f ValueNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves)
{
    // The result type picks the overload of the kernel; the curl functions pick the flat one
    // through Kernel2D, even in three dimensions.
    return AddOctaves<Vector3f>(&ValueKernel, place, octaves);
}
Vector4f ValueNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves)
{
    return AddOctaves<Vector4f>(&ValueKernel, place, octaves);
}
Vector2f ValueCurlNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves)
{
    return AddCurlOctaves(&ValueKernel, place, octaves);
}
Vector3f ValueCurlNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves)
{
    return AddCurlOctaves(&ValueKernel, place, octaves);
}

Vector2f PerlinNoise1D(float x, const VFXNoiseOctaves& octaves)
{
    // On y = 0 only the x part of a direction counts, at most 0.5 halfway between corners. The
    // kernel makes that 0.7071, and this factor makes it 1; the slope is scaled with it.
    constexpr float kToOne = 2 / 1.41421354F; // along a line it reaches less far
    return DropLast(PerlinNoise2D({x, 0}, octaves)) * kToOne;
}
Vector3f PerlinNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves)
{
    return AddOctaves<Vector3f>(&PerlinKernel, place, octaves);
}
Vector4f PerlinNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves)
{
    return AddOctaves<Vector4f>(&PerlinKernel, place, octaves);
}
Vector2f PerlinCurlNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves)
{
    return AddCurlOctaves(&PerlinKernel, place, octaves);
}
Vector3f PerlinCurlNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves)
{
    return AddCurlOctaves(&PerlinKernel, place, octaves);
}

Vector2f CellularNoise1D(float x, const VFXNoiseOctaves& octaves)
{
    // The points still lie up to 0.25 off this line, and no factor is applied: the noise reaches
    // about 0.625 / 1.125 = 0.56.
    return DropLast(CellularNoise2D({x, 0}, octaves));
}
Vector3f CellularNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves)
{
    return AddOctaves<Vector3f>(&CellularKernel, place, octaves);
}
Vector4f CellularNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves)
{
    return AddOctaves<Vector4f>(&CellularKernel, place, octaves);
}
Vector2f CellularCurlNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves)
{
    return AddCurlOctaves(&CellularKernel, place, octaves);
}
Vector3f CellularCurlNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves)
{
    return AddCurlOctaves(&CellularKernel, place, octaves);
}

// --- Between cells and smooth noise ---

float VoroNoise2D(const Vector2f& place, float frequency, float jitter, float smoothness)
{
    const float x = place.x * frequency, y = place.y * frequency;
    const float cellX = std::floor(x), cellY = std::floor(y);
    // This is 1 + 63 * (1 - smoothness)^4: 64 at 0, 4.9375 at 0.5 and 1 at 1. Smoothness must not
    // exceed 1, or the logarithm has no result.
    const float sharpness = 1 + 63 * std::exp2(4 * std::log2(1 - smoothness));
    float sum = 0, total = 0;
    for (int stepY = -2; stepY <= 2; ++stepY)
        for (int stepX = -2; stepX <= 2; ++stepX)
        {
            const float pointX = cellX + float(stepX), pointY = cellY + float(stepY);
            // Hashes 0 and 1 move the cell's point, and hash 2 is the cell's value. The fourth
            // lane is unused.
            const Float4 seeds =
                pointX * Float4{127.1F, 269.5F, 419.2F, 0} + pointY * Float4{311.7F, 183.3F, 371.9F, 0};
            const Float4 hash = Fraction(FastSine(seeds) * 43758.5469F);
            // With jitter from 0 to 1, a point two cells away can come within the reach of 1.414,
            // but one three cells away can't; hence steps from -2 to 2.
            const float dx = float(stepX) - (x - cellX) + hash[0] * jitter;
            const float dy = float(stepY) - (y - cellY) + hash[1] * jitter;
            // The limit matters because the curve below rises again past 1: t = 1.5 would give a
            // distant point the full weight of 1.
            const float t = std::fmin(std::sqrt(dx * dx + dy * dy) / 1.414F, 1.0F);
            // At t = 0.5 the curve is 0.5, so a sharpness of 1 gives a weight of 0.5, and 64 gives
            // 2^-64, which leaves nearly everything to the nearest point. At t = 1 the logarithm
            // is minus infinity and the weight 0.
            const float weight = std::exp2(sharpness * std::log2(1 - t * t * (3 - 2 * t)));
            sum += hash[2] * weight;
            total += weight;
        }
    // The weighted mean of values from 0 to 1, stretched to -1 to 1.
    return 2 * sum / total - 1;
}
