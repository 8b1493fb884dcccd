#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

#include <span>

class CollisionMesh;
class Matrix4x4f;
class Mesh;
namespace physx
{
class PxConvexMesh;
class PxTriangleMesh;
} // namespace physx

// These turn meshes into what PhysX collides with: hulls and sets of triangles. A CollisionMesh is a PxConvexMesh or a
// PxTriangleMesh, and belongs to the caller. Any thread; nothing is kept from one call to the next.

/// Options for cooking. An OR of them is stored with colliders and meshes. The others make no difference here.
enum MeshColliderCookingOptions : uint32_t
{
    kCookForFasterSimulation = 2,
    kEnableMeshCleaning = 4,
    kWeldColocatedVertices = 8, ///< no effect: they are always welded
    kUseFastMidphase = 16,
};

/// Cooks a mesh. The transform's scale goes into the vertices; with a transform type of 0 there is none. Returns null,
/// and logs an error, when nothing can be made of the mesh.
CollisionMesh* CookCollisionMesh(const Mesh& mesh, bool convex, uint32_t options, const Matrix4x4f& transform,
                                 uint32_t transformType);

/// Bakes the mesh to bytes, which are empty when nothing can be made of it.
void BakeCollisionMesh(const Mesh& mesh, bool convex, uint32_t options, dynamic_array<uint8_t>& bytes);

/// Cooks triangles quickly, for surfaces that change while the game runs. Returns null when an index or a vertex leads
/// nowhere.
template <class Index>
CollisionMesh* CookTriangles(std::span<const Vector3f> vertices, std::span<const Index> indices);

physx::PxConvexMesh* GetConvexMesh(CollisionMesh* mesh);
physx::PxTriangleMesh* GetTriangleMesh(CollisionMesh* mesh);
