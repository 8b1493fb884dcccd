/*
 * Implements the two interfaces through which the rest of the engine uses the physics. Most
 * methods only translate a call into one to the manager, the scene table, the cooking or the
 * queries, so that callers need none of those headers. The describing functions at the top turn a
 * collider into a plain shape with centre, rotation and size. Both implementations are static
 * objects without data, and callers reach them after InstallPhysicsInterfaces has registered them.
 */
#include "Modules/Physics/PhysicsInterfaces.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/Cooking/CollisionMeshCooking.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/ParticleQueries.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

namespace
{
// A mesh is described by its scale, not by its extents: size is a factor for the vertices, so an
// unscaled mesh gives (1, 1, 1) whatever its dimensions. The centre is the origin of the
// transform, because the vertices are relative to that; it replaces the centre that
// DescribeCollider has filled in.
void Describe(const MeshCollider& collider, ColliderDescription& description)
{
    const Transform& transform = collider.GetTransform();
    const Matrix3x3f scale = transform.GetWorldScale();
    description.kind = ColliderDescription::kMesh;
    description.center = transform.GetPosition();
    // The diagonal of the matrix holds the factor for each axis.
    description.size = Vector3f(scale.Get(0, 0), scale.Get(1, 1), scale.Get(2, 2));
    description.mesh = collider.GetSharedMeshObject();
}

void Describe(const BoxCollider& collider, ColliderDescription& description)
{
    description.kind = ColliderDescription::kBox;
    // Descriptions hold full sizes: half extents of (0.5, 1, 2) become (1, 2, 4).
    description.size = collider.GetWorldHalfExtents() * 2;
}

void Describe(const SphereCollider& collider, ColliderDescription& description)
{
    const float diameter = collider.GetWorldRadius() * 2;
    description.kind = ColliderDescription::kSphere;
    description.size = Vector3f(diameter, diameter, diameter);
}

void Describe(const CapsuleCollider& collider, ColliderDescription& description)
{
    const CapsuleExtents extents = collider.GetGlobalExtents();
    description.kind = ColliderDescription::kCapsule;
    // The height in the extents leaves out the two round caps, so both radii are added. With a
    // radius of 0.5 and a height of 1 the size is (1, 2, 1).
    description.size = Vector3f(2 * extents.radius, extents.height + 2 * extents.radius, 2 * extents.radius);
    // The size above assumes a capsule that stands along Y. For direction 0 (X) or 2 (Z) the
    // rotation is extended by a turn from Y to that axis. The turn stands on the right of the
    // product, so it happens in the collider's own space before the world rotation. Direction 1 is
    // Y already.
    if (collider.GetDirection() == 0 || collider.GetDirection() == 2)
        description.rotation =
            description.rotation *
            FromToQuaternion(Vector3f::kYAxis, collider.GetDirection() == 0 ? Vector3f::kXAxis : Vector3f::kZAxis);
}

// Tries one type of collider: the template argument decides both the test and, through the cast,
// which overload of Describe runs. If the type does not match, the description stays as it was.
template <class T>
bool DescribeAs(const Collider& collider, ColliderDescription& description)
{
    if (!collider.Is<T>())
        return false;
    Describe(static_cast<const T&>(collider), description);
    return true;
}

// Many methods have the same name as the free function they call. The leading :: selects the free
// one; without it such a method would call itself.
class PhysicsModule final : public PhysicsModuleInterface
{
public:
    // --- Scenes ---

    uint32_t CreatePhysicsScene() override { return ::CreatePhysicsScene(); }
    void ReleasePhysicsScene(uint32_t handle) override { ::ReleasePhysicsScene(handle); }
    uint32_t GetDefaultPhysicsScene() const override { return ::GetDefaultPhysicsScene(); }
    bool IsDefaultPhysicsScene(uint32_t handle) const override { return handle == ::GetDefaultPhysicsScene(); }
    uint32_t GetPhysicsSceneOfGameObject(const GameObject& gameObject) const override
    {
        return ::GetPhysicsSceneOfGameObject(gameObject);
    }
    Vector3f GetGravity() const override { return GetPhysicsManager().GetSettings().gravity; }
    void SyncTransforms() override { ::SyncTransforms(); }
    void SyncTransformsIfAutomatic() override { ::SyncTransformsIfAutomatic(); }
    bool GetAutoSyncTransforms() const override { return GetPhysicsManager().GetSettings().autoSyncTransforms; }
    void SetAutoSyncTransforms(bool automatic, bool report) override
    {
        GetPhysicsManager().SetAutoSyncTransforms(automatic, report);
    }

    // --- Colliders ---

    void OverlapBoxVisit(uint32_t scene, const Vector3f& center, const Vector3f& halfExtents,
                         const Quaternionf& orientation, uint32_t layerMask, QueryTriggerInteraction triggers,
                         ColliderVisitor& visitor) override
    {
        // The box takes half extents, unlike the descriptions below, which hold full sizes.
        const QueryShape box = QueryShape::Box(center, halfExtents, orientation);
        for (Collider* collider : SceneQuery::Overlap(scene, box, {.layers = layerMask, .triggers = triggers}))
            visitor.Visit(*collider);
    }
    bool DescribeCollider(const Component& component, bool skipTriggers, ColliderDescription& description) override
    {
        const auto& collider = static_cast<const Collider&>(component);
        // The type is tested first, because GetIsTrigger may be called only if the component
        // really is a collider.
        if (!component.Is<Collider>() || (skipTriggers && collider.GetIsTrigger()))
            return false;
        // These values suit a box and a sphere as they are; a mesh replaces the centre and a
        // capsule may turn the rotation. Assigning a whole new description also clears whatever an
        // earlier use has left in it.
        description = {.collider = &collider,
                       .center = collider.GetWorldCenter(),
                       .rotation = collider.GetTransform().GetRotation()};
        // Meshes are handled apart from the other shapes, since a collider that has no mesh
        // assigned has no shape to describe and must give false.
        if (DescribeAs<MeshCollider>(collider, description))
            return description.mesh;
        // The first type that matches ends the chain. Any other kind of collider gives false,
        // though the description has been overwritten by then, so callers must go by the result.
        return DescribeAs<BoxCollider>(collider, description) || DescribeAs<SphereCollider>(collider, description) ||
               DescribeAs<CapsuleCollider>(collider, description);
    }
    // Adds to the array without clearing it. The two flags work at different places:
    // includeInactive is passed to the search through the objects, while includeDisabled concerns
    // the switch of each component found.
    void GetCollidersInChildren(const GameObject& gameObject, bool includeInactive, bool includeDisabled,
                                dynamic_array<Collider*>& colliders) override
    {
        // The search delivers components of any class, hence the separate temporary array. The
        // cast below is valid because only Collider and its subclasses were asked for.
        dynamic_array<Component*> components(kMemTempAlloc);
        GetComponentsInChildren(gameObject, Collider::GetClassType(), components, includeInactive);
        for (Component* component : components)
            if (includeDisabled || component->GetEnabled())
                colliders.push_back(static_cast<Collider*>(component));
    }
    int32_t GetColliderMaterial(const Collider& collider) const override
    {
        return collider.GetSharedMaterial().GetInstanceID();
    }
    int32_t GetMeshColliderMesh(const Component& meshCollider) const override
    {
        // The cast is not checked: here and in the two setters below, the caller must pass a
        // component of the class that the method is named after.
        return static_cast<const MeshCollider&>(meshCollider).GetSharedMesh().GetInstanceID();
    }
    void SetMeshColliderMesh(Component& meshCollider, Mesh* mesh) override
    {
        static_cast<MeshCollider&>(meshCollider).SetSharedMesh(mesh);
    }
    void SetCapsuleColliderHeight(Component& collider, float height) override
    {
        static_cast<CapsuleCollider&>(collider).SetHeight(height);
    }

    // --- Bodies ---

    void SetBodyState(Rigidbody& body, const RigidbodyState& state) override
    {
        // Takes the same four values that GetBodyState returns, so a state that was read can be
        // put back later.
        body.SetPosition(state.position);
        body.SetRotation(state.rotation);
        body.SetVelocity(state.velocity);
        body.SetAngularVelocity(state.angularVelocity);
    }
    RigidbodyState GetBodyState(const Rigidbody& body) const override
    {
        // The values are matched to the members of RigidbodyState by position, so their order has
        // to follow its declaration.
        return {body.GetPosition(), body.GetRotation(), body.GetVelocity(), body.GetAngularVelocity()};
    }
    Vector3f GetBodyVelocity(const Rigidbody& body) const override { return body.GetVelocity(); }
    bool IsKinematic(const Rigidbody& body) const override { return body.GetIsKinematic(); }
    bool GetRigidbodyVelocity(const GameObject& gameObject, Vector3f& velocity) const override
    {
        // Without a body the result is false and velocity keeps what the caller had put there.
        const auto* body = gameObject.GetComponent<Rigidbody>();
        if (body)
            velocity = body->GetVelocity();
        return body;
    }

    // --- Cooking ---

    CollisionMesh* CookCollisionMesh(const Mesh& mesh, bool convex, uint32_t options, const Matrix4x4f& transform,
                                     uint32_t transformType) override
    {
        return ::CookCollisionMesh(mesh, convex, options, transform, transformType);
    }
    void BakeCollisionMesh(const Mesh& mesh, bool convex, uint32_t options, dynamic_array<uint8_t>& bytes) override
    {
        ::BakeCollisionMesh(mesh, convex, options, bytes);
    }
    CollisionMesh* CookTriangles(std::span<const Vector3f> vertices, const void* indices, size_t indexCount,
                                 bool has32BitIndices) override
    {
        // Both widths arrive as an untyped pointer, and the flag selects how it is read.
        // indexCount counts single indices, neither bytes nor triangles: a cube of 12 triangles
        // has 36, whichever width they have.
        return has32BitIndices
                   ? ::CookTriangles(vertices, std::span(static_cast<const uint32_t*>(indices), indexCount))
                   : ::CookTriangles(vertices, std::span(static_cast<const uint16_t*>(indices), indexCount));
    }
    // Convex and triangle meshes are different classes in PhysX, so the caller has to remember
    // which kind was cooked and choose the matching release.
    void ReleaseConvexCollisionMesh(CollisionMesh* mesh) override { GetConvexMesh(mesh)->release(); }
    void ReleaseTriangleCollisionMesh(CollisionMesh* mesh) override { GetTriangleMesh(mesh)->release(); }
    PxHeightField* CreateHeightField(const PxHeightFieldDesc& description) override
    {
        // The insertion callback puts the cooked height field directly into the SDK, which avoids
        // writing it to a stream and loading it from there.
        return GetPhysicsCooking()->createHeightField(description, GetPhysicsSDK()->getPhysicsInsertionCallback());
    }
    void ReleasePhysicsObject(PxBase& object) override { object.release(); }
};

class PhysicsQueries final : public PhysicsQueryInterface
{
public:
    void CollideParticlesWithWorld(uint32_t scene, const float (&timeSteps)[4], std::span<const ParticleSweeps> sweeps,
                                   int32_t particleCount, const ParticleCollisionSettings& settings,
                                   dynamic_array<ParticleCollision>& collisions,
                                   dynamic_array<ParticleForce>& forces) override
    {
        SweepParticlesThroughScene(scene, timeSteps, sweeps, particleCount, settings, collisions, forces);
    }
    // Applies forces that were gathered earlier, such as those from CollideParticlesWithWorld.
    // Each entry holds a plain pointer to its body, so the bodies must still exist when this is
    // called.
    void ApplyColliderForces(std::span<const ParticleForce> forces) override
    {
        for (const ParticleForce& force : forces)
            force.body->AddForceAtPosition(force.force, force.position, kForce);
    }
    void CollideParticlesWithColliders(std::span<ParticleTriggerSweeps> sweeps, std::span<Collider* const> colliders,
                                       ParticleTriggerMode mode) override
    {
        SweepParticlesAtColliders(sweeps, colliders, mode);
    }

    bool Raycast(uint32_t scene, const Ray& ray, uint32_t layerMask, QueryTriggerInteraction triggers, RaycastHit& hit,
                 float distance) override
    {
        // The interface has the distance last and returns the hit before it, whereas SceneQuery
        // takes the distance right after the ray.
        return SceneQuery::Raycast(scene, ray, distance, {.layers = layerMask, .triggers = triggers}, hit);
    }
    void RaycastAll(uint32_t scene, const Ray& ray, uint32_t layerMask, QueryTriggerInteraction triggers,
                    dynamic_array<RaycastHit>& hits, float distance) override
    {
        const dynamic_array<RaycastHit> found =
            SceneQuery::RaycastAll(scene, ray, distance, {.layers = layerMask, .triggers = triggers});
        // Appends, so hits that the caller already has stay in front: two old ones and three new
        // ones make five.
        hits.insert(hits.end(), found.begin(), found.end());
    }
    GameObject* GetColliderGameObject(int32_t colliderID) override
    {
        // The ID may belong to a collider that has been destroyed since; the pointer is then null,
        // and so is the result.
        const Collider* collider = PPtr<Collider>(colliderID);
        const Rigidbody* body = collider ? collider->GetRigidbody() : nullptr;
        // Prefers the object of the body to that of the collider. If a collider sits on a child of
        // the object with the rigidbody, the parent is returned; a collider without a body gives
        // its own object.
        return body ? body->GetGameObjectPtr() : collider ? collider->GetGameObjectPtr() : nullptr;
    }
};

// Static objects, so the pointers that are registered below stay valid while the program runs.
PhysicsModule s_Module;
PhysicsQueries s_Queries;
} // namespace

void InstallPhysicsInterfaces()
{
    SetPhysicsModuleInterface(&s_Module);
    SetPhysicsQueryInterface(&s_Queries);
}

// Registers null in place of both objects. The objects themselves remain, so the interfaces can be
// installed again.
void RemovePhysicsInterfaces()
{
    SetPhysicsModuleInterface(nullptr);
    SetPhysicsQueryInterface(nullptr);
}
