/*
 * Carries out the engine's animation interface and owns the bindings through which the curves of
 * clips find their values. Registering a custom binding changes that shared state, while the other
 * services are const and work on the objects passed to them.
 */
#pragma once

#include "Modules/Animation/Binding/GenericAnimationBindings.h"

/// Gives the rest of the engine the services of the animation module. Exists while the module runs.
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
    Component* FindAnimator(const GameObject& gameObject) const override;
    bool GetSkeletonBoneIndices(Component& animator, const uint32_t* boneIDs, size_t count,
                                uint16_t* indices) const override;
    bool GetSkeletonBoneMatrices(Component& animator, const uint16_t* bones, size_t count,
                                 const Matrix4x4f& worldToSpace, Matrix4x4f* matrices) const override;
    JobFence* GetAnimatorJobFence(Component& animator) const override;
    void OnRendererBecameVisible(Renderer& renderer) const override;

private:
    // Constructing this member makes it the one that GenericAnimationBindings::Get() returns, so
    // Get() must not be called before an AnimationServices exists or after it is gone.
    GenericAnimationBindings m_Bindings;
};
