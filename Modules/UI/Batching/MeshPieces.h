#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <cstdint>

struct SharedMeshData;

/// A part of a sub-mesh that one draw of a canvas has room for.
struct MeshPiece
{
    static constexpr uint32_t kMostVertices = 65535; ///< that indices of 16 bits reach

    uint32_t firstVertex; ///< counts from the sub-mesh's first one, as `firstIndex`
    uint32_t vertexCount;
    uint32_t firstIndex;
    uint32_t indexCount;
};

/// Adds the pieces of a sub-mesh to the array: nearly always one. Long texts have more. Returns false, and adds none,
/// if it can't be drawn: more vertices than a piece has room for are all connected, or its ranges lead elsewhere.
bool FindMeshPieces(const SharedMeshData& mesh, uint32_t subMesh, dynamic_array<MeshPiece>& pieces);
