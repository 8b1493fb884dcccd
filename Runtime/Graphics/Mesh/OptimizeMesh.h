#pragma once

#include <cstdint>

class Mesh;

// These put a mesh's triangles and vertices into an order that is drawn faster, and looks the same. Main thread only.

/// Does both of the following.
void OptimizeMesh(Mesh& mesh);
/// Lets triangles and quads that share corners follow each other, since the graphics device still has these corners.
void OptimizeIndexBuffers(Mesh& mesh);
/// Lets vertices follow each other as they are used. Removes those that nobody uses.
void OptimizeReorderVertexBuffer(Mesh& mesh);

/// Puts polygons with `corners` corners each into such an order. The indices are below `vertexCount`.
void ReorderForVertexCache(const uint32_t* indices, uint32_t polygonCount, uint32_t corners, uint32_t vertexCount,
                           uint32_t* out);
