#pragma once

#include "Modules/AI/Crowd/CrowdManager.h"
#include "Modules/AI/NavMesh/NavMeshHit.h"
#include "Modules/AI/World/NavMeshPath.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Transform/TransformAccess.h"

/// A link as scripts see it. When all is zero, there is none.
struct OffMeshLinkData
{
    uint32_t valid = 0;
    uint32_t activated = 0;
    int32_t instanceID = 0; ///< the link's owner
    uint32_t linkType = 0;
    Vector3f startPos = Vector3f::kZero;
    Vector3f endPos = Vector3f::kZero;
};
static_assert(sizeof(OffMeshLinkData) == 40);

/// Makes a game object walk on the navigation mesh.
///
///     agent.SetDestination({8, 0, 0});      // the game object is on its way from the next frame on
///     agent.GetRemainingDistance();
///
/// As long as it is active and there is ground near it, it has an agent in the crowd, which does the walking. The
/// transform follows that one, and takes it along when somebody else moves it. Functions that need ground log an error
/// when there is none. Main thread only, but for the write-back.
class NavMeshAgent final : public Behaviour
{
    DECLARE_NATIVE_CLASS(NavMeshAgent, Behaviour, 195)
    DECLARE_OBJECT_TRANSFER()

public:
    /// The settings that scripts change. Sizes are in the transform's units.
    struct Settings
    {
        int32_t agentTypeID = 0;
        float radius = 0.5F;
        float height = 2;
        float baseOffset = 0; ///< the pivot above the ground
        float speed = 3.5F;
        float angularSpeed = 120; ///< degrees per second
        float acceleration = 8;
        float stoppingDistance = 0;
        int32_t obstacleAvoidanceType = 4; ///< 0 none to 4 high quality
        uint32_t walkableMask = ~0u;       ///< bit `a` for area `a`
        int32_t avoidancePriority = 50;    ///< 0 to 99; others make way for the lower one
        bool autoTraverseOffMeshLink = true;
        bool autoBraking = true;
        bool autoRepath = true;
    };
    enum TransformUpdate : uint8_t
    {
        kUpdatePosition = 1,
        kUpdateRotation = 2, ///< turns it to where the agent goes
        kUpdateUpAxis = 4    ///< stands it upright on its ground
    };

    explicit NavMeshAgent(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    static void InitializeClass();
    static void CleanupClass();

    const Settings& GetSettings() const { return m_Settings; }
    template <class T>
    void Set(T Settings::*setting, std::type_identity_t<T> value)
    {
        m_Settings.*setting = value;
        SettingsChanged();
    }
    void SetAgentTypeID(int32_t agentTypeID);
    void SetBaseOffset(float baseOffset);

    bool Updates(TransformUpdate flag) const { return m_TransformUpdateFlags & flag; }
    void SetUpdates(TransformUpdate flag, bool updates);

    // --- For the NavMeshManager ---

    int32_t GetManagerIndex() const { return m_ManagerIndex; }
    void SetManagerIndex(int32_t index) { m_ManagerIndex = index; }
    void OnNavMeshAdded();
    void DestroyAgent();
    NavMeshPolyRef GetCurrentOffMeshLinkRef() const;
    void SetCurrentOffMeshLinkRef(NavMeshPolyRef ref);

    // --- The simulation and the transform. The access is that of the agent's own. ---

    static uint64_t GetMoveMask(); ///< of the TransformChangeDispatch
    static uint64_t GetScaleMask();
    /// Moves the simulated agent to where the transform is. Jobs may call it, each with a query slot of its own.
    void MoveSimulation(const TransformAccess& transform, uint32_t querySlot) const;
    void UpdateCrowdParameters(const TransformAccess& transform) const;
    /// Moves and turns the transform. Returns true when that changed it. Jobs may call it, each with hierarchies of its
    /// own.
    bool ApplySimulationToTransform(const TransformAccess& transform, float deltaTime) const;

    // --- Where it is, and where it goes ---

    bool IsOnNavMesh() const { return m_AgentHandle != 0; }
    Vector3f GetNextPosition();
    void SetNextPosition(const Vector3f& position);
    Vector3f GetDestination() const;
    /// Sends the agent there. Returns false when there is no ground near the place.
    bool SetDestination(const Vector3f& target);
    float GetRemainingDistance();
    Vector3f GetSteeringTarget() const;
    Vector3f GetVelocity() const;
    void SetVelocity(const Vector3f& velocity);
    Vector3f GetDesiredVelocity() const;

    bool Warp(const Vector3f& position);
    void Move(const Vector3f& offset);
    void Stop(bool stop);
    bool IsStopped() const;

    // --- Paths ---

    bool HasPath() const;
    bool IsPathPending() const;
    bool IsPathStale() const;
    NavMeshPathStatus GetPathStatus() const;
    Vector3f GetPathEndPosition();
    void ResetPath();
    bool SetPath(const NavMeshPath& path);
    void CopyPathTo(NavMeshPath& path) const;
    int32_t CalculatePath(const Vector3f& target, NavMeshPath& path);

    // --- The ground around it, by its own areas and costs ---

    bool FindClosestEdge(NavMeshHit& hit);
    bool Raycast(const Vector3f& target, NavMeshHit& hit);
    /// Looks ahead along its path, until that ends or another area begins.
    bool SamplePathPosition(uint32_t areaMask, float maxDistance, NavMeshHit& hit);
    void SetAreaCost(uint32_t area, float cost);
    float GetAreaCost(uint32_t area) const;
    /// The owner of the ground on which the agent stands.
    Object* GetOwner();

    // --- Off-mesh links ---

    bool IsOnOffMeshLink() const;
    OffMeshLinkData GetCurrentOffMeshLinkData() const;
    OffMeshLinkData GetNextOffMeshLinkData() const;
    void CompleteOffMeshLink();
    /// Closes the agent's present link for others, or opens the one again that it has closed.
    void ActivateCurrentOffMeshLink(bool activated);

private:
    void SettingsChanged();
    void CreateAgent();
    void ReplaceAgent(const Vector3f* newPosition = nullptr);
    void SetInterested(int32_t system, bool interested);
    void GetWorldSize(const TransformAccess& transform, float& radius, float& height) const;
    CrowdAgentParams GetCrowdParams(const TransformAccess& transform) const;

    TransformAccess GetAccess() const;
    const CrowdAgent* GetAgent() const;
    bool CheckOnNavMesh(const char* operation) const;
    Vector3f GetPivotOffset(const TransformAccess& transform) const;
    void SynchronizeSimulationIfMoved();
    void PlaceTransform();
    uint32_t GetCurrentPolygonMask() const;
    NavMeshPolyRef GetCurrentRef() const;
    static OffMeshLinkData DescribeLink(const OffMeshConnection& connection);

    static int32_t s_MoveInterest;
    static int32_t s_ScaleInterest;

    Settings m_Settings;
    CrowdHandle m_AgentHandle = 0; // 0: not on a mesh
    int32_t m_ManagerIndex = -1;
    uint8_t m_TransformUpdateFlags = kUpdatePosition | kUpdateRotation | kUpdateUpAxis;
    // The link that ActivateCurrentOffMeshLink has closed
    int32_t m_DisabledLinkOwner = 0;
    NavMeshPolyRef m_DisabledLinkRef = 0;
};
