/*
 * Keeps up to two shared collision meshes for a mesh, one slot for triangles and one for the
 * convex kind. Cook fills a slot through the physics module and Release empties it; both swap the
 * contents under the mutex but do the slow work outside it. Loading calls SetStored first, then
 * BakeFromUsageFlags, which cooks what is missing.
 */
#include "Runtime/Graphics/CollisionMeshData.h"

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Threads/Mutex.h"

#include <utility>

static Mutex s_SlotMutex; // of all meshes: nobody holds it for long

static void ReleaseCollisionMesh(CollisionMesh* mesh, bool convex)
{
    PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
    if (!mesh || !physics)
        return;
    if (convex)
        physics->ReleaseConvexCollisionMesh(mesh);
    else
        physics->ReleaseTriangleCollisionMesh(mesh);
}

/// The slot is empty, unless another thread makes the same one: then the later stays.
CollisionMesh* CollisionMeshData::Cook(const Mesh& mesh, bool convex, uint32_t options)
{
    PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
    if (!physics)
        return nullptr;
    CollisionMesh* const cooked = physics->CookCollisionMesh(mesh, convex, options, Matrix4x4f::identity, 0);
    CollisionMesh* earlier;
    {
        Mutex::AutoLock lock(s_SlotMutex);
        m_CookingOptions = options;
        // The new slot is not dirty, as isDirty takes its default. A failed cooking stores null,
        // so the slot still counts as missing and the next request tries again.
        earlier = std::exchange(GetSlot(convex), {cooked, options}).mesh;
    }
    ReleaseCollisionMesh(earlier, convex);
    return cooked;
}

void CollisionMeshData::Release(bool convex)
{
    CollisionMesh* mesh;
    {
        Mutex::AutoLock lock(s_SlotMutex);
        mesh = std::exchange(GetSlot(convex), {}).mesh;
    }
    ReleaseCollisionMesh(mesh, convex);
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
    // Only the low five bits of the options count: 30 and 62 differ by 32 and can share, 30 and 28
    // differ by 2 and cannot.
    return CanShare(options, convex) ? existing : nullptr;
}

CollisionMesh* CollisionMeshData::BakeCollisionMesh(const Mesh& mesh, bool convex, uint32_t options)
{
    Release(convex);
    return Cook(mesh, convex, options);
}

void CollisionMeshData::SetTriangleMesh(CollisionMesh* mesh)
{
    Release(false);
    m_Triangles = {mesh, m_CookingOptions};
}

void CollisionMeshData::SetStored(uint32_t options, uint32_t usageFlags)
{
    // Empty slots make IsMissing true for the stored kinds, so that they are cooked anew.
    Cleanup();
    m_CookingOptions = options;
    m_StoredUsageFlags = usageFlags;
}

void CollisionMeshData::BakeFromUsageFlags(const Mesh& mesh, uint32_t usageFlags)
{
    constexpr uint32_t kDefaultOptions = 30;
    // Cook overwrites m_CookingOptions, hence the copy. Say only a convex mesh was stored, with
    // options 14, and the flags ask for triangles too: the triangles are cooked first with 30, and
    // the convex mesh must still get 14.
    const uint32_t storedOptions = m_CookingOptions;
    for (const UsageFlags kind : {kNeedsTriangleMesh, kNeedsConvexMesh})
        if (IsMissing(kind, usageFlags))
            Cook(mesh, kind == kNeedsConvexMesh, m_StoredUsageFlags & kind ? storedOptions : kDefaultOptions);
}
