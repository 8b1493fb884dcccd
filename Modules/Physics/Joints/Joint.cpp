#include "Modules/Physics/Joints/Joint.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/IsPlace.h"
#include "Modules/Physics/Joints/JointSettings.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/Vector3fMath.h"
#include "Runtime/Transform/Transform.h"

#include <cmath>
#include <utility>

REGISTER_ABSTRACT_CLASS(Joint, "Physics")

void Joint::CheckConsistency()
{
    Super::CheckConsistency();
    if (const GameObject* gameObject = GetGameObjectPtr())
    {
        if (m_ConnectedBody == PPtr<Rigidbody>(gameObject->GetComponent<Rigidbody>()))
            m_ConnectedBody = {};
        if (m_ConnectedArticulationBody == PPtr<ArticulationBody>(gameObject->GetComponent<ArticulationBody>()))
            m_ConnectedArticulationBody = {};
    }
    m_MassScale = ClampJointSetting(m_MassScale, 0, kLargestFloat);
    m_ConnectedMassScale = ClampJointSetting(m_ConnectedMassScale, 0, kLargestFloat);
}

/// The joint hangs from the top of what one sees.
void Joint::Reset()
{
    Super::Reset();
    AABB box;
    const bool hasBox = GetGameObjectPtr() && GetGameObjectRendererAABB(GetGameObject(), box);
    m_Anchor = hasBox ? Vector3f(0, box.m_Center.y + box.m_Extent.y, 0) : Vector3f::kZero;
    m_ConnectedBody = {};
    m_ConnectedArticulationBody = {};
    m_ConnectedAnchor = Vector3f::kZero;
    m_AutoConfigureConnectedAnchor = true;
    m_Axis = Vector3f::kXAxis;
    m_MassScale = m_ConnectedMassScale = 1;
    m_EnableCollision = false;
    m_EnablePreprocessing = true;
    m_BreakForce = m_BreakTorque = __builtin_inff();
    m_AreFramesDirty = true; // new components hold something before they are reset
}

// --- Life ---

void Joint::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (IsActive())
        Create();
    else
        ReleasePhysXJoint();
}

void Joint::Deactivate(DeactivateOperation operation)
{
    ReleasePhysXJoint();
    Super::Deactivate(operation);
}

void Joint::MainThreadCleanup()
{
    m_ConnectedNode.Unlink();
    ReleasePhysXJoint();
    Super::MainThreadCleanup();
}

bool Joint::IsActive() const
{
    return GetGameObjectPtr() && GetGameObject().IsActive();
}

void Joint::Create()
{
    const Actors actors = PrepareActors();
    if (!GetUsableJoint() || actors == Actors())
        ReleasePhysXJoint();
    if (actors == Actors())
        return;
    if (!m_Joint)
        ReplacePhysXJoint(actors);
    ApplySettings();
    ApplyCommonSettings();
    ConnectActors(actors);
}

void Joint::ReplacePhysXJoint(const Actors& actors)
{
    m_AreFramesDirty |= !IsHolding(actors);
    PxTransform frames[2] = {PxTransform(PxIdentity), PxTransform(PxIdentity)};
    if (m_Joint)
    {
        frames[0] = m_Joint->getLocalPose(PxJointActorIndex::eACTOR0);
        frames[1] = m_Joint->getLocalPose(PxJointActorIndex::eACTOR1);
        m_Joint->release();
    }
    m_Joint = CreatePhysXJoint(actors);
    m_Joint->setLocalPose(PxJointActorIndex::eACTOR0, frames[0]);
    m_Joint->setLocalPose(PxJointActorIndex::eACTOR1, frames[1]);
}

void Joint::ReleasePhysXJoint()
{
    if (!m_Joint)
        return;
    SyncBatchQueries();
    const Actors actors = GetActors();
    ReleaseAndForget(m_Joint);
    m_AreFramesDirty = true;
    RefilterPair(actors);
    Wake(actors);
}

/// Applies the settings that joints of all kinds have.
void Joint::ApplyCommonSettings()
{
    m_Joint->userData = static_cast<Object*>(this);
    m_Joint->setConstraintFlag(PxConstraintFlag::eVISUALIZATION, true);
    m_Joint->setConstraintFlag(PxConstraintFlag::eDRIVE_LIMITS_ARE_FORCES, true);
    ApplyBreakForce();
    ApplyPreprocessing();
    SetEnableCollision(m_EnableCollision);
    ApplyMassScales();
}

// --- Its bodies ---

/// PhysX leaves out those that are gone.
Joint::Actors Joint::GetActors() const
{
    Actors actors;
    if (m_Joint)
        m_Joint->getActors(actors.first, actors.second);
    return actors;
}

/// An actor that goes takes the joint out of the scene.
bool Joint::IsHolding(const Actors& actors) const
{
    return m_Joint && m_Joint->getScene() && GetActors() == actors;
}

namespace
{
PxRigidActor* PrepareActor(Rigidbody* body)
{
    if (!body)
        return nullptr;
    body->Create(true);
    return body->GetActor();
}

bool IsInOtherPhysicsScene(const Joint& joint, const Component* body)
{
    return body &&
           GetPhysicsSceneOfGameObject(joint.GetGameObject()) != GetPhysicsSceneOfGameObject(body->GetGameObject());
}
} // namespace

void Joint::Wake(const Actors& actors)
{
    WakeActor(actors.first);
    WakeActor(actors.second);
}

/// PhysX finds out whether two bodies may touch when they come near each other, and not again for a joint that comes or
/// goes. New data for their shapes has it look once more; what else they touch goes on.
void Joint::RefilterPair(const Actors& actors)
{
    if (!actors.first || !actors.second)
        return;
    dynamic_array<PxShape*> shapes(actors.first->getNbShapes(), kMemTempAlloc);
    actors.first->getShapes(shapes.data(), uint32_t(shapes.size()));
    for (PxShape* const shape : shapes)
        shape->setSimulationFilterData(shape->getSimulationFilterData());
}

PxRigidActor* Joint::PrepareConnectedActor()
{
    m_ConnectedNode.Unlink();
    if (Rigidbody* body = m_ConnectedBody; body && body->GetGameObjectPtr()) // damaged files have some without one
    {
        body->m_ConnectedJoints.PushBack(m_ConnectedNode);
        return body->GetGameObject().IsActive() ? PrepareActor(body) : nullptr;
    }
    ArticulationBody* body = m_ConnectedArticulationBody;
    if (!body || !body->GetGameObjectPtr())
        return nullptr;
    body->m_ConnectedJoints.PushBack(m_ConnectedNode);
    if (!body->GetGameObject().IsActive() || !body->GetEnabled())
        return nullptr;
    if (!body->IsAddedToManager())
        body->AddToManager();
    return body->GetLink();
}

Joint::Actors Joint::PrepareActors()
{
    SyncBatchQueries();
    auto* body = GetGameObject().GetComponent<Rigidbody>();
    PxRigidActor* own = PrepareActor(body);
    if (!own)
        return {};
    PxRigidActor* connected = PrepareConnectedActor();
    if (connected == own || (connected && connected->getScene() != own->getScene())) // PhysX bears neither
        connected = nullptr;
    const Actors actors = AreBodiesSwapped() ? Actors{connected, own} : Actors{own, connected};
    if (!IsHolding(actors))
    {
        RefilterPair(GetActors());
        RefilterPair(actors);
    }
    return actors;
}

void Joint::Reconnect()
{
    const Actors actors = GetActors();
    if (m_Joint && !(AreBodiesSwapped() ? actors.first : actors.second))
        Create();
}

void Joint::ConnectActors(const Actors& actors)
{
    if (!IsHolding(actors))
    {
        const Actors before = GetActors();
        m_Joint->setActors(actors.first, actors.second);
        Wake(before);
        Wake(actors);
        m_AreFramesDirty = true;
    }
    if (!std::exchange(m_AreFramesDirty, false))
        return;
    // Only now: a door whose joint is animated would be put back in each frame that shows it between two steps.
    for (const PxRigidActor* actor : {actors.first, actors.second})
        if (actor && actor->is<PxRigidDynamic>())
            static_cast<Rigidbody*>(static_cast<Object*>(actor->userData))->SyncPoseFromTransform();
    UpdateJointFrames(kJointFramesChanged);
}

template <class Body>
void Joint::Connect(PPtr<Body>& connection, PPtr<Body> body)
{
    const Body* own = GetGameObject().GetComponent<Body>();
    if (own && body == PPtr<Body>(own))
        LogError("A joint can't connect the body to itself.");
    else
        Store(connection, body);
    if (IsActive())
        Create();
}

void Joint::SetConnectedBody(PPtr<Rigidbody> body)
{
    if (body != m_ConnectedBody && IsInOtherPhysicsScene(*this, body))
        return LogWarningObject(GetInstanceID(),
                                "Cannot set the connected rigidbody for the '%s' type because it connects to a "
                                "rigidbody in a different physics scene.\n",
                                GetType().className);
    Connect(m_ConnectedBody, body);
}

void Joint::SetConnectedArticulationBody(PPtr<ArticulationBody> body)
{
    if (body != m_ConnectedArticulationBody && IsInOtherPhysicsScene(*this, body))
        return LogWarningObject(GetInstanceID(),
                                "Cannot set the connected articulation body for the '%s' type because it connects to "
                                "an articulation body in a different physics scene.\n",
                                GetType().className);
    Connect(m_ConnectedArticulationBody, body);
}

// --- Frames ---

/// The joint's axis, or x when it has none.
static Vector3f GetUsableAxis(const Joint& joint)
{
    return SqrMagnitude(joint.GetAxis()) < 1e-5F ? Vector3f::kXAxis : joint.GetAxis();
}

Joint::WorldFrame Joint::MakeWorldFrame(Vector3f normal, bool areAxesInWorldSpace) const
{
    const Transform& transform = GetTransform();
    const Vector3f anchor = transform.TransformPoint(m_Anchor);
    Vector3f axis = GetUsableAxis(*this);
    OrthoNormalize(axis, normal);
    if (areAxesInWorldSpace)
        return {anchor, axis, normal};
    return {anchor, transform.TransformDirection(axis), transform.TransformDirection(normal)};
}

Joint::WorldFrame Joint::CalculateWorldFrame() const
{
    return MakeWorldFrame(Cross(GetUsableAxis(*this), m_Anchor));
}

Vector3f Joint::GetAxisOfBody() const
{
    const Transform& transform = GetTransform();
    return RotateVectorByQuat(Conjugate(transform.GetRotation()), transform.TransformDirection(m_Axis));
}

const Transform* Joint::GetConnectedTransform() const
{
    const Component* body = static_cast<Rigidbody*>(m_ConnectedBody);
    if (!body)
        body = static_cast<ArticulationBody*>(m_ConnectedArticulationBody);
    return body && body->GetGameObjectPtr() ? body->GetGameObject().GetTransform() : nullptr;
}

void Joint::UpdateJointFrames(JointFrameChange change)
{
    auto own = PxJointActorIndex::eACTOR0, connected = PxJointActorIndex::eACTOR1;
    Actors actors = GetActors();
    if (AreBodiesSwapped())
    {
        std::swap(own, connected);
        std::swap(actors.first, actors.second);
    }
    WorldFrame frame = CalculateWorldFrame();
    SetLocalFrame(own, GetGameObject().GetTransform(), frame, change);
    const Transform* connectedTransform = GetConnectedTransform();
    if (m_AutoConfigureConnectedAnchor)
        m_ConnectedAnchor = connectedTransform ? connectedTransform->InverseTransformPoint(frame.anchor) : frame.anchor;
    frame.anchor = connectedTransform ? connectedTransform->TransformPoint(m_ConnectedAnchor) : m_ConnectedAnchor;
    // A body that is switched off has left its place to the world. In its own space, the anchor would lie near the
    // world's origin, and pull everything there.
    SetLocalFrame(connected, actors.second ? connectedTransform : nullptr, frame, change);
}

/// Sets the joint's frame on an actor, or in the world when there is no transform.
void Joint::SetLocalFrame(PxJointActorIndex::Enum actor, const Transform* transform, const WorldFrame& frame,
                          JointFrameChange change)
{
    // An actor is turned like its transform, but never mirrored like its parents.
    const Quaternionf toActor = transform ? Conjugate(transform->GetRotation()) : Quaternionf::kIdentity;
    const auto toLocal = [&](const Vector3f& direction) { return RotateVectorByQuat(toActor, direction); };

    PxTransform pose = m_Joint->getLocalPose(actor);
    if (change & kJointPositionsChanged)
        pose.p = ToPx(toLocal(transform ? frame.anchor - transform->GetPosition() : frame.anchor));
    if (change & kJointRotationsChanged)
    {
        const Vector3f x = toLocal(frame.axis), y = toLocal(frame.normal);
        Matrix3x3f rotation;
        rotation.SetBasis(x, y, Cross(x, y));
        pose.q = ToPx(Normalize(MatrixToQuaternion(rotation)));
    }
    if (IsPlace(pose))
        m_Joint->setLocalPose(actor, pose);
}

void Joint::ApplyFrameChange(JointFrameChange change)
{
    if (IsActive() && GetUsableJoint())
        UpdateJointFrames(change);
}

bool Joint::IsRefused(const Vector3f& v) const
{
    if (!IsFinite(v))
        LogErrorObject(GetInstanceID(), "Anchors and axes of joints must consist of finite numbers.");
    return !IsFinite(v);
}

void Joint::SetAnchor(const Vector3f& anchor)
{
    if (IsRefused(anchor))
        return;
    Store(m_Anchor, anchor);
    ApplyFrameChange(kJointPositionsChanged);
}

void Joint::SetAxis(const Vector3f& axis)
{
    if (IsRefused(axis))
        return;
    Store(m_Axis, axis);
    ApplyFrameChange(kJointRotationsChanged);
}

void Joint::SetConnectedAnchor(const Vector3f& anchor)
{
    if (IsRefused(anchor))
        return;
    Store(m_ConnectedAnchor, anchor);
    ApplyFrameChange(kJointPositionsChanged);
}

void Joint::SetAutoConfigureConnectedAnchor(bool automatic)
{
    Store(m_AutoConfigureConnectedAnchor, automatic);
    ApplyFrameChange(kJointFramesChanged);
}

// --- What all joints have ---

/// PhysX knows no endless strength.
void Joint::ApplyBreakForce()
{
    const auto toPx = [](float limit) { return limit < kLargestFloat ? limit : kLargestFloat; };
    if (PxJoint* joint = GetUsableJoint())
        joint->setBreakForce(toPx(m_BreakForce), toPx(m_BreakTorque));
}

void Joint::SetBreakForce(float force)
{
    Store(m_BreakForce, force);
    ApplyBreakForce();
}

void Joint::SetBreakTorque(float torque)
{
    Store(m_BreakTorque, torque);
    ApplyBreakForce();
}

void Joint::SetEnableCollision(bool enable)
{
    Store(m_EnableCollision, enable);
    PxJoint* joint = GetUsableJoint();
    if (!joint || joint->getConstraintFlags().isSet(PxConstraintFlag::eCOLLISION_ENABLED) == enable)
        return;
    joint->setConstraintFlag(PxConstraintFlag::eCOLLISION_ENABLED, enable);
    RefilterPair(GetActors());
}

void Joint::SetEnablePreprocessing(bool enable)
{
    Store(m_EnablePreprocessing, enable);
    ApplyPreprocessing();
}

/// With it, PhysX would fling bodies far away whose turns are locked, when neither can turn about all axes. All others
/// need it.
void Joint::ApplyPreprocessing()
{
    PxJoint* joint = GetUsableJoint();
    if (!joint)
        return;
    const auto getFreeAxes = [](const Rigidbody* body)
    { return body && body->CanBeWoken() ? ~body->GetConstraints() & kFreezeRotation : 0; };
    const int own = getFreeAxes(GetGameObject().GetComponent<Rigidbody>()), connected = getFreeAxes(m_ConnectedBody);
    const bool isFlung = LocksTurns() && own != kFreezeRotation && connected != kFreezeRotation && (own | connected);
    const bool enable = m_EnablePreprocessing && !isFlung;
    joint->setConstraintFlag(PxConstraintFlag::eDISABLE_PREPROCESSING, !enable);
    joint->getConstraint()->setMinResponseThreshold(enable ? 0 : 1e-8F);
}

static bool IsScaleRefused(const Joint& joint, float scale)
{
    if (!std::isfinite(scale))
        LogErrorObject(joint.GetInstanceID(), "The mass scales of joints must be finite numbers.");
    return !std::isfinite(scale);
}

void Joint::SetMassScale(float scale)
{
    if (IsScaleRefused(*this, scale))
        return;
    SyncBatchQueries();
    m_MassScale = scale;
    ApplyMassScales();
}

void Joint::SetConnectedMassScale(float scale)
{
    if (IsScaleRefused(*this, scale))
        return;
    SyncBatchQueries();
    m_ConnectedMassScale = scale;
    ApplyMassScales();
}

void Joint::ApplyMassScales()
{
    PxJoint* joint = GetUsableJoint();
    if (!joint)
        return;
    constexpr float kLargest = 1e20F; // no product with a mass or an inverse one may be endless
    float first = std::min(m_MassScale, kLargest), second = std::min(m_ConnectedMassScale, kLargest);
    if (AreBodiesSwapped())
        std::swap(first, second);
    joint->setInvMassScale0(first);
    joint->setInvInertiaScale0(first);
    joint->setInvMassScale1(second);
    joint->setInvInertiaScale1(second);
}

void Joint::GetCurrentForces(Vector3f& force, Vector3f& torque) const
{
    PxVec3 linear(PxZero), angular(PxZero);
    if (m_Joint)
        m_Joint->getConstraint()->getForce(linear, angular);
    force = FromPx(linear);
    torque = FromPx(angular);
}
