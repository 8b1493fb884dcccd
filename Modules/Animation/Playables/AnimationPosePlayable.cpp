#include "Modules/Animation/Playables/AnimationPosePlayable.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"

ScriptingClassPtr AnimationPosePlayable::GetScriptingType() const
{
    return GetAnimationScriptingClasses().animationPosePlayable;
}
bool AnimationPosePlayable::IsOfType(ScriptingClassPtr type) const
{
    return type == GetAnimationScriptingClasses().animationPosePlayable || AnimationPlayable::IsOfType(type);
}

void AnimationPosePlayable::AllocateMemory(const AnimatorEvaluationContext& context)
{
    if (m_Pose)
        m_Pose.Fit(*context.layout, *context.defaultValues, context.avatar->IsHuman());
    AnimationPlayable::AllocateMemory(context);
}

/// Most of those in state machines are never needed.
AnimationNodeOutput& AnimationPosePlayable::GetPose(const AnimatorEvaluationContext& context)
{
    if (!m_Pose)
        m_Pose.Fit(*context.layout, *context.defaultValues, context.avatar->IsHuman());
    return *m_Pose;
}

void AnimationPosePlayable::CapturePose(const AnimatorEvaluationContext& context, const AnimationNodeOutput& shown)
{
    if (HasMemory() && std::exchange(mustReadPreviousPose, false))
    {
        AnimationNodeOutput& pose = GetPose(context);
        ValueArrayCopy(shown.values, pose.values);
        ValueArrayMaskCopy(shown.mask, pose.mask);
        pose.motion = shown.motion;
        if (context.avatar->IsHuman())
        {
            HumanPoseCopy(*pose.humanPose, *shown.humanPose);
            HumanPoseCopy(*pose.bodyPose, *shown.bodyPose);
            pose.isUnadjusted = shown.isUnadjusted;
        }
    }
    m_HasRootMotion = shown.hasRootMotion;
    AnimationPlayable::CapturePose(context, shown);
}

void AnimationPosePlayable::ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                              AnimationNodeOutput& output)
{
    ValueArrayMaskClear(output.mask);
    const AnimationNodeOutput& pose = GetPose(context);
    const ValueArray& source = readDefaultPose ? input.GetDefaults(context) : pose.values;
    if (input.needsRootMotion)
    {
        MotionOutput motion = pose.motion;
        MotionOutputStretch(motion, input.deltaTime);
        MotionOutputCopy(output.motion, motion, context.avatar->IsHuman(), input.humanMask);
    }
    ValueArrayMaskCopyTQS(context.rootValues, pose.mask, output.mask);
    ValueArrayCopyTQS(context.rootValues, source, output.values);
    if (input.earlyFloats)
    {
        ValueArrayMaskOrFloats(pose.mask, output.mask);
        ValueArrayCopyMaskedFloats(source, output.values, pose.mask);
    }
    output.hasRootMotion = input.needsRootMotion;
}

void AnimationPosePlayable::ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                             AnimationNodeOutput& output)
{
    const AnimationNodeOutput& pose = GetPose(context);
    ValueArrayMaskCopy(pose.mask, output.mask);
    ValueArrayMaskClearTQS(context.rootValues, output.mask);
    ValueArrayCopyMasked(readDefaultPose ? input.GetDefaults(context) : pose.values, output.values, output.mask);
    output.hasRootMotion = m_HasRootMotion;
    if (!context.avatar->IsHuman())
        return;
    HumanPoseCopyMasked(*output.humanPose, *pose.humanPose, input.humanMask);
    HumanPoseCopyMasked(*output.bodyPose, *pose.bodyPose, input.humanMask);
    output.isUnadjusted = pose.isUnadjusted;
    output.hasMuscles = true;
    output.footIK = applyFootIK;
}
