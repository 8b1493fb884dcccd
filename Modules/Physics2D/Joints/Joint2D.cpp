#include "Modules/Physics2D/Joints/Joint2D.h"

#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Transform/Transform.h"

#include <cmath>

REGISTER_ABSTRACT_CLASS(Joint2D, "Physics2D", {.initialize = &Joint2D::InitializeClass})

static MessageIdentifier s_OnJointBreak2D("OnJointBreak2D", kMessageToScripts, "Joint2D");

void Joint2D::InitializeClass()
{
    RegisterAllowNameConversionInDerivedTypes("Joint2D", "m_CollideConnected", "m_EnableCollision");
}

template <class TransferFunction>
void Joint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(4);
    const uint32_t connectionFlags = HasConnectedBody() ? 0 : uint32_t(kMetaHidden);
    transfer.Transfer(m_EnableCollision, "m_EnableCollision", connectionFlags);
    transfer.Align();
    transfer.Transfer(m_ConnectedRigidBody, "m_ConnectedRigidBody", connectionFlags);
    transfer.Transfer(m_BreakForce, "m_BreakForce", kMetaHidden);
    transfer.Transfer(m_BreakTorque, "m_BreakTorque", kMetaHidden);
    TransferEnum(transfer, m_BreakAction, "m_BreakAction", kMetaHidden | kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(Joint2D)

void Joint2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_BreakForce = m_BreakForce > 0 ? m_BreakForce : 0;
    m_BreakTorque = m_BreakTorque > 0 ? m_BreakTorque : 0;
    if (!HasConnectedBody())
    {
        m_ConnectedRigidBody = {};
        m_EnableCollision = true;
    }
}

void Joint2D::Reset()
{
    Super::Reset();
    m_ConnectedRigidBody = m_LastConnectedRigidBody = {};
    m_EnableCollision = !HasConnectedBody();
    m_BreakForce = m_BreakTorque = __builtin_inff();
    m_BreakAction = kJointIsDestroyed2D;
}

// --- Life ---

void Joint2D::AddToManager()
{
    const Physics2DManager* manager = GetPhysics2DManager();
    m_PhysicsScene = manager ? manager->GetPhysicsSceneForGameObject(GetGameObject()) : nullptr;
    Rebuild();
}

void Joint2D::RemoveFromManager()
{
    DestroyJoint(false);
    m_BreakNode.Unlink();
    m_PhysicsScene = nullptr;
}

void Joint2D::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    const bool hasOtherBody = m_ConnectedRigidBody != m_LastConnectedRigidBody;
    m_LastConnectedRigidBody = m_ConnectedRigidBody;
    if (mode == kAwakeAnimated)
    {
        CheckConsistency();
        if (m_Joint)
            ApplySettings();
    }
    if (mode != kAwakeDefault && mode != kAwakeInstantiated)
        return;
    Rebuild(hasOtherBody);
    if (mode != kAwakeDefault)
        return;
    for (Rigidbody2D* body : {GetAttachedRigidbody(), static_cast<Rigidbody2D*>(m_ConnectedRigidBody)})
        if (body)
            body->RecalculateContacts();
}

void Joint2D::Deactivate(DeactivateOperation operation)
{
    DestroyJoint(operation != kNormalDeactivate);
    Super::Deactivate(operation);
}

Rigidbody2D* Joint2D::GetAttachedRigidbody() const
{
    return GetGameObjectPtr() ? GetGameObject().GetComponent<Rigidbody2D>() : nullptr;
}

/// The ground, if there is none, or none any more. Null when the body is switched off.
PhysicsBody2D* Joint2D::FindConnectedBody() const
{
    Rigidbody2D* connected = m_ConnectedRigidBody;
    if (!connected)
        return &m_PhysicsScene->GetGroundBody();
    if (!connected->GetGameObjectPtr() || !connected->GetGameObject().IsActive())
        return nullptr;
    connected->EnsurePhysicsBody();
    return connected->GetBody();
}

void Joint2D::Rebuild(bool haveBodiesChanged)
{
    DestroyJoint(haveBodiesChanged);
    if (m_PhysicsScene && IsAddedToManager() && GetGameObject().IsActive())
        TryToBuild();
}

void Joint2D::TryToBuild()
{
    PhysicsBody2D* connected = FindConnectedBody();
    if (!connected)
        return;
    Rigidbody2D* attached = GetAttachedRigidbody();
    if (attached)
        attached->EnsurePhysicsBody();
    PhysicsBody2D* own = attached ? attached->GetBody() : nullptr;
    if (!own)
        return LogWarningObject(GetInstanceID(),
                                "Cannot create 2D joint on '%s' because somehow the Joint2D is on a GameObject with no "
                                "Rigidbody2D.\n",
                                GetName());
    if (own == connected)
        return LogWarningObject(GetInstanceID(), "Cannot create the 2D joint on '%s' because it connects to itself.\n",
                                GetName());
    if (&own->world != &connected->world)
        return LogWarningObject(
            GetInstanceID(),
            "Cannot create the 2D joint on '%s' because it connects to a Rigidbody2D in a different "
            "physics scene. This is not supported.\n",
            GetName());
    Build({*own, *connected});
    UpdateBreakList();
}

void Joint2D::Create(JointDef2D& definition, const JointBodies2D& bodies)
{
    const bool isOwnBodyFirst = HasConnectedBody();
    definition.joint = this;
    definition.bodyA = isOwnBodyFirst ? &bodies.own : &bodies.connected;
    definition.bodyB = isOwnBodyFirst ? &bodies.connected : &bodies.own;
    definition.collideConnected = m_EnableCollision;
    m_Joint = m_PhysicsScene->GetWorld()->CreateJoint(definition);
    bodies.own.WakeForOthers();
    bodies.connected.WakeForOthers();
}

void Joint2D::DestroyJoint(bool haveBodiesChanged)
{
    if (m_Joint)
        m_PhysicsScene->GetWorld()->DestroyJoint(std::exchange(m_Joint, nullptr));
}

static Vector2f GetScale2D(const Component& component)
{
    const Vector3f scale = component.GetTransform().GetWorldScaleLossy();
    return Vector2f(scale.x, scale.y);
}

Vector2f Joint2D::GetOwnScale() const
{
    return GetScale2D(*this);
}

Vector2f Joint2D::GetConnectedScale() const
{
    const Rigidbody2D* connected = m_ConnectedRigidBody;
    return connected ? GetScale2D(*connected) : Vector2f::kOne;
}

// --- Settings ---

void Joint2D::SetConnectedBody(PPtr<Rigidbody2D> body)
{
    if (!HasConnectedBody())
        return LogWarningObject(GetInstanceID(), "The connected rigidbody for the '%s' type cannot be set.",
                                GetType().className);
    const Rigidbody2D* connected = body;
    Physics2DManager& manager = *GetPhysics2DManager();
    if (connected && manager.GetPhysicsSceneForGameObject(connected->GetGameObject()) !=
                         manager.GetPhysicsSceneForGameObject(GetGameObject()))
        return LogWarningObject(GetInstanceID(),
                                "Cannot set the connected rigidbody for the '%s' type because it connects to a "
                                "rigidbody in a different physics scene.\n",
                                GetType().className);
    m_ConnectedRigidBody = m_LastConnectedRigidBody = body;
    ReportObjectChanged(this);
    manager.AutoSyncTransforms();
    Rebuild(true);
}

void Joint2D::SetEnableCollision(bool enable)
{
    if (!HasConnectedBody())
        return LogWarningObject(GetInstanceID(), "The enable collision flag for the '%s' type cannot be changed.",
                                GetType().className);
    m_EnableCollision = enable;
    ReportObjectChanged(this);
    Rebuild();
}

// --- Breaking ---

void Joint2D::SetBreakForce(float force)
{
    m_BreakForce = force > 0 ? force : 0;
    ReportObjectChanged(this);
    UpdateBreakList();
}

void Joint2D::SetBreakTorque(float torque)
{
    m_BreakTorque = torque > 0 ? torque : 0;
    ReportObjectChanged(this);
    UpdateBreakList();
}

void Joint2D::SetBreakAction(JointBreakAction2D action)
{
    m_BreakAction = action;
    ReportObjectChanged(this);
    UpdateBreakList();
}

void Joint2D::UpdateBreakList()
{
    const bool canBreak =
        m_BreakAction != kJointNeverBreaks2D && std::min(m_BreakForce, m_BreakTorque) < __builtin_inff();
    if (canBreak && m_PhysicsScene)
        m_PhysicsScene->AddBreakableJoint(m_BreakNode);
    else
        m_BreakNode.Unlink();
}

Vector2f Joint2D::GetReactionForce(float step) const
{
    return m_Joint && step >= kShortestJointStep2D ? m_Joint->GetReactionForce(1 / step) : Vector2f::kZero;
}

float Joint2D::GetReactionTorque(float step) const
{
    return m_Joint && step >= kShortestJointStep2D ? m_Joint->GetReactionTorque(1 / step) : 0;
}

float Joint2D::GetSolvedStep() const
{
    return m_Joint ? m_Joint->solvedDt : 0;
}

void Joint2D::BreakIfOverloaded()
{
    const float step = GetSolvedStep();
    if (!(Magnitude(GetReactionForce(step)) > m_BreakForce) && !(std::abs(GetReactionTorque(step)) > m_BreakTorque))
        return;
    const PPtr<Joint2D> self = this;
    const JointBreakAction2D action = m_BreakAction;
    {
        const DestructionBan ban;
        SendMessage(s_OnJointBreak2D, MessageArgument(this));
        if (action == kJointIsDisabled2D && self)
            SetEnabled(false);
    }
    if (action == kJointIsDestroyed2D && self && GetGameObjectPtr())
        DestroyObjectImmediate(this);
}
