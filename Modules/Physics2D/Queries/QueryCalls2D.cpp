/*
 * Binds the 2D physics queries to the names that scripts call. A query function finds its scene
 * through Ask or AskAround, runs a SceneQuery2D and returns hits or colliders, and templates wrap
 * it in the forms that scripts use: first result, all, array or list. Casts and overlaps of a
 * collider leave that collider out, and queries of a body put the question to each attached
 * collider and combine the answers. The names are bound when BindQuery2DCalls runs the binders.
 */
#include "Modules/Physics2D/Colliders/CapsuleCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/ShapeGroupArgument2D.h"
#include "Modules/Physics2D/Physics2DCalls.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DScriptingClasses.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Queries/ColliderDistance2D.h"
#include "Modules/Physics2D/Queries/ContactQuery2D.h"
#include "Modules/Physics2D/Queries/SceneQuery2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

// Macros rather than constants, because neighbouring string literals join at compile time: SCENE
// "::" "Raycast" "_Internal_Injected" becomes a single name.
#define PHYSICS "QuarnEngine.Physics2D"
#define SCENE "QuarnEngine.PhysicsScene2D"
#define COLLIDER "QuarnEngine.Collider2D"
#define RIGIDBODY "QuarnEngine.Rigidbody2D"
#define FILTER "QuarnEngine.ContactFilter2D"

// Has to come before the first binding that uses RaycastHit2D as a result, and outside the unnamed
// namespace, since a specialisation belongs to the namespace of its template or to one around it.
template <>
ScriptingClassPtr GetScriptingClassOf<RaycastHit2D>()
{
    return GetPhysics2DScriptingClasses().raycastHit2D;
}

namespace
{
using Vector = const Vector2f&;
using Vector3 = const Vector3f&;
using Filter = const ContactFilter2D&;
using Scene = const PhysicsScene2DHandle&;
using Hits = SceneQuery2D::Hits;
using HitArray = Results<RaycastHit2D, "results">;
using HitList = ListResults<RaycastHit2D, "results">;
using ColliderArray = Results<Collider2D, "results">;
using ColliderList = ListResults<Collider2D, "results">;
using PointArray = Results<ContactPoint2D, "results">;
using PointList = ListResults<ContactPoint2D, "results">;
using OneCollider = Required<Collider2D, "collider">;
using FirstCollider = Required<Collider2D, "collider1">;
using SecondCollider = Required<Collider2D, "collider2">;

constexpr size_t kAll = SceneQuery2D::kAll;
// Sizes at or below this make the casts of circles, boxes and capsules return nothing, while the
// overlaps of boxes and capsules raise small sides instead.
constexpr float kSmallest = 0.0001F;

SceneQuery2D Ask(Scene scene, Filter filter)
{
    return SceneQuery2D(GetPhysics2DManager()->GetPhysicsScene(scene.handle), filter);
}

SceneQuery2D AskAround(const Component& component, Filter filter)
{
    return SceneQuery2D(GetPhysics2DManager()->GetPhysicsSceneForGameObject(component.GetGameObject()), filter);
}

// --- The four forms that a query has: the first result, all, an array and a list ---

RaycastHit2D GetFirst(const Hits& hits)
{
    // A default hit stands for no hit, as null does for colliders below.
    return hits.empty() ? RaycastHit2D{} : hits[0];
}

Collider2D* GetFirst(const SceneQuery2D::Colliders& colliders)
{
    return colliders.empty() ? nullptr : colliders[0];
}

/// `kQuery` finds at most as many hits as its last argument says.
template <auto kQuery, class... A>
void BindCast(const char* one, const char* all, const char* array, const char* list, void (*)(A...))
{
    // The unnamed last parameter of BindCast is a null pointer that only carries types. From it
    // the compiler deduces `A`, the arguments between the scene and the capacity. With a capacity
    // of 1 the query needn't look for more than the one hit returned.
    BindInternalCall(one, [](Scene scene, A... arguments) { return GetFirst(kQuery(scene, arguments..., size_t(1))); });
    BindInternalCall(all, [](Scene scene, A... arguments) { return kQuery(scene, arguments..., kAll); });
    // The array's length is passed as the capacity, whereas a list can grow and asks for all.
    BindInternalCall(array, [](Scene scene, A... arguments, HitArray results)
                     { return results.Fill(kQuery(scene, arguments..., results.GetCapacity())); });
    BindInternalCall(list, [](Scene scene, A... arguments, HitList results)
                     { return results.Fill(kQuery(scene, arguments..., kAll)); });
}

template <auto kQuery, class... A>
void BindOverlap(const char* one, const char* all, const char* array, const char* list, void (*)(A...))
{
    // Overlap queries take no capacity, so this one finds all colliders and keeps the first.
    BindInternalCall(one, [](Scene scene, A... arguments) { return GetFirst(kQuery(scene, arguments...)); });
    BindInternalCall(all, [](Scene scene, A... arguments) { return kQuery(scene, arguments...); });
    // An empty array skips the query, as nothing could be stored.
    BindInternalCall(array, [](Scene scene, A... arguments, ColliderArray results)
                     { return results.GetCapacity() > 0 ? results.Fill(kQuery(scene, arguments...)) : 0; });
    BindInternalCall(list, [](Scene scene, A... arguments, ColliderList results)
                     { return results.Fill(kQuery(scene, arguments...)); });
}

// `name` makes three of the names, and the list's is given apart because it doesn't follow one
// pattern, as LinecastNonAllocList shows. The types at the end must match the parameters of
// `query` between the scene and the capacity, in order. The All form is bound to PHYSICS and the
// others to SCENE.
#define BIND_CAST(query, name, listName, ...)                                                                          \
    BindCast<&query>(SCENE "::" name "_Internal_Injected", PHYSICS "::" name "All_Internal_Injected",                  \
                     SCENE "::" name "Array_Internal_Injected", SCENE "::" listName "_Internal_Injected",              \
                     static_cast<void (*)(__VA_ARGS__)>(nullptr))
#define BIND_OVERLAP(query, name, ...)                                                                                 \
    BindOverlap<&query>(SCENE "::" name "_Internal_Injected", PHYSICS "::" name "All_Internal_Injected",               \
                        SCENE "::" name "Array_Internal_Injected", SCENE "::" name "List_Internal_Injected",           \
                        static_cast<void (*)(__VA_ARGS__)>(nullptr))

// --- Casts ---

/// Makes a capsule whose sides are both positive.
CapsuleShape2D MakeCapsule(Vector size, CapsuleDirection2D direction)
{
    // The radius is half the side across the capsule, and the second number is what the long side
    // has left after both caps. A vertical size of (1, 3) gives 0.5 and 2. A vertical size of (2,
    // 1) would leave -1, which is raised to 0.0001, so the capsule becomes nearly a circle of
    // radius 1.
    CapsuleShape2D capsule;
    if (direction == kVerticalCapsule)
        capsule.SetVertical(0.5F * size.x, std::max(size.y - size.x, kSmallest));
    else
        capsule.SetHorizontal(0.5F * size.y, std::max(size.x - size.y, kSmallest));
    return capsule;
}

Hits Linecast(Scene scene, Vector start, Vector end, Filter filter, size_t capacity)
{
    return Ask(scene, filter).Linecast(start, end, capacity);
}

Hits Raycast(Scene scene, Vector origin, Vector direction, float distance, Filter filter, size_t capacity)
{
    return Ask(scene, filter).Raycast(origin, direction, distance, capacity);
}

Hits CircleCast(Scene scene, Vector origin, float radius, Vector direction, float distance, Filter filter,
                size_t capacity)
{
    CircleShape2D circle(radius);
    // Written as `>`, the test turns away NaN as well as radii that are too small.
    return radius > kSmallest
               ? Ask(scene, filter).ShapeCast(circle, {.position = origin}, direction, distance, capacity)
               : Hits();
}

Hits BoxCast(Scene scene, Vector origin, Vector size, float angle, Vector direction, float distance, Filter filter,
             size_t capacity)
{
    if (!(size.x > kSmallest && size.y > kSmallest))
        return Hits();
    PolygonShape2D box;
    box.SetAsBox(0.5F * size.x, 0.5F * size.y);
    return Ask(scene, filter)
        .ShapeCast(box, {origin, Rotation2D(angle * kDegreesToRadians)}, direction, distance, capacity);
}

Hits CapsuleCast(Scene scene, Vector origin, Vector size, CapsuleDirection2D capsuleDirection, float angle,
                 Vector direction, float distance, Filter filter, size_t capacity)
{
    if (!(size.x > kSmallest && size.y > kSmallest))
        return Hits();
    // The check above guarantees the positive sides that MakeCapsule counts on, as that limits
    // only the length and not the radius.
    CapsuleShape2D capsule = MakeCapsule(size, capsuleDirection);
    return Ask(scene, filter)
        .ShapeCast(capsule, {origin, Rotation2D(angle * kDegreesToRadians)}, direction, distance, capacity);
}

Hits RayIntersection(Scene scene, Vector3 origin, Vector3 direction, float distance, int32_t layers, size_t)
{
    // The capacity goes unused and is there so that BindCast can call this like the other casts.
    // The conversion keeps the bits of the mask, so -1 from a script means all 32 layers.
    return Ask(scene, MakeLayerFilter2D(uint32_t(layers))).RayIntersection(origin, direction, distance);
}

void BindCasts()
{
    BIND_CAST(Linecast, "Linecast", "LinecastNonAllocList", Vector, Vector, Filter);
    BIND_CAST(Raycast, "Raycast", "RaycastList", Vector, Vector, float, Filter);
    BIND_CAST(CircleCast, "CircleCast", "CircleCastList", Vector, float, Vector, float, Filter);
    BIND_CAST(BoxCast, "BoxCast", "BoxCastList", Vector, Vector, float, Vector, float, Filter);
    BIND_CAST(CapsuleCast, "CapsuleCast", "CapsuleCastList", Vector, Vector, CapsuleDirection2D, float, Vector, float,
              Filter);
    BIND_CAST(RayIntersection, "GetRayIntersection", "GetRayIntersectionList", Vector3, Vector3, float, int32_t);
}

// --- Overlaps ---

using Colliders = SceneQuery2D::Colliders;

Colliders OverlapPoint(Scene scene, Vector point, Filter filter)
{
    return Ask(scene, filter).OverlapPoint(point);
}

Colliders OverlapCircle(Scene scene, Vector center, float radius, Filter filter)
{
    constexpr float kPointRadius = 1e-5F;
    const SceneQuery2D query = Ask(scene, filter);
    // A radius below the limit, or NaN, falls to the point test, so a circle of radius 0 can still
    // find the colliders around its centre.
    return radius >= kPointRadius ? query.OverlapShape(CircleShape2D(radius), {.position = center})
                                  : query.OverlapPoint(center);
}

Colliders OverlapBox(Scene scene, Vector center, Vector size, float angle, Filter filter)
{
    PolygonShape2D box;
    // Unlike in BoxCast, a flat box can still find something: a size of (0, 2) becomes half sides
    // of 0.0001 and 1.
    box.SetAsBox(std::max(0.5F * size.x, kSmallest), std::max(0.5F * size.y, kSmallest));
    return Ask(scene, filter).OverlapShape(box, {center, Rotation2D(angle * kDegreesToRadians)});
}

Colliders OverlapCapsule(Scene scene, Vector center, Vector size, CapsuleDirection2D direction, float angle,
                         Filter filter)
{
    // Raised before MakeCapsule halves a side for the radius, which therefore can't be 0. A
    // vertical size of (0, 2) gives a radius of 0.00005 and a length of 1.9999.
    const Vector2f limited(std::max(size.x, kSmallest), std::max(size.y, kSmallest));
    return Ask(scene, filter)
        .OverlapShape(MakeCapsule(limited, direction), {center, Rotation2D(angle * kDegreesToRadians)});
}

Colliders OverlapCollider(const Collider2D& collider, Filter filter)
{
    // The collider would overlap itself, so it is left out. Its siblings on the same body are not,
    // in contrast to OverlapBody.
    return AskAround(collider, filter).Ignore(&collider).OverlapCollider(collider);
}

void BindOverlaps()
{
    BIND_OVERLAP(OverlapPoint, "OverlapPoint", Vector, Filter);
    BIND_OVERLAP(OverlapCircle, "OverlapCircle", Vector, float, Filter);
    BIND_OVERLAP(OverlapBox, "OverlapBox", Vector, Vector, float, Filter);
    BIND_OVERLAP(OverlapCapsule, "OverlapCapsule", Vector, Vector, CapsuleDirection2D, float, Filter);
    // Bound by hand because these start with a collider, while BindOverlap puts a scene first.
    BindInternalCall(SCENE "::OverlapColliderArray_Internal_Injected",
                     [](OneCollider collider, Filter filter, ColliderArray results)
                     { return results.Fill(OverlapCollider(*collider, filter)); });
    BindInternalCall(SCENE "::OverlapColliderList_Internal_Injected",
                     [](OneCollider collider, Filter filter, ColliderList results)
                     { return results.Fill(OverlapCollider(*collider, filter)); });
}

// --- Contacts and distances ---

template <class Array, class List, auto kFind, class... A>
void BindContacts(const char* array, const char* list, void (*)(A...))
{
    // Each of `A` is a Required wrapper that `*` opens to the object itself. The filter comes
    // after them in both forms, so `A` may hold one collider, two, or a body.
    BindInternalCall(array, [](A... arguments, Filter filter, Array results)
                     { return results.GetCapacity() > 0 ? results.Fill(kFind(*arguments..., filter)) : 0; });
    BindInternalCall(list, [](A... arguments, Filter filter, List results)
                     { return results.Fill(kFind(*arguments..., filter)); });
}

// GetContacts and GetTouchingColliders are overloaded, and an `auto` template argument can't be
// deduced from an overload set. Casting to this type or the next one picks the overload.
template <class T>
using Find = T (*)(const Collider2D&, const ContactFilter2D&);
template <class T>
using FindOfBody = T (*)(const Rigidbody2D&, const ContactFilter2D&);

void BindContactQueries()
{
    using Two = void (*)(FirstCollider, SecondCollider);
    using One = void (*)(OneCollider);
    using Body = void (*)(Required<Rigidbody2D, "rigidbody">);
    using Found = dynamic_array<Collider2D*>;
    constexpr auto kOfTwo =
        static_cast<ContactPoints2D (*)(const Collider2D&, const Collider2D&, const ContactFilter2D&)>(&GetContacts);
    // `Two()` is a null function pointer. It is passed for its type, from which BindContacts
    // deduces `A`.
    BindContacts<PointArray, PointList, kOfTwo>(PHYSICS "::GetColliderColliderContactsArray_Injected",
                                                PHYSICS "::GetColliderColliderContactsList_Injected", Two());
    BindContacts<PointArray, PointList, static_cast<Find<ContactPoints2D>>(&GetContacts)>(
        PHYSICS "::GetColliderContactsArray_Injected", PHYSICS "::GetColliderContactsList_Injected", One());
    BindContacts<PointArray, PointList, static_cast<FindOfBody<ContactPoints2D>>(&GetContacts)>(
        PHYSICS "::GetRigidbodyContactsArray_Injected", PHYSICS "::GetRigidbodyContactsList_Injected", Body());
    BindContacts<ColliderArray, ColliderList, static_cast<Find<Found>>(&GetTouchingColliders)>(
        PHYSICS "::GetColliderContactsCollidersOnlyArray_Injected",
        PHYSICS "::GetColliderContactsCollidersOnlyList_Injected", One());
    BindContacts<ColliderArray, ColliderList, static_cast<FindOfBody<Found>>(&GetTouchingColliders)>(
        PHYSICS "::GetRigidbodyContactsCollidersOnlyArray_Injected",
        PHYSICS "::GetRigidbodyContactsCollidersOnlyList_Injected", Body());

    BindInternalCall(PHYSICS "::IsTouching", [](FirstCollider a, SecondCollider b) { return IsTouching(*a, *b); });
    BindInternalCall(PHYSICS "::IsTouching_TwoCollidersWithFilter_Injected",
                     [](FirstCollider a, SecondCollider b, Filter filter) { return IsTouching(*a, *b, filter); });
    BindInternalCall(PHYSICS "::IsTouching_SingleColliderWithFilter_Injected",
                     [](OneCollider collider, Filter filter) { return IsTouching(*collider, filter); });
    BindInternalCall(PHYSICS "::IsTouchingLayers", [](OneCollider collider, int32_t layers)
                     { return IsTouchingLayers(*collider, uint32_t(layers)); });
    BindInternalCall(PHYSICS "::Distance_Internal_Injected",
                     [](Required<Collider2D, "colliderA"> a, Required<Collider2D, "colliderB"> b)
                     { return MeasureDistance(*a, *b); });
    BindInternalCall(PHYSICS "::ClosestPoint_Collider_Injected",
                     [](Vector point, OneCollider collider) { return FindClosestPoint(point, *collider); });
    BindInternalCall(PHYSICS "::ClosestPoint_Rigidbody_Injected",
                     [](Vector point, Required<Rigidbody2D, "rigidbody"> body)
                     { return FindClosestPoint(point, *body); });
}

void BindFilter()
{
    // Taken without const, unlike the filters below, so that CheckConsistency can change it in
    // place.
    BindInternalCall(FILTER "::CheckConsistency_Injected", [](ContactFilter2D& filter) { filter.CheckConsistency(); });
    BindInternalCall(FILTER "::IsFilteringNormalAngle_Injected",
                     [](Filter filter, Vector normal) { return filter.RejectsNormal(normal); });
    BindInternalCall(FILTER "::IsFilteringNormalAngleUsingAngle_Injected",
                     [](Filter filter, float angle) { return filter.RejectsNormalAngle(angle); });
}

// --- What one collider asks ---

Hits CastCollider(const Collider2D& self, Vector direction, float distance, Filter filter, bool ignoreSiblings,
                  size_t capacity)
{
    // The body is named only when siblings are to be ignored. Null leaves just the collider itself
    // out, so the cast can hit others on the same body.
    return AskAround(self, filter)
        .Ignore(&self, ignoreSiblings ? self.GetShapeBody() : nullptr)
        .ColliderCast(self, direction, distance, capacity);
}

Hits RaycastFrom(const Collider2D& self, Vector direction, float distance, Filter filter, size_t capacity)
{
    // The ray starts at the collider's offset, carried from local to world space, so it follows
    // the object's rotation and scale. The z that comes out is dropped, as the query is flat.
    const Vector2f& offset = self.GetOffset();
    const Vector3f origin = self.GetTransform().TransformPoint(Vector3f(offset.x, offset.y, 0));
    return AskAround(self, filter)
        .Ignore(&self)
        .StartInColliders()
        .Raycast(Vector2f(origin.x, origin.y), direction, distance, capacity);
}

void BindColliderQueries()
{
    using C = Collider2D;
    BindInternalCall(COLLIDER "::IsTouching", [](C& self, OneCollider other) { return IsTouching(self, *other); });
    BindInternalCall(COLLIDER "::IsTouching_OtherColliderWithFilter_Injected",
                     [](C& self, OneCollider other, Filter filter) { return IsTouching(self, *other, filter); });
    BindInternalCall(COLLIDER "::IsTouching_AnyColliderWithFilter_Injected",
                     [](C& self, Filter filter) { return IsTouching(self, filter); });
    BindInternalCall(COLLIDER "::IsTouchingLayers",
                     [](C& self, int32_t layers) { return IsTouchingLayers(self, uint32_t(layers)); });
    BindInternalCall(
        COLLIDER "::CastArray_Internal_Injected",
        [](C& self, Vector direction, float distance, Filter filter, bool ignoreSiblings, HitArray results) {
            return results.Fill(CastCollider(self, direction, distance, filter, ignoreSiblings, results.GetCapacity()));
        });
    BindInternalCall(COLLIDER "::CastList_Internal_Injected",
                     [](C& self, Vector direction, float distance, Filter filter, bool ignoreSiblings, HitList results)
                     { return results.Fill(CastCollider(self, direction, distance, filter, ignoreSiblings, kAll)); });
    BindInternalCall(COLLIDER "::RaycastArray_Internal_Injected",
                     [](C& self, Vector direction, float distance, Filter filter, HitArray results)
                     { return results.Fill(RaycastFrom(self, direction, distance, filter, results.GetCapacity())); });
    BindInternalCall(COLLIDER "::RaycastList_Internal_Injected",
                     [](C& self, Vector direction, float distance, Filter filter, HitList results)
                     { return results.Fill(RaycastFrom(self, direction, distance, filter, kAll)); });
}

// --- What a body asks for all its colliders ---

Colliders FindColliders(const Rigidbody2D& body)
{
    // Changed composites are merged before the colliders are listed, or a query could see the
    // state from before the change. The queries of a body below all get their colliders here for
    // that reason.
    CompositeCollider2D::MergeChanged();
    return body.GetAttachedColliders();
}

template <class Question>
bool AnyCollider(const Rigidbody2D& body, const Question& question)
{
    // Kept in a local because both iterators have to come from the same list, and FindColliders
    // returns a new one each time. The search ends at the first yes, and a body without colliders
    // gives false.
    const auto colliders = FindColliders(body);
    return std::any_of(colliders.begin(), colliders.end(), [&](const Collider2D* each) { return question(*each); });
}

ColliderDistance2D MeasureBody(const Rigidbody2D& self, const Collider2D& other)
{
    const Colliders colliders = FindColliders(self);
    ColliderDistance2D nearest;
    // There is nothing to measure against a collider without shapes, so the default result goes
    // back, without the maximum that is set below.
    if (other.GetShapes().empty())
        return nearest;
    // Stays as the distance of the result if no collider gives a valid one. The comparison below
    // is strict, so the first of equals wins: of 0.5, 0.2 and 0.2 the second is kept.
    nearest.distance = std::numeric_limits<float>::max();
    for (const Collider2D* collider : colliders)
        if (const ColliderDistance2D distance = MeasureDistance(*collider, other);
            distance.isValid && distance.distance < nearest.distance)
            nearest = distance;
    return nearest;
}

Colliders OverlapBody(const Rigidbody2D& self, Filter filter)
{
    // A collider that overlaps two parts of the body is found twice, so it is looked up here
    // before it is added. The order is that of the first find.
    Colliders found(kMemTempAlloc);
    // The whole body is ignored, not just the asking collider, so its own parts don't report each
    // other.
    for (const Collider2D* collider : FindColliders(self))
        for (Collider2D* other : AskAround(self, filter).Ignore(collider, self.GetBody()).OverlapCollider(*collider))
            if (!contains(found, other))
                found.push_back(other);
    return found;
}

/// Makes a filter for everything that the collider would bump into.
ContactFilter2D MakeCollisionFilter(const Collider2D& collider)
{
    const int32_t layer = collider.GetGameObject().GetLayer();
    // While there are no settings the mask has all bits set, so no layer is left out.
    return MakeLayerFilter2D(GetPhysics2DSettings() ? GetPhysics2DSettings()->GetLayerCollisionMask(layer)
                                                    : UINT32_MAX);
}

/// Casts all colliders of a body. Without a filter, each of them hits what it would bump into.
Hits CastBody(const Rigidbody2D& self, Vector direction, float distance, const ContactFilter2D* filter, size_t capacity)
{
    Hits hits(kMemTempAlloc);
    for (const Collider2D* collider : FindColliders(self))
    {
        // `true` leaves out the body's other colliders. The capacity limits each cast and not the
        // sum: two colliders with a capacity of 3 can bring 6 hits. Nothing is merged, so a target
        // that two colliders reach is listed twice.
        const Hits own = CastCollider(*collider, direction, distance, filter ? *filter : MakeCollisionFilter(*collider),
                                      true, capacity);
        hits.insert(hits.end(), own.begin(), own.end());
    }
    // The hits lie in runs, one for each collider, and sorting by fraction brings the nearest of
    // the whole body to the front. Being stable, the sort keeps the order of the colliders for
    // equal fractions.
    std::stable_sort(hits.begin(), hits.end(),
                     [](const RaycastHit2D& a, const RaycastHit2D& b) { return a.fraction < b.fraction; });
    return hits;
}

int32_t GetShapesOfBody(Rigidbody2D& self, ShapeGroupArgument2D& group, int32_t)
{
    PhysicsShapeGroup2D shapes(kMemTempAlloc);
    for (const Collider2D* collider : FindColliders(self))
        for (const PhysicsFixture2D* shape : collider->GetShapes())
            shapes.Append(*shape->shape);
    // The shapes are relative to the body, so its transform goes with them. With no shapes the
    // group isn't filled and the count is 0.
    return shapes.m_Shapes.empty() ? 0 : group.Fill(shapes, self.GetBody()->transform);
}

void BindRigidbodyQueries()
{
    using R = Rigidbody2D;
    // Counted from the same list that the GetAttachedColliders calls below fill in, so a script
    // can size its array by it.
    BindProperty<[](R& self) { return int32_t(FindColliders(self).size()); }>(RIGIDBODY, "attachedColliderCount");
    // The inner lambda captures by reference, which holds because AnyCollider has finished calling
    // it before it returns.
    BindInternalCall(RIGIDBODY "::IsTouching", [](R& self, OneCollider other)
                     { return AnyCollider(self, [&](const Collider2D& own) { return IsTouching(own, *other); }); });
    BindInternalCall(
        RIGIDBODY "::IsTouching_OtherColliderWithFilter_Internal_Injected",
        [](R& self, OneCollider other, Filter filter)
        { return AnyCollider(self, [&](const Collider2D& own) { return IsTouching(own, *other, filter); }); });
    BindInternalCall(RIGIDBODY "::IsTouching_AnyColliderWithFilter_Internal_Injected", [](R& self, Filter filter)
                     { return AnyCollider(self, [&](const Collider2D& own) { return IsTouching(own, filter); }); });
    BindInternalCall(
        RIGIDBODY "::IsTouchingLayers", [](R& self, int32_t layers)
        { return AnyCollider(self, [&](const Collider2D& own) { return IsTouchingLayers(own, uint32_t(layers)); }); });
    BindInternalCall(RIGIDBODY "::OverlapPoint_Injected", [](R& self, Vector point)
                     { return AnyCollider(self, [&](const Collider2D& own) { return own.OverlapPoint(point); }); });
    BindInternalCall(RIGIDBODY "::Distance_Internal_Injected",
                     [](R& self, OneCollider other) { return MeasureBody(self, *other); });
    BindInternalCall(RIGIDBODY "::OverlapColliderArray_Internal_Injected",
                     [](R& self, Filter filter, ColliderArray results)
                     { return results.Fill(OverlapBody(self, filter)); });
    BindInternalCall(RIGIDBODY "::OverlapColliderList_Internal_Injected",
                     [](R& self, Filter filter, ColliderList results)
                     { return results.Fill(OverlapBody(self, filter)); });
    BindInternalCall(RIGIDBODY "::GetAttachedCollidersArray_Internal",
                     [](R& self, ColliderArray results) { return results.Fill(FindColliders(self)); });
    BindInternalCall(RIGIDBODY "::GetAttachedCollidersList_Internal",
                     [](R& self, ColliderList results) { return results.Fill(FindColliders(self)); });
    // `results` stands before `distance` here and last in the filtered forms. Null makes CastBody
    // build a filter for each collider from its layer.
    BindInternalCall(RIGIDBODY "::CastArray_Internal_Injected",
                     [](R& self, Vector direction, HitArray results, float distance)
                     { return results.Fill(CastBody(self, direction, distance, nullptr, results.GetCapacity())); });
    BindInternalCall(RIGIDBODY "::CastList_Internal_Injected",
                     [](R& self, Vector direction, HitList results, float distance)
                     { return results.Fill(CastBody(self, direction, distance, nullptr, kAll)); });
    // With a filter given, that filter decides what is hit and the layer collision settings aren't
    // asked.
    BindInternalCall(RIGIDBODY "::CastFilteredArray_Internal_Injected",
                     [](R& self, Vector direction, float distance, Filter filter, HitArray results)
                     { return results.Fill(CastBody(self, direction, distance, &filter, results.GetCapacity())); });
    BindInternalCall(RIGIDBODY "::CastFilteredList_Internal_Injected",
                     [](R& self, Vector direction, float distance, Filter filter, HitList results)
                     { return results.Fill(CastBody(self, direction, distance, &filter, kAll)); });
    BindInternalCall<&GetShapesOfBody>(RIGIDBODY "::GetShapes_Internal");
}
} // namespace

// The order of the binders is free, as none of them uses what another has bound.
void BindQuery2DCalls()
{
    BindCasts();
    BindOverlaps();
    BindContactQueries();
    BindFilter();
    BindColliderQueries();
    BindRigidbodyQueries();
}
