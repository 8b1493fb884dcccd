#include "Modules/Physics/Articulations/ArticulationBody.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(ArticulationBody, "Physics")

template <class TransferFunction>
void ArticulationBody::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(5);
    transfer.Transfer(m_Mass, "m_Mass", kMetaNotAnimatable);
    transfer.Transfer(m_ParentAnchorPosition, "m_ParentAnchorPosition");
    transfer.Transfer(m_ParentAnchorRotation, "m_ParentAnchorRotation");
    transfer.Transfer(m_AnchorPosition, "m_AnchorPosition");
    transfer.Transfer(m_AnchorRotation, "m_AnchorRotation");
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
        transfer.Transfer(m_MatchAnchors, "m_ComputeParentAnchor");
    transfer.Transfer(m_MatchAnchors, "m_MatchAnchors", kMetaNotAnimatable);
    transfer.Align();
    TransferEnum(transfer, m_Joint.type, "m_ArticulationJointType");
    TransferEnum(transfer, m_Joint.linearX, "m_LinearX");
    TransferEnum(transfer, m_Joint.linearY, "m_LinearY");
    TransferEnum(transfer, m_Joint.linearZ, "m_LinearZ");
    TransferEnum(transfer, m_Joint.swingY, "m_SwingY");
    TransferEnum(transfer, m_Joint.swingZ, "m_SwingZ");
    TransferEnum(transfer, m_Joint.twist, "m_Twist");
    transfer.Transfer(m_Joint.xDrive, "m_XDrive");
    transfer.Transfer(m_Joint.yDrive, "m_YDrive");
    transfer.Transfer(m_Joint.zDrive, "m_ZDrive");
    transfer.Transfer(m_LinearDamping, "m_LinearDamping");
    transfer.Transfer(m_AngularDamping, "m_AngularDamping");
    transfer.Transfer(m_JointFriction, "m_JointFriction");
    transfer.Transfer(m_CenterOfMass, "m_CenterOfMass");
    transfer.Transfer(m_InertiaTensor, "m_InertiaTensor");
    transfer.Transfer(m_InertiaRotation, "m_InertiaRotation");
    transfer.Transfer(m_IncludeLayers, "m_IncludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ExcludeLayers, "m_ExcludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ImplicitCom, "m_ImplicitCom", kMetaNotAnimatable);
    transfer.Transfer(m_ImplicitTensor, "m_ImplicitTensor", kMetaNotAnimatable);
    transfer.Transfer(m_Immovable, "m_Immovable", kMetaNotAnimatable);
    transfer.Transfer(m_UseGravity, "m_UseGravity", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(m_CollisionDetectionMode, "m_CollisionDetectionMode", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(ArticulationBody)

static float ClampMass(float mass)
{
    return std::isnan(mass) ? 1e-7F : std::clamp(mass, 1e-7F, 1e9F);
}

void ArticulationBody::CheckConsistency()
{
    Super::CheckConsistency();
    m_Mass = ClampMass(m_Mass);
    for (float* const resistance : {&m_LinearDamping, &m_AngularDamping, &m_JointFriction})
        if (std::isnan(*resistance))
            *resistance = 0;
    RepairMassCenter(m_CenterOfMass, m_ImplicitCom);
    RepairInertia(m_InertiaTensor, m_InertiaRotation, m_ImplicitTensor);
    for (ArticulationDrive* drive : {&m_Joint.xDrive, &m_Joint.yDrive, &m_Joint.zDrive})
    {
        if (!drive->IsFinite())
            *drive = {};
        drive->OrderLimits();
    }
    UpdateJoint(true);
}

void ArticulationBody::Reset()
{
    Super::Reset();
    m_Mass = 1;
    m_ParentAnchorPosition = m_AnchorPosition = Vector3f::kZero;
    m_ParentAnchorRotation = m_AnchorRotation = kFromXToY;
    m_MatchAnchors = true;
    m_Joint = {};
    m_LinearDamping = m_AngularDamping = m_JointFriction = 0.05F;
    m_CenterOfMass = Vector3f::kZero;
    m_InertiaTensor = Vector3f::kOne;
    m_InertiaRotation = Quaternionf::kIdentity;
    m_IncludeLayers = m_ExcludeLayers = {};
    m_ImplicitCom = m_ImplicitTensor = m_UseGravity = true;
    m_Immovable = false;
    m_CollisionDetectionMode = 0;
    UpdateJointFrames(); // the link may be there already
}

void ArticulationBody::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!m_Link || (mode != kAwakeDefault && !(mode & kAwakeAnimated)))
        return;
    SyncBatchQueries(); // its values have changed
    UpdateJoint(true);
    SetMass(m_Mass);
    SetUseGravity(m_UseGravity);
    if (!GetInboundJoint())
        SetImmovable(m_Immovable);
    m_Link->setLinearDamping(m_LinearDamping);
    m_Link->setAngularDamping(m_AngularDamping);
    ApplyMassFrame();
    ApplyCollisionDetectionModeToBody(*m_Link, m_CollisionDetectionMode, false);
    ApplyCollisionDetectionModeToColliders(m_Link, m_CollisionDetectionMode);
}

void ArticulationBody::SupportedMessagesDidChange(uint32_t messageMask)
{
    ::UpdateContactReports(m_Link);
    PhysicsSceneRecord* scene = m_Link ? GetPhysicsSceneForGameObject(GetGameObject()) : nullptr;
    if (scene && messageMask >> kOnTriggerStay.GetID() & 1)
        scene->triggers.AddStayReceiver(GetGameObject());
}

/// Refuses invalid numbers, which would spread to all that the articulation touches.
bool ArticulationBody::IsRefused(bool isFinite) const
{
    if (!isFinite)
        LogErrorObject(GetInstanceID(), "An ArticulationBody takes finite numbers only.");
    return !isFinite;
}

// --- Mass ---

void ArticulationBody::SetMass(float mass)
{
    mass = ClampMass(mass);
    if (m_Mass != mass)
        WakeUp(); // the arm that holds it may sink
    Store(m_Mass, mass);
    if (!m_Link)
        return;
    if (m_ImplicitTensor)
        UpdateMassAndInertia();
    else
        m_Link->setMass(m_Mass);
}

void ArticulationBody::UpdateMassAndInertia()
{
    if (!m_Link)
        return;
    const PxVec3 massCenter = m_Link->getCMassLocalPose().p;
    ApplyAutomaticMass(*m_Link, m_Mass, m_ImplicitCom, m_ImplicitTensor);
    if (!GetInboundJoint()) // the others go as their joints do
        KeepPointVelocities(*m_Link, massCenter);
}

static bool IsTensorValid(const ArticulationBody& body, const Vector3f& tensor)
{
    constexpr float kEpsilon = std::numeric_limits<float>::epsilon();
    const bool isValid = tensor.x > kEpsilon && tensor.y > kEpsilon && tensor.z > kEpsilon;
    if (!isValid)
        LogErrorObject(body.GetInstanceID(), "Inertia tensor must be greater than zero in all coordinates.");
    return isValid;
}

/// Applies a mass frame that was set by hand.
void ArticulationBody::ApplyMassFrame()
{
    if (!m_ImplicitTensor)
    {
        if (IsTensorValid(*this, m_InertiaTensor))
        {
            m_Link->setMassSpaceInertiaTensor(ToPx(m_InertiaTensor));
            UpdateMassAndInertia();
        }
        SetInertiaFrame(*m_Link, ToPx(m_InertiaRotation));
    }
    if (!m_ImplicitCom)
    {
        SetMassCenter(*m_Link, ToPx(m_CenterOfMass));
        UpdateMassAndInertia();
    }
}

void ArticulationBody::SetAutomaticCenterOfMass(bool automatic)
{
    if (m_Link && !automatic && m_ImplicitCom)
        Store(m_CenterOfMass, GetCenterOfMass());
    if (m_ImplicitCom != automatic)
        WakeUp();
    Store(m_ImplicitCom, automatic);
    UpdateMassAndInertia();
}

void ArticulationBody::ResetCenterOfMass()
{
    if (m_Link)
        SetAutomaticCenterOfMass(true);
}

Vector3f ArticulationBody::GetCenterOfMass() const
{
    return m_Link ? FromPx(m_Link->getCMassLocalPose().p) : Vector3f::kZero;
}

void ArticulationBody::SetCenterOfMass(const Vector3f& center)
{
    if (IsRefused(IsFinite(center)))
        return;
    if (GetCenterOfMass() != center)
        WakeUp();
    Store(m_CenterOfMass, center);
    Store(m_ImplicitCom, false);
    if (!m_Link)
        return;
    SetMassCenter(*m_Link, ToPx(center));
    UpdateMassAndInertia();
}

Vector3f ArticulationBody::GetWorldCenterOfMass() const
{
    return m_Link ? FromPx(m_Link->getGlobalPose().transform(m_Link->getCMassLocalPose().p)) : Vector3f::kZero;
}

/// Called before the tensor is no longer automatic: what the colliders made of it must outlive the link.
void ArticulationBody::KeepTensor()
{
    if (!m_Link || !m_ImplicitTensor)
        return;
    Store(m_InertiaTensor, GetInertiaTensor());
    Store(m_InertiaRotation, GetInertiaTensorRotation());
}

void ArticulationBody::SetAutomaticInertiaTensor(bool automatic)
{
    if (!automatic)
        KeepTensor();
    Store(m_ImplicitTensor, automatic);
    UpdateMassAndInertia();
}

void ArticulationBody::ResetInertiaTensor()
{
    if (m_Link)
        SetAutomaticInertiaTensor(true);
}

Vector3f ArticulationBody::GetInertiaTensor() const
{
    return m_Link ? FromPx(m_Link->getMassSpaceInertiaTensor()) : Vector3f::kZero;
}

void ArticulationBody::SetInertiaTensor(const Vector3f& tensor)
{
    if (!IsTensorValid(*this, tensor) || IsRefused(IsFinite(tensor)))
        return;
    KeepTensor();
    Store(m_ImplicitTensor, false);
    Store(m_InertiaTensor, tensor);
    if (!m_Link)
        return;
    m_Link->setMassSpaceInertiaTensor(ToPx(tensor));
    UpdateMassAndInertia();
}

Quaternionf ArticulationBody::GetInertiaTensorRotation() const
{
    return m_Link ? FromPx(m_Link->getCMassLocalPose().q) : Quaternionf::kIdentity;
}

void ArticulationBody::SetInertiaTensorRotation(const Quaternionf& rotation)
{
    if (!m_Link || IsRefused(IsFinite(rotation)))
        return;
    KeepTensor();
    Store(m_InertiaRotation, rotation);
    Store(m_ImplicitTensor, false);
    SetInertiaFrame(*m_Link, ToPx(rotation));
}

// --- Other settings ---

void ArticulationBody::SetLinearDamping(float damping)
{
    Store(m_LinearDamping, damping);
    if (m_Link)
        m_Link->setLinearDamping(damping);
}

void ArticulationBody::SetAngularDamping(float damping)
{
    Store(m_AngularDamping, damping);
    if (m_Link)
        m_Link->setAngularDamping(damping);
}

bool ArticulationBody::GetUseGravity() const
{
    return !m_Link || !(m_Link->getActorFlags() & PxActorFlag::eDISABLE_GRAVITY);
}

void ArticulationBody::SetUseGravity(bool useGravity)
{
    const bool hasChanged = m_UseGravity != useGravity;
    Store(m_UseGravity, useGravity);
    if (!m_Link)
        return;
    if (useGravity || hasChanged)
        WakeUp();
    m_Link->setActorFlag(PxActorFlag::eDISABLE_GRAVITY, !useGravity);
}

void ArticulationBody::SetCollisionDetectionMode(int32_t mode)
{
    if (mode == m_CollisionDetectionMode)
        return;
    Store(m_CollisionDetectionMode, mode);
    if (!m_Link)
        return;
    ApplyCollisionDetectionModeToBody(*m_Link, mode, false);
    ApplyCollisionDetectionModeToColliders(m_Link, mode);
}

void ArticulationBody::SetLayers(BitField& layers, uint32_t bits)
{
    if (layers.m_Bits == bits)
        return;
    layers.m_Bits = bits;
    ReportObjectChanged(this);
    RefilterActorShapes(m_Link);
}

float ArticulationBody::GetMaxAngularVelocity() const
{
    return m_Link ? m_Link->getMaxAngularVelocity() : 0;
}

void ArticulationBody::SetMaxAngularVelocity(float velocity)
{
    if (m_Link)
        m_Link->setMaxAngularVelocity(std::max(velocity, 0.0F)); // PhysX squares it: -1 would count as 1
}

float ArticulationBody::GetMaxLinearVelocity() const
{
    return m_Link ? m_Link->getMaxLinearVelocity() : 0;
}

void ArticulationBody::SetMaxLinearVelocity(float velocity)
{
    if (m_Link)
        m_Link->setMaxLinearVelocity(std::max(velocity, 0.0F)); // PhysX squares it: -1 would count as 1
}

float ArticulationBody::GetMaxDepenetrationVelocity() const
{
    return m_Link ? m_Link->getMaxDepenetrationVelocity() : 0;
}

void ArticulationBody::SetMaxDepenetrationVelocity(float velocity)
{
    if (m_Link)
        m_Link->setMaxDepenetrationVelocity(velocity);
}

float ArticulationBody::GetSleepThreshold() const
{
    return m_Articulation ? m_Articulation->getSleepThreshold() : 0;
}

void ArticulationBody::SetSleepThreshold(float threshold)
{
    if (m_Articulation)
        m_Articulation->setSleepThreshold(threshold);
}

namespace
{
struct SolverIterations
{
    uint32_t forPositions = 0;
    uint32_t forVelocities = 0;
};

SolverIterations GetIterations(const PxArticulationReducedCoordinate* articulation)
{
    SolverIterations iterations;
    if (articulation)
        articulation->getSolverIterationCounts(iterations.forPositions, iterations.forVelocities);
    return iterations;
}

uint32_t ClampIterations(int32_t count)
{
    return uint32_t(std::clamp(count, 1, 255));
}
} // namespace

int32_t ArticulationBody::GetSolverIterations() const
{
    return int32_t(GetIterations(m_Articulation).forPositions);
}

void ArticulationBody::SetSolverIterations(int32_t count)
{
    if (m_Articulation)
        m_Articulation->setSolverIterationCounts(ClampIterations(count), GetIterations(m_Articulation).forVelocities);
}

int32_t ArticulationBody::GetSolverVelocityIterations() const
{
    return int32_t(GetIterations(m_Articulation).forVelocities);
}

void ArticulationBody::SetSolverVelocityIterations(int32_t count)
{
    if (m_Articulation)
        m_Articulation->setSolverIterationCounts(GetIterations(m_Articulation).forPositions, ClampIterations(count));
}
