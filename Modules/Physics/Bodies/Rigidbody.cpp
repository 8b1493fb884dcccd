#include "Modules/Physics/Bodies/Rigidbody.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/TransformSync.h"
#include "Modules/Physics/VehiclesModuleInterface.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/RootMotionData.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

REGISTER_NATIVE_CLASS(Rigidbody, "Physics", {.initialize = &Rigidbody::InitializeClass})

static constexpr float kSmallestMass = 1e-7F, kLargestMass = 1e9F;

void Rigidbody::InitializeClass()
{
    GetMessageHandler().Register<Rigidbody, &Rigidbody::HandleRootMotion>(kOnAnimatorMoveBuiltin);
}

namespace
{
/// Settings that only the actor keeps.
struct ActorState
{
    explicit ActorState(const PxRigidDynamic& actor)
        : massCenter(actor.getCMassLocalPose().p)
        , velocity(actor.getLinearVelocity())
        , angularVelocity(actor.getAngularVelocity())
        , sleepThreshold(actor.getSleepThreshold())
        , maxAngularVelocity(actor.getMaxAngularVelocity())
        , maxLinearVelocity(actor.getMaxLinearVelocity())
        , maxDepenetrationVelocity(actor.getMaxDepenetrationVelocity())
    {
        actor.getSolverIterationCounts(iterations, velocityIterations);
    }

    /// The velocities are left to the body, whose constraints they must obey.
    void ApplyTo(PxRigidDynamic& actor) const
    {
        actor.setSolverIterationCounts(iterations, velocityIterations);
        actor.setSleepThreshold(sleepThreshold);
        actor.setMaxAngularVelocity(maxAngularVelocity);
        actor.setMaxLinearVelocity(maxLinearVelocity);
        actor.setMaxDepenetrationVelocity(maxDepenetrationVelocity);
    }

    PxVec3 massCenter, velocity, angularVelocity;
    float sleepThreshold, maxAngularVelocity, maxLinearVelocity, maxDepenetrationVelocity;
    uint32_t iterations, velocityIterations;
};
} // namespace

template <class TransferFunction>
void Rigidbody::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(4);
    transfer.Transfer(m_Mass, "m_Mass");
    transfer.Transfer(m_Drag, "m_Drag");
    transfer.Transfer(m_AngularDrag, "m_AngularDrag");
    transfer.Transfer(m_CenterOfMass, "m_CenterOfMass");
    transfer.Transfer(m_InertiaTensor, "m_InertiaTensor");
    transfer.Transfer(m_InertiaRotation, "m_InertiaRotation");
    transfer.Transfer(m_IncludeLayers, "m_IncludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ExcludeLayers, "m_ExcludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ImplicitCom, "m_ImplicitCom", kMetaNotAnimatable);
    transfer.Transfer(m_ImplicitTensor, "m_ImplicitTensor", kMetaNotAnimatable);
    transfer.Transfer(m_UseGravity, "m_UseGravity");
    transfer.Transfer(m_IsKinematic, "m_IsKinematic");
    transfer.Transfer(m_Interpolate, "m_Interpolate");
    transfer.Align();
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
    {
        bool freezeRotation = true;
        transfer.Transfer(freezeRotation, "m_FreezeRotation");
        m_Constraints = freezeRotation ? kFreezeRotation : 0;
    }
    else
    {
        transfer.Transfer(m_Constraints, "m_Constraints", kMetaHidden | kMetaSetOfBits | kMetaNotAnimatable);
    }
    TransferEnum(transfer, m_CollisionDetection, "m_CollisionDetection", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(Rigidbody)

void Rigidbody::CheckConsistency()
{
    Super::CheckConsistency();
    m_Mass = m_Mass > kSmallestMass ? std::min(m_Mass, kLargestMass) : kSmallestMass;
    for (float* const drag : {&m_Drag, &m_AngularDrag})
        if (std::isnan(*drag))
            *drag = 0;
    RepairMassCenter(m_CenterOfMass, m_ImplicitCom);
    RepairInertia(m_InertiaTensor, m_InertiaRotation, m_ImplicitTensor);
}

void Rigidbody::Reset()
{
    Super::Reset();
    m_IncludeLayers = m_ExcludeLayers = {};
    m_Interpolate = kDontInterpolate;
    if (m_Actor)
    {
        SetMass(1);
        SetAngularDrag(0.05F);
        SetDrag(0);
        SetConstraints(0);
        SetIsKinematic(false);
        SetUseGravity(true);
        SetCollisionDetectionMode(kDetectDiscrete);
        return;
    }
    m_Mass = 1;
    m_Drag = 0;
    m_AngularDrag = 0.05F;
    m_CenterOfMass = Vector3f::kZero;
    m_InertiaTensor = Vector3f::kOne;
    m_InertiaRotation = Quaternionf::kIdentity;
    m_ImplicitCom = m_ImplicitTensor = m_UseGravity = m_DetectCollisions = true;
    m_IsKinematic = false;
    m_Constraints = 0;
    m_CollisionDetection = kDetectDiscrete;
}

// --- Life ---

void Rigidbody::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!GetGameObjectPtr())
        return;
    const bool isActive = GetGameObject().IsActive();
    SetBodyNotifications(*this, isActive);
    if (m_Actor && m_InScene == isActive) // not new: only its values have changed
    {
        SyncBatchQueries();
        SetIsKinematic(m_IsKinematic);
        ApplySettings();
        ApplyCollisionDetectionModeToColliders(m_Actor, m_CollisionDetection);
        RefilterActorShapes(m_Actor);
        NotifyVehicleShapesChanged();
    }
    Create(isActive);
    if (!m_Actor)
        return;
    UpdateInterpolationRegistration();
    if (isActive && mode != kAwakeAnimated)
        SyncPoseFromTransform();
    if (!m_IsKinematic)
        m_KinematicFollowsTransform = false;

    if (mode & kAwakeActivated)
        GetTransform().BroadcastMessage(kRigidbodyAdded, MessageArgument(this));
    if (isActive)
        UpdateParentBody();
    if (mode & kAwakeInstantiated)
        UpdateParentOfDescendants(nullptr);
    if (!m_InScene)
        return;
    m_PhysicsScene->AddBody(*this);
    ReconnectJoints(m_ConnectedJoints);
}

void Rigidbody::Deactivate(DeactivateOperation operation)
{
    SetBodyNotifications(*this, false);
    m_ParentBody = nullptr;
    if (m_PhysicsScene)
        m_PhysicsScene->RemoveBody(*this);
    if (operation == kWillDestroyGameObjectDeactivate)
        return; // the bodies and joints below go, too
    UpdateParentOfDescendants(this);
    Create(false);
}

void Rigidbody::MainThreadCleanup()
{
    ReleaseActor(false);
    while (!m_NonConvexColliders.IsEmpty())
        m_NonConvexColliders.GetFirstNode().Unlink();
    while (!m_ConnectedJoints.IsEmpty())
        m_ConnectedJoints.GetFirstNode().Unlink();
    Super::MainThreadCleanup();
}

void Rigidbody::SupportedMessagesDidChange(uint32_t messageMask)
{
    ::UpdateContactReports(m_Actor);
    if (m_PhysicsScene && messageMask >> kOnTriggerStay.GetID() & 1)
        m_PhysicsScene->triggers.AddStayReceiver(GetGameObject());
}

// --- The actor ---

namespace
{
PxRigidDynamic* CreateActor(Rigidbody& body)
{
    PxRigidDynamic* actor = GetPhysicsSDK()->createRigidDynamic(PxTransform(PxIdentity));
    if (!actor)
        return nullptr;
    const PhysicsSettings& settings = GetPhysicsManager().GetSettings();
    actor->userData = static_cast<Object*>(&body);
    actor->setSolverIterationCounts(uint32_t(settings.defaultSolverIterations),
                                    uint32_t(settings.defaultSolverVelocityIterations));
    actor->setSleepThreshold(settings.sleepThreshold);
    actor->setMaxAngularVelocity(settings.defaultMaxAngularSpeed);
    actor->setMaxDepenetrationVelocity(settings.defaultMaxDepenetrationVelocity);
    return actor;
}

void RecreateIfActive(const dynamic_array<Collider*>& colliders, const Rigidbody* ignored)
{
    for (Collider* collider : colliders)
        collider->RecreateIfActive(ignored);
}
} // namespace

void Rigidbody::Create(bool addToScene)
{
    if ((m_Actor && m_InScene == addToScene) || !GetPhysicsSDK())
        return;
    SyncBatchQueries();
    PxRigidDynamic* actor = CreateActor(*this);
    if (!actor)
        return;
    if (!m_Actor)
    {
        m_Actor = actor;
        ApplySettings();
    }
    else
    {
        const ActorState state(*m_Actor);
        ReleaseActor(true);
        m_Actor = actor;
        state.ApplyTo(*actor);
        ApplySettings();
        SetMassCenter(*actor, state.massCenter); // the velocities are those of this point; colliders come later
        if (!m_IsKinematic)
        {
            SetVelocity(FromPx(state.velocity));
            SetAngularVelocity(FromPx(state.angularVelocity));
        }
    }

    PhysicsSceneRecord* scene = addToScene ? GetPhysicsSceneForGameObject(GetGameObject()) : nullptr;
    if (scene)
    {
        m_InScene = true;
        m_PhysicsScene = scene;
        SyncPoseFromTransform(); // before others can touch it where it isn't
        scene->GetPxScene()->addActor(*m_Actor);
        scene->AddBody(*this);
        NotifyShapesChanged(); // colliders may have gone meanwhile
        SupportedMessagesDidChange(GetGameObject().GetSupportedMessages());
    }
    UpdateInterpolationRegistration();
}

void Rigidbody::ReleaseActor(bool reattachColliders)
{
    if (m_Actor)
    {
        SyncBatchQueries();
        WakeJoinedBodies(*m_Actor);
        dynamic_array<Collider*> colliders = GetColliders(m_Actor);
        VehiclesModuleInterface* vehicles = GetVehiclesModuleInterface();
        for (uint32_t i = 0; m_Vehicle && vehicles && i < m_Vehicle->mWheelsSimData.getNbWheels(); ++i)
            if (Collider* wheel = vehicles->GetWheelCollider(*m_Vehicle, i)) // collected first: the last one frees it
                colliders.push_back(wheel);
        PxRigidDynamic* actor = std::exchange(m_Actor, nullptr); // so that colliders that leave don't update its mass
        for (Collider* collider : colliders)
            collider->Cleanup();
        if (actor->getScene())
            actor->getScene()->removeActor(*actor);
        actor->release();
        m_PendingForces = {};

        if (reattachColliders)
        {
            // Some colliders can't be on a body that moves. They may find a place now.
            RecreateIfActive(CopyNonConvexColliders(), this);
            RecreateIfActive(colliders, this);
        }
    }
    RemoveInterpolationEntry();
    m_WeighingNode.Unlink();
    if (m_PhysicsScene)
        m_PhysicsScene->RemoveBody(*this);
    m_PhysicsScene = nullptr;
    m_InScene = false;
}

/// Applies all that is stored, except for what only colliders know.
void Rigidbody::ApplySettings()
{
    if (m_IsKinematic) // PhysX wants them in this order
        ApplyCollisionDetectionModeToBody(*m_Actor, m_CollisionDetection, true);
    m_Actor->setRigidBodyFlag(PxRigidBodyFlag::eKINEMATIC, m_IsKinematic);
    if (!m_IsKinematic)
        ApplyCollisionDetectionModeToBody(*m_Actor, m_CollisionDetection, false);
    m_Actor->setLinearDamping(m_Drag);
    m_Actor->setAngularDamping(m_AngularDrag);
    m_Actor->setActorFlag(PxActorFlag::eDISABLE_GRAVITY, !m_UseGravity);
    ApplyMassFrame();
    UpdateMassProperties();
}

/// Copies the list, since colliders leave it whenever they are made again.
dynamic_array<Collider*> Rigidbody::CopyNonConvexColliders() const
{
    dynamic_array<Collider*> colliders(kMemTempAlloc);
    for (MeshCollider& collider : m_NonConvexColliders)
        colliders.push_back(&collider);
    return colliders;
}

void Rigidbody::AddNonConvexCollider(ListNode<MeshCollider>& node)
{
    m_NonConvexColliders.PushBack(node);
}

static bool HasArticulationAbove(const Transform& transform)
{
    const Transform* above = transform.GetParent();
    while (above && !above->GetGameObject().GetComponent<ArticulationBody>())
        above = above->GetParent();
    return above;
}

void Rigidbody::SetIsKinematic(bool isKinematic)
{
    SyncBatchQueries();
    if (m_IsKinematic != isKinematic)
    {
        m_IsKinematic = isKinematic;
        ReportObjectChanged(this);
    }
    if (!m_Actor || bool(m_Actor->getRigidBodyFlags() & PxRigidBodyFlag::eKINEMATIC) == isKinematic)
        return;

    const dynamic_array<Collider*> nonConvex = CopyNonConvexColliders();
    if (!isKinematic) // PhysX takes none of them on a body that moves
        for (Collider* collider : nonConvex)
            collider->Cleanup();

    m_PendingForces = {};
    ApplySettings();
    if (m_InScene)
        RecreateIfActive(nonConvex, nullptr);
    UpdateInterpolationRegistration();
    m_KinematicFollowsTransform = isKinematic;
    if (isKinematic && m_InScene && !m_ParentBody && !HasMovedSinceSync(GetTransform()))
        ShowAt(m_Actor->getGlobalPose(), GetPhysicsSystemMask()); // it sleeps there: nobody else would
    if (HasArticulationAbove(GetTransform())) // whose part its colliders become, or were
        GetTransform().BroadcastMessage(kRigidbodyAdded, MessageArgument(this));
    UpdateJoints();
    WakeUp();
}

// --- Bodies above and below ---

void Rigidbody::UpdateParentBody(const Rigidbody* excluded)
{
    m_ParentBody = nullptr;
    const Transform* transform = GetGameObject().GetTransform();
    for (transform = transform->GetParent(); transform && !m_ParentBody; transform = transform->GetParent())
    {
        auto* body = transform->GetGameObject().GetComponent<Rigidbody>();
        if (body != excluded)
            m_ParentBody = body;
    }
}

/// Whatever lies below another body is that one's business.
void Rigidbody::UpdateParentOfDescendants(const Rigidbody* excluded)
{
    dynamic_array<const Transform*> transforms(kMemTempAlloc);
    transforms.push_back(GetGameObject().GetTransform());
    while (!transforms.empty())
    {
        const Transform* transform = transforms.back();
        transforms.pop_back();
        for (const Transform& child : transform->GetChildren())
        {
            auto* body = child.GetGameObject().GetComponent<Rigidbody>();
            if (!body)
                transforms.push_back(&child);
            else if (child.GetGameObject().IsActive())
                body->UpdateParentBody(excluded);
        }
    }
}

/// The transform, or one above it, has another parent.
void Rigidbody::HierarchyChanged()
{
    UpdateParentBody();
    if (m_InScene)
        m_PhysicsScene->AddBody(*this);
}
