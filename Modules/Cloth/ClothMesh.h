#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

class Mesh;

/// A mesh as cloth sees it: one particle for each place where vertices lie, and the triangles between them.
struct ClothMesh
{
    /// False when there is nothing to be had from the mesh.
    bool Extract(const Mesh& mesh);
    /// Works out the normals from the positions. Mirrored triangles turn the other way.
    void CalculateNormals(bool areMirrored);
    /// Turns the normal of a particle to the side of the vertex: meshes with two sides have each triangle twice.
    Vector3f TurnToFront(size_t vertex, const Vector3f& normal) const
    {
        return !m_IsAtBack.empty() && m_IsAtBack[vertex] ? -normal : normal;
    }

    dynamic_array<uint32_t> particles{kMemPhysics}; ///< that of each vertex of the mesh
    dynamic_array<uint32_t> triangles{kMemPhysics}; ///< three particles each, all different; those of one side
    // Of the particles
    dynamic_array<Vector3f> positions{kMemPhysics};
    dynamic_array<Vector3f> normals{kMemPhysics};

private:
    void FindBack(const Mesh& mesh);

    dynamic_array<bool> m_IsAtBack{kMemPhysics}; // each vertex; empty: there is one side
};
