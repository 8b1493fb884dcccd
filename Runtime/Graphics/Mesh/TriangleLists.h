#pragma once

#include "Runtime/Graphics/SharedMeshData.h"

#include <utility>

// These turn strips and quads into triangles.

/// Visits the triangles of a strip, except for those that repeat an index. Every second one is turned around, so that
/// all face the same way.
template <class Index, class Function>
void ForEachStripTriangle(const Index* strip, size_t count, Function function)
{
    for (size_t i = 0; i + 2 < count; ++i)
    {
        const Index a = strip[i + (i & 1)], b = strip[i + 1 - (i & 1)], c = strip[i + 2];
        if (a != b && b != c && a != c)
            function(a, b, c);
    }
}

/// Lets the triangles face the other way. Their order stays, so that the last ones still lie on top.
inline void TurnTrianglesOver(dynamic_array<uint32_t>& corners)
{
    for (size_t i = 0; i + 2 < corners.size(); i += 3)
        std::swap(corners[i], corners[i + 2]);
}

uint32_t CountStripTriangles(const MeshIndices& strip);

enum SubMeshTrianglesResult
{
    kSubMeshOutOfRange = 1,
    kSubMeshHasNoTriangles = 4, ///< lines or points
    kSubMeshTrianglesDone = 8
};
/// Adds the corners of all triangles.
SubMeshTrianglesResult ExtractSubMeshTriangles(dynamic_array<uint32_t>& triangles, uint32_t subMesh,
                                               const SharedMeshData& data, bool applyBaseVertex);

/// Whether the device needs triangles instead. Some devices have no quads, and none makes patches of strips.
inline bool NeedsTriangleList(const SubMesh& subMesh)
{
    return subMesh.topology == kPrimitiveQuads || subMesh.topology == kPrimitiveTriangleStrip;
}
/// Appends the triangles of strips and quads to a copy of the geometry's indices. The sub-meshes note where theirs are.
void AppendTriangleLists(SharedMeshData& data, dynamic_array<uint8_t>& indices);
