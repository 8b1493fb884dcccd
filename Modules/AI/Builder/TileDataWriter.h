#pragma once

#include "Modules/AI/NavMesh/NavMeshTileFormat.h"
#include "Runtime/Core/DynamicArray.h"

struct rcPolyMesh;
struct rcPolyMeshDetail;

/// The number of a voxel's area: 0 is none, 63 is ground that nobody may walk on, which wins over any other, and
/// between them are all others, each without and with links. Recast has 6 bits for it.
constexpr uint8_t kAreaCodeNotWalkable = 63;
constexpr uint8_t EncodeArea(uint8_t area, bool generateLinks)
{
    return area == kNotWalkableArea ? kAreaCodeNotWalkable : 1 + 2 * (area > 1 ? area - 1 : 0) + generateLinks;
}
constexpr uint8_t DecodeArea(uint8_t code)
{
    const uint8_t place = (code - 1) >> 1;
    return place > 0 ? place + 1 : 0;
}
constexpr bool GeneratesLinks(uint8_t code)
{
    return (code - 1) & 1;
}

/// Makes the bytes of a tile: see NavMeshTileFormat.h. The meshes' areas are codes. Returns false when there is
/// nothing, or too much.
bool CreateTileData(dynamic_array<uint8_t>& data, const rcPolyMesh& mesh, const rcPolyMeshDetail& detail,
                    int32_t agentTypeID, int32_t tileX, int32_t tileZ);
/// Makes the bytes of a tile without ground.
void CreateEmptyTileData(dynamic_array<uint8_t>& data, int32_t agentTypeID, int32_t tileX, int32_t tileZ);
