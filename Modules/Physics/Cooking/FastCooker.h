#pragma once

#include <cstdint>

class Vector3f;
namespace physx
{
class PxCooking;
class PxTriangleMesh;
} // namespace physx

/// Makes sets of triangles for surfaces that change while the game runs: quickly, not for the quickest collisions. From
/// one thread at a time; the meshes belong to the caller.
class FastCooker
{
public:
    FastCooker();
    FastCooker(const FastCooker&) = delete;
    ~FastCooker();

    /// Makes a mesh, with three indices for each triangle. Returns null when nothing can be made of them.
    physx::PxTriangleMesh* Cook(const Vector3f* vertices, uint32_t vertexCount, const uint16_t* indices,
                                uint32_t indexCount) const;
    physx::PxTriangleMesh* Cook(const Vector3f* vertices, uint32_t vertexCount, const uint32_t* indices,
                                uint32_t indexCount) const;

private:
    physx::PxCooking* m_Cooking;
};
