#pragma once

#include "Runtime/Math/ColorRGBAf.h"

/// How the pixels near an edge follow those on it: the further inside they lie, the less.
enum CubeEdgeFixupMode : int32_t
{
    kCubeEdgeFixupNone,
    kCubeEdgeFixupPullLinear, ///< they change by as much as the edge does
    kCubeEdgeFixupPullSmooth,
    kCubeEdgeFixupAverageLinear, ///< they come near the edge's new value
    kCubeEdgeFixupAverageSmooth
};

/// Makes the faces of a cube agree along their edges and at their corners. They have `size` by `size` pixels each, and
/// follow each other as +X, -X, +Y, -Y, +Z, -Z. `width` is that of the band which changes along each edge.
void FixupCubeEdges(ColorRGBAf* const (&faces)[6], int size, CubeEdgeFixupMode mode, uint32_t width);
