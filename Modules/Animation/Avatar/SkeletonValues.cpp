/*
 * Copies transforms between skeleton poses and value arrays, node by node, through a map that is
 * indexed like the pose and holds -1 for a part without a value. Such a part is skipped on writing
 * and taken from the avatar's stored pose on reading. Moving the root away from under the motion
 * bone uses the same two helpers.
 */
#include "Modules/Animation/Avatar/SkeletonValues.h"

static void SetTransform(const ValueTQS& tqs, const xform& x, ValueArray& values)
{
    if (tqs.position != -1)
        values.m_PositionValues[tqs.position] = x.t;
    if (tqs.quaternion != -1)
        values.m_QuaternionValues[tqs.quaternion] = x.q;
    if (tqs.scale != -1)
        values.m_ScaleValues[tqs.scale] = x.s;
}

static xform GetTransform(const ValueTQS& tqs, const ValueArray& values, const xform& defaultX)
{
    return {tqs.position == -1 ? defaultX.t : values.m_PositionValues[tqs.position],
            tqs.quaternion == -1 ? defaultX.q : values.m_QuaternionValues[tqs.quaternion],
            tqs.scale == -1 ? defaultX.s : values.m_ScaleValues[tqs.scale]};
}

void SkeletonPoseToValues(const SkeletonPose& pose, std::span<const ValueTQS> map, ValueArray& values)
{
    for (size_t i = 0; i < map.size(); ++i)
        SetTransform(map[i], pose[i], values);
}

void ValuesToSkeletonPose(const AvatarConstant& avatar, std::span<const ValueTQS> map, const ValueArray& values,
                          SkeletonPose& pose)
{
    for (size_t i = 0; i < map.size(); ++i)
        if (!avatar.IsHuman() || avatar.m_HumanSkeletonReverseIndexArray[i] == -1)
            pose[i] = GetTransform(map[i], values, (*avatar.m_AvatarSkeletonPose)[i]);
}

void ReparentRootMotionBone(const AvatarConstant& avatar, std::span<const ValueTQS> map, const xform& root,
                            ValueArray& values)
{
    const int32_t bone = avatar.m_RootMotionBoneIndex;
    if (bone <= 0)
        return;
    const Skeleton& skeleton = *avatar.m_AvatarSkeleton;
    const SkeletonPose &pose = *avatar.m_AvatarSkeletonPose, &defaults = *avatar.m_DefaultPose;
    xform x = GetTransform(map[bone], values, pose[bone]); // both as seen from the root
    xform parent;
    // Each value must be read into x before its default overwrites it; node 0 is left alone.
    // Without rotations: body (0, 5, 0) with default (0, 1, 0), hips (2, 0, 0) and root (1, 0, 0)
    // give x (2, 5, 0) and root * parent (1, 1, 0), so the hips become (1, 4, 0).
    for (int32_t node = skeleton.GetParent(bone); node > 0; node = skeleton.GetParent(node))
    {
        x = GetTransform(map[node], values, pose[node]) * x;
        parent = defaults[node] * parent;
        SetTransform(map[node], defaults[node], values);
    }
    SetTransform(map[bone], RelativeTo(root * parent, x), values);
}
