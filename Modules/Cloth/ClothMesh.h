#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

class Mesh;

/// A mesh as cloth sees it: one particle for each place where vertices lie, and the triangles between them.
struct ClothMesh
{
    /// Returns false if no cloth can be made of the mesh.
    bool Extract(const Mesh& mesh);
    /// Computes the normals from the positions. Those of a mirrored mesh point the other way.
    void CalculateNormals(bool areMirrored);
    /// Turns the normal of a particle to the side of the vertex. Meshes with two sides have each triangle twice.
    Vector3f TurnToFront(size_t vertex, const Vector3f& normal) const
    {
        return !m_IsAtBack.empty() && m_IsAtBack[vertex] ? -normal : normal;
    }

    dynamic_array<uint32_t> particles{kMemPhysics}; ///< the particle of each vertex of the mesh
    dynamic_array<uint32_t> triangles{kMemPhysics}; ///< three different particles each. Of two sides, only one is here.
    // There is one of these for each particle.
    dynamic_array<Vector3f> positions{kMemPhysics};
    dynamic_array<Vector3f> normals{kMemPhysics};

private:
    void FindBack(const Mesh& mesh);

    dynamic_array<bool> m_IsAtBack{kMemPhysics}; // for each vertex. Empty: the mesh has one side.
};
