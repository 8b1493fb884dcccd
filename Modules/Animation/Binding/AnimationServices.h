#pragma once

#include "Modules/Animation/Binding/GenericAnimationBinding.h"

/// What the animation module does for others. Exists while the module runs.
class AnimationServices final : public AnimationModuleInterface
{
public:
    void RegisterCustomBinding(const NativeTypeRecord& type, uint32_t index,
                               const AnimationBindingInterface& binding) override
    {
        m_Bindings.RegisterCustomBinding(type, index, binding);
    }
    ClipPropertyCurveSet* CreateClipPropertyCurveSet(Object& clip, ScriptingObjectPtr target) const override;
    void DestroyClipPropertyCurveSet(ClipPropertyCurveSet*& set) const override;
    bool GetSkeletonBoneIndices(Animator& animator, const uint32_t* boneIDs, size_t count,
                                uint16_t* indices) const override;
    JobFence* GetAnimatorJobFence(Animator& animator) const override;

private:
    GenericAnimationBindings m_Bindings;
};
