/*
 * Computes gradient noise on a lattice of whole coordinates. Place splits a coordinate into its
 * cell, the fraction within it and a blend weight. The corners of the cell are hashed through the
 * permutation table, each hash picks a slope, and the slopes' values at the point are blended by
 * the weights. The one-dimensional form hashes and blends so that it equals the other at y = 0.
 */
#include "Runtime/Math/PerlinNoise.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

const uint8_t kNoisePermutation[256] = {
    151, 160, 137, 91,  90,  15,  131, 13,  201, 95,  96,  53,  194, 233, 7,   225, 140, 36,  103, 30,  69,  142,
    8,   99,  37,  240, 21,  10,  23,  190, 6,   148, 247, 120, 234, 75,  0,   26,  197, 62,  94,  252, 219, 203,
    117, 35,  11,  32,  57,  177, 33,  88,  237, 149, 56,  87,  174, 20,  125, 136, 171, 168, 68,  175, 74,  165,
    71,  134, 139, 48,  27,  166, 77,  146, 158, 231, 83,  111, 229, 122, 60,  211, 133, 230, 220, 105, 92,  41,
    55,  46,  245, 40,  244, 102, 143, 54,  65,  25,  63,  161, 1,   216, 80,  73,  209, 76,  132, 187, 208, 89,
    18,  169, 200, 196, 135, 130, 116, 188, 159, 86,  164, 100, 109, 198, 173, 186, 3,   64,  52,  217, 226, 250,
    124, 123, 5,   202, 38,  147, 118, 126, 255, 82,  85,  212, 207, 206, 59,  227, 47,  16,  58,  17,  182, 189,
    28,  42,  223, 183, 170, 213, 119, 248, 152, 2,   44,  154, 163, 70,  221, 153, 101, 155, 167, 43,  172, 9,
    129, 22,  39,  253, 19,  98,  108, 110, 79,  113, 224, 232, 178, 185, 112, 104, 218, 246, 97,  228, 251, 34,
    242, 193, 238, 210, 144, 12,  191, 179, 162, 241, 81,  51,  145, 235, 249, 14,  239, 107, 49,  192, 214, 31,
    181, 199, 106, 157, 184, 84,  204, 176, 115, 121, 50,  45,  127, 4,   150, 254, 138, 236, 205, 93,  222, 114,
    67,  29,  24,  72,  243, 141, 128, 195, 78,  66,  215, 61,  156, 180};

namespace
{
uint8_t Permute(uint32_t i)
{
    // The mask keeps sums such as a table entry plus a cell within the table. It also makes cell
    // 256 the same as cell 0.
    return kNoisePermutation[i & 0xFF];
}

/// A place between two lattice points.
struct Place
{
    explicit Place(float coordinate)
    {
        const float x = std::abs(coordinate);
        // A NaN also fails the comparison and gets cell 0, so that neither is converted to an
        // integer that can't hold it.
        cell = x < 0x1p31F ? uint32_t(x) : 0; // beyond it floats have no fraction
        // The limit matters for those large coordinates: with cell 0 the whole number would remain
        // as the fraction.
        fraction = std::min(x - float(cell), 1.0F);
        // The weight rises from 0 to 1 with first and second derivatives of 0 at both ends, so
        // neighbouring cells join without a crease. A fraction of 0.25 gives about 0.104, and 0.5
        // gives 0.5.
        fade = fraction * fraction * fraction * (fraction * (fraction * 6 - 15) + 10);
    }

    uint32_t cell;
    float fraction;
    float fade;
};

/// The slope that the hash stands for, at a place relative to its lattice point.
float Gradient(uint8_t hash, float x, float y)
{
    // The low four bits choose the slope, of which the lowest two are signs. Hash 14 gives y - x,
    // and hash 9 gives -y.
    const uint32_t h = hash & 15;
    const float u = h < 8 ? x : y;
    const float v = h < 4 ? y : h == 12 || h == 14 ? x : 0.0F;
    return (h & 1 ? -u : u) + (h & 2 ? -v : v);
}

float Lerp(float t, float a, float b)
{
    return a + t * (b - a);
}
} // namespace

float PerlinNoise2D(float x, float y)
{
    const Place px(x), py(y);
    const float fx = px.fraction, fy = py.fraction;
    // The y cell is added after the x cell is permuted, so adding 1 to the sum moves one lattice
    // point along y.
    const uint32_t left = Permute(px.cell) + py.cell;
    const uint32_t right = Permute(px.cell + 1) + py.cell;
    const auto hash = [](uint32_t corner) { return Permute(Permute(corner)); };
    // Each corner gets the point relative to itself, hence the -1 for the far ones.
    return Lerp(py.fade, Lerp(px.fade, Gradient(hash(left), fx, fy), Gradient(hash(right), fx - 1, fy)),
                Lerp(px.fade, Gradient(hash(left + 1), fx, fy - 1), Gradient(hash(right + 1), fx - 1, fy - 1)));
}

float PerlinNoise1D(float x)
{
    const Place place(x);
    // Three rounds match the two-dimensional hash, whose first round is in left and right.
    const auto hash = [](uint32_t point) { return Permute(Permute(Permute(point))); };
    return Lerp(place.fade, Gradient(hash(place.cell), place.fraction, 0),
                Gradient(hash(place.cell + 1), place.fraction - 1, 0));
}
