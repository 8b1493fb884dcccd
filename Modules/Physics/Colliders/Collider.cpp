#include "Modules/Physics/Colliders/Collider.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/PhysicMaterial.h"
#include "Modules/Physics/CollisionFilterWords.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Physics/TransformSync.h"
#include "Modules/Physics/VehiclesModuleInterface.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

using namespace CollisionFilterWords;

REGISTER_ABSTRACT_CLASS(Collider, "Physics", {.initialize = &Collider::InitializeClass})

void Collider::InitializeClass()
{
    GetMessageHandler().Register<Collider, &Collider::OnLayersChanged>(kOnLayersChanged);
    GetMessageHandler().Register<Collider, &Collider::OnRigidbodyAdded>(kRigidbodyAdded);
}

template <class TransferFunction>
void Collider::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    if (SupportsMaterial())
        transfer.Transfer(m_Material, "m_Material");
    transfer.Transfer(m_IncludeLayers, "m_IncludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ExcludeLayers, "m_ExcludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_LayerOverridePriority, "m_LayerOverridePriority", kMetaNotAnimatable);
    if (SupportsIsTrigger())
        transfer.Transfer(m_IsTrigger, "m_IsTrigger");
    transfer.Transfer(m_ProvidesContacts, "m_ProvidesContacts", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(m_Enabled, "m_Enabled", kMetaHidden | kMetaBool);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(Collider)

Collider::Collider(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

void Collider::Reset()
{
    Super::Reset();
    m_IsTrigger = m_ProvidesContacts = false;
    m_LayerOverridePriority = 0;
    m_IncludeLayers = m_ExcludeLayers = {};
}

template <class T>
bool Collider::Store(T& field, const T& value)
{
    if (field == value)
        return false;
    field = value;
    ReportObjectChanged(this);
    return true;
}
template bool Collider::Store(bool&, const bool&);
template bool Collider::Store(int32_t&, const int32_t&);
template bool Collider::Store(float&, const float&);
template bool Collider::Store(Vector3f&, const Vector3f&);

// --- Life ---

bool Collider::IsActiveAndEnabled() const
{
    return m_Enabled && GetGameObjectPtr() && GetGameObject().IsActive();
}

void Collider::SetRegistered(bool registered)
{
    if (m_IsRegistered == registered)
        return;
    m_IsRegistered = registered;
    const GameObject& gameObject = GetGameObject();
    bool isAnyRegistered = registered;
    for (const Collider& each : gameObject.GetComponents<Collider>())
        isAnyRegistered |= each.m_IsRegistered;
    SetColliderNotifications(gameObject, isAnyRegistered);
}

/// Takes the default of now: scripts may have changed it since a loading thread made the collider.
void Collider::ChooseContactOffset()
{
    const PhysicsManager* manager = GetPhysicsManagerPtr();
    if (m_ContactOffset == 0 && manager)
        m_ContactOffset = manager->GetSettings().defaultContactOffset;
}

void Collider::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    ChooseContactOffset();
    if (!IsActiveAndEnabled())
    {
        Cleanup();
        return;
    }
    SetRegistered(true);
    if (!m_Shape)
    {
        CreateIfNeeded();
        return;
    }
    // Its values have changed.
    SyncBatchQueries();
    if (SupportsMaterial())
        SetMaterial(m_Material);
    SetIsTrigger(m_IsTrigger);
    UpdateContactReports();
    LayerOverridesChanged();
}

void Collider::Deactivate(DeactivateOperation)
{
    SetRegistered(false);
    Cleanup();
}

void Collider::SetEnabled(bool enabled)
{
    if (m_Enabled == enabled)
        return;
    SyncBatchQueries();
    Store(m_Enabled, enabled);
    SetRegistered(IsActiveAndEnabled());
    Cleanup();
    CreateIfNeeded();
}

void Collider::MainThreadCleanup()
{
    Cleanup();
    while (!m_IgnoredColliders.empty())
    {
        Collider& other = *m_IgnoredColliders.back();
        m_IgnoredColliders.pop_back();
        other.SetIgnoreCollision(*this, false);
    }
    Super::MainThreadCleanup();
}

// --- The body ---

namespace
{
/// Finds the nearest body that the function accepts, on the game object or above it.
template <class Body, class Accepts>
Body* FindBody(const GameObject& gameObject, const Component* ignored, Accepts accepts)
{
    for (const Transform* transform = gameObject.GetTransform(); transform; transform = transform->GetParent())
    {
        auto* body = transform->GetGameObject().GetComponent<Body>();
        if (body && body != ignored && transform->GetGameObject().IsActive() && accepts(*body))
            return body;
    }
    return nullptr;
}
} // namespace

Rigidbody* Collider::FindRigidbody(const Component* ignored) const
{
    return FindBody<Rigidbody>(GetGameObject(), ignored, [](const Rigidbody&) { return true; });
}

/// Finds the articulation that the collider belongs to. A kinematic body below a robot's link is held by it, and a part
/// of it. A body that moves by itself only travels along.
ArticulationBody* Collider::FindArticulationBody(const Component* ignored) const
{
    auto* link = FindBody<ArticulationBody>(GetGameObject(), ignored,
                                            [](const ArticulationBody& body) { return body.GetEnabled(); });
    const auto* traveller = link ? FindBody<Rigidbody>(GetGameObject(), ignored,
                                                       [](const Rigidbody& body) { return !body.GetIsKinematic(); })
                                 : nullptr;
    const bool isAboard = traveller && traveller->GetTransform().IsChildOf(link->GetTransform());
    return isAboard ? nullptr : link;
}

PxRigidActor* Collider::GetActor() const
{
    return m_Shape ? m_Shape->getActor() : nullptr;
}

/// Returns null for static actors.
static Component* GetBodyOf(const PxRigidActor& actor)
{
    return static_cast<Component*>(static_cast<Object*>(actor.userData));
}

Component* Collider::GetAttachedBody() const
{
    return m_Shape ? GetBodyOf(*GetActor()) : nullptr;
}

Rigidbody* Collider::GetRigidbody() const
{
    const PxRigidActor* actor = GetActor();
    return actor && actor->getType() == PxActorType::eRIGID_DYNAMIC ? static_cast<Rigidbody*>(GetBodyOf(*actor))
                                                                    : nullptr;
}

ArticulationBody* Collider::GetArticulationBody() const
{
    const PxRigidActor* actor = GetActor();
    return actor && actor->getType() == PxActorType::eARTICULATION_LINK
               ? static_cast<ArticulationBody*>(GetBodyOf(*actor))
               : nullptr;
}

void Collider::UpdateBodyMassProperties()
{
    if (Rigidbody* body = GetRigidbody())
        body->NotifyShapesChanged();
    else if (ArticulationBody* articulation = GetArticulationBody())
        articulation->UpdateMassAndInertia();
}

bool Collider::ReattachIfBodyChanged()
{
    if (!m_Shape)
        return false;
    const Component* body = FindArticulationBody(nullptr);
    if (!body)
        body = FindRigidbody(nullptr);
    if (body == GetAttachedBody())
        return false;
    Create(nullptr);
    return true;
}

void Collider::OnRigidbodyAdded(Rigidbody*)
{
    RecreateIfActive(nullptr);
}

void Collider::RecreateIfActive(const Component* ignoredBody)
{
    if (IsActiveAndEnabled())
        Create(ignoredBody);
}

void Collider::CreateIfNeeded()
{
    if (!m_Shape)
        RecreateIfActive(nullptr);
}

// --- The shape ---

void Collider::PrepareCreate()
{
    SyncBatchQueries();
    if (m_Shape)
        Cleanup();
}

static uint32_t ChooseDetectionTraits(int32_t mode)
{
    switch (mode)
    {
    case kDetectContinuous:
        return kContinuousDetection;
    case kDetectContinuousDynamic:
    case kDetectContinuousSpeculative:
        return kContinuousDetectionOfBodies;
    default:
        return 0;
    }
}

void Collider::CreateWithGeometry(const PxGeometry& geometry, const Component* ignoredBody)
{
    m_PhysicsScene = GetPhysicsSDK() ? GetPhysicsSceneForGameObject(GetGameObject()) : nullptr;
    if (!m_PhysicsScene)
        return;
    if (const ArticulationBody* body = FindArticulationBody(ignoredBody))
    {
        if (body->GetLink())
            CreateOnBody(geometry, body->GetLink(), body->GetTransform(),
                         ChooseDetectionTraits(body->GetCollisionDetectionMode()));
    }
    else if (Rigidbody* body = FindRigidbody(ignoredBody))
    {
        body->Create(true);
        CreateOnBody(geometry, body->GetActor(), body->GetTransform(),
                     ChooseDetectionTraits(body->GetCollisionDetectionMode()) |
                         (body->GetDetectCollisions() ? 0u : kCollisionsDisabled));
        if (m_Shape)
            body->NotifyVehicleShapesChanged();
    }
    else
    {
        CreateOnStaticActor(geometry);
    }
    if (m_Shape)
        TellVehicles();
}

void Collider::CreateOnBody(const PxGeometry& geometry, PxRigidActor* actor, const Transform& body, uint32_t traits)
{
    if (!actor)
    {
        LogErrorObject(GetInstanceID(), "%s", kCouldNotCreateActor);
        return;
    }
    if (CreateShape(geometry, *actor, CalculatePoseOnBody(body), kOnBody | traits))
        UpdateBodyMassProperties();
}

void Collider::CreateOnStaticActor(const PxGeometry& geometry)
{
    const PxTransform pose = CalculatePose();
    PxRigidStatic* actor = GetPhysicsSDK()->createRigidStatic(pose.isFinite() ? pose : PxTransform(PxIdentity));
    if (!actor)
        LogErrorObject(GetInstanceID(), "%s", kCouldNotCreateActor);
    else if (CreateShape(geometry, *actor, PxTransform(PxIdentity), kOnStaticActor))
        m_PhysicsScene->GetPxScene()->addActor(*actor);
    else
        actor->release();
}

static bool IsMeshOrHeightField(PxGeometryType::Enum type)
{
    return type == PxGeometryType::eTRIANGLEMESH || type == PxGeometryType::eHEIGHTFIELD;
}

/// Whether a shape is so large that what it touches may end up nowhere, and take all others along.
static bool IsEndless(const PxGeometry& geometry)
{
    constexpr float kFurthest = 1e10F;
    const PxBounds3 bounds = PxGeometryQuery::getWorldBounds(geometry, PxTransform(PxIdentity), 1);
    return !(bounds.minimum.minElement() > -kFurthest && bounds.maximum.maxElement() < kFurthest);
}

bool Collider::CreateShape(const PxGeometry& geometry, PxRigidActor& actor, const PxTransform& localPose,
                           uint32_t traits)
{
    if (IsEndless(geometry))
    {
        LogErrorObject(GetInstanceID(), "A Collider without end touches nothing. %s",
                       GetSceneHierarchyPathText(*this).c_str());
        return false;
    }
    constexpr uint32_t kMaxShapes = 65534;
    if (actor.getNbShapes() >= kMaxShapes)
    {
        LogErrorObject(GetInstanceID(), "At most 65534 Colliders can be part of a body. This Collider will be ignored. "
                                        "Move this collider outside of the body if you want to use it");
        return false;
    }
    PxShape* shape = GetPhysicsSDK()->createShape(geometry, *ChoosePxMaterial(), true);
    if (shape)
    {
        UpdateLayerOverrides(actor);
        PxFilterData words;
        SetLayer(words, GetGameObject().GetLayer());
        SetCollider(words, this);
        SetPairFlags(words, ChoosePairFlags(actor));
        shape->setQueryFilterData(words);
        words.word2 = traits | (IsMeshOrHeightField(geometry.getType()) ? kIsMeshOrHeightField : 0u);
        shape->setSimulationFilterData(words);
        shape->setFlags(ChooseShapeFlags(geometry.getType(), actor));
        shape->setRestOffset(0);
        ChooseContactOffset();
        shape->setContactOffset(m_ContactOffset);
        shape->setLocalPose(localPose);
        shape->userData = static_cast<Object*>(this);
        m_Shape = actor.attachShape(*shape) ? shape : nullptr;
        shape->release(); // the actor keeps a reference
    }
    if (!m_Shape)
        LogErrorObject(GetInstanceID(), "Could not create shape for collider. Maybe you are attaching too many shapes "
                                        "to rigidbody?");
    return m_Shape;
}

/// Triggers touch nothing. Meshes and height fields only touch while they don't move by themselves.
PxShapeFlags Collider::ChooseShapeFlags(PxGeometryType::Enum type, const PxRigidActor& actor) const
{
    const auto* body = actor.is<PxRigidDynamic>();
    const bool movesFreely = actor.getType() == PxActorType::eARTICULATION_LINK ||
                             (body && !(body->getRigidBodyFlags() & PxRigidBodyFlag::eKINEMATIC));
    PxShapeFlags flags = PxShapeFlag::eSCENE_QUERY_SHAPE;
    if (m_IsTrigger)
        flags |= PxShapeFlag::eTRIGGER_SHAPE;
    else if (!IsMeshOrHeightField(type) || !movesFreely)
        flags |= PxShapeFlag::eSIMULATION_SHAPE;
    return flags;
}

/// The one that it is a part of. Others learn of it when they are awake, or sleep on it.
void Collider::WakeBody()
{
    TellVehicles(); // their ground is another one now
    PxRigidActor* actor = GetActor();
    WakeActor(actor);
    const bool isSolid = actor && actor->getScene() && m_Shape->getFlags() & PxShapeFlag::eSIMULATION_SHAPE;
    auto* body = isSolid ? actor->is<PxRigidDynamic>() : nullptr;
    if (PxTransform target;
        body && body->getRigidBodyFlags() & PxRigidBodyFlag::eKINEMATIC && !body->getKinematicTarget(target))
        body->setKinematicTarget(body->getGlobalPose()); // it stays, but PhysX looks again who is held by it
}

static bool IsSame(const PxMeshScale& a, const PxMeshScale& b)
{
    return a.scale == b.scale && a.rotation == b.rotation;
}

static bool IsSame(const PxGeometryHolder& a, const PxGeometry& other)
{
    if (a.getType() != other.getType())
        return false;
    const PxGeometryHolder b(other);
    switch (a.getType())
    {
    case PxGeometryType::eBOX:
        return a.box().halfExtents == b.box().halfExtents;
    case PxGeometryType::eSPHERE:
        return a.sphere().radius == b.sphere().radius;
    case PxGeometryType::eCAPSULE:
        return a.capsule().radius == b.capsule().radius && a.capsule().halfHeight == b.capsule().halfHeight;
    case PxGeometryType::eCONVEXMESH:
        return a.convexMesh().convexMesh == b.convexMesh().convexMesh &&
               IsSame(a.convexMesh().scale, b.convexMesh().scale);
    case PxGeometryType::eTRIANGLEMESH:
        return a.triangleMesh().triangleMesh == b.triangleMesh().triangleMesh &&
               IsSame(a.triangleMesh().scale, b.triangleMesh().scale);
    default:
        return false;
    }
}

void Collider::SetGeometry(const PxGeometry& geometry)
{
    if (IsSame(m_Shape->getGeometry(), geometry) || IsEndless(geometry))
        return;
    m_Shape->setGeometry(geometry);
    WakeBody();
    UpdateBodyMassProperties();
}

void Collider::TellVehicles() const
{
    if (VehiclesModuleInterface* vehicles = GetVehiclesModuleInterface())
        vehicles->OnColliderRemoved(*this);
}

void Collider::Cleanup()
{
    if (m_PhysicsScene)
        m_PhysicsScene->triggers.RemoveCollider(*this);
    m_PhysicsScene = nullptr;
    if (!m_Shape)
        return;
    SyncBatchQueries();
    Rigidbody* body = GetRigidbody();
    ArticulationBody* articulation = GetArticulationBody();
    PxRigidActor& actor = *m_Shape->getActor();
    if (actor.userData)
    {
        WakeBody();
        actor.detachShape(*m_Shape);
    }
    else
    {
        TellVehicles();
        actor.release(); // the shape goes with it
    }
    m_Shape = nullptr;
    if (body)
        body->NotifyShapesChanged();
    if (articulation)
        articulation->UpdateMassAndInertia();
}

// --- Where it is ---

Vector3f Collider::GetWorldCenter() const
{
    return GetTransform().TransformPoint(GetCenter());
}

PxTransform Collider::CalculateShapePose(const Vector3f& position, const Quaternionf& rotation,
                                         const Vector3f& scale) const
{
    return ToPx(position + RotateVectorByQuat(rotation, Scale(GetCenter(), scale)), rotation * GetShapeRotation());
}

PxTransform Collider::CalculatePose() const
{
    return ToPx(GetWorldCenter(), GetTransform().GetRotation() * GetShapeRotation());
}

/// Relative to the body. When it is nowhere, it stays where it was.
PxTransform Collider::CalculatePoseOnBody(const Transform& body) const
{
    Vector3f position;
    Quaternionf rotation;
    body.GetPositionAndRotation(position, rotation);
    const PxTransform pose = ToPx(position, rotation).transformInv(CalculatePose());
    if (pose.isFinite())
        return pose;
    LogErrorObject(GetInstanceID(),
                   "Infinity or NaN floating point numbers appear when calculating the transform matrix for a "
                   "Collider. %s",
                   GetSceneHierarchyPathText(*this).c_str());
    return m_Shape ? m_Shape->getLocalPose() : PxTransform(PxIdentity);
}

/// Compares poses of a shape on its body. `place` is the body's: far out, places are rounded more.
static bool IsSameButForRounding(const PxTransform& a, const PxTransform& b, const Vector3f& place)
{
    constexpr float kRounding = 4 * __FLT_EPSILON__;
    const float size = Magnitude(place) + a.p.magnitude();
    const PxQuat turn = a.q.dot(b.q) < 0 ? a.q + b.q : a.q - b.q;
    return (a.p - b.p).magnitude() <= kRounding * size && turn.magnitude() <= kRounding;
}

void Collider::PoseChanged(bool force)
{
    if (!m_Shape)
        return;
    SyncBatchQueries();
    const Component* body = GetAttachedBody();
    if (!body)
    {
        if (const PxTransform pose = CalculatePose(); pose.isFinite())
        {
            GetActor()->setGlobalPose(pose);
            WakeBody();
        }
        return;
    }
    // Mostly the whole body has moved. PhysX would look for each of its shapes among all the others.
    const PxTransform pose = CalculatePoseOnBody(body->GetTransform());
    const bool isElsewhere = !IsSameButForRounding(pose, m_Shape->getLocalPose(), body->GetTransform().GetPosition());
    if (isElsewhere)
        m_Shape->setLocalPose(pose);
    WakeBody();
    if (force || (isElsewhere && &body->GetGameObject() != &GetGameObject()))
        UpdateBodyMassProperties();
}

void Collider::TransformChanged(bool isScaled)
{
    const Transform* parent = GetTransform().GetParent();
    const bool doesTurningScale = parent && parent->GetTransformType() & kTransformTypeNonUniformScale;
    PoseChanged(isScaled || doesTurningScale); // the shape may lie elsewhere on its body
    if (isScaled || (doesTurningScale && ScalesQuickly()))
        ScaleChanged();
}

// --- Who touches it ---

/// PhysX decides again about all its pairs if anything is different.
template <class Function>
void Collider::ChangeFilterWords(Function change)
{
    if (!m_Shape)
        return;
    const PxFilterData before = m_Shape->getSimulationFilterData();
    PxFilterData words = before;
    change(words);
    if (words == before)
        return;
    m_Shape->setSimulationFilterData(words);
    PxFilterData queryWords = m_Shape->getQueryFilterData();
    queryWords.word0 = words.word0;
    m_Shape->setQueryFilterData(queryWords);
    PairsChanged();
}

/// Chooses what PhysX has to report about the collider's pairs.
uint32_t Collider::ChoosePairFlags(const PxRigidActor& actor) const
{
    uint32_t messages = GetGameObject().GetSupportedMessages();
    if (const Component* body = GetBodyOf(actor))
        messages |= body->GetGameObject().GetSupportedMessages();
    const auto answers = [&](const MessageIdentifier& message) { return messages >> message.GetID() & 1; };

    const bool wantsAll = m_ProvidesContacts || answers(kOnCollisionStay);
    PxPairFlags flags;
    if (wantsAll || answers(kOnCollisionEnter) || answers(kOnCollisionExit))
        flags |= PxPairFlag::eNOTIFY_TOUCH_FOUND | PxPairFlag::eNOTIFY_TOUCH_LOST | PxPairFlag::eNOTIFY_CONTACT_POINTS;
    if (wantsAll)
        flags |= PxPairFlag::eNOTIFY_TOUCH_PERSISTS;
    if (m_HasModifiableContacts)
        flags |= PxPairFlag::eMODIFY_CONTACTS;
    return flags;
}

void Collider::UpdateContactReports()
{
    ChangeFilterWords([&](PxFilterData& words) { SetPairFlags(words, ChoosePairFlags(*GetActor())); });
}

/// The shapes of a body are the body's business.
void Collider::SupportedMessagesDidChange(uint32_t messageMask)
{
    if (!m_Shape)
        return;
    UpdateContactReports();
    if (messageMask >> kOnTriggerStay.GetID() & 1)
        m_PhysicsScene->triggers.AddStayReceiver(GetGameObject());
}

void Collider::OnLayersChanged()
{
    SyncBatchQueries();
    ChangeFilterWords([&](PxFilterData& words) { SetLayer(words, GetGameObject().GetLayer()); });
}

void Collider::SetCollisionsDisabled(bool disabled)
{
    ChangeFilterWords([&](PxFilterData& words)
                      { SetTraits(words, kCollisionsDisabled, disabled ? kCollisionsDisabled : 0u); });
}

void Collider::SetCollisionDetectionMode(int32_t mode)
{
    ChangeFilterWords([&](PxFilterData& words)
                      { SetTraits(words, kContinuousDetectionMask, ChooseDetectionTraits(mode)); });
}

/// Updates the layers that the collider meets, by its own overrides and by those of its body.
void Collider::UpdateLayerOverrides(const PxRigidActor& actor)
{
    m_LayerOverrides = {.includeLayers = m_IncludeLayers.m_Bits,
                        .excludeLayers = m_ExcludeLayers.m_Bits,
                        .priority = m_LayerOverridePriority,
                        .isEnabled = m_Enabled};
    const auto add = [&](const auto* body)
    {
        if (!body)
            return;
        m_LayerOverrides.includeLayers |= body->GetIncludeLayers();
        m_LayerOverrides.excludeLayers |= body->GetExcludeLayers();
    };
    add(dynamic_object_cast<Rigidbody>(GetBodyOf(actor)));
    add(dynamic_object_cast<ArticulationBody>(GetBodyOf(actor)));
}

/// Called when the collider may meet others than before. Its body may fall through what it sleeps on.
void Collider::PairsChanged()
{
    WakeBody();
    ShapeSettingsChanged();
}

void Collider::LayerOverridesChanged()
{
    if (!m_Shape)
        return;
    UpdateLayerOverrides(*GetActor());
    RefilterShape(m_Shape);
    PairsChanged();
}

bool Collider::IsIgnoring(const Collider& other) const
{
    return std::binary_search(m_IgnoredColliders.begin(), m_IgnoredColliders.end(), &other);
}

void Collider::SetIgnoreCollision(Collider& other, bool ignore)
{
    if (&other == this)
        return;
    SyncBatchQueries();
    Collider** place = std::lower_bound(m_IgnoredColliders.begin(), m_IgnoredColliders.end(), &other);
    const bool isThere = place != m_IgnoredColliders.end() && *place == &other;
    if (ignore && !isThere)
        m_IgnoredColliders.insert(place, &other);
    else if (!ignore && isThere)
        m_IgnoredColliders.erase(place);
    if (!m_Shape)
        return;
    RefilterShape(m_Shape);
    PairsChanged();
}

// --- Settings ---

void Collider::SetIsTrigger(bool isTrigger)
{
    SyncBatchQueries();
    Store(m_IsTrigger, isTrigger);
    if (!m_Shape)
        return;
    const PxShapeFlags flags = ChooseShapeFlags(m_Shape->getGeometryType(), *GetActor());
    if (flags == m_Shape->getFlags())
        return;
    m_PhysicsScene->triggers.EndPairs(*this);
    WakeBody(); // while it is still solid
    m_Shape->setFlags(flags);
    WakeBody();
    UpdateBodyMassProperties();
}

PxMaterial* Collider::ChoosePxMaterial() const
{
    const PhysicMaterial* material = m_Material;
    return material && material->GetPxMaterial() ? material->GetPxMaterial() : GetDefaultPxMaterial();
}

void Collider::SetMaterial(PPtr<PhysicMaterial> material)
{
    if (!SupportsMaterial())
        LogErrorObject(GetInstanceID(), "Setting the Material property is not supported for Colliders of type %s.",
                       GetType().className);
    SyncBatchQueries();
    if (m_Material != material)
    {
        m_Material = material;
        ReportObjectChanged(this);
    }
    if (!m_Shape)
        return;
    PxMaterial* used = ChoosePxMaterial();
    m_Shape->setMaterials(&used, 1);
    ShapeSettingsChanged();
}

PPtr<PhysicMaterial> Collider::GetMaterial()
{
    SetMaterial(PhysicMaterial::CreateInstanceForCollider(m_Material, *this));
    return m_Material;
}

void Collider::SetContactOffset(float offset)
{
    if (!(offset > 0))
    {
        LogErrorObject(GetInstanceID(), "Contact offset must be greater than zero");
        return;
    }
    SyncBatchQueries();
    m_ContactOffset = offset;
    if (!m_Shape)
        return;
    m_Shape->setContactOffset(offset);
    ShapeSettingsChanged();
}

void Collider::SetHasModifiableContacts(bool modifiable)
{
    SyncBatchQueries();
    m_HasModifiableContacts = modifiable;
    if (m_Shape)
        UpdateContactReports();
}

void Collider::SetProvidesContacts(bool provides)
{
    SyncBatchQueries();
    m_ProvidesContacts = provides;
    if (m_Shape)
        UpdateContactReports();
}

void Collider::SetLayerOverridePriority(int32_t priority)
{
    SyncBatchQueries();
    if (Store(m_LayerOverridePriority, priority))
        LayerOverridesChanged();
}

void Collider::SetIncludeLayers(uint32_t layers)
{
    SyncBatchQueries();
    if (m_IncludeLayers.m_Bits == layers)
        return;
    m_IncludeLayers.m_Bits = layers;
    ReportObjectChanged(this);
    LayerOverridesChanged();
}

void Collider::SetExcludeLayers(uint32_t layers)
{
    SyncBatchQueries();
    if (m_ExcludeLayers.m_Bits == layers)
        return;
    m_ExcludeLayers.m_Bits = layers;
    ReportObjectChanged(this);
    LayerOverridesChanged();
}

// --- Questions ---

AABB Collider::GetBounds() const
{
    if (!m_Shape)
        return AABB(GetTransform().GetPosition(), Vector3f::kZero);
    SyncTransformsIfAutomatic();
    return FromPx(PxShapeExt::getWorldBounds(*m_Shape, *m_Shape->getActor(), 1));
}

Vector3f Collider::ClosestPoint(const Vector3f& point) const
{
    Vector3f position;
    Quaternionf rotation;
    GetTransform().GetPositionAndRotation(position, rotation);
    return SceneQuery::ClosestPoint(point, *this, position, rotation);
}

Vector3f Collider::ClosestPointOnBounds(const Vector3f& point, float& squaredDistance) const
{
    const Vector3f closest = GetBounds().ClosestPoint(point);
    squaredDistance = SqrMagnitude(closest - point);
    return closest;
}

bool Collider::Raycast(const Ray& ray, float distance, RaycastHit& hit) const
{
    return SceneQuery::RaycastCollider(*this, ray, distance, hit);
}
