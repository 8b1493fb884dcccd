#include "Modules/Physics/Queries/QueryFilter.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/CollisionFilterWords.h"
#include "Modules/Physics/PhysicsManager.h"

QueryFilter::QueryFilter(const QueryMask& mask, PxQueryHitType::Enum hitType, const PxRigidActor* ignoredActor)
    : m_Layers(mask.layers)
    , m_HitsTriggers(mask.triggers == kQueryTriggersUseGlobal ? GetPhysicsManager().GetSettings().queriesHitTriggers
                                                              : mask.triggers == kQueryTriggersCollide)
    , m_HitType(hitType)
    , m_IgnoredActor(ignoredActor)
{
}

PxQueryHitType::Enum QueryFilter::preFilter(const PxFilterData&, const PxShape* shape, const PxRigidActor* actor,
                                            PxHitFlags&)
{
    if (!(m_Layers >> CollisionFilterWords::GetLayer(shape->getQueryFilterData()) & 1) || actor == m_IgnoredActor ||
        (!m_HitsTriggers && shape->getFlags() & PxShapeFlag::eTRIGGER_SHAPE))
        return PxQueryHitType::eNONE;
    if (actor->getConcreteType() == PxConcreteType::eRIGID_DYNAMIC)
        if (const auto* body = static_cast<const Rigidbody*>(static_cast<const Object*>(actor->userData));
            body && !body->GetDetectCollisions())
            return PxQueryHitType::eNONE;
    return m_HitType;
}

PxQueryHitType::Enum QueryFilter::postFilter(const PxFilterData&, const PxQueryHit& hit)
{
    return static_cast<const PxLocationHit&>(hit).distance > 0 ? m_HitType : PxQueryHitType::eNONE;
}

uint32_t TranslateTriangleIndex(const PxShape& shape, uint32_t faceIndex)
{
    PxTriangleMeshGeometry geometry;
    const bool isFound = shape.getTriangleMeshGeometry(geometry) && faceIndex < geometry.triangleMesh->getNbTriangles();
    return isFound ? geometry.triangleMesh->getTrianglesRemap()[faceIndex] : 0xFFFFFFFF;
}

template <class Hit>
static RaycastHit ConvertLocation(const Hit& hit)
{
    const Collider* collider = GetCollider(*hit.shape);
    return {.point = FromPx(hit.position),
            .normal = FromPx(hit.normal),
            .faceIndex = TranslateTriangleIndex(*hit.shape, hit.faceIndex),
            .distance = hit.distance,
            .textureCoord = Vector2f(0, 0),
            .colliderID = Object::PointerToID(collider)};
}

RaycastHit ConvertHit(const PxRaycastHit& hit)
{
    RaycastHit converted = ConvertLocation(hit);
    converted.textureCoord = Vector2f(hit.u, hit.v);
    return converted;
}

RaycastHit ConvertHit(const PxSweepHit& hit)
{
    RaycastHit converted = ConvertLocation(hit);
    if (hit.distance <= 0) // there is no such point
        converted.point = Vector3f::kZero;
    return converted;
}
