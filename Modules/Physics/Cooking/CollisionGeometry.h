#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

class Mesh;

/// The parts of a mesh that cooking needs: its points, each once, and its triangles.
struct CollisionGeometry
{
    /// Reads the mesh. Returns false when it has nothing, or when its data are no longer in memory, which is logged.
    bool Extract(const Mesh& mesh);

    dynamic_array<Vector3f> vertices{kMemTempAlloc};
    dynamic_array<uint32_t> indices{kMemTempAlloc}; ///< three for each triangle

    static constexpr uint32_t kDropped = 0xFFFFFFFF;
    dynamic_array<uint32_t> weldedTo{kMemTempAlloc}; ///< which point each vertex of the mesh has become

private:
    void WeldVertices();
};
