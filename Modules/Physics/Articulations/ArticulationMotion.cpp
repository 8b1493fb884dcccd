#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Transform/Transform.h"

#include <limits>

static bool IsVelocityValid(const ArticulationBody& body, const Vector3f& velocity)
{
    if (!IsFinite(velocity))
        LogErrorObject(body.GetInstanceID(), "A velocity must consist of finite numbers.");
    return IsFinite(velocity);
}

Vector3f ArticulationBody::GetVelocity() const
{
    return m_Link ? FromPx(m_Link->getLinearVelocity()) : Vector3f::kZero;
}

void ArticulationBody::SetVelocity(const Vector3f& velocity)
{
    if (IsSimulated() && IsVelocityValid(*this, velocity))
        m_Link->setLinearVelocity(ToPx(velocity));
}

Vector3f ArticulationBody::GetAngularVelocity() const
{
    return m_Link ? FromPx(m_Link->getAngularVelocity()) : Vector3f::kZero;
}

void ArticulationBody::SetAngularVelocity(const Vector3f& velocity)
{
    if (IsSimulated() && IsVelocityValid(*this, velocity))
        m_Link->setAngularVelocity(ToPx(velocity));
}

Vector3f ArticulationBody::GetPointVelocity(const Vector3f& worldPoint) const
{
    return m_Link ? FromPx(PxRigidBodyExt::getVelocityAtPos(*m_Link, ToPx(worldPoint))) : Vector3f::kZero;
}

Vector3f ArticulationBody::GetRelativePointVelocity(const Vector3f& offset) const
{
    return m_Link ? GetPointVelocity(FromPx(m_Link->getGlobalPose().p) + offset) : Vector3f::kZero;
}

/// Finds the closest point of the shapes as they lie around the transform, which may not be where the link is.
Vector3f ArticulationBody::GetClosestPoint(const Vector3f& point) const
{
    PxVec3 closest = ToPx(point);
    float smallest = std::numeric_limits<float>::max();
    const Transform& transform = GetTransform();
    const PxTransform pose = ToPx(transform.GetPosition(), transform.GetRotation());
    for (uint32_t i = 0; m_Link && i < m_Link->getNbShapes(); ++i)
    {
        PxShape* shape;
        m_Link->getShapes(&shape, 1, i);
        PxVec3 candidate = ToPx(point);
        const float distance = PxGeometryQuery::pointDistance(ToPx(point), shape->getGeometry().any(),
                                                              pose * shape->getLocalPose(), &candidate);
        if (distance < 0 || distance >= smallest) // PhysX can't tell for meshes
            continue;
        smallest = distance;
        closest = distance == 0 ? ToPx(point) : candidate;
    }
    return FromPx(closest);
}

bool ArticulationBody::IsSleeping() const
{
    return !IsSimulated() || m_Articulation->isSleeping();
}

void ArticulationBody::Sleep()
{
    if (!IsSimulated())
        return;
    m_Articulation->putToSleep();
}

void ArticulationBody::WakeUp()
{
    if (IsSimulated())
        m_Articulation->wakeUp(); // even if it is awake: it might fall asleep in the next step
}

// --- Forces ---

bool ArticulationBody::CanFeelForce(const Vector3f& force, const Vector3f& position) const
{
    if (!IsSimulated() || force == Vector3f::kZero)
        return false;
    const bool isValid = IsFinite(force) && IsFinite(position);
    if (!isValid)
        LogErrorObject(GetInstanceID(), "A force must consist of finite numbers.");
    return isValid;
}

static uint32_t GetStepCount(const ArticulationBody& body)
{
    const PhysicsSceneRecord* scene = GetPhysicsSceneForGameObject(body.GetGameObject());
    return scene ? scene->GetStepCount() : 0;
}

PendingForces& ArticulationBody::GetPendingForces()
{
    const uint32_t step = GetStepCount(*this);
    if (m_PendingForces.step != step)
        m_PendingForces = {.step = step};
    return m_PendingForces;
}

void ArticulationBody::AddForce(const Vector3f& force, ForceMode mode)
{
    if (!CanFeelForce(force))
        return;
    SyncBatchQueries();
    m_Link->addForce(ToPx(force), ToPx(mode));
    const Vector3f scaled = mode == kVelocityChange || mode == kAcceleration ? force * m_Mass : force;
    const bool isImpulse = mode == kImpulse || mode == kVelocityChange;
    (isImpulse ? GetPendingForces().impulse : GetPendingForces().force) += scaled;
}

void ArticulationBody::AddTorque(const Vector3f& torque, ForceMode mode)
{
    if (!CanFeelForce(torque))
        return;
    SyncBatchQueries();
    m_Link->addTorque(ToPx(torque), ToPx(mode));
    GetPendingForces().GetTorqueOf(mode) += torque;
}

void ArticulationBody::AddRelativeForce(const Vector3f& force, ForceMode mode)
{
    if (!CanFeelForce(force))
        return;
    const PxTransform pose = m_Link->getGlobalPose();
    const Vector3f worldForce = FromPx(pose.rotate(ToPx(force)));
    AddForce(worldForce, mode);
    AddTorque(Cross(FromPx(pose.p) - GetWorldCenterOfMass(), worldForce), mode);
}

void ArticulationBody::AddRelativeTorque(const Vector3f& torque, ForceMode mode)
{
    if (m_Link)
        AddTorque(FromPx(m_Link->getGlobalPose().rotate(ToPx(torque))), mode);
}

void ArticulationBody::AddForceAtPosition(const Vector3f& force, const Vector3f& position, ForceMode mode)
{
    if (mode == kAcceleration || mode == kVelocityChange)
        return LogErrorObject(GetInstanceID(),
                              "Acceleration and Velocity Change aren't supported by the AddForceAtPosition function");
    if (!CanFeelForce(force, position))
        return;
    AddForce(force, mode);
    AddTorque(Cross(position - GetWorldCenterOfMass(), force), mode);
}

/// Returns null when there are none, and when the step has no length.
const PendingForces* ArticulationBody::FindPendingForces(float step) const
{
    if (step == 0)
        LogError("Delta time cannot be 0!");
    return step != 0 && IsSimulated() && m_PendingForces.step == GetStepCount(*this) ? &m_PendingForces : nullptr;
}

Vector3f ArticulationBody::GetAccumulatedForce(float step) const
{
    const PendingForces* pending = FindPendingForces(step);
    return pending ? pending->GetForceFor(step) : Vector3f::kZero;
}

Vector3f ArticulationBody::GetAccumulatedTorque(float step) const
{
    const PendingForces* pending = FindPendingForces(step);
    return pending ? pending->GetTorqueFor(step, *m_Link) : Vector3f::kZero;
}
