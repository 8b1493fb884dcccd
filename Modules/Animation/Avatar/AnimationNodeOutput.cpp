#include "Modules/Animation/Avatar/AnimationNodeOutput.h"

#include "Modules/Animation/Human/HumanMuscles.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"

#include <algorithm>

AnimationNodeOutput::AnimationNodeOutput(const ValueArrayConstant& layout, bool isHuman)
    : values(*CreateValueArray(layout, m_Allocator)), mask(*CreateValueArrayMask(layout, m_Allocator))
{
    if (isHuman)
    {
        humanPose = std::make_unique<HumanPose>();
        bodyPose = std::make_unique<HumanPose>();
    }
}

AnimationNodeOutput::~AnimationNodeOutput()
{
    DestroyValueArrayMask(&mask, m_Allocator);
    DestroyValueArray(&values, m_Allocator);
}

void AnimationNodeOutput::ResetMotion()
{
    motion = {};
    hasRootMotion = false;
}

void AnimationNodeOutput::ResetHuman()
{
    for (HumanPose* pose : {humanPose.get(), bodyPose.get()})
        if (pose)
            *pose = {};
    hasMuscles = footIK = playableIK = false;
    isUnadjusted = true;
}

void AnimationNodeOutput::CopyFrom(const AnimationNodeOutput& other)
{
    ValueArrayCopy(other.values, values);
    ValueArrayMaskCopy(other.mask, mask);
    motion = other.motion;
    hasRootMotion = other.hasRootMotion;
    if (humanPose)
    {
        *humanPose = *other.humanPose;
        *bodyPose = *other.bodyPose;
    }
    hasMuscles = other.hasMuscles;
    footIK = other.footIK;
    playableIK = other.playableIK;
    isUnadjusted = other.isUnadjusted;
}

bool KeptNodeOutput::Fit(const ValueArrayConstant& layout, bool isHuman)
{
    const BlobArray<ValueConstant>& values = layout.m_ValueArray;
    if (m_Output && bool(m_Output->humanPose) == isHuman &&
        std::equal(m_Values.begin(), m_Values.end(), values.begin(), values.end()))
        return true;
    m_Output = std::make_unique<AnimationNodeOutput>(layout, isHuman);
    m_Values.assign(values.begin(), values.end());
    return false;
}

void MatchHumanPoses(const Human& human, AnimationNodeOutput& output, AnimationNodeOutput& source)
{
    if (output.isUnadjusted != source.isUnadjusted)
    {
        AnimationNodeOutput& unadjusted = output.isUnadjusted ? output : source;
        HumanPoseAdjustForMissingBones(human, *unadjusted.humanPose);
        HumanPoseAdjustForMissingBones(human, *unadjusted.bodyPose);
    }
    output.isUnadjusted &= source.isUnadjusted;
}
