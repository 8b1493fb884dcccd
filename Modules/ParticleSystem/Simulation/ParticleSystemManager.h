#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/XorshiftRandom.h"
#include "Runtime/Threads/Mutex.h"

#include <span>

class ParticleSystem;

/// The memory that is kept ready for the geometry of particles.
struct ParticleGeometryMemory
{
    int32_t vertexBufferSize = 32768; ///< in bytes. It grows with what is drawn.
    int32_t indexBufferSize = 8192;
    int32_t mostVertexBuffers = 6;
    int32_t mostIndexBuffers = 6;
};

/// All particle systems that have something to do. Once a frame each of them gets a job, which runs while the frame
/// goes on. Main thread only.
class ParticleSystemManager
{
public:
    static ParticleSystemManager& Get();

    ParticleSystemManager();

    uint32_t DrawSeed() { return m_SeedRandom.Next(); }

    // --- A frame ---

    void BeginUpdateAll();
    /// Ends all jobs, and takes out systems that have ended.
    void EndUpdateAll();
    /// Updates these systems, and their sub-emitters. Without a time, it takes the frame's.
    void UpdateAll(std::span<ParticleSystem* const> systems, const float* deltaTime = nullptr);
    /// Ends all jobs.
    void SyncAll();
    /// Moves particles that lie in the space of another object to where that is by now. Called before rendering: the
    /// object may have moved since the update, or while the system rests.
    void FollowOthers();
    uint32_t GetFrameNumber() const { return m_FrameNumber; }

    // --- Who is updated ---

    void Add(ParticleSystem& system);
    /// Removes a system from the active ones. If it has not ended, it is watched for its stop action.
    void Remove(ParticleSystem& system);
    /// Forgets a system that has no stop action to wait for. It was switched off or destroyed, or has ended otherwise.
    void Forget(ParticleSystem& system);
    std::span<ParticleSystem* const> GetActiveSystems() const { return m_ActiveSystems; }

    ParticleGeometryMemory& GetGeometryMemory() { return m_GeometryMemory; }

    // --- Who still reads particles for the last frame's picture ---

    void SetPendingRenderFence(uint32_t fence) { m_PendingRenderFence = fence; }
    void AddGeometryFence(const JobFence& fence); ///< any thread
    void WaitForPreviousRendering();

private:
    class UpdateScheduler;

    bool RemoveFromActive(ParticleSystem& system);
    /// Marks the sub-emitters below the system, which have no updates of their own.
    void MarkSubEmitters(ParticleSystem& system);
    void RefreshTransforms();
    void AddFollower(ParticleSystem& system);
    void DistributeCollisionBudget();
    void UpdateWatchedSystems();

    dynamic_array<ParticleSystem*> m_ActiveSystems{kMemParticles};
    dynamic_array<ParticleSystem*> m_WatchedSystems{kMemParticles}; ///< have left, but their stop action is due
    dynamic_array<ParticleSystem*> m_Followers{kMemParticles};      ///< see FollowOthers
    uint32_t m_MarkNumber = 0;
    uint32_t m_FrameNumber = 1;
    XorshiftRandom m_SeedRandom;
    ParticleGeometryMemory m_GeometryMemory;
    uint32_t m_PendingRenderFence = 0;
    Mutex m_GeometryFenceMutex;
    dynamic_array<JobFence> m_GeometryFences{kMemParticles};
};
