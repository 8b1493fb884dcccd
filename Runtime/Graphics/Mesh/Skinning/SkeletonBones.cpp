/*
 * Binds a mesh to an animator's skeleton through the hashes of its bone names, then reads bone
 * matrices straight from there. Bind listens to the animator it found, and an event that it
 * changed or will be destroyed ends in Clear, so that the next Bind looks the bones up afresh.
 * GetMatrices works only between a successful Bind and the next Clear.
 */
#include "Runtime/Graphics/Mesh/Skinning/SkeletonBones.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

bool SkeletonBones::Bind(const GameObject& gameObject, const Mesh& mesh)
{
    const AnimationModuleInterface* animation = GetAnimationModuleInterface();
    Component* const animator = animation ? animation->FindAnimator(gameObject) : nullptr;
    // A failed look-up counts as an answer too: the animator is kept with an empty list, so a
    // skeleton that lacks bones isn't searched again until an event clears it.
    if (m_Animator && m_Animator == animator)
        return !m_Nodes.empty();
    Clear(); // clothes may change hands
    const dynamic_array<uint32_t>& names = mesh.GetBoneNameHashes();
    if (names.size() != mesh.GetSharedMeshData().bindPoses.size())
    {
        LogErrorObject(gameObject.GetInstanceID(), "Bones do not match bindpose.");
        return false;
    }
    if (!animator)
        return false;
    m_Animator = animator;
    m_Animator->AddEvent(&OnAnimatorEvent, this);
    m_Nodes.resize(names.size(), 0);
    if (!animation->GetSkeletonBoneIndices(*m_Animator, names.data(), names.size(), m_Nodes.data()))
        m_Nodes.clear();
    return !m_Nodes.empty();
}

void SkeletonBones::Clear()
{
    if (m_Animator)
        m_Animator->RemoveEvent(&OnAnimatorEvent, this);
    m_Animator = nullptr;
    m_Nodes.clear();
}

void SkeletonBones::OnAnimatorEvent(void* userData, Object*, int32_t event)
{
    if (event == kObjectAnimatorEvent || event == kObjectWillBeDestroyed)
        static_cast<SkeletonBones*>(userData)->Clear();
}

bool SkeletonBones::GetMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count) const
{
    const AnimationModuleInterface* animation = GetAnimationModuleInterface();
    // After a failed look-up the list is empty, so each count above 0 ends here with false.
    return animation && m_Animator && count <= m_Nodes.size() &&
           animation->GetSkeletonBoneMatrices(*m_Animator, m_Nodes.data(), count, worldToSpace, matrices);
}
