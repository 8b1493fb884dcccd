#pragma once

#include "Runtime/Math/Matrix4x4f.h"

#include <span>

// Bones that are scaled unevenly don't turn normals as they turn the surface. When something is squashed, its normals
// turn upwards.

/// Whether any bone is scaled unevenly.
bool NeedNormalMatrices(std::span<const Matrix4x4f> bones);
/// Gives one matrix for each bone. Those of evenly scaled bones turn as the bones do, so that light doesn't leap when
/// one begins to be squashed.
void GetNormalMatrices(std::span<const Matrix4x4f> bones, Matrix4x4f* normalMatrices);
