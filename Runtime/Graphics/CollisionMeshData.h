#pragma once

#include <cstdint>

class CollisionMesh;
class Mesh;

/// The collision meshes that everyone shares who collides with a mesh: at most a convex one and one of triangles, made
/// by the physics module when they are first asked for. Without that module there are none.
///
/// Colliders that need other cooking options, or another scale, make their own. So do they when the shared one is
/// dirty, older than the mesh itself:
///
///     if (data.CanShare(m_CookingOptions, m_Convex))
///         shape = data.GetSharedCollisionMesh(mesh, m_CookingOptions, m_Convex);
///
/// Any thread. Several may bake at once; else one call at a time.
class CollisionMeshData
{
public:
    enum UsageFlags : uint32_t
    {
        kNeedsConvexMesh = 0x8,
        kNeedsTriangleMesh = 0x10
    };

    CollisionMeshData() = default;
    CollisionMeshData(const CollisionMeshData&) = delete;
    ~CollisionMeshData() { Cleanup(); }
    void Cleanup();

    /// Call it when vertices or indices have changed.
    void MarkDirty()
    {
        m_Convex.isDirty = m_Convex.mesh;
        m_Triangles.isDirty = m_Triangles.mesh;
    }
    bool IsDirty(bool convex) const { return (convex ? m_Convex : m_Triangles).isDirty; }

    /// Whether the shared collision mesh has these options and is up to date, or is yet to be made.
    bool CanShare(uint32_t options, bool convex) const
    {
        constexpr uint32_t kComparedBits = 0x1F;
        const Slot& slot = convex ? m_Convex : m_Triangles;
        return !slot.mesh || (!slot.isDirty && ((slot.options ^ options) & kComparedBits) == 0);
    }
    /// The options of the latest mesh of either kind.
    uint32_t GetCookingOptions() const { return m_CookingOptions; }

    /// Returns null when it cannot be made, and when there is one that cannot be shared.
    CollisionMesh* GetSharedCollisionMesh(const Mesh& mesh, uint32_t options, bool convex);
    /// Remakes the collision mesh. Returns null when it cannot be made.
    CollisionMesh* BakeCollisionMesh(const Mesh& mesh, bool convex, uint32_t options);
    /// Takes over a collision mesh that was made elsewhere, of the mesh as it is now. Null removes it.
    void SetTriangleMesh(CollisionMesh* mesh);

    // These are called while a mesh is loaded

    /// Notes that the file has collision meshes. They are made again from the mesh, not read: a damaged one would do
    /// harm when something hits it.
    void SetStored(uint32_t options, uint32_t usageFlags);
    uint32_t GetStoredUsageFlags() const { return m_StoredUsageFlags; }
    /// Whether BakeFromUsageFlags has anything to do.
    bool IsAnyMissing(uint32_t usageFlags) const
    {
        return IsMissing(kNeedsTriangleMesh, usageFlags) || IsMissing(kNeedsConvexMesh, usageFlags);
    }
    /// Makes the collision meshes that the flags ask for, or that were stored, unless they exist.
    void BakeFromUsageFlags(const Mesh& mesh, uint32_t usageFlags);

private:
    struct Slot
    {
        CollisionMesh* mesh = nullptr;
        uint32_t options = 0;
        bool isDirty = false;
    };
    Slot& GetSlot(bool convex) { return convex ? m_Convex : m_Triangles; }
    bool IsMissing(UsageFlags kind, uint32_t usageFlags) const
    {
        const Slot& slot = kind == kNeedsConvexMesh ? m_Convex : m_Triangles;
        return (m_StoredUsageFlags | usageFlags) & kind && !slot.mesh;
    }
    CollisionMesh* Cook(const Mesh& mesh, bool convex, uint32_t options);
    void Release(bool convex);

    Slot m_Convex;
    Slot m_Triangles;
    uint32_t m_CookingOptions = 30;
    uint32_t m_StoredUsageFlags = 0;
};
