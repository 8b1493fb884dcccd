#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

#include <limits>

namespace QuarnEngine
{

struct CompositeCollider2D;
struct Mesh;
struct Rigidbody2D;

/// The friction and the bounciness of a surface.
struct PhysicsMaterial2D : Object
{
    PhysicsMaterial2D() {}
    explicit PhysicsMaterial2D(std::string_view name)
    {
        CallEngine<"QuarnEngine.PhysicsMaterial2D::Create_Internal">(this, name);
    }

    float GetBounciness() { return CallEngine<"QuarnEngine.PhysicsMaterial2D::get_bounciness", float>(this); }
    void SetBounciness(float value) { CallEngine<"QuarnEngine.PhysicsMaterial2D::set_bounciness">(this, value); }
    float GetFriction() { return CallEngine<"QuarnEngine.PhysicsMaterial2D::get_friction", float>(this); }
    void SetFriction(float value) { CallEngine<"QuarnEngine.PhysicsMaterial2D::set_friction">(this, value); }
};

/// A shape in the plane of x and y, which belongs to the Rigidbody2D on its game object or above; else it stands still.
///
/// Scripts beside it or beside its body hear of what touches it when they have these methods; each may leave its
/// argument out:
///
///     void OnCollisionEnter2D(Collision2D* collision), OnCollisionStay2D, OnCollisionExit2D
///     void OnTriggerEnter2D(Collider2D* other), OnTriggerStay2D, OnTriggerExit2D
struct Collider2D : Behaviour
{
    Collider2D() {}

    /// Returns whether the collider is a trigger, which lets everything through, and tells of it.
    bool IsTrigger() { return CallEngine<"QuarnEngine.Collider2D::get_isTrigger", bool>(this); }
    void SetTrigger(bool isTrigger) { CallEngine<"QuarnEngine.Collider2D::set_isTrigger">(this, isTrigger); }
    Vector2 GetOffset() { return CallEngine<"QuarnEngine.Collider2D::get_offset_Injected", Vector2>(this); }
    void SetOffset(const Vector2& offset) { CallEngine<"QuarnEngine.Collider2D::set_offset_Injected">(this, offset); }

    /// Returns the density. It counts for bodies that take their mass from their colliders.
    float GetDensity() { return CallEngine<"QuarnEngine.Collider2D::get_density", float>(this); }
    void SetDensity(float density) { CallEngine<"QuarnEngine.Collider2D::set_density">(this, density); }
    PhysicsMaterial2D* GetSharedMaterial()
    {
        return CallEngine<"QuarnEngine.Collider2D::get_sharedMaterial", PhysicsMaterial2D*>(this);
    }
    void SetSharedMaterial(PhysicsMaterial2D* material)
    {
        CallEngine<"QuarnEngine.Collider2D::set_sharedMaterial">(this, material);
    }

    /// Sets whether the effector on its game object acts on what touches the collider.
    void SetUsedByEffector(bool used) { CallEngine<"QuarnEngine.Collider2D::set_usedByEffector">(this, used); }
    /// Sets whether the collider is merged with others of its body. Boxes and polygons can be.
    void SetUsedByComposite(bool used) { CallEngine<"QuarnEngine.Collider2D::set_usedByComposite">(this, used); }
    CompositeCollider2D* GetComposite()
    {
        return CallEngine<"QuarnEngine.Collider2D::get_composite", CompositeCollider2D*>(this);
    }
    /// Makes a mesh of the area that the collider covers.
    Mesh* CreateMesh(bool useBodyPosition, bool useBodyRotation)
    {
        return CallEngine<"QuarnEngine.Collider2D::CreateMesh", Mesh*>(this, useBodyPosition, useBodyRotation);
    }

    Rigidbody2D* GetAttachedRigidbody()
    {
        return CallEngine<"QuarnEngine.Collider2D::get_attachedRigidbody", Rigidbody2D*>(this);
    }
    Bounds GetBounds() { return CallEngine<"QuarnEngine.Collider2D::get_bounds_Injected", Bounds>(this); }
    int32_t GetShapeCount() { return CallEngine<"QuarnEngine.Collider2D::get_shapeCount", int32_t>(this); }
    /// Returns whether the two touched in the last step.
    bool IsTouching(Collider2D* other) { return CallEngine<"QuarnEngine.Collider2D::IsTouching", bool>(this, other); }
    /// Returns whether anything in those layers touched it. There is a bit for each layer.
    bool IsTouchingLayers(int32_t layers = -1)
    {
        return CallEngine<"QuarnEngine.Collider2D::IsTouchingLayers", bool>(this, layers);
    }
    bool OverlapPoint(const Vector2& point)
    {
        return CallEngine<"QuarnEngine.Collider2D::OverlapPoint_Injected", bool>(this, point);
    }
};

struct CircleCollider2D : Collider2D
{
    CircleCollider2D() {}

    float GetRadius() { return CallEngine<"QuarnEngine.CircleCollider2D::get_radius", float>(this); }
    void SetRadius(float radius) { CallEngine<"QuarnEngine.CircleCollider2D::set_radius">(this, radius); }
};

struct BoxCollider2D : Collider2D
{
    BoxCollider2D() {}

    Vector2 GetSize() { return CallEngine<"QuarnEngine.BoxCollider2D::get_size_Injected", Vector2>(this); }
    void SetSize(const Vector2& size) { CallEngine<"QuarnEngine.BoxCollider2D::set_size_Injected">(this, size); }
    /// Sets a radius that rounds the corners. It adds to the size.
    void SetEdgeRadius(float radius) { CallEngine<"QuarnEngine.BoxCollider2D::set_edgeRadius">(this, radius); }
};

enum class CapsuleDirection2D : int32_t
{
    kVertical,
    kHorizontal,
};

struct CapsuleCollider2D : Collider2D
{
    CapsuleCollider2D() {}

    void SetSize(const Vector2& size) { CallEngine<"QuarnEngine.CapsuleCollider2D::set_size_Injected">(this, size); }
    void SetDirection(CapsuleDirection2D direction)
    {
        CallEngine<"QuarnEngine.CapsuleCollider2D::set_direction">(this, direction);
    }
};

/// A line to stand on.
struct EdgeCollider2D : Collider2D
{
    EdgeCollider2D() {}

    Array<Vector2>* GetPoints() { return CallEngine<"QuarnEngine.EdgeCollider2D::get_points", Array<Vector2>*>(this); }
    void SetPoints(Array<Vector2>* points) { CallEngine<"QuarnEngine.EdgeCollider2D::set_points">(this, points); }
};

struct PolygonCollider2D : Collider2D
{
    PolygonCollider2D() {}

    int32_t GetPathCount() { return CallEngine<"QuarnEngine.PolygonCollider2D::get_pathCount", int32_t>(this); }
    void SetPathCount(int32_t count) { CallEngine<"QuarnEngine.PolygonCollider2D::set_pathCount">(this, count); }
    Array<Vector2>* GetPath(int32_t index)
    {
        return CallEngine<"QuarnEngine.PolygonCollider2D::GetPath_Internal", Array<Vector2>*>(this, index);
    }
    void SetPath(int32_t index, Array<Vector2>* points)
    {
        CallEngine<"QuarnEngine.PolygonCollider2D::SetPath_Internal">(this, index, points);
    }
};

/// Merges the colliders of its body that are used by it.
struct CompositeCollider2D : Collider2D
{
    CompositeCollider2D() {}

    int32_t GetPathCount() { return CallEngine<"QuarnEngine.CompositeCollider2D::get_pathCount", int32_t>(this); }
    void GetPath(int32_t index, List<Vector2>* points)
    {
        CallEngine<"QuarnEngine.CompositeCollider2D::GetPathList_Internal", int32_t>(this, index, points);
    }
    void GenerateGeometry() { CallEngine<"QuarnEngine.CompositeCollider2D::GenerateGeometry">(this); }
};

struct PhysicsShape2D
{
    enum Type : int32_t
    {
        kCircle,
        kCapsule,
        kPolygon,
        kEdges,
    };

    Type type = kCircle;
    float radius = 0;
    int32_t vertexStartIndex = 0;
    int32_t vertexCount = 0;
    int32_t useAdjacentStart = 0;
    int32_t useAdjacentEnd = 0;
    Vector2 adjacentStart;
    Vector2 adjacentEnd;
};

/// Some shapes, and the vertices of all of them.
struct PhysicsShapeGroup2D
{
    PhysicsShapeGroup2D() : shapes(New<List<PhysicsShape2D>>()), vertices(New<List<Vector2>>()) {}

    List<PhysicsShape2D>* shapes;
    List<Vector2>* vertices;
    Matrix4x4 localToWorld;
};

/// Has the shapes that a script gives it.
struct CustomCollider2D : Collider2D
{
    CustomCollider2D() {}

    int32_t GetCustomShapeCount()
    {
        return CallEngine<"QuarnEngine.CustomCollider2D::get_customShapeCount", int32_t>(this);
    }
    void GetCustomShapes(PhysicsShapeGroup2D& group)
    {
        CallEngine<"QuarnEngine.CustomCollider2D::GetCustomShapes_Internal", int32_t>(this, &group, 0,
                                                                                      GetCustomShapeCount());
    }
    void SetCustomShapes(PhysicsShapeGroup2D& group)
    {
        CallEngine<"QuarnEngine.CustomCollider2D::SetCustomShapesAll_Internal">(this, &group);
    }
};

enum class RigidbodyType2D : int32_t
{
    kDynamic,
    kKinematic, ///< scripts move it, and forces don't
    kStatic,    ///< it stands still
};

enum class ForceMode2D : int32_t
{
    kForce,   ///< acts over the whole step
    kImpulse, ///< acts at once
};

enum class RigidbodyInterpolation2D : int32_t
{
    kNone,
    kInterpolate, ///< is a step behind, between the last two poses
    kExtrapolate,
};

/// What a body must not do. The values are bits.
enum RigidbodyConstraints2D : int32_t
{
    kFreezePositionX2D = 1,
    kFreezePositionY2D = 2,
    kFreezeRotation2D = 4,
};

/// Makes its game object move in the plane of x and y, as forces tell, with all 2D colliders on it and below. Change it
/// in FixedUpdate. Angles are in degrees.
///
///     Rigidbody2D* body = GetComponent<Rigidbody2D>();
///     body->AddForce({0, 5}, ForceMode2D::kImpulse);
struct Rigidbody2D : Component
{
    Rigidbody2D() {}

    // These tell where the physics has the body. Its transform follows after the step.
    Vector2 GetPosition() { return CallEngine<"QuarnEngine.Rigidbody2D::get_position_Injected", Vector2>(this); }
    void SetPosition(const Vector2& position)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::set_position_Injected">(this, position);
    }
    float GetRotation() { return CallEngine<"QuarnEngine.Rigidbody2D::get_rotation", float>(this); }
    void SetRotation(float degrees) { CallEngine<"QuarnEngine.Rigidbody2D::set_rotation">(this, degrees); }
    /// Moves the body there in the next step, and pushes what stands in its way. GetVelocity doesn't know of it: a lift
    /// whose riders ask how fast it is has to be moved by SetVelocity.
    void MovePosition(const Vector2& position)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::MovePosition_Injected">(this, position);
    }
    void MoveRotation(float degrees) { CallEngine<"QuarnEngine.Rigidbody2D::MoveRotation_Angle">(this, degrees); }

    Vector2 GetVelocity() { return CallEngine<"QuarnEngine.Rigidbody2D::get_velocity_Injected", Vector2>(this); }
    void SetVelocity(const Vector2& velocity)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::set_velocity_Injected">(this, velocity);
    }
    float GetAngularVelocity() { return CallEngine<"QuarnEngine.Rigidbody2D::get_angularVelocity", float>(this); }
    void SetAngularVelocity(float velocity)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::set_angularVelocity">(this, velocity);
    }
    void AddForce(const Vector2& force, ForceMode2D mode = ForceMode2D::kForce)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::AddForce_Injected">(this, force, mode);
    }
    void AddForceAtPosition(const Vector2& force, const Vector2& position, ForceMode2D mode = ForceMode2D::kForce)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::AddForceAtPosition_Injected">(this, force, position, mode);
    }
    void AddTorque(float torque, ForceMode2D mode = ForceMode2D::kForce)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::AddTorque">(this, torque, mode);
    }

    float GetMass() { return CallEngine<"QuarnEngine.Rigidbody2D::get_mass", float>(this); }
    void SetMass(float mass) { CallEngine<"QuarnEngine.Rigidbody2D::set_mass">(this, mass); }
    /// Sets whether the mass follows from the size and density of the body's colliders.
    void SetUsesAutoMass(bool uses) { CallEngine<"QuarnEngine.Rigidbody2D::set_useAutoMass">(this, uses); }
    void SetDrag(float drag) { CallEngine<"QuarnEngine.Rigidbody2D::set_drag">(this, drag); }
    void SetAngularDrag(float drag) { CallEngine<"QuarnEngine.Rigidbody2D::set_angularDrag">(this, drag); }
    float GetGravityScale() { return CallEngine<"QuarnEngine.Rigidbody2D::get_gravityScale", float>(this); }
    void SetGravityScale(float scale) { CallEngine<"QuarnEngine.Rigidbody2D::set_gravityScale">(this, scale); }

    RigidbodyType2D GetBodyType() { return CallEngine<"QuarnEngine.Rigidbody2D::get_bodyType", RigidbodyType2D>(this); }
    void SetBodyType(RigidbodyType2D type) { CallEngine<"QuarnEngine.Rigidbody2D::set_bodyType">(this, type); }
    /// While this is off, the body and its colliders are ignored by the physics.
    void SetSimulated(bool isSimulated) { CallEngine<"QuarnEngine.Rigidbody2D::set_simulated">(this, isSimulated); }
    void SetConstraints(int32_t constraints)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::set_constraints">(this, constraints);
    }
    /// Small and fast bodies need this, or else they fall through floors. It costs time.
    void SetDetectsContinuously(bool detects)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::set_collisionDetectionMode">(this, int32_t(detects));
    }
    void SetInterpolation(RigidbodyInterpolation2D interpolation)
    {
        CallEngine<"QuarnEngine.Rigidbody2D::set_interpolation">(this, interpolation);
    }

    // A body that has come to rest sleeps, until something touches or changes it.
    void Sleep() { CallEngine<"QuarnEngine.Rigidbody2D::Sleep">(this); }
    bool IsSleeping() { return CallEngine<"QuarnEngine.Rigidbody2D::IsSleeping", bool>(this); }
    void WakeUp() { CallEngine<"QuarnEngine.Rigidbody2D::WakeUp">(this); }
};

/// A point at which two colliders touch. "other" is the collider that was asked, or whose script is told.
struct ContactPoint2D
{
    Vector2 point;
    Vector2 normal; ///< points towards the other collider
    Vector2 relativeVelocity;
    float separation = 0; ///< negative if they overlap
    float normalImpulse = 0;
    float tangentImpulse = 0;
    int32_t colliderID = 0;
    int32_t otherColliderID = 0;
    int32_t rigidbodyID = 0;
    int32_t otherRigidbodyID = 0;
    int32_t isEnabled = 0;
};

/// Chooses the colliders and contacts that a query finds. Angles are in degrees.
struct ContactFilter2D
{
    bool useTriggers = false;
    bool useLayerMask = false;
    bool useDepth = false;
    bool useOutsideDepth = false;
    bool useNormalAngle = false;
    bool useOutsideNormalAngle = false;
    int32_t layerMask = -1;
    float minDepth = -std::numeric_limits<float>::infinity();
    float maxDepth = std::numeric_limits<float>::infinity();
    float minNormalAngle = 0;
    float maxNormalAngle = 360;
};

/// Tells what a ray or a moving shape has hit.
struct RaycastHit2D
{
    explicit operator bool() const { return colliderID != 0; }
    Collider2D* GetCollider() const;

    Vector2 centroid; ///< where the centre of the shape is then
    Vector2 point;
    Vector2 normal;
    float distance = 0;
    float fraction = 0;
    int32_t colliderID = 0;
};

struct ColliderDistance2D
{
    Vector2 pointA;
    Vector2 pointB;
    Vector2 normal;
    float distance = 0; ///< negative if they overlap
    int32_t isValid = 0;
};

/// Two colliders that touch, as one of them sees it: that is the "other" one. Unless
/// Physics2D::SetReuseCollisionCallbacks is off, it holds only for the time of the call.
struct Collision2D : System::Object
{
    Collider2D* GetCollider();
    Rigidbody2D* GetRigidbody(); ///< null if there is none
    /// Returns the game object of the collider's body, or the collider's own if it has no body.
    GameObject* GetGameObject();

    int32_t colliderID = 0;
    int32_t otherColliderID = 0;
    int32_t rigidbodyID = 0;
    int32_t otherRigidbodyID = 0;
    Vector2 relativeVelocity;
    int32_t isEnabled = 0;
    int32_t contactCount = 0;
    Array<ContactPoint2D>* contacts = nullptr; ///< may have more places than there are contacts
};

/// A world of its own. It is the default one until it is set to another.
struct PhysicsScene2D
{
    static PhysicsScene2D Get(Scene scene)
    {
        return CallEngine<"QuarnEngine.PhysicsSceneExtensions2D::GetPhysicsScene_Internal_Injected", PhysicsScene2D>(
            scene);
    }

    bool IsValid() const { return CallEngine<"QuarnEngine.PhysicsScene2D::IsValid_Internal_Injected", bool>(*this); }
    bool IsEmpty() const { return CallEngine<"QuarnEngine.PhysicsScene2D::IsEmpty_Internal_Injected", bool>(*this); }
    bool Simulate(float step) const
    {
        return CallEngine<"QuarnEngine.Physics2D::Simulate_Internal_Injected", bool>(*this, step);
    }

    /// Returns the first hit, which is false if there is none.
    RaycastHit2D Raycast(const Vector2& origin, const Vector2& direction, float distance,
                         const ContactFilter2D& filter = {}) const
    {
        return CallEngine<"QuarnEngine.PhysicsScene2D::Raycast_Internal_Injected", RaycastHit2D>(
            *this, origin, direction, distance, filter);
    }
    RaycastHit2D CircleCast(const Vector2& origin, float radius, const Vector2& direction, float distance,
                            const ContactFilter2D& filter = {}) const
    {
        return CallEngine<"QuarnEngine.PhysicsScene2D::CircleCast_Internal_Injected", RaycastHit2D>(
            *this, origin, radius, direction, distance, filter);
    }
    RaycastHit2D BoxCast(const Vector2& origin, const Vector2& size, float angle, const Vector2& direction,
                         float distance, const ContactFilter2D& filter = {}) const
    {
        return CallEngine<"QuarnEngine.PhysicsScene2D::BoxCast_Internal_Injected", RaycastHit2D>(
            *this, origin, size, angle, direction, distance, filter);
    }
    /// Returns the first collider that a ray through the space hits, such as the one under the pointer.
    RaycastHit2D GetRayIntersection(const Vector3& origin, const Vector3& direction, float distance,
                                    int32_t layerMask = -1) const
    {
        return CallEngine<"QuarnEngine.PhysicsScene2D::GetRayIntersection_Internal_Injected", RaycastHit2D>(
            *this, origin, direction, distance, layerMask);
    }
    /// Returns the collider with the lowest depth, or null.
    Collider2D* OverlapPoint(const Vector2& point, const ContactFilter2D& filter = {}) const
    {
        return CallEngine<"QuarnEngine.PhysicsScene2D::OverlapPoint_Internal_Injected", Collider2D*>(*this, point,
                                                                                                     filter);
    }

    uint32_t handle = 0;
};

enum class SimulationMode2D : int32_t
{
    kFixedUpdate,
    kUpdate,
    kScript, ///< runs whenever a script calls Simulate
};

/// The 2D physics of the game's scenes.
struct Physics2D
{
    static Vector2 GetGravity() { return CallEngine<"QuarnEngine.Physics2D::get_gravity_Injected", Vector2>(); }
    static void SetGravity(const Vector2& gravity)
    {
        CallEngine<"QuarnEngine.Physics2D::set_gravity_Injected">(gravity);
    }
    static void SetSimulationMode(SimulationMode2D mode)
    {
        CallEngine<"QuarnEngine.Physics2D::set_simulationMode">(mode);
    }
    static void Simulate(float step) { PhysicsScene2D().Simulate(step); }
    /// Lets queries find colliders where scripts have moved them since the last step. In a pause there are no steps.
    static void SyncTransforms() { CallEngine<"QuarnEngine.Physics2D::SyncTransforms">(); }
    /// Sets whether all messages share one Collision2D object, which saves the collector some work.
    static void SetReuseCollisionCallbacks(bool reuse)
    {
        CallEngine<"QuarnEngine.Physics2D::set_reuseCollisionCallbacks">(reuse);
    }

    static Array<RaycastHit2D>* RaycastAll(const Vector2& origin, const Vector2& direction, float distance,
                                           const ContactFilter2D& filter = {})
    {
        return CallEngine<"QuarnEngine.Physics2D::RaycastAll_Internal_Injected", Array<RaycastHit2D>*>(
            PhysicsScene2D(), origin, direction, distance, filter);
    }
    static Array<Collider2D*>* OverlapCircleAll(const Vector2& center, float radius, const ContactFilter2D& filter = {})
    {
        return CallEngine<"QuarnEngine.Physics2D::OverlapCircleAll_Internal_Injected", Array<Collider2D*>*>(
            PhysicsScene2D(), center, radius, filter);
    }
    static bool IsTouching(Collider2D* a, Collider2D* b)
    {
        return CallEngine<"QuarnEngine.Physics2D::IsTouching", bool>(a, b);
    }
    /// Writes as many contacts as there is room for.
    static int32_t GetContacts(Collider2D* collider, const ContactFilter2D& filter, Array<ContactPoint2D>* contacts)
    {
        return CallEngine<"QuarnEngine.Physics2D::GetColliderContactsArray_Injected", int32_t>(collider, filter,
                                                                                               contacts);
    }
    static ColliderDistance2D Distance(Collider2D* a, Collider2D* b)
    {
        return CallEngine<"QuarnEngine.Physics2D::Distance_Internal_Injected", ColliderDistance2D>(a, b);
    }

    static void IgnoreCollision(Collider2D* a, Collider2D* b, bool ignore = true)
    {
        CallEngine<"QuarnEngine.Physics2D::IgnoreCollision">(a, b, ignore);
    }
    static void IgnoreLayerCollision(int32_t layer1, int32_t layer2, bool ignore = true)
    {
        CallEngine<"QuarnEngine.Physics2D::IgnoreLayerCollision_Internal">(layer1, layer2, ignore);
    }
};

} // namespace QuarnEngine
