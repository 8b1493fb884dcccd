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
#include "Runtime/Math/QuaternionMath.h"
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
    if (transfer.HasFlag(kTransferWithoutHierarchy))
        TransferPoses(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Joint2D)

/// The pose that the component's transform shows. Clones begin there, wherever the original's body is.
static Pose2D GetPose(const Component* component)
{
    Pose2D pose; // that of the world
    if (component)
        component->GetTransform().GetPositionAndRotation(pose.position, pose.rotation);
    return pose;
}

/// The pose in which one sees the body. An interpolated one is elsewhere, but when it is made anew, it begins there.
static Pose2D GetSeenPose(const PhysicsBody2D& body)
{
    if (!body.rigidbody)
        return {};
    const MovementState2D& state = body.rigidbody->GetMovementState();
    return state.isAhead ? state.current : state.shown;
}

static Transform2D ToTransform2D(const Pose2D& pose)
{
    return {Vector2f(pose.position.x, pose.position.y), Rotation2D(GetAngle2D(pose.rotation))};
}

static Transform2D GetPlace(const Pose2D& own, const Pose2D& connected)
{
    return GetRelativeTransform(ToTransform2D(own), ToTransform2D(connected));
}

/// The place of the connected body as the own transform has it, which may be turned about any axis.
static Pose2D GetSeenPlace(const Pose2D& own, const Pose2D& connected)
{
    const Vector3f way(connected.position.x - own.position.x, connected.position.y - own.position.y, 0);
    const Quaternionf toOwn = Conjugate(own.rotation);
    return {RotateVectorByQuat(toOwn, way), toOwn * connected.rotation};
}

constexpr float kSmallestMove = 1e-3F;
constexpr float kSmallestTurn = 1e-5F; // 1 minus the cosine of a quarter of a degree

static bool IsSame(const Vector2f& now, const Vector2f& last)
{
    return Magnitude(now - last) < kSmallestMove;
}

static bool IsSame(const Rotation2D& now, const Rotation2D& last)
{
    return now.c * last.c + now.s * last.s > 1 - kSmallestTurn;
}

/// Whether a script has moved the body's transform, and the body doesn't know yet.
static bool IsTransformAhead(const PhysicsBody2D& body)
{
    if (!body.rigidbody || body.rigidbody->GetMovementState().isAhead)
        return false;
    const Transform2D now = ToTransform2D(GetPose(body.rigidbody)), last = ToTransform2D(GetSeenPose(body));
    return !IsSame(now.position, last.position) || !IsSame(now.rotation, last.rotation);
}

template <class TransferFunction>
void Joint2D::TransferPoses(TransferFunction& transfer)
{
    if (TransferFunction::kIsWriting && m_Joint)
    {
        m_LastOwnPose = GetPose(this);
        m_LastConnectedPose = GetPose(static_cast<Rigidbody2D*>(m_ConnectedRigidBody));
        m_HasLastPoses = true;
    }
    m_IsNewClone |= !TransferFunction::kIsWriting;
    transfer.Transfer(m_LastOwnPose.position, "ownPosition");
    transfer.Transfer(m_LastOwnPose.rotation, "ownRotation");
    transfer.Transfer(m_LastConnectedPose.position, "connectedPosition");
    transfer.Transfer(m_LastConnectedPose.rotation, "connectedRotation");
    transfer.Transfer(m_LastOwnScale, "ownScale");
    transfer.Transfer(m_LastConnectedScale, "connectedScale");
    transfer.Transfer(m_LastConnectedRigidBody, "connectedBody");
    transfer.Transfer(m_HasLastPoses, "hasPoses");
    transfer.Align();
}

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
    DestroyJoint(true); // forgets what it has measured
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
    m_WaitNode.Unlink();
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

/// The ground, if the joint has no other body. Null when that is switched off or destroyed: what has come free stays
/// free, whatever the joint is rebuilt for.
PhysicsBody2D* Joint2D::FindConnectedBody() const
{
    if (m_ConnectedRigidBody.IsNull())
        return &m_PhysicsScene->GetGroundBody();
    Rigidbody2D* connected = m_ConnectedRigidBody;
    if (!connected || !connected->GetGameObjectPtr() || !connected->GetGameObject().IsActive())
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

void Joint2D::WaitForConnectedBody()
{
    if (m_PhysicsScene)
        m_PhysicsScene->AddWaitingJoint(m_WaitNode);
}

void Joint2D::TryToBuild()
{
    m_WaitNode.Unlink(); // first: the body may be made now
    PhysicsBody2D* connected = FindConnectedBody();
    if (!connected)
        return WaitForConnectedBody();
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
    if (!m_HasLastPoses && (IsTransformAhead(*own) || IsTransformAhead(*connected)))
        GetPhysics2DManager()->SyncTransforms(); // a new joint holds things as a script has just placed them
    if (Rigidbody2D* other = HasConnectedBody() ? m_ConnectedRigidBody : nullptr)
    {
        attached->CatchUpWith(*other);
        other->CatchUpWith(*attached);
    }
    const JointBodies2D bodies{*own, *connected};
    if (std::exchange(m_IsNewClone, false) && GetGrowth(bodies) == Vector2f::kZero)
        DestroyJoint(true); // what the original has measured doesn't hold here
    Build(bodies);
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
    m_LastOwnScale = GetOwnScale();
    m_LastConnectedScale = GetConnectedScale();
    bodies.own.WakeForOthers();
    bodies.connected.WakeForOthers();
}

void Joint2D::DestroyJoint(bool haveBodiesChanged)
{
    if (m_Joint)
    {
        const bool isOwnBodyFirst = HasConnectedBody();
        const PhysicsBody2D& own = isOwnBodyFirst ? m_Joint->bodyA : m_Joint->bodyB;
        const PhysicsBody2D& connected = isOwnBodyFirst ? m_Joint->bodyB : m_Joint->bodyA;
        m_LastOwnPose = GetSeenPose(own);
        m_LastConnectedPose = GetSeenPose(connected);
        m_HasLastPoses = true;
        m_PhysicsScene->GetWorld()->DestroyJoint(std::exchange(m_Joint, nullptr));
    }
    m_HasLastPoses &= !haveBodiesChanged;
}

/// Whether the two bodies still lie to each other as they did, though both may have grown or been mirrored.
bool Joint2D::AreInPlace(const JointBodies2D& bodies, const Vector2f& growth) const
{
    const Transform2D place = GetPlace(GetSeenPose(bodies.own), GetSeenPose(bodies.connected));
    Transform2D last = GetPlace(m_LastOwnPose, m_LastConnectedPose);
    if (growth.x * growth.y < 0)
        last.rotation.s = -last.rotation.s;
    return m_HasLastPoses && IsSame(place.position, Scale(growth, last.position)) &&
           IsSame(place.rotation, last.rotation);
}

Vector2f Joint2D::GetGrowth(const JointBodies2D& bodies) const
{
    const Vector2f own = GetOwnScale();
    const float size = m_LastOwnScale.x != 0 ? std::abs(own.x / m_LastOwnScale.x) : 1;
    const Vector2f growth(own.x * m_LastOwnScale.x < 0 ? -size : size, own.y * m_LastOwnScale.y < 0 ? -size : size);
    const bool haveGrown =
        IsSame(own, Scale(growth, m_LastOwnScale)) && IsSame(GetConnectedScale(), Scale(growth, m_LastConnectedScale));
    return haveGrown && AreInPlace(bodies, growth) ? growth : Vector2f::kZero;
}

bool Joint2D::HasOneTurnedRound(const JointBodies2D& bodies) const
{
    const auto isSameSize = [](const Vector2f& now, const Vector2f& last)
    { return IsSame(Vector2f(std::abs(now.x), std::abs(now.y)), Vector2f(std::abs(last.x), std::abs(last.y))); };
    return isSameSize(GetOwnScale(), m_LastOwnScale) && isSameSize(GetConnectedScale(), m_LastConnectedScale) &&
           AreInPlace(bodies, Vector2f::kOne);
}

bool Joint2D::HaveTurnedTogether(const JointBodies2D& bodies) const
{
    const Pose2D place = GetSeenPlace(GetSeenPose(bodies.own), GetSeenPose(bodies.connected));
    const Pose2D last = GetSeenPlace(m_LastOwnPose, m_LastConnectedPose);
    return m_HasLastPoses && IsSame(GetOwnScale(), m_LastOwnScale) &&
           IsSame(GetConnectedScale(), m_LastConnectedScale) &&
           Magnitude(place.position - last.position) < kSmallestMove &&
           std::abs(Dot(place.rotation, last.rotation)) > 1 - kSmallestTurn;
}

void Joint2D::FindOutAnew(bool haveBodiesChanged)
{
    const bool isBuilt = m_Joint;
    DestroyJoint(haveBodiesChanged);
    m_HasLastPoses = false;
    if (isBuilt)
        Rebuild(haveBodiesChanged);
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
