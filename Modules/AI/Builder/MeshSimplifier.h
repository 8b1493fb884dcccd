#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

/// Removes everything from a surface that doesn't face up, and makes fewer triangles of flat parts.
void SimplifyWalkableSurface(dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles);
