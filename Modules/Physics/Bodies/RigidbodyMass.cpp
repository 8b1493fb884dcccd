#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/Joints/Joint.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/VehiclesModuleInterface.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

// A body's mass, where it lies, and what the constraints make of it.

void Rigidbody::UpdateSprungMasses()
{
    VehiclesModuleInterface* vehicles = GetVehiclesModuleInterface();
    if (m_Vehicle && vehicles)
        vehicles->UpdateSprungMasses(*this);
}

void Rigidbody::NotifyVehicleShapesChanged()
{
    VehiclesModuleInterface* vehicles = GetVehiclesModuleInterface();
    if (m_VehicleIndex != -1 && vehicles)
        vehicles->MarkVehicleDirty(m_PhysicsScene->GetHandle(), uint32_t(m_VehicleIndex));
}

void Rigidbody::NotifyShapesChanged()
{
    if (m_PhysicsScene && m_Actor)
        m_PhysicsScene->bodiesToWeigh.PushBack(m_WeighingNode);
}

PxRigidDynamic* Rigidbody::GetWeighedActor() const
{
    if (m_WeighingNode.IsInList())
        const_cast<Rigidbody*>(this)->UpdateMassProperties();
    return m_Actor;
}

void Rigidbody::UpdateMassProperties()
{
    m_WeighingNode.Unlink();
    if (!m_Actor)
        return;
    if (m_IsKinematic)
    {
        m_Actor->setMass(m_Mass);
        return;
    }
    const PxVec3 massCenter = m_Actor->getCMassLocalPose().p;
    ApplyAutomaticMass(*m_Actor, m_Mass, m_ImplicitCom, m_ImplicitTensor);
    KeepPointVelocities(*m_Actor, massCenter);
    UpdateSprungMasses();
    FreezeMotion(); // ApplyConstraints would move the actor back to where the transform is
}

/// Applies a mass frame that was set by hand.
void Rigidbody::ApplyMassFrame()
{
    m_Actor->setMass(m_Mass);
    if (!m_ImplicitCom)
        SetMassCenter(*m_Actor, ToPx(m_CenterOfMass));
    if (!m_ImplicitTensor)
    {
        m_Actor->setMassSpaceInertiaTensor(ToPx(m_InertiaTensor));
        SetInertiaFrame(*m_Actor, ToPx(m_InertiaRotation));
    }
}

/// PhysX's own locks would give way; here the centre of mass is put back, and what is frozen is too heavy to turn.
void Rigidbody::ApplyConstraints()
{
    if (m_Constraints & kFreezePosition)
    {
        const Transform& transform = GetTransform();
        const PxVec3 massCenter = m_Actor->getCMassLocalPose().p;
        const PxTransform pose = m_Actor->getGlobalPose();
        const PxVec3 pinned = ToPx(transform.GetPosition(), transform.GetRotation()).transform(massCenter);
        PxVec3 center = pose.transform(massCenter);
        for (uint32_t axis = 0; axis < 3; ++axis)
            if (m_Constraints & kFreezePositionX << axis)
                center[axis] = pinned[axis];
        m_Actor->setGlobalPose(PxTransform(center - pose.q.rotate(massCenter), pose.q), false);
    }
    FreezeMotion();
}

void Rigidbody::FreezeMotion()
{
    if (m_Constraints & kFreezePosition && !m_IsKinematic)
    {
        PxVec3 velocity = m_Actor->getLinearVelocity();
        for (uint32_t axis = 0; axis < 3; ++axis)
            if (m_Constraints & kFreezePositionX << axis)
                velocity[axis] = 0;
        m_Actor->setLinearVelocity(velocity, false);
    }
    if (m_Constraints & kFreezeRotation)
    {
        const PxQuat toWorld = m_Actor->getGlobalPose().q * m_Actor->getCMassLocalPose().q;
        PxVec3 velocity = toWorld.rotateInv(m_Actor->getAngularVelocity());
        PxVec3 tensor = m_Actor->getMassSpaceInertiaTensor();
        bool hasChanged = false;
        for (uint32_t axis = 0; axis < 3; ++axis)
            if (m_Constraints & kFreezeRotationX << axis && tensor[axis] > 0)
            {
                tensor[axis] = 0; // PhysX takes 0 for infinite
                velocity[axis] = 0;
                hasChanged = true;
            }
        if (!hasChanged)
            return;
        m_Actor->setMassSpaceInertiaTensor(tensor);
        if (!m_IsKinematic)
            m_Actor->setAngularVelocity(toWorld.rotate(velocity));
    }
}

// --- Settings ---

namespace
{
template <class T>
void Store(Rigidbody& body, T& field, const T& value)
{
    if (field == value)
        return;
    field = value;
    ReportObjectChanged(&body);
}

bool IsRefused(const Rigidbody& body, bool isFinite)
{
    if (!isFinite)
        LogErrorObject(body.GetInstanceID(), "A Rigidbody takes finite numbers only.");
    return !isFinite;
}
} // namespace

float Rigidbody::GetMass() const
{
    const PxRigidDynamic* actor = GetWeighedActor();
    return actor ? actor->getMass() : m_Mass;
}

void Rigidbody::SetMass(float mass)
{
    if (IsRefused(*this, !std::isnan(mass)))
        return;
    SyncBatchQueries();
    mass = std::clamp(mass, 1e-7F, 1e9F);
    if (m_Mass != mass)
        WakeUp(); // scales that it sleeps on should notice
    Store(*this, m_Mass, mass);
    if (!m_Actor)
        return;
    if (m_ImplicitTensor)
        UpdateMassProperties();
    else
        m_Actor->setMass(m_Mass);
    UpdateSprungMasses();
}

void Rigidbody::SetDensity(float density)
{
    SyncBatchQueries();
    PxRigidDynamic* actor = GetWeighedActor();
    if (!actor)
        return;
    if (PxRigidBodyExt::updateMassAndInertia(*actor, density)) // without colliders it leaves a mass of its own
        SetMass(actor->getMass());
    ApplyMassFrame(); // values that were set by hand stay
    UpdateMassProperties();
}

void Rigidbody::SetAutomaticCenterOfMass(bool automatic)
{
    SyncBatchQueries();
    if (!automatic && m_ImplicitCom)
        Store(*this, m_CenterOfMass, GetCenterOfMass());
    if (m_ImplicitCom != automatic)
        WakeUp(); // it may tip over
    Store(*this, m_ImplicitCom, automatic);
    UpdateMassProperties();
}

Vector3f Rigidbody::GetCenterOfMass() const
{
    const PxRigidDynamic* actor = GetWeighedActor();
    return actor ? FromPx(actor->getCMassLocalPose().p) : m_CenterOfMass;
}

void Rigidbody::SetCenterOfMass(const Vector3f& center)
{
    if (IsRefused(*this, IsFinite(center)))
        return;
    SyncBatchQueries();
    if (GetCenterOfMass() != center)
        WakeUp(); // it may tip over
    Store(*this, m_CenterOfMass, center);
    Store(*this, m_ImplicitCom, false);
    if (!m_Actor)
        return;
    const PxVec3 massCenter = m_Actor->getCMassLocalPose().p;
    SetMassCenter(*m_Actor, ToPx(center));
    KeepPointVelocities(*m_Actor, massCenter);
    UpdateMassProperties();
}

Vector3f Rigidbody::GetWorldCenterOfMass() const
{
    const Vector3f center = GetCenterOfMass();
    return m_InScene ? FromPx(m_Actor->getGlobalPose().transform(ToPx(center)))
                     : GetTransform().GetLocalToWorldMatrixNoScale().MultiplyPoint3(center);
}

/// Called before the tensor is no longer automatic: what the colliders made of it must outlive the actor.
void Rigidbody::KeepTensor()
{
    if (!m_Actor || !m_ImplicitTensor)
        return;
    ApplyAutomaticMass(*m_Actor, m_Mass, m_ImplicitCom, true); // also for frozen axes
    Store(*this, m_InertiaTensor, FromPx(m_Actor->getMassSpaceInertiaTensor()));
    Store(*this, m_InertiaRotation, FromPx(m_Actor->getCMassLocalPose().q));
}

void Rigidbody::SetAutomaticInertiaTensor(bool automatic)
{
    SyncBatchQueries();
    if (!automatic)
        KeepTensor();
    Store(*this, m_ImplicitTensor, automatic);
    UpdateMassProperties();
}

Vector3f Rigidbody::GetInertiaTensor() const
{
    const PxRigidDynamic* actor = GetWeighedActor();
    return actor ? FromPx(actor->getMassSpaceInertiaTensor()) : m_InertiaTensor;
}

void Rigidbody::SetInertiaTensor(const Vector3f& tensor)
{
    if (!(tensor.x >= 0 && tensor.y >= 0 && tensor.z >= 0))
    {
        LogErrorObject(GetInstanceID(), "Inertia tensor must be greater than or equal to zero in all coordinates.");
        return;
    }
    SyncBatchQueries();
    KeepTensor();
    Store(*this, m_ImplicitTensor, false);
    Store(*this, m_InertiaTensor, tensor);
    if (!m_Actor)
        return;
    m_Actor->setMassSpaceInertiaTensor(ToPx(tensor));
    UpdateMassProperties();
}

Quaternionf Rigidbody::GetInertiaTensorRotation() const
{
    const PxRigidDynamic* actor = GetWeighedActor();
    return actor ? FromPx(actor->getCMassLocalPose().q) : m_InertiaRotation;
}

void Rigidbody::SetInertiaTensorRotation(const Quaternionf& rotation)
{
    if (IsRefused(*this, IsFinite(rotation)))
        return;
    SyncBatchQueries();
    KeepTensor();
    Store(*this, m_ImplicitTensor, false);
    Store(*this, m_InertiaRotation, rotation);
    if (!m_Actor)
        return;
    SetInertiaFrame(*m_Actor, ToPx(rotation));
    UpdateMassProperties();
}

void Rigidbody::SetConstraints(int32_t constraints)
{
    SyncBatchQueries();
    if (m_Constraints == constraints)
        return;
    if (m_Constraints & ~constraints)
        WakeUp();
    Store(*this, m_Constraints, constraints);
    if (!m_Actor)
        return;
    ApplyMassFrame(); // frozen axes have lost their inertia
    UpdateMassProperties();
    UpdateJoints();
}

/// Called when the axes have changed about which it can turn.
void Rigidbody::UpdateJoints()
{
    for (Joint& joint : GetGameObject().GetComponents<Joint>())
        joint.ApplyPreprocessing();
    for (Joint& joint : m_ConnectedJoints)
        joint.ApplyPreprocessing();
}

void Rigidbody::SetFreezeRotation(bool freeze)
{
    SetConstraints(freeze ? m_Constraints | kFreezeRotation : m_Constraints & ~kFreezeRotation);
}

float Rigidbody::GetDrag() const
{
    return m_Actor ? m_Actor->getLinearDamping() : m_Drag;
}

void Rigidbody::SetDrag(float drag)
{
    if (IsRefused(*this, !std::isnan(drag)))
        return;
    SyncBatchQueries();
    Store(*this, m_Drag, drag);
    if (m_Actor)
        m_Actor->setLinearDamping(drag);
}

float Rigidbody::GetAngularDrag() const
{
    return m_Actor ? m_Actor->getAngularDamping() : m_AngularDrag;
}

void Rigidbody::SetAngularDrag(float drag)
{
    if (IsRefused(*this, !std::isnan(drag)))
        return;
    SyncBatchQueries();
    Store(*this, m_AngularDrag, drag);
    if (m_Actor)
        m_Actor->setAngularDamping(drag);
}

bool Rigidbody::GetUseGravity() const
{
    return m_Actor ? !(m_Actor->getActorFlags() & PxActorFlag::eDISABLE_GRAVITY) : m_UseGravity;
}

void Rigidbody::SetUseGravity(bool useGravity)
{
    SyncBatchQueries();
    const bool hasChanged = m_UseGravity != useGravity;
    Store(*this, m_UseGravity, useGravity);
    if (!m_Actor)
        return;
    if (useGravity || hasChanged)
        WakeUp();
    m_Actor->setActorFlag(PxActorFlag::eDISABLE_GRAVITY, !useGravity);
}

void Rigidbody::SetCollisionDetectionMode(CollisionDetectionMode mode)
{
    SyncBatchQueries();
    if (m_CollisionDetection == mode)
        return;
    Store(*this, m_CollisionDetection, mode);
    if (!m_Actor)
        return;
    ApplyCollisionDetectionModeToBody(*m_Actor, mode, m_IsKinematic);
    ApplyCollisionDetectionModeToColliders(m_Actor, mode);
}

void Rigidbody::SetDetectCollisions(bool detect)
{
    SyncBatchQueries();
    if (m_DetectCollisions == detect)
        return;
    Store(*this, m_DetectCollisions, detect);
    for (Collider* collider : GetColliders(m_Actor))
        collider->SetCollisionsDisabled(!detect);
}

void Rigidbody::SetIncludeLayers(uint32_t layers)
{
    SyncBatchQueries();
    if (m_IncludeLayers.m_Bits == layers)
        return;
    Store(*this, m_IncludeLayers, {layers});
    RefilterActorShapes(m_Actor);
    NotifyVehicleShapesChanged();
}

void Rigidbody::SetExcludeLayers(uint32_t layers)
{
    SyncBatchQueries();
    if (m_ExcludeLayers.m_Bits == layers)
        return;
    Store(*this, m_ExcludeLayers, {layers});
    RefilterActorShapes(m_Actor);
    NotifyVehicleShapesChanged();
}

// --- What lives in the actor alone ---

float Rigidbody::GetMaxDepenetrationVelocity() const
{
    SyncBatchQueries();
    return m_Actor ? m_Actor->getMaxDepenetrationVelocity() : 0;
}
void Rigidbody::SetMaxDepenetrationVelocity(float velocity)
{
    SyncBatchQueries();
    if (m_Actor)
        m_Actor->setMaxDepenetrationVelocity(velocity);
}

float Rigidbody::GetMaxLinearVelocity() const
{
    return m_Actor ? m_Actor->getMaxLinearVelocity() : 0;
}
void Rigidbody::SetMaxLinearVelocity(float velocity)
{
    SyncBatchQueries();
    if (m_Actor)
        m_Actor->setMaxLinearVelocity(std::max(velocity, 0.0F)); // PhysX squares it: -1 would count as 1
}

float Rigidbody::GetMaxAngularVelocity() const
{
    return m_Actor ? m_Actor->getMaxAngularVelocity() : 0;
}
void Rigidbody::SetMaxAngularVelocity(float velocity)
{
    SyncBatchQueries();
    if (m_Actor)
        m_Actor->setMaxAngularVelocity(std::max(velocity, 0.0F)); // PhysX squares it: -1 would count as 1
}

float Rigidbody::GetSleepThreshold() const
{
    return m_Actor ? m_Actor->getSleepThreshold() : 0;
}
void Rigidbody::SetSleepThreshold(float threshold)
{
    SyncBatchQueries();
    if (m_Actor)
        m_Actor->setSleepThreshold(threshold);
}

namespace
{
struct SolverIterations
{
    explicit SolverIterations(const PxRigidDynamic* actor)
    {
        if (actor)
            actor->getSolverIterationCounts(position, velocity);
    }
    uint32_t position = 0, velocity = 0;
};
} // namespace

int32_t Rigidbody::GetSolverIterations() const
{
    return int32_t(SolverIterations(m_Actor).position);
}
void Rigidbody::SetSolverIterations(int32_t count)
{
    SyncBatchQueries();
    if (m_Actor)
        m_Actor->setSolverIterationCounts(uint32_t(std::clamp(count, 1, 255)), SolverIterations(m_Actor).velocity);
}

int32_t Rigidbody::GetSolverVelocityIterations() const
{
    SyncBatchQueries();
    return int32_t(SolverIterations(m_Actor).velocity);
}
void Rigidbody::SetSolverVelocityIterations(int32_t count)
{
    SyncBatchQueries();
    if (m_Actor)
        m_Actor->setSolverIterationCounts(SolverIterations(m_Actor).position, uint32_t(std::clamp(count, 1, 255)));
}
