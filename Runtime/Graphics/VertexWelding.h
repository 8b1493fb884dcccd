#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

/// Merges vertices that lie in the same place, as collision meshes need them, and lets the triangles' indices follow.
/// The others keep their order. `remap` gets the new index of each old vertex. Returns false when all are different.
bool WeldVerticesPositionsOnly(dynamic_array<Vector3f>& positions, dynamic_array<uint32_t>& indices,
                               dynamic_array<uint32_t>& remap);
