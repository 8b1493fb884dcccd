#include "Modules/AI/Carving/CarveNavMeshTile.h"

// Provisional: nothing is cut out yet.
CarveResult CarveNavMeshTile(uint8_t*& data, uint32_t& dataSize, const uint8_t* tileData,
                             const dynamic_array<NavMeshCarveShape>& shapes, const Vector3f& surfacePosition,
                             const Quaternionf& surfaceRotation, float agentHeight, float agentRadius,
                             float weldTolerance)
{
    data = nullptr;
    dataSize = 0;
    return kCarveResultRestore;
}
