#include "Modules/Physics2D/Effectors/Effector2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <tuple>

REGISTER_ABSTRACT_CLASS(Effector2D, "Physics2D")

template <class TransferFunction>
void Effector2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_UseColliderMask, "m_UseColliderMask");
    transfer.Align();
    transfer.Transfer(m_ColliderMask, "m_ColliderMask");
}
IMPLEMENT_OBJECT_TRANSFER(Effector2D)

void Effector2D::Reset()
{
    Super::Reset();
    m_UseColliderMask = true;
    m_ColliderMask = {UINT32_MAX};
}

void Effector2D::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode == kAwakeDefault || mode & (kAwakeInstantiated | kAwakeAnimated))
        RefreshColliders();
    // What touches its colliders may have begun to do so when they had another effector.
    if (mode & kAwakeInstantiated && GetGameObjectPtr())
        for (Collider2D& collider : GetGameObject().GetComponents<Collider2D>())
            if (collider.GetUsedByEffector())
                collider.RenewContacts();
}

void Effector2D::AddToManager()
{
    const Physics2DManager* manager = GetPhysics2DManager();
    if (PhysicsSceneWorld* scene = manager ? manager->GetPhysicsSceneForGameObject(GetGameObject()) : nullptr)
        scene->AddEffector(m_SceneNode);
    RefreshContactMaterials();
}

void Effector2D::RemoveFromManager()
{
    m_SceneNode.Unlink();
    RefreshContactMaterials();
    WakeContactBodies(); // or what floats may fall asleep in the air
}

void Effector2D::SetUseColliderMask(bool use)
{
    m_UseColliderMask = use;
    ReportObjectChanged(this);
    RefreshColliders();
}

void Effector2D::SetColliderMask(uint32_t layers)
{
    m_ColliderMask.m_Bits = layers;
    ReportObjectChanged(this);
    RefreshColliders();
}

void Effector2D::RefreshColliders()
{
    if (!GetEnabled() || !GetGameObjectPtr())
        return;
    for (Collider2D& collider : GetGameObject().GetComponents<Collider2D>())
        if (collider.GetUsedByEffector() && collider.GetEnabled())
            collider.RecalculateContacts();
    WakeContactBodies();
}

void Effector2D::WakeContactBodies() const
{
    for (const EffectorContact2D& contact : m_Contacts)
        contact.GetOtherBody().WakeUp();
}

void Effector2D::RefreshContactMaterials()
{
    for (const EffectorContact2D& contact : m_Contacts)
        if (RefreshMaterials(*contact.contact))
            contact.contact->WakeBodies();
}

// --- Contacts ---

template <class Function>
void Effector2D::ForEachSide(PhysicsContact2D& contact, const Function& function)
{
    for (const bool isFirst : {true, false})
    {
        const EffectorContact2D side = {&contact, isFirst};
        const Collider2D& collider = *side.GetOwn().collider;
        if (Effector2D* effector = collider.GetUsedByEffector() ? collider.FindEffector() : nullptr)
            function(*effector, side);
    }
}

void Effector2D::BeginContact(PhysicsContact2D& contact)
{
    ForEachSide(contact,
                [&](Effector2D& effector, const EffectorContact2D& side)
                {
                    contact.flags |= PhysicsContact2D::kHasEffector;
                    effector.m_Contacts.push_back(side);
                });
    RefreshMaterials(contact); // since it last touched, effectors may have come and gone
    if (contact.HasFlags(PhysicsContact2D::kHasEffector))
        ForEachSide(contact,
                    [](Effector2D& effector, const EffectorContact2D& side)
                    {
                        if (effector.IsAddedToManager())
                            effector.ContactBegins(side);
                    });
}

void Effector2D::EndContact(PhysicsContact2D& contact)
{
    if (!contact.HasFlags(PhysicsContact2D::kHasEffector))
        return;
    contact.flags &= ~PhysicsContact2D::kHasEffector;
    for (const PhysicsFixture2D* fixture : {contact.fixtureA, contact.fixtureB})
    {
        Effector2D* effector = fixture->collider->FindEffector();
        if (!effector)
            continue;
        dynamic_array<EffectorContact2D>& contacts = effector->m_Contacts;
        const auto found = std::find_if(contacts.begin(), contacts.end(),
                                        [&](const EffectorContact2D& each) { return each.contact == &contact; });
        if (found == contacts.end())
            continue;
        found->GetOtherBody().WakeUp();
        contacts.erase_swap_back(found);
    }
}

bool Effector2D::RefreshMaterials(PhysicsContact2D& contact)
{
    const float friction = contact.friction, restitution = contact.restitution;
    contact.MixMaterials();
    if (contact.HasFlags(PhysicsContact2D::kHasEffector))
        ForEachSide(contact,
                    [](Effector2D& effector, const EffectorContact2D& side)
                    {
                        if (effector.IsAddedToManager())
                            effector.AdjustMaterials(side);
                    });
    return contact.friction != friction || contact.restitution != restitution;
}

void Effector2D::SortContactsByBody()
{
    const auto getKey = [](const EffectorContact2D& contact)
    {
        const PhysicsFixture2D& other = contact.GetOther();
        const Rigidbody2D* body = other.body->rigidbody;
        return std::tuple(Object::PointerToID(body), other.collider->GetInstanceID());
    };
    std::stable_sort(m_Contacts.begin(), m_Contacts.end(),
                     [&](const EffectorContact2D& a, const EffectorContact2D& b) { return getKey(a) < getKey(b); });
}

WorldManifold2D EffectorContact2D::GetPoints() const
{
    const Manifold2D& manifold = contact->manifold;
    WorldManifold2D points;
    points.Initialize(manifold, contact->GetBodyA().transform, manifold.radiusA, contact->GetBodyB().transform,
                      manifold.radiusB);
    if (!isOwnFirst)
        points.normal = -points.normal;
    return points;
}

static AABB2D GetBox(const PhysicsFixture2D& fixture, int32_t child)
{
    return fixture.shape->ComputeAABB(fixture.body->transform, child, true);
}

AABB2D EffectorContact2D::GetOtherBox() const
{
    return GetBox(GetOther(), isOwnFirst ? contact->childIndexB : contact->childIndexA);
}

Vector2f EffectorContact2D::GetOwnMiddle() const
{
    return GetBox(GetOwn(), isOwnFirst ? contact->childIndexA : contact->childIndexB).GetCenter();
}

// --- What effectors do ---

float EffectorRandom2D::Next()
{
    auto& [x, y, z, w] = m_State;
    const uint32_t t = x ^ x << 11;
    x = y;
    y = z;
    z = w;
    w = w ^ w >> 19 ^ t ^ t >> 8;
    constexpr uint32_t kMantissa = 0x7FFFFF;
    return float(w & kMantissa) / float(kMantissa);
}

void PushBody2D(PhysicsBody2D& body, const Vector2f& force, const Vector2f& point)
{
    if (!body.IsAwake())
        body.WakeUp();
    body.force += force;
    body.torque += Cross(point - body.GetWorldCenter(), force);
}

void BrakeBody2D(PhysicsBody2D& body, float drag, float angularDrag, float step)
{
    if (drag > 0)
    {
        body.linearVelocity = body.linearVelocity * (1 / (drag * step + 1));
        if (SqrMagnitude(body.linearVelocity) > 0)
            body.WakeUp();
    }
    if (angularDrag > 0 && !(body.flags & PhysicsBody2D::kFixedRotation))
    {
        body.angularVelocity *= 1 / (angularDrag * step + 1);
        if (body.angularVelocity != 0)
            body.WakeUp();
    }
}
