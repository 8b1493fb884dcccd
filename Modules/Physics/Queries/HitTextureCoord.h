#pragma once

#include "Runtime/Math/Vector2f.h"

#include <cstdint>

/// Computes the texture coordinates of channel 0 or 1 at which a ray has hit a mesh collider. `uv` and `triangle` are
/// those of the hit. They are zero for other colliders and, with an error in the log, when the mesh has no such
/// coordinates.
Vector2f CalculateRaycastHitTexCoord(int32_t colliderID, const Vector2f& uv, uint32_t triangle, int32_t channel);
