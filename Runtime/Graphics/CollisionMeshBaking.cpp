/*
 * Bakes the collision meshes at once for small meshes, or else through a background job that
 * competes with the callers of Finish. The job holds its own shared reference, so the object lives
 * until the job has run. An atomic state lets one caller do the work, while the others wait or
 * leave.
 */
#include "Runtime/Graphics/CollisionMeshBaking.h"

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Threads/Mutex.h"

#include <iterator>

std::shared_ptr<CollisionMeshBaking> CollisionMeshBaking::Begin(Mesh& mesh, uint32_t usageFlags)
{
    constexpr uint32_t kFewIndices = 1000;
    CollisionMeshData& data = mesh.GetCollisionMeshData();
    if (!data.IsAnyMissing(usageFlags))
        return nullptr;
    BackgroundJobQueue* queue = GetBackgroundJobQueue();
    if (!queue || mesh.GetTotalIndexCount() <= kFewIndices)
    {
        data.BakeFromUsageFlags(mesh, usageFlags);
        return nullptr;
    }
    auto baking = std::make_shared<CollisionMeshBaking>(mesh, usageFlags);
    Schedule(*queue, baking);
    return baking;
}

/// Only a few jobs run at a time, since each takes megabytes.
void CollisionMeshBaking::Schedule(BackgroundJobQueue& queue, std::shared_ptr<CollisionMeshBaking> baking)
{
    static Mutex s_Mutex;
    static JobFence s_Latest[4];
    static size_t s_Count = 0;
    const auto finish = [](void* userData)
    {
        const std::unique_ptr<std::shared_ptr<CollisionMeshBaking>> job(
            static_cast<std::shared_ptr<CollisionMeshBaking>*>(userData));
        (*job)->Finish();
    };
    auto* job = new std::shared_ptr<CollisionMeshBaking>(std::move(baking));
    const Mutex::AutoLock lock(s_Mutex);
    // The fences are taken in turn, and each job waits for the one four before it. Jobs 0, 4 and 8
    // form one chain, so at most four run together.
    JobFence& latest = s_Latest[s_Count++ % std::size(s_Latest)];
    latest = queue.ScheduleJob(finish, job, latest);
}

bool CollisionMeshBaking::Finish(bool mayWait)
{
    uint32_t state = kWaiting;
    if (m_State.compare_exchange_strong(state, kBaking))
    {
        m_Mesh.GetCollisionMeshData().BakeFromUsageFlags(m_Mesh, m_UsageFlags);
        // The mesh may go once this is visible, so m_Mesh must not be touched afterwards. A job
        // that starts late finds kDone and leaves it alone.
        m_State.store(kDone, std::memory_order_release);
        m_State.notify_all();
    }
    else if (mayWait)
    {
        // Returns at once if the state is kDone already.
        m_State.wait(kBaking, std::memory_order_acquire);
    }
    return m_State.load(std::memory_order_acquire) == kDone;
}
