#pragma once

#include "Modules/Animation/Data/Skeleton.h"

struct BoneAxesDefault;

// The rotation of a joint as three angles about its own axes (see Axes): the DoF value of a skeleton node. Where there
// are limits, -1 and 1 are the ends of what the joint can do. Nodes without a joint have the tangents of their half
// angles.

/// The fourth lane means nothing.
Float4 SkeletonNodeGetDoF(const Skeleton& skeleton, const SkeletonPose& local, int32_t node);
void SkeletonNodeSetDoF(const Skeleton& skeleton, SkeletonPose& local, Float4 dof, int32_t node);

/// Turns the rotation by the shortest way, so that the bone points where it does with the reference rotation. The twist
/// stays. Both rotations are global.
void AlignBoneAxis(Float4 reference, Float4& rotation, Float4 postRotation);
/// Aligns the bone of a node. Nothing happens without a joint.
void SkeletonNodeAlignBoneAxis(const Skeleton& skeleton, Float4 reference, Float4& rotation, int32_t node);
void SkeletonPoseAlignBoneAxis(const Skeleton& skeleton, const SkeletonPose& reference, SkeletonPose& pose,
                               int32_t node);

/// Lays a bone's joint into the skeleton, whose pose is global. The bone leads to `child`, or nowhere in particular
/// (-1); its length counts so many times.
void SetupAxes(const Skeleton& skeleton, const SkeletonPose& global, const BoneAxesDefault& description, int32_t node,
               int32_t child, bool isLeft, float lengthFactor);

// The steps of the conversion, for solvers that bend a joint in its own space.

/// Converts the rotation of a bone to that of its joint, and back from one of any length.
inline Float4 ToJointSpace(const Axes& axes, Float4 rotation)
{
    return QuatMul(QuatMul(QuatConjugate(axes.m_PreQ), rotation), axes.m_PostQ);
}
inline Float4 FromJointSpace(const Axes& axes, Float4 joint)
{
    return QuatNormalizeFast(QuatMul(QuatMul(axes.m_PreQ, joint), QuatConjugate(axes.m_PostQ)));
}

/// The rotation in the joint's space, for a DoF value. It has any length, as has what JoinTwist gives.
Float4 JointFromDoF(const Axes& axes, Float4 dof);

/// The tangents of the half angles. Half turns have very large ones.
inline Float4 GetHalfTangents(Float4 q)
{
    const float w = q[3];
    return q / (__builtin_fabsf(w) < 1e-6F ? 1e-6F : w);
}

// For kAxesTwistFirst, these separate the twist x from the swing y and z, and join them again.

inline Float4 SeparateTwist(Float4 tangents)
{
    const float x = tangents[0], y = tangents[1], z = tangents[2];
    const float scale = 1 / (1 + x * x);
    return Float4{x, (y - z * x) * scale, (z + y * x) * scale, 0};
}
inline Float4 JoinTwist(Float4 separate)
{
    const float x = separate[0], y = separate[1], z = separate[2];
    return Float4{x, y + x * z, z - x * y, 1};
}
