#pragma once

#include "Modules/AI/NavMesh/NavMeshCarveShape.h"
#include "Runtime/Math/Quaternionf.h"

enum CarveResult : uint32_t
{
    kCarveResultCarved = 0,  ///< without data nothing is left of the tile
    kCarveResultRestore = 1, ///< nothing carves it: it is as it was baked
    kCarveResultInvalid = 2  ///< that is no tile
};

/// Makes a new tile, without the ground that lies in the shapes. They are in the world, in which the tile's surface has
/// its place. The data are of kMemAI. Any thread.
CarveResult CarveNavMeshTile(uint8_t*& data, uint32_t& dataSize, const uint8_t* tileData,
                             const dynamic_array<NavMeshCarveShape>& shapes, const Vector3f& surfacePosition,
                             const Quaternionf& surfaceRotation, float agentHeight, float agentRadius,
                             float weldTolerance);
