#pragma once

#include "Modules/Physics/Queries/QueryFilter.h"
#include "Runtime/Core/DynamicArray.h"

#include <span>

class Collider;
class Rigidbody;
struct Ray;

/// The largest sphere with which PhysX can look for overlaps.
constexpr float kLargestOverlapRadius = 1.5811388e16F;

/// A sphere, a capsule or a box somewhere in the world.
struct QueryShape
{
    static QueryShape Sphere(const Vector3f& center, float radius);
    /// Makes a capsule. The points are the centres of its two half spheres.
    static QueryShape Capsule(const Vector3f& point0, const Vector3f& point1, float radius);
    static QueryShape Box(const Vector3f& center, const Vector3f& halfExtents, const Quaternionf& orientation);

    PxGeometryHolder geometry;
    PxTransform pose;
};

/// Questions about the colliders of a physics scene.
///
///     RaycastHit hit;
///     if (SceneQuery::Raycast(scene, {position, direction}, 100, {}, hit))
///     if (SceneQuery::Check(scene, QueryShape::Sphere(position, 0.5F), {.layers = 1 << 8}))
///
/// Directions have length 1. Where a ray or a cast begins inside a collider, it does not meet that one; only casts that
/// tell all hits do, at a distance of 0. Hits come in no particular order. A scene that doesn't exist has no colliders.
/// Main thread; see BatchQueries.h for jobs.
namespace SceneQuery
{
bool RaycastTest(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask);
/// Finds the nearest hit. Without one, `hit` stays as it was.
bool Raycast(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask, RaycastHit& hit);
dynamic_array<RaycastHit> RaycastAll(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask);
/// Finds as many hits as there is room for. Returns their count.
int32_t RaycastInto(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask, std::span<RaycastHit> hits);

// These move the shape along the direction.
bool Cast(uint32_t scene, const QueryShape& shape, const Vector3f& direction, float distance, const QueryMask& mask,
          RaycastHit& hit);
dynamic_array<RaycastHit> CastAll(uint32_t scene, const QueryShape& shape, const Vector3f& direction, float distance,
                                  const QueryMask& mask);
int32_t CastInto(uint32_t scene, const QueryShape& shape, const Vector3f& direction, float distance,
                 const QueryMask& mask, std::span<RaycastHit> hits);

// These look for overlaps with the shape where it is.
bool Check(uint32_t scene, const QueryShape& shape, const QueryMask& mask);
dynamic_array<Collider*> Overlap(uint32_t scene, const QueryShape& shape, const QueryMask& mask);
int32_t OverlapInto(uint32_t scene, const QueryShape& shape, const QueryMask& mask, std::span<Collider*> colliders);

// These move a body and all its colliders through its own scene. The body must be in one.
bool SweepBody(const Rigidbody& body, const Vector3f& direction, float distance, const QueryMask& mask,
               RaycastHit& hit);
dynamic_array<RaycastHit> SweepBodyAll(const Rigidbody& body, const Vector3f& direction, float distance,
                                       const QueryMask& mask); ///< 128 at most

// --- About single colliders ---

bool RaycastCollider(const Collider& collider, const Ray& ray, float distance, RaycastHit& hit,
                     const physx::PxGeometry* geometry = nullptr); ///< in place of the collider's own

/// Finds the closest point of a collider, as if it had this pose. It is the given point itself when that is inside, and
/// when the collider has no inside, which is logged. Any thread may ask while nothing changes.
Vector3f ClosestPoint(const Vector3f& point, const Collider& collider, const Vector3f& position,
                      const Quaternionf& rotation, const Vector3f& scale);
Vector3f ClosestPoint(const Vector3f& point, const Collider& collider, const Vector3f& position,
                      const Quaternionf& rotation); ///< with its own scale

/// Finds how far, and where, the first collider must move to leave the other one. Returns false when they are apart.
bool ComputePenetration(const Collider& collider0, const Vector3f& position0, const Quaternionf& rotation0,
                        const Collider& collider1, const Vector3f& position1, const Quaternionf& rotation1,
                        Vector3f& direction, float& distance);
} // namespace SceneQuery
