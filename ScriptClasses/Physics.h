#pragma once

#include "ScriptClasses/PhysicsQueries.h"
#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

struct PhysicMaterial;
struct Mesh;

enum class ForceMode : int32_t
{
    kForce = 0,          ///< acts over the whole step
    kImpulse = 1,        ///< acts at once
    kVelocityChange = 2, ///< acts at once, whatever the mass is
    kAcceleration = 5,   ///< acts over the whole step, whatever the mass is
};

enum class CollisionDetectionMode : int32_t
{
    kDiscrete,
    kContinuous,        ///< hits what doesn't move, however fast the body is
    kContinuousDynamic, ///< hits other continuous bodies, too
    kContinuousSpeculative,
};

enum class RigidbodyInterpolation : int32_t
{
    kNone,
    kInterpolate, ///< is a step behind, between the last two poses
    kExtrapolate,
};

/// What a body must not do. The values are bits.
enum RigidbodyConstraints : int32_t
{
    kFreezePositionX = 2,
    kFreezePositionY = 4,
    kFreezePositionZ = 8,
    kFreezePosition = 14,
    kFreezeRotationX = 16,
    kFreezeRotationY = 32,
    kFreezeRotationZ = 64,
    kFreezeRotation = 112,
    kFreezeAll = 126,
};

/// Makes its game object move as forces tell, with all colliders on it and below. Change it in FixedUpdate.
///
///     Rigidbody* body = GetComponent<Rigidbody>();
///     body->AddForce({0, 5, 0}, ForceMode::kImpulse);
struct Rigidbody : Component
{
    Rigidbody() {}

    Vector3 GetVelocity() { return CallEngine<"QuarnEngine.Rigidbody::get_velocity_Injected", Vector3>(this); }
    void SetVelocity(const Vector3& velocity)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_velocity_Injected">(this, velocity);
    }
    /// The angular velocity, in radians per second.
    Vector3 GetAngularVelocity()
    {
        return CallEngine<"QuarnEngine.Rigidbody::get_angularVelocity_Injected", Vector3>(this);
    }
    void SetAngularVelocity(const Vector3& velocity)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_angularVelocity_Injected">(this, velocity);
    }
    Vector3 GetPointVelocity(const Vector3& worldPoint)
    {
        return CallEngine<"QuarnEngine.Rigidbody::GetPointVelocity_Injected", Vector3>(this, worldPoint);
    }

    // These tell where the physics has the body. Its transform follows after the step, and more smoothly if it is
    // interpolated.
    Vector3 GetPosition() { return CallEngine<"QuarnEngine.Rigidbody::get_position_Injected", Vector3>(this); }
    void SetPosition(const Vector3& position)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_position_Injected">(this, position);
    }
    Quaternion GetRotation() { return CallEngine<"QuarnEngine.Rigidbody::get_rotation_Injected", Quaternion>(this); }
    void SetRotation(const Quaternion& rotation)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_rotation_Injected">(this, rotation);
    }
    /// Moves a kinematic body there in the next step. It pushes what stands in its way.
    void MovePosition(const Vector3& position)
    {
        CallEngine<"QuarnEngine.Rigidbody::MovePosition_Injected">(this, position);
    }
    void MoveRotation(const Quaternion& rotation)
    {
        CallEngine<"QuarnEngine.Rigidbody::MoveRotation_Injected">(this, rotation);
    }
    RigidbodyInterpolation GetInterpolation()
    {
        return CallEngine<"QuarnEngine.Rigidbody::get_interpolation", RigidbodyInterpolation>(this);
    }
    void SetInterpolation(RigidbodyInterpolation interpolation)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_interpolation">(this, interpolation);
    }

    void AddForce(const Vector3& force, ForceMode mode = ForceMode::kForce)
    {
        CallEngine<"QuarnEngine.Rigidbody::AddForce_Injected">(this, force, mode);
    }
    /// Adds a force along the body's own axes.
    void AddRelativeForce(const Vector3& force, ForceMode mode = ForceMode::kForce)
    {
        CallEngine<"QuarnEngine.Rigidbody::AddRelativeForce_Injected">(this, force, mode);
    }
    void AddTorque(const Vector3& torque, ForceMode mode = ForceMode::kForce)
    {
        CallEngine<"QuarnEngine.Rigidbody::AddTorque_Injected">(this, torque, mode);
    }
    void AddForceAtPosition(const Vector3& force, const Vector3& worldPoint, ForceMode mode = ForceMode::kForce)
    {
        CallEngine<"QuarnEngine.Rigidbody::AddForceAtPosition_Injected">(this, force, worldPoint, mode);
    }
    /// Pushes the body away from the centre. The force gets less with the distance. `upwards` moves the centre down.
    void AddExplosionForce(float force, const Vector3& center, float radius, float upwards = 0,
                           ForceMode mode = ForceMode::kForce)
    {
        CallEngine<"QuarnEngine.Rigidbody::AddExplosionForce_Injected">(this, force, center, radius, upwards, mode);
    }

    float GetMass() { return CallEngine<"QuarnEngine.Rigidbody::get_mass", float>(this); }
    void SetMass(float mass) { CallEngine<"QuarnEngine.Rigidbody::set_mass">(this, mass); }
    float GetDrag() { return CallEngine<"QuarnEngine.Rigidbody::get_drag", float>(this); }
    void SetDrag(float drag) { CallEngine<"QuarnEngine.Rigidbody::set_drag">(this, drag); }
    float GetAngularDrag() { return CallEngine<"QuarnEngine.Rigidbody::get_angularDrag", float>(this); }
    void SetAngularDrag(float drag) { CallEngine<"QuarnEngine.Rigidbody::set_angularDrag">(this, drag); }
    /// Sets the highest angular velocity, in radians per second. Nothing rolls faster, whatever drives it.
    void SetMaxAngularVelocity(float velocity)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_maxAngularVelocity">(this, velocity);
    }
    /// Returns the centre of mass. It follows from the colliders until it is set.
    Vector3 GetCenterOfMass() { return CallEngine<"QuarnEngine.Rigidbody::get_centerOfMass_Injected", Vector3>(this); }
    void SetCenterOfMass(const Vector3& center)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_centerOfMass_Injected">(this, center);
    }

    bool UsesGravity() { return CallEngine<"QuarnEngine.Rigidbody::get_useGravity", bool>(this); }
    void SetUsesGravity(bool uses) { CallEngine<"QuarnEngine.Rigidbody::set_useGravity">(this, uses); }
    /// Returns whether only scripts and animations move the body, and forces don't.
    bool IsKinematic() { return CallEngine<"QuarnEngine.Rigidbody::get_isKinematic", bool>(this); }
    void SetKinematic(bool isKinematic) { CallEngine<"QuarnEngine.Rigidbody::set_isKinematic">(this, isKinematic); }
    int32_t GetConstraints() { return CallEngine<"QuarnEngine.Rigidbody::get_constraints", int32_t>(this); }
    void SetConstraints(int32_t constraints)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_constraints">(this, constraints);
    }
    CollisionDetectionMode GetCollisionDetectionMode()
    {
        return CallEngine<"QuarnEngine.Rigidbody::get_collisionDetectionMode", CollisionDetectionMode>(this);
    }
    void SetCollisionDetectionMode(CollisionDetectionMode mode)
    {
        CallEngine<"QuarnEngine.Rigidbody::set_collisionDetectionMode">(this, mode);
    }

    // A body that has come to rest sleeps, until something touches or changes it. Wake it yourself when a script digs
    // the terrain that it lies on, or makes its ground slippery.
    void Sleep() { CallEngine<"QuarnEngine.Rigidbody::Sleep">(this); }
    bool IsSleeping() { return CallEngine<"QuarnEngine.Rigidbody::IsSleeping", bool>(this); }
    void WakeUp() { CallEngine<"QuarnEngine.Rigidbody::WakeUp">(this); }

    /// Finds the first thing that the body would meet if it moved like that.
    bool SweepTest(const Vector3& direction, RaycastHit* hit, float maxDistance = kEndless,
                   QueryTriggerInteraction triggers = QueryTriggerInteraction::kUseGlobal);
};

/// Pushes its rigidbody in each step.
struct ConstantForce : Behaviour
{
    ConstantForce() {}

    void SetForce(const Vector3& force) { CallEngine<"QuarnEngine.ConstantForce::set_force_Injected">(this, force); }
    void SetRelativeForce(const Vector3& force)
    {
        CallEngine<"QuarnEngine.ConstantForce::set_relativeForce_Injected">(this, force);
    }
    void SetTorque(const Vector3& torque)
    {
        CallEngine<"QuarnEngine.ConstantForce::set_torque_Injected">(this, torque);
    }
    void SetRelativeTorque(const Vector3& torque)
    {
        CallEngine<"QuarnEngine.ConstantForce::set_relativeTorque_Injected">(this, torque);
    }
};

/// What bodies run into. Without a Rigidbody on its game object or above, it stands still.
///
/// Scripts beside it or beside its body hear of it when they have these methods; each may leave its argument out:
///
///     void OnCollisionEnter(Collision* collision), OnCollisionStay, OnCollisionExit
///     void OnTriggerEnter(Collider* other), OnTriggerStay, OnTriggerExit
struct Collider : Component
{
    Collider() {}

    bool IsEnabled() { return CallEngine<"QuarnEngine.Collider::get_enabled", bool>(this); }
    void SetEnabled(bool enabled) { CallEngine<"QuarnEngine.Collider::set_enabled">(this, enabled); }
    /// Returns whether the collider is a trigger, which lets everything through, and tells of it.
    bool IsTrigger() { return CallEngine<"QuarnEngine.Collider::get_isTrigger", bool>(this); }
    void SetTrigger(bool isTrigger) { CallEngine<"QuarnEngine.Collider::set_isTrigger">(this, isTrigger); }

    Rigidbody* GetAttachedRigidbody()
    {
        return CallEngine<"QuarnEngine.Collider::get_attachedRigidbody", Rigidbody*>(this);
    }
    Bounds GetBounds() { return CallEngine<"QuarnEngine.Collider::get_bounds_Injected", Bounds>(this); }
    /// Returns the nearest point of the collider, or the point itself if it lies inside.
    Vector3 ClosestPoint(const Vector3& point)
    {
        return CallEngine<"QuarnEngine.Collider::ClosestPoint_Injected", Vector3>(this, point);
    }
    bool Raycast(const Ray& ray, RaycastHit* hit, float maxDistance = kEndless);

    /// Returns the collider's own material, which is a copy of the shared one at first.
    PhysicMaterial* GetMaterial() { return CallEngine<"QuarnEngine.Collider::get_material", PhysicMaterial*>(this); }
    void SetMaterial(PhysicMaterial* material) { CallEngine<"QuarnEngine.Collider::set_material">(this, material); }
    PhysicMaterial* GetSharedMaterial()
    {
        return CallEngine<"QuarnEngine.Collider::get_sharedMaterial", PhysicMaterial*>(this);
    }
    void SetSharedMaterial(PhysicMaterial* material)
    {
        CallEngine<"QuarnEngine.Collider::set_sharedMaterial">(this, material);
    }

    /// Sets whether the function of Physics::SetContactModifier is asked about the collider's contacts.
    void SetHasModifiableContacts(bool modifiable)
    {
        CallEngine<"QuarnEngine.Collider::set_hasModifiableContacts">(this, modifiable);
    }
};

struct BoxCollider : Collider
{
    BoxCollider() {}

    Vector3 GetCenter() { return CallEngine<"QuarnEngine.BoxCollider::get_center_Injected", Vector3>(this); }
    void SetCenter(const Vector3& center) { CallEngine<"QuarnEngine.BoxCollider::set_center_Injected">(this, center); }
    Vector3 GetSize() { return CallEngine<"QuarnEngine.BoxCollider::get_size_Injected", Vector3>(this); }
    void SetSize(const Vector3& size) { CallEngine<"QuarnEngine.BoxCollider::set_size_Injected">(this, size); }
};

struct SphereCollider : Collider
{
    SphereCollider() {}

    Vector3 GetCenter() { return CallEngine<"QuarnEngine.SphereCollider::get_center_Injected", Vector3>(this); }
    void SetCenter(const Vector3& center)
    {
        CallEngine<"QuarnEngine.SphereCollider::set_center_Injected">(this, center);
    }
    float GetRadius() { return CallEngine<"QuarnEngine.SphereCollider::get_radius", float>(this); }
    void SetRadius(float radius) { CallEngine<"QuarnEngine.SphereCollider::set_radius">(this, radius); }
};

struct CapsuleCollider : Collider
{
    CapsuleCollider() {}

    Vector3 GetCenter() { return CallEngine<"QuarnEngine.CapsuleCollider::get_center_Injected", Vector3>(this); }
    void SetCenter(const Vector3& center)
    {
        CallEngine<"QuarnEngine.CapsuleCollider::set_center_Injected">(this, center);
    }
    float GetRadius() { return CallEngine<"QuarnEngine.CapsuleCollider::get_radius", float>(this); }
    void SetRadius(float radius) { CallEngine<"QuarnEngine.CapsuleCollider::set_radius">(this, radius); }
    /// The height includes both round ends.
    float GetHeight() { return CallEngine<"QuarnEngine.CapsuleCollider::get_height", float>(this); }
    void SetHeight(float height) { CallEngine<"QuarnEngine.CapsuleCollider::set_height">(this, height); }
    /// The direction is the axis along which the capsule stands: 0 is x, 1 is y, 2 is z.
    int32_t GetDirection() { return CallEngine<"QuarnEngine.CapsuleCollider::get_direction", int32_t>(this); }
    void SetDirection(int32_t axis) { CallEngine<"QuarnEngine.CapsuleCollider::set_direction">(this, axis); }
};

struct MeshCollider : Collider
{
    MeshCollider() {}

    Mesh* GetSharedMesh() { return CallEngine<"QuarnEngine.MeshCollider::get_sharedMesh", Mesh*>(this); }
    void SetSharedMesh(Mesh* mesh) { CallEngine<"QuarnEngine.MeshCollider::set_sharedMesh">(this, mesh); }
    /// Returns whether the collider is the convex hull of the mesh. Bodies that aren't kinematic need that.
    bool IsConvex() { return CallEngine<"QuarnEngine.MeshCollider::get_convex", bool>(this); }
    void SetConvex(bool convex) { CallEngine<"QuarnEngine.MeshCollider::set_convex">(this, convex); }
};

/// Tells on which sides a CharacterController touched something in its last move. The values are bits.
enum CollisionFlags : int32_t
{
    kCollidedSides = 1,
    kCollidedAbove = 2,
    kCollidedBelow = 4,
};

/// A capsule that scripts move, and that slides along walls and climbs steps. Scripts beside it hear of what it runs
/// into: `void OnControllerColliderHit(ControllerColliderHit* hit)`.
///
/// It moves from where the physics has it: after its transform has been set, call Physics::SyncTransforms.
///
/// A platform takes it along as its child, if a script moves the platform's transform. If a Rigidbody moves it, add the
/// platform's way yourself, in a Move of its own before that of the steps.
struct CharacterController : Collider
{
    CharacterController() {}

    int32_t Move(const Vector3& motion)
    {
        return CallEngine<"QuarnEngine.CharacterController::Move_Injected", int32_t>(this, motion);
    }
    /// Moves along the ground, and lets gravity do the rest. Returns whether the character stands on something.
    bool SimpleMove(const Vector3& speed)
    {
        return CallEngine<"QuarnEngine.CharacterController::SimpleMove_Injected", bool>(this, speed);
    }
    Vector3 GetVelocity()
    {
        return CallEngine<"QuarnEngine.CharacterController::get_velocity_Injected", Vector3>(this);
    }
    bool IsGrounded() { return CallEngine<"QuarnEngine.CharacterController::get_isGrounded", bool>(this); }
    int32_t GetCollisionFlags()
    {
        return CallEngine<"QuarnEngine.CharacterController::get_collisionFlags", int32_t>(this);
    }

    float GetRadius() { return CallEngine<"QuarnEngine.CharacterController::get_radius", float>(this); }
    void SetRadius(float radius) { CallEngine<"QuarnEngine.CharacterController::set_radius">(this, radius); }
    float GetHeight() { return CallEngine<"QuarnEngine.CharacterController::get_height", float>(this); }
    void SetHeight(float height) { CallEngine<"QuarnEngine.CharacterController::set_height">(this, height); }
    Vector3 GetCenter() { return CallEngine<"QuarnEngine.CharacterController::get_center_Injected", Vector3>(this); }
    void SetCenter(const Vector3& center)
    {
        CallEngine<"QuarnEngine.CharacterController::set_center_Injected">(this, center);
    }
    /// Sets the steepest ground that the character walks up, in degrees.
    void SetSlopeLimit(float degrees) { CallEngine<"QuarnEngine.CharacterController::set_slopeLimit">(this, degrees); }
    /// Sets the highest step that the character climbs.
    void SetStepOffset(float height) { CallEngine<"QuarnEngine.CharacterController::set_stepOffset">(this, height); }
};

/// Tells what a CharacterController ran into. The player fills it.
struct ControllerColliderHit : System::Object
{
    CharacterController* controller = nullptr;
    Collider* collider = nullptr;
    Vector3 point;
    Vector3 normal;
    Vector3 moveDirection;
    float moveLength = 0;
    int32_t push = 0;
};

enum class PhysicMaterialCombine : int32_t
{
    kAverage,
    kMultiply,
    kMinimum,
    kMaximum,
};

/// Says how colliders slide and bounce. Boxes may slide only half as far as their friction says, and topple when
/// they are pushed, unless the project's PhysicsManager has "m_ImprovedPatchFriction".
struct PhysicMaterial : Object
{
    PhysicMaterial() {}
    explicit PhysicMaterial(std::string_view name)
    {
        CallEngine<"QuarnEngine.PhysicMaterial::Internal_CreateDynamicsMaterial">(this, name);
    }

    float GetBounciness() { return CallEngine<"QuarnEngine.PhysicMaterial::get_bounciness", float>(this); }
    void SetBounciness(float value) { CallEngine<"QuarnEngine.PhysicMaterial::set_bounciness">(this, value); }
    float GetDynamicFriction() { return CallEngine<"QuarnEngine.PhysicMaterial::get_dynamicFriction", float>(this); }
    void SetDynamicFriction(float value) { CallEngine<"QuarnEngine.PhysicMaterial::set_dynamicFriction">(this, value); }
    float GetStaticFriction() { return CallEngine<"QuarnEngine.PhysicMaterial::get_staticFriction", float>(this); }
    void SetStaticFriction(float value) { CallEngine<"QuarnEngine.PhysicMaterial::set_staticFriction">(this, value); }
    void SetFrictionCombine(PhysicMaterialCombine combine)
    {
        CallEngine<"QuarnEngine.PhysicMaterial::set_frictionCombine">(this, combine);
    }
    void SetBounceCombine(PhysicMaterialCombine combine)
    {
        CallEngine<"QuarnEngine.PhysicMaterial::set_bounceCombine">(this, combine);
    }
};

struct ContactPoint
{
    Vector3 point;
    Vector3 normal; ///< points away from the other collider
    Vector3 impulse;
    int32_t thisColliderID = 0;
    int32_t otherColliderID = 0;
    float separation = 0;
};

/// Two colliders that touch, as one of the sides sees it. Keep it as long as you like, unless
/// Physics::SetReuseCollisionCallbacks has been called.
struct Collision : System::Object
{
    GameObject* GetGameObject(); ///< that of the other body, or else that of the other collider

    Collider* collider = nullptr; ///< the other side's
    Component* body = nullptr;    ///< the other Rigidbody or ArticulationBody, if there is any
    Vector3 relativeVelocity;     ///< the other side's velocity, seen from this one
    Vector3 impulse;              ///< the sum of all contacts
    Array<ContactPoint>* contacts = nullptr;
    int32_t contactCount = 0;
};

/// Two colliders that are about to touch, while a step runs.
struct ModifiableContactPair
{
    struct Contact
    {
        Vector3 point;
        float separation;
        Vector3 targetVelocity; ///< moves the surfaces, as a conveyor belt does
        float maxImpulse;       ///< 0: they go through each other
        Vector3 normal;
        float bounciness;
        uint32_t flags;
        uint16_t materials[2];
        float staticFriction;
        float dynamicFriction;
    };

    int32_t GetColliderInstanceID() const;
    int32_t GetOtherColliderInstanceID() const;

    const void* bodies[2];
    const void* shapes[2];
    struct Pose
    {
        Quaternion rotation;
        Vector3 position;
    } poses[2];
    uint32_t contactCount;
    Contact* contacts;
};

enum class SimulationMode : int32_t
{
    kFixedUpdate,
    kUpdate,
    kScript, ///< runs whenever a script calls Simulate
};

/// The physics of the game's scenes.
struct Physics : PhysicsQueries
{
    static Vector3 GetGravity() { return CallEngine<"QuarnEngine.Physics::get_gravity_Injected", Vector3>(); }
    static void SetGravity(const Vector3& gravity) { CallEngine<"QuarnEngine.Physics::set_gravity_Injected">(gravity); }

    static void IgnoreCollision(Collider* a, Collider* b, bool ignore = true)
    {
        CallEngine<"QuarnEngine.Physics::IgnoreCollision">(a, b, ignore);
    }
    static void IgnoreLayerCollision(int32_t layer1, int32_t layer2, bool ignore = true)
    {
        CallEngine<"QuarnEngine.Physics::IgnoreLayerCollision">(layer1, layer2, ignore);
    }

    static void SetSimulationMode(SimulationMode mode) { CallEngine<"QuarnEngine.Physics::set_simulationMode">(mode); }
    static void Simulate(float step) { GetDefaultScene().Simulate(step); }
    /// Lets queries see what has moved since the last step. Call it also for what was built while the game's clock
    /// stands still, as there are no steps then.
    static void SyncTransforms() { CallEngine<"QuarnEngine.Physics::SyncTransforms">(); }

    /// Sets whether all messages share one Collision object, which saves the collector some work.
    static void SetReuseCollisionCallbacks(bool reuse)
    {
        CallEngine<"QuarnEngine.Physics::set_reuseCollisionCallbacks">(reuse);
    }

    /// Sets a function that is called about the pairs of all colliders with modifiable contacts, on several threads at
    /// once. Null ends it.
    static void SetContactModifier(void (*modify)(PhysicsScene scene, ModifiableContactPair* pairs, int32_t count));
};

} // namespace QuarnEngine
