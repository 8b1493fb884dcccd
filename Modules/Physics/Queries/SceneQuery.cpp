#include "Modules/Physics/Queries/SceneQuery.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

QueryShape QueryShape::Sphere(const Vector3f& center, float radius)
{
    return {PxSphereGeometry(radius), PxTransform(ToPx(center))};
}

QueryShape QueryShape::Capsule(const Vector3f& point0, const Vector3f& point1, float radius)
{
    const Vector3f axis = point1 - point0;
    const float length = Magnitude(axis);
    const float across = axis.y * axis.y + axis.z * axis.z;
    const float w = axis.x < 0 ? across / (length - axis.x) : length + axis.x; // is length + x, also next to -x
    PxQuat rotation = across == 0 && w == 0 ? PxQuat(0, 0, 1, 0) : PxQuat(0, -axis.z, axis.y, w); // turns x to the axis
    rotation.normalize();
    return {PxCapsuleGeometry(radius, length * 0.5F), PxTransform(ToPx((point0 + point1) * 0.5F), rotation)};
}

QueryShape QueryShape::Box(const Vector3f& center, const Vector3f& halfExtents, const Quaternionf& orientation)
{
    return {PxBoxGeometry(ToPx(halfExtents)), ToPx(center, NormalizeSafe(orientation))};
}

namespace
{
/// Returns null when there is none. Moved transforms are where the physics has them.
const PxScene* FindScene(uint32_t handle)
{
    SyncTransformsIfAutomatic();
    const PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle);
    return scene ? scene->GetPxScene() : nullptr;
}

float LimitDistance(float distance)
{
    return std::min(distance, PX_MAX_F32); // infinity is none to PhysX
}

PxHitFlags GetHitFlags()
{
    PxHitFlags flags = kDescribeHit;
    if (GetPhysicsManager().GetSettings().queriesHitBackfaces)
        flags |= PxHitFlag::eMESH_BOTH_SIDES;
    return flags;
}

/// Takes as many as there is room for.
template <class T>
struct SpanFiller
{
    bool Add(const T& value)
    {
        if (size_t(count) == results.size())
            return false;
        results[count++] = value;
        return true;
    }

    std::span<T> results;
    int32_t count = 0;
};

template <class Add>
void VisitRaycastHits(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask, Add add)
{
    const PxScene* pxScene = FindScene(scene);
    if (!pxScene)
        return;
    const auto visit = [&](const PxRaycastHit& hit) { return add(ConvertHit(hit)); };
    HitVisitor<PxRaycastHit, decltype(visit)> visitor(visit);
    QueryFilter filter(mask, PxQueryHitType::eTOUCH);
    pxScene->raycast(ToPx(ray.origin), ToPx(ray.direction), LimitDistance(distance), visitor, GetHitFlags(),
                     PxQueryFilterData(kQueryWithPostFilter), &filter);
}

template <class Add>
void VisitCastHits(uint32_t scene, const QueryShape& shape, const Vector3f& direction, float distance,
                   const QueryMask& mask, Add add)
{
    const PxScene* pxScene = FindScene(scene);
    if (!pxScene)
        return;
    const auto visit = [&](const PxSweepHit& hit) { return add(ConvertHit(hit)); };
    HitVisitor<PxSweepHit, decltype(visit)> visitor(visit);
    QueryFilter filter(mask, PxQueryHitType::eTOUCH);
    pxScene->sweep(shape.geometry.any(), shape.pose, ToPx(direction), LimitDistance(distance), visitor, GetHitFlags(),
                   PxQueryFilterData(kQueryWithoutPostFilter), &filter);
}

QueryShape LimitSphere(QueryShape shape)
{
    if (shape.geometry.getType() == PxGeometryType::eSPHERE)
        shape.geometry.sphere().radius = std::min(shape.geometry.sphere().radius, kLargestOverlapRadius);
    return shape;
}

template <class Add>
void VisitOverlaps(uint32_t scene, const QueryShape& shape, const QueryMask& mask, Add add)
{
    const PxScene* pxScene = FindScene(scene);
    if (!pxScene)
        return;
    const auto visit = [&](const PxOverlapHit& hit)
    {
        Collider* collider = GetCollider(*hit.shape);
        return !collider || add(collider);
    };
    HitVisitor<PxOverlapHit, decltype(visit)> visitor(visit);
    QueryFilter filter(mask, PxQueryHitType::eTOUCH);
    const QueryShape limited = LimitSphere(shape);
    pxScene->overlap(limited.geometry.any(), limited.pose, visitor, PxQueryFilterData(kQueryWithoutPostFilter),
                     &filter);
}
} // namespace

// --- Rays ---

bool SceneQuery::RaycastTest(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask)
{
    const PxScene* pxScene = FindScene(scene);
    PxRaycastBuffer buffer;
    QueryFilter filter(mask, PxQueryHitType::eBLOCK);
    return pxScene &&
           pxScene->raycast(ToPx(ray.origin), ToPx(ray.direction), LimitDistance(distance), buffer, PxHitFlags(0),
                            PxQueryFilterData(kQueryWithPostFilter | PxQueryFlag::eANY_HIT), &filter);
}

bool SceneQuery::Raycast(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask, RaycastHit& hit)
{
    const PxScene* pxScene = FindScene(scene);
    PxRaycastBuffer buffer;
    QueryFilter filter(mask, PxQueryHitType::eBLOCK);
    if (!pxScene || !pxScene->raycast(ToPx(ray.origin), ToPx(ray.direction), LimitDistance(distance), buffer,
                                      GetHitFlags(), PxQueryFilterData(kQueryWithPostFilter), &filter))
        return false;
    hit = ConvertHit(buffer.block);
    return true;
}

dynamic_array<RaycastHit> SceneQuery::RaycastAll(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask)
{
    dynamic_array<RaycastHit> hits(kMemTempAlloc);
    VisitRaycastHits(scene, ray, distance, mask,
                     [&](const RaycastHit& hit)
                     {
                         hits.push_back(hit);
                         return true;
                     });
    return hits;
}

int32_t SceneQuery::RaycastInto(uint32_t scene, const Ray& ray, float distance, const QueryMask& mask,
                                std::span<RaycastHit> hits)
{
    SpanFiller<RaycastHit> filler{hits};
    if (!hits.empty())
        VisitRaycastHits(scene, ray, distance, mask, [&](const RaycastHit& hit) { return filler.Add(hit); });
    return filler.count;
}

// --- Shapes that move ---

bool SceneQuery::Cast(uint32_t scene, const QueryShape& shape, const Vector3f& direction, float distance,
                      const QueryMask& mask, RaycastHit& hit)
{
    const PxScene* pxScene = FindScene(scene);
    PxSweepBuffer buffer;
    QueryFilter filter(mask, PxQueryHitType::eBLOCK);
    if (!pxScene || !pxScene->sweep(shape.geometry.any(), shape.pose, ToPx(direction), LimitDistance(distance), buffer,
                                    GetHitFlags(), PxQueryFilterData(kQueryWithPostFilter), &filter))
        return false;
    hit = ConvertHit(buffer.block);
    return true;
}

dynamic_array<RaycastHit> SceneQuery::CastAll(uint32_t scene, const QueryShape& shape, const Vector3f& direction,
                                              float distance, const QueryMask& mask)
{
    dynamic_array<RaycastHit> hits(kMemTempAlloc);
    VisitCastHits(scene, shape, direction, distance, mask,
                  [&](const RaycastHit& hit)
                  {
                      hits.push_back(hit);
                      return true;
                  });
    return hits;
}

int32_t SceneQuery::CastInto(uint32_t scene, const QueryShape& shape, const Vector3f& direction, float distance,
                             const QueryMask& mask, std::span<RaycastHit> hits)
{
    SpanFiller<RaycastHit> filler{hits};
    if (!hits.empty())
        VisitCastHits(scene, shape, direction, distance, mask, [&](const RaycastHit& hit) { return filler.Add(hit); });
    return filler.count;
}

// --- Shapes that stay where they are ---

bool SceneQuery::Check(uint32_t scene, const QueryShape& shape, const QueryMask& mask)
{
    const PxScene* pxScene = FindScene(scene);
    PxOverlapBuffer buffer;
    QueryFilter filter(mask, PxQueryHitType::eBLOCK);
    const QueryShape limited = LimitSphere(shape);
    return pxScene && pxScene->overlap(limited.geometry.any(), limited.pose, buffer,
                                       PxQueryFilterData(kQueryWithoutPostFilter | PxQueryFlag::eANY_HIT), &filter);
}

dynamic_array<Collider*> SceneQuery::Overlap(uint32_t scene, const QueryShape& shape, const QueryMask& mask)
{
    dynamic_array<Collider*> colliders(kMemTempAlloc);
    VisitOverlaps(scene, shape, mask,
                  [&](Collider* collider)
                  {
                      colliders.push_back(collider);
                      return true;
                  });
    return colliders;
}

int32_t SceneQuery::OverlapInto(uint32_t scene, const QueryShape& shape, const QueryMask& mask,
                                std::span<Collider*> colliders)
{
    SpanFiller<Collider*> filler{colliders};
    VisitOverlaps(scene, shape, mask, [&](Collider* collider) { return filler.Add(collider); });
    return filler.count;
}

// --- Bodies ---

bool SceneQuery::SweepBody(const Rigidbody& body, const Vector3f& direction, float distance, const QueryMask& mask,
                           RaycastHit& hit)
{
    SyncTransformsIfAutomatic();
    PxRigidDynamic& actor = *body.GetActor();
    QueryFilter filter(mask, PxQueryHitType::eBLOCK, &actor);
    PxSweepHit closest;
    uint32_t shapeIndex;
    if (!PxRigidBodyExt::linearSweepSingle(actor, *actor.getScene(), ToPx(direction), LimitDistance(distance),
                                           GetHitFlags(), closest, shapeIndex, PxQueryFilterData(kQueryWithPostFilter),
                                           &filter))
        return false;
    hit = ConvertHit(closest);
    return true;
}

dynamic_array<RaycastHit> SceneQuery::SweepBodyAll(const Rigidbody& body, const Vector3f& direction, float distance,
                                                   const QueryMask& mask)
{
    SyncTransformsIfAutomatic();
    constexpr uint32_t kMaxHits = 128;
    PxRigidDynamic& actor = *body.GetActor();
    QueryFilter filter(mask, PxQueryHitType::eTOUCH, &actor);
    PxSweepHit touches[kMaxHits], block;
    uint32_t shapeIndices[kMaxHits];
    int32_t blockIndex;
    bool hasOverflown;
    const uint32_t count = PxRigidBodyExt::linearSweepMultiple(
        actor, *actor.getScene(), ToPx(direction), LimitDistance(distance), GetHitFlags(), touches, shapeIndices,
        kMaxHits, block, blockIndex, hasOverflown, PxQueryFilterData(kQueryWithPostFilter), &filter);
    dynamic_array<RaycastHit> hits(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
        hits.push_back(ConvertHit(touches[i]));
    return hits;
}

// --- Single colliders ---

/// The pose at which all queries find the shape. Characters are ahead of their actor until the next step.
static PxTransform GetQueriedPose(const PxShape& shape)
{
    const PxRigidActor& actor = *shape.getActor();
    const auto* const body = actor.is<PxRigidDynamic>();
    if (PxTransform target; body &&
                            body->getRigidBodyFlags() & PxRigidBodyFlag::eUSE_KINEMATIC_TARGET_FOR_SCENE_QUERIES &&
                            body->getKinematicTarget(target))
        return target.transform(shape.getLocalPose());
    return PxShapeExt::getGlobalPose(shape, actor);
}

bool SceneQuery::RaycastCollider(const Collider& collider, const Ray& ray, float distance, RaycastHit& hit,
                                 const PxGeometry* geometry)
{
    const PxShape* shape = collider.GetShape();
    if (!shape)
        return false;
    SyncTransformsIfAutomatic();
    PxRaycastHit found;
    const uint32_t count = PxGeometryQuery::raycast(
        ToPx(ray.origin), ToPx(ray.direction), geometry ? *geometry : shape->getGeometry().any(),
        GetQueriedPose(*shape), LimitDistance(distance), GetHitFlags(), 1, &found);
    if (count == 0 || !(found.distance > 0))
        return false;
    found.shape = const_cast<PxShape*>(shape);
    hit = ConvertHit(found);
    return true;
}

static Vector3f FindClosestPoint(const Vector3f& point, const Collider& collider, const PxTransform& pose)
{
    if (!collider.HasInside())
    {
        LogWarning("Physics.ClosestPoint can only be used with a BoxCollider, SphereCollider, CapsuleCollider and a "
                   "convex MeshCollider.");
        return point;
    }
    const PxShape* shape = collider.GetShape();
    PxVec3 closest;
    return shape && PxGeometryQuery::pointDistance(ToPx(point), shape->getGeometry().any(), pose, &closest) > 0
               ? FromPx(closest)
               : point;
}

/// The pose that the collider's shape would have if its transform were there. Parents may have skewed the way to the
/// shape's centre, which no scale tells.
static PxTransform FindPoseAt(const Collider& collider, const Vector3f& position, const Quaternionf& rotation)
{
    const Transform& transform = collider.GetTransform();
    const Vector3f toCenter = transform.TransformVector(collider.GetCenter());
    const Quaternionf turn = rotation * Conjugate(transform.GetRotation());
    const PxTransform pose = collider.CalculateShapePose(position, rotation, Vector3f::kOne);
    return PxTransform(ToPx(position + RotateVectorByQuat(turn, toCenter)), pose.q);
}

Vector3f SceneQuery::ClosestPoint(const Vector3f& point, const Collider& collider, const Vector3f& position,
                                  const Quaternionf& rotation, const Vector3f& scale)
{
    return FindClosestPoint(point, collider, collider.CalculateShapePose(position, rotation, scale));
}

Vector3f SceneQuery::ClosestPoint(const Vector3f& point, const Collider& collider, const Vector3f& position,
                                  const Quaternionf& rotation)
{
    SyncTransformsIfAutomatic();
    return FindClosestPoint(point, collider, FindPoseAt(collider, position, rotation));
}

bool SceneQuery::ComputePenetration(const Collider& collider0, const Vector3f& position0, const Quaternionf& rotation0,
                                    const Collider& collider1, const Vector3f& position1, const Quaternionf& rotation1,
                                    Vector3f& direction, float& distance)
{
    if (!collider0.GetShape() || !collider1.GetShape())
        return false;
    SyncTransformsIfAutomatic();
    PxVec3 away;
    if (!PxGeometryQuery::computePenetration(
            away, distance, collider0.GetShape()->getGeometry().any(), FindPoseAt(collider0, position0, rotation0),
            collider1.GetShape()->getGeometry().any(), FindPoseAt(collider1, position1, rotation1)))
        return false;
    direction = FromPx(away);
    return true;
}
