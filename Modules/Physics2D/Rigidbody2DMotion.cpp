#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Joints/Joint2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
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

constexpr float kSmallestMove = 0.0001F;

static bool HasMoved(const Vector3f& position, const Vector3f& from, float least = kSmallestMove)
{
    return std::abs(position.x - from.x) > least || std::abs(position.y - from.y) > least;
}

/// How far rounding in the parents' transforms may move a position. Even a slow door moves farther in a frame.
static float GetRounding(const Vector3f& position)
{
    constexpr float kRounding = 5e-7F, kNearby = 10;
    return std::min(kRounding * (kNearby + std::max(std::abs(position.x), std::abs(position.y))), kSmallestMove);
}

static bool HasTurned(const Quaternionf& rotation, const Quaternionf& from)
{
    constexpr float kSmallestTurn = 1e-5F;
    const auto differs = [&](float sign) // opposite quaternions are the same rotation
    {
        return std::abs(rotation.x - sign * from.x) > kSmallestTurn ||
               std::abs(rotation.y - sign * from.y) > kSmallestTurn ||
               std::abs(rotation.z - sign * from.z) > kSmallestTurn ||
               std::abs(rotation.w - sign * from.w) > kSmallestTurn;
    };
    return differs(1) && differs(-1);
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
    return kRadiansToDegrees * (m_Body ? GetAngle() : GetAngle2D(GetTransform().GetRotation()));
}

/// The body has jumped: nothing is to be shown between there and here.
void Rigidbody2D::ResetPoses()
{
    m_MovementState.previous = m_MovementState.current;
    m_MovementState.isPreviousValid = false;
    m_MovementState.isTurned = false;
}

void Rigidbody2D::TakePoseOfTransform()
{
    Pose2D& pose = m_MovementState.current;
    GetTransform().GetPositionAndRotation(pose.position, pose.rotation);
    m_MovementState.shown = pose;
    ResetPoses();
    if (m_Body)
        SetPose(ToVector2(pose.position), GetAngle2D(pose.rotation));
}

bool Rigidbody2D::IsSeenOnItsWay() const
{
    return m_Body && m_MovementState.isPreviousValid &&
           !HasMoved(GetTransform().GetPosition(), m_MovementState.shown.position);
}

/// Moves the transform to where the body is, unless a script has put it elsewhere.
void Rigidbody2D::ShowCurrentPose()
{
    const bool isSeenWithParent = m_ParentBody && m_BodyType == kKinematicRigidbody && !m_MovementState.isAhead;
    if (!m_Body || isSeenWithParent)
        return;
    Transform& transform = GetTransform();
    Pose2D& shown = m_MovementState.shown;
    if (HasMoved(transform.GetPosition(), shown.position))
        return;
    const Pose2D& pose = m_MovementState.current;
    const Quaternionf seen = transform.GetRotation();
    // A script may have turned it meanwhile, which the body doesn't know yet.
    const bool isTurned = HasTurned(seen, shown.rotation);
    transform.SetPositionAndRotationExcluding({pose.position.x, pose.position.y, transform.GetPosition().z},
                                              isTurned ? seen : pose.rotation, GetPhysics2DManager()->GetSystemMask());
    shown = {pose.position, isTurned ? shown.rotation : pose.rotation};
}

/// Turns a body with joints the shorter way: when 180 degrees go on at -180, what hangs on it must not whirl around.
void Rigidbody2D::SetPose(const Vector2f& position, float angle)
{
    const float way = m_Body->joints ? angle - m_Body->GetAngle() : 0;
    m_WholeTurns = std::abs(way) > kPi ? way - std::remainder(way, kFullTurn) : 0;
    m_Body->SetTransform(position, angle - m_WholeTurns);
}

void Rigidbody2D::Place(const Vector2f& position, float angle)
{
    SetPose(position, angle);
    m_Body->WakeUp();
}

void Rigidbody2D::SetPosition(const Vector2f& position)
{
    if (!m_Body || !IsFinite(position))
        return;
    const Vector2f limited(std::clamp(position.x, -kFarthest, kFarthest),
                           std::clamp(position.y, -kFarthest, kFarthest));
    const Vector2f from = m_Body->transform.position;
    Place(limited, GetAngle());
    MovementState2D& state = m_MovementState;
    state.targetPosition.reset();
    state.isAhead = true;
    state.isPlaced = false;
    state.shown.position = GetTransform().GetPosition(); // wherever a script has just put it, this comes later
    for (const int axis : {0, 1})
        if (limited[axis] != from[axis]) // along the other one, its interpolation goes on
            state.previous.position[axis] = state.current.position[axis] = limited[axis];
    if (!IsInterpolatedNow(state) || (limited.x != from.x && limited.y != from.y))
        ResetPoses();
}

/// `rotation` is what the transform should show.
void Rigidbody2D::TurnTo(float angle, const Quaternionf& rotation)
{
    Place(m_Body->transform.position, angle);
    MovementState2D& state = m_MovementState;
    state.targetAngle.reset();
    const Quaternionf turn = rotation * Conjugate(state.current.rotation);
    state.previous.rotation = Normalize(turn * state.previous.rotation);
    state.current.rotation = rotation;
    state.shown.rotation = GetTransform().GetRotation(); // however a script has just turned it, this comes later
    state.isAhead = true;
    state.isTurned = false;
    if (!IsInterpolatedNow(state))
        ResetPoses();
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

/// Takes the pose along with something else.
static void Carry(Pose2D& pose, const Pose2D& from, const Pose2D& to, bool isWayTurned = true)
{
    const Quaternionf turn = to.rotation * Conjugate(from.rotation);
    const Vector3f way = pose.position - from.position;
    pose.position = to.position + (isWayTurned ? RotateVectorByQuat(turn, way) : way);
    pose.rotation = turn * pose.rotation;
}

void Rigidbody2D::GoAlong(const Pose2D& seen)
{
    MovementState2D& state = m_MovementState;
    // Dynamic ones that are shown on their way fly on as fast, and the same way.
    const bool isWayTurned = m_BodyType == kKinematicRigidbody || !IsInterpolatedNow(state);
    const Quaternionf turn = seen.rotation * Conjugate(state.shown.rotation);
    const Vector2f before = ToVector2(state.current.position);
    for (Pose2D* pose : {&state.previous, &state.current})
        Carry(*pose, state.shown, seen, isWayTurned);
    if (state.targetPosition)
    {
        const Vector2f way = *state.targetPosition - before;
        state.targetPosition = ToVector2(state.current.position + RotateVectorByQuat(turn, {way.x, way.y, 0}));
    }
    if (state.targetAngle)
        *state.targetAngle += GetAngle2D(turn);
    state.isPlaced |= !IsInterpolatedNow(state); // others have a way of their own
}

void Rigidbody2D::GoTo(const Pose2D& seen, bool hasMoved, bool hasTurned)
{
    MovementState2D& state = m_MovementState;
    if (hasTurned)
    {
        state.current.rotation = seen.rotation;
        state.targetAngle.reset();
    }
    const Vector3f &to = seen.position, &from = state.shown.position;
    const float rounding = GetRounding(to);
    const bool isMovedAlong[] = {std::abs(to.x - from.x) > rounding, std::abs(to.y - from.y) > rounding};
    // Where it is shown ahead, it was elsewhere in the last step.
    constexpr float kJump = 10; // a transform that moved this many times the lead was placed, not pushed
    const Vector3f before = state.current.position, lead = GetPoseAhead(state).position - before;
    const bool isPushed = Magnitude(ToVector2(to - from)) < kJump * Magnitude(ToVector2(lead));
    if (IsInterpolatedNow(state) && (isPushed || !(isMovedAlong[0] && isMovedAlong[1])))
    {
        for (const int axis : {0, 1})
            if (isMovedAlong[axis])
                state.previous.position[axis] = state.current.position[axis] = to[axis] - (isPushed ? lead[axis] : 0);
        if (state.targetPosition)
            *state.targetPosition += ToVector2(state.current.position - before);
        state.isTurned |= hasTurned;
        return;
    }
    if (hasMoved)
    {
        state.current.position = to;
        state.targetPosition.reset();
        state.isPlaced = true;
    }
    ResetPoses();
}

void Rigidbody2D::GoOnTurning()
{
    MovementState2D& state = m_MovementState;
    if (!std::exchange(state.isTurned, false) || !m_Body)
        return;
    const float spin = IsSleeping() ? 0 : m_Body->angularVelocity + state.spinByAnimation;
    const Quaternionf seen = state.current.rotation;
    const auto getRotationAfter = [&](float seconds) { return WithAngle2D(seen, GetAngle2D(seen) + spin * seconds); };
    state.previous.rotation = getRotationAfter(state.lag - m_PhysicsScene->lastSimulationStep);
    state.current.rotation = getRotationAfter(state.lag);
    SetPose(m_Body->transform.position, GetAngle() + spin * state.lag);
}

void Rigidbody2D::FollowTransform(bool hasMoved, bool hasTurned, bool hasScaled, bool isAnimated, bool hasMovedItself,
                                  dynamic_array<Joint2D*>& jointsToRebuild)
{
    if (!m_Body)
        return;
    MovementState2D& state = m_MovementState;
    Pose2D pose;
    GetTransform().GetPositionAndRotation(pose.position, pose.rotation);
    if (!IsFinite(ToVector2(pose.position)) || !std::isfinite(GetAngle2D(pose.rotation)))
    {
        state.isAhead = true; // there is no such place: the transform comes back
        return;
    }
    // Changing only the depth of a body, or its parent, isn't meant to hold it back.
    hasMoved = hasMoved && HasMoved(pose.position, state.shown.position, GetRounding(pose.position));
    hasTurned = hasTurned && HasTurned(pose.rotation, state.shown.rotation);
    isAnimated = isAnimated && !m_Body->IsStatic();
    if (!isAnimated && (hasMoved || hasTurned || hasScaled))
        for (Joint2D* joint : GetJoints())
        {
            joint->DestroyJoint(false); // measures its angle before the bodies jump
            jointsToRebuild.push_back(joint);
        }
    if (!hasMoved && !hasTurned)
        return;
    if (isAnimated && m_Body->type == PhysicsBodyType2D::kKinematic)
    {
        // It pushes what is in its way.
        if (hasMoved)
            MovePosition(ToVector2(pose.position));
        if (hasTurned)
            MoveToAngle(GetAngle2D(pose.rotation));
        state.shown = pose;
        return;
    }
    state.isCarried = !hasMovedItself;
    if (isAnimated)
        state.current = {hasMoved ? pose.position : state.current.position,
                         hasTurned ? pose.rotation : state.current.rotation};
    else if (hasMovedItself)
        GoTo(pose, hasMoved, hasTurned);
    else
        GoAlong(pose);
    state.shown = pose;
    const float before = GetAngle();
    float angle = hasTurned ? GetAngle2D(state.current.rotation) : before;
    if (!hasMovedItself) // a wheel on a wagon goes on counting its turns
        angle = before + std::remainder(angle - before, kFullTurn);
    SetPose(ToVector2(state.current.position), angle);
    RecalculateContacts();
}

bool Rigidbody2D::GoBeside(const Rigidbody2D& leader)
{
    MovementState2D& state = m_MovementState;
    const MovementState2D& other = leader.m_MovementState;
    if (!IsInterpolatedNow(other) || !leader.IsSeenOnItsWay())
        return false;
    GetTransform().GetPositionAndRotation(state.shown.position, state.shown.rotation);
    state.previous = state.current = state.shown;
    Carry(state.previous, other.shown, other.previous);
    Carry(state.current, other.shown, other.current);
    SetPose(ToVector2(state.current.position), GetAngle2D(state.current.rotation));
    state.isPreviousValid = true;
    state.isPlaced = false;
    return true;
}

void Rigidbody2D::CatchUpWith(const Rigidbody2D& other)
{
    const MovementState2D &state = m_MovementState, &leader = other.m_MovementState;
    // On a ship, or one below the other: both keep their ways.
    const bool goTogether = leader.isCarried && (state.isCarried || other.m_ParentBody == this);
    if (state.isPlaced && m_BodyType == kDynamicRigidbody && !leader.isPlaced && !goTogether)
        GoBeside(other);
}

void Rigidbody2D::FlyOff()
{
    const Rigidbody2D* carrier = m_ParentBody;
    if (!carrier && !HasMoved(GetTransform().GetPosition(), m_MovementState.placeInHand))
        carrier = m_MovementState.lastCarrier;
    while (carrier && carrier->m_Body && !GoBeside(*carrier)) // a hand may have a body of its own
        carrier = carrier->m_ParentBody;
}

void Rigidbody2D::ResetInvalidPose()
{
    SetPose(Vector2f::kZero, 0);
    m_Body->linearVelocity = Vector2f::kZero;
    m_Body->angularVelocity = 0;
    RebuildJoints();
}

void Rigidbody2D::WriteBackPose(uint64_t excludedSystems)
{
    MovementState2D& state = m_MovementState;
    const bool isAhead = std::exchange(state.isAhead, false);
    state.isPlaced = state.isCarried = false;
    state.lastCarrier = {};
    if (!m_Body)
        return;
    Transform& transform = GetTransform();
    const bool hasMovingFrame = m_ParentBody || (IsStatic() && transform.GetParent());
    if (!m_Simulated && !isAhead)
    {
        if (hasMovingFrame)
            TakePoseOfTransform();
        return;
    }
    state.spinByAnimation = std::exchange(state.isAnimated, false) ? m_Body->angularVelocity : 0;
    const bool wasAwake = std::exchange(state.wasAwake, m_Body->IsAwake());
    if (m_Body->IsAwake() || wasAwake || hasMovingFrame || isAhead)
    {
        if (!std::isfinite(GetAngle()) || !IsFinite(m_Body->transform.position))
            ResetInvalidPose();
        Pose2D pose;
        transform.GetPositionAndRotation(pose.position, pose.rotation);
        // A kinematic body goes along with its parent, but for what it was told to do itself.
        const bool followsParent = m_BodyType == kKinematicRigidbody && m_ParentBody && m_ParentBody->m_Body &&
                                   m_ParentBody->m_Body->IsAwake();
        if (!followsParent || state.ownVelocity)
        {
            pose.position.x = m_Body->transform.position.x;
            pose.position.y = m_Body->transform.position.y;
        }
        if (!followsParent || state.ownAngularVelocity)
            pose.rotation = WithAngle2D(pose.rotation, GetAngle());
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
    // The last move may still wait for its step, and the transform doesn't show it yet. It counts also when a script
    // has turned the transform meanwhile.
    const float waiting = m_MovementState.targetAngle.value_or(GetAngle()) - GetAngle();
    const auto turn = [&]
    {
        GoOnTurning();
        const float from = GetAngle() + waiting;
        const float seen = GetAngle2D(GetTransform().GetRotation());
        MoveToAngle(from + std::remainder(angle - seen, 2 * kPi));
        m_MovementState.isAnimated = true;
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
