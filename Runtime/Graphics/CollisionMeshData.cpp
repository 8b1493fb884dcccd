#include "Runtime/Graphics/CollisionMeshData.h"

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"

#include <utility>

/// The slot is empty.
CollisionMesh* CollisionMeshData::Cook(const Mesh& mesh, bool convex, uint32_t options)
{
    PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
    if (!physics)
        return nullptr;
    m_CookingOptions = options;
    return GetSlot(convex).mesh = physics->CookCollisionMesh(mesh, convex, options, Matrix4x4f::identity, 0);
}

void CollisionMeshData::Release(bool convex)
{
    CollisionMesh* mesh = std::exchange(GetSlot(convex), {}).mesh;
    PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
    if (!mesh || !physics)
        return;
    if (convex)
        physics->ReleaseConvexCollisionMesh(mesh);
    else
        physics->ReleaseTriangleCollisionMesh(mesh);
}

void CollisionMeshData::Cleanup()
{
    Release(false);
    Release(true);
}

CollisionMesh* CollisionMeshData::GetSharedCollisionMesh(const Mesh& mesh, uint32_t options, bool convex)
{
    CollisionMesh* existing = GetSlot(convex).mesh;
    if (!existing)
        return Cook(mesh, convex, options);
    return HasMatchingCookingOptions(options) ? existing : nullptr;
}

CollisionMesh* CollisionMeshData::BakeCollisionMesh(const Mesh& mesh, bool convex, uint32_t options)
{
    Release(convex);
    return Cook(mesh, convex, options);
}

void CollisionMeshData::SetStored(uint32_t options, CollisionMesh* convex, CollisionMesh* triangles)
{
    Cleanup();
    m_CookingOptions = options;
    m_Convex.mesh = convex;
    m_Triangles.mesh = triangles;
}

void CollisionMeshData::BakeFromUsageFlags(const Mesh& mesh, uint32_t usageFlags)
{
    constexpr uint32_t kOptions = 30;
    if (usageFlags & kNeedsTriangleMesh && !m_Triangles.mesh)
        Cook(mesh, false, kOptions);
    if (usageFlags & kNeedsConvexMesh && !m_Convex.mesh)
        Cook(mesh, true, kOptions);
}
