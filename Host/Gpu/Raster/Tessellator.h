#pragma once

#include "Host/Gpu/Library.h"

#include <array>
#include <vector>

namespace Host::Gpu
{
/// A patch cut into triangles.
struct TessellatedPatch
{
    /// Parts of the three corners, or two coordinates from 0 to 1.
    std::vector<std::array<float, 4>> points;
    std::vector<std::array<uint32_t, 3>> triangles;
};

/// How often the edges of a patch are divided, and its inside.
struct TessellationFactors
{
    std::array<float, 4> edges;  ///< triangles: opposite each corner. Squares: left, bottom, right, top
    std::array<float, 2> inside; ///< triangles have one; squares: across and up
};

/// Cuts a patch into triangles. There are none when an edge has no parts. Factors are rounded up, so that all parts of
/// an edge are equally long.
TessellatedPatch Tessellate(PatchType type, const TessellationFactors& factors, float largest);
} // namespace Host::Gpu
