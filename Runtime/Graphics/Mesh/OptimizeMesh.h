#pragma once

#include <cstdint>

class Mesh;

// Other orders in which a mesh draws the same, but faster. Main thread.

/// Both of the following.
void OptimizeMesh(Mesh& mesh);
/// Triangles and quads that share corners follow each other: the graphics device still has these.
void OptimizeIndexBuffers(Mesh& mesh);
/// Vertices follow each other as they are used. Those that nobody uses go.
void OptimizeReorderVertexBuffer(Mesh& mesh);

/// Puts polygons of `corners` corners each into such an order. The indices are below `vertexCount`.
void ReorderForVertexCache(const uint32_t* indices, uint32_t polygonCount, uint32_t corners, uint32_t vertexCount,
                           uint32_t* out);
