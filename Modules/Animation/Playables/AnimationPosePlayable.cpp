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
    m_Pose.Fit(*context.layout, *context.defaultValues, context.avatar->IsHuman());
    AnimationPlayable::AllocateMemory(context);
}

void AnimationPosePlayable::CapturePose(const AnimatorEvaluationContext& context, const AnimationNodeOutput& shown)
{
    if (m_Pose && std::exchange(mustReadPreviousPose, false))
    {
        ValueArrayCopy(shown.values, m_Pose->values);
        ValueArrayMaskCopy(shown.mask, m_Pose->mask);
        m_Pose->motion = shown.motion;
        if (context.avatar->IsHuman())
        {
            HumanPoseCopy(*m_Pose->humanPose, *shown.humanPose);
            HumanPoseCopy(*m_Pose->bodyPose, *shown.bodyPose);
            m_Pose->isUnadjusted = shown.isUnadjusted;
        }
    }
    if (m_Pose)
        m_Pose->hasRootMotion = shown.hasRootMotion;
    AnimationPlayable::CapturePose(context, shown);
}

void AnimationPosePlayable::ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                              AnimationNodeOutput& output)
{
    ValueArrayMaskClear(output.mask);
    if (!m_Pose)
        return output.ResetMotion();
    const ValueArray& source = readDefaultPose ? input.GetDefaults(context) : m_Pose->values;
    if (input.needsRootMotion)
    {
        MotionOutput motion = m_Pose->motion;
        MotionOutputStretch(motion, input.deltaTime);
        MotionOutputCopy(output.motion, motion, context.avatar->IsHuman(), input.humanMask);
    }
    ValueArrayMaskCopyTQS(context.rootValues, m_Pose->mask, output.mask);
    ValueArrayCopyTQS(context.rootValues, source, output.values);
    if (input.earlyFloats)
    {
        ValueArrayMaskOrFloats(m_Pose->mask, output.mask);
        ValueArrayCopyMaskedFloats(source, output.values, m_Pose->mask);
    }
    output.hasRootMotion = input.needsRootMotion;
}

void AnimationPosePlayable::ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                             AnimationNodeOutput& output)
{
    if (!m_Pose)
    {
        ValueArrayMaskClear(output.mask);
        return output.ResetHuman();
    }
    ValueArrayMaskCopy(m_Pose->mask, output.mask);
    ValueArrayMaskClearTQS(context.rootValues, output.mask);
    ValueArrayCopyMasked(readDefaultPose ? input.GetDefaults(context) : m_Pose->values, output.values, output.mask);
    output.hasRootMotion = m_Pose->hasRootMotion;
    if (!context.avatar->IsHuman())
        return;
    HumanPoseCopyMasked(*output.humanPose, *m_Pose->humanPose, input.humanMask);
    HumanPoseCopyMasked(*output.bodyPose, *m_Pose->bodyPose, input.humanMask);
    output.isUnadjusted = m_Pose->isUnadjusted;
    output.hasMuscles = true;
    output.footIK = applyFootIK;
}
