#include "Modules/Physics/Cooking/CollisionGeometry.h"

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"

#include <algorithm>
#include <bit>

bool CollisionGeometry::Extract(const Mesh& mesh)
{
    if (mesh.GetVertexCount() == 0)
        return false;
    if (!mesh.GetSharedMeshData().vertices.GetData())
    {
        LogErrorObject(mesh.GetInstanceID(),
                       "CollisionMeshData couldn't be created because the mesh has been marked as non-accessible. Mesh "
                       "asset path \"\" Mesh name \"%s\"",
                       mesh.GetName());
        return false;
    }
    vertices.resize_uninitialized(mesh.GetVertexCount());
    mesh.ExtractVertexArray(vertices.data());
    mesh.CollectTriangles(indices); // scripts may have set indices of vertices that don't exist
    WeldVertices();
    return true;
}

namespace
{
uint32_t HashBits(const Vector3f& v)
{
    const uint64_t x = std::bit_cast<uint32_t>(v.x), y = std::bit_cast<uint32_t>(v.y), z = std::bit_cast<uint32_t>(v.z);
    const uint64_t mixed = (x * 0x9E3779B97F4A7C15 ^ y) * 0xC2B2AE3D27D4EB4F ^ z;
    return uint32_t(mixed * 0x9E3779B97F4A7C15 >> 32);
}

bool HasSameBits(const Vector3f& a, const Vector3f& b)
{
    return __builtin_memcmp(&a, &b, sizeof(a)) == 0;
}
} // namespace

/// Of several vertices in one place the first stays. Vertices that are infinite or NaN go, with their triangles.
void CollisionGeometry::WeldVertices()
{
    const size_t count = vertices.size();
    const size_t tableSize = std::bit_ceil(count * 2);
    dynamic_array<uint32_t> table(tableSize, kDropped, kMemTempAlloc); // indices of kept vertices, by their hashes
    weldedTo.clear();
    weldedTo.resize(count, kDropped);
    uint32_t keptCount = 0;
    for (size_t i = 0; i < count; ++i)
    {
        if (!IsFinite(vertices[i]))
            continue;
        size_t slot = HashBits(vertices[i]) & (tableSize - 1);
        while (table[slot] != kDropped && !HasSameBits(vertices[table[slot]], vertices[i]))
            slot = (slot + 1) & (tableSize - 1);
        if (table[slot] == kDropped)
        {
            table[slot] = keptCount;
            vertices[keptCount++] = vertices[i];
        }
        weldedTo[i] = table[slot];
    }
    vertices.resize_uninitialized(keptCount);

    size_t indexCount = 0;
    for (size_t i = 0; i < indices.size(); i += 3)
    {
        const uint32_t corners[] = {weldedTo[indices[i]], weldedTo[indices[i + 1]], weldedTo[indices[i + 2]]};
        if (!contains(corners, kDropped))
            indexCount = size_t(std::copy_n(corners, 3, indices.begin() + indexCount) - indices.begin());
    }
    indices.resize_uninitialized(indexCount);
}
