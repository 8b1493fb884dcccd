#include "ScriptClasses/Physics.h"

#include "ScriptClasses/Cloth.h"
#include "ScriptClasses/Joints.h"
#include "ScriptClasses/Vehicles.h"

#include <atomic>

namespace QuarnEngine
{

namespace
{

constexpr const char* kAssembly = "QuarnEngine.PhysicsModule.dll";

#define PHYSICS_CLASS(name, Parent) Class<name, Parent>("QuarnEngine." #name, kAssembly).ConstructedAtBirth()
const auto s_Rigidbody = PHYSICS_CLASS(Rigidbody, Component);
const auto s_ConstantForce = PHYSICS_CLASS(ConstantForce, Behaviour);
const auto s_Collider = PHYSICS_CLASS(Collider, Component);
const auto s_BoxCollider = PHYSICS_CLASS(BoxCollider, Collider);
const auto s_SphereCollider = PHYSICS_CLASS(SphereCollider, Collider);
const auto s_CapsuleCollider = PHYSICS_CLASS(CapsuleCollider, Collider);
const auto s_MeshCollider = PHYSICS_CLASS(MeshCollider, Collider);
const auto s_CharacterController = PHYSICS_CLASS(CharacterController, Collider);
const auto s_WheelCollider =
    Class<WheelCollider, Collider>("QuarnEngine.WheelCollider", "QuarnEngine.VehiclesModule.dll").ConstructedAtBirth();
const auto s_Cloth = Class<Cloth, Component>("QuarnEngine.Cloth", "QuarnEngine.ClothModule.dll").ConstructedAtBirth();
const auto s_ClothSkinningCoefficient =
    Class<ClothSkinningCoefficient>("QuarnEngine.ClothSkinningCoefficient", "QuarnEngine.ClothModule.dll");
const auto s_ClothSphereColliderPair =
    Class<ClothSphereColliderPair>("QuarnEngine.ClothSphereColliderPair", "QuarnEngine.ClothModule.dll");
const auto s_PhysicMaterial = PHYSICS_CLASS(PhysicMaterial, Object);

const auto s_ArticulationBody = PHYSICS_CLASS(ArticulationBody, Behaviour);
const auto s_Joint = PHYSICS_CLASS(Joint, Component);
const auto s_FixedJoint = PHYSICS_CLASS(FixedJoint, Joint);
const auto s_HingeJoint = PHYSICS_CLASS(HingeJoint, Joint);
const auto s_SpringJoint = PHYSICS_CLASS(SpringJoint, Joint);
const auto s_CharacterJoint = PHYSICS_CLASS(CharacterJoint, Joint);
const auto s_ConfigurableJoint = PHYSICS_CLASS(ConfigurableJoint, Joint);

const auto s_ControllerColliderHit = Class<ControllerColliderHit>("QuarnEngine.ControllerColliderHit", kAssembly)
                                         .Field("m_Controller", &ControllerColliderHit::controller, 0)
                                         .Field("m_Collider", &ControllerColliderHit::collider, 0);

const auto s_ContactPoint = Class<ContactPoint>("QuarnEngine.ContactPoint", kAssembly);
const auto s_Collision = Class<Collision>("QuarnEngine.Collision", kAssembly)
                             .Field("m_Collider", &Collision::collider, 0)
                             .Field("m_Body", &Collision::body, 0)
                             .Field("m_Contacts", &Collision::contacts, 0);

// --- Contacts become messages ---

/// A pair of colliders that touch, in the player's layout.
struct ContactPair
{
    int32_t colliderIDs[2];
    const void* points;
    uint32_t pointCount;
    uint16_t flags;
    uint16_t events;
    Vector3 impulseSum;
};

struct ContactPairHeader
{
    int32_t bodyIDs[2];
    const ContactPair* pairs;
    uint32_t pairCount;
    uint16_t flags;
    Vector3 relativeVelocity;
};

// Bits of both flags.
constexpr uint16_t kHasRemoved = 1 | 2;

// Bits of a pair's events.
constexpr uint16_t kFound = 1 << 2;
constexpr uint16_t kPersists = 1 << 3;
constexpr uint16_t kLost = 1 << 4;

/// Each side's object of the player.
struct Sides
{
    Collider* colliders[2];
    Component* bodies[2];

    Component* GetReceiver(int side) const { return bodies[side] ? bodies[side] : colliders[side]; }
};

/// Scripts that were called before may have destroyed any of them.
Sides FindSides(const ContactPairHeader& header, const ContactPair& pair)
{
    Sides sides;
    for (int i = 0; i < 2; ++i)
    {
        sides.colliders[i] = CallEngine<"QuarnEngine.Physics::GetColliderByInstanceID", Collider*>(pair.colliderIDs[i]);
        sides.bodies[i] = header.bodyIDs[i]
                              ? CallEngine<"QuarnEngine.Physics::GetBodyByInstanceID", Component*>(header.bodyIDs[i])
                              : nullptr;
    }
    return sides;
}

/// `side` is the one that is told.
void Fill(Collision& collision, const ContactPairHeader& header, const ContactPair& pair, const Sides& sides, int side)
{
    collision.collider = sides.colliders[1 - side];
    collision.body = sides.bodies[1 - side];
    collision.relativeVelocity = side == 0 ? -header.relativeVelocity : header.relativeVelocity;
    collision.impulse = pair.impulseSum;
    if (!collision.contacts || collision.contacts->Length() < pair.pointCount)
        collision.contacts = Array<ContactPoint>::New(pair.pointCount);
    collision.contactCount = CallEngine<"QuarnEngine.ContactPair::ExtractContactsArray_Injected", int32_t>(
        &pair, collision.contacts, side == 1);
}

template <CallName kSend>
void Tell(const ContactPairHeader& header, const ContactPair& pair, Collision* reused)
{
    for (int side = 0; side < 2; ++side)
    {
        const Sides sides = FindSides(header, pair);
        if (!sides.colliders[0] || !sides.colliders[1])
            return;
        Collision* collision = reused ? reused : New<Collision>();
        Fill(*collision, header, pair, sides, side);
        CallEngine<kSend>(sides.GetReceiver(side), collision);
    }
}

void OnSceneContact(int32_t, void* firstHeader, int32_t count)
{
    if (!CallEngine<"QuarnEngine.Physics::get_invokeCollisionCallbacks", bool>())
        return;
    Collision* reused =
        CallEngine<"QuarnEngine.Physics::get_reuseCollisionCallbacks", bool>() ? New<Collision>() : nullptr;
    for (const ContactPairHeader& header : std::span(static_cast<const ContactPairHeader*>(firstHeader), size_t(count)))
    {
        if (header.flags & kHasRemoved)
            continue;
        for (const ContactPair& pair : std::span(header.pairs, header.pairCount))
        {
            if (pair.flags & kHasRemoved)
                continue;
            if (pair.events & kFound)
                Tell<"QuarnEngine.Physics::SendOnCollisionEnter">(header, pair, reused);
            if (pair.events & kPersists)
                Tell<"QuarnEngine.Physics::SendOnCollisionStay">(header, pair, reused);
            if (pair.events & kLost)
                Tell<"QuarnEngine.Physics::SendOnCollisionExit">(header, pair, reused);
        }
    }
}

std::atomic<void (*)(PhysicsScene, ModifiableContactPair*, int32_t)> s_ModifyContacts;

void OnSceneContactModify(int32_t scene, void* pairs, int32_t count, bool)
{
    if (const auto modify = s_ModifyContacts.load())
        modify({uint32_t(scene)}, static_cast<ModifiableContactPair*>(pairs), count);
}

const auto s_Physics = Class<void>("QuarnEngine.Physics", kAssembly)
                           .StaticMethod("OnSceneContact", &OnSceneContact)
                           .StaticMethod("OnSceneContactModify", &OnSceneContactModify);

} // namespace

bool Rigidbody::SweepTest(const Vector3& direction, RaycastHit* hit, float maxDistance,
                          QueryTriggerInteraction triggers)
{
    bool hasHit = false;
    *hit = CallEngine<"QuarnEngine.Rigidbody::SweepTest_Injected", RaycastHit>(this, direction, maxDistance, triggers,
                                                                               &hasHit);
    return hasHit;
}

bool Collider::Raycast(const Ray& ray, RaycastHit* hit, float maxDistance)
{
    bool hasHit = false;
    *hit = CallEngine<"QuarnEngine.Collider::Raycast_Injected", RaycastHit>(this, ray, maxDistance, &hasHit);
    return hasHit;
}

GameObject* Collision::GetGameObject()
{
    return (body ? body : collider)->GetGameObject();
}

int32_t ModifiableContactPair::GetColliderInstanceID() const
{
    return CallEngine<"QuarnEngine.Physics::ResolveShapeToInstanceID", int32_t>(shapes[0]);
}

int32_t ModifiableContactPair::GetOtherColliderInstanceID() const
{
    return CallEngine<"QuarnEngine.Physics::ResolveShapeToInstanceID", int32_t>(shapes[1]);
}

void Physics::SetContactModifier(void (*modify)(PhysicsScene scene, ModifiableContactPair* pairs, int32_t count))
{
    s_ModifyContacts = modify;
}

} // namespace QuarnEngine
