#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Binding/AnimationServices.h"
#include "Modules/Animation/Legacy/Animation.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

Component* AnimationServices::FindAnimator(const GameObject& gameObject) const
{
    return GetComponentInParent(gameObject, Animator::GetClassType());
}

bool AnimationServices::GetSkeletonBoneIndices(Component& component, const uint32_t* boneIDs, size_t count,
                                               uint16_t* indices) const
{
    auto& animator = static_cast<Animator&>(component);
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

bool AnimationServices::GetSkeletonBoneMatrices(Component& animator, const uint16_t* bones, size_t count,
                                                const Matrix4x4f& worldToSpace, Matrix4x4f* matrices) const
{
    return static_cast<Animator&>(animator).GetSkeletonMatrices({bones, count}, worldToSpace, matrices);
}

JobFence* AnimationServices::GetAnimatorJobFence(Component& animator) const
{
    return &static_cast<Animator&>(animator).GetConsumerFence();
}

void AnimationServices::OnRendererBecameVisible(Renderer& renderer) const
{
    const GameObject* const gameObject = renderer.GetGameObjectPtr();
    if (!gameObject || !RendererWatch::IsAnyStarted())
        return;
    for (const Transform* transform = gameObject->GetTransform(); transform; transform = transform->GetParent())
    {
        const GameObject& above = transform->GetGameObject();
        if (auto* animator = above.GetComponent<Animator>())
            animator->GetRendererWatch().Notice(renderer);
        if (auto* animation = above.GetComponent<Animation>())
            animation->GetRendererWatch().Notice(renderer);
    }
}
