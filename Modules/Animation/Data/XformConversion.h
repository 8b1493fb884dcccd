#pragma once

#include "Modules/Animation/Data/Xform.h"
#include "Runtime/Transform/TransformAccess.h"
#include "Runtime/Transform/TransformHierarchy.h"

// These convert between lanes and the types of the rest of the engine.

inline Float4 ToLanes(const Vector3f& v)
{
    return LoadFloat3(&v.x);
}
inline Float4 ToLanes(const Quaternionf& q)
{
    return LoadFloat4(&q.x);
}
inline Vector3f ToVector(Float4 v)
{
    return Vector3f(v[0], v[1], v[2]);
}
inline Quaternionf ToQuaternion(Float4 q)
{
    return Quaternionf(q[0], q[1], q[2], q[3]);
}

/// Converts values to those of scripts: vectors as they are, quaternions of length 1.
template <class T>
T ToScriptValue(Float4 value)
{
    if constexpr (std::is_same_v<T, Quaternionf>)
        return ToQuaternion(QuatNormalizeSafe(value));
    else
        return ToVector(value);
}

/// The transform as its parent sees it.
inline xform GetLocalXform(const TransformAccess& transform)
{
    const LocalTransform& local = transform.hierarchy->localTransforms[transform.index];
    constexpr Float4 kVector = {1, 1, 1, 0};
    return {local.position * kVector, local.rotation, local.scale * kVector};
}
/// The transform in the world. Where a parent's uneven scale shears, the scale is only near.
inline xform GetWorldXform(const TransformAccess& transform)
{
    Vector3f position;
    Quaternionf rotation;
    transform.GetPositionAndRotation(position, rotation);
    const Matrix3x3f scale = transform.GetWorldScale();
    return {ToLanes(position), ToLanes(rotation), Float4{scale.Get(0, 0), scale.Get(1, 1), scale.Get(2, 2), 0}};
}
/// Leads from the local space into the world.
inline xform GetParentWorldXform(const TransformAccess& transform)
{
    const uint32_t parent = transform.hierarchy->parentIndices[transform.index];
    return parent == TransformHierarchy::kNoIndex ? xform() : GetWorldXform({transform.hierarchy, parent});
}
