#pragma once

// PhysX wants to be told that this is no debug build, whatever the rest of the engine is.
#pragma push_macro("NDEBUG")
#undef NDEBUG
#define NDEBUG
#include <PxPhysicsAPI.h>
#pragma pop_macro("NDEBUG")

#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"

using namespace physx; // every name in it begins with Px

// These convert values between the engine and PhysX.

inline PxVec3 ToPx(const Vector3f& v)
{
    return PxVec3(v.x, v.y, v.z);
}
inline PxQuat ToPx(const Quaternionf& q)
{
    return PxQuat(q.x, q.y, q.z, q.w);
}
inline PxTransform ToPx(const Vector3f& position, const Quaternionf& rotation)
{
    return PxTransform(ToPx(position), ToPx(rotation));
}
inline PxBounds3 ToPx(const AABB& box)
{
    return PxBounds3(ToPx(box.GetMin()), ToPx(box.GetMax()));
}

inline Vector3f FromPx(const PxVec3& v)
{
    return Vector3f(v.x, v.y, v.z);
}
inline Quaternionf FromPx(const PxQuat& q)
{
    return Quaternionf(q.x, q.y, q.z, q.w);
}
inline AABB FromPx(const PxBounds3& bounds)
{
    return AABB(FromPx((bounds.minimum + bounds.maximum) * 0.5F), FromPx((bounds.maximum - bounds.minimum) * 0.5F));
}
