/*
 * Converts the places of bones that can move out of their joints to TDoF values and back.
 * HumanGetTDoF subtracts the offsets that HumanGetReferenceTDoF finds, so both must be called with
 * the same human. HumanSetTDoF needs no offsets, because it adds the values to the reference pose
 * itself.
 */
#include "Modules/Animation/Human/HumanTranslations.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"

namespace
{
/// A bone that can be moved, and the bone in whose frame its translation is given.
struct MovingBone
{
    MovingBone(const Human& human, int32_t index) : node(human.GetNode(TDoFBone(index)))
    {
        // A bone between may be missing, such as the upper chest, so this climbs to the next one
        // that the skeleton has. Without one, frameNode stays -1 and Exists returns false.
        int32_t bone = BoneParent(TDoFBone(index));
        while (bone >= 0 && !human.HasBone(bone))
            bone = BoneParent(bone);
        if (bone < 0)
            return;
        frameNode = human.GetNode(bone);
        postRotation = human.GetAxes(bone).m_PostQ;
    }

    bool Exists() const { return node >= 0 && frameNode >= 0; }

    /// The place as the frame sees it.
    Float4 ToFrame(const xform& frame, Float4 place) const
    {
        // Undoes the frame's translation, rotation and scale in turn. The post-rotation makes the
        // result follow the joint's axes instead of the node's.
        const Float4 rotation = QuatNormalizeFast(QuatMul(frame.q, postRotation));
        return QuatRotate(QuatConjugate(rotation), place - frame.t) * TransformMath::InvertScale(frame.s);
    }

    int32_t node;
    int32_t frameNode = -1;
    Float4 postRotation;
};
} // namespace

void HumanGetReferenceTDoF(const Human& human, Float4 (&offsets)[kHumanTDoFCount])
{
    const Skeleton& skeleton = *human.m_Skeleton;
    const SkeletonPose& reference = *human.m_SkeletonPose;
    for (int32_t i = 0; i < kHumanTDoFCount; ++i)
    {
        const MovingBone bone(human, i);
        offsets[i] = bone.Exists() ? bone.ToFrame(SkeletonPoseGetGlobalX(skeleton, reference, bone.frameNode),
                                                  SkeletonPoseGetGlobalX(skeleton, reference, bone.node).t)
                                   : Float4{};
    }
}

void HumanGetTDoF(int32_t index, const Human& human, const SkeletonPose& source,
                  const Float4 (&offsets)[kHumanTDoFCount], HumanPose& pose, SkeletonPose& local)
{
    pose.m_TDoFArray[index] = Float4{};
    const MovingBone bone(human, index);
    if (!bone.Exists())
        return;
    const Skeleton& skeleton = *human.m_Skeleton;
    const Float4 place = source[bone.node].t;
    const int32_t parent = skeleton.GetParent(bone.node);
    // The parent is read from `local`, not from the source, so the nodes above must have their
    // final values there before this call.
    local[bone.node].t = parent == -1 ? place : RelativeTo(SkeletonPoseGetGlobalX(skeleton, local, parent), {place}).t;
    const xform frame = SkeletonPoseGetGlobalX(skeleton, local, bone.frameNode);
    pose.m_TDoFArray[index] = (bone.ToFrame(frame, place) - offsets[index]) / human.m_Scale;
}

void HumanSetTDoF(const Human& human, const HumanPose& pose, const SkeletonPose& reference, SkeletonPose& local)
{
    const Skeleton& skeleton = *human.m_Skeleton;
    for (int32_t i = 0; i < kHumanTDoFCount; ++i)
    {
        const MovingBone bone(human, i);
        if (!bone.Exists())
            continue;
        xform parent; // relative to the frame bone
        // Gathers the nodes between the bone and its frame bone, from the inside out. If the frame
        // bone is the direct parent, there are none.
        for (int32_t node = skeleton.GetParent(bone.node); node != bone.frameNode && node != -1;
             node = skeleton.GetParent(node))
            parent = local[node] * parent;
        // At a human scale of 0.5, a value of 0.1 moves the bone by 0.05 in the frame bone's
        // space.
        const Float4 place = (parent * xform{reference[bone.node].t}).t +
                             QuatRotate(bone.postRotation, human.m_Scale * pose.m_TDoFArray[i]);
        local[bone.node].t = RelativeTo(parent, {place}).t;
    }
}
