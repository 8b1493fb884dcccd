#pragma once

#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Modules/PhysicsScenes.h"

#include <span>

class Collider;
class CollisionMesh;
class Component;
class GameObject;
class Matrix4x4f;
class Mesh;
class Rigidbody;
enum QueryTriggerInteraction : int32_t;
namespace physx
{
class PxBase;
class PxHeightField;
class PxHeightFieldDesc;
} // namespace physx
template <class T>
class dynamic_array;

/// How a body moves.
struct RigidbodyState
{
    Vector3f position;
    Quaternionf rotation;
    Vector3f velocity;
    Vector3f angularVelocity;
};

/// The shape of a collider in the world, for those who build their own picture of it.
struct ColliderDescription
{
    enum Kind : int32_t
    {
        kMesh,
        kBox,
        kSphere,
        kCapsule ///< along y
    };

    const Collider* collider;
    Kind kind;
    Vector3f center;
    Quaternionf rotation;
    Vector3f size; ///< of a mesh: its scale
    const Mesh* mesh;
};

/// Called for every collider that a query finds.
class ColliderVisitor
{
public:
    virtual void Visit(Collider& collider) = 0;

protected:
    ~ColliderVisitor() = default;
};

/// The functions of the 3D physics for the rest of the engine. Main thread only, unless said otherwise.
class PhysicsModuleInterface : public PhysicsSceneInterface
{
public:
    // --- Scenes ---

    virtual bool IsDefaultPhysicsScene(uint32_t handle) const = 0;
    /// The physics scene that the game object's scene uses, or the default one for game objects in no scene.
    virtual uint32_t GetPhysicsSceneOfGameObject(const GameObject& gameObject) const = 0;
    virtual Vector3f GetGravity() const = 0;

    /// Tells the physics of moved transforms, if the settings want that done before each look at the physics.
    virtual void SyncTransformsIfAutomatic() = 0;
    virtual bool GetAutoSyncTransforms() const = 0;
    /// With `report`, scripts that follow changes hear of it.
    virtual void SetAutoSyncTransforms(bool automatic, bool report) = 0;

    // --- Colliders ---

    /// Visits all colliders in the layers of the mask that the box meets.
    virtual void OverlapBoxVisit(uint32_t physicsScene, const Vector3f& center, const Vector3f& halfExtents,
                                 const Quaternionf& orientation, uint32_t layerMask, QueryTriggerInteraction triggers,
                                 ColliderVisitor& visitor) = 0;
    /// Returns false for a collider that has none of the four shapes.
    virtual bool DescribeCollider(const Component& collider, bool skipTriggers, ColliderDescription& description) = 0;
    /// Includes those of the game object itself.
    virtual void GetCollidersInChildren(const GameObject& gameObject, bool includeInactive, bool includeDisabled,
                                        dynamic_array<Collider*>& colliders) = 0;
    virtual int32_t GetColliderMaterial(const Collider& collider) const = 0;      ///< its instance ID
    virtual int32_t GetMeshColliderMesh(const Component& meshCollider) const = 0; ///< its instance ID
    virtual void SetMeshColliderMesh(Component& meshCollider, Mesh* mesh) = 0;
    virtual void SetCapsuleColliderHeight(Component& collider, float height) = 0;

    // --- Bodies ---

    virtual void SetBodyState(Rigidbody& body, const RigidbodyState& state) = 0;
    virtual RigidbodyState GetBodyState(const Rigidbody& body) const = 0;
    virtual Vector3f GetBodyVelocity(const Rigidbody& body) const = 0;
    virtual bool IsKinematic(const Rigidbody& body) const = 0;
    /// Returns false, and leaves the velocity alone, when the game object has no body.
    virtual bool GetRigidbodyVelocity(const GameObject& gameObject, Vector3f& velocity) const = 0;

    // --- What colliders of meshes and terrains are made of ---

    /// The mesh's data must be in memory. Null, and an error in the log, when nothing can be made of it. Any thread may
    /// call it.
    virtual CollisionMesh* CookCollisionMesh(const Mesh& mesh, bool convex, uint32_t cookingOptions,
                                             const Matrix4x4f& transform, uint32_t transformType) = 0;
    /// Gives the same as bytes, to be stored. `bytes` is empty when nothing can be made of it.
    virtual void BakeCollisionMesh(const Mesh& mesh, bool convex, uint32_t cookingOptions,
                                   dynamic_array<uint8_t>& bytes) = 0;
    /// Works quickly, for surfaces that change while the game runs. There are three indices for each triangle, of 16 or
    /// 32 bits. Returns null when nothing can be made of them. Any thread may call it.
    virtual CollisionMesh* CookTriangles(std::span<const Vector3f> vertices, const void* indices, size_t indexCount,
                                         bool has32BitIndices) = 0;
    virtual void ReleaseConvexCollisionMesh(CollisionMesh* mesh) = 0;
    virtual void ReleaseTriangleCollisionMesh(CollisionMesh* mesh) = 0;

    virtual physx::PxHeightField* CreateHeightField(const physx::PxHeightFieldDesc& description) = 0;
    virtual void ReleasePhysicsObject(physx::PxBase& object) = 0;

protected:
    ~PhysicsModuleInterface() = default;
};
