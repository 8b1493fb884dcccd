/*
 * Runs a frame in two parts. AIUpdate applies finished carving, refreshes moved links and then
 * steps the crowd, so agents move on the current mesh. AIUpdatePostScript hands the obstacles to
 * the carving or the crowd and schedules carving, whose results a later ApplyCarveResults takes
 * in. The crowd step copies transform changes into the simulation, advances it and writes the
 * agents back, and waits for the jobs of each stage before the next begins.
 */
#include "Modules/AI/Builder/NavMeshBuildQueue.h"
#include "Modules/AI/Carving/NavMeshCarving.h"
#include "Modules/AI/Components/NavMeshAgent.h"
#include "Modules/AI/Components/NavMeshObstacle.h"
#include "Modules/AI/Components/OffMeshLink.h"
#include "Modules/AI/World/NavMeshWorld.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

#include <algorithm>

// The steps of a frame.

namespace
{
struct NavMeshScriptingClasses
{
    void Find()
    {
        callOnNavMeshPreUpdate = FindScriptingMethodInClass("QuarnEngine.AIModule.dll", "QuarnEngine.AI", "NavMesh",
                                                            "Internal_CallOnNavMeshPreUpdate");
    }

    ScriptingMethodPtr callOnNavMeshPreUpdate;
};

void CallOnNavMeshPreUpdate()
{
    if (const ScriptingMethodPtr method = ScriptingClassTable<NavMeshScriptingClasses>::Get().callOnNavMeshPreUpdate)
        ScriptingInvocation(method).Invoke();
}

// Gives null if the transform's object has no agent, so the callers on the jobs test for it.
NavMeshAgent* GetAgent(const TransformAccess& transform)
{
    return transform.hierarchy->transformPointers[transform.index]->GetGameObject().GetComponent<NavMeshAgent>();
}
} // namespace

void NavMeshManager::AIUpdate()
{
    CallOnNavMeshPreUpdate();
    FindLostSceneData();
    if (m_World)
    {
        // Used without a test, so m_Carving must exist whenever m_World does.
        m_Carving->ApplyCarveResults();
        RefreshOffMeshLinks();
        UpdateCrowd();
    }
    m_BuildOperations->Update();
    if (m_World)
        m_World->navMesh.PurgeCompletedDependencies();
}

void NavMeshManager::AIUpdatePostScript()
{
    // Comes first because it adds and removes the carving obstacles that Prepare and
    // ScheduleCarving then work with.
    SyncObstacles();
    if (m_Carving)
    {
        m_Carving->Prepare();
        m_Carving->ScheduleCarving();
    }
}

/// A link that has moved is a new connection. Agents on it stay on it.
void NavMeshManager::RefreshOffMeshLinks()
{
    // Moving a link changes its connection ref, so agents are remembered by the link's owner ID,
    // which outlasts the change. An owner of 0 means that there is no link to follow.
    dynamic_array<std::pair<NavMeshAgent*, int32_t>> travellers(kMemTempAlloc);
    for (NavMeshAgent* agent : m_Agents)
    {
        int32_t owner = 0;
        m_World->navMesh.GetOffMeshConnectionUserId(agent->GetCurrentOffMeshLinkRef(), owner);
        if (owner != 0)
            travellers.push_back({agent, owner});
    }
    for (OffMeshLink* link : m_OffMeshLinks)
        link->UpdateMovedPositions();
    for (const auto& [agent, owner] : travellers)
    {
        const OffMeshLink* link = PPtr<OffMeshLink>(owner);
        // An agent whose link is gone or has no connection keeps its old ref.
        if (link && link->GetConnection() != 0)
            agent->SetCurrentOffMeshLinkRef(link->GetConnection());
    }
}

// --- Obstacles ---

/// Moves the obstacles. An obstacle that stands still and carves is a hole in the mesh, and agents go around all
/// others.
void NavMeshManager::SyncObstacles()
{
    if (m_Obstacles.empty())
        return;
    NavMeshObstacle::CollectMovedTransforms();
    for (NavMeshObstacleEntry& entry : m_Obstacles)
    {
        NavMeshObstacle& obstacle = *entry.m_Obstacle;
        obstacle.UpdateState();
        const bool isCarving = obstacle.GetCarving() && !obstacle.IsMoving();
        // A handle of -1 means that the obstacle isn't carving, so this is true only when the
        // state has changed. An obstacle with handle 5 that starts to move has isCarving false and
        // is removed, while one that stands still with -1 is added.
        if (m_Carving && isCarving != (entry.m_CarveHandle != -1))
        {
            if (isCarving)
                entry.m_CarveHandle = m_Carving->AddObstacle(obstacle);
            else
                m_Carving->RemoveObstacle(entry.m_CarveHandle);
        }
        if (!m_CrowdManager)
            continue;
        if (isCarving)
        {
            // An obstacle is either a hole or something to steer around, not both. While it carves
            // this runs on each call, with 0 once the handle has been given up.
            m_CrowdManager->RemoveObstacle(std::exchange(entry.m_CrowdHandle, 0));
            continue;
        }
        if (entry.m_CrowdHandle == 0)
            entry.m_CrowdHandle = m_CrowdManager->AddObstacle();
        const NavMeshCarveShape shape = obstacle.GetCarveShape();
        m_CrowdManager->SetObstaclePositionAndVelocity(entry.m_CrowdHandle, shape.m_Center, obstacle.GetVelocity());
        if (shape.m_Shape == kObstacleShapeCapsule)
            m_CrowdManager->SetObstacleCapsule(entry.m_CrowdHandle, shape.m_Extents, shape.m_XAxis, shape.m_YAxis,
                                               shape.m_ZAxis);
        else
            m_CrowdManager->SetObstacleBox(entry.m_CrowdHandle, shape.m_Extents, shape.m_XAxis, shape.m_YAxis,
                                           shape.m_ZAxis);
    }
}

// --- Agents ---

/// Runs on jobs, too, each with its own index.
static void MoveAgents(void*, uint32_t jobIndex, const TransformChangeRecord* changes, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        if (const NavMeshAgent* agent = GetAgent({changes[i].hierarchy, changes[i].index}))
            agent->MoveSimulation({changes[i].hierarchy, changes[i].index}, jobIndex);
}

static void RescaleAgents(void*, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        if (const NavMeshAgent* agent = GetAgent({changes[i].hierarchy, changes[i].index}))
            agent->UpdateCrowdParameters({changes[i].hierarchy, changes[i].index});
}

// Runs on the calling thread with index 0, which a job of UpdateCrowd may also use, so the two
// must not overlap.
void NavMeshManager::SynchronizeAgentSimulation(NavMeshAgent& agent)
{
    agent.MoveSimulation(agent.GetTransform().GetTransformAccess(), 0);
}

void NavMeshManager::UpdateCrowd()
{
    const float deltaTime = GetTimeManager().GetDeltaTime();
    // With no time passed, the transform changes aren't processed either.
    if (deltaTime == 0 || m_Agents.empty())
        return;
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    JobFence fence =
        dispatch.ProcessChanges(NavMeshAgent::GetMoveMask(), &MoveAgents, nullptr, nullptr, CrowdManager::kMaxBatches);
    // Both passes write to the agents' simulation, so the moves have to finish before the
    // rescaling starts, and both before the crowd is updated.
    SyncFence(fence);
    fence = dispatch.ProcessChanges(NavMeshAgent::GetScaleMask(), &RescaleAgents, nullptr, nullptr,
                                    CrowdManager::kMaxBatches);
    SyncFence(fence);
    m_CrowdManager->Update(deltaTime);
    WriteBackAgents(deltaTime);
}

namespace
{
struct AgentToWrite
{
    const NavMeshAgent* agent;
    Transform* transform;
    TransformAccess access;
    bool hasChanged;
};

struct WriteBackData
{
    dynamic_array<AgentToWrite> agents{kMemTempJobAlloc}; // by hierarchy
    uint32_t batchEnds[CrowdManager::kMaxBatches];
    uint32_t batchCount = 0;
    float deltaTime;

    /// Divides the work so that no hierarchy is in two batches.
    void Divide()
    {
        // Aims at one batch for about ten agents. 25 agents in separate hierarchies give 3 batches
        // that end at 8, 16 and 25. Each step shares what remains among the batches still to come,
        // so the last one takes everything left.
        const uint32_t count = agents.size(), wanted = std::min<uint32_t>(count / 10 + 1, CrowdManager::kMaxBatches);
        for (uint32_t end = 0; batchCount < wanted && end < count;)
        {
            end += (count - end) / (wanted - batchCount);
            // Moves the end past agents of the same hierarchy, which needs the list sorted by
            // hierarchy. If agents 7 to 9 share one, an end of 8 becomes 10. Long runs can leave a
            // later batch empty, and WriteBatch then does nothing.
            while (end > 0 && end < count && agents[end].access.hierarchy == agents[end - 1].access.hierarchy)
                ++end;
            batchEnds[batchCount++] = end;
        }
    }
};

void WriteBatch(void* userData, uint32_t batch)
{
    auto& data = *static_cast<WriteBackData*>(userData);
    // A batch begins where the one before ended, so no two jobs write to the same entry or
    // hierarchy.
    for (uint32_t i = batch ? data.batchEnds[batch - 1] : 0; i < data.batchEnds[batch]; ++i)
        data.agents[i].hasChanged =
            data.agents[i].agent->ApplySimulationToTransform(data.agents[i].access, data.deltaTime);
}
} // namespace

void NavMeshManager::WriteBackAgents(float deltaTime)
{
    WriteBackData data;
    data.deltaTime = deltaTime;
    for (const NavMeshAgent* agent : m_Agents)
    {
        Transform* transform = agent->GetGameObject().GetTransform();
        data.agents.push_back({agent, transform, transform->GetTransformAccess(), false});
    }
    // Puts agents of one hierarchy next to each other, as Divide requires, and orders them by
    // index within it.
    std::sort(data.agents.begin(), data.agents.end(),
              [](const AgentToWrite& a, const AgentToWrite& b)
              {
                  return a.access.hierarchy != b.access.hierarchy ? a.access.hierarchy < b.access.hierarchy
                                                                  : a.access.index < b.access.index;
              });
    data.Divide();
    JobFence fence;
    ScheduleJobForEach(fence, &WriteBatch, &data, data.batchCount);
    // The jobs use data on this stack frame, so they must finish before it is read below or goes
    // out of scope.
    SyncFence(fence);
    for (const AgentToWrite& written : data.agents)
        if (written.hasChanged)
            written.transform->PrepareHierarchyForChanges();
    // The agents' own movement was recorded as a change, too. Without clearing it, the next
    // UpdateCrowd would feed it back through MoveAgents as if something else had moved them.
    TransformChangeDispatch::Get().ClearChanges(NavMeshAgent::GetMoveMask());
}
