#pragma once

#include "Modules/Physics2D/Contacts/ContactPoint2D.h"

struct ContactFilter2D;

// What touches what, as of the last step. Main thread only.
//
// The points that colliders touch in come as the one asked about sees them.

bool IsTouching(const Collider2D& a, const Collider2D& b);
/// Whether two colliders touch. Only contacts count that the filter accepts, which looks at `b`.
bool IsTouching(const Collider2D& a, const Collider2D& b, const ContactFilter2D& filter);
bool IsTouching(const Collider2D& collider, const ContactFilter2D& filter);
bool IsTouchingLayers(const Collider2D& collider, uint32_t layers);

using ContactPoints2D = dynamic_array<ContactPoint2D>;
ContactPoints2D GetContacts(const Collider2D& a, const Collider2D& b, const ContactFilter2D& filter);
ContactPoints2D GetContacts(const Collider2D& collider, const ContactFilter2D& filter);
ContactPoints2D GetContacts(const Rigidbody2D& body, const ContactFilter2D& filter);

// These include triggers if the filter does.
dynamic_array<Collider2D*> GetTouchingColliders(const Collider2D& collider, const ContactFilter2D& filter);
dynamic_array<Collider2D*> GetTouchingColliders(const Rigidbody2D& body, const ContactFilter2D& filter);
