#include "Modules/AI/Builder/SourceGeometry.h"

#include "Modules/AI/Builder/NavMeshBuildState.h"
#include "Runtime/Graphics/Mesh/TriangleLists.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr int32_t kRingCount = 10, kRingSize = 20;

void AddMesh(const SharedMeshData& mesh, dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles)
{
    const uint32_t vertexCount = mesh.vertices.GetVertexCount();
    vertices.resize(vertexCount);
    mesh.ExtractChannelToArray(kChannelPosition, kVertexFloat, 3, vertices.data());
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    for (uint32_t i = 0; i < mesh.subMeshes.size(); ++i)
        ExtractSubMeshTriangles(indices, i, mesh, true);
    triangles.reserve(indices.size());
    for (size_t i = 0; i + 2 < indices.size(); i += 3)
        if (std::max({indices[i], indices[i + 1], indices[i + 2]}) < vertexCount)
            for (size_t corner = i; corner < i + 3; ++corner)
                triangles.push_back(indices[corner]);
}

void AddBox(const Vector3f& size, dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles)
{
    static constexpr int32_t kTriangles[] = {0, 1, 2, 3, 2, 1, 4, 0, 6, 6, 0, 2, 5, 1, 4, 4, 1, 0,
                                             7, 3, 1, 7, 1, 5, 5, 4, 7, 7, 4, 6, 7, 2, 3, 7, 6, 2};
    for (int corner = 0; corner < 8; ++corner)
        vertices.push_back({(corner & 1 ? -0.5F : 0.5F) * std::abs(size.x),
                            (corner & 2 ? -0.5F : 0.5F) * std::abs(size.y),
                            (corner & 4 ? -0.5F : 0.5F) * std::abs(size.z)});
    triangles.assign(std::begin(kTriangles), std::end(kTriangles));
}

/// Rings around the y axis, from above.
template <class GetRing>
void AddRings(const GetRing& getRing, dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles)
{
    for (int32_t i = 0; i < kRingCount; ++i)
    {
        float radius, height;
        getRing(i, radius, height);
        for (int32_t j = 0; j < kRingSize; ++j)
        {
            const float azimuth = float(j - 1) * 2 * kPi / kRingSize;
            vertices.push_back({std::cos(azimuth) * radius, height, std::sin(azimuth) * radius});
        }
    }
    for (int32_t i = 0; i + 1 < kRingCount; ++i)
        for (int32_t j = 0; j < kRingSize; ++j)
        {
            const int32_t next = (j + 1) % kRingSize, upper = kRingSize * i, lower = upper + kRingSize;
            for (const int32_t index : {upper + j, upper + next, lower + next, upper + j, lower + next, lower + j})
                triangles.push_back(index);
        }
}

void AddSphere(const Vector3f& size, dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles)
{
    const float radius = std::max({std::abs(size.x), std::abs(size.y), std::abs(size.z)}) / 2;
    AddRings(
        [&](int32_t ring, float& ringRadius, float& height)
        {
            const float angle = float(ring) * kPi / (kRingCount - 1);
            ringRadius = std::sin(angle) * radius;
            height = std::cos(angle) * radius;
        },
        vertices, triangles);
}

void AddCapsule(const Vector3f& size, dynamic_array<Vector3f>& vertices, dynamic_array<int32_t>& triangles)
{
    const float radius = std::max(std::abs(size.x), std::abs(size.z)) / 2;
    const float halfCylinder = std::max(0.0F, std::abs(size.y) / 2 - radius);
    AddRings(
        [&](int32_t ring, float& ringRadius, float& height)
        {
            const bool isUpper = ring < kRingCount / 2;
            const float angle = float(isUpper ? ring : ring - 1) * kPi / (kRingCount - 2);
            ringRadius = std::sin(angle) * radius;
            height = std::cos(angle) * radius + (isUpper ? halfCylinder : -halfCylinder);
        },
        vertices, triangles);
}
} // namespace

bool MeshTriangles(const BuildSourceRecord& source, dynamic_array<Vector3f>& vertices,
                   dynamic_array<int32_t>& triangles)
{
    vertices.clear();
    triangles.clear();
    if (source.HasMesh())
        AddMesh(*source.m_Geometry, vertices, triangles);
    else if (source.m_Shape == kSourceShapeBox)
        AddBox(source.m_Size, vertices, triangles);
    else if (source.m_Shape == kSourceShapeSphere)
        AddSphere(source.m_Size, vertices, triangles);
    else if (source.m_Shape == kSourceShapeCapsule)
        AddCapsule(source.m_Size, vertices, triangles);
    if (vertices.empty() || triangles.empty())
        return false;

    TransformPoints3x4(source.m_Transform, vertices.data(), vertices.data(), vertices.size());
    if (source.m_Transform.GetDeterminant() < 0) // mirrored
        for (size_t i = 0; i < triangles.size(); i += 3)
            std::swap(triangles[i], triangles[i + 1]);
    return true;
}
