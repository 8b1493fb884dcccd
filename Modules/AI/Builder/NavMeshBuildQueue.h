#pragma once

#include "Modules/AI/Builder/NavMeshBuildState.h"
#include "Runtime/Player/AsyncOperation.h"

#include <memory>

class JobQueue;

/// An update of a navigation mesh that runs while the game goes on.
class NavMeshBuildOperation final : public AsyncOperation
{
public:
    NavMeshBuildOperation(MemLabelId label, NavMeshData& data, const NavMeshBuildSettings& settings,
                          const AABB& localBounds);

    bool IsDone() const override { return m_Done; }
    float GetProgress() const override;

private:
    friend class NavMeshBuildQueue;

    NavMeshData* m_Data; // null: cancelled
    NavMeshBuildSettings m_Settings;
    AABB m_Bounds;
    std::unique_ptr<NavMeshBuildState> m_State;
    JobFence m_PlanFence;    // a fence of the builder's own queue
    bool m_HasBegun = false; // else it waits until another one has built the same data
    std::atomic<bool> m_Planned{false};
    bool m_Done = false;
};

/// Updates navigation meshes from what there is in the scene:
///
///     queue.UpdateNavMeshData(data, settings, sources, count, bounds);                   // done when it returns
///     AsyncOperation* operation = queue.UpdateNavMeshDataAsync(data, settings, ...);    // done in a later frame
///
/// Where the data are loaded, agents walk on the new ground at once. A mesh is built by one update at a time. Of those
/// that are asked for meanwhile only the last one counts, and is next; the others are then done without having changed
/// anything. Main thread only; a thread of its own plans, and jobs build.
class NavMeshBuildQueue
{
public:
    NavMeshBuildQueue();
    NavMeshBuildQueue(const NavMeshBuildQueue&) = delete;
    ~NavMeshBuildQueue(); ///< drops updates that aren't done

    void UpdateNavMeshData(NavMeshData& data, const NavMeshBuildSettings& settings, const NavMeshBuildSource* sources,
                           size_t count, const AABB& localBounds);
    /// Begins to build the data again. The caller gets a reference of its own.
    NavMeshBuildOperation* UpdateNavMeshDataAsync(NavMeshData& data, const NavMeshBuildSettings& settings,
                                                  const NavMeshBuildSource* sources, size_t count,
                                                  const AABB& localBounds);
    void Cancel(const NavMeshData& data);

    /// Takes over the results of finished builds. Called once a frame.
    void Update();

private:
    void Begin(NavMeshBuildOperation& operation);
    static void Plan(void* operation);
    void CancelOperation(NavMeshBuildOperation& operation);

    std::unique_ptr<JobQueue> m_Jobs;                        // from the first asynchronous update on
    dynamic_array<NavMeshBuildOperation*> m_Pending{kMemAI}; // one reference each
};
