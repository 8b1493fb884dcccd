#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

struct BuildSourceRecord;

/// Makes the surface of a source, in the space of the data. Returns false when it has none.
bool MeshTriangles(const BuildSourceRecord& source, dynamic_array<Vector3f>& vertices,
                   dynamic_array<int32_t>& triangles);
