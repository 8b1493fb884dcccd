#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

/// Leaves of a surface what faces up, with fewer triangles where it is flat.
void SimplifyWalkableSurface(dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles);
