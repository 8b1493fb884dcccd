/*
 * Moves the crowd by one time step. Update lists the active agents and obstacles, repairs paths
 * and asks for new ones, fills the proximity grid, then takes the agents through neighbour search,
 * steering, avoidance and integration, and at last pushes them apart and returns them to the
 * ground. CrowdJobData spreads a step over jobs and waits for them, so a step sees the finished
 * results of the one before. Asking for paths, filling the grid and pushing apart concern more
 * than one agent and run outside of these jobs.
 */
#include "Modules/AI/Crowd/CrowdPaths.h"
#include "Modules/AI/Steering/NeighbourSearch.h"
#include "Modules/AI/World/HeightMeshQuery.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cmath>

/// The data that the jobs of one update share. The active agents are cut into batches, each of which has a query of its
/// own.
struct CrowdJobData
{
    CrowdManager& crowd;
    CrowdUpdateContext context;
    const HeightMeshQuery* heightMeshQuery = nullptr;
    int32_t batchCount = 0;
    int32_t firstAgents[CrowdManager::kMaxBatches + 1] = {}; // in the list of the active ones

    // Dereferences the grid and the navmesh, so Update has to check that there is a navmesh before
    // it gets here.
    CrowdJobData(CrowdManager& crowd, float deltaTime)
        : crowd(crowd)
        , context{crowd.m_Agents,
                  crowd.m_Obstacles,
                  crowd.m_ObstacleAvoidanceParams,
                  *crowd.m_ProximityGrid,
                  *crowd.GetNavMesh(),
                  crowd.m_AvoidancePredictionTime,
                  deltaTime}
        , heightMeshQuery(crowd.m_HeightMeshQuery)
    {
        const int32_t count = crowd.m_ActiveAgents.size(), workers = GetJobQueueWorkerCount();
        constexpr int32_t kMinAgents = 10;
        // With three workers and 200 agents the bounds are 16, `kMaxBatches` and 20, and the least
        // of them counts.
        batchCount =
            workers > 0 ? std::min({4 * workers + 4, CrowdManager::kMaxBatches, DivideUp(count, kMinAgents)}) : 1;
        // Each batch takes an even part of what is left, so the sizes differ by one at most: 25
        // agents in 3 batches start at 0, 8 and 16, and the last batch ends at 25.
        for (int32_t i = 0; i < batchCount; ++i)
            firstAgents[i + 1] = firstAgents[i] + (count - firstAgents[i]) / (batchCount - i);
    }

    /// Runs the function for each active agent, in jobs, and waits for them. Each job has a copy of it, which may
    /// remember something from agent to agent.
    template <class Function>
    void ForEachAgent(const Function& function)
    {
        struct Job
        {
            CrowdJobData& data;
            const Function& function;
        } job{*this, function};
        JobFence fence;
        ScheduleJobForEach(
            fence,
            [](void* userData, uint32_t batch)
            {
                const Job& job = *static_cast<Job*>(userData);
                CrowdManager& crowd = job.data.crowd;
                Function function = job.function;
                for (int32_t i = job.data.firstAgents[batch]; i < job.data.firstAgents[batch + 1]; ++i)
                {
                    const int32_t index = crowd.m_ActiveAgents[i];
                    // An agent is in the list once and each batch has its own query, so no two
                    // jobs write to the same ones.
                    function(crowd.m_Agents[index], crowd.m_AgentFilters[index], crowd.m_WorkerQueries[batch]);
                }
            },
            &job, batchCount);
        // The jobs point to `job` on this stack frame, so they must be done before it goes away.
        SyncFence(fence);
    }
};

/// The mean of all but those that are far larger: a single one of these would have everybody in one square.
static float GetUsualSize(const dynamic_array<float>& sizes)
{
    constexpr double kFarLarger = 8;
    // The first limit lets all finite sizes in. Nine sizes of 1 and one of 100 have a mean of
    // 10.9; as 100 is above 87.2 it drops out, and the second round returns 1. Each new limit
    // shuts out at least the largest size, so the loop ends. Without sizes the result is 0.
    for (double limit = __FLT_MAX__;;)
    {
        double sum = 0, largest = 0;
        int32_t count = 0;
        for (const float size : sizes)
            if (size <= limit)
            {
                sum += size;
                largest = std::max(largest, double(size));
                ++count;
            }
        const double mean = sum / std::max(count, 1);
        if (largest <= kFarLarger * mean)
            return float(mean);
        limit = kFarLarger * mean;
    }
}

static void FillProximityGrid(ProximityGrid& grid, const dynamic_array<CrowdAgent>& agents,
                              const dynamic_array<int32_t>& activeAgents, const dynamic_array<CrowdObstacle>& obstacles,
                              const dynamic_array<int32_t>& activeObstacles, float time)
{
    // function(item, half the size, the way until the end of the prediction)
    const auto forEach = [&](const auto& function)
    {
        for (const int32_t i : activeAgents)
        {
            const CrowdAgent& agent = agents[i];
            const float radius = agent.m_Params.m_Radius;
            function(GetProximityItem(agent, i), Vector3f(radius, 0, radius), agent.m_Velocity * time);
        }
        for (const int32_t i : activeObstacles)
        {
            const CrowdObstacle& obstacle = obstacles[i];
            const Vector3f& extents = obstacle.m_Extents;
            // The radius reaches to the corners: extents of 3 and 4 give 5. With the largest
            // priority there is, no agent ranks above an obstacle.
            const ProximityItem item{.position = obstacle.m_Position,
                                     .radius = std::sqrt(extents.x * extents.x + extents.z * extents.z),
                                     .speed = Magnitude(obstacle.m_Velocity),
                                     .priority = INT32_MAX,
                                     .handle = EncodeCrowdHandle(kCrowdHandleObstacle, i, obstacle.m_Salt)};
            function(item, extents, obstacle.m_Velocity * time);
        }
    };
    dynamic_array<float> widths(kMemTempAlloc), depths(kMemTempAlloc);
    widths.reserve(activeAgents.size() + activeObstacles.size());
    depths.reserve(activeAgents.size() + activeObstacles.size());
    forEach(
        [&](const ProximityItem&, const Vector3f& size, const Vector3f& way)
        {
            // The room it sweeps: a radius of 0.5 and a way of 5 along x need a width of 6 and a
            // depth of 1.
            widths.push_back(2 * size.x + __builtin_fabsf(way.x));
            depths.push_back(2 * size.z + __builtin_fabsf(way.z));
        });
    // The grid has to know the usual size before the first item goes in, so the items are gone
    // through twice.
    grid.Prepare(GetUsualSize(widths), GetUsualSize(depths));
    forEach(
        [&](const ProximityItem& item, const Vector3f& size, const Vector3f& way)
        {
            const Vector3f &from = item.position, to = from + way;
            const Vector3f min = Min(from, to) - size, max = Max(from, to) + size;
            grid.Insert(item, Vector2f(min.x, min.z), Vector2f(max.x, max.z));
        });
    grid.Finish();
}

/// Agents that have run into each other give way, a little at a time.
static void PushApart(dynamic_array<CrowdAgent>& agents, const dynamic_array<int32_t>& activeAgents,
                      const CrowdUpdateContext& context)
{
    constexpr int kCollisionSteps = 4;
    for (int step = 0; step < kCollisionSteps; ++step)
    {
        // All displacements are found before anybody moves, so the order of the agents doesn't
        // matter. The neighbours are still those from before the move; only the positions are new
        // in each step.
        for (const int32_t i : activeAgents)
            if (!agents[i].IsOnLink())
                CollectCollisions(agents[i], context);
        for (const int32_t i : activeAgents)
            if (!agents[i].IsOnLink())
                agents[i].m_Position += agents[i].m_Displacement;
    }
}

/// The agent has moved freely: brings it back to the ground, and its path to where it is.
static void ReturnToGround(CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query, const NavMesh& navMesh,
                           const HeightMeshQuery* heightMeshQuery)
{
    PathCorridor& corridor = agent.m_Corridor;
    if (agent.IsOnLink())
    {
        // This is never below the stopping distance, so Steer doesn't take an agent on a link for
        // arrived.
        agent.m_RemainingDistance = __builtin_inff();
        return;
    }
    corridor.MovePosition(agent.m_Position, query, filter);
    // Integrate and PushApart don't look at polygons, so the position that the corridor came to
    // replaces theirs.
    agent.m_Position = corridor.m_Position;
    // The path of an idle agent is just the place where it stands, wherever others have pushed it.
    if (agent.m_State == kCrowdAgentIdle)
        corridor.Reset(corridor.GetFirstPoly(), agent.m_Position, navMesh);
    corridor.FindCorners(agent.m_Corners, query);
    agent.m_RemainingDistance = GetRemainingDistance(agent.m_Position, agent.m_Corners, corridor);
    // Gets the agent's position alone; the corridor keeps its own.
    if (heightMeshQuery && !heightMeshQuery->IsEmpty())
        heightMeshQuery->GetHeight(agent.m_Position, navMesh.GetPolySurfaceId(corridor.GetFirstPoly()));
}

void CrowdManager::Update(float deltaTime)
{
    // Both lists are emptied before the return below, so they don't keep anything from an earlier
    // update.
    m_ActiveAgents.clear();
    m_OccupiedOffMeshLinks.clear();
    for (const CrowdAgent& agent : m_Agents)
        if (agent.Has(kCrowdAgentActive))
        {
            m_ActiveAgents.push_back(GetIndex(agent));
            if (const NavMeshPolyRef link = GetLink(agent).m_LinkRef)
                m_OccupiedOffMeshLinks.push_back(link);
        }
    if (m_ActiveAgents.empty() || !GetNavMesh())
        return;
    m_ActiveObstacles.clear();
    for (const CrowdObstacle& obstacle : m_Obstacles)
        if (obstacle.m_Shape != kCrowdObstacleNone)
            m_ActiveObstacles.push_back(&obstacle - m_Obstacles.data());
    CrowdJobData data(*this, deltaTime);
    const CrowdUpdateContext& context = data.context;

    // Where they want to go

    data.ForEachAgent(
        [&](CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query)
        {
            if (agent.IsOnLink())
                return;
            ValidateAndRepairCorridor(agent, filter, query);
            if (NeedsRepath(agent, context.navMesh))
                agent.Set(kCrowdAgentRepathRequested);
        });
    // The jobs have only marked their own agents. The requests are made here, one after another,
    // and the mark is removed so that each is made once.
    for (const int32_t i : m_ActiveAgents)
        if (CrowdAgent& agent = m_Agents[i]; agent.Has(kCrowdAgentRepathRequested))
        {
            SetAgentDestination(EncodeCrowdHandle(kCrowdHandleAgent, i, agent.m_Salt), agent.m_RequestedTarget);
            agent.Set(kCrowdAgentRepathRequested, false);
        }
    UpdatePathfinding();
    UpdateTopologyOptimization(deltaTime);

    // How they would go there, and what is in the way

    FillProximityGrid(*m_ProximityGrid, m_Agents, m_ActiveAgents, m_Obstacles, m_ActiveObstacles,
                      m_AvoidancePredictionTime);
    data.ForEachAgent(
        [&, search = NeighbourSearch()](CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query) mutable
        {
            search.CollectNeighbours(agent, context);
            CollectSeparation(agent, context);
            UpdateBoundary(agent, filter, query, context);
        });
    // Waits for all separations: Steer may put an agent on its target, and its neighbours must not
    // see it move while they measure distances.
    data.ForEachAgent(
        [&](CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query)
        {
            if (agent.m_State == kCrowdAgentMoving)
                UpdateCorners(agent, filter, query);
            Steer(agent, context);
        });
    // Needs the neighbour lists of all agents, and positions and velocities that Steer no longer
    // changes, since each agent looks at those of its neighbours.
    data.ForEachAgent(
        [&](CrowdAgent& agent, const QueryFilter&, NavMeshQuery&)
        {
            ObstacleAvoidanceQuery avoidance;
            AvoidObstacles(agent, avoidance, context);
        });

    // Where they come to be

    data.ForEachAgent([&](CrowdAgent& agent, const QueryFilter&, NavMeshQuery&) { Integrate(agent, context); });
    // Comes before the return to the ground, as it may push agents off the navmesh.
    PushApart(m_Agents, m_ActiveAgents, context);
    data.ForEachAgent([&](CrowdAgent& agent, const QueryFilter& filter, NavMeshQuery& query)
                      { ReturnToGround(agent, filter, query, context.navMesh, data.heightMeshQuery); });
    TriggerOffMeshLinks(deltaTime);
    MoveOverOffMeshLinks(deltaTime);
    // Measures from the position that Integrate kept, after pushing, ground and links have had
    // their say. The time must not be zero.
    data.ForEachAgent([&](CrowdAgent& agent, const QueryFilter&, NavMeshQuery&)
                      { agent.m_ActualVelocity = (agent.m_Position - agent.m_PreviousPosition) / deltaTime; });
}
