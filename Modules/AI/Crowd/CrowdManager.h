#pragma once

#include "Modules/AI/Crowd/CrowdPathQueue.h"
#include "Modules/AI/Crowd/PathCorridor.h"
#include "Modules/AI/Steering/LocalBoundary.h"
#include "Modules/AI/Steering/ObstacleAvoidanceParams.h"

#include <memory>

class HeightMeshQuery;
class ProximityGrid;
struct CrowdJobData;

/// Names an agent or an obstacle; 0 names none. It outlives what it names.
using CrowdHandle = uint64_t;
enum CrowdHandleKind : uint32_t
{
    kCrowdHandleAgent = 1,
    kCrowdHandleObstacle = 2
};
constexpr CrowdHandle EncodeCrowdHandle(CrowdHandleKind kind, uint32_t index, uint32_t salt)
{
    return kind | CrowdHandle(index) << 4 | CrowdHandle(salt) << 36;
}
constexpr uint32_t DecodeCrowdKind(CrowdHandle handle)
{
    return handle & 15;
}
constexpr uint32_t DecodeCrowdIndex(CrowdHandle handle)
{
    return uint32_t(handle >> 4);
}

enum CrowdAgentUpdateFlags : uint8_t
{
    kCrowdObstacleAvoidance = 1,
    kCrowdAutoTraverseOffMeshLink = 2,
    kCrowdAutoBraking = 4, ///< slows down before the end
    kCrowdAutoRepath = 8   ///< asks for another path when its own breaks
};

/// The settings of an agent, in metres and seconds.
struct CrowdAgentParams
{
    float m_Radius = 0.5F;
    float m_Height = 2;
    float m_MaxAcceleration = 8;
    float m_MaxSpeed = 3.5F;
    float m_StoppingDistance = 0;
    uint8_t m_Priority = 49; ///< agents with a lower one make way for this agent
    uint8_t m_UpdateFlags = 0xF;
    uint8_t m_ObstacleAvoidanceType = 4; ///< 0 none to 4 high quality
};

enum CrowdAgentState : uint8_t
{
    kCrowdAgentIdle = 0, ///< goes nowhere, but makes way
    kCrowdAgentMoving = 1,
    kCrowdAgentOnOffMeshLink = 2,
    kCrowdAgentWaitingForOffMeshLink = 3 ///< another agent is on the link
};

enum CrowdAgentFlags : uint8_t
{
    kCrowdAgentActive = 1,  ///< the slot is in use
    kCrowdAgentBraking = 2, ///< slows down in this frame
    kCrowdAgentPathRequestPending = 4,
    kCrowdAgentStopped = 8, ///< stands until it is told to go on
    kCrowdAgentHasDestination = 16,
    kCrowdAgentRepathRequested = 32,
    kCrowdAgentTargetMovedOn = 64 ///< the target is on another polygon than when the search for a path began
};

enum CrowdPathRequestState : uint8_t
{
    kPathRequestNone,
    kPathRequestQueued,
    kPathRequestSearching
};

struct CrowdNeighbour
{
    CrowdHandle handle;
    float time; ///< until the two could touch
};

/// An agent that walks on the navigation mesh. Once a frame, the manager plans its velocity and moves it.
struct CrowdAgent
{
    static constexpr int32_t kMaxNeighbours = 8;
    using bitwise_movable = CrowdAgent;

    bool Has(CrowdAgentFlags flag) const { return m_Flags & flag; }
    void Set(CrowdAgentFlags flag, bool isSet = true) { m_Flags = isSet ? m_Flags | flag : m_Flags & ~flag; }
    bool Does(CrowdAgentUpdateFlags flag) const { return m_Params.m_UpdateFlags & flag; }
    bool IsOnLink() const { return m_State == kCrowdAgentOnOffMeshLink; }

    PathCorridor m_Corridor;
    LocalBoundary m_Boundary;
    CrowdAgentParams m_Params;
    CrowdNeighbour m_Neighbours[kMaxNeighbours];
    int32_t m_NeighbourCount = 0;
    CornerBuffer m_Corners;
    Vector3f m_Position = Vector3f::kZero;
    Vector3f m_PreviousPosition = Vector3f::kZero; ///< before the last update
    Vector3f m_Displacement = Vector3f::kZero;     ///< away from others: first as a velocity, then as a distance
    Vector3f m_DesiredVelocity = Vector3f::kZero;
    Vector3f m_Velocity = Vector3f::kZero;
    Vector3f m_NewVelocity = Vector3f::kZero;    ///< leads past others
    Vector3f m_ActualVelocity = Vector3f::kZero; ///< by how far it went in the last update
    float m_RemainingDistance = -1;              ///< below 0: not known
    float m_TopologyOptimizationTime = 0;
    float m_DesiredSpeed = 0;
    Vector3f m_RequestedTarget = Vector3f::kZero; ///< as it was asked for
    Vector3f m_PendingTarget = Vector3f::kZero;   ///< the nearest place on the ground
    NavMeshPolyRef m_TargetRef = 0;
    uint32_t m_KnownWayVersion = 0; ///< the mesh's GetWayVersion when the agent last looked for a path
    CrowdPathRequestState m_PathRequestState = kPathRequestNone;
    CrowdAgentState m_State = kCrowdAgentIdle;
    uint8_t m_Flags = 0;
    uint32_t m_Salt = 1;
    int32_t m_NextFree = 0;
};

/// The progress of an agent on an off-mesh link.
struct CrowdAgentOffMeshLink
{
    Vector3f m_StartPosition = Vector3f::kZero;
    Vector3f m_LinkStart = Vector3f::kZero;
    Vector3f m_LinkEnd = Vector3f::kZero;
    NavMeshPolyRef m_LinkRef = 0; ///< 0: on none
    float m_Progress = 0;         ///< metres
    float m_Length = 0;
    float m_WaitingTime = 0; ///< how long it has waited at the link
};

enum CrowdObstacleShape : int32_t
{
    kCrowdObstacleNone,
    kCrowdObstacleCapsule,
    kCrowdObstacleBox
};

/// An obstacle that the navigation mesh doesn't know, and that agents walk around.
struct CrowdObstacle
{
    Vector3f m_Position = Vector3f::kZero;
    Vector3f m_Velocity = Vector3f::kZero;
    Vector3f m_Size = Vector3f::kZero;    ///< half of it, along the axes
    Vector3f m_Extents = Vector3f::kZero; ///< of the box around it
    Vector3f m_AxisX = Vector3f::kXAxis;
    Vector3f m_AxisY = Vector3f::kYAxis;
    Vector3f m_AxisZ = Vector3f::kZAxis;
    CrowdObstacleShape m_Shape = kCrowdObstacleNone; ///< none: a free slot
    int32_t m_NextFree = 0;
    uint32_t m_Salt = 1;
};

/// All agents that walk on the navigation mesh, and the obstacles that they walk around.
///
///     CrowdHandle agent = crowd.AddAgent(position, areaMask, agentTypeId, params);
///     crowd.SetAgentDestination(agent, target);
///     crowd.Update(deltaTime);                       // once a frame
///     const Vector3f& now = crowd.GetAgent(agent)->m_Position;
///
/// Main thread only; updates spread their work over jobs, and wait for them. What a handle names may be gone: then
/// nothing happens, and the answer is null, zero or false. The same holds without a mesh.
class CrowdManager
{
public:
    static constexpr int32_t kMaxBatches = 16;

    CrowdManager();
    CrowdManager(const CrowdManager&) = delete;
    ~CrowdManager();

    // --- For the NavMeshManager. Both answer false when memory is missing. ---

    /// Starts over, with room for so many agents and obstacles.
    bool Init(int32_t capacity);
    /// Sets the mesh on which the crowd walks from now on. Agents of another one must have left.
    bool SetNavMesh(NavMesh* navMesh, const HeightMeshQuery* heightMeshQuery, int32_t maxPathNodes);
    void Purge();

    const ObstacleAvoidanceParams& GetObstacleAvoidanceParams(int32_t type) const
    {
        return m_ObstacleAvoidanceParams[type];
    }
    void SetObstacleAvoidanceParams(int32_t type, const ObstacleAvoidanceParams& params)
    {
        m_ObstacleAvoidanceParams[type] = params;
    }
    void SetAvoidancePredictionTime(float seconds) { m_AvoidancePredictionTime = seconds; }
    void SetPathfindingIterationsPerFrame(int32_t iterations) { m_PathfindingIterationsPerFrame = iterations; }

    void Update(float deltaTime);

    // --- Agents ---

    /// Adds an agent on the nearest ground. Returns 0 when there is none within 20 times its radius.
    CrowdHandle AddAgent(const Vector3f& position, uint32_t areaMask, int32_t agentTypeId,
                         const CrowdAgentParams& params);
    void RemoveAgent(CrowdHandle handle);

    const CrowdAgent* GetAgent(CrowdHandle handle) const;
    const CrowdAgentOffMeshLink* GetAgentOffMeshLink(CrowdHandle handle) const;
    const QueryFilter* GetAgentFilter(CrowdHandle handle) const;
    int32_t GetActiveAgentCount() const { return m_ActiveAgents.size(); } ///< in the last update

    void UpdateAgentParameters(CrowdHandle handle, const CrowdAgentParams& params);
    void UpdateAgentFilter(CrowdHandle handle, uint32_t areaMask, int32_t agentTypeId);
    void SetAgentVelocity(CrowdHandle handle, const Vector3f& velocity);
    /// Moves an agent along the ground, or to any place while it is on a link. Jobs may move agents, each with a slot
    /// of its own below kMaxBatches.
    void MoveAgent(CrowdHandle handle, const Vector3f& position, uint32_t querySlot = 0);
    /// Brings an agent onto the ground that is there now, if its own was replaced since the last update.
    void FindNewGround(CrowdHandle handle);
    void SetAgentStopped(CrowdHandle handle, bool isStopped);
    bool IsAgentStopped(CrowdHandle handle) const;
    void SetAgentAreaCost(CrowdHandle handle, uint32_t area, float cost);
    /// Sets the costs of the first `count` areas for an agent. Its path stays as it is.
    void SetAgentAreaCosts(CrowdHandle handle, const float* costs, int32_t count);
    /// Sets the cost for all agents, whatever they had.
    void SetAreaCost(uint32_t area, float cost);

    Vector3f GetAgentDestination(CrowdHandle handle) const;
    Vector3f GetAgentSteeringTarget(CrowdHandle handle) const;
    Vector3f GetAgentUpAxis(CrowdHandle handle) const;

    // --- Their paths ---

    /// Sends an agent to a place. The path is searched in the next updates; until it is found, the agent follows others
    /// from nearby who go there, or goes on where it went before. Returns false when there is no ground near the
    /// position.
    bool SetAgentDestination(CrowdHandle handle, const Vector3f& position);
    /// Gives an agent a path that somebody else has found. It must lead over the polygon on which the agent stands.
    void SetAgentPath(CrowdHandle handle, const Vector3f& start, const Vector3f& end, const NavMeshPolyRef* polys,
                      int32_t count, bool isPartial);
    void ResetAgentPath(CrowdHandle handle);
    bool AgentHasPath(CrowdHandle handle) const;
    bool IsAgentPathStale(CrowdHandle handle) const;
    /// The length of the way that is left. It is infinite as long as the end is too far away to tell.
    float GetAgentRemainingDistance(CrowdHandle handle) const;

    // --- Off-mesh links ---

    /// Ends the agent's way on a link at once.
    void CompleteAgentOffMeshLink(CrowdHandle handle);
    void SetAgentOffMeshLinkRef(CrowdHandle handle, NavMeshPolyRef ref);
    bool IsOffMeshLinkOccupied(NavMeshPolyRef ref) const;

    // --- Obstacles ---

    CrowdHandle AddObstacle();
    void RemoveObstacle(CrowdHandle handle);
    void SetObstaclePositionAndVelocity(CrowdHandle handle, const Vector3f& position, const Vector3f& velocity);
    /// Changes an obstacle. The sizes are halves, along the axes.
    void SetObstacleCapsule(CrowdHandle handle, const Vector3f& size, const Vector3f& xAxis, const Vector3f& yAxis,
                            const Vector3f& zAxis);
    void SetObstacleBox(CrowdHandle handle, const Vector3f& size, const Vector3f& xAxis, const Vector3f& yAxis,
                        const Vector3f& zAxis);

private:
    friend CrowdJobData;

    CrowdAgent* GetAgentForChange(CrowdHandle handle);
    CrowdObstacle* GetObstacleForChange(CrowdHandle handle);
    uint32_t GetIndex(const CrowdAgent& agent) const { return &agent - m_Agents.data(); }
    QueryFilter& GetFilter(const CrowdAgent& agent) { return m_AgentFilters[GetIndex(agent)]; }
    CrowdAgentOffMeshLink& GetLink(const CrowdAgent& agent) { return m_AgentOffMeshLinks[GetIndex(agent)]; }
    const NavMesh* GetNavMesh() const { return m_NavMeshQuery.GetNavMesh(); }

    bool GrowAgents(int32_t capacity);
    /// Links the free slots, which are all from this one on.
    void ChainFreeAgents(int32_t first);
    bool GrowObstacles(int32_t capacity);
    void SetObstacleShape(CrowdHandle handle, CrowdObstacleShape shape, const Vector3f& size, const Vector3f& xAxis,
                          const Vector3f& yAxis, const Vector3f& zAxis);
    NavMeshPolyRef FindNearestPoly(const Vector3f& position, float radius, const QueryFilter& filter,
                                   Vector3f& nearest) const;
    void CorrectHeight(Vector3f& position, NavMeshPolyRef poly) const;
    void MarkPathStale(CrowdAgent& agent);

    void StandStill(CrowdAgent& agent, NavMeshPolyRef poly, const Vector3f& point);
    void EndPathRequest(CrowdAgent& agent);
    void TakePath(CrowdAgent& agent);
    void LetOthersFollow(const CrowdAgent& leader);
    void ChooseNextPathRequest();
    void UpdatePathfinding();
    void UpdateTopologyOptimization(float deltaTime);

    void ReleaseLink(CrowdAgent& agent);
    void TriggerOffMeshLinks(float deltaTime);
    void StepOnOffMeshLink(CrowdAgent& agent);
    void MoveOverOffMeshLinks(float deltaTime);

    NavMeshQuery m_WorkerQueries[kMaxBatches]; // one for each batch of agents
    int32_t m_AgentCount = 0;
    int32_t m_FirstFreeAgent = 0; // the capacity: none
    int32_t m_FirstFreeObstacle = 0;
    QueryFilter m_DefaultFilter;
    dynamic_array<CrowdAgent> m_Agents{kMemAI};
    dynamic_array<CrowdAgentOffMeshLink> m_AgentOffMeshLinks{kMemAI}; // of each agent, like the filters
    dynamic_array<QueryFilter> m_AgentFilters{kMemAI};
    dynamic_array<CrowdObstacle> m_Obstacles{kMemAI};
    dynamic_array<int32_t> m_ActiveAgents{kMemAI};
    dynamic_array<int32_t> m_ActiveObstacles{kMemAI};
    dynamic_array<int32_t> m_PathRequests{kMemAI}; // agents that wait for a path. Only the first one's search is on
    dynamic_array<NavMeshPolyRef> m_PathBuffer{kMemAI};
    CrowdPathQueue m_PathQueue;
    uint32_t m_CurrentPathRequest = 0;
    bool m_IsTurnInOrder = false;
    ObstacleAvoidanceParams m_ObstacleAvoidanceParams[kObstacleAvoidanceTypeCount];
    std::unique_ptr<ProximityGrid> m_ProximityGrid;
    dynamic_array<NavMeshPolyRef> m_OccupiedOffMeshLinks{kMemAI};
    float m_AvoidancePredictionTime = 2;
    int32_t m_PathfindingIterationsPerFrame = 100;
    NavMeshQuery m_NavMeshQuery;
    const HeightMeshQuery* m_HeightMeshQuery = nullptr;
};
