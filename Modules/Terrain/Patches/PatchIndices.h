#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <span>

class Heightmap;

/// The edges of a patch, as bits. An edge whose bit is set has all its vertices. Otherwise the patch beyond it is twice
/// as large, and every second vertex is left out so that no crack shows.
enum PatchEdge : uint32_t
{
    kPatchEdgeColumn0 = 1,
    kPatchEdgeColumn16 = 2,
    kPatchEdgeRow16 = 4,
    kPatchEdgeRow0 = 8,
    kAllPatchEdges = 15
};

/// The indices of triangles between the 17 by 17 vertices of any patch. There are 16 such lists, which live as long as
/// the process. The main thread calls this; others may read the lists.
std::span<const uint16_t> GetPatchIndices(uint32_t edges);

/// Makes the indices of a patch of the finest level, with its holes left out. Without any solid cell, the list stays as
/// it is.
void BuildPatchIndicesWithHoles(int32_t x, int32_t y, const Heightmap& heightmap, dynamic_array<uint16_t>& indices);
