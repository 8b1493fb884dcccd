#pragma once

#include "Modules/Animation/Controller/ControllerConstant.h"
#include "Modules/Animation/Controller/RuntimeAnimatorController.h"
#include "Modules/Animation/Data/AnimationBlobAllocator.h"
#include "Runtime/Core/HashMap.h"

/// State machines that choose and blend clips, as they were made in the editor. Comes from stored data only, and
/// doesn't change any more.
class AnimatorController final : public RuntimeAnimatorController
{
    DECLARE_NATIVE_CLASS(AnimatorController, RuntimeAnimatorController, 91)
    DECLARE_OBJECT_TRANSFER()

public:
    AnimatorController(MemLabelId label, ObjectCreationMode mode);

    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    const ControllerConstant* GetAsset() override { return m_Controller; }
    std::shared_ptr<const ClipBindingSet> GetAnimationSetBindings() override;
    const dynamic_array<PPtr<AnimationClip>>& GetAnimationClips() override { return m_AnimationClips; }
    core::string StringFromID(uint32_t id) override;
    const dynamic_array<PPtr<MonoBehaviour>>& GetBehaviours() override { return m_StateMachineBehaviours; }
    const StateMachineBehaviourVectorDescription& GetBehaviourDescription() override
    {
        return m_StateMachineBehaviourVectorDescription;
    }
    bool GetMultiThreadedStateMachine() override { return m_MultiThreadedStateMachine; }

    /// Called when a clip has changed, or goes away.
    void OnClipChanged();

private:
    template <class TransferFunction>
    void TransferController(TransferFunction& transfer);

    dynamic_array<PPtr<AnimationClip>> m_AnimationClips{kMemAnimation};
    AnimationBlobAllocator m_Allocator;
    ControllerConstant* m_Controller = nullptr; // in the allocator's blocks
    uint32_t m_ControllerSize = 0;
    std::shared_ptr<const ClipBindingSet> m_ClipBindingSet;
    core::hash_map<uint32_t, core::string> m_TOS; // the names behind the constant's hashes
    bool m_MultiThreadedStateMachine = true;
    StateMachineBehaviourVectorDescription m_StateMachineBehaviourVectorDescription;
    dynamic_array<PPtr<MonoBehaviour>> m_StateMachineBehaviours{kMemAnimation};
};
