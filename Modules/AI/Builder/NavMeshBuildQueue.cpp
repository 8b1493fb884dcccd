/*
 * Runs updates of navigation meshes, either within one call or spread over frames. An asynchronous
 * update reads its sources at once, is planned on the queue's thread, and waits in m_Pending until
 * Update finds its jobs done and puts the tiles into the data. For each data at most one update
 * has begun and at most one waits behind it. A cancelled operation loses its m_Data but stays in
 * m_Pending, so that Update can still complete it.
 */
#include "Modules/AI/Builder/NavMeshBuildQueue.h"

#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Threads/Thread.h"

#include <algorithm>

static const BootConfigParameter<uint64_t> s_TempAllocatorSize("memorysetup-temp-allocator-size-nav-mesh-worker",
                                                               65536);

// --- The operation ---

NavMeshBuildOperation::NavMeshBuildOperation(MemLabelId label, NavMeshData& data, const NavMeshBuildSettings& settings,
                                             const AABB& localBounds)
    : AsyncOperation(label)
    , m_Data(&data)
    , m_Settings(settings)
    , m_Bounds(localBounds)
    , m_State(std::make_unique<NavMeshBuildState>(data))
{
}

float NavMeshBuildOperation::GetProgress() const
{
    return m_Done ? 1 : m_State ? m_State->GetProgress() : 0;
}

// --- The queue ---

NavMeshBuildQueue::NavMeshBuildQueue() = default;

NavMeshBuildQueue::~NavMeshBuildQueue()
{
    // Plans and jobs use the operation through plain pointers, so they must have ended before its
    // reference is given up.
    for (NavMeshBuildOperation* operation : m_Pending)
    {
        CancelOperation(*operation);
        operation->Release();
    }
}

void NavMeshBuildQueue::UpdateNavMeshData(NavMeshData& data, const NavMeshBuildSettings& settings,
                                          const NavMeshBuildSource* sources, size_t count, const AABB& localBounds)
{
    Cancel(data); // plans that are running know the tiles as they are now
    NavMeshBuildSettings validated;
    ValidateNavMeshBuildSettings(validated, nullptr, settings, localBounds);
    NavMeshBuildState state(data);
    state.PrepareSources(sources, count, localBounds);
    state.Plan(validated, localBounds);
    state.Integrate(localBounds);
}

NavMeshBuildOperation* NavMeshBuildQueue::UpdateNavMeshDataAsync(NavMeshData& data,
                                                                 const NavMeshBuildSettings& settings,
                                                                 const NavMeshBuildSource* sources, size_t count,
                                                                 const AABB& localBounds)
{
    if (!m_Jobs)
        m_Jobs = std::make_unique<JobQueue>(1, s_TempAllocatorSize.Get(), "NavMesh Builder", Thread::kNormalPriority);
    // What is being built is finished: else a game that asks again before that, time after time, would get no ground.
    bool isBeingBuilt = false;
    // If A is being built and B waits, a request C cancels B and waits in its place; Update begins
    // C after A. Cancelled operations have no data and match neither case.
    for (NavMeshBuildOperation* other : m_Pending)
        if (other->m_Data == &data && other->m_HasBegun)
            isBeingBuilt = true;
        else if (other->m_Data == &data)
            CancelOperation(*other);
    auto* operation = NewWithLabel<NavMeshBuildOperation>(kMemAI, kMemAI, data, settings, localBounds);
    // Done here even if the operation has to wait, since sources must be read on the main thread
    // and Plan runs on another.
    operation->m_State->PrepareSources(sources, count, localBounds);
    operation->Retain();
    m_Pending.push_back(operation);
    if (!isBeingBuilt)
        Begin(*operation);
    return operation;
}

void NavMeshBuildQueue::Begin(NavMeshBuildOperation& operation)
{
    operation.m_HasBegun = true;
    operation.m_PlanFence = m_Jobs->ScheduleJob(&Plan, &operation);
}

void NavMeshBuildQueue::Plan(void* userData)
{
    auto& operation = *static_cast<NavMeshBuildOperation*>(userData);
    NavMeshBuildSettings validated;
    ValidateNavMeshBuildSettings(validated, nullptr, operation.m_Settings, operation.m_Bounds);
    operation.m_State->Plan(validated, operation.m_Bounds);
    // Set last: Update asks the state whether it is done only after this, when the jobs have been
    // scheduled.
    operation.m_Planned = true;
}

void NavMeshBuildQueue::Cancel(const NavMeshData& data)
{
    for (NavMeshBuildOperation* operation : m_Pending)
        if (operation->m_Data == &data)
            CancelOperation(*operation);
}

/// Cancels an operation. It is done with the next Update.
void NavMeshBuildQueue::CancelOperation(NavMeshBuildOperation& operation)
{
    if (!operation.m_Data)
        return;
    // The flag comes first, so that running work ends early. Then the plan must end before the
    // jobs are waited for, because it is what starts them.
    operation.m_State->Cancel();
    m_Jobs->WaitForJobGroup(operation.m_PlanFence);
    operation.m_State->WaitForJobs();
    operation.m_Data = nullptr;
}

void NavMeshBuildQueue::Update()
{
    // Collected beforehand, because completion callbacks may add operations to m_Pending or cancel
    // some.
    dynamic_array<NavMeshBuildOperation*> finished(kMemTempAlloc);
    for (NavMeshBuildOperation* operation : m_Pending)
        if (!operation->m_Data || (operation->m_Planned && operation->m_State->IsDone()))
            finished.push_back(operation);
    for (NavMeshBuildOperation* operation : finished)
    {
        // Must happen before the search below, which would otherwise find this same operation.
        erase(m_Pending, operation);
        if (operation->m_Data) // the callback of another one may have cancelled this one
        {
            operation->m_State->Integrate(operation->m_Bounds);
            const auto next =
                std::find_if(m_Pending.begin(), m_Pending.end(),
                             [=](const NavMeshBuildOperation* other) { return other->m_Data == operation->m_Data; });
            if (next != m_Pending.end())
                Begin(**next);
        }
        // The state goes and m_Done is set before the callback, which thus sees a finished
        // operation. Release comes last, as it may delete it.
        operation->m_State.reset();
        operation->m_Done = true;
        operation->InvokeCompletionEvent();
        operation->Release();
    }
}

// --- The end of a build ---

void NavMeshBuildState::Integrate(const AABB& localBounds)
{
    WaitForJobs();
    // Nothing has changed, so the data keep their bounds and settings too.
    if (m_RemovedTiles.empty() && m_Results.empty())
        return;
    NavMeshManager& manager = GetNavMeshManager();
    manager.ApplyCarveResults(); // carving jobs know the tiles by their numbers

    m_Data.m_HeightMeshes = std::move(m_HeightMeshes);
    if (!m_Settings.buildHeightMesh)
        m_Heightmaps.clear();
    m_Data.m_Heightmaps = std::move(m_Heightmaps);
    std::swap(m_Data.m_OffMeshLinks, m_OffMeshLinks); // the old ones

    dynamic_array<int32_t> surfaceIds(kMemTempAlloc), newIndices(kMemTempAlloc);
    manager.GetInstanceIdsOfData(m_Data, surfaceIds);
    // The numbers refer to the data's present tiles, so surfaces drop them before UpdateTiles
    // changes the list.
    for (const int32_t surfaceId : surfaceIds)
        manager.RemoveTiles(surfaceId, m_RemovedTiles);
    dynamic_array<NavMeshTileData> newTiles(kMemTempAlloc);
    for (TileResult& result : m_Results)
        if (!result.m_IsKept)
            newTiles.push_back({std::move(result.m_Data), result.m_Hash});
    m_Data.UpdateTiles(m_RemovedTiles, newTiles, newIndices);

    AABB& sourceBounds = m_Data.m_SourceBounds;
    // After a partial build the bounds grow: 0 to 10 and a build of 8 to 20 make 0 to 20. Without
    // any tiles the old bounds mean nothing, and the new ones replace them.
    if (m_KeepsOthers && !m_Data.m_NavMeshTiles.empty())
    {
        MinMaxAABB bounds(sourceBounds);
        bounds.Encapsulate(MinMaxAABB(localBounds));
        sourceBounds = bounds.ToAABB();
    }
    else
    {
        sourceBounds = localBounds;
    }
    m_Data.m_NavMeshBuildSettings = m_Settings;
    for (const int32_t surfaceId : surfaceIds)
    {
        // Comes after the data have their new tiles and settings, for each surface that uses them.
        manager.UpdateNavMeshData(surfaceId, m_Settings);
        if (!m_KeepsOthers) // else links outside of the built bounds still lead somewhere, and stay
            manager.UpdateLinks(surfaceId, m_OffMeshLinks);
    }
}
