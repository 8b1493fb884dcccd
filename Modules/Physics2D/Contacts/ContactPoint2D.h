#pragma once

#include "Modules/Physics2D/Contacts/CollisionPair2D.h"

/// A point where two colliders touch, as scripts have it: the one that they asked about, or whose script hears of it,
/// is the "other" one.
struct ContactPoint2D
{
    Vector2f point;
    Vector2f normal; ///< towards the other one
    Vector2f relativeVelocity;
    float separation; ///< negative when they overlap
    float normalImpulse;
    float tangentImpulse;
    int32_t colliderID; // these are instance IDs; 0 for none
    int32_t otherColliderID;
    int32_t rigidbodyID;
    int32_t otherRigidbodyID;
    int32_t isEnabled;
};
static_assert(sizeof(ContactPoint2D) == 56);

/// The sides of a pair by their instance IDs, for the one at `side`.
struct CollisionIDs2D
{
    CollisionIDs2D(const CollisionPair2D& pair, int side);

    int32_t collider;
    int32_t otherCollider;
    int32_t rigidbody;
    int32_t otherRigidbody;
};

/// Adds the points of one contact of the pair, as the collider at `side` sees them.
void AppendContactPoints(const CollisionPair2D& pair, const ContactEntry2D& entry, int side,
                         dynamic_array<ContactPoint2D>& points);
