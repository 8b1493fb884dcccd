#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <limits>

// --- Velocities ---

Vector3f Rigidbody::GetVelocity() const
{
    const PxRigidDynamic* actor = GetWeighedActor();
    return actor ? FromPx(actor->getLinearVelocity()) : Vector3f::kZero;
}

void Rigidbody::SetVelocity(const Vector3f& velocity)
{
    SyncBatchQueries();
    if (!m_Actor)
        return;
    if (m_IsKinematic)
    {
        LogWarningObject(GetInstanceID(), "Setting linear velocity of a kinematic body is not supported.");
        return;
    }
    if (!IsFinite(velocity))
    {
        LogErrorObject(GetInstanceID(), "A velocity must consist of finite numbers.");
        return;
    }
    PxVec3 free = ToPx(velocity);
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (m_Constraints & kFreezePositionX << axis)
            free[axis] = 0;
    GetWeighedActor()->setLinearVelocity(free);
}

Vector3f Rigidbody::GetAngularVelocity() const
{
    return m_Actor ? FromPx(m_Actor->getAngularVelocity()) : Vector3f::kZero;
}

void Rigidbody::SetAngularVelocity(const Vector3f& velocity)
{
    SyncBatchQueries();
    if (!m_Actor)
        return;
    if (m_IsKinematic)
    {
        LogWarningObject(GetInstanceID(), "Setting angular velocity of a kinematic body is not supported.");
        return;
    }
    if (!IsFinite(velocity))
    {
        LogErrorObject(GetInstanceID(), "A velocity must consist of finite numbers.");
        return;
    }
    PxVec3 free = ToPx(velocity);
    if (m_Constraints & kFreezeRotation)
    {
        const PxQuat frame = ToPx(GetTransform().GetRotation()) * GetWeighedActor()->getCMassLocalPose().q;
        free = frame.rotateInv(free);
        for (uint32_t axis = 0; axis < 3; ++axis)
            if (m_Constraints & kFreezeRotationX << axis)
                free[axis] = 0;
        free = frame.rotate(free);
    }
    GetWeighedActor()->setAngularVelocity(free);
}

Vector3f Rigidbody::GetPointVelocity(const Vector3f& worldPoint) const
{
    const PxRigidDynamic* actor = GetWeighedActor();
    return actor ? FromPx(PxRigidBodyExt::getVelocityAtPos(*actor, ToPx(worldPoint))) : Vector3f::kZero;
}

Vector3f Rigidbody::GetRelativePointVelocity(const Vector3f& offset) const
{
    return m_Actor ? GetPointVelocity(FromPx(m_Actor->getGlobalPose().p) + offset) : Vector3f::kZero;
}

bool Rigidbody::IsSleeping() const
{
    return m_Actor && m_InScene && m_Actor->isSleeping();
}

void Rigidbody::Sleep()
{
    if (!m_Actor || !m_InScene || m_IsKinematic)
        return;
    m_Actor->putToSleep();
    m_PendingForces = {};
}

void Rigidbody::WakeUp()
{
    if (CanBeWoken())
        m_Actor->wakeUp();
}

// --- Forces ---

bool Rigidbody::CanFeelForce(const Vector3f& force, const Vector3f& position) const
{
    if (!CanBeWoken() || force == Vector3f::kZero)
        return false;
    const bool isValid = IsFinite(force) && IsFinite(position);
    if (!isValid)
        LogErrorObject(GetInstanceID(), "A force must consist of finite numbers.");
    return isValid;
}

PendingForces& Rigidbody::GetPendingForces()
{
    const uint32_t step = m_PhysicsScene->GetStepCount();
    if (m_PendingForces.step != step)
        m_PendingForces = {.step = step};
    return m_PendingForces;
}

void Rigidbody::AddForce(const Vector3f& force, ForceMode mode)
{
    SyncBatchQueries();
    if (!CanFeelForce(force))
        return;
    // By the mass that is stored: the actor's may be another one.
    const Vector3f scaled = mode == kVelocityChange || mode == kAcceleration ? force * m_Mass : force;
    const bool isImpulse = mode == kImpulse || mode == kVelocityChange;
    GetWeighedActor()->addForce(ToPx(scaled), isImpulse ? PxForceMode::eIMPULSE : PxForceMode::eFORCE);
    (isImpulse ? GetPendingForces().impulse : GetPendingForces().force) += scaled;
}

void Rigidbody::AddRelativeForce(const Vector3f& force, ForceMode mode)
{
    SyncTransformsIfAutomatic();
    if (m_Actor)
        AddForce(FromPx(m_Actor->getGlobalPose().q.rotate(ToPx(force))), mode);
}

void Rigidbody::AddTorque(const Vector3f& torque, ForceMode mode)
{
    SyncBatchQueries();
    if (!CanFeelForce(torque))
        return;
    GetWeighedActor()->addTorque(ToPx(torque), ToPx(mode)); // PhysX divides at once
    GetPendingForces().GetTorqueOf(mode) += torque;
}

void Rigidbody::AddRelativeTorque(const Vector3f& torque, ForceMode mode)
{
    SyncTransformsIfAutomatic();
    if (m_Actor)
        AddTorque(FromPx(m_Actor->getGlobalPose().q.rotate(ToPx(torque))), mode);
}

void Rigidbody::AddForceAtPosition(const Vector3f& force, const Vector3f& position, ForceMode mode)
{
    SyncTransformsIfAutomatic();
    if (!CanFeelForce(force, position))
        return;
    const bool isScaled = mode == kVelocityChange || mode == kAcceleration;
    const bool isImpulse = mode == kImpulse || mode == kVelocityChange;
    AddForce(force, mode);
    AddTorque(Cross(position - GetWorldCenterOfMass(), isScaled ? force * m_Mass : force),
              isImpulse ? kImpulse : kForce);
}

void Rigidbody::AddExplosionForce(float force, const Vector3f& position, float radius, float upwards, ForceMode mode)
{
    if (!CanFeelForce(Vector3f(force, 0, 0), position))
        return;
    SyncTransformsIfAutomatic();
    Vector3f closest;
    float squaredDistance, unused;
    ClosestPointOnBounds(position, closest, squaredDistance);
    const Vector3f source(position.x, position.y - upwards, position.z);
    if (upwards != 0)
        ClosestPointOnBounds(source, closest, unused);

    constexpr float kSmallest = 1e-5F;
    const float strength = radius > kSmallest ? 1 - std::min(1.0F, std::sqrt(squaredDistance) / radius) : 1;
    Vector3f direction = closest - source;
    if (const float length = Magnitude(direction); length > kSmallest)
        direction /= length;
    else if (direction = GetWorldCenterOfMass() - source; Magnitude(direction) <= kSmallest)
        direction = Vector3f::kYAxis;
    AddForceAtPosition(direction * (strength * force), closest, mode);
}

/// Returns null when there are none, and when the step has no length.
const PendingForces* Rigidbody::FindPendingForces(float step) const
{
    if (step == 0)
        LogErrorObject(GetInstanceID(), "Delta time cannot be 0!");
    return step != 0 && m_InScene && m_PendingForces.step == m_PhysicsScene->GetStepCount() ? &m_PendingForces
                                                                                            : nullptr;
}

Vector3f Rigidbody::GetAccumulatedForce(float step) const
{
    const PendingForces* pending = FindPendingForces(step);
    return pending ? pending->GetForceFor(step) : Vector3f::kZero;
}

Vector3f Rigidbody::GetAccumulatedTorque(float step) const
{
    const PendingForces* pending = FindPendingForces(step);
    return pending ? pending->GetTorqueFor(step, *GetWeighedActor()) : Vector3f::kZero;
}

// --- Queries ---

bool Rigidbody::ClosestPointOnBounds(const Vector3f& point, Vector3f& closest, float& squaredDistance) const
{
    if (!m_Actor)
        return false;
    if (m_Actor->getNbShapes() == 0)
    {
        closest = GetWorldCenterOfMass();
        squaredDistance = SqrMagnitude(closest - point);
        return true;
    }
    closest = point;
    squaredDistance = std::numeric_limits<float>::infinity();
    for (uint32_t i = 0; i < m_Actor->getNbShapes(); ++i)
    {
        PxShape* shape;
        m_Actor->getShapes(&shape, 1, i);
        const AABB bounds = FromPx(PxShapeExt::getWorldBounds(*shape, *m_Actor, 1));
        const Vector3f candidate = bounds.ClosestPoint(point);
        const float distance = SqrMagnitude(candidate - point);
        if (distance < squaredDistance)
        {
            closest = candidate;
            squaredDistance = distance;
        }
    }
    return true;
}

/// All layers that the body collides with.
static QueryMask GetSweepMask(const Rigidbody& body, QueryTriggerInteraction triggers)
{
    return {.layers = GetPhysicsManager().GetLayerCollisionMask(body.GetGameObject().GetLayer()), .triggers = triggers};
}

bool Rigidbody::SweepTest(const Vector3f& direction, float distance, QueryTriggerInteraction triggers,
                          RaycastHit& hit) const
{
    return m_InScene && SceneQuery::SweepBody(*this, direction, distance, GetSweepMask(*this, triggers), hit);
}

dynamic_array<RaycastHit> Rigidbody::SweepTestAll(const Vector3f& direction, float distance,
                                                  QueryTriggerInteraction triggers) const
{
    return m_InScene ? SceneQuery::SweepBodyAll(*this, direction, distance, GetSweepMask(*this, triggers))
                     : dynamic_array<RaycastHit>();
}
