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
#include "Runtime/Modules/RootMotionData.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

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
    if (m_Actor->getKinematicTarget(target) && !PoseMatches(target, m_Actor->getGlobalPose()))
        return target;
    SyncTransformsIfAutomatic(); // it stands, or only a collider has changed: its transform may lead elsewhere
    return m_Actor->getKinematicTarget(target) ? target : m_Actor->getGlobalPose();
}

void Rigidbody::SetKinematicTarget(const PxTransform& target, bool followsTransform)
{
    if (m_InScene)
        m_Actor->setKinematicTarget(target);
    m_KinematicFollowsTransform = followsTransform;
}

void Rigidbody::SetPosition(const Vector3f& position, bool teleport, bool followsTransform)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, position))
        return;
    if (m_IsKinematic)
        SetKinematicTarget(PxTransform(ToPx(position), GetKinematicTarget().q), followsTransform);
    if (!m_IsKinematic || (teleport && followsTransform))
        RestartInterpolation();
    if (teleport)
        m_Actor->setGlobalPose(PxTransform(ToPx(position), m_Actor->getGlobalPose().q));
}

void Rigidbody::SetRotation(const Quaternionf& rotation, bool teleport, bool followsTransform)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, rotation))
        return;
    if (m_IsKinematic)
        SetKinematicTarget(PxTransform(GetKinematicTarget().p, ToPx(rotation)), followsTransform);
    if (!m_IsKinematic || (teleport && followsTransform))
        RestartInterpolation();
    if (teleport)
        m_Actor->setGlobalPose(PxTransform(m_Actor->getGlobalPose().p, ToPx(rotation)));
}

void Rigidbody::MovePosition(const Vector3f& position)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, position))
        return;
    if (m_IsKinematic)
        SetKinematicTarget(PxTransform(ToPx(position), GetKinematicTarget().q), false);
    else
        m_Actor->setGlobalPose(PxTransform(ToPx(position), m_Actor->getGlobalPose().q));
}

void Rigidbody::MoveRotation(const Quaternionf& rotation)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, rotation))
        return;
    if (m_IsKinematic)
        SetKinematicTarget(PxTransform(GetKinematicTarget().p, ToPx(rotation)), false);
    else
        m_Actor->setGlobalPose(PxTransform(m_Actor->getGlobalPose().p, ToPx(rotation)));
}

void Rigidbody::Move(const Vector3f& position, const Quaternionf& rotation)
{
    SyncBatchQueries();
    if (!m_Actor || !IsValid(*this, position) || !IsValid(*this, rotation))
        return;
    if (m_IsKinematic)
        SetKinematicTarget(ToPx(position, rotation), false);
    else
        m_Actor->setGlobalPose(ToPx(position, rotation));
}

// --- From and to the transform ---

void Rigidbody::SyncPoseFromTransform()
{
    const PxTransform pose = GetTransformPose(*this);
    if (!m_Actor || !IsPlace(pose))
        return;
    SyncBatchQueries();
    m_Actor->setGlobalPose(pose);
    if (m_IsKinematic && m_Actor->getScene())
        SetKinematicTarget(pose, true);
}

void Rigidbody::PushTransformToActor(bool teleport)
{
    if (!m_Actor)
        return;
    const PxTransform pose = ToPx(TakePlaceOfTransform(), GetTransform().GetRotation());
    if (!IsPlace(pose))
        return;
    SyncBatchQueries();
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

void Rigidbody::WriteBackPose(uint64_t excludedSystems)
{
    if (IsSleeping() && (!m_ParentBody || !m_ParentBody->m_Actor || m_ParentBody->IsSleeping()))
        return;
    if (m_KinematicFollowsTransform && m_IsKinematic)
    {
        PushTransformToActor(true);
        return;
    }
    if (m_Constraints)
        ApplyConstraints();
    ShowAt(m_Actor->getGlobalPose(), excludedSystems);
}

void Rigidbody::ShowAt(const PxTransform& pose, uint64_t excludedSystems)
{
    GetTransform().SetPositionAndRotationExcluding(FromPx(pose.p), FromPx(pose.q), excludedSystems);
    if (InterpolationEntry* entry = GetInterpolationEntry())
        entry->shownPosition = GetTransform().GetPosition();
}

Vector3f Rigidbody::TakePlaceOfTransform()
{
    Vector3f place = GetTransform().GetPosition();
    InterpolationEntry* entry = GetInterpolationEntry();
    if (!entry)
        return place;
    Vector3f& shown = entry->shownPosition;
    if (m_IsKinematic)
        return shown = place;
    const Vector3f actor = FromPx(m_Actor->getGlobalPose().p);
    const float rounding = 1e-6F * (100 + Magnitude(place)); // by parents that are turned and far away
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(place[axis] - shown[axis]) <= rounding)
            place[axis] = actor[axis];
        else
            shown[axis] = NAN;
    return place;
}

// --- Between steps ---

void Rigidbody::SetInterpolation(uint8_t interpolation)
{
    m_Interpolate = interpolation;
    UpdateInterpolationRegistration();
}

void Rigidbody::EndWay()
{
    const bool leads = m_IsKinematic && m_KinematicFollowsTransform;
    PxTransform pose = leads ? GetKinematicTarget() : m_Actor->getGlobalPose();
    if (HasMovedSinceSync(GetTransform()))
    {
        if (GetTransform().GetPosition() != GetInterpolationEntry()->shownPosition)
            return;
        pose.q = ToPx(GetTransform().GetRotation()); // it was only turned
    }
    ShowAt(pose, GetPhysicsSystemMask());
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

InterpolationEntry* Rigidbody::GetInterpolationEntry() const
{
    return m_InterpolationIndex != -1 ? &m_PhysicsScene->GetInterpolatedBodies()[m_InterpolationIndex] : nullptr;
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

void Rigidbody::RestartInterpolation()
{
    if (InterpolationEntry* entry = GetInterpolationEntry())
        entry->isRestarted = true;
}

// --- Animations ---

void Rigidbody::HandleRootMotion(RootMotionData* motion)
{
    if (!m_Actor || motion->applied)
        return;
    motion->applied = true;
    SyncTransformsIfAutomatic();
    const PxTransform pose = m_Actor->getGlobalPose();
    // There may be several frames until the next step, and the transform doesn't show the turns of the last ones yet:
    // without them, a figure would turn slower the more frames there are.
    const auto turn = [&](const PxQuat& from)
    {
        const PxQuat seen = GetTransformPose(*this).q;
        return FromPx((from * seen.getConjugate() * ToPx(motion->targetRotation)).getNormalized());
    };
    if (m_IsKinematic)
    {
        const PxTransform from = GetKinematicTarget();
        SetPosition(FromPx(from.p) + motion->deltaPosition, motion->teleport);
        SetRotation(turn(from.q), motion->teleport);
        return;
    }
    const float weight = motion->gravityWeight;
    const PxVec3 present = pose.q.rotateInv(m_Actor->getLinearVelocity());
    const float frameRate = GetTimeManager().GetActiveTime().m_InvDeltaTime;
    PxVec3 velocity = pose.q.rotateInv(ToPx(motion->deltaPosition * frameRate));
    velocity.y = weight * present.y + (1 - weight) * velocity.y;
    if (GetUseGravity() && CanBeWoken())
    {
        // Gravity acts once in a step, however many frames there are until then: lifted in each, figures would rise.
        const Vector3f lift = GetPhysicsManager().GetSettings().gravity * (weight - 1);
        AddForce(lift - GetPendingForces().lift, kForce);
        GetPendingForces().lift = lift;
    }
    SetVelocity(FromPx(pose.q.rotate(velocity)));
    MoveRotation(turn(pose.q));
}
