#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Modules/RootMotionData.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

// A body has two poses: where it is in the solver, and where its transform is.

static constexpr float kFarthest = 1000000;

float GetAngle2D(const Quaternionf& rotation)
{
    return rotation.w < 0 ? 2 * std::atan2(-rotation.z, -rotation.w) : 2 * std::atan2(rotation.z, rotation.w);
}

Quaternionf WithAngle2D(const Quaternionf& rotation, float angle)
{
    constexpr float kTrace = 1e-7F; // what faces exactly away would have no angle otherwise
    const float half = 0.5F * (angle - GetAngle2D(rotation));
    if (half == 0)
        return rotation;
    const float w = rotation.z == 0 && rotation.w == 0 ? kTrace : rotation.w;
    return Quaternionf(0, 0, std::sin(half), std::cos(half)) * Quaternionf(rotation.x, rotation.y, rotation.z, w);
}

static Vector2f ToVector2(const Vector3f& v)
{
    return Vector2f(v.x, v.y);
}

/// Whether somebody has moved a transform since: interpolation puts it back there but for rounding.
static bool HasMoved(const Vector3f& position, const Vector3f& from)
{
    constexpr float kSmallestMove = 0.0001F;
    return std::abs(position.x - from.x) > kSmallestMove || std::abs(position.y - from.y) > kSmallestMove;
}

/// Moves ask for it before they look at the body.
static void SyncIfAutomatic()
{
    if (Physics2DManager* manager = GetPhysics2DManager())
        manager->AutoSyncTransforms();
}

// --- Poses ---

Transform2D Rigidbody2D::GetPose() const
{
    SyncIfAutomatic();
    if (m_Body)
        return m_Body->transform;
    const Transform& transform = GetTransform();
    return {ToVector2(transform.GetPosition()), Rotation2D(GetAngle2D(transform.GetRotation()))};
}

Vector2f Rigidbody2D::GetPosition() const
{
    return GetPose().position;
}

float Rigidbody2D::GetRotation() const
{
    SyncIfAutomatic();
    return kRadiansToDegrees * (m_Body ? m_Body->GetAngle() : GetAngle2D(GetTransform().GetRotation()));
}

/// The body has jumped: nothing is to be shown between there and here.
void Rigidbody2D::ResetPoses()
{
    m_MovementState.previous = m_MovementState.shown = m_MovementState.current;
    m_MovementState.isPreviousValid = false;
}

void Rigidbody2D::TakePoseOfTransform()
{
    Pose2D& pose = m_MovementState.current;
    GetTransform().GetPositionAndRotation(pose.position, pose.rotation);
    ResetPoses();
    if (m_Body)
        m_Body->SetTransform(ToVector2(pose.position), GetAngle2D(pose.rotation));
}

void Rigidbody2D::Place(const Vector2f& position, float angle)
{
    m_Body->SetTransform(position, angle);
    m_Body->WakeUp();
}

void Rigidbody2D::SetPosition(const Vector2f& position)
{
    if (!m_Body || !IsFinite(position))
        return;
    const Vector2f limited(std::clamp(position.x, -kFarthest, kFarthest),
                           std::clamp(position.y, -kFarthest, kFarthest));
    Place(limited, m_Body->GetAngle());
    m_MovementState.targetPosition.reset();
    m_MovementState.current.position = Vector3f(limited.x, limited.y, 0);
    ResetPoses();
}

/// `rotation` is what the transform should show.
void Rigidbody2D::TurnTo(float angle, const Quaternionf& rotation)
{
    Place(m_Body->transform.position, angle);
    m_MovementState.targetAngle.reset();
    m_MovementState.previous.rotation = m_MovementState.current.rotation = rotation; // who aims is still on his way
}

void Rigidbody2D::SetRotation(float degrees)
{
    if (!m_Body || !std::isfinite(degrees))
        return;
    const float angle = std::clamp(degrees, -kFarthest, kFarthest) * kDegreesToRadians;
    TurnTo(angle, WithAngle2D(GetTransform().GetRotation(), angle));
}

void Rigidbody2D::SetRotationFromQuaternion(const Quaternionf& rotation)
{
    SetRotation(GetAngle2D(rotation) * kRadiansToDegrees);
}

Vector2f Rigidbody2D::GetPoint(const Vector2f& worldPoint) const
{
    return GetPose().ApplyInverse(worldPoint);
}

Vector2f Rigidbody2D::GetRelativePoint(const Vector2f& bodyPoint) const
{
    return GetPose().Apply(bodyPoint);
}

Vector2f Rigidbody2D::GetVector(const Vector2f& worldVector) const
{
    return GetPose().rotation.ApplyInverse(worldVector);
}

Vector2f Rigidbody2D::GetRelativeVector(const Vector2f& bodyVector) const
{
    return GetPose().rotation.Apply(bodyVector);
}

// --- Moves ---

bool Rigidbody2D::CanMove(const char* operation) const
{
    SyncIfAutomatic();
    if (IsStatic())
        LogWarningObject(GetInstanceID(), "Cannot use '%s' on a static body.", operation);
    return !IsStatic() && m_Body;
}

void Rigidbody2D::MovePosition(const Vector2f& position)
{
    if (CanMove("MovePosition"))
        m_MovementState.targetPosition = position;
}

void Rigidbody2D::MoveToAngle(float angle)
{
    if (CanMove("MoveRotation"))
        m_MovementState.targetAngle = angle;
}

void Rigidbody2D::MoveRotation(float degrees)
{
    MoveToAngle(degrees * kDegreesToRadians);
}

void Rigidbody2D::MoveRotationFromQuaternion(const Quaternionf& rotation)
{
    MoveToAngle(GetAngle2D(rotation));
}

void Rigidbody2D::CancelMoves()
{
    m_MovementState.targetPosition.reset();
    m_MovementState.targetAngle.reset();
}

/// Gives the body its own velocities back after the step for which it had those of its moves.
void Rigidbody2D::FinishMoves()
{
    MovementState2D& state = m_MovementState;
    if (const auto velocity = std::exchange(state.ownVelocity, {}))
    {
        state.targetPosition.reset();
        m_Body->linearVelocity = *velocity;
        m_Body->linearDamping = m_LinearDrag;
        if (SqrMagnitude(*velocity) > 0)
            m_Body->WakeUp();
    }
    if (const auto velocity = std::exchange(state.ownAngularVelocity, {}))
    {
        state.targetAngle.reset();
        m_Body->angularVelocity = *velocity;
        m_Body->angularDamping = m_AngularDrag;
        if (*velocity != 0)
            m_Body->WakeUp();
    }
}

// --- From and to the transform ---

/// Has the body follow an animation. It pushes what is in its way.
void Rigidbody2D::MoveTo(const Pose2D& pose, bool hasMoved, bool hasTurned)
{
    if (hasMoved)
        MovePosition(ToVector2(pose.position));
    if (hasTurned)
        MoveToAngle(GetAngle2D(pose.rotation));
}

/// A parent has moved. The way that is still to be shown comes along: without it, who walks on a ship would be slower.
void Rigidbody2D::GoAlong(const Pose2D& seen, bool hasTurned, bool isAnimated)
{
    MovementState2D& state = m_MovementState;
    const Vector3f way = seen.position - state.shown.position;
    const Quaternionf turn = seen.rotation * Conjugate(state.shown.rotation);
    for (Pose2D* pose : {&state.previous, &state.current})
        *pose = {pose->position + way, turn * pose->rotation};
    // Who faces left turns the other way to the solver. He would swing back otherwise.
    const float angle = std::remainder(GetAngle2D(seen.rotation) - GetAngle2D(state.shown.rotation), kFullTurn);
    state.shown = seen;
    if (isAnimated && m_Body->type == PhysicsBodyType2D::kKinematic)
        return MoveTo(state.current, true, hasTurned);
    m_Body->SetTransform(ToVector2(state.current.position), m_Body->GetAngle() + angle);
    RecalculateContacts();
    if (!isAnimated)
        RebuildJoints();
}

void Rigidbody2D::FollowTransform(bool hasMoved, bool hasTurned, bool hasScaled, bool isAnimated, bool isItself)
{
    if (!m_Body)
        return;
    MovementState2D& state = m_MovementState;
    Pose2D pose;
    GetTransform().GetPositionAndRotation(pose.position, pose.rotation);
    if (!IsFinite(ToVector2(pose.position)) || !std::isfinite(GetAngle2D(pose.rotation)))
        return; // there is no such place: the transform comes back
    // Scripts may only change its depth. It goes on from where it is, which isn't where it is seen.
    if (isItself && state.isPreviousValid)
        hasMoved = hasMoved && HasMoved(pose.position, state.shown.position);
    isAnimated = isAnimated && !m_Body->IsStatic();
    if (hasMoved && !isAnimated)
        state.targetPosition.reset();
    if (hasTurned && !isAnimated)
        state.targetAngle.reset();
    if (!isItself && hasMoved && IsInterpolatedNow(state))
        return GoAlong(pose, hasTurned, isAnimated);
    if (hasMoved || hasTurned)
        state.shown = pose;
    if ((hasMoved || hasTurned) && isAnimated && m_Body->type == PhysicsBodyType2D::kKinematic)
    {
        MoveTo(pose, hasMoved, hasTurned);
    }
    else if (hasMoved || hasTurned)
    {
        m_Body->SetTransform(hasMoved ? ToVector2(pose.position) : m_Body->transform.position,
                             hasTurned ? GetAngle2D(pose.rotation) : m_Body->GetAngle());
        RecalculateContacts();
    }
    if (isAnimated)
        return;
    if (hasMoved)
    {
        state.current = pose;
        ResetPoses();
    }
    else if (hasTurned)
    {
        state.previous.rotation = state.current.rotation = pose.rotation;
    }
    if (hasMoved || hasTurned || hasScaled)
        RebuildJoints();
}

void Rigidbody2D::ResetInvalidPose()
{
    m_Body->SetTransform(Vector2f::kZero, 0);
    m_Body->linearVelocity = Vector2f::kZero;
    m_Body->angularVelocity = 0;
    RebuildJoints();
}

void Rigidbody2D::WriteBackPose(uint64_t excludedSystems)
{
    if (!m_Body || !m_Simulated)
        return;
    MovementState2D& state = m_MovementState;
    Transform& transform = GetTransform();
    if (m_Body->IsAwake() || m_ParentBody || (IsStatic() && transform.GetParent()))
    {
        if (!std::isfinite(m_Body->GetAngle()) || !IsFinite(m_Body->transform.position))
            ResetInvalidPose();
        Pose2D pose;
        transform.GetPositionAndRotation(pose.position, pose.rotation);
        // A kinematic body goes along with its parent, but for what it was told to do itself.
        const bool followsParent =
            m_BodyType == kKinematicRigidbody && m_ParentBody && m_ParentBody->m_Body && !m_ParentBody->IsSleeping();
        if (!followsParent || state.ownVelocity)
        {
            pose.position.x = m_Body->transform.position.x;
            pose.position.y = m_Body->transform.position.y;
        }
        if (!followsParent || state.ownAngularVelocity)
            pose.rotation = WithAngle2D(pose.rotation, m_Body->GetAngle());
        transform.SetPositionAndRotationExcluding(pose.position, pose.rotation, excludedSystems);
        if (followsParent)
            Place(ToVector2(pose.position), GetAngle2D(pose.rotation));
        state.current = state.shown = pose;
    }
    FinishMoves();
}

void Rigidbody2D::HandleRootMotion(RootMotionData* motion)
{
    if (!m_Body || IsStatic() || motion->applied || !(GetTimeManager().GetDeltaTime() > 0))
        return;
    const float angle = GetAngle2D(motion->targetRotation);
    // The last move may still wait for its step, and the transform doesn't show it yet. Figures would turn and walk the
    // slower, the more frames there are.
    const auto turn = [&]
    {
        const float from = m_MovementState.targetAngle.value_or(m_Body->GetAngle());
        MoveToAngle(from + std::remainder(angle - GetAngle2D(GetTransform().GetRotation()), kFullTurn));
    };
    if (m_BodyType == kKinematicRigidbody && motion->teleport)
    {
        // The transform jumps at once, too, without waiting for a step.
        Transform& transform = GetTransform();
        const Vector3f position =
            transform.GetPosition() + Vector3f(motion->deltaPosition.x, motion->deltaPosition.y, 0);
        transform.SetPositionAndRotation(position, WithAngle2D(transform.GetRotation(), angle));
        TakePoseOfTransform();
    }
    else if (m_BodyType == kKinematicRigidbody)
    {
        GetPhysics2DManager()->SyncTransforms(); // a parent that has moved would end the moves
        // The last move may still wait for its step.
        const Vector2f from = m_MovementState.targetPosition.value_or(m_Body->transform.position);
        MovePosition(from + ToVector2(motion->deltaPosition));
        turn();
    }
    else
    {
        GetPhysics2DManager()->SyncTransforms(); // a parent that has moved would end the turn
        if (m_GravityScale > 0 && m_Body->IsDynamic())
        {
            const Physics2DSettings* settings = GetPhysics2DSettings();
            const Vector2f gravity = settings ? settings->GetGravity() : Vector2f::kZero;
            // Gravity acts once in a step, however many frames there are until then.
            const Vector2f lift = m_GravityScale * GetMass() * (motion->gravityWeight - 1) * gravity;
            m_Body->force += lift - std::exchange(m_Body->lift, lift);
        }
        if (!m_Body->IsStatic())
        {
            // The animation sets the velocity, and gravity its share of that along the body's own y axis.
            const Quaternionf rotation = GetTransform().GetRotation();
            const Quaternionf inverse = Conjugate(rotation);
            const Vector3f present(m_Body->linearVelocity.x, m_Body->linearVelocity.y, 0);
            Vector3f velocity =
                RotateVectorByQuat(inverse, motion->deltaPosition * (1 / GetTimeManager().GetDeltaTime()));
            velocity.y += (RotateVectorByQuat(inverse, present).y - velocity.y) * motion->gravityWeight;
            m_Body->linearVelocity = ToVector2(RotateVectorByQuat(rotation, velocity));
        }
        turn();
    }
    m_Body->WakeUp();
    motion->applied = true;
}

// --- Motion ---

Vector2f Rigidbody2D::GetVelocity() const
{
    return m_Body && !IsStatic() ? m_Body->linearVelocity : Vector2f::kZero;
}

void Rigidbody2D::SetVelocity(const Vector2f& velocity)
{
    if (IsStatic())
        return LogWarningObject(GetInstanceID(), "Cannot use 'velocity' on a static body.");
    if (!m_Body || m_Body->IsStatic())
        return;
    if (SqrMagnitude(velocity) > 0)
        m_Body->WakeUp();
    m_Body->linearVelocity = velocity;
}

float Rigidbody2D::GetAngularVelocity() const
{
    return m_Body && !IsStatic() ? m_Body->angularVelocity * kRadiansToDegrees : 0;
}

void Rigidbody2D::SetAngularVelocity(float degreesPerSecond)
{
    if (IsStatic())
        return LogWarningObject(GetInstanceID(), "Cannot use 'angularVelocity' on a static body.");
    if (!m_Body || m_Body->IsStatic() || m_Body->flags & PhysicsBody2D::kFixedRotation)
        return;
    if (degreesPerSecond != 0)
        m_Body->WakeUp();
    m_Body->angularVelocity = degreesPerSecond * kDegreesToRadians;
}

Vector2f Rigidbody2D::GetPointVelocity(const Vector2f& worldPoint) const
{
    SyncIfAutomatic();
    return m_Body && !IsStatic() ? m_Body->GetVelocityAt(worldPoint) : Vector2f::kZero;
}

Vector2f Rigidbody2D::GetRelativePointVelocity(const Vector2f& bodyPoint) const
{
    return GetPointVelocity(GetRelativePoint(bodyPoint));
}

void Rigidbody2D::Sleep()
{
    CompositeCollider2D::MergeChanged(); // merging later would wake the body again
    if (m_Body)
        m_Body->PutToSleep();
}

void Rigidbody2D::WakeUp()
{
    if (m_Body)
        m_Body->WakeUp();
}

// --- Forces ---

bool Rigidbody2D::CanFeelForce() const
{
    return m_Body && m_BodyType == kDynamicRigidbody && m_Body->IsDynamic();
}

void Rigidbody2D::AddForce(const Vector2f& force, ForceMode2D mode)
{
    if (!CanFeelForce())
        return;
    if (!m_Body->IsAwake())
        m_Body->WakeUp();
    if (mode == kForce2D)
        m_Body->force += force;
    else if (mode == kImpulse2D)
        m_Body->linearVelocity += m_Body->inverseMass * force;
}

void Rigidbody2D::AddRelativeForce(const Vector2f& force, ForceMode2D mode)
{
    if (m_Body)
        AddForce(m_Body->transform.rotation.Apply(force), mode);
}

void Rigidbody2D::AddForceAtPosition(const Vector2f& force, const Vector2f& position, ForceMode2D mode)
{
    if (!CanFeelForce())
        return;
    AddForce(force, mode);
    AddTorque(Cross(position - m_Body->GetWorldCenter(), force), mode);
}

void Rigidbody2D::AddTorque(float torque, ForceMode2D mode)
{
    if (!CanFeelForce())
        return;
    if (!m_Body->IsAwake())
        m_Body->WakeUp();
    if (mode == kForce2D)
        m_Body->torque += torque;
    else if (mode == kImpulse2D)
        m_Body->angularVelocity += m_Body->inverseInertia * torque;
}

void Rigidbody2D::SetTotalForce(const Vector2f& force)
{
    if (m_Body && m_Body->IsDynamic())
        m_Body->force = force;
}

void Rigidbody2D::SetTotalTorque(float torque)
{
    if (m_Body && m_Body->IsDynamic())
        m_Body->torque = torque;
}

// --- Mass ---

Vector2f Rigidbody2D::GetCenterOfMass() const
{
    return m_Body && !IsStatic() ? m_Body->sweep.localCenter : Vector2f::kZero;
}

void Rigidbody2D::SetCenterOfMass(const Vector2f& center)
{
    if (!m_Body || !IsFinite(center))
        return;
    const Vector2f before = GetCenterOfMass();
    m_MassSettings.customCenterOfMass = center;
    m_MassSettings.hasCustomCenterOfMass = true;
    m_Body->ResetMassData();
    if (before != center)
        m_Body->WakeUp(); // it may tip over
}

Vector2f Rigidbody2D::GetWorldCenterOfMass() const
{
    return m_Body && !IsStatic() ? m_Body->GetWorldCenter() : Vector2f::kZero;
}

float Rigidbody2D::GetInertia() const
{
    if (!m_Body || IsStatic())
        return 0;
    return m_MassSettings.hasCustomInertia ? m_MassSettings.customInertia : m_Body->inertia;
}

void Rigidbody2D::SetInertia(float inertia)
{
    if (!m_Body || std::isnan(inertia))
        return;
    m_MassSettings.customInertia = std::clamp(inertia, 0.0001F, kFarthest);
    m_MassSettings.hasCustomInertia = true;
    m_Body->ResetMassData();
}
