#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/IsPlace.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/RootMotionData.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformAccess.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <utility>

// A body has two poses: where its actor is in PhysX, and where its transform is.

namespace
{
constexpr float kSmallestDifference = 1e-5F;

PxTransform GetTransformPose(const Rigidbody& body)
{
    Vector3f position;
    Quaternionf rotation;
    body.GetTransform().GetPositionAndRotation(position, rotation);
    return ToPx(position, rotation);
}

/// Quaternions of opposite signs are the same rotation.
bool PoseMatches(const PxTransform& a, const PxTransform& b)
{
    constexpr float kLimit = kSmallestDifference * kSmallestDifference;
    return (a.p - b.p).magnitudeSquared() <= kLimit &&
           ((a.q - b.q).magnitudeSquared() <= kLimit || (a.q + b.q).magnitudeSquared() <= kLimit);
}

constexpr uint32_t kAllAxes = 7;

/// Finds the axes along which two places differ, a bit for each.
uint32_t FindAxesBetween(const Vector3f& from, const Vector3f& to)
{
    const float rounding = 5e-7F * (1 + Magnitude(to)); // parents round positions; even slow moves are longer
    uint32_t axes = 0;
    for (int axis = 0; axis < 3; ++axis)
        if (!(std::abs(from[axis] - to[axis]) <= rounding))
            axes |= 1U << axis;
    return axes;
}

PxVec3 MoveAlong(uint32_t axes, const PxVec3& from, const PxVec3& to)
{
    return PxVec3(axes & 1 ? to.x : from.x, axes & 2 ? to.y : from.y, axes & 4 ? to.z : from.z);
}

bool IsValid(const Rigidbody& body, const Vector3f& position)
{
    if (!IsPlace(position))
        LogErrorObject(body.GetInstanceID(), "A position must consist of finite numbers.");
    return IsPlace(position);
}

bool IsValid(const Rigidbody& body, const Quaternionf& rotation)
{
    const bool isValid = IsFinite(rotation) && std::abs(Magnitude(rotation) - 1) < 0.01F;
    if (!isValid)
        LogErrorObject(body.GetInstanceID(), "Rotation quaternions must be unit length.");
    return isValid;
}
} // namespace

// The actor of a body that is off stands nowhere.

Vector3f Rigidbody::GetPosition() const
{
    SyncTransformsIfAutomatic();
    return m_InScene ? FromPx(m_Actor->getGlobalPose().p) : GetTransform().GetPosition();
}

Quaternionf Rigidbody::GetRotation() const
{
    SyncTransformsIfAutomatic();
    return m_InScene ? FromPx(m_Actor->getGlobalPose().q) : GetTransform().GetRotation();
}

/// The pose to which a kinematic body is on its way.
PxTransform Rigidbody::GetKinematicTarget() const
{
    PxTransform target;
    if (m_Actor->getKinematicTarget(target))
        return target;
    SyncTransformsIfAutomatic();
    return m_Actor->getKinematicTarget(target) ? target : m_Actor->getGlobalPose();
}

void Rigidbody::SetKinematicTarget(const PxTransform& target, bool followsTransform)
{
    if (m_InScene)
        m_Actor->setKinematicTarget(target);
    m_KinematicFollowsTransform = followsTransform;
}

PxTransform Rigidbody::GetKnownPose() const
{
    const InterpolationEntry* entry = GetInterpolationEntry();
    if (entry && entry->isShown)
        return ToPx(entry->shownPosition, entry->shownRotation);
    return m_TransformState == kTransformIsBehind ? ToPx(m_PositionBehind, m_RotationBehind) : m_Actor->getGlobalPose();
}

void Rigidbody::SetKnownPose(const PxTransform& pose)
{
    m_PositionBehind = FromPx(pose.p);
    m_RotationBehind = FromPx(pose.q);
    if (InterpolationEntry* entry = GetInterpolationEntry(); entry && entry->isShown)
    {
        entry->shownPosition = m_PositionBehind;
        entry->shownRotation = m_RotationBehind;
    }
}

void Rigidbody::SetPosition(const Vector3f& position, bool teleport, bool followsTransform)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, position))
        return;
    // Wherever a script has just put the transform, the actor's place comes later.
    const PxTransform knownPose(ToPx(GetTransform().GetPosition()), GetKnownPose().q);
    if (m_IsKinematic)
        SetKinematicTarget(PxTransform(ToPx(position), GetKinematicTarget().q), followsTransform);
    const PxTransform pose = m_Actor->getGlobalPose();
    const uint32_t axes = FindAxesBetween(FromPx(pose.p), position);
    InterpolationEntry* const entry = followsTransform || !teleport ? nullptr : GetInterpolationEntry();
    if (entry && (axes == 0 || m_IsKinematic || GetEntryOnItsWay())) // along the other axes it goes on
        entry->position = FromPx(MoveAlong(axes, ToPx(entry->position), ToPx(position)));
    else if (!m_IsKinematic || teleport)
        RestartInterpolation();
    if (teleport)
        m_Actor->setGlobalPose(PxTransform(ToPx(position), pose.q));
    if (followsTransform)
        return;
    m_TransformState = kTransformIsBehind;
    SetKnownPose(knownPose);
}

void Rigidbody::SetRotation(const Quaternionf& rotation, bool teleport, bool followsTransform)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, rotation))
        return;
    const PxTransform knownPose(GetKnownPose().p, ToPx(GetTransform().GetRotation()));
    if (!m_IsKinematic && !followsTransform) // this keeps the body on its way between two steps
        return MoveActor(PxTransform(m_Actor->getGlobalPose().p, ToPx(rotation)), knownPose);
    PxTransform pose(m_Actor->getGlobalPose().p, ToPx(rotation));
    if (m_IsKinematic)
    {
        // While MovePosition moves it, a script may turn its transform.
        InterpolationEntry* const entry = GetInterpolationEntry();
        const bool goesOn = entry && entry->isShown && !entry->isRestarted && !m_KinematicFollowsTransform &&
                            followsTransform && teleport;
        SetKinematicTarget(PxTransform(GetKinematicTarget().p, pose.q), followsTransform && !goesOn);
        if (goesOn)
            entry->rotation = entry->shownRotation = rotation;
        else if (teleport && entry && !followsTransform)
            entry->rotation = rotation;
        else if (teleport)
            RestartInterpolation();
    }
    else if (InterpolationEntry* entry = GetInterpolationEntry())
    {
        entry->isTurned = entry->isShown && !entry->isRestarted;
        entry->shownRotation = rotation;
    }
    else if (m_InScene)
    {
        pose.q = (ToPx(GetPendingForces().turn) * pose.q).getNormalized();
    }
    if (teleport)
        m_Actor->setGlobalPose(pose);
    if (followsTransform)
        return;
    m_TransformState = kTransformIsBehind;
    SetKnownPose(knownPose);
}

void Rigidbody::GoOnTurning()
{
    InterpolationEntry* const entry = GetInterpolationEntry();
    if (!entry || !std::exchange(entry->isTurned, false))
        return;
    // A script has turned it to where it was seen, `lag` before the end of the step.
    const PxTransform seen = m_Actor->getGlobalPose();
    const float step = m_PhysicsScene->lastSimulationDelta;
    const auto getRotationAfter = [&](float seconds)
    {
        if (m_IsKinematic || IsSleeping())
            return seen.q;
        const Quaternionf byAnimation = Slerp(Quaternionf::kIdentity, entry->turnByAnimation, seconds / step);
        return (ToPx(byAnimation) * GetPoseAfter(seconds).q).getNormalized();
    };
    entry->rotation = FromPx(getRotationAfter(entry->lag - step));
    m_Actor->setGlobalPose(PxTransform(seen.p, getRotationAfter(entry->lag)), false);
}

void Rigidbody::MoveActor(const PxTransform& pose, const PxTransform& knownPose)
{
    if (InterpolationEntry* entry = GetInterpolationEntry())
    {
        const PxTransform from = m_Actor->getGlobalPose(); // the pose before the last step moves, too
        entry->position += FromPx(pose.p - from.p);
        entry->rotation = Normalize(FromPx(pose.q * from.q.getConjugate()) * entry->rotation);
    }
    m_Actor->setGlobalPose(pose);
    m_TransformState = kTransformIsBehind;
    SetKnownPose(knownPose);
}

void Rigidbody::MovePosition(const Vector3f& position)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, position))
        return;
    if (m_IsKinematic)
        SetKinematicTarget(PxTransform(ToPx(position), GetKinematicTarget().q), false);
    else
        MoveActor(PxTransform(ToPx(position), m_Actor->getGlobalPose().q), GetKnownPose());
}

void Rigidbody::MoveRotation(const Quaternionf& rotation)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, rotation))
        return;
    if (m_IsKinematic)
        SetKinematicTarget(PxTransform(GetKinematicTarget().p, ToPx(rotation)), false);
    else
        MoveActor(PxTransform(m_Actor->getGlobalPose().p, ToPx(rotation)), GetKnownPose());
}

void Rigidbody::Move(const Vector3f& position, const Quaternionf& rotation)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, position) || !IsValid(*this, rotation))
        return;
    if (m_IsKinematic)
        SetKinematicTarget(ToPx(position, rotation), false);
    else
        MoveActor(ToPx(position, rotation), GetKnownPose());
}

// --- From and to the transform ---

void Rigidbody::SyncPoseFromTransform()
{
    const PxTransform pose = GetSettledPose();
    if (!m_Actor || !IsPlace(pose))
        return;
    SyncBatchQueries();
    m_Actor->setGlobalPose(pose);
    if (!m_Actor->getScene() || HasMovedSinceSync(GetTransform()))
        m_TransformState = kTransformLeads;
    if (m_IsKinematic && m_Actor->getScene())
        SetKinematicTarget(pose, true);
}

PxTransform Rigidbody::GetSettledPose() const
{
    const Transform& transform = GetTransform();
    const PxTransform seen = GetTransformPose(*this);
    if (!m_Actor || !m_Actor->getScene())
        return seen;
    PxTransform pose = m_Actor->getGlobalPose();
    if (!HasMovedSinceSync(transform))
        return pose;
    pose.p = MoveAlong(GetAxesMovedTo(transform.GetPosition()), pose.p, seen.p);
    if (!IsShownAt(transform.GetRotation()))
        pose.q = seen.q;
    return pose;
}

PxTransform Rigidbody::GetWayToActor() const
{
    const PxTransform seen = GetTransformPose(*this), pose = GetSettledPose();
    return pose == seen || !IsPlace(seen) ? PxTransform(PxIdentity) : pose * seen.getInverse();
}

void Rigidbody::PushTransformToActor(bool teleport)
{
    const PxTransform pose = GetTransformPose(*this);
    if (!m_Actor || !IsPlace(pose))
        return;
    SyncBatchQueries();
    m_TransformState = kTransformLeads;
    if (m_IsKinematic)
    {
        PxTransform target;
        if (!m_Actor->getKinematicTarget(target))
            target = m_Actor->getGlobalPose();
        if (!PoseMatches(pose, target) && m_InScene)
            m_Actor->setKinematicTarget(pose);
        m_KinematicFollowsTransform = true;
    }
    const bool jumps = teleport && !PoseMatches(pose, m_Actor->getGlobalPose()); // an animation may have taken it there
    if (!m_IsKinematic || jumps)
        RestartInterpolation();
    if (jumps)
        m_Actor->setGlobalPose(pose);
}

bool Rigidbody::CarryOnItsWay()
{
    const InterpolationEntry* const entry = GetInterpolationEntry();
    const bool isShown = entry && entry->isShown, isBehind = m_InScene && m_TransformState == kTransformIsBehind;
    PxTransform target;
    const bool goesToTarget =
        m_InScene && m_IsKinematic && !m_KinematicFollowsTransform && m_Actor->getKinematicTarget(target);
    const PxTransform pose = GetTransformPose(*this);
    if (!IsPlace(pose))
        return false;
    if (!(isShown || isBehind || goesToTarget))
    {
        // A body above that is on its way has taken the transform along: the actor keeps its place beside that one's.
        const Rigidbody* above = m_InScene && !m_IsKinematic ? m_ParentBody : nullptr;
        while (above && !above->GetEntryOnItsWay())
            above = above->m_ParentBody;
        if (!above)
            return false;
        SyncBatchQueries();
        const PxTransform seen = GetTransformPose(*above);
        const PxTransform lead = above->GetKnownPose().getInverse() * above->m_Actor->getGlobalPose();
        m_Actor->setGlobalPose((seen * lead * seen.getInverse() * pose).getNormalized());
        m_TransformState = kTransformMoves; // so that a joint to that one doesn't have it catch up again
        return true;
    }
    Carry(pose * GetKnownPose().getInverse());
    SetKnownPose(pose);
    return true;
}

/// Moves the body's way, when what it is on moves. A dynamic body that is shown on its way flies on as fast, and the
/// same way, though it turns.
void Rigidbody::Carry(const PxTransform& move)
{
    SyncBatchQueries();
    const PxVec3 seen = GetKnownPose().p, way = move.transform(seen) - seen;
    InterpolationEntry* const entry = GetInterpolationEntry();
    const bool isWayTurned = m_IsKinematic || !(entry && entry->isShown);
    const auto carry = [&](const PxTransform& pose)
    { return (isWayTurned ? move * pose : PxTransform(pose.p + way, move.q * pose.q)).getNormalized(); };
    if (entry)
    {
        const PxTransform last = carry(ToPx(entry->position, entry->rotation));
        entry->position = FromPx(last.p);
        entry->rotation = FromPx(last.q);
    }
    PxTransform target;
    const bool hasTarget = m_IsKinematic && m_Actor->getKinematicTarget(target);
    m_Actor->setGlobalPose(carry(m_Actor->getGlobalPose()));
    if (hasTarget)
        m_Actor->setKinematicTarget(carry(target));
}

void Rigidbody::FollowBodyAbove()
{
    if (!m_ParentBody || !FollowsTransform() || m_TransformState == kTransformIsBehind)
        return;
    const PxTransform pose = GetTransformPose(*this), last = GetKinematicTarget();
    if (PoseMatches(pose, last) || !IsPlace(pose))
        return;
    Carry(pose * last.getInverse());
    SetKnownPose(pose); // or else the next sync would carry it once more
}

/// How far a body that somebody has pushed there is seen ahead of the last step.
PxVec3 Rigidbody::GetLeadAt(const Vector3f& position) const
{
    constexpr float kJump = 10; // moves so many times as far as the lead are no pushes: the body is to be just there
    const InterpolationEntry* entry = m_IsKinematic ? nullptr : GetEntryOnItsWay();
    const PxVec3 lead = entry ? GetPoseAhead().p - m_Actor->getGlobalPose().p : PxVec3(PxZero);
    const bool isPushed = entry && Magnitude(position - entry->shownPosition) < kJump * lead.magnitude();
    return isPushed ? lead : PxVec3(PxZero);
}

bool Rigidbody::SlideOnItsWay()
{
    const Transform& transform = GetTransform();
    const Vector3f position = transform.GetPosition();
    const uint32_t axes = GetAxesMovedTo(position);
    const PxVec3 lead = GetLeadAt(position);
    if ((axes == kAllAxes && lead.isZero()) || !IsPlace(position))
        return false;
    SyncBatchQueries();
    InterpolationEntry& entry = *GetInterpolationEntry();
    const PxTransform pose = m_Actor->getGlobalPose();
    const PxVec3 place = MoveAlong(axes, pose.p, ToPx(position) - lead);
    PxTransform target;
    const bool hasTarget = m_IsKinematic && m_Actor->getKinematicTarget(target);
    m_Actor->setGlobalPose(PxTransform(place, pose.q));
    if (hasTarget)
        m_Actor->setKinematicTarget(PxTransform(target.p + place - pose.p, target.q));
    entry.position = FromPx(MoveAlong(axes, ToPx(entry.position), ToPx(position)));
    entry.shownPosition = position;
    entry.localPosition = transform.GetLocalPosition();
    return true;
}

/// Called when a body leaves another one, whose transform alone has said until now where it is. Things that are thrown
/// out of a car fly off beside it, even when one sees the car half a metre behind where the physics has it.
void Rigidbody::DetachFromCarrier(const Rigidbody& carrier)
{
    const PxTransform way = carrier.GetWayToActor();
    if (!m_InScene || way == PxTransform(PxIdentity))
        return;
    const PxTransform seen = GetTransformPose(*this), place = (way * seen).getNormalized();
    const bool isHeld = m_KinematicFollowsTransform || m_TransformState == kTransformLeads;
    if (isHeld && m_Actor->getNbConstraints() == 0) // what hangs on joints stays where it is
    {
        SyncBatchQueries();
        m_Actor->setGlobalPose(place);
        if (m_IsKinematic)
            SetKinematicTarget(place, true);
        m_TransformState = kTransformMoves; // so that a joint to the carrier doesn't have it catch up again
        ShowAsReleased(carrier);
    }
    const PxTransform pose = m_Actor->getGlobalPose();
    const float rounding = 1e-6F * (10 + pose.p.magnitude());
    if ((place.p - pose.p).magnitude() < rounding && PoseMatches({PxVec3(PxZero), place.q}, {PxVec3(PxZero), pose.q}))
        ForgetMove(GetTransform()); // the new parent has left it where it was
}

/// Shows a released body as if it had always been a body of its own, until the next step. A body that stays kinematic
/// remains where it was let go.
void Rigidbody::ShowAsReleased(const Rigidbody& carrier)
{
    InterpolationEntry* const entry = GetInterpolationEntry();
    const InterpolationEntry* const other = carrier.GetEntryOnItsWay();
    if (!entry || !other)
        return;
    const PxTransform way = ToPx(other->position, other->rotation) * carrier.m_Actor->getGlobalPose().getInverse();
    const PxTransform last = (way * m_Actor->getGlobalPose()).getNormalized();
    const Transform& transform = GetTransform();
    *entry = {.body = this,
              .position = FromPx(last.p),
              .rotation = FromPx(last.q),
              .isRestarted = m_IsKinematic,
              .isShown = true,
              .shownPosition = transform.GetPosition(),
              .shownRotation = transform.GetRotation(),
              .localPosition = transform.GetLocalPosition(),
              .localRotation = transform.GetLocalRotation()};
}

void Rigidbody::WriteBackPose(uint64_t excludedSystems)
{
    m_HasRestedInStep = m_Actor->isSleeping();
    // Sleeping bodies are left alone, unless they were moved before they fell asleep, or by the body above.
    const bool isBehind = m_TransformState == kTransformIsBehind;
    const bool moves = m_TransformState >= kTransformIsWatched || !m_HasRestedInStep ||
                       (m_ParentBody && m_ParentBody->m_TransformState == kTransformMoves);
    m_TransformState = moves ? kTransformMoves : kTransformRests;
    if (!moves)
        return;
    if (!isBehind && FollowsTransform())
    {
        PushTransformToActor(true);
        m_TransformState = kTransformMoves;
        return;
    }
    if (m_Constraints)
        ApplyConstraints();
    ShowAt(m_Actor->getGlobalPose(), excludedSystems);
}

// --- Between steps ---

void Rigidbody::SetInterpolation(uint8_t interpolation)
{
    const InterpolationEntry* entry = GetInterpolationEntry();
    if (interpolation == kDontInterpolate && entry && (entry->isAway || GetEntryOnItsWay()))
    {
        SyncTransforms(); // what scripts have done to the transform counts from where it is shown
        EndWay();         // or else it would stay there
        if (m_TransformState == kTransformIsBehind)
            m_TransformState = kTransformMoves;
    }
    m_Interpolate = interpolation;
    UpdateInterpolationRegistration();
}

void Rigidbody::BeginWay()
{
    InterpolationEntry& entry = *GetInterpolationEntry();
    // What a script moves in FixedUpdate gets there in the step, from where it was shown.
    const bool isBehind =
        m_TransformState == kTransformIsBehind && entry.isShown && !entry.isRestarted && !m_IsKinematic;
    const PxTransform start = isBehind ? ToPx(entry.shownPosition, entry.shownRotation) : m_Actor->getGlobalPose();
    entry.position = FromPx(start.p);
    entry.rotation = FromPx(start.q);
    entry.turnByAnimation = GetPendingForces().turn;
    entry.isShown = entry.isShown && !m_IsKinematic; // the transform of a kinematic body may lead
    entry.isRestarted = entry.isTurned = false;
}

void Rigidbody::ShowOnItsWay(const PxTransform& pose)
{
    if (FollowsTransform())
    {
        InterpolationEntry& entry = *GetInterpolationEntry();
        const PxTransform last = m_Actor->getGlobalPose();
        if (PoseMatches(last, ToPx(entry.position, entry.rotation)) && PoseMatches(last, GetKinematicTarget()))
            return; // it has no way of its own, like what lies in a hand
        EndWay();
        entry.isAway = true;
        entry.homePosition = entry.localPosition;
        entry.homeRotation = entry.localRotation;
    }
    ShowAt(pose, GetPhysicsSystemMask());
}

void Rigidbody::EndWay()
{
    InterpolationEntry& entry = *GetInterpolationEntry();
    const bool wasAway = std::exchange(entry.isAway, false);
    if (!FollowsTransform())
        return ShowAt(m_Actor->getGlobalPose(), GetPhysicsSystemMask());
    if (wasAway)
    {
        const TransformAccess transform = GetTransform().GetTransformAccess();
        const Vector3f position = transform.GetLocalPosition();
        const Quaternionf rotation = transform.GetLocalRotation();
        // What a script has changed meanwhile stays so.
        if (transform.SetLocalPositionAndRotation(position == entry.localPosition ? entry.homePosition : position,
                                                  rotation == entry.localRotation ? entry.homeRotation : rotation,
                                                  {.excludedSystems = GetPhysicsSystemMask()}))
            TransformChangeDispatch::Get().QueueHierarchy(*transform.hierarchy);
    }
    NotePlace(GetTransformPose(*this));
}

void Rigidbody::ShowAt(const PxTransform& pose, uint64_t excludedSystems)
{
    GetTransform().SetPositionAndRotationExcluding(FromPx(pose.p), FromPx(pose.q), excludedSystems);
    NotePlace(pose);
}

void Rigidbody::NotePlace(const PxTransform& pose)
{
    InterpolationEntry* const entry = GetInterpolationEntry();
    if (!entry)
        return;
    const Transform& transform = GetTransform();
    entry->isShown = true;
    entry->lag = 0;
    entry->shownPosition = FromPx(pose.p);
    entry->shownRotation = FromPx(pose.q);
    entry->localPosition = transform.GetLocalPosition();
    entry->localRotation = transform.GetLocalRotation();
    m_PendingForces.turn = Quaternionf::kIdentity;
}

PxTransform Rigidbody::GetPoseAfter(float seconds) const
{
    const Vector3f turn = GetAngularVelocity() * seconds;
    const float angle = Magnitude(turn);
    constexpr float kSmallest = 1e-7F; // smaller turns have no clear axis
    PxTransform pose = m_Actor->getGlobalPose();
    if (angle > kSmallest)
        pose.q = (PxQuat(angle, ToPx(turn / angle)) * pose.q).getNormalized();
    pose.p += ToPx(GetVelocity() * seconds);
    return pose;
}

/// The pose at which an extrapolated body is seen by now, at its present speed: a script may have stopped it. Others
/// are where the last step has left them.
PxTransform Rigidbody::GetPoseAhead() const
{
    const InterpolationEntry* entry = m_Interpolate == kExtrapolate ? GetEntryOnItsWay() : nullptr;
    return entry ? GetPoseAfter(-entry->lag) : m_Actor->getGlobalPose();
}

void Rigidbody::UpdateInterpolationRegistration()
{
    if (m_Interpolate == kDontInterpolate || !m_InScene)
    {
        RemoveInterpolationEntry();
        return;
    }
    if (m_InterpolationIndex != -1)
        return;
    dynamic_array<InterpolationEntry>& entries = m_PhysicsScene->GetInterpolatedBodies();
    m_InterpolationIndex = int32_t(entries.size());
    entries.push_back({.body = this});
}

void Rigidbody::RemoveInterpolationEntry()
{
    if (m_InterpolationIndex == -1)
        return;
    dynamic_array<InterpolationEntry>& entries = m_PhysicsScene->GetInterpolatedBodies();
    Assert(entries[m_InterpolationIndex].body == this, "what a manager keeps knows its own place there");
    entries[m_InterpolationIndex] = entries.back();
    entries[m_InterpolationIndex].body->m_InterpolationIndex = m_InterpolationIndex;
    entries.pop_back();
    m_InterpolationIndex = -1;
}

InterpolationEntry* Rigidbody::GetInterpolationEntry() const
{
    return m_InterpolationIndex == -1 ? nullptr : &m_PhysicsScene->GetInterpolatedBodies()[m_InterpolationIndex];
}

const InterpolationEntry* Rigidbody::GetEntryOnItsWay() const
{
    const InterpolationEntry* entry = GetInterpolationEntry();
    return entry && entry->isShown && m_PhysicsScene->isBetweenSteps ? entry : nullptr;
}

void Rigidbody::RestartInterpolation()
{
    if (InterpolationEntry* entry = GetInterpolationEntry())
    {
        entry->isRestarted = true;
        entry->isShown = entry->isTurned = false;
    }
}

uint32_t Rigidbody::GetAxesMovedTo(const Vector3f& position) const
{
    const InterpolationEntry* entry = FollowsTransform() ? nullptr : GetInterpolationEntry();
    if (entry && entry->isShown)
        return FindAxesBetween(entry->shownPosition, position);
    return m_TransformState == kTransformIsBehind && FindAxesBetween(m_PositionBehind, position) == 0 ? 0 : kAllAxes;
}

bool Rigidbody::IsShownAt(const Quaternionf& rotation) const
{
    const InterpolationEntry* entry = m_IsKinematic ? nullptr : GetInterpolationEntry();
    const bool isShown = entry && entry->isShown;
    return (isShown || m_TransformState == kTransformIsBehind) &&
           PoseMatches(ToPx({}, isShown ? entry->shownRotation : m_RotationBehind), ToPx({}, rotation));
}

// --- Animations ---

void Rigidbody::HandleRootMotion(RootMotionData* motion)
{
    if (!m_Actor || motion->applied)
        return;
    // A script may have turned the transform. Taken over later, that would undo the animation's turn.
    if (HasMovedSinceSync(GetTransform()))
        SyncTransforms();
    const PxTransform pose = m_Actor->getGlobalPose();
    // Its transform doesn't show yet how the last frames, or scripts, have turned the body since the last step.
    const auto turn = [&](const PxQuat& from)
    {
        const PxQuat seen = GetTransformPose(*this).q;
        return FromPx((from * seen.getConjugate() * ToPx(motion->targetRotation)).getNormalized());
    };
    if (m_IsKinematic)
    {
        // The last move may still wait for its step.
        const PxTransform from = motion->teleport ? pose : GetKinematicTarget();
        SetPosition(FromPx(from.p) + motion->deltaPosition, motion->teleport);
        SetRotation(motion->teleport ? motion->targetRotation : turn(from.q), motion->teleport);
        // A body that doesn't wait for the physics is seen there at once: the animator moves the transform, too.
        motion->applied = !motion->teleport;
        return;
    }
    motion->applied = true;
    const float weight = motion->gravityWeight;
    const PxVec3 present = pose.q.rotateInv(m_Actor->getLinearVelocity());
    const float frameRate = GetTimeManager().GetActiveTime().m_InvDeltaTime;
    PxVec3 velocity = pose.q.rotateInv(ToPx(motion->deltaPosition * frameRate));
    velocity.y = weight * present.y + (1 - weight) * velocity.y;
    if (GetUseGravity() && CanBeWoken())
    {
        // Gravity acts once in a step, however many frames there are until then.
        const Vector3f lift = GetPhysicsManager().GetSettings().gravity * (weight - 1);
        AddForce(lift - GetPendingForces().lift, kForce);
        GetPendingForces().lift = lift;
    }
    SetVelocity(FromPx(pose.q.rotate(velocity)));
    const PxQuat from = GetSettledPose().q;
    const Quaternionf to = turn(from);
    MoveRotation(to);
    if (m_InScene)
        GetPendingForces().turn = Normalize(to * Conjugate(FromPx(from)) * GetPendingForces().turn);
}
