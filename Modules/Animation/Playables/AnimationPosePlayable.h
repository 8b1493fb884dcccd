#pragma once

#include "Modules/Animation/Playables/AnimationPlayable.h"

/// Shows a pose that it has taken from what was shown before, or the one that the object has by default. The pose stays
/// when the animator binds again: a fade goes on from it.
class AnimationPosePlayable final : public AnimationPlayable
{
public:
    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;
    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;
    void ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                          AnimationNodeOutput& output) override;
    void CapturePose(const AnimatorEvaluationContext& context, const AnimationNodeOutput& shown) override;
    void AllocateMemory(const AnimatorEvaluationContext& context) override;

    bool mustReadPreviousPose = false; ///< once, before the next frame
    bool readDefaultPose = false;
    bool applyFootIK = false;

private:
    AnimationNodeOutput& GetPose(const AnimatorEvaluationContext& context);

    KeptNodeOutput m_Pose;
    bool m_HasRootMotion = false; // what was shown last
};
