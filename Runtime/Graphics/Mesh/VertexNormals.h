#pragma once

#include "Runtime/Core/StrideIterator.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

// Normals and tangents made of the triangles around each vertex. Three indices a triangle, all below the number of
// vertices.

/// Large triangles count for more. Vertices without any get a normal without length.
void CalculateVertexNormals(StrideIterator<const Vector3f> positions, const uint32_t* indices, uint32_t vertexCount,
                            size_t triangleCount, StrideIterator<Vector3f> normals);

/// Along the first texture coordinate, at right angles to the normal. The fourth component is 1, or -1 where the
/// texture is mirrored.
void CalculateVertexTangents(StrideIterator<const Vector3f> positions, StrideIterator<const Vector3f> normals,
                             StrideIterator<const Vector2f> texCoords, const uint32_t* indices, uint32_t vertexCount,
                             size_t triangleCount, StrideIterator<Vector4f> tangents);
