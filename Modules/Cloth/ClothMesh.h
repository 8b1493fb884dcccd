#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

class Mesh;

/// A mesh as cloth sees it: one particle for each place where vertices lie, and the triangles between them.
struct ClothMesh
{
    /// False when there is nothing to be had from the mesh.
    bool Extract(const Mesh& mesh);
    /// From the positions.
    void CalculateNormals();

    dynamic_array<uint32_t> particles{kMemPhysics}; ///< that of each vertex of the mesh
    dynamic_array<uint32_t> triangles{kMemPhysics}; ///< three particles each, all different
    // Of the particles
    dynamic_array<Vector3f> positions{kMemPhysics};
    dynamic_array<Vector3f> normals{kMemPhysics};
};
