#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

#include <limits>
#include <span>

namespace QuarnEngine
{

struct Collider;
struct Rigidbody;

inline constexpr float kEndless = std::numeric_limits<float>::infinity();
inline constexpr int32_t kAllLayers = -1;
inline constexpr int32_t kDefaultRaycastLayers = ~(1 << 2); ///< all layers but "Ignore Raycast"

enum class QueryTriggerInteraction : int32_t
{
    kUseGlobal, ///< the project's setting counts
    kIgnore,
    kCollide,
};

struct RaycastHit
{
    Collider* GetCollider() const; ///< null if the collider is gone
    Rigidbody* GetRigidbody() const;
    /// Returns the texture coordinates of the mesh where the ray has hit it.
    Vector2 GetTextureCoord() const;

    Vector3 point;
    Vector3 normal;
    uint32_t faceIndex = 0xFFFFFFFF; ///< the triangle, if a mesh was hit
    float distance = 0;
    Vector2 uv;
    int32_t colliderInstanceID = 0;
};

/// Chooses the colliders that a query finds.
struct QueryFilter
{
    int32_t layers = kDefaultRaycastLayers;
    QueryTriggerInteraction triggers = QueryTriggerInteraction::kUseGlobal;
};

/// The physics of some scenes. It is the default one until it is set to another. If scenes have a physics of their own,
/// scripts have to run its steps.
struct PhysicsScene
{
    static PhysicsScene Get(Scene scene)
    {
        return CallEngine<"QuarnEngine.PhysicsSceneExtensions::GetPhysicsScene_Internal_Injected", PhysicsScene>(scene);
    }

    bool IsValid() const { return CallEngine<"QuarnEngine.PhysicsScene::IsValid_Internal_Injected", bool>(*this); }
    bool IsEmpty() const { return CallEngine<"QuarnEngine.PhysicsScene::IsEmpty_Internal_Injected", bool>(*this); }
    void Simulate(float step) const { CallEngine<"QuarnEngine.Physics::Simulate_Internal_Injected">(*this, step); }

    /// Finds the closest hit. Directions must have the length 1.
    bool Raycast(const Ray& ray, RaycastHit* hit, float maxDistance = kEndless, QueryFilter filter = {}) const;
    bool SphereCast(const Vector3& center, float radius, const Vector3& direction, RaycastHit* hit,
                    float maxDistance = kEndless, QueryFilter filter = {}) const;
    bool CapsuleCast(const Vector3& point1, const Vector3& point2, float radius, const Vector3& direction,
                     RaycastHit* hit, float maxDistance = kEndless, QueryFilter filter = {}) const;
    bool BoxCast(const Vector3& center, const Vector3& halfExtents, const Vector3& direction, RaycastHit* hit,
                 const Quaternion& orientation = {}, float maxDistance = kEndless, QueryFilter filter = {}) const;

    uint32_t handle = 0;
};

/// Queries in the default scene, as parts of the class Physics.
///
///     RaycastHit hit;
///     if (Physics::Raycast({position, {0, -1, 0}}, &hit, 10))
///         Debug::Log(hit.GetCollider()->GetName());
struct PhysicsQueries
{
    static PhysicsScene GetDefaultScene()
    {
        return CallEngine<"QuarnEngine.Physics::get_defaultPhysicsScene_Injected", PhysicsScene>();
    }

    static bool Raycast(const Ray& ray, RaycastHit* hit, float maxDistance = kEndless, QueryFilter filter = {})
    {
        return GetDefaultScene().Raycast(ray, hit, maxDistance, filter);
    }
    /// Returns all hits, in no particular order.
    static Array<RaycastHit>* RaycastAll(const Ray& ray, float maxDistance = kEndless, QueryFilter filter = {});

    static Array<Collider*>* OverlapSphere(const Vector3& center, float radius, QueryFilter filter = {kAllLayers});
    static Array<Collider*>* OverlapBox(const Vector3& center, const Vector3& halfExtents,
                                        const Quaternion& orientation = {}, QueryFilter filter = {kAllLayers});

    /// Finds the way by which two colliders would come apart if they were at these places. Returns false if they don't
    /// overlap.
    static bool ComputePenetration(Collider* a, const Vector3& positionA, const Quaternion& rotationA, Collider* b,
                                   const Vector3& positionB, const Quaternion& rotationB, Vector3* direction,
                                   float* distance);
};

} // namespace QuarnEngine
