#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/IsPlace.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

#include <utility>

// Articulations follow the hierarchy of game objects. PhysX changes them best while they are in no scene, and only lets
// go of links without children.

namespace
{
/// PhysX has a bit for each link, and no more bits than these.
constexpr uint32_t kMaxLinks = 64;

ArticulationBody* GetBody(const PxArticulationLink& link)
{
    return static_cast<ArticulationBody*>(static_cast<Object*>(link.userData));
}

PxTransform GetPose(const Transform& transform)
{
    const PxTransform pose = ToPx(transform.GetPosition(), transform.GetRotation());
    return IsPlace(pose) ? pose : PxTransform(PxIdentity);
}

/// Remakes the colliders, so that they find the body that is theirs now. With `stopAtBodies`, those of other bodies
/// stay as they are.
void RecreateColliders(const Transform& transform, bool stopAtBodies, const Component* ignoredBody = nullptr)
{
    const GameObject& gameObject = transform.GetGameObject();
    for (Collider& collider : gameObject.GetComponents<Collider>())
        collider.RecreateIfActive(ignoredBody);
    for (const Transform& child : transform.GetChildren())
    {
        const auto* body = child.GetGameObject().GetComponent<ArticulationBody>();
        if (!stopAtBodies || !body || !body->GetEnabled() || !child.GetGameObject().IsActive())
            RecreateColliders(child, stopAtBodies, ignoredBody);
    }
}
} // namespace

// --- Who hangs on whom ---

ArticulationBody* ArticulationBody::FindParentBody() const
{
    const Transform* transform = GetTransform().GetParent();
    for (; transform; transform = transform->GetParent())
    {
        auto* body = transform->GetGameObject().GetComponent<ArticulationBody>();
        if (body && body->IsActiveBody())
            return body;
    }
    return nullptr;
}

PxArticulationJointReducedCoordinate* ArticulationBody::GetInboundJoint() const
{
    return m_Link ? static_cast<PxArticulationJointReducedCoordinate*>(m_Link->getInboundJoint()) : nullptr;
}

ArticulationBody* ArticulationBody::GetParentInPhysX() const
{
    const PxArticulationJointReducedCoordinate* joint = GetInboundJoint();
    return joint ? GetBody(joint->getParentArticulationLink()) : nullptr;
}

int32_t ArticulationBody::GetIndex() const
{
    return IsSimulated() ? int32_t(m_Link->getLinkIndex()) : -1;
}

// --- Building ---

void ArticulationBody::CreateArticulation()
{
    m_Articulation = GetPhysicsSDK()->createArticulationReducedCoordinate();
    m_Articulation->setArticulationFlag(PxArticulationFlag::eFIX_BASE, m_Immovable);
    m_Articulation->setArticulationFlag(PxArticulationFlag::eDRIVE_LIMITS_ARE_FORCES, true);

    const PhysicsSettings& settings = GetPhysicsManager().GetSettings();
    m_Articulation->setSleepThreshold(settings.sleepThreshold);
    m_Articulation->setSolverIterationCounts(uint32_t(settings.defaultSolverIterations),
                                             uint32_t(settings.defaultSolverVelocityIterations));
}

/// Makes the body's link. A body without a parent has an articulation of its own by now.
void ArticulationBody::CreateLink(ArticulationBody* parent)
{
    if (parent)
    {
        if (!parent->m_Link)
            return;
        if (parent->m_Articulation->getNbLinks() >= kMaxLinks)
            return LogErrorObject(GetInstanceID(),
                                  "The maximum limit of ArticulationBody hierarchy size is reached: hierarchy of "
                                  "articulations can't have more than %u ArticulationBody nodes!",
                                  kMaxLinks);
        m_Articulation = parent->m_Articulation;
        LeaveScene();
    }
    m_Link = m_Articulation->createLink(parent ? parent->m_Link : nullptr, GetPose(GetTransform()));
    m_Link->userData = static_cast<Object*>(this);
    m_PendingForces = {};

    const PhysicsSettings& settings = GetPhysicsManager().GetSettings();
    m_Link->setMass(m_Mass);
    m_Link->setLinearDamping(m_LinearDamping);
    m_Link->setAngularDamping(m_AngularDamping);
    m_Link->setMaxAngularVelocity(settings.defaultMaxAngularSpeed);
    m_Link->setActorFlag(PxActorFlag::eDISABLE_GRAVITY, !m_UseGravity);
    m_Link->setMaxDepenetrationVelocity(settings.defaultMaxDepenetrationVelocity);
    ApplyMassFrame();
    m_LastPosition = {};
    UpdateJointFrames();
    UpdateJoint(false);
    ApplyCollisionDetectionModeToBody(*m_Link, m_CollisionDetectionMode, false);
}

/// Links for all bodies from the top down to here. Returns the last one that has a link.
ArticulationBody* ArticulationBody::BuildChain(const Transform& transform)
{
    ArticulationBody* parent = transform.GetParent() ? BuildChain(*transform.GetParent()) : nullptr;
    auto* body = transform.GetGameObject().GetComponent<ArticulationBody>();
    if (!body || !body->GetEnabled())
        return parent;
    if (body->m_Link)
        return body;
    if (!parent)
        body->CreateArticulation();
    body->CreateLink(parent);
    RecreateColliders(transform, true);
    return body->m_Link ? body : parent;
}

void ArticulationBody::CreateLinksBelow(const Transform& transform)
{
    for (const Transform& child : transform.GetChildren())
    {
        auto* body = child.GetGameObject().GetComponent<ArticulationBody>();
        if (!body || !body->IsActiveBody())
        {
            CreateLinksBelow(child);
            continue;
        }
        body->CreateLink(this);
        if (body->m_Link)
            body->CreateLinksBelow(child);
    }
}

void ArticulationBody::Rebuild(ArticulationBody* parent)
{
    LeaveScene();
    Release();
    if (!parent)
        CreateArticulation();
    CreateLink(parent);
    const Transform& transform = GetTransform();
    if (m_Link)
        CreateLinksBelow(transform);
    RecreateColliders(transform, false);
    if (!parent)
        AddToScene();
}

/// Whatever hangs on it in PhysX goes, too.
void ArticulationBody::Release()
{
    WakeJoinedBodies(*m_Link);
    dynamic_array<PxArticulationLink*> children(m_Link->getNbChildren(), kMemTempAlloc);
    m_Link->getChildren(children.data(), uint32_t(children.size()));
    for (const PxArticulationLink* child : children)
        GetBody(*child)->Release();
    for (Collider* collider : GetColliders(m_Link))
        collider->Cleanup();
    const bool isRoot = !GetInboundJoint();
    PxArticulationLink* link = std::exchange(m_Link, nullptr);
    PxArticulationReducedCoordinate* articulation = std::exchange(m_Articulation, nullptr);
    if (isRoot)
        articulation->release();
    else
        link->release();
}

void ArticulationBody::AddToScene()
{
    if (!m_Link || m_Articulation->getScene())
        return;
    const PhysicsSceneRecord* scene = GetPhysicsSceneForGameObject(GetGameObject());
    if (!scene)
        return;
    scene->GetPxScene()->addArticulation(*m_Articulation);
    ResumeJoints();
    WakeUp(); // other weights may hang on it
    dynamic_array<PxArticulationLink*> links(m_Articulation->getNbLinks(), kMemTempAlloc);
    m_Articulation->getLinks(links.data(), uint32_t(links.size()));
    for (const PxArticulationLink* link : links)
        ReconnectJoints(GetBody(*link)->m_ConnectedJoints);
}

/// Returns whether the body was in a scene.
bool ArticulationBody::LeaveScene()
{
    PxScene* scene = m_Articulation->getScene();
    if (!scene)
        return false;
    RememberJoints();
    scene->removeArticulation(*m_Articulation, true);
    return true;
}

/// Attaches the bodies below a transform again if they have got another parent.
void ArticulationBody::ReattachBodiesBelow(const Transform& transform)
{
    for (const Transform& child : transform.GetChildren())
    {
        auto* body = child.GetGameObject().GetComponent<ArticulationBody>();
        const bool hasLink = body && body->m_Link && body->GetEnabled() && child.GetGameObject().IsActive();
        ArticulationBody* parent = hasLink ? body->FindParentBody() : nullptr;
        if (hasLink && parent != body->GetParentInPhysX())
            body->Rebuild(parent);
        else
            ReattachBodiesBelow(child);
    }
}

// --- Changes ---

void ArticulationBody::AddToManager()
{
    SetArticulationNotifications(*this, GetGameObject().IsActive());
    if (m_Link || !GetPhysicsSDK())
        return;
    SyncBatchQueries();
    const Transform& transform = GetTransform();
    BuildChain(transform);
    ReattachBodiesBelow(transform);
    AddToScene();
    if (m_Link)
        SupportedMessagesDidChange(GetGameObject().GetSupportedMessages());
}

void ArticulationBody::RemoveFromManager()
{
    SetArticulationNotifications(*this, false);
    if (!m_Link)
        return;
    SyncBatchQueries();
    ArticulationBody* parent = GetParentInPhysX();
    const bool wasInScene = LeaveScene();
    const Transform& transform = GetTransform();
    ReattachBodiesBelow(transform);
    Release();
    if (GetGameObject().IsActive())
        RecreateColliders(transform, true, this);
    if (parent && wasInScene)
        parent->AddToScene();
}

/// At the end of the game, bodies are destroyed without being switched off first.
void ArticulationBody::MainThreadCleanup()
{
    if (m_Link)
    {
        SyncBatchQueries();
        LeaveScene();
        Release();
    }
    while (!m_ConnectedJoints.IsEmpty())
        m_ConnectedJoints.GetFirstNode().Unlink();
    Super::MainThreadCleanup();
}

void ArticulationBody::HierarchyChanged()
{
    if (!m_Link)
        return;
    ArticulationBody* parent = FindParentBody();
    ArticulationBody* before = GetParentInPhysX();
    if (parent == before)
        return;
    SyncBatchQueries();
    Rebuild(parent);
    AddToScene();
    if (before)
        before->AddToScene();
}

void ArticulationBody::WriteBackPose(uint64_t excludedSystems)
{
    const PxTransform pose = m_Link->getGlobalPose();
    GetTransform().SetPositionAndRotationExcluding(FromPx(pose.p), FromPx(pose.q), excludedSystems);
}

// --- The root ---

void ArticulationBody::SetImmovable(bool immovable)
{
    if (!m_Link)
    {
        Store(m_Immovable, immovable);
        return;
    }
    if (GetInboundJoint())
        return LogErrorObject(GetInstanceID(), "Only the root body of the articulation can be made immovable");
    SyncBatchQueries();
    Store(m_Immovable, immovable);
    m_Articulation->setArticulationFlag(PxArticulationFlag::eFIX_BASE, immovable);
    if (PxScene* scene = m_Articulation->getScene())
        scene->resetFiltering(*m_Link);
    if (!immovable)
        WakeUp();
}

void ArticulationBody::TeleportRoot(const Vector3f& position, const Quaternionf& rotation)
{
    if (!IsSimulated())
        return;
    if (GetInboundJoint())
        return LogErrorObject(GetInstanceID(), "Only the root body of this articulation can be teleported.");
    const PxTransform pose = ToPx(position, rotation);
    if (!pose.isSane())
        return LogErrorObject(GetInstanceID(), "A pose must consist of finite numbers, and of a rotation.");
    SyncBatchQueries();
    m_Articulation->teleportRootLink(pose.getNormalized(), true);
}
