#pragma once

#include "Runtime/Core/StrideIterator.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

// These make normals and tangents from the triangles around each vertex. There are three indices for a triangle, all
// below the number of vertices.

/// Large triangles count for more. Vertices without triangles get a normal of length 0.
void CalculateVertexNormals(StrideIterator<const Vector3f> positions, const uint32_t* indices, uint32_t vertexCount,
                            size_t triangleCount, StrideIterator<Vector3f> normals);

/// A tangent follows the first texture coordinate, at right angles to the normal. Its fourth component is 1, or -1
/// where the texture is mirrored.
void CalculateVertexTangents(StrideIterator<const Vector3f> positions, StrideIterator<const Vector3f> normals,
                             StrideIterator<const Vector2f> texCoords, const uint32_t* indices, uint32_t vertexCount,
                             size_t triangleCount, StrideIterator<Vector4f> tangents);
