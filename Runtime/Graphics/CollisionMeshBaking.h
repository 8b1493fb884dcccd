#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

class BackgroundJobQueue;
class Mesh;

/// Makes the collision meshes of a large mesh that was read, which takes longer than all else about it. The loading
/// thread goes on meanwhile. Whoever comes first does it: a background job, or a thread that wants to have the mesh.
///
///     m_Baking = CollisionMeshBaking::Begin(*this, m_MeshUsageFlags); // the mesh stays as it is,
///     ...
///     m_Baking->Finish();                                             // until here
///
/// Any number of threads may finish it.
class CollisionMeshBaking
{
public:
    /// Returns null when it has nothing to do, or has done it already.
    static std::shared_ptr<CollisionMeshBaking> Begin(Mesh& mesh, uint32_t usageFlags);

    CollisionMeshBaking(Mesh& mesh, uint32_t usageFlags) : m_Mesh(mesh), m_UsageFlags(usageFlags) {}
    /// Returns false when another thread is still at work, unless it may wait for that one.
    bool Finish(bool mayWait = true);

private:
    enum State : uint32_t
    {
        kWaiting,
        kBaking,
        kDone
    };

    static void Schedule(BackgroundJobQueue& queue, std::shared_ptr<CollisionMeshBaking> baking);

    Mesh& m_Mesh; // may be gone once it is done
    const uint32_t m_UsageFlags;
    std::atomic<uint32_t> m_State{kWaiting};
};
