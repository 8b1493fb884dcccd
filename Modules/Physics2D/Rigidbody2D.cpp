#include "Modules/Physics2D/Rigidbody2D.h"

#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Joints/Joint2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/RootMotionData.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(Rigidbody2D, "Physics2D", {.initialize = &Rigidbody2D::InitializeClass})

Rigidbody2D::Rigidbody2D(MemLabelId label, ObjectCreationMode mode) : Component(label, mode) {}

void Rigidbody2D::InitializeClass()
{
    GetMessageHandler().Register<Rigidbody2D, &Rigidbody2D::WakeUp>(kOnLayersChanged);
    GetMessageHandler().Register<Rigidbody2D, &Rigidbody2D::HandleRootMotion>(kOnAnimatorMoveBuiltin);
}

template <class TransferFunction>
void Rigidbody2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(4);
    const auto isOld = [&transfer](int32_t version)
    { return TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(version); };

    if (isOld(3))
    {
        bool isKinematic = false;
        transfer.Transfer(isKinematic, "m_IsKinematic");
        m_BodyType = isKinematic ? kKinematicRigidbody : kDynamicRigidbody;
    }
    else
    {
        TransferEnum(transfer, m_BodyType, "m_BodyType", kMetaNotAnimatable);
    }
    transfer.Transfer(m_Simulated, "m_Simulated");
    transfer.Transfer(m_UseFullKinematicContacts, "m_UseFullKinematicContacts");
    transfer.Transfer(m_MassSettings.useAutoMass, "m_UseAutoMass");
    transfer.Align();
    transfer.Transfer(m_MassSettings.mass, "m_Mass");
    transfer.Transfer(m_LinearDrag, "m_LinearDrag");
    transfer.Transfer(m_AngularDrag, "m_AngularDrag");
    transfer.Transfer(m_GravityScale, "m_GravityScale");
    transfer.Transfer(m_Material, "m_Material");
    transfer.Transfer(m_IncludeLayers, "m_IncludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ExcludeLayers, "m_ExcludeLayers", kMetaNotAnimatable);
    TransferEnum(transfer, m_Interpolate, "m_Interpolate");
    TransferEnum(transfer, m_SleepingMode, "m_SleepingMode");
    TransferEnum(transfer, m_CollisionDetection, "m_CollisionDetection");
    if (isOld(1))
    {
        bool fixedAngle = false;
        transfer.Transfer(fixedAngle, "m_FixedAngle");
        m_Constraints = fixedAngle ? kFreezeRotation2D : 0;
    }
    else
    {
        transfer.Transfer(m_Constraints, "m_Constraints", kMetaSetOfBits | kMetaNotAnimatable);
    }
    if (!transfer.HasFlag(kTransferWithoutHierarchy))
        return;
    // Clones tumble like the original.
    transfer.Transfer(m_MassSettings.hasCustomCenterOfMass, "hasCustomCenterOfMass");
    transfer.Transfer(m_MassSettings.hasCustomInertia, "hasCustomInertia");
    transfer.Align();
    transfer.Transfer(m_MassSettings.customCenterOfMass, "customCenterOfMass");
    transfer.Transfer(m_MassSettings.customInertia, "customInertia");
}
IMPLEMENT_OBJECT_TRANSFER(Rigidbody2D)

static constexpr float kLowestMass = 0.0001F;
static constexpr float kHighest = 1000000;

template <class T>
static void LimitNumber(T& value, int32_t count, T otherwise)
{
    if (uint32_t(value) >= uint32_t(count))
        value = otherwise;
}

void Rigidbody2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_MassSettings.mass = std::clamp(m_MassSettings.mass, kLowestMass, kHighest);
    m_LinearDrag = std::clamp(m_LinearDrag, 0.0F, kHighest);
    m_AngularDrag = std::clamp(m_AngularDrag, 0.0F, kHighest);
    m_GravityScale = std::clamp(m_GravityScale, -kHighest, kHighest);
    LimitNumber(m_Interpolate, 3, kDontInterpolate2D);
    LimitNumber(m_SleepingMode, 3, kStartAwake2D);
    LimitNumber(m_CollisionDetection, 2, kDetectDiscrete2D);
    LimitNumber(m_BodyType, 4, kDynamicRigidbody);
}

void Rigidbody2D::Reset()
{
    Super::Reset();
    m_MassSettings = {};
    m_LinearDrag = 0;
    m_AngularDrag = 0.05F;
    m_GravityScale = 1;
    m_Simulated = true;
    m_UseFullKinematicContacts = false;
    m_Constraints = 0;
    m_Interpolate = kDontInterpolate2D;
    m_SleepingMode = kStartAwake2D;
    m_CollisionDetection = kDetectDiscrete2D;
    m_BodyType = kDynamicRigidbody;
    m_Material = {};
    m_IncludeLayers = m_ExcludeLayers = {};
}

// --- Life ---

PhysicsBodyType2D Rigidbody2D::GetSolverType() const
{
    return IsStatic()                          ? PhysicsBodyType2D::kStatic
           : m_BodyType == kKinematicRigidbody ? PhysicsBodyType2D::kKinematic
                                               : PhysicsBodyType2D::kDynamic;
}

void Rigidbody2D::EnsurePhysicsBody()
{
    if (!m_Body)
        CreateBody();
}

void Rigidbody2D::CreateBody()
{
    Physics2DManager* manager = GetPhysics2DManager();
    m_PhysicsScene = manager ? manager->GetPhysicsSceneForGameObject(GetGameObject()) : nullptr;
    if (!m_PhysicsScene)
        return;
    TakePoseOfTransform();

    BodyDef2D definition;
    definition.type = GetSolverType();
    definition.position = Vector2f(m_MovementState.current.position.x, m_MovementState.current.position.y);
    definition.angle = GetAngle2D(m_MovementState.current.rotation);
    definition.linearDamping = m_LinearDrag;
    definition.angularDamping = m_AngularDrag;
    definition.gravityScale = m_GravityScale;
    definition.freezePositionX = m_Constraints & kFreezePositionX2D;
    definition.freezePositionY = m_Constraints & kFreezePositionY2D;
    definition.fixedRotation = m_Constraints & kFreezeRotation2D;
    definition.bullet = m_CollisionDetection == kDetectContinuous2D;
    definition.active = m_Simulated;
    definition.allowSleep = IsStatic() || m_SleepingMode != kNeverSleep2D;
    definition.awake = !IsStatic() && m_SleepingMode != kStartAsleep2D;
    definition.rigidbody = this;
    definition.massSettings = &m_MassSettings;
    m_Body = m_PhysicsScene->GetWorld()->CreateBody(definition);
    if (!m_Body)
        return;
    m_Body->ResetMassData();
    m_PhysicsScene->AddBody(*this);
    ReportObjectChanged(this);
    manager->SetBodyNotifications(*this, true);
    UpdateParentBody();
}

void Rigidbody2D::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    EnsurePhysicsBody();
    if (!m_Body)
        return;
    if (!(mode & (kAwakeFromFile | kAwakeInstantiated)))
    {
        ApplySettings();
        if (m_SleepingMode == kNeverSleep2D || (mode & kAwakeActivated && m_SleepingMode != kStartAsleep2D))
            m_Body->WakeUp();
        else if (mode & kAwakeActivated)
            m_Body->PutToSleep();
    }
    if (mode & kAwakeInstantiated)
    {
        GetTransform().BroadcastMessage(kRigidbody2DAdded, MessageArgument(this));
        UpdateParentOfDescendants(nullptr);
    }
    if (mode == kAwakeDefault || mode & (kAwakeInstantiated | kAwakeAnimated))
    {
        for (Collider2D* collider : GetAttachedColliders())
            collider->RefreshMaterial();
        RecalculateContacts();
        UpdateParentBody();
    }
}

/// Values have changed without their setters.
void Rigidbody2D::ApplySettings()
{
    m_Body->SetActive(m_Simulated);
    SetBodyType(m_BodyType, true);
    m_Body->ResetMassData();
    m_Body->linearDamping = m_LinearDrag;
    m_Body->angularDamping = m_AngularDrag;
    m_Body->gravityScale = m_GravityScale;
    SetCollisionDetectionMode(m_CollisionDetection);
    SetSleepMode(m_SleepingMode);
    SetConstraints(m_Constraints);
}

void Rigidbody2D::Deactivate(DeactivateOperation operation)
{
    m_ParentBody = nullptr;
    if (!m_Body)
        return;
    const ContactCallbackTracker2D::Silence silence(m_PhysicsScene->GetContacts());
    if (operation != kWillDestroyGameObjectDeactivate)
        UpdateParentOfDescendants(this);
    // Without its body alone, a game object still has its colliders.
    const bool keepsColliders = operation == kWillDestroyComponentDeactivate && GetGameObject().IsActive();
    for (Collider2D* collider : GetAttachedColliders())
    {
        if (keepsColliders)
            collider->RecreateShapes(this);
        else
            collider->DestroyShapes(operation == kNormalDeactivate ? Collider2D::kDestroyDisabled
                                                                   : Collider2D::kDestroyDeactivated);
    }
    m_PhysicsScene->GetContacts().ForgetBody(*this);
    for (Joint2D* joint : GetJoints())
        joint->DestroyJoint(operation != kNormalDeactivate);
    m_PhysicsScene->RemoveBody(*this);
    m_PhysicsScene->GetWorld()->DestroyBody(m_Body);
    m_Body = nullptr;
    m_PhysicsScene = nullptr;
    CancelMoves();
    GetPhysics2DManager()->SetBodyNotifications(*this, false);
}

// --- Others in the hierarchy ---

Rigidbody2D* Rigidbody2D::FindAttachedRigidbody(const GameObject& gameObject, const Rigidbody2D* ignored)
{
    for (const Transform* transform = gameObject.GetTransform(); transform; transform = transform->GetParent())
    {
        auto* body = transform->GetGameObject().GetComponent<Rigidbody2D>();
        if (body && body != ignored && body->GetGameObject().IsActive())
            return body;
    }
    return nullptr;
}

void Rigidbody2D::UpdateParentBody(const Rigidbody2D* ignored)
{
    const Transform* parent = GetTransform().GetParent();
    m_ParentBody = parent && !IsStatic() ? FindAttachedRigidbody(parent->GetGameObject(), ignored) : nullptr;
}

/// Lets the nearest bodies below find their parent again. Bodies further down have those as their parents.
void Rigidbody2D::UpdateParentOfDescendants(const Rigidbody2D* ignored)
{
    const auto visit = [&](const auto& self, const Transform& parent) -> void
    {
        for (const Transform& child : parent.GetChildren())
        {
            if (auto* body = child.GetGameObject().GetComponent<Rigidbody2D>())
                body->UpdateParentBody(ignored);
            else
                self(self, child);
        }
    };
    visit(visit, GetTransform());
}

void Rigidbody2D::HierarchyChanged()
{
    if (!m_Body)
        return;
    UpdateParentBody();
    RejoinScene();
    m_MovementState.isPreviousValid = false;
}

/// Called when the body has another depth, or may begin or cease to move.
void Rigidbody2D::RejoinScene()
{
    if (m_PhysicsScene)
        m_PhysicsScene->AddBody(*this);
}

dynamic_array<Collider2D*> Rigidbody2D::GetAttachedColliders() const
{
    dynamic_array<Collider2D*> colliders(kMemTempAlloc);
    if (!m_Body)
        return colliders;
    for (const PhysicsFixture2D* fixture = m_Body->fixtures; fixture; fixture = fixture->next)
        colliders.push_back(fixture->collider);
    std::sort(colliders.begin(), colliders.end(),
              [](const Collider2D* a, const Collider2D* b) { return a->GetInstanceID() < b->GetInstanceID(); });
    colliders.erase(std::unique(colliders.begin(), colliders.end()), colliders.end());
    return colliders;
}

dynamic_array<Joint2D*> Rigidbody2D::GetJoints() const
{
    dynamic_array<Joint2D*> joints(kMemTempAlloc);
    for (const JointEdge2D* edge = m_Body ? m_Body->joints : nullptr; edge; edge = edge->next)
        joints.push_back(edge->joint->joint);
    return joints;
}

void Rigidbody2D::RebuildJoints()
{
    for (Joint2D* joint : GetJoints())
        joint->Rebuild();
}

void Rigidbody2D::RecalculateContacts()
{
    if (!m_Body)
        return;
    for (Collider2D* collider : GetAttachedColliders())
    {
        if (!collider->GetEnabled())
            continue;
        if (!collider->GetUsedByEffector())
            collider->RecalculateContacts();
        if (IsStatic())
            collider->WakeTouchingBodies();
    }
    m_Body->WakeUp();
}

// --- Settings ---

void Rigidbody2D::SetBodyType(RigidbodyType2D type, bool force)
{
    const bool hasChanged = type != m_BodyType;
    m_BodyType = type;
    ReportObjectChanged(this);
    if (!m_Body || !(hasChanged || force))
        return;
    if (hasChanged)
    {
        CompositeCollider2D::MergeChanged(); // a dynamic body needs their mass
        RejoinScene();
    }
    // What touches goes on touching, although its contacts begin again.
    const dynamic_array<Collider2D*> colliders = GetAttachedColliders();
    for (Collider2D* collider : colliders)
        collider->FlagContactsForRecreation();
    for (Collider2D* collider : colliders)
        collider->RecreateShapes();
    m_Body->SetType(GetSolverType());
    ResetPoses();
    CancelMoves();
    RecalculateContacts();
    UpdateParentBody();
}

void Rigidbody2D::SetDragBehaviour(bool isDragged)
{
    if (!m_Body || m_BodyType != kDynamicRigidbody || m_Body->world.IsLocked())
        return;
    for (Collider2D* collider : GetAttachedColliders())
        collider->FlagContactsForRecreation();
    m_Body->type = isDragged ? PhysicsBodyType2D::kKinematic : PhysicsBodyType2D::kDynamic;
    m_Body->ResetMassData();
}

void Rigidbody2D::SetSimulated(bool simulated)
{
    m_Simulated = simulated;
    ReportObjectChanged(this);
    if (!m_Body)
        return;
    CancelMoves();
    TakePoseOfTransform();
    const bool isBack = simulated && !(m_Body->flags & PhysicsBody2D::kActive);
    m_Body->SetActive(simulated);
    if (isBack && m_SleepingMode != kStartAsleep2D)
        m_Body->WakeUp(); // what it rested on may be gone
}

void Rigidbody2D::SetUseFullKinematicContacts(bool use)
{
    m_UseFullKinematicContacts = use;
    ReportObjectChanged(this);
    for (Collider2D* collider : GetAttachedColliders())
        collider->RecreateShapes();
    RecalculateContacts();
}

void Rigidbody2D::SetMass(float mass)
{
    if (m_MassSettings.useAutoMass)
        return LogWarningObject(GetInstanceID(), "Mass cannot be set on the rigid-body when it is using auto-mass.");
    if (std::isnan(mass))
        return;
    mass = std::clamp(mass, kLowestMass, kHighest);
    const bool changes = m_MassSettings.mass != mass;
    m_MassSettings.mass = mass;
    ReportObjectChanged(this);
    if (!m_Body)
        return;
    m_Body->ResetMassData();
    if (changes)
        m_Body->WakeUp(); // scales that it sleeps on should notice
}

void Rigidbody2D::SetUseAutoMass(bool use)
{
    m_MassSettings.useAutoMass = use;
    ReportObjectChanged(this);
    if (!m_Body)
        return;
    for (Collider2D* collider : GetAttachedColliders())
        collider->RefreshDensity();
    m_Body->ResetMassData();
}

void Rigidbody2D::SetDrag(float drag)
{
    m_LinearDrag = std::clamp(drag, 0.0F, kHighest);
    ReportObjectChanged(this);
    if (m_Body)
        m_Body->linearDamping = m_LinearDrag;
}

void Rigidbody2D::SetAngularDrag(float drag)
{
    m_AngularDrag = std::clamp(drag, 0.0F, kHighest);
    ReportObjectChanged(this);
    if (m_Body)
        m_Body->angularDamping = m_AngularDrag;
}

void Rigidbody2D::SetGravityScale(float scale)
{
    m_GravityScale = std::clamp(scale, -kHighest, kHighest);
    ReportObjectChanged(this);
    if (!m_Body || !(std::abs(m_GravityScale - m_Body->gravityScale) > 0.000001F))
        return;
    m_Body->gravityScale = m_GravityScale;
    if (m_GravityScale != 0)
        m_Body->WakeUp();
}

void Rigidbody2D::SetMaterial(PPtr<PhysicsMaterial2D> material)
{
    m_Material = material;
    ReportObjectChanged(this);
    for (Collider2D* collider : GetAttachedColliders())
        collider->RefreshMaterial();
}

void Rigidbody2D::SetIncludeLayers(uint32_t layers)
{
    m_IncludeLayers.m_Bits = layers;
    ReportObjectChanged(this);
    RecalculateContacts();
}

void Rigidbody2D::SetExcludeLayers(uint32_t layers)
{
    m_ExcludeLayers.m_Bits = layers;
    ReportObjectChanged(this);
    RecalculateContacts();
}

void Rigidbody2D::SetConstraints(int32_t constraints)
{
    m_Constraints = constraints;
    ReportObjectChanged(this);
    if (!m_Body)
        return;
    m_Body->SetFreezePositionX(constraints & kFreezePositionX2D);
    m_Body->SetFreezePositionY(constraints & kFreezePositionY2D);
    m_Body->SetFixedRotation(constraints & kFreezeRotation2D);
}

void Rigidbody2D::SetFreezeRotation(bool freeze)
{
    SetConstraints(freeze ? m_Constraints | kFreezeRotation2D : m_Constraints & ~kFreezeRotation2D);
}

void Rigidbody2D::SetInterpolation(RigidbodyInterpolation2D interpolation)
{
    if (interpolation == m_Interpolate)
        return;
    m_Interpolate = interpolation;
    ReportObjectChanged(this);
    ResetPoses();
}

void Rigidbody2D::SetCollisionDetectionMode(CollisionDetectionMode2D mode)
{
    m_CollisionDetection = mode;
    ReportObjectChanged(this);
    if (m_Body)
        m_Body->SetBullet(mode == kDetectContinuous2D);
}

void Rigidbody2D::SetSleepMode(RigidbodySleepMode2D mode)
{
    m_SleepingMode = mode;
    ReportObjectChanged(this);
    if (!m_Body)
        return;
    m_Body->SetFlag(PhysicsBody2D::kAutoSleep, mode != kNeverSleep2D);
    m_Body->SetFlag(PhysicsBody2D::kCreatedAsleep, mode == kStartAsleep2D);
    if (mode == kNeverSleep2D)
        m_Body->WakeUp();
    else if (mode == kStartAsleep2D && SqrMagnitude(m_Body->linearVelocity) < kSolverEpsilon &&
             std::abs(m_Body->angularVelocity) < kSolverEpsilon)
        m_Body->PutToSleep();
}
