#include "Modules/Physics2D/Colliders/Collider2D.h"

#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/Colliders/ShapeHash2D.h"
#include "Modules/Physics2D/Contacts/ContactCallbackTracker2D.h"
#include "Modules/Physics2D/Effectors/Effector2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

REGISTER_ABSTRACT_CLASS(Collider2D, "Physics2D", {.initialize = &Collider2D::InitializeClass})

Collider2D::Collider2D(MemLabelId label, ObjectCreationMode mode)
    : Behaviour(label, mode, true), m_ShapeHash(kEmptyShapeHash)
{
}

void Collider2D::InitializeClass()
{
    GetMessageHandler().Register<Collider2D, &Collider2D::RecalculateContacts>(kOnLayersChanged);
    GetMessageHandler().Register<Collider2D, &Collider2D::OnRigidbodyAdded>(kRigidbody2DAdded);
}

template <class TransferFunction>
void Collider2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Density, "m_Density");
    transfer.Transfer(m_Material, "m_Material");
    transfer.Transfer(m_IncludeLayers, "m_IncludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ExcludeLayers, "m_ExcludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_LayerOverridePriority, "m_LayerOverridePriority", kMetaNotAnimatable);
    transfer.Transfer(m_ForceSendLayers, "m_ForceSendLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ForceReceiveLayers, "m_ForceReceiveLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ContactCaptureLayers, "m_ContactCaptureLayers", kMetaNotAnimatable);
    transfer.Transfer(m_CallbackLayers, "m_CallbackLayers", kMetaNotAnimatable);
    transfer.Transfer(m_IsTrigger, "m_IsTrigger");
    transfer.Transfer(m_UsedByEffector, "m_UsedByEffector");
    transfer.Transfer(m_UsedByComposite, "m_UsedByComposite", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(m_Offset, "m_Offset");
}
IMPLEMENT_OBJECT_TRANSFER(Collider2D)

static constexpr float kHighestDensity = 1000000;

void Collider2D::CheckConsistency()
{
    Super::CheckConsistency();
    m_Density = m_Density > 0 ? std::min(m_Density, kHighestDensity) : 0;
    if (!IsFinite(m_Offset))
        m_Offset = Vector2f::kZero;
    m_UsedByComposite &= IsCompositeCapable();
}

void Collider2D::Reset()
{
    Super::Reset();
    m_Density = 1;
    m_Material = {};
    m_IncludeLayers = m_ExcludeLayers = {};
    m_LayerOverridePriority = 0;
    m_ForceSendLayers = m_ForceReceiveLayers = m_ContactCaptureLayers = m_CallbackLayers = {UINT32_MAX};
    m_IsTrigger = m_UsedByEffector = m_UsedByComposite = false;
    m_Offset = Vector2f::kZero;
}

// --- Life ---

bool Collider2D::IsActiveAndEnabled() const
{
    return GetGameObjectPtr() && GetGameObject().IsActive() && GetEnabled() && IsAddedToManager();
}

void Collider2D::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    if (mode == kAwakeDefault || mode == kAwakeAnimated)
    {
        if (GetEnabled())
            RecreateShapes();
        else
            DestroyShapes(kDestroyDisabled);
        return;
    }
    if (mode == kAwakeFromFile && IsUsedByComposite() && IsActiveAndEnabled())
    {
        CompositeCollider2D* composite = CompositeCollider2D::Find(*this, GetAttachedRigidbody());
        if (composite && composite->HasPathsOf(*this))
        {
            m_Composite = composite;
            m_ShapeSpace = FindPlace(nullptr).shapeSpace;
            return;
        }
    }
    if (!m_Shapes.empty())
        DestroyShapes(kDestroyToRebuild);
    CreateShapes();
    // The body wakes up to meet what the new shape touches: a fist must hit, even if both fighters have stood still.
    if (PhysicsBody2D* body = GetShapeBody())
        body->WakeForOthers();
}

void Collider2D::Deactivate(DeactivateOperation operation)
{
    std::optional<ContactCallbackTracker2D::Silence> silence;
    if (m_PhysicsScene)
    {
        silence.emplace(m_PhysicsScene->GetContacts());
        m_PhysicsScene->RemoveIgnoredPairs(*this);
    }
    DestroyShapes(operation == kNormalDeactivate ? kDestroyDisabled : kDestroyDeactivated);
    Super::Deactivate(operation);
    m_PhysicsScene = nullptr;
}

void Collider2D::SetEnabled(bool enabled)
{
    if (enabled == Super::GetEnabled()) // not the override: composites always answer true
        return;
    Super::SetEnabled(enabled);
    if (!enabled)
        DestroyShapes(kDestroyDisabled);
    else if (CreateShapes() && !m_Shapes.empty())
        GetShapeBody()->WakeUp();
}

void Collider2D::AddToManager()
{
    Physics2DManager* manager = GetPhysics2DManager();
    if (!manager)
        return;
    m_PhysicsScene = manager->GetPhysicsSceneForGameObject(GetGameObject());
    manager->AddCollider(*this);
}

void Collider2D::RemoveFromManager()
{
    if (Physics2DManager* manager = GetPhysics2DManager())
        manager->RemoveCollider(*this);
}

// --- Where the shapes are ---

PhysicsBody2D* Collider2D::GetShapeBody() const
{
    return m_Shapes.empty() ? nullptr : m_Shapes[0]->body;
}

Rigidbody2D* Collider2D::GetAttachedRigidbody(bool search) const
{
    if (!m_Shapes.empty() && GetShapeBody()->rigidbody)
        return GetShapeBody()->rigidbody;
    if (!search || !GetGameObjectPtr())
        return nullptr;
    for (const Transform* transform = GetGameObject().GetTransform(); transform; transform = transform->GetParent())
        if (auto* body = transform->GetGameObject().GetComponent<Rigidbody2D>())
            return body;
    return nullptr;
}

/// The matrix, seen from a body there: it lies in the plane of x and y, and only turns about z.
static Matrix4x4f SeenFrom(const Matrix4x4f& matrix, const Vector3f& position, float angle)
{
    const Rotation2D rotation(angle);
    Matrix4x4f result = matrix;
    for (int axis = 0; axis < 3; ++axis)
        result.Get(axis, 3) -= position[axis];
    for (int column = 0; column < 4; ++column)
    {
        const Vector2f turned = rotation.ApplyInverse(Vector2f(result.Get(0, column), result.Get(1, column)));
        result.Get(0, column) = turned.x;
        result.Get(1, column) = turned.y;
    }
    return result;
}

Collider2D::Place Collider2D::FindPlace(const Rigidbody2D* ignoredBody) const
{
    const Transform& transform = GetTransform();
    const Matrix4x4f localToWorld = transform.GetLocalToWorldMatrix();
    const bool isInBodySpace = IsInBodySpace();
    for (const Transform* owner = &transform; owner; owner = owner->GetParent())
    {
        const auto* rigidbody = owner->GetGameObject().GetComponent<Rigidbody2D>();
        if (!rigidbody || rigidbody == ignoredBody || !owner->GetGameObject().IsActive() || !rigidbody->GetBody())
            continue;
        Vector3f position;
        Quaternionf rotation;
        owner->GetPositionAndRotation(position, rotation);
        return {rigidbody->GetBody(),
                isInBodySpace ? Matrix4x4f::identity : SeenFrom(localToWorld, position, GetAngle2D(rotation))};
    }
    return {&m_PhysicsScene->GetGroundBody(), localToWorld};
}

Vector2f Collider2D::ToShapeSpace(const Matrix4x4f& shapeSpace, const Vector2f& point) const
{
    const Vector3f moved = shapeSpace.MultiplyPoint3(Vector3f(point.x + m_Offset.x, point.y + m_Offset.y, 0));
    return Vector2f(moved.x, moved.y);
}

void Collider2D::TransformChanged()
{
    if (!m_PhysicsScene)
        return;
    // Rounding alone makes matrices differ: the more so, the farther the collider is from the origin.
    constexpr float kTolerance = 1e-6F, kLowestTolerance = 1e-5F;
    const Place place = FindPlace(nullptr);
    const Matrix4x4f localToWorld = GetTransform().GetLocalToWorldMatrix();
    float largest = 0, difference = 0;
    for (int i = 0; i < 16; ++i)
    {
        largest = std::max(largest, std::abs(localToWorld.GetPtr()[i]));
        difference = std::max(difference, std::abs(place.shapeSpace.GetPtr()[i] - m_ShapeSpace.GetPtr()[i]));
    }
    if (difference > std::max(kTolerance * largest, kLowestTolerance))
        RecreateShapes();
}

void Collider2D::ReattachToRigidbody()
{
    const CompositeCollider2D* composite = m_Composite;
    const Rigidbody2D* oldBody = composite && composite->GetGameObjectPtr()
                                     ? composite->GetGameObject().GetComponent<Rigidbody2D>()
                                     : GetAttachedRigidbody(false);
    const Rigidbody2D* newBody = Rigidbody2D::FindAttachedRigidbody(GetGameObject());
    if (oldBody != newBody)
        RecreateShapes(oldBody);
}

/// The message reaches all below the new body, also those that belong to another one in between.
void Collider2D::OnRigidbodyAdded(Rigidbody2D* body)
{
    if (!IsAddedToManager() || !GetEnabled() || Rigidbody2D::FindAttachedRigidbody(GetGameObject()) != body)
        return;
    if (m_PhysicsScene)
        DestroyShapes(kDestroyForOtherBody);
    RecreateShapes();
}

// --- Making and destroying them ---

bool Collider2D::CreateShapes(const Rigidbody2D* ignoredBody)
{
    m_ErrorState = kNoError;
    m_ShapeHash = kEmptyShapeHash;
    if (!IsActiveAndEnabled() || !m_PhysicsScene)
        return false;
    const Place place = FindPlace(ignoredBody);
    m_ShapeSpace = place.shapeSpace;
    CompositeCollider2D* composite =
        m_UsedByComposite ? CompositeCollider2D::Find(*this, place.body->rigidbody) : nullptr;
    SetComposite(composite);
    if (composite)
    {
        IntPathList2D paths = PrepareCompositePaths(m_ShapeSpace);
        const bool isSomething = !paths.empty();
        composite->SetColliderPaths(*this, std::move(paths));
        return isSomething;
    }
    PreparedShapes2D shapes(m_PhysicsScene->GetWorld()->GetBlockAllocator());
    if (!PrepareShapes(shapes, m_ShapeSpace))
        return false;
    AttachShapes(shapes, 0, *place.body);
    return true;
}

/// The density of the collider's shapes on a body. Only a body that adds up its mass asks for it.
float Collider2D::GetDensityOn(const PhysicsBody2D& body) const
{
    const Rigidbody2D* rigidbody = body.rigidbody;
    return rigidbody && rigidbody->GetUseAutoMass() && rigidbody->GetBodyType() == kDynamicRigidbody ? m_Density : 1;
}

/// Describes what the collider's shapes on this body have in common.
FixtureDef2D Collider2D::DescribeShapes(const PhysicsBody2D& body)
{
    const Surface surface = GetSurface(body.rigidbody);
    return {.collider = this,
            .friction = surface.friction,
            .restitution = surface.bounciness,
            .density = GetDensityOn(body),
            .isSensor = m_IsTrigger};
}

/// Returns null while somebody steps the scene.
PhysicsFixture2D* Collider2D::AttachShape(const Shape2D& shape, FixtureDef2D& description, PhysicsBody2D& body)
{
    description.shape = &shape;
    PhysicsFixture2D* fixture = body.CreateFixture(description, false);
    if (!fixture)
        return nullptr;
    ApplyLayers(*fixture);
    m_ShapeHash = HashShape(shape, m_ShapeHash);
    return fixture;
}

void Collider2D::AttachShapes(const PreparedShapes2D& shapes, size_t first, PhysicsBody2D& body)
{
    FixtureDef2D description = DescribeShapes(body);
    for (size_t i = first; i < shapes.GetCount(); ++i)
        if (PhysicsFixture2D* fixture = AttachShape(*shapes[i], description, body))
            m_Shapes.push_back(fixture);
    body.ResetMassData();
}

void Collider2D::DestroyShapes(DestroyReason reason)
{
    m_ShapeHash = kEmptyShapeHash;
    m_ErrorState = kNoError;
    m_ShapeSpace = Matrix4x4f::identity;
    if (!m_Shapes.empty())
    {
        if (reason == kDestroyToRebuild)
            FlagContactsForRecreation();
        PhysicsBody2D& body = *GetShapeBody();
        for (size_t i = m_Shapes.size(); i-- > 0;)
            body.DestroyFixture(m_Shapes[i], false);
        body.ResetMassData();
        m_Shapes.clear();
    }
    if (reason == kDestroyToRebuild)
        return;
    EndContacts(reason);
    SetComposite(nullptr);
}

void Collider2D::EndContacts(DestroyReason reason)
{
    if (!m_PhysicsScene)
        return;
    const Physics2DSettings* settings = GetPhysics2DSettings();
    if (reason == kDestroyForOtherBody)
        m_PhysicsScene->GetContacts().EndPairs(*this);
    else if (settings && settings->GetCallbacksOnDisable())
        m_PhysicsScene->GetContacts().SendCallbacks(*this);
    else
        m_PhysicsScene->GetContacts().RemovePairs(*this);
}

void Collider2D::RecreateShapes(const Rigidbody2D* ignoredBody)
{
    if (!m_Shapes.empty())
        WakeTouchingBodies();
    DestroyShapes(ignoredBody ? kDestroyForOtherBody : kDestroyToRebuild);
    if (!CreateShapes(ignoredBody) && m_PhysicsScene)
        m_PhysicsScene->GetContacts().EndPairs(*this);
    if (!m_Shapes.empty() && GetShapeBody()->rigidbody)
        GetShapeBody()->WakeUp();
}

void Collider2D::SetComposite(CompositeCollider2D* composite)
{
    CompositeCollider2D* const old = m_Composite;
    m_Composite = composite;
    if (old && old != composite)
        old->RemoveCollider(*this);
}

// --- Changing them ---

static bool AreSameKind(const Shape2D& a, const Shape2D& b)
{
    if (a.type != b.type || a.GetChildCount() != b.GetChildCount())
        return false;
    return a.type != Shape2D::kPolygon ||
           static_cast<const PolygonShape2D&>(a).count == static_cast<const PolygonShape2D&>(b).count;
}

void Collider2D::UpdateShapes()
{
    if (!IsActiveAndEnabled() || !m_PhysicsScene || m_PhysicsScene->GetWorld()->IsLocked())
        return;
    const Place place = FindPlace(nullptr);
    if (m_Shapes.empty() || place.body != GetShapeBody())
        return RecreateShapes();
    PhysicsWorld2D& world = *m_PhysicsScene->GetWorld();
    PreparedShapes2D shapes(world.GetBlockAllocator());
    m_ErrorState = kNoError;
    m_ShapeSpace = place.shapeSpace;
    if (!PrepareShapes(shapes, m_ShapeSpace) || shapes.IsEmpty())
        return DestroyShapes(kDestroyForOtherBody);

    FlagContactsForRecreation();
    FixtureDef2D description = DescribeShapes(*place.body);
    const size_t commonCount = std::min(m_Shapes.size(), shapes.GetCount());
    bool hasChanged = false;
    for (size_t i = 0; i < commonCount; ++i)
        hasChanged |= UpdateShape(m_Shapes[i], shapes[i], description, *place.body);
    if (hasChanged)
        WakeTouchingBodies(); // what rests on it may fall
    RemoveShapes(commonCount, m_Shapes.size() - commonCount);
    AttachShapes(shapes, commonCount, *place.body);
    place.body->WakeUp();
    world.RequestNewContacts();
}

/// Returns false when the shape was like that already.
bool Collider2D::UpdateShape(PhysicsFixture2D*& fixture, Shape2D*& shape, FixtureDef2D& description,
                             PhysicsBody2D& body)
{
    if (!AreSameKind(*fixture->shape, *shape))
    {
        body.DestroyFixture(fixture, false);
        fixture = AttachShape(*shape, description, body);
        return true;
    }
    const bool isSame = HashShape(*fixture->shape, kEmptyShapeHash) == HashShape(*shape, kEmptyShapeHash);
    std::swap(fixture->shape, shape);
    fixture->massDensity = 0;
    if (isSame)
        return false;
    m_ShapeHash = HashShape(*fixture->shape, m_ShapeHash);
    body.SynchronizeFixture(*fixture);
    m_PhysicsScene->GetWorld()->GetContactManager().RefilterFixture(*fixture);
    return true;
}

void Collider2D::RemoveShapes(size_t first, size_t count)
{
    if (count == 0)
        return;
    PhysicsBody2D& body = *GetShapeBody();
    for (size_t i = first + count; i-- > first;)
    {
        m_ShapeHash = HashShape(*m_Shapes[i]->shape, m_ShapeHash);
        body.DestroyFixture(m_Shapes[i], false);
    }
    m_Shapes.erase(&m_Shapes[first], m_Shapes.data() + first + count);
    body.ResetMassData();
    body.WakeUp();
}

void Collider2D::ReplaceShapes(std::span<const size_t> removed, const PreparedShapes2D& added)
{
    PhysicsBody2D& body = m_Shapes.empty() ? *FindPlace(nullptr).body : *GetShapeBody();
    FlagContactsForRecreation();
    for (const size_t index : removed)
    {
        m_ShapeHash = HashShape(*m_Shapes[index]->shape, m_ShapeHash);
        body.DestroyFixture(std::exchange(m_Shapes[index], nullptr), false);
    }
    erase(m_Shapes, nullptr);
    AttachShapes(added, 0, body);
    body.WakeUp();
}

// --- Contacts ---

/// Returns whether the shape's layers have changed.
bool Collider2D::ApplyLayers(PhysicsFixture2D& shape) const
{
    const auto change = [](uint32_t& layers, uint32_t value) { return std::exchange(layers, value) != value; };
    return change(shape.layerBit, 1U << (GetGameObject().GetLayer() & 31)) |
           change(shape.forceSendLayers, m_ForceSendLayers.m_Bits) |
           change(shape.forceReceiveLayers, m_ForceReceiveLayers.m_Bits) |
           change(shape.contactCaptureLayers, m_ContactCaptureLayers.m_Bits);
}

/// Calls the function for each contact of the collider's own shapes, for many colliders may share a body. The function
/// may destroy the contact.
template <class Function>
void Collider2D::ForEachContact(const Function& function) const
{
    const PhysicsBody2D* body = GetShapeBody();
    for (const ContactEdge2D* edge = body ? body->contacts : nullptr; edge;)
    {
        PhysicsContact2D& contact = *edge->contact;
        edge = edge->next;
        if (contact.fixtureA->collider == this || contact.fixtureB->collider == this)
            function(contact);
    }
}

void Collider2D::RecalculateContacts()
{
    if (m_Shapes.empty())
        return;
    PhysicsWorld2D& world = *m_PhysicsScene->GetWorld();
    bool haveLayersChanged = false;
    for (PhysicsFixture2D* shape : m_Shapes)
    {
        haveLayersChanged |= ApplyLayers(*shape);
        world.GetContactManager().RefilterFixture(*shape);
    }
    GetShapeBody()->WakeUp();
    bool isToldOtherwise = false;
    ForEachContact(
        [&](PhysicsContact2D& contact)
        {
            isToldOtherwise |= contact.HasFlags(PhysicsContact2D::kTouching) &&
                               ContactCallbackTracker2D::IsToldOf(contact) != (contact.reportOwner != nullptr);
            if (Effector2D::RefreshMaterials(contact) || haveLayersChanged)
                contact.WakeBodies();
        });
    world.RequestNewContacts();
    if (isToldOtherwise)
        RenewContacts();
}

void Collider2D::RenewContacts()
{
    if (m_Shapes.empty())
        return;
    FlagContactsForRecreation();
    ContactManager2D& manager = m_PhysicsScene->GetWorld()->GetContactManager();
    ForEachContact([&](PhysicsContact2D& contact) { manager.Destroy(&contact); });
    for (const PhysicsFixture2D* shape : m_Shapes)
        manager.TouchProxies(*shape);
    m_PhysicsScene->GetWorld()->RequestNewContacts();
}

Effector2D* Collider2D::FindEffector() const
{
    return GetGameObjectPtr() ? GetGameObject().GetComponent<Effector2D>() : nullptr;
}

void Collider2D::WakeTouchingBodies()
{
    ForEachContact(
        [](const PhysicsContact2D& contact)
        {
            if (!contact.HasFlags(PhysicsContact2D::kHeldDisabled))
                contact.WakeBodies();
        });
}

void Collider2D::FlagContactsForRecreation()
{
    if (m_PhysicsScene)
        m_PhysicsScene->GetContacts().FlagForRecreation(*this);
}

// --- Materials ---

Collider2D::Surface Collider2D::GetSurface(const Rigidbody2D* body) const
{
    const PhysicsMaterial2D* material = m_Material;
    if (!material && body)
        material = body->GetMaterial();
    if (!material)
        if (const Physics2DSettings* settings = GetPhysics2DSettings())
            material = settings->GetDefaultMaterial();
    return material ? Surface{material->GetFriction(), material->GetBounciness()} : Surface{0.4F, 0};
}

float Collider2D::GetFriction() const
{
    return m_Shapes.empty() ? GetSurface(GetAttachedRigidbody()).friction : m_Shapes[0]->friction;
}

float Collider2D::GetBounciness() const
{
    return m_Shapes.empty() ? GetSurface(GetAttachedRigidbody()).bounciness : m_Shapes[0]->restitution;
}

void Collider2D::SetSharedMaterial(PPtr<PhysicsMaterial2D> material)
{
    m_Material = material;
    ReportObjectChanged(this);
    RefreshMaterial();
}

void Collider2D::RefreshMaterial()
{
    const Surface surface = GetSurface(GetAttachedRigidbody());
    for (PhysicsFixture2D* shape : m_Shapes)
    {
        shape->friction = surface.friction;
        shape->restitution = surface.bounciness;
    }
    RecalculateContacts();
}

void Collider2D::RefreshDensity()
{
    for (PhysicsFixture2D* shape : m_Shapes)
        shape->density = GetDensityOn(*shape->body);
}

// --- Settings ---

static constexpr float kSmallestVectorChange = 1e-10F; // squared

bool Collider2D::Store(float& field, float value, float lowest, float highest)
{
    constexpr float kSmallestChange = 1e-6F;
    if (!(std::abs(value - field) > kSmallestChange))
        return false;
    field = std::clamp(value, lowest, highest);
    ReportObjectChanged(this);
    return true;
}

Vector2f Collider2D::LimitSize(const Vector2f& size)
{
    constexpr float kSmallest = 0.0001F;
    return Vector2f(std::max(size.x, kSmallest), std::max(size.y, kSmallest));
}

bool Collider2D::StoreSize(Vector2f& field, const Vector2f& size)
{
    if (!(SqrMagnitude(size - field) > kSmallestVectorChange))
        return false;
    field = LimitSize(size);
    ReportObjectChanged(this);
    return true;
}

void Collider2D::SetDensity(float density)
{
    const Rigidbody2D* rigidbody = GetAttachedRigidbody(false);
    if (!rigidbody || !rigidbody->GetUseAutoMass() || rigidbody->GetBodyType() != kDynamicRigidbody)
        return LogWarningObject(GetInstanceID(), "Density cannot be set on the collider unless it is attached to a "
                                                 "dynamic rigid-body that is using auto-mass.");
    m_Density = density > 0 ? std::min(density, kHighestDensity) : 0;
    ReportObjectChanged(this);
    for (PhysicsFixture2D* shape : m_Shapes)
        shape->density = m_Density;
    GetShapeBody()->ResetMassData();
    GetShapeBody()->WakeUp();
}

void Collider2D::SetIsTrigger(bool isTrigger)
{
    if (isTrigger == m_IsTrigger)
        return;
    m_IsTrigger = isTrigger;
    ReportObjectChanged(this);
    if (m_PhysicsScene && !m_Shapes.empty())
    {
        WakeTouchingBodies();
        DestroyShapes(kDestroyDisabled); // touches of one kind end, and those of the other begin
    }
    RecreateShapes();
}

void Collider2D::SetUsedByEffector(bool used)
{
    if (used == m_UsedByEffector)
        return;
    m_UsedByEffector = used;
    ReportObjectChanged(this);
    if (m_Shapes.empty())
        return;
    RenewContacts(); // so that the effector hears of them
    GetShapeBody()->WakeUp();
}

void Collider2D::SetUsedByComposite(bool used)
{
    if (!IsCompositeCapable())
        return LogErrorObject(GetInstanceID(),
                              "%s.usedByComposite assign attempt for '%s' is not valid as collider is not capable of "
                              "being composited.",
                              GetType().className, GetName());
    m_UsedByComposite = used;
    ReportObjectChanged(this);
    RecreateShapes();
}

void Collider2D::SetOffset(const Vector2f& offset)
{
    if (!(SqrMagnitude(offset - m_Offset) > kSmallestVectorChange))
        return;
    m_Offset = offset;
    ReportObjectChanged(this);
    RecreateShapes();
}

void Collider2D::SetLayers(BitField& field, uint32_t layers)
{
    field.m_Bits = layers;
    ReportObjectChanged(this);
    RecalculateContacts();
}

void Collider2D::SetLayerOverridePriority(int32_t priority)
{
    m_LayerOverridePriority = priority;
    ReportObjectChanged(this);
    RecalculateContacts();
}

void Collider2D::SetCallbackLayers(uint32_t layers)
{
    m_CallbackLayers.m_Bits = layers;
    ReportObjectChanged(this);
}

// --- Queries ---

AABB Collider2D::GetBounds() const
{
    if (Physics2DManager* manager = GetPhysics2DManager())
        manager->AutoSyncTransforms();
    const Vector3f position = GetTransform().GetPosition();
    if (m_Shapes.empty())
        return AABB(position, Vector3f::kZero);
    const AABB2D box = GetShapesAABB(m_Shapes, false);
    const Vector2f center = 0.5F * (box.lowerBound + box.upperBound);
    const Vector2f extent = 0.5F * (box.upperBound - box.lowerBound);
    return AABB(Vector3f(center.x, center.y, position.z), Vector3f(extent.x, extent.y, 0));
}

AABB2D GetShapesAABB(const dynamic_array<PhysicsFixture2D*>& shapes, bool addRadius)
{
    AABB2D box = {Vector2f::kInfinity, -Vector2f::kInfinity};
    for (const PhysicsFixture2D* shape : shapes)
        for (int32_t child = 0; child < shape->shape->GetChildCount(); ++child)
            box = box.GetUnion(shape->shape->ComputeAABB(shape->body->transform, child, addRadius));
    return box;
}

bool Collider2D::OverlapPoint(const Vector2f& point) const
{
    if (Physics2DManager* manager = GetPhysics2DManager())
        manager->AutoSyncTransforms();
    return std::any_of(m_Shapes.begin(), m_Shapes.end(),
                       [&](const PhysicsFixture2D* shape)
                       { return shape->shape->TestPoint(shape->body->transform, point); });
}
