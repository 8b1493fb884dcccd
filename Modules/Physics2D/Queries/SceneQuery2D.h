#pragma once

#include "Modules/Physics2D/Queries/ContactFilter2D.h"
#include "Modules/Physics2D/Solver/SolverMath2D.h"
#include "Runtime/Core/DynamicArray.h"

class PhysicsSceneWorld;
class Shape2D;
class Vector3f;
struct PhysicsBody2D;

/// A collider that a ray or a moving shape meets. Scripts get it as it is.
struct RaycastHit2D
{
    Vector2f centroid; ///< where the moving shape is then
    Vector2f point;
    Vector2f normal;    ///< of the collider's surface
    float distance;     ///< from the start to `centroid`
    float fraction;     ///< of the way; on an endless one, the distance
    int32_t colliderID; ///< an instance ID; 0 for no hit
};
static_assert(sizeof(RaycastHit2D) == 36);

/// Looks for the colliders of a physics scene. Each is found once, however many shapes it has.
///
///     ContactFilter2D filter;
///     for (const RaycastHit2D& hit : SceneQuery2D(scene, filter).Raycast(origin, direction, 10)) ...
///
/// If the project says that ways don't start in colliders, a collider that one begins in is found only where the way
/// enters it again. In a scene that is empty, or gone, nothing is found. Transforms that have moved count at once if
/// the project says so. Main thread only.
class SceneQuery2D
{
public:
    static constexpr size_t kAll = SIZE_MAX;

    SceneQuery2D(const PhysicsSceneWorld* scene, const ContactFilter2D& filter);

    /// Leaves out a collider and a body. Null stands for none.
    SceneQuery2D& Ignore(const Collider2D* collider, const PhysicsBody2D* body = nullptr);
    /// Also finds colliders in which the way begins, whatever the project says.
    SceneQuery2D& StartInColliders();

    // --- What a way meets, the nearest first. With a `capacity`, no more than that, and 1 costs the least. ---

    using Hits = dynamic_array<RaycastHit2D>;
    Hits Linecast(const Vector2f& start, const Vector2f& end, size_t capacity = kAll) const;
    /// Casts a ray. Its distance may be infinite, and so may those of all casts below.
    Hits Raycast(const Vector2f& origin, const Vector2f& direction, float distance, size_t capacity = kAll) const;
    /// Casts a shape, which moves without turning. It is the caller's own: it changes on the way, and is as before when
    /// this returns.
    Hits ShapeCast(Shape2D& shape, const Transform2D& start, const Vector2f& direction, float distance,
                   size_t capacity = kAll) const;
    /// Casts all shapes of a collider, which should be ignored itself.
    Hits ColliderCast(const Collider2D& collider, const Vector2f& direction, float distance,
                      size_t capacity = kAll) const;
    /// Casts a ray in space against colliders that lie flat at their depth. Those that it reaches first come first.
    Hits RayIntersection(const Vector3f& origin, const Vector3f& direction, float distance) const;

    // --- What overlaps something, the lowest depth first ---

    using Colliders = dynamic_array<Collider2D*>;
    Colliders OverlapPoint(const Vector2f& point) const;
    Colliders OverlapShape(const Shape2D& shape, const Transform2D& transform) const;
    Colliders OverlapCollider(const Collider2D& collider) const;

private:
    bool IsFutile() const { return !m_Scene; }
    bool Accepts(const PhysicsFixture2D& fixture) const;
    template <class Test>
    Colliders Overlap(const AABB2D& box, const Test& test) const;
    void AddStartHits(const Vector2f& start, const Vector2f& end, Hits& hits) const;
    bool StartsInColliders() const;

    const PhysicsSceneWorld* m_Scene;
    ContactFilter2D m_Filter;
    const Collider2D* m_IgnoredCollider = nullptr;
    const PhysicsBody2D* m_IgnoredBody = nullptr;
    bool m_StartsInColliders = false;
};

/// The distance from which on a way counts as endless.
constexpr float kEndlessDistance2D = 100000;
