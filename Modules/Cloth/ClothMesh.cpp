#include "Modules/Cloth/ClothMesh.h"

#include "Modules/Physics/Cooking/CollisionGeometry.h"

#include <algorithm>

bool ClothMesh::Extract(const Mesh& mesh)
{
    CollisionGeometry geometry;
    if (!geometry.Extract(mesh) || std::find(geometry.weldedTo.begin(), geometry.weldedTo.end(),
                                             CollisionGeometry::kDropped) != geometry.weldedTo.end())
        return false;
    particles = geometry.weldedTo;
    positions = geometry.vertices;
    triangles.clear();
    for (size_t i = 0; i < geometry.indices.size(); i += 3)
    {
        const uint32_t* corners = &geometry.indices[i];
        if (corners[0] != corners[1] && corners[1] != corners[2] && corners[2] != corners[0])
            triangles.insert(triangles.end(), corners, corners + 3);
    }
    CalculateNormals();
    return true;
}

void ClothMesh::CalculateNormals()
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
        normal = NormalizeSafe(normal);
}
