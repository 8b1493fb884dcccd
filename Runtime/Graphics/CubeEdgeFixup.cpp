#include "Runtime/Graphics/CubeEdgeFixup.h"

#include "Runtime/Graphics/CubeFaces.h"

#include <algorithm>
#include <cstddef>

namespace
{
enum Side : uint8_t
{
    kLeft,
    kRight,
    kTop, ///< the first row
    kBottom
};
struct FaceSide
{
    uint8_t face;
    Side side;
};

constexpr FaceSide kNeighbours[kCubeFaceCount][4] = {
    {{4, kRight}, {5, kLeft}, {2, kRight}, {3, kRight}}, {{5, kRight}, {4, kLeft}, {2, kLeft}, {3, kLeft}},
    {{1, kTop}, {0, kTop}, {5, kTop}, {4, kTop}},        {{1, kBottom}, {0, kBottom}, {4, kBottom}, {5, kBottom}},
    {{1, kRight}, {0, kLeft}, {2, kBottom}, {3, kTop}},  {{0, kRight}, {1, kLeft}, {2, kTop}, {3, kBottom}}};
constexpr FaceSide kEdges[] = {{0, kLeft}, {0, kRight},  {0, kTop}, {0, kBottom}, {1, kLeft}, {1, kRight},
                               {1, kTop},  {1, kBottom}, {4, kTop}, {4, kBottom}, {5, kTop},  {5, kBottom}};
/// The cube's corner at each corner of a face: first row left and right, last row left and right.
constexpr int kCorners[kCubeFaceCount][4] = {{7, 6, 5, 4}, {2, 3, 0, 1}, {2, 6, 3, 7},
                                             {1, 5, 0, 4}, {3, 7, 1, 5}, {6, 2, 4, 0}};

/// A way along a side of a face, in pixels.
struct Walk
{
    ColorRGBAf* start;
    ptrdiff_t along;
    ptrdiff_t inward;

    Walk(ColorRGBAf* face, int size, Side side, bool isReversed)
    {
        const ptrdiff_t last = size - 1;
        const ptrdiff_t starts[] = {0, last, 0, last * size};
        const ptrdiff_t inwards[] = {1, -1, size, -size};
        along = side == kLeft || side == kRight ? size : 1;
        inward = inwards[side];
        start = face + starts[side] + (isReversed ? along * last : 0);
        along = isReversed ? -along : along;
    }
};

/// The colour that a pixel near an edge loses there. When pulled, it loses as much as the edge does; otherwise it
/// becomes like the edge.
ColorRGBAf GetCorrection(const ColorRGBAf& pixel, const ColorRGBAf& edge, const ColorRGBAf& average,
                         CubeEdgeFixupMode mode)
{
    return mode == kCubeEdgeFixupPullLinear || mode == kCubeEdgeFixupPullSmooth ? edge - average : pixel - average;
}

void FixupEdge(const Walk& a, const Walk& b, int size, CubeEdgeFixupMode mode, int width)
{
    const bool isSmooth = mode == kCubeEdgeFixupPullSmooth || mode == kCubeEdgeFixupAverageSmooth;
    for (int i = 1; i < size - 1; ++i) // the corners are done
    {
        ColorRGBAf* ends[] = {a.start + i * a.along, b.start + i * b.along};
        const ColorRGBAf old[] = {*ends[0], *ends[1]};
        const ColorRGBAf average = (old[0] + old[1]) * 0.5F;
        *ends[0] = *ends[1] = average;
        for (int depth = 1; depth < width; ++depth)
        {
            const float t = float(width - depth) / width;
            const float weight = isSmooth ? t * t * (3 - 2 * t) : t;
            for (int face = 0; face < 2; ++face)
            {
                ColorRGBAf& pixel = ends[face][depth * (face == 0 ? a : b).inward];
                pixel = pixel - GetCorrection(pixel, old[face], average, mode) * weight;
            }
        }
    }
}

void FixupCorners(ColorRGBAf* const (&faces)[kCubeFaceCount], int size)
{
    ColorRGBAf sums[8] = {};
    const int last = size - 1;
    const int places[] = {0, last, last * size, last * size + last};
    for (int face = 0; face < kCubeFaceCount; ++face)
        for (int corner = 0; corner < 4; ++corner)
            sums[kCorners[face][corner]] = sums[kCorners[face][corner]] + faces[face][places[corner]];
    for (int face = 0; face < kCubeFaceCount; ++face)
        for (int corner = 0; corner < 4; ++corner)
            faces[face][places[corner]] = sums[kCorners[face][corner]] * (1 / 3.0F);
}
} // namespace

void FixupCubeEdges(ColorRGBAf* const (&faces)[kCubeFaceCount], int size, CubeEdgeFixupMode mode, uint32_t width)
{
    if (mode == kCubeEdgeFixupNone || width == 0 || size < 1)
        return;
    if (size == 1)
    {
        ColorRGBAf sum(0, 0, 0, 0);
        for (const ColorRGBAf* face : faces)
            sum = sum + *face;
        for (ColorRGBAf* face : faces)
            *face = sum * (1 / static_cast<float>(kCubeFaceCount));
        return;
    }
    FixupCorners(faces, size);
    for (const FaceSide& edge : kEdges)
    {
        const FaceSide other = kNeighbours[edge.face][edge.side];
        // Sides begin at the left or top. Where a left one meets a bottom one, for example, they run against each
        // other.
        const bool isReversed = edge.side == other.side || edge.side + other.side == 3;
        FixupEdge(Walk(faces[edge.face], size, edge.side, false), Walk(faces[other.face], size, other.side, isReversed),
                  size, mode, int(std::min(width, uint32_t(size / 2))));
    }
}
