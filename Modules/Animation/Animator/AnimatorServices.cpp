#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Binding/AnimationServices.h"
#include "Runtime/Logging/LogEntry.h"

bool AnimationServices::GetSkeletonBoneIndices(Animator& animator, const uint32_t* boneIDs, size_t count,
                                               uint16_t* indices) const
{
    const AvatarConstant* avatar = animator.GetAvatarConstant();
    if (animator.HasTransformHierarchy() || !avatar || !avatar->m_AvatarSkeleton)
        return false;
    for (size_t i = 0; i < count; ++i)
    {
        const int32_t node = SkeletonFindNode(*avatar->m_AvatarSkeleton, boneIDs[i]);
        indices[i] = uint16_t(node);
        if (node != -1)
            continue;
        LogErrorObject(animator.GetInstanceID(),
                       "The input bones do not match the skeleton of the Avatar(%s).\nPlease check if the Avatar is "
                       "generated in optimized mode, or if the Avatar is valid for the attached SkinnedMeshRenderer.",
                       animator.GetAvatar()->GetName());
        return false;
    }
    return true;
}

JobFence* AnimationServices::GetAnimatorJobFence(Animator& animator) const
{
    return &animator.GetConsumerFence();
}
