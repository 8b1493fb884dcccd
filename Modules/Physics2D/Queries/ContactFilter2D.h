#pragma once

#include "Runtime/Math/Vector2f.h"

#include <cstdint>
#include <limits>

struct PhysicsFixture2D;
class Collider2D;

/// Which colliders, and which contacts, a query finds. Scripts pass it as it is.
///
/// The ranges may be anything at first: a query takes a copy, makes it consistent, and asks that.
struct ContactFilter2D
{
    /// Brings the ranges into their order, and angles near to the range from 0 to 360.
    void CheckConsistency();

    /// Whether a contact is left out for its normal. The angle is in degrees.
    bool RejectsNormal(const Vector2f& normal) const;
    bool RejectsNormalAngle(float angle) const;
    /// Whether the collider's layer or depth keeps it out.
    bool Rejects(const Collider2D& collider) const;
    /// Whether a shape is left out for being a trigger. Queries of scenes find triggers only when the project agrees,
    /// too.
    bool RejectsTrigger(const PhysicsFixture2D& shape) const;

    bool includeTriggers = false;
    bool filterLayerMask = false;
    bool filterDepth = false;
    bool outsideDepth = false; ///< finds what lies outside the range, instead of inside
    bool filterNormalAngle = false;
    bool outsideNormalAngle = false;
    int32_t layerMask = -1;
    float minDepth = -std::numeric_limits<float>::infinity(); ///< along z
    float maxDepth = std::numeric_limits<float>::infinity();
    float minNormalAngle = 0; ///< in degrees, counter-clockwise from the x axis
    float maxNormalAngle = 360;
};
static_assert(sizeof(ContactFilter2D) == 28);

/// Makes a filter for everything in these layers. It includes triggers if the project says so.
ContactFilter2D MakeLayerFilter2D(uint32_t layerMask);

/// The z coordinate of the collider's game object. In 2D, it tells what lies in front of what.
float GetDepth2D(const Collider2D& collider);
