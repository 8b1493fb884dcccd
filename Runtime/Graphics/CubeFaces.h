#pragma once

#include "Runtime/Math/Vector3f.h"

/// The faces, in the order in which cube textures have them.
enum CubeFace : int32_t
{
    kCubeFacePositiveX,
    kCubeFaceNegativeX,
    kCubeFacePositiveY,
    kCubeFaceNegativeY,
    kCubeFacePositiveZ,
    kCubeFaceNegativeZ,
    kCubeFaceCount
};

/// How each face lies around the middle: where its columns and its rows go, and what lies behind its viewer. These are
/// the rows of the view with which the face is drawn.
struct CubeFaceAxes
{
    Vector3f columns;
    Vector3f rows;
    Vector3f back;
};
inline constexpr CubeFaceAxes kCubeFaceAxes[kCubeFaceCount] = {
    {{0, 0, -1}, {0, -1, 0}, {-1, 0, 0}}, {{0, 0, 1}, {0, -1, 0}, {1, 0, 0}},  {{1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
    {{1, 0, 0}, {0, 0, -1}, {0, 1, 0}},   {{1, 0, 0}, {0, -1, 0}, {0, 0, -1}}, {{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}};
