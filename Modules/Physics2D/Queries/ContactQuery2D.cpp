#include "Modules/Physics2D/Queries/ContactQuery2D.h"

#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Queries/ContactFilter2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"

#include <algorithm>

namespace
{
/// Calls `function(pair, side)` for all pairs of the collider or body, which is at this side.
template <class Asked, class Function>
void ForEachPair(const Asked& asked, const Function& function)
{
    CompositeCollider2D::MergeChanged();
    if (PhysicsSceneWorld* scene = asked.GetPhysicsScene())
        for (const CollisionPair2D* pair : scene->GetContacts().GetPairsOf(asked))
            function(*pair, pair->GetSide(&asked));
}

bool IsAccepted(const ContactEntry2D& entry, int side, const ContactFilter2D& filter)
{
    return !filter.RejectsNormal(side == 0 ? entry.normal : -entry.normal);
}

/// A trigger has no normals, and needs none.
bool HasAcceptedContact(const CollisionPair2D& pair, int side, const ContactFilter2D& filter)
{
    if (pair.isTrigger)
        return filter.includeTriggers;
    return !filter.filterNormalAngle ||
           std::any_of(pair.entries.begin(), pair.entries.end(),
                       [&](const ContactEntry2D& entry) { return IsAccepted(entry, side, filter); });
}

const CollisionPair2D* FindTouchingPair(const Collider2D& a, const Collider2D& b)
{
    CompositeCollider2D::MergeChanged();
    PhysicsSceneWorld* scene = a.GetPhysicsScene();
    if (&a == &b || !scene || b.GetPhysicsScene() != scene)
        return nullptr;
    const CollisionPair2D* pair = scene->GetContacts().FindPair(a, b);
    return pair && pair->IsTouching() ? pair : nullptr;
}

ContactFilter2D MakeConsistent(ContactFilter2D filter)
{
    filter.CheckConsistency();
    return filter;
}

void AppendContacts(const CollisionPair2D& pair, int side, const ContactFilter2D& filter, ContactPoints2D& points)
{
    if (pair.isTrigger || filter.Rejects(*pair.colliders[1 - side]))
        return;
    for (const ContactEntry2D& entry : pair.entries)
        if (IsAccepted(entry, side, filter))
            AppendContactPoints(pair, entry, side, points);
}

template <class Asked>
ContactPoints2D FindContacts(const Asked& asked, const ContactFilter2D& callersFilter)
{
    const ContactFilter2D filter = MakeConsistent(callersFilter);
    ContactPoints2D points(kMemTempAlloc);
    ForEachPair(asked,
                [&](const CollisionPair2D& pair, int side)
                {
                    if (pair.contactCount > 0)
                        AppendContacts(pair, side, filter, points);
                });
    return points;
}

template <class Asked>
dynamic_array<Collider2D*> FindTouchingColliders(const Asked& asked, const ContactFilter2D& callersFilter)
{
    const ContactFilter2D filter = MakeConsistent(callersFilter);
    dynamic_array<Collider2D*> colliders(kMemTempAlloc);
    ForEachPair(asked,
                [&](const CollisionPair2D& pair, int side)
                {
                    Collider2D* other = pair.colliders[1 - side];
                    if (!filter.Rejects(*other) && (pair.isTrigger || !pair.entries.empty()) &&
                        HasAcceptedContact(pair, side, filter) && !contains(colliders, other))
                        colliders.push_back(other);
                });
    return colliders;
}
} // namespace

bool IsTouching(const Collider2D& a, const Collider2D& b)
{
    return FindTouchingPair(a, b);
}

bool IsTouching(const Collider2D& a, const Collider2D& b, const ContactFilter2D& filter)
{
    const ContactFilter2D consistent = MakeConsistent(filter);
    const CollisionPair2D* pair = FindTouchingPair(a, b);
    return pair && !consistent.Rejects(b) && HasAcceptedContact(*pair, pair->GetSide(&a), consistent);
}

bool IsTouching(const Collider2D& collider, const ContactFilter2D& filter)
{
    const ContactFilter2D consistent = MakeConsistent(filter);
    bool isTouching = false;
    ForEachPair(collider,
                [&](const CollisionPair2D& pair, int side)
                {
                    isTouching |= pair.IsTouching() && !consistent.Rejects(*pair.colliders[1 - side]) &&
                                  HasAcceptedContact(pair, side, consistent);
                });
    return isTouching;
}

bool IsTouchingLayers(const Collider2D& collider, uint32_t layers)
{
    bool isTouching = false;
    ForEachPair(
        collider, [&](const CollisionPair2D& pair, int side)
        { isTouching |= pair.IsTouching() && layers >> pair.colliders[1 - side]->GetGameObject().GetLayer() & 1; });
    return isTouching;
}

ContactPoints2D GetContacts(const Collider2D& a, const Collider2D& b, const ContactFilter2D& filter)
{
    ContactPoints2D points(kMemTempAlloc);
    if (const CollisionPair2D* pair = FindTouchingPair(a, b))
        AppendContacts(*pair, pair->GetSide(&a), MakeConsistent(filter), points);
    return points;
}

ContactPoints2D GetContacts(const Collider2D& collider, const ContactFilter2D& filter)
{
    return FindContacts(collider, filter);
}

ContactPoints2D GetContacts(const Rigidbody2D& body, const ContactFilter2D& filter)
{
    return FindContacts(body, filter);
}

dynamic_array<Collider2D*> GetTouchingColliders(const Collider2D& collider, const ContactFilter2D& filter)
{
    return FindTouchingColliders(collider, filter);
}

dynamic_array<Collider2D*> GetTouchingColliders(const Rigidbody2D& body, const ContactFilter2D& filter)
{
    return FindTouchingColliders(body, filter);
}
