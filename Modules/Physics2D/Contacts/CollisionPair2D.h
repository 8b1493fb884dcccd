#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector2f.h"

class Collider2D;
class Rigidbody2D;
struct PhysicsContact2D;

/// One contact of two colliders, as scripts may ask about it: where it is and how hard it pushes.
struct ContactEntry2D
{
    /// The contact as the other collider sees it.
    ContactEntry2D GetMirrored() const;

    PhysicsContact2D* contact; ///< null once it has ended
    bool isEnabled;
    bool isSwapped;       ///< the contact's fixture A belongs to the pair's second collider
    uint32_t impulseStep; ///< the step of the scene whose impulses are added up
    int32_t pointCount;
    Vector2f normal; ///< from the second collider towards the first
    Vector2f points[2];
    Vector2f relativeVelocities[2]; ///< of the second body, seen from the first
    float separations[2];
    float normalImpulses[2];
    float tangentImpulses[2];
};

/// Two colliders that touch, or did since scripts were last told. The one with the lower instance ID comes first.
class CollisionPair2D
{
public:
    /// The messages that scripts will hear.
    enum State : uint32_t
    {
        kEntered = 1,
        kExited = 2,
        kEnteredAndExited = 3,
        kStaying = 4
    };

    bool IsTouching() const { return isEnabled && (state == kEntered || state == kStaying); }
    // These look at the pair from one of its sides.
    int GetSide(const Collider2D* collider) const { return colliders[0] == collider ? 0 : 1; }
    int GetSide(const Rigidbody2D* body) const { return rigidbodies[0] == body ? 0 : 1; }

    dynamic_array<ContactEntry2D> entries{kMemPhysics2D}; ///< there are none between triggers
    State state = kEntered;
    int32_t contactCount = 0; ///< contacts that have begun and not ended
    Collider2D* colliders[2] = {};
    Rigidbody2D* rigidbodies[2] = {}; ///< null for the ground
    bool isEnabled = true;            ///< the state of the last contact that was looked at
    bool isTrigger = false;
    bool isToBeRecreated = false; ///< the contacts end and begin again, and scripts should not hear
    uint32_t recreationStep = 0;  ///< the step of the scene after which that was asked for

    int receiver = 0;  ///< during a message, the side that hears it
    int32_t index = 0; ///< in the tracker's list

    /// The pair's neighbours in the list of what touches one of its colliders or bodies.
    struct Neighbors
    {
        CollisionPair2D* previous = nullptr;
        CollisionPair2D* next = nullptr;
    };
    Neighbors colliderNeighbors[2];
    Neighbors bodyNeighbors[2];
};
