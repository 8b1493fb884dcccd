#include "Modules/Cloth/ClothMesh.h"

#include "Modules/Physics/Cooking/CollisionGeometry.h"
#include "Runtime/Graphics/Mesh.h"

#include <algorithm>
#include <array>
#include <set>

bool ClothMesh::Extract(const Mesh& mesh)
{
    CollisionGeometry geometry;
    if (!geometry.Extract(mesh) || contains(geometry.weldedTo, CollisionGeometry::kDropped))
        return false;
    particles = geometry.weldedTo;
    positions = geometry.vertices;
    triangles.clear();
    m_IsAtBack.clear();
    std::set<std::array<uint32_t, 3>> known;
    bool hasBack = false;
    for (size_t i = 0; i < geometry.indices.size(); i += 3)
    {
        std::array<uint32_t, 3> corners = {geometry.indices[i], geometry.indices[i + 1], geometry.indices[i + 2]};
        if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0])
            continue;
        std::sort(corners.begin(), corners.end());
        if (known.insert(corners).second)
            triangles.insert(triangles.end(), &geometry.indices[i], &geometry.indices[i] + 3);
        else
            hasBack = true;
    }
    CalculateNormals(false);
    if (hasBack)
        FindBack(mesh);
    return true;
}

/// Finds the back of the mesh, whose normals point the other way.
void ClothMesh::FindBack(const Mesh& mesh)
{
    const VertexData& vertices = mesh.GetSharedMeshData().vertices;
    const ChannelInfo& channel = vertices.GetChannel(kChannelNormal);
    if (channel.format != kVertexFloat || channel.dimension != 3)
        return;
    const auto vertexNormals = vertices.GetChannelData<Vector3f>(kChannelNormal);
    for (size_t vertex = 0; vertex < particles.size(); ++vertex)
        m_IsAtBack.push_back(Dot(vertexNormals[vertex], normals[particles[vertex]]) < 0);
}

void ClothMesh::CalculateNormals(bool areMirrored)
{
    normals.clear();
    normals.resize(positions.size(), Vector3f::kZero);
    for (size_t i = 0; i < triangles.size(); i += 3)
    {
        const uint32_t* corners = &triangles[i];
        const Vector3f &a = positions[corners[0]], &b = positions[corners[1]], &c = positions[corners[2]];
        const Vector3f normal = Cross(b - a, c - a);
        const float length = Magnitude(normal); // NormalizeSafe takes those of small triangles for nothing
        if (length > 0)
            for (int corner = 0; corner < 3; ++corner)
                normals[corners[corner]] += normal / length;
    }
    for (Vector3f& normal : normals)
        normal = NormalizeSafe(areMirrored ? -normal : normal);
}
