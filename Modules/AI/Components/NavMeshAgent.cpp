/*
 * Ties a game object's transform to an agent in the crowd that walks for it. Settings are clamped
 * and then handed to the crowd as parameters, with sizes in world units. CreateAgent fills
 * m_AgentHandle and DestroyAgent clears it; while it is 0, there is no agent to ask.
 * ApplySimulationToTransform carries the agent's position and velocity into the transform, and
 * MoveSimulation goes the other way when somebody else has moved that. The pivot offset is added
 * on the one way and taken off on the other, so that both agree.
 */
#include "Modules/AI/Components/NavMeshAgent.h"

#include "Modules/AI/Data/NavMeshProjectSettings.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Serialize/AwakeOrderTable.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

#include <cmath>

// The component and its transform. What scripts have it do stands in NavMeshAgentPaths.cpp.

REGISTER_NATIVE_CLASS(NavMeshAgent, "AI",
                      {.initialize = &NavMeshAgent::InitializeClass, .cleanup = &NavMeshAgent::CleanupClass})

TransformChangeSystemHandle NavMeshAgent::s_MoveInterest = -1;
TransformChangeSystemHandle NavMeshAgent::s_ScaleInterest = -1;

void NavMeshAgent::InitializeClass()
{
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    s_MoveInterest =
        dispatch.RegisterSystem("NavMeshAgent::s_MoveInterest", kInterestGlobalPosition | kInterestGlobalRotation);
    s_ScaleInterest = dispatch.RegisterSystem("NavMeshAgent::s_ScaleInterest", kInterestGlobalScale);
    AwakeOrderTable::Set(GetClassType(), AwakeOrderTable::kScriptQueue, -100);
}

void NavMeshAgent::CleanupClass()
{
    TransformChangeDispatch::Get().UnregisterSystem(s_MoveInterest);
    TransformChangeDispatch::Get().UnregisterSystem(s_ScaleInterest);
}

uint64_t NavMeshAgent::GetMoveMask()
{
    return GetSystemBit(s_MoveInterest);
}

uint64_t NavMeshAgent::GetScaleMask()
{
    return GetSystemBit(s_ScaleInterest);
}

template <class TransferFunction>
void NavMeshAgent::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.agentTypeID, "m_AgentTypeID", kMetaNotAnimatable);
    transfer.Transfer(m_Settings.radius, "m_Radius");
    transfer.Transfer(m_Settings.speed, "m_Speed");
    transfer.Transfer(m_Settings.acceleration, "m_Acceleration");
    transfer.Transfer(m_Settings.avoidancePriority, "avoidancePriority");
    transfer.Transfer(m_Settings.angularSpeed, "m_AngularSpeed");
    transfer.Transfer(m_Settings.stoppingDistance, "m_StoppingDistance");
    transfer.Transfer(m_Settings.autoTraverseOffMeshLink, "m_AutoTraverseOffMeshLink");
    transfer.Transfer(m_Settings.autoBraking, "m_AutoBraking");
    transfer.Transfer(m_Settings.autoRepath, "m_AutoRepath");
    // The three bools before this take one byte each, so one byte of padding puts the height back
    // on a boundary of four.
    transfer.Align();
    transfer.Transfer(m_Settings.height, "m_Height");
    transfer.Transfer(m_Settings.baseOffset, "m_BaseOffset");
    transfer.Transfer(m_Settings.walkableMask, "m_WalkableMask");
    transfer.Transfer(m_Settings.obstacleAvoidanceType, "m_ObstacleAvoidanceType");
}
IMPLEMENT_OBJECT_TRANSFER(NavMeshAgent)

// --- Life ---

void NavMeshAgent::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // Loaded values haven't passed through a setter, so they are clamped here before the crowd
    // sees them.
    CheckConsistency();
    if (IsOnNavMesh())
        UpdateCrowdParameters(GetAccess());
}

void NavMeshAgent::CheckConsistency()
{
    Super::CheckConsistency();
    constexpr float kMaxSpeed = 1e15F, kMinSize = 1e-5F;
    // Written so that NaN, for which the comparison is false, becomes the lowest value too.
    const auto notBelow = [](float& value, float lowest) { value = value > lowest ? value : lowest; };
    m_Settings.avoidancePriority = std::clamp(m_Settings.avoidancePriority, 0, 99);
    m_Settings.speed = std::clamp(m_Settings.speed, 0.0F, kMaxSpeed);
    notBelow(m_Settings.stoppingDistance, 0);
    notBelow(m_Settings.acceleration, 0);
    notBelow(m_Settings.angularSpeed, 0);
    notBelow(m_Settings.height, kMinSize);
    notBelow(m_Settings.radius, kMinSize);
}

void NavMeshAgent::Reset()
{
    Super::Reset();
    m_Settings = {};
    m_TransformUpdateFlags = kUpdatePosition | kUpdateRotation | kUpdateUpAxis;
    m_DisabledLinkOwner = 0;
    m_DisabledLinkRef = 0;
}

void NavMeshAgent::ResetFromComponents()
{
    Settings fitted;
    AABB bounds;
    if (GetGameObjectRendererAABB(GetGameObject(), bounds))
    {
        const Vector3f max = bounds.GetMax();
        // Takes the pivot for the centre of the bounds: with a maximum of {0.5, 1, 0.5}, the
        // radius is 0.5, the height 2 and the pivot 1 above the ground. Without renderer bounds
        // the defaults stay.
        fitted.radius = std::max(max.x, max.z);
        fitted.height = 2 * max.y;
        fitted.baseOffset = max.y;
    }
    Set(&Settings::radius, fitted.radius);
    Set(&Settings::height, fitted.height);
    SetBaseOffset(fitted.baseOffset);

    float radius, height, bestScore = __builtin_inff();
    GetWorldSize(GetAccess(), radius, height);
    m_Settings.agentTypeID = 0;
    const NavMeshProjectSettings& project = GetNavMeshProjectSettings();
    for (int32_t i = 0; i < project.GetSettingsCount(); ++i)
    {
        const NavMeshBuildSettings& type = *project.GetSettingsByIndex(i);
        const float difference = type.agentRadius - radius;
        // The radius counts squared and the height plainly: for an agent of radius 0.5 and height
        // 2, a type with 1 and 2 scores 0.25, while one with 0.5 and 2.1 scores 0.1 and wins. Of
        // equal scores the first one stays.
        const float score = difference * difference + std::abs(type.agentHeight - height);
        if (score < bestScore)
        {
            bestScore = score;
            m_Settings.agentTypeID = type.agentTypeID;
        }
    }
}

void NavMeshAgent::AddToManager()
{
    // The component stays registered even if CreateAgent finds no ground, so that OnNavMeshAdded
    // can try again.
    GetNavMeshManager().RegisterAgent(*this);
    CreateAgent();
}

void NavMeshAgent::RemoveFromManager()
{
    DestroyAgent();
    GetNavMeshManager().UnregisterAgent(*this);
}

void NavMeshAgent::OnNavMeshAdded()
{
    if (!IsOnNavMesh())
        CreateAgent();
}

void NavMeshAgent::SettingsChanged()
{
    CheckConsistency();
    if (IsOnNavMesh())
        UpdateCrowdParameters(GetAccess());
    ReportObjectChanged(this);
}

void NavMeshAgent::SetAgentTypeID(int32_t agentTypeID)
{
    // Replacing the agent takes it out of the crowd, so an unchanged type must not get that far.
    if (m_Settings.agentTypeID == agentTypeID)
        return;
    m_Settings.agentTypeID = agentTypeID;
    ReportObjectChanged(this);
    ReplaceAgent();
}

// --- The agent in the crowd ---

static CrowdManager& GetCrowd()
{
    return *GetNavMeshManager().GetCrowdManager();
}

TransformAccess NavMeshAgent::GetAccess() const
{
    return GetTransform().GetTransformAccess();
}

const CrowdAgent* NavMeshAgent::GetAgent() const
{
    return IsOnNavMesh() ? GetCrowd().GetAgent(m_AgentHandle) : nullptr;
}

void NavMeshAgent::GetWorldSize(const TransformAccess& transform, float& radius, float& height) const
{
    const Matrix3x3f scale = transform.GetWorldScale();
    constexpr float kMinSize = 1e-5F;
    // The width follows the larger of the x and z scales, whatever their signs: at scale {2, 3,
    // -4}, a radius of 0.5 gives 2 and a height of 2 gives 6. The minimum is needed again here,
    // since a scale may be 0.
    radius = std::max(m_Settings.radius * std::max(std::abs(scale.Get(0, 0)), std::abs(scale.Get(2, 2))), kMinSize);
    height = std::max(m_Settings.height * std::abs(scale.Get(1, 1)), kMinSize);
}

CrowdAgentParams NavMeshAgent::GetCrowdParams(const TransformAccess& transform) const
{
    CrowdAgentParams params;
    GetWorldSize(transform, params.m_Radius, params.m_Height);
    params.m_MaxAcceleration = m_Settings.acceleration;
    params.m_MaxSpeed = m_Settings.speed;
    params.m_StoppingDistance = m_Settings.stoppingDistance;
    // The crowd's number runs the other way round: the default of 50 becomes 49, and 0, for which
    // others make way, becomes the highest, 99.
    params.m_Priority = 99 - m_Settings.avoidancePriority;
    params.m_UpdateFlags = (m_Settings.obstacleAvoidanceType != 0 ? kCrowdObstacleAvoidance : 0) |
                           (m_Settings.autoTraverseOffMeshLink ? kCrowdAutoTraverseOffMeshLink : 0) |
                           (m_Settings.autoBraking ? kCrowdAutoBraking : 0) |
                           (m_Settings.autoRepath ? kCrowdAutoRepath : 0);
    params.m_ObstacleAvoidanceType = m_Settings.obstacleAvoidanceType;
    return params;
}

void NavMeshAgent::UpdateCrowdParameters(const TransformAccess& transform) const
{
    if (!IsOnNavMesh())
        return;
    GetCrowd().UpdateAgentParameters(m_AgentHandle, GetCrowdParams(transform));
    GetCrowd().UpdateAgentFilter(m_AgentHandle, m_Settings.walkableMask, m_Settings.agentTypeID);
}

void NavMeshAgent::CreateAgent()
{
    if (!IsAddedToManager() || IsOnNavMesh())
        return;
    const NavMeshManager& manager = GetNavMeshManager();
    if (!manager.GetNavMesh() || manager.GetInstanceCount() == 0)
    {
        LogWarningObject(GetInstanceID(), "Failed to create agent because there is no valid NavMesh");
        return;
    }
    const TransformAccess transform = GetAccess();
    // The agent stands below the pivot, by the offset turned and scaled with the transform: an
    // upright pivot at height 3 with offset 1 and scale 2 puts it at height 1.
    m_AgentHandle = GetCrowd().AddAgent(transform.TransformPoint(Vector3f(0, -m_Settings.baseOffset, 0)),
                                        m_Settings.walkableMask, m_Settings.agentTypeID, GetCrowdParams(transform));
    if (!IsOnNavMesh())
    {
        LogWarningObject(GetInstanceID(), "Failed to create agent because it is not close enough to the NavMesh");
        return;
    }
    float costs[kNavMeshAreaCount];
    GetNavMeshProjectSettings().GetAreaCosts(costs);
    GetCrowd().SetAgentAreaCosts(m_AgentHandle, costs, kNavMeshAreaCount);

    // The transform counts as moved and rescaled, so that the next update looks at it.
    if (Updates(kUpdatePosition))
        SetInterested(s_MoveInterest, true);
    // The scale is watched even when the position isn't updated, because the agent's size depends
    // on it.
    SetInterested(s_ScaleInterest, true);
    transform.hierarchy->MarkSubtreeChanged(transform.index, GetMoveMask() | GetScaleMask(), 0);
    GetTransform().PrepareHierarchyForChanges();
}

void NavMeshAgent::DestroyAgent()
{
    if (!IsOnNavMesh())
        return;
    SetInterested(s_MoveInterest, false);
    SetInterested(s_ScaleInterest, false);
    GetCrowd().RemoveAgent(m_AgentHandle);
    m_AgentHandle = 0;
}

/// Replaces the agent in the crowd. It stays who it is: what it thinks of the areas goes with it.
void NavMeshAgent::ReplaceAgent(const Vector3f* newPosition)
{
    float costs[kNavMeshAreaCount];
    const bool hasCosts = IsOnNavMesh();
    // Copied before DestroyAgent, as the filter belongs to the agent that is about to go.
    if (hasCosts)
        std::copy_n(GetCrowd().GetAgentFilter(m_AgentHandle)->m_AreaCost, kNavMeshAreaCount, costs);
    DestroyAgent();
    // Must happen before CreateAgent, which looks for ground where the transform is then.
    if (newPosition)
        GetTransform().SetPosition(*newPosition);
    CreateAgent();
    // Without a former agent the array was never filled, and the project's costs from CreateAgent
    // stand.
    if (hasCosts && IsOnNavMesh())
        GetCrowd().SetAgentAreaCosts(m_AgentHandle, costs, kNavMeshAreaCount);
}

void NavMeshAgent::SetInterested(TransformChangeSystemHandle system, bool interested)
{
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    const TransformAccess transform = GetAccess();
    if (dispatch.IsSystemInterested(transform, system) != interested)
        dispatch.SetSystemInterested(transform, system, interested);
}

// --- The simulation and the transform ---

/// How far the pivot is from where the agent stands.
Vector3f NavMeshAgent::GetPivotOffset(const TransformAccess& transform) const
{
    // Goes along the up axis of the agent, not of the transform: with an offset of 1 and a scale
    // of 2, the pivot is 2 above the ground. Needs an agent in the crowd.
    return GetCrowd().GetAgentUpAxis(m_AgentHandle) * (m_Settings.baseOffset * transform.GetWorldScale().Get(1, 1));
}

void NavMeshAgent::MoveSimulation(const TransformAccess& transform, uint32_t querySlot) const
{
    // An agent that doesn't update the transform's position isn't taken along by it either.
    if (IsOnNavMesh() && Updates(kUpdatePosition))
        GetCrowd().MoveAgent(m_AgentHandle, transform.GetPosition() - GetPivotOffset(transform), querySlot);
}

/// Since the last update, somebody may have moved the transform, or replaced the ground.
void NavMeshAgent::SynchronizeSimulationIfMoved()
{
    const TransformAccess transform = GetAccess();
    if (transform.hierarchy->changedMask[transform.index] & GetMoveMask())
        GetNavMeshManager().SynchronizeAgentSimulation(*this);
    // Done even without a move, since the ground may have changed under an agent that stood still.
    GetCrowd().FindNewGround(m_AgentHandle);
}

/// Puts the transform to where each frame puts it: the agent would else slide as far as its pivot leans over.
void NavMeshAgent::PlaceTransform()
{
    GetTransform().SetPosition(GetAgent()->m_Position + GetPivotOffset(GetAccess()));
}

Vector3f NavMeshAgent::GetNextPosition()
{
    if (!IsOnNavMesh())
        return GetAccess().GetPosition();
    SynchronizeSimulationIfMoved();
    return GetAgent()->m_Position + GetPivotOffset(GetAccess());
}

void NavMeshAgent::SetNextPosition(const Vector3f& position)
{
    if (!IsOnNavMesh())
        return;
    SynchronizeSimulationIfMoved();
    GetCrowd().MoveAgent(m_AgentHandle, position - GetPivotOffset(GetAccess()));
    if (Updates(kUpdatePosition))
        PlaceTransform();
}

void NavMeshAgent::SetBaseOffset(float baseOffset)
{
    m_Settings.baseOffset = baseOffset;
    ReportObjectChanged(this);
    // The offset is no crowd parameter, so only the pivot has to follow: on ground at height 0 and
    // at scale 1, an offset that grows from 0 to 1 lifts it to 1.
    if (!IsOnNavMesh() || !Updates(kUpdatePosition))
        return;
    SynchronizeSimulationIfMoved();
    PlaceTransform();
}

void NavMeshAgent::SetUpdates(TransformUpdate flag, bool updates)
{
    if (flag == kUpdatePosition && updates != Updates(flag) && IsOnNavMesh())
    {
        // Has to come while the flag is still set, because MoveSimulation ignores the transform
        // once it is cleared.
        if (!updates)
            SynchronizeSimulationIfMoved();
        SetInterested(s_MoveInterest, updates);
    }
    m_TransformUpdateFlags = updates ? m_TransformUpdateFlags | flag : m_TransformUpdateFlags & ~flag;
}

/// Opposite directions are half a turn apart, about the given axis across them.
static Quaternionf GetShortestArc(const Vector3f& from, const Vector3f& to, const Vector3f& halfTurn)
{
    const Vector3f axis = Cross(from, to);
    const float lengths = Magnitude(from) * Magnitude(to);
    // The cross product, with the lengths plus the dot product as w, is the quaternion of the turn
    // except for its length: from z to x it is {0, 1, 0, 1}, which normalized is a quarter turn
    // about y.
    const Quaternionf arc(axis.x, axis.y, axis.z, lengths + Dot(from, to));
    constexpr float kOpposite = 1e-6F; // below that, the axis is only a rounding error
    // The squared length is 2 * lengths * lengths * (1 + cosine), which falls to 0 for opposite
    // directions; the limit lies about 0.001 radians before that. A vector of length 0 also ends
    // in the half turn.
    return Dot(arc, arc) > kOpposite * lengths * lengths ? Normalize(arc)
                                                         : Quaternionf(halfTurn.x, halfTurn.y, halfTurn.z, 0);
}

/// Puts the agent upright, looking as far ahead as before.
static bool AlignToUpAxis(const TransformAccess& transform, const Vector3f& up)
{
    Quaternionf rotation = transform.GetRotation();
    const Vector3f forward = RotateVectorByQuat(rotation, Vector3f::kZAxis);
    // First the shortest tilt that brings the up axes together. When upside down, it rolls about
    // the view direction, which leaves that as it was.
    rotation = GetShortestArc(transform.TransformDirection(Vector3f::kYAxis), up, forward) * rotation;
    const Vector3f flatForward = forward - up * Dot(up, forward);
    constexpr float kMinLength = 0.001F;
    // The tilt may have changed the heading, so a turn about the up axis restores it. Who looked
    // straight along that axis has no heading to restore, and keeps the tilt alone.
    if (Magnitude(flatForward) > kMinLength)
        rotation = GetShortestArc(RotateVectorByQuat(rotation, Vector3f::kZAxis), flatForward, up) * rotation;
    return transform.SetRotation(NormalizeSafe(rotation));
}

/// Turns the agent to where it goes: sooner when it is fast and has far to turn.
static bool TurnTowards(const TransformAccess& transform, const Vector3f& velocity, float angularSpeed, float deltaTime)
{
    constexpr float kMinSpeedSqr = 0.001F;
    const Vector3f direction = transform.InverseTransformDirection(velocity);
    const float speedSqr = direction.x * direction.x + direction.z * direction.z;
    // Below a speed of about 0.03 the agent keeps its heading. The negated comparison makes NaN
    // return here as well.
    if (!(speedSqr > kMinSpeedSqr))
        return false;
    const float angle = std::atan2(direction.x, direction.z);
    // At speed 3 with a quarter turn to go, 4 * 1.57 = 6.28 radians per second are wanted, but an
    // angular speed of 120 degrees allows only 2.09.
    const float rate = std::min((std::sqrt(speedSqr) + 1) * std::abs(angle), angularSpeed * kDegreesToRadians);
    // The step never goes past the target, and is halved because quaternions take half the angle:
    // 2.09 for 0.02 seconds is 0.042, so 0.021.
    const float half = std::copysign(std::min(rate * deltaTime, std::abs(angle)), angle) / 2;
    // Below mirrored parents the world turns the other way.
    return transform.SetLocalRotation(
        NormalizeSafe(transform.GetLocalRotation() * Quaternionf(0, std::sin(half), 0, std::cos(half))));
}

bool NavMeshAgent::ApplySimulationToTransform(const TransformAccess& transform, float deltaTime) const
{
    const CrowdAgent* agent = GetAgent();
    if (!agent)
        return false;
    bool hasChanged = false;
    // Standing upright comes before turning, which measures its angle in the transform's own axes.
    // The |= doesn't stop early: a step runs whatever the ones before it returned.
    if (Updates(kUpdateUpAxis))
        hasChanged |= AlignToUpAxis(transform, GetCrowd().GetAgentUpAxis(m_AgentHandle));
    if (Updates(kUpdatePosition))
        hasChanged |= transform.SetPosition(agent->m_Position + GetPivotOffset(transform));
    if (Updates(kUpdateRotation))
        hasChanged |= TurnTowards(transform, agent->m_Velocity, m_Settings.angularSpeed, deltaTime);
    return hasChanged;
}
