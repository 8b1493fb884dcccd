#pragma once

#include "Host/Enlighten/Solver/Color.h"

#include <cstddef>

namespace Enlighten
{
/// The surroundings shine from the cells of a cube: its faces in the order of cube textures, each row by row.
constexpr uint32_t kEnvironmentFaceSize = 4;
constexpr size_t kEnvironmentCellCount = 6UL * kEnvironmentFaceSize * kEnvironmentFaceSize;

struct Environment
{
    /// Averages the faces of a cube into the cells. They have four floats a texel.
    void Set(uint32_t resolution, const float* texels);

    Color cells[kEnvironmentCellCount] = {};
};

/// Finds the texel of a cube that a direction points to. Each face has `faceSize` texels along each edge.
uint32_t FindCubeTexel(const float (&direction)[3], uint32_t faceSize);
} // namespace Enlighten
