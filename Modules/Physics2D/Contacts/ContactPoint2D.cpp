#include "Modules/Physics2D/Contacts/ContactPoint2D.h"

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Physics2DScriptingClasses.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/Export/ScriptingArrays.h"

template <>
ScriptingClassPtr GetScriptingClassOf<ContactPoint2D>()
{
    return GetPhysics2DScriptingClasses().contactPoint2D;
}

CollisionIDs2D::CollisionIDs2D(const CollisionPair2D& pair, int side)
    : collider(Object::PointerToID(pair.colliders[1 - side]))
    , otherCollider(Object::PointerToID(pair.colliders[side]))
    , rigidbody(Object::PointerToID(pair.rigidbodies[1 - side]))
    , otherRigidbody(Object::PointerToID(pair.rigidbodies[side]))
{
}

void AppendContactPoints(const CollisionPair2D& pair, const ContactEntry2D& entry, int side,
                         dynamic_array<ContactPoint2D>& points)
{
    const ContactEntry2D seen = side == 0 ? entry : entry.GetMirrored();
    const CollisionIDs2D ids(pair, side);
    for (int32_t i = 0; i < seen.pointCount; ++i)
        points.push_back({.point = seen.points[i],
                          .normal = seen.normal,
                          .relativeVelocity = seen.relativeVelocities[i],
                          .separation = seen.separations[i],
                          .normalImpulse = seen.normalImpulses[i],
                          .tangentImpulse = seen.tangentImpulses[i],
                          .colliderID = ids.collider,
                          .otherColliderID = ids.otherCollider,
                          .rigidbodyID = ids.rigidbody,
                          .otherRigidbodyID = ids.otherRigidbody,
                          .isEnabled = seen.isEnabled});
}
