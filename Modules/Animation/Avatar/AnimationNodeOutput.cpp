#include "Modules/Animation/Avatar/AnimationNodeOutput.h"

#include "Modules/Animation/Human/HumanPoseOperations.h"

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
            HumanPoseReset(*pose);
    hasMuscles = false;
}
