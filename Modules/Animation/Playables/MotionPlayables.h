#pragma once

#include "Modules/Animation/Playables/AnimationPlayable.h"

// Playables that change how the whole object moves, as their inputs have it. They serve timelines: there a clip's
// motion lies in the values of the object's own transform.

/// Moves and turns that transform.
class AnimationOffsetPlayable final : public AnimationPlayable
{
public:
    AnimationOffsetPlayable() { SetPropagateSetTime(true); }

    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;
    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;

    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity; ///< of any length
};

/// Makes motion of how the transform changes from frame to frame. Without root motion the object is moved to where the
/// transform is, starting from where it stood first, or, if the motion is absolute, straight.
class AnimationMotionXToDeltaPlayable final : public AnimationPlayable
{
public:
    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;
    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;
    void ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                          AnimationNodeOutput& output) override;
    void CollectAnimationClips(dynamic_array<AnimationClip*>& clips) override;

    bool isAbsolute = true;

private:
    void AnchorTransform(const AnimatorEvaluationContext& context, const xform& root, AnimationNodeOutput& output);
    void WriteMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input, const xform& root,
                     AnimationNodeOutput& output);

    xform m_Previous; // the transform, or where it is anchored
    bool m_HasPrevious = false;
};

/// Divides the motion by the object's scale: it becomes that of an object of size 1.
class AnimationRemoveScalePlayable final : public AnimationPlayable
{
public:
    AnimationRemoveScalePlayable() { SetPropagateSetTime(true); }

    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;
    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;
};
