#pragma once

#include "Modules/AI/NavMesh/NavMeshCarveShape.h"
#include "Runtime/Math/Quaternionf.h"

enum CarveResult : uint32_t
{
    kCarveResultCarved = 0,  ///< the tile has changed; without data, nothing is left of it
    kCarveResultRestore = 1, ///< nothing carves it: it is as it was baked
    kCarveResultInvalid = 2  ///< the data are no tile
};

/// Makes a new tile without the ground that lies in the shapes. The shapes are in the world; the surface's position and
/// rotation say where the tile lies. The data are of kMemAI. Any thread.
CarveResult CarveNavMeshTile(uint8_t*& data, uint32_t& dataSize, const uint8_t* tileData,
                             const dynamic_array<NavMeshCarveShape>& shapes, const Vector3f& surfacePosition,
                             const Quaternionf& surfaceRotation, float agentHeight, float agentRadius,
                             float weldTolerance);
